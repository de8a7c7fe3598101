/*
 * Turns what is authored on prefabs and scene objects into components on entities. The character
 * baker gives a body all that it needs to move, fall, be hit and find its way; the police baker
 * adds just two components, so a police body gets the rest from the character baker. The prefab
 * baker records which body belongs to which kind, and NpcEntityFactory later searches these
 * records and copies the body it finds.
 */
#include "city/npc/NpcAuthoring.h"

#include "city/core/Components.h"
#include "city/core/CopyTransform.h"
#include "city/core/DamageEvents.h"
#include "city/core/EntityPools.h"
#include "city/core/Health.h"
#include "city/core/SwitchedOff.h"
#include "city/pedestrians/Components.h"
#include "engine/navigation/Navigation.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/scene/Describe.h"
#include "engine/scene/NamedNumbers.h"

namespace city {

COMPONENT(NpcPhysicsShapeAuthoring) {
    using T = NpcPhysicsShapeAuthoring;
    field("circleColliderRadius", &T::circleColliderRadius).Range(0, 5).Unit("m").Help("In which bullets and cars find it");
    field("runningSpeed", &T::runningSpeed).Range(1, 20).Unit("m/s");
    field("groundCastLayer", Named<CollisionCategories::Names>(&T::groundCastLayer)).Help("What is ground");
    field("groundCasterPoint", &T::groundCasterPoint).Help("A few centimetres above the sole. None: it never falls");
}
COMPONENT(PoliceEntityNpcAuthoring) {}
COMPONENT(NpcEntityPrefabAuthoring) {
    field("shapeType", &NpcEntityPrefabAuthoring::shapeType);
    field("physicsShapePrefab", &NpcEntityPrefabAuthoring::physicsShapePrefab);
}
COMPONENT(NpcGroundConfigAuthoring) {
    using T = NpcGroundConfig;
    field("castDistance", &T::CastDistance).Range(0, 100).Unit("m").Help("How far below them characters look for ground");
    // A fall that begins nearer to the ground than this counts as a short one, so short falls
    // exist only if this is larger than fallingDistance.
    field("stopFallingDistance", &T::StopFallingDistance).Range(0, 100).Unit("m").Help("Within which they get ready to land");
    field("fallingDistance", &T::FallingDistance).Range(0, 100).Unit("m").Help("A smaller drop is a step");
    // The measured distance must be strictly smaller than this, so zero could never count as
    // landed. It is measured from the caster point, so it has to exceed that point's height above
    // the sole.
    field("groundedDistance", &T::GroundedDistance).Range(0.01, 10).Unit("m");
}

namespace {

constexpr int InitialHealth = 4;

// It plans its ways as pedestrians do, with their records and systems.
void AddNavigation(EntityManager& entities, Entity body) {
    entities.Add(body, ComponentSet::Of<NpcTargetComponent, NpcNavAgentComponent, HeadwayComponent, NavAgentTag,
                                        NavAgentComponent, NavAgentSteeringComponent>());
    // They are there from the start but off, so a request for a path, as in SetCustomTarget, is
    // only a switch.
    AddSwitchedOff<UpdateNavTargetTag, EnabledNavigationTag, AchievedNavTargetTag>(entities, body);
    Navigation::AddPlanComponents(entities, body);
}

}  // namespace

BAKER(NpcPhysicsShapeAuthoring) {
    const Entity body = baker.Self();
    EntityManager& entities = baker.Entities();
    entities.Add(
        body,
        ComponentSet::Of<NpcTag, InputComponent, NpcCombatStateComponent, AnimatorMovementComponent, NpcStateComponent,
                         AnimatorStateComponent, VelocityComponent, AliveTag, InterpolateTransformData, RagdollComponent>());
    AddSwitchedOff<AnimatorFallingState, ProcessHitReactionTag, RagdollActivateEventTag>(entities, body);
    AddNavigation(entities, body);
    entities.Set(body, AnimatorMovementComponent{.RunningSpeed = authoring.runningSpeed});
    entities.Add(body, NpcTypeComponent{NpcType::Player});
    // Only a starting value. SetUp in the factories replaces it for the player, and for police
    // whose object has a HealthBase.
    entities.Add(body, HealthComponent(InitialHealth));
    entities.Add(body, CircleColliderComponent{authoring.circleColliderRadius});
    entities.Add(body, FactionTypeComponent{FactionType::All});
    PoolEntityUtils::AddPoolComponents(entities, body, EntityWorldType::HybridEntity);

    // Without a caster the body gets no GroundCasterRef, so NpcGroundStateSystem passes it over
    // and its state stays as it was.
    if (const Entity caster = baker.Of(authoring.groundCasterPoint)) {
        // The ray system writes its result on the caster, and the state system gets there from the
        // body through GroundCasterRef. The caster must be a direct child of the body, because the
        // ray starts from the parent's LocalTransform and the caster's own.
        baker.Add(caster, GroundCasterComponent{.CastingLayer = authoring.groundCastLayer});
        baker.Add(body, GroundCasterRef{caster});
    }
}

BAKER(PoliceEntityNpcAuthoring) { baker.Add(baker.Self(), ComponentSet::Of<EnemyNpcTag, EnemyNpcTargetComponent>()); }

BAKER(NpcEntityPrefabAuthoring) {
    baker.Add(baker.Extra(), NpcPrefabComponent{authoring.shapeType, baker.Of(authoring.physicsShapePrefab)});
}

}  // namespace city
