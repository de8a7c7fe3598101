/*
 * Builds the pedestrian template in two stages. Baking first gives it the components that do not
 * depend on settings, many of them tags that are present but switched off. Bake then reads the
 * settings singletons and adds, removes or fills in what the chosen physics, navigation, health
 * and skin options call for, so it has to come after the first stage. A separate system base runs
 * its own Bake over a set of templates and plays the recorded changes in one go.
 */
#include "city/pedestrians/PedestrianAuthoring.h"

#include "city/core/CullPhysics.h"
#include "city/core/EntityPools.h"
#include "city/core/SwitchedOff.h"
#include "city/crowd/Components.h"
#include "city/crowd/PedestrianSkins.h"
#include "engine/baking/Baker.h"
#include "engine/navigation/Navigation.h"
#include "engine/scene/Describe.h"

namespace city {

namespace {

// Either setting alone asks for a body, but in a world without PellowPhysics it is removed all the
// same. A body that stays is tagged and parked if CullPhysics is on and there is a BodyCollider;
// otherwise it is left as it was.
void FitBody(EntityManager& entities, Entity pedestrian, const MiscConversionSettings& people,
             const GeneralCoreSettingsData& world) {
    const bool wantsBody = people.EntityType == PedestrianEntityType::Physics || people.CollisionType == CollisionType::Physics;
    if (!wantsBody || !world.PellowPhysics()) return RemoveBody(entities, pedestrian);
    if (!world.CullPhysics || !entities.Has<BodyCollider>(pedestrian)) return;
    entities.Add<CullPhysicsTag>(pedestrian);
    ParkBody(entities, pedestrian);
}

// Disabled returns before the last line, so that mode adds no EnabledNavigationTag. The three
// other modes end with the tag present but off, ready to be switched on as
// ParkingSpawnHelper::Spawn does.
void AddNavigation(EntityManager& entities, Entity pedestrian, const MiscConversionSettings& people) {
    const ComponentSet persistent = ComponentSet::Of<PersistNavigationTag, PersistNavigationComponent>();
    switch (people.ObstacleAvoidanceType) {
        case ObstacleAvoidanceType::Disabled:
            return;
        case ObstacleAvoidanceType::CrowdNavigation:
            entities.Add(pedestrian, ComponentSet::Of<CustomLocomotionTag, AgentInitTag>());
            entities.Add(pedestrian, persistent);
            break;
        case ObstacleAvoidanceType::LocalAvoidance:
            entities.Add(pedestrian, ComponentSet::Of<LocalAvoidanceAgentTag, PathPointAvoidanceElement>());
            // ParkingSpawnHelper::Spawn looks for PathLocalAvoidanceEnabledTag on the template
            // before it sets a detour, and no other mode here adds it.
            AddSwitchedOff<PathLocalAvoidanceEnabledTag, UpdateNavTargetTag>(entities, pedestrian);
            break;
        case ObstacleAvoidanceType::CalcNavPath:
            entities.Add<NavAgentTag>(pedestrian);
            Navigation::AddPlanComponents(entities, pedestrian);
            // Persist gets the same two components as CrowdNavigation. Otherwise the
            // UpdateNavTargetTag that came with AddPedestrianComponents is switched off.
            if (people.PedestrianNavigationType == NpcNavigationType::Persist) entities.Add(pedestrian, persistent);
            else entities.Switch<UpdateNavTargetTag>(pedestrian, false);
            break;
    }
    AddSwitchedOff<EnabledNavigationTag>(entities, pedestrian);
}

void AddRagdoll(EntityManager& entities, Entity pedestrian, RagdollType type) {
    entities.Add<RagdollComponent>(pedestrian);
    AddSwitchedOff<RagdollActivateEventTag>(entities, pedestrian);
    if (type == RagdollType::Custom) entities.Add<CustomRagdollTag>(pedestrian);
}

}  // namespace

COMPONENT(PedestrianAuthoring) {}
BAKER(PedestrianAuthoring) {
    const Entity pedestrian = baker.Self();
    PedestrianEntityBakingUtils::AddPedestrianComponents(baker.Entities(), pedestrian);
    baker.Add(pedestrian, ComponentSet::Of<CullStateBakingTag, CustomBakingTag>());
}

void PedestrianEntityBakingUtils::AddPedestrianComponents(EntityManager& entities, Entity pedestrian) {
    entities.Add(
        pedestrian,
        ComponentSet::Of<PedestrianMovementSettings, PedestrianCommonSettings, CollisionComponent, ContactRestComponent,
                         StateComponent, AnimationStateComponent, NextStateComponent, HealthComponent, AliveTag,
                         CircleColliderComponent, DestinationComponent, DestinationDistanceComponent, NavAgentComponent,
                         NavAgentSteeringComponent, PaceComponent, HasTargetTag, UpdateNavTargetTag, InPermittedRangeTag>());
    entities.Add(pedestrian, NpcTypeComponent{NpcType::Pedestrian});
    entities.Add(pedestrian, CullStateComponent{.State = CullState::CloseToCamera});  // until culling knows better
    PoolEntityUtils::AddPoolComponents(entities, pedestrian);
    // These are added now and left off, so that later code can flip a tag instead of adding a
    // component to a living pedestrian.
    AddSwitchedOff<ReachTargetTag, ProcessEnterDefaultNodeTag, MovementStateChangedEventTag, AchievedNavTargetTag, IdleTag,
                   HasCollisionTag, HasSkinTag, InViewOfCameraTag, CulledEventTag>(entities, pedestrian);
}

// All four settings singletons must exist, since their configs are dereferenced straight away, and
// the pedestrian must already carry what AddPedestrianComponents gives.
void PedestrianEntityBakingUtils::Bake(EntityManager& entities, Entity pedestrian) {
    const MiscConversionSettings& people = *entities.Single<MiscConversionSettingsReference>().Config;
    const GeneralCoreSettingsData& world = *entities.Single<GeneralCoreSettingsDataReference>().Config;
    const CommonGeneralSettingsData& common = *entities.Single<CommonGeneralSettingsReference>().Config;
    const PedestrianGeneralSettingsData& features = *entities.Single<PedestrianGeneralSettingsReference>().Config;

    entities.Set(pedestrian, CircleColliderComponent{people.PedestrianColliderRadius});
    FitBody(entities, pedestrian, people, world);
    if (features.TriggerSupport) {
        entities.Add(pedestrian, ComponentSet::Of<TriggerConsumerTag, ImpactTriggerData>());
        AddSwitchedOff<ProcessScaryRunningTag, ScaryRunningTag>(entities, pedestrian);
    }
    if (features.NavigationSupport) AddNavigation(entities, pedestrian, people);
    // A ragdoll depends on health support. It is also held back where PellowSimulation is on
    // without PellowPhysics; in the other combinations HasRagdoll decides.
    if (!common.HealthSupport) entities.Remove<HealthComponent>(pedestrian);
    else if (people.HasRagdoll && (world.PellowPhysics() || !world.PellowSimulation()))
        AddRagdoll(entities, pedestrian, people.RagdollType);
    if (common.BulletSupport) entities.Add(pedestrian, FactionTypeComponent{FactionType::City});
    // HasPhysics is narrower than the test in FitBody: with CollisionType Physics but another
    // EntityType the body is kept, yet the skin is told there is no physics.
    AddSkinComponents(entities, pedestrian,
                      {.RigType = people.PedestrianRigType,
                       .SkinType = people.PedestrianSkinType,
                       .HasPhysics = people.EntityType == PedestrianEntityType::Physics && world.PellowPhysics()});
}

// Changes are recorded while the loop goes over a snapshot and are played after the last template,
// so the entities do not change under the loop.
void PedestrianEntityCustomBakingSystemBase::OnUpdate() {
    OnUpdateBegin();
    CommandBuffer commands(Entities(), Name());
    for (const Entity pedestrian : templates_.Snapshot()) Bake(commands, pedestrian);
    commands.Play();
}

}  // namespace city
