/*
 * Fills in the components of freshly copied pedestrians and decides where they stand, what they
 * wear and where they go. Initialize is the common step; the parking helper copies the template
 * and calls it, then may add a detour, while the talk functions lay a conversation over the result
 * or end it. New people are written through a command buffer, where a later value replaces an
 * earlier one, so the special cases come after Initialize. Random choices for them come from a
 * passed seed, so that they can be repeated.
 */
#include "city/pedestrians/PedestrianInitUtils.h"

#include "city/core/GeneralSettings.h"
#include "city/crowd/AnimatorStateExtension.h"
#include "city/ground/CityLayout.h"
#include "city/ground/Components.h"
#include "city/pedestrians/AreaTriggerUtils.h"
#include "city/pedestrians/StateExtensions.h"
#include "city/pedestrians/walking/NextNode.h"
#include "city/vehicles/CarFootprint.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"

namespace city {

namespace {

// Who walks fast also runs fast.
PedestrianMovementSettings DrawSpeeds(RandomGenerator random, const PedestrianSettings& settings) {
    // One share serves both ranges. With walking speeds from 1 to 2 and running speeds from 3 to
    // 5, a share of 0.5 gives 1.5 and 4.
    const float share = random.NextFloat();
    return {.WalkingValue = Lerp(settings.MinWalkingSpeed, settings.MaxWalkingSpeed, share),
            .RunningValue = Lerp(settings.MinRunningSpeed, settings.MaxRunningSpeed, share),
            .RotationSpeed = settings.RotationSpeed};
}

}  // namespace

void PedestrianInitUtils::Initialize(CommandBuffer& commands, Entity pedestrian, const SpawnParams& params,
                                     const PedestrianSettings& settings, int groupIndex) {
    const int first = params.Skin ? *params.Skin : GeneratorFrom(params.Seed).NextInt(0, settings.MaxSkinIndex);
    // Neighbours in a group get consecutive skins: with MaxSkinIndex 5 and a first skin of 3,
    // members 0 to 3 wear 3, 4, 0 and 1. The lower bound of 1 prevents a division by zero.
    const int skin = (first + groupIndex) % std::max(settings.MaxSkinIndex, 1);
    commands.Set(pedestrian, params.Place);
    commands.Set(pedestrian, LocalToWorld{.Position = params.Place.Position, .Rotation = params.Place.Rotation});
    commands.Set(pedestrian, params.Destination);
    // A fresh generator from the same seed, so the speeds do not depend on whether a skin was
    // drawn above.
    commands.Set(pedestrian, DrawSpeeds(GeneratorFrom(params.Seed), settings));
    commands.Set(pedestrian, PedestrianCommonSettings{.SkinIndex = skin});
    commands.Set(pedestrian, StateComponent{.ActionState = params.OnCrosswalk ? ActionState::CrossingTheRoad
                                                                              : ActionState::MovingToNextTargetPoint,
                                            .MovementState = MovementState::Walking});
    commands.Set(pedestrian, AnimationStateComponent{.AnimationState = AnimationState::Walking});
    // With no health in the settings, the value copied from the template stays.
    if (settings.Health > 0) commands.Set(pedestrian, HealthComponent(settings.Health));
    if (settings.HasRig && HasGPUSkin(settings.RigType)) commands.Set(pedestrian, SkinAnimatorData{.SkinIndex = skin});
}

// Looks at an unrotated box around the place; the visitor returns true to stop at the first car.
// Without a car map the answer is no.
bool PedestrianInitUtils::HasCarOn(const EntityManager& entities, const Vec3& place, float reach) {
    const auto* cars = entities.TrySingle<CarHashMap>();
    return cars && cars->Cars && VisitCarsOn(*cars->Cars, {place, Identity, Vec3(reach)}, [](auto&) { return true; });
}

// Picks the skin whose nearest wearer is farthest away, so that people dressed alike do not stand
// together. The newcomers are passed separately, since people still being spawned need not be in
// the hash map yet.
int PedestrianInitUtils::DrawSkin(const EntityManager& entities, std::span<const Wearer> newcomers, const Vec3& place,
                                  uint32_t seed, const PedestrianSettings& settings) {
    constexpr float Around = 30;  // metres
    const int count = std::max(settings.MaxSkinIndex, 1), first = GeneratorFrom(seed).NextInt(0, count);
    // Holds the squared distance to the nearest wearer of each skin. A skin nobody wears within 30
    // m keeps 900, and a newcomer farther off than that changes nothing.
    std::vector<float> nearest(static_cast<size_t>(count), Around * Around);
    const auto note = [&](const Vec3& position, int skin) {
        if (skin < 0 || skin >= count) return;
        float& least = nearest[static_cast<size_t>(skin)];
        least = std::min(least, DistanceSquared(position, place));
    };
    for (const Wearer& one : newcomers) note(one.Position, one.Skin);
    if (const auto* people = entities.TrySingle<NpcHashMap>()) {
        people->NpcMultiHashMap->Near(place, Around, [&](const NpcHashEntityComponent& person) {
            if (const auto* look = entities.TryGet<PedestrianCommonSettings>(person.Entity))
                note(person.Position, look->SkinIndex);
            // Returning false keeps the search going, as everybody near has to be counted.
            return false;
        });
    }
    // The first of several equal maxima wins, so starting at a random skin breaks ties at random.
    // With distances 900, 25, 100, 900 and first 2, the rotated list is 100, 900, 900, 25; the
    // maximum is at 1, which maps back to skin 3.
    std::ranges::rotate(nearest, nearest.begin() + first);
    return (first + static_cast<int>(std::ranges::max_element(nearest) - nearest.begin())) % count;
}

// Applies changed settings to people who are already there. Skins stay as they are, and the dead
// are not revived, while the living get full health.
void PedestrianInitUtils::Refresh(EntityManager& entities, const PedestrianSettings& settings) {
    constexpr float TimeStep = 16546;
    Query<PedestrianMovementSettings, StateComponent, CircleColliderComponent, Maybe<HealthComponent>> people(entities);
    people.Each([&](Step at, PedestrianMovementSettings& movement, StateComponent& state, CircleColliderComponent& collider,
                    HealthComponent* health) {
        // The arguments depend on nothing but the index in the query, which gives different people
        // different draws.
        movement = DrawSpeeds(GetRandomGen(TimeStep * static_cast<float>(at.Index), at.Index, at.Index), settings);
        state.PreviousMovementState = MovementState::Default;  // so that the speed is applied again
        collider.Radius = settings.ColliderRadius;
        if (health && health->IsAlive()) *health = HealthComponent(settings.Health);
    });
}

// Talking is requested as the next state, not set as the current one. DisableTalkState undoes the
// component and the animator, with the same customMovement flag.
void PedestrianInitUtils::InitTalkState(CommandBuffer& commands, Entity pedestrian, double stopTime) {
    commands.Set(pedestrian, NextStateComponent{.NextActionState = ActionState::Talking});
    commands.Add(pedestrian, TalkComponent{.StopTalkingTime = stopTime});
    AnimatorStateExtension::AddCustomAnimatorState(commands, pedestrian, /*customMovement=*/true);
}

void PedestrianInitUtils::InitTalkState(CommandBuffer& commands, Entity pedestrian, double stopTime,
                                        const LocalTransform& place) {
    InitTalkState(commands, pedestrian, stopTime);
    // Recorded last, so it replaces the place that Initialize may have set through the same
    // buffer.
    commands.Set(pedestrian, place);
}

// The talk component and the animator go in any case, but only somebody who is really in the
// Talking state is sent on his way; the result says whether that happened. The next state is
// written directly through the reference, the rest through the buffer.
bool PedestrianInitUtils::DisableTalkState(CommandBuffer& commands, Entity pedestrian, const StateComponent& state,
                                           NextStateComponent& next) {
    commands.Remove<TalkComponent>(pedestrian);
    AnimatorStateExtension::RemoveCustomAnimator(commands, pedestrian, /*customMovement=*/true);
    if (state.ActionState != ActionState::Talking) return false;
    StateExtensions::TryToSetNextState(next, ActionState::MovingToNextTargetPoint);
    commands.Switch<HasTargetTag>(pedestrian, true);
    return true;
}

bool PedestrianInitUtils::HasRoomForPassengers(EntityManager& entities) {
    const auto* settings = entities.TrySingle<PedestrianSpawnSettingsReference>();
    const Query<On<DestinationComponent>, Absent<TalkAreaComponent>> people(entities);
    // Allows a quarter more people than the wanted minimum, in whole numbers: with a minimum of
    // 40, 49 people leave room (196 < 200) and 50 do not. People in a talk area are not counted,
    // and without settings there is always room.
    return !settings || people.Count() * 4 < settings->Config->MinPedestrianCount * 5;
}

// Returns an empty entity when pedestrians are off, when settings or template are lacking, or when
// the spawn point has no place in the world. Callers have to check for that, as PutOutDriver does.
Entity ParkingSpawnHelper::Spawn(CommandBuffer& commands, const EntityManager& entities, const ParkingSpawnData& data) {
    const auto* features = entities.TrySingle<PedestrianGeneralSettingsReference>();
    const auto* settings = entities.TrySingle<PedestrianSettingsReference>();
    const auto* prefab = entities.TrySingle<PedestrianEntityPrefabComponent>();
    const Entity here = data.SpawnPointEntity;
    if (!features || !features->Config->HasPedestrian || !settings || !prefab || !prefab->PrefabEntity ||
        !entities.Has<LocalToWorld>(here))
        return {};

    const auto ways = entities.TryGet<NodeConnectionDataElement>(here);
    // Heads for a random neighbour of the spawn point. Without connections, or if the chosen
    // neighbour has no transform, the spawn point itself becomes the destination.
    Entity node =
        ways.empty() ? here : ways[GeneratorFrom(data.Seed).NextInt(0, static_cast<int>(ways.size()))].ConnectedEntity;
    if (!entities.Has<LocalToWorld>(node)) node = here;
    const Vec3 from = data.CustomSpawnPosition.value_or(entities.Get<const LocalToWorld>(here).Position);
    const Vec3 to = entities.Get<const LocalToWorld>(node).Position;

    const Entity pedestrian = commands.Copy(prefab->PrefabEntity);
    commands.Set(pedestrian, NextStateComponent{.NextActionState = ActionState::MovingToNextTargetPoint});
    PedestrianInitUtils::Initialize(
        commands, pedestrian,
        {.Place = {from, LookRotation(Flat(to - from))},
         .Destination = {.Value = to, .PreviousDestination = from, .DestinationNode = node, .PreviuosDestinationNode = here},
         .Seed = data.Seed,
         .Skin = PedestrianInitUtils::DrawSkin(entities, {}, from, data.Seed, *settings->Config)},
        *settings->Config);
    // AddNavigation gives this tag to the template for LocalAvoidance alone, so other modes ignore
    // the detour. The steering aims at the detour point first while the path still ends at the
    // destination, and both tags must be switched on because the template carries them off.
    if (data.Past && entities.Has<PathLocalAvoidanceEnabledTag>(prefab->PrefabEntity)) {  // as on a way round a car
        commands.Set(pedestrian, NavAgentComponent{.HasPath = 1, .PathEndPosition = to});
        commands.Set(pedestrian, NavAgentSteeringComponent{*data.Past, 1});
        commands.Switch<PathLocalAvoidanceEnabledTag>(pedestrian, true);
        commands.Switch<EnabledNavigationTag>(pedestrian, true);
    }
    return pedestrian;
}

namespace {

// The nearest to which no car is in the way, his own least of all: most drivers get out on the side of the road.
Entity FindPavement(EntityManager& entities, const Vec3& door) {
    // Farthest limits which nodes are considered; Radius is the margin given to each car's square
    // when the way is tested.
    constexpr float Farthest = 40, Radius = 0.4f;  // metres
    std::vector<std::pair<float, Entity>> nodes;
    Query<const NodeSettingsComponent, const LocalToWorld>(entities).Each(
        [&](Entity one, const NodeSettingsComponent& settings, const LocalToWorld& place) {
            const float distance = DistanceSquared(place.Position, door);
            if (settings.NodeType == PedestrianNodeType::Default && distance < Farthest * Farthest)
                nodes.emplace_back(distance, one);
        });
    if (nodes.empty()) return {};
    // Sorting by distance lets the search below stop at the first open node, which is then also
    // the nearest open one.
    std::ranges::stable_sort(nodes, {}, [](const auto& one) { return one.first; });
    const auto* cars = entities.TrySingle<CarHashMap>();
    // A node is open if the straight line to it from the door crosses no car near the door.
    // Without a car map every node is open.
    const auto isOpen = [&](const std::pair<float, Entity>& node) {
        const Vec3 place = entities.Get<const LocalToWorld>(node.second).Position;
        return !cars || !cars->Cars->Near(door, CarReach, [&](const CarHashEntityComponent& car) {
            return ObstacleSquare(car, Radius).FindCrossing(door, place).has_value();
        });
    };
    const auto open = std::ranges::find_if(nodes, isOpen);
    // If cars block all the ways, the nearest node has to do.
    return open != nodes.end() ? open->second : nodes.front().second;
}

// He does not duck first, as passers-by do.
void RunAtOnce(CommandBuffer& commands, const EntityManager& entities, Entity driver, const Vec3& danger, float now) {
    constexpr float Reach = 4, Seconds = 5, LongAgo = 100;
    const auto* prefab = entities.TrySingle<PedestrianEntityPrefabComponent>();
    // Bake adds ImpactTriggerData together with the switched off ProcessScaryRunningTag, so this
    // one check covers both uses below.
    if (!prefab || !entities.Has<ImpactTriggerData>(prefab->PrefabEntity)) return;  // nobody flees
    // The start is put 100 seconds back and the end 5 seconds ahead: at time 20 the trigger runs
    // from -80 to 25, so it already counts as old.
    commands.Set(driver, ImpactTriggerData{.TriggerPositions{danger},
                                           .Count = 1,
                                           .TriggerDistanceSQ = Reach * Reach,
                                           .StartTime = now - LongAgo,
                                           .EndTime = now + Seconds});
    commands.Switch<ProcessScaryRunningTag>(driver, true);
}

}  // namespace

// He runs to the pavement, away from a danger that is put behind him.
void ParkingSpawnHelper::PutOutDriver(CommandBuffer& commands, World& world, Entity car) {
    constexpr float StepFromCar = 0.6f, BehindHim = 1;  // metres
    EntityManager& entities = world.Entities();
    const LocalToWorld at = entities.Get<LocalToWorld>(car);
    const auto* bounds = entities.TryGet<BoundsComponent>(car);
    // Measured from the middle of the car: with an extent of 0.9 he stands 1.5 m to its left.
    // Without bounds an extent of 1 is assumed.
    const float aside = (bounds ? bounds->Extents().x : 1) + StepFromCar;
    const Vec3 door = at.Position - at.Rotation * Right * aside;
    const Entity node = FindPavement(entities, door);
    const Vec3 pavement = node ? entities.Get<const LocalToWorld>(node).Position : door;
    // The car's index goes into the seed, so drivers put out at the same moment differ.
    const Entity driver = Spawn(commands, entities,
                                {.Seed = GetSeed(static_cast<float>(world.Time().Elapsed), car.Index),
                                 .SpawnPointEntity = node,
                                 .CustomSpawnPosition = door});
    if (!driver) return;
    // Replaces the random neighbour that Spawn chose: he has to reach the pavement node itself
    // before walking on from there.
    commands.Set(driver,
                 DestinationComponent{
                     .Value = pavement, .PreviousDestination = door, .DestinationNode = node, .PreviuosDestinationNode = node});
    // The danger lies on the line from pavement to door, 1 m beyond the door: with the door at 0
    // and the pavement at 5, it is at -1.
    const Vec3 danger = door - NormalizedSafe(Flat(pavement - door)) * BehindHim;
    AreaTriggerUtils::CreateScaryTrigger(world, danger, {.Distance = 4});
    RunAtOnce(commands, entities, driver, danger, static_cast<float>(world.Time().Elapsed));
}

// Places members on a cross around the center: 0 and 1 face each other on one axis, 2 and 3 on the
// axis at right angles, and member 4 is back on the side of member 0. With a group angle of 30 and
// a deviation of 5, the four directions are 35, 215, -55 and 125 degrees.
LocalTransform TalkPeopleSpawnHelper::GetSpawnPosition(const EntityManager& entities, int memberIndex, int groupAngle,
                                                       const Vec3& center, uint32_t seed) {
    constexpr float DISTANCE_FROM_SPAWN_POINT = 0.6f, MAX_SHIFT_FROM_SPAWN_AXIS = 0.2f, MAX_RANDOM_DEVIATION_ANGLE = 20;
    const float deviation = GeneratorFrom(seed).NextFloat(-MAX_RANDOM_DEVIATION_ANGLE, MAX_RANDOM_DEVIATION_ANGLE);
    const int angle = memberIndex % 4 < 2 ? groupAngle : groupAngle - 90;
    const Vec3 axis = AngleAxis(deviation + static_cast<float>(angle), Up) * Forward;

    // The step through int matters, as converting a negative float straight to unsigned is
    // undefined. A deviation of -3.2 becomes -4 and then wraps around, which does no harm in a
    // seed.
    const auto wholeDegrees = static_cast<uint32_t>(static_cast<int>(std::floor(deviation)));
    const float shift =
        GeneratorFrom(seed + wholeDegrees * SeedStep).NextFloat(-MAX_SHIFT_FROM_SPAWN_AXIS, MAX_SHIFT_FROM_SPAWN_AXIS);
    // The shift of at most 0.2 m either way puts the member 0.4 to 0.8 m from the center.
    const Vec3 outward = axis * (memberIndex % 2 == 0 ? 1.0f : -1.0f);
    Vec3 place = center + outward * (DISTANCE_FROM_SPAWN_POINT + shift);
    if (const auto* city = entities.TrySingle<CityLayoutReference>()) place.y = city->Layout->HeightUnder(place);
    return {place, LookRotation(-outward)};
}

}  // namespace city
