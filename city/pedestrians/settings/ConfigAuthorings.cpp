/*
 * Gives the settings of pedestrians their names, ranges, units and help texts, and turns some of
 * them into the configs that are used at run time. Many fields are bound straight to members of a
 * config and need no further step. Where the entered form differs, as with a pair for shortest and
 * longest time or a sound asset, a CreateConfigBlob method copies the config and fills in the
 * rest. Pedestrian states are kept as dictionaries for editing and are flattened into one table. A
 * new setting therefore needs a field here and, if its stored form differs, a line in that method.
 */
#include "city/pedestrians/ConfigAuthorings.h"

#include "engine/scene/Describe.h"

namespace city {

COMPONENT(NavAgentConfigAuthoring) {
    using T = NavAgentConfig;
    field("updateFrequency", &T::UpdateFrequency).Range(0, 20).Unit("s").Help("Shortest time between two plans");
    field("maxDistanceToTargetNode", &T::MaxDistanceToTargetNode).Range(0.01, 5).Unit("m").Help("A waypoint is passed");
    field("maxCollisionTime", &T::MaxCollisionTime).Range(0, 20).Unit("s").Help("Against a car, until the plan is given up");
    field("recalcFrequency", &T::RecalcFrequency).Range(0, 20).Unit("s").Help("Until who is still blocked looks again");
    // The member holds a squared distance, while In(Measure::Metres) has people enter it in
    // metres. The other SQ members below are described the same way; without it a plain distance
    // would be taken for a square.
    field("maxDistanceToObstacle", &T::MaxDistanceToObstacleSQ).In(Measure::Metres).Range(0, 20).Help("To a car's middle");
    field("maxHeightDiff", &T::MaxHeightDiff).Range(0, 50).Unit("m");
    field("maxObstacleSpeed", &T::MaxObstacleSpeed).Range(0, 100).Unit("m/s").Help("Nobody walks round a faster car");
    field("revertTargetSupport", &T::RevertTargetSupport).Help("People turn back from a long way round to a near aim");
    field("revertSteeringTargetDistance", &T::RevertSteeringTargetDistance)
        .Range(0, 200)
        .Unit("m")
        .ShowIf("revertTargetSupport");
    field("revertEndTargetRemainingDistance", &T::RevertEndTargetRemainingDistance)
        .Range(0, 200)
        .Unit("m")
        .ShowIf("revertTargetSupport");
}

COMPONENT(PedestrianObstacleLocalAvoidanceSettingsAuthoring) {
    using T = ObstacleAvoidanceSettingsData;
    field("obstacleAvoidanceMethod", &T::ObstacleAvoidanceMethod).Help("FindNeighbors: cars that stand close count as one");
    field("maxSurfaceAngle", &T::MaxSurfaceAngle).Range(0, 90).Unit("°").Help("People turn back from a car that is steeper");
    field("obstacleAvoidanceOffset", &T::ObstacleAvoidanceOffset).Range(0, 5).Unit("m").Help("Kept from the car");
    field("achieveDistance", &T::AchieveDistanceSQ).In(Measure::Metres).Range(0.01, 5).Help("A corner is passed");
    field("checkTargetAvailability", &T::CheckTargetAvailability).Help("Who aims under the car looks for a free point");
    field("searchNewTargetAttemptCount", &T::SearchNewTargetAttemptCount).Range(0, 100).ShowIf("checkTargetAvailability");
}

COMPONENT(PedestrianAntistuckConfigAuthoring) {
    using T = AntistuckConfig;
    field("antistuckEnabled", &T::AntistuckEnabled).Help("Who is touched by a car steps away from it");
    // At 0 a turn of up to 90° may be left, at 0.999 less than 3°. The range ends short of 1,
    // which would ask for a perfect match that rounding can miss.
    field("targetDirectionDot", &T::TargetDirectionDot).Range(0, 0.999).Help("Cosine of the turn that may be left by then");
    field("achieveDistance", &T::AchieveDistanceSQ).In(Measure::Metres).Range(0.01, 5);
    field("targetPointOffset", &T::TargetPointOffset).Range(0, 10).Unit("m").Help("How far");
}

COMPONENT(NpcCommonConfigAuthoring) {
    field("registerHashmap", &NpcCommonConfig::HashEnabled).Help("Cars, bullets and the murmur find people only with it");
    field("npcHashMapCapacity", &NpcCommonConfig::NpcHashMapCapacity).Range(0, 100'000).Help("To begin with; it grows");
}

// --- states ---

std::span<const std::string_view> ChoicesOf(ActionState) {
    // The argument serves only to pick the overload. The list runs up to and including Reset, so a
    // state with a higher bit would not be offered until this bound is moved.
    return detail::EnumNames<ActionState>(std::make_index_sequence<BitsOf(ActionState::Reset) + 1>());
}

RECORD(PedestrianStateAuthoring::StateInfo) {
    using T = PedestrianStateAuthoring::StateInfo;
    field("NextStates", &T::NextStates).Help("That may follow it; Default: any");
    field("StateType", &T::StateType);
}
COMPONENT(PedestrianStateAuthoring) {
    field("stateDictionary", &PedestrianStateAuthoring::stateDictionary);
    field("movementStateBindingDictionary", &PedestrianStateAuthoring::movementStateBindingDictionary);
}

PedestrianStateAuthoring::PedestrianStateAuthoring() {
    using enum ActionState;
    // Starting values for a new component. NextStates is not given, so these entries keep the
    // default that StateInfo declares.
    stateDictionary.Add(AchievedTarget, {.StateType = StateType::ExternalSystem});
    stateDictionary.Add(ScaryRunning, {.StateType = StateType::Additive});
    stateDictionary.Add(Reset, {.StateType = StateType::ExternalSystem});

    movementStateBindingDictionary.Add(MovingToNextTargetPoint, MovementState::Walking);
    movementStateBindingDictionary.Add(CrossingTheRoad, MovementState::Walking);
    movementStateBindingDictionary.Add(ScaryRunning, MovementState::Running);
    // All four are bound to MovementState::Idle, which also puts them into IdleStates when the
    // table is made.
    for (const ActionState standing : {WaitForGreenLight, Talking, Sitting, Idle})
        movementStateBindingDictionary.Add(standing, MovementState::Idle);
}

CommonStateData PedestrianStateAuthoring::CreateConfigBlob() const {
    CommonStateData table;
    // The dictionaries become plain lists in the order in which they are iterated; entries are
    // neither sorted nor checked here.
    for (const auto& [state, info] : stateDictionary) table.States.push_back({state, info.NextStates, info.StateType});
    for (const auto& [state, movement] : movementStateBindingDictionary) {
        table.Bindings.push_back({state, movement});
        // States are flags, so one value can gather them. With the bindings of the constructor it
        // holds WaitForGreenLight, Talking, Sitting and Idle, but not CrossingTheRoad or
        // ScaryRunning.
        if (movement == MovementState::Idle) table.IdleStates |= state;
    }
    return table;
}

// --- benches, fear and sounds ---

COMPONENT(PedestrianBenchConfigAuthoring) {
    using T = PedestrianBenchConfigAuthoring;
    field("minMaxIdleTime", &T::minMaxIdleTime).Range(0, 1000).Unit("s").Help("How long people sit");
    field("entryDistance", &T::EntryDistance).Range(0.01, 2).Unit("m").Help("The point before the seat is reached");
    field("exitIdleDuration", &T::ExitIdleDuration).Range(0, 10).Unit("s").Help("That they stand after getting up");
    field("sittingMovementSpeed", &T::SittingMovementSpeed).Range(0.1, 20);
    field("sittingRotationSpeed", &T::SittingRotationSpeed).Range(0.1, 20);
    field("sitPointDistance", &T::SitPointDistanceSQ).In(Measure::Metres).Range(0.01, 2).Help("The seat is reached");
}

BenchConfig PedestrianBenchConfigAuthoring::CreateConfigBlob() const {
    // Copies the part inherited from BenchConfig, which the fields above already fill. Only the
    // pair has to be split: (20, 60) gives a MinIdleTime of 20 and a MaxIdleTime of 60. Nothing
    // here puts a reversed pair in order.
    BenchConfig config = *this;
    config.MinIdleTime = minMaxIdleTime.x;
    config.MaxIdleTime = minMaxIdleTime.y;
    return config;
}

COMPONENT(PedestrianScaryTriggerConfigAuthoring) {
    using T = PedestrianScaryTriggerConfigAuthoring;
    // Entered as a square, unlike the distances in metres: 100 m² reaches 10 m, and the upper
    // limit of 10'000 m² reaches 100 m.
    field("deathTriggerSquaredDistance", &T::DeathTriggerSqDistance).Range(0, 10'000).Unit("m²").Help("A death frightens");
    field("deathTriggerDuration", &T::DeathTriggerDuration).Range(0, 60).Unit("s");
    field("longestStartle", &T::LongestStartle)
        .Range(0, 3)
        .Unit("s")
        .Help("That people duck before they run. Most do it briefly");
    field("hasScreamSound", &T::HasScreamSound);
    field("screamEntityLimit", &T::ScreamEntityLimit).Range(0, 100).ShowIf("hasScreamSound").Help("At a time");
    field("chanceToScream", &T::ChanceToScream).Range(0, 1).ShowIf("hasScreamSound");
    field("screamDelay", &T::screamDelay).Range(0, 10).Unit("s").ShowIf("hasScreamSound");
    field("screamSoundData", &T::screamSoundData).ShowIf("hasScreamSound");
}

ScaryTriggerConfig PedestrianScaryTriggerConfigAuthoring::CreateConfigBlob() const {
    // The inherited values are copied first and the three converted ones written after; the other
    // way round the copy would overwrite them.
    ScaryTriggerConfig config = *this;
    config.MinScreamDelay = screamDelay.x;
    config.MaxScreamDelay = screamDelay.y;
    config.ScreamSoundId = SoundIdOf(screamSoundData);
    return config;
}

RECORD(TriggerDataConfig) {
    field("ImpactTriggerDuration", &TriggerDataConfig::ImpactTriggerDuration).Range(0, 1000).Unit("s").Help("0: for ever");
}
COMPONENT(PedestrianTriggerConfigAuthoring) {
    using T = TriggerConfig;
    field("triggerHashMapCapacity", &T::TriggerHashMapCapacity).Range(0, 10'000);
    field("triggerHashMapCellSize", &T::TriggerHashMapCellSize).Range(1, 200).Unit("m");
    field("triggerDataConfigs", &T::TriggerDataConfigs).Help("For each kind of trigger: Default, FearPointTrigger");
}

TriggerConfig PedestrianTriggerConfigAuthoring::CreateConfigBlob() const {
    TriggerConfig config = *this;
    // Makes room for an entry at every index up to FearPointTrigger. A list that is too short is
    // filled up with default entries, and whatever lies beyond is dropped. A kind of trigger added
    // after FearPointTrigger needs this bound moved.
    config.TriggerDataConfigs.resize(static_cast<size_t>(TriggerAreaType::FearPointTrigger) + 1);
    return config;
}

COMPONENT(PedestrianCommonSoundConfigAuthoring) {
    using T = PedestrianCommonSoundConfigAuthoring;
    field("soundLevelConfigHolder", &T::soundLevelConfigHolder);
    field("soundDeath", &T::soundDeath);
    field("enterTramSound", &T::enterTramSound);
    field("exitTramSound", &T::exitTramSound);
}

SoundConfig PedestrianCommonSoundConfigAuthoring::CreateConfigBlob() const {
    const Ref<SoundLevelConfig> level = SoundLevelConfig::Of(soundLevelConfigHolder);
    // Without a sound level, or with sounds turned off there, the config stays as SoundConfig
    // declares it and the three assets are not looked at.
    if (!level || !level->hasSounds) return {};
    // Filled by position, so the order here has to follow the order of SoundConfig's members:
    // death, entering, leaving.
    return {SoundIdOf(soundDeath), SoundIdOf(enterTramSound), SoundIdOf(exitTramSound)};
}

}  // namespace city
