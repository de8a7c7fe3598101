/*
 * Ties a character's scene object to the entity that is its body. While bound, the object takes
 * its shots from the entity's input and writes landings, targets, combat state and health back to
 * it. Each access looks the entity up anew, so without a living entity these calls leave the
 * body's side alone. The order counts: Bind gives the entity, then Initialize announces it,
 * whereupon the health behaviour writes a value that came too early. After the death effect, or
 * when disabled, the object lets go of its entity, so that a former body no longer moves it.
 */
#include "city/npc/NpcBehaviourEntity.h"

#include "city/core/CopyTransform.h"
#include "city/core/CullPhysics.h"
#include "city/core/EntityPools.h"
#include "city/core/Health.h"
#include "city/npc/Locomotion.h"
#include "city/pedestrians/Components.h"
#include "city/player/Components.h"
#include "engine/base/Random.h"
#include "engine/entities/World.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"

namespace city {

COMPONENT(NpcBehaviourEntity) {
    field.Base<NpcBehaviourBase>();
    field("npcType", &NpcBehaviourEntity::npcType).Help("Which body it gets");
}
COMPONENT(EnemyNpcBehaviourEntity) {
    field.Base<NpcBehaviourEntity>();
    field("ShouldMoving", &EnemyNpcBehaviourEntity::ShouldMoving).Help("It also moves out of combat");
}
COMPONENT(NpcEntityHealthBehaviour) {}
COMPONENT(PedestrianEntityHealthBehaviour) { field.Base<NpcEntityHealthBehaviour>(); }
ASSET(NpcHybridComponent) { field.Base<HybridComponentBase>(); }

namespace {

// Gives null if there is no default world or the entity no longer exists, so callers have one
// pointer to test. The pointer is not kept, since the entity may be destroyed between two calls.
EntityManager* ManagerOf(Entity entity) {
    World* world = World::FindDefault();
    return world && world->Entities().Exists(entity) ? &world->Entities() : nullptr;
}

template <typename T>
void SwitchOff(EntityManager& entities, Entity entity) {
    // Death comes to bodies with different sets of components, so a missing one is passed over.
    if (entities.Has<T>(entity)) entities.Switch<T>(entity, false);
}

}  // namespace

// --- the character ---

EntityManager* NpcBehaviourEntity::Entities() const { return isBound_ ? ManagerOf(relatedEntity_) : nullptr; }

bool NpcBehaviourEntity::HasEntity() const { return Entities(); }

bool NpcBehaviourEntity::IsOfBand() const {
    const EntityManager* entities = Entities();
    return entities && entities->Has<PlayerMobNpcComponent>(relatedEntity_);
}

// The factory also passes on the empty entity that it gets when no body could be made. isBound_ is
// then true all the same, and it is left to the existence check in ManagerOf to keep the character
// without a body.
void NpcBehaviourEntity::Bind(Entity body) {
    relatedEntity_ = body;
    isBound_ = true;
}

void NpcBehaviourEntity::OnCreate() {
    NpcBehaviourBase::OnCreate();
    CanControl = true;
    // The entity moves the object. An agent only lets others walk round it.
    if (auto* agent = Owner().Get<NavMeshAgent>()) agent->updatePosition = agent->updateRotation = false;
    // Else the hull of a car would stop at the character as at a wall. RunOverSystem hurts people whom cars run over.
    if (auto* collider = Owner().Get<Collider>()) collider->LetPass(Layers::MaskOf("Car"));
    if (auto* reaction = Owner().Get<INpcHitReaction>()) reaction->OnDeathEffectFinished.Add(this, [this] { LeaveEntity(); });
    // NpcControllerSystem slows a shooting body by this factor, where 0 means no slowing. The
    // whole component is replaced, so its other fields go back to their defaults when a weapon is
    // selected.
    WeaponHolder().OnSelectWeapon.Add(this, [this](NpcWeaponHolder&, WeaponType) {
        if (EntityManager* entities = Entities())
            entities->Set(relatedEntity_, NpcCombatStateComponent{.ReducationFactor = ReducationFactor()});
    });
}

void NpcBehaviourEntity::Initialize(const Vec3& spawnPosition, int localSpawnIndex) {
    if (auto* agent = Owner().Get<NavMeshAgent>()) agent->Warp(spawnPosition);
    EntityManager* entities = Entities();
    // Only members of the band carry this component; for others the index is dropped.
    if (auto* member = entities ? entities->TryEdit<PlayerMobNpcComponent>(relatedEntity_) : nullptr)
        member->SideIndex = localSpawnIndex;
    // It is raised even if there is no body, so listeners have to check for themselves.
    OnEntityInitialized(relatedEntity_);
}

void NpcBehaviourEntity::OnFrame() {
    const EntityManager* entities = Entities();
    if (!entities) return;
    // A zero direction, and not a mere return, makes the weapon cease fire whatever the body's
    // input still says.
    if (!IsAlive()) return Shoot(Zero);
    Shoot(ShotOf(entities->Get<InputComponent>(relatedEntity_)));
}

// A clip that ends late must not end the next fall.
void NpcBehaviourEntity::Landed() {
    EntityManager* entities = Entities();
    // Fall in the ground systems waits for this flag, ends the fall and then clears it with the
    // rest of the animator's state.
    if (entities && entities->Get<NpcStateComponent>(relatedEntity_).IsFalling)
        entities->Edit<AnimatorStateComponent>(relatedEntity_).IsLanded = true;
}

void NpcBehaviourEntity::SetCustomTarget(const Vec3& targetPosition, const Quat& targetRotation) {
    EntityManager* entities = Entities();
    // The player's body has lost its NavAgentComponent in SetUp, so such orders do nothing to it.
    if (!entities || !entities->Has<NavAgentComponent>(relatedEntity_)) return;
    entities->Add(relatedEntity_, NpcCustomDestinationComponent{.Destination = targetPosition, .DstRotation = targetRotation});
    entities->Set(relatedEntity_, InputComponent());  // who was shooting has other things to do
    // A plan at once, however short ago the last one was made.
    entities->Set(relatedEntity_, NavAgentComponent{.PathEndPosition = targetPosition,
                                                    .LastUpdateTimestamp = std::numeric_limits<float>::lowest()});
    // The tag for the path in use goes off and the one that asks for a new target goes on. Both
    // were baked in by AddNavigation.
    entities->Switch<EnabledNavigationTag>(relatedEntity_, false);
    entities->Switch<UpdateNavTargetTag>(relatedEntity_, true);
}

// Takes away only the destination. The path end and the tags that SetCustomTarget wrote stay as
// they are.
void NpcBehaviourEntity::ResetCustomTarget() {
    if (EntityManager* entities = Entities()) entities->Remove<NpcCustomDestinationComponent>(relatedEntity_);
}

// relatedEntity_ is kept, because LeaveEntity still needs it to cut the link to the object.
void NpcBehaviourEntity::DestroyEntity() {
    if (EntityManager* entities = Entities()) PoolEntityUtils::DestroyEntity(*entities, relatedEntity_);
    isBound_ = false;
}

// The object still lies there dead, or is back in its pool and soon somebody else's. Its entity, which goes later, must leave
// it alone.
void NpcBehaviourEntity::LeaveEntity() {
    DestroyEntity();
    // Entities() would give null here, as DestroyEntity has just cleared isBound_, so the entity
    // is looked up directly. A second call, as when the object is disabled after its death effect,
    // finds the handle empty.
    if (EntityManager* entities = ManagerOf(relatedEntity_)) entities->Set(relatedEntity_, SceneObjectLink());
    relatedEntity_ = {};
}

void NpcBehaviourEntity::OnDisable() {
    LeaveEntity();
    // Comes last, so whoever listens meets a character that has already let go of its body.
    OnDisableCallback(*this);
}

// --- enemies ---

void EnemyNpcBehaviourEntity::OnCreate() {
    NpcBehaviourEntity::OnCreate();
    SetInCombat(false);
}

// The flag and the weapon change even without a body, but the tag, the range and the target need
// one. So combat has to be started after Bind, or the body never learns of it.
void EnemyNpcBehaviourEntity::SetInCombat(bool inCombat) {
    constexpr float NearestRange = 4, FarthestRange = 8;  // metres
    inCombat_ = inCombat;
    WeaponHolder().SwitchVisibleState(inCombat);
    EntityManager* entities = Entities();
    if (!entities) return;
    if (inCombat) {
        entities->Add<EnemyNpcCombatStateTag>(RelatedEntity());
        // Drawn anew at each call, so the same enemy may keep 4.6 m in one fight and 7.1 m in the
        // next.
        entities->Edit<EnemyNpcTargetComponent>(RelatedEntity()).Range = SharedRandom().NextFloat(NearestRange, FarthestRange);
    } else {
        entities->Set(RelatedEntity(), NpcTargetComponent());
        entities->Remove<EnemyNpcCombatStateTag>(RelatedEntity());
        // Only the shot is cleared. The moving input stays, for those who also walk out of combat.
        entities->Edit<InputComponent>(RelatedEntity()).ShootDirection = Zero;
        // OnFrame returns early for an enemy that is out of combat and does not move, so nothing
        // later would stop its fire.
        Shoot(Zero);
    }
}

void EnemyNpcBehaviourEntity::OnFrame() {
    if (!inCombat_ && !ShouldMoving) return;
    if (inCombat_ && !ShouldMoving && !WeaponHolder().IsHided()) SetAnimatorWeaponIndex();
    NpcBehaviourEntity::OnFrame();
}

void EnemyNpcBehaviourEntity::OnDisable() {
    // The flag alone is enough, since the body with its combat tag and target is given up right
    // after. The object thus comes back out of combat.
    inCombat_ = false;
    NpcBehaviourEntity::OnDisable();
}

// --- health ---

EntityManager* NpcEntityHealthBehaviour::Entities() const { return npcEntity_ ? ManagerOf(Body()) : nullptr; }

void NpcEntityHealthBehaviour::OnCreate() {
    npcHitReaction_ = Owner().Get<INpcHitReaction>();
    npcEntity_ = Owner().Get<IHybridEntityRef>();
    if (!npcEntity_) return;
    npcEntity_->OnEntityInitialized.Add(this, [this](Entity) {
        // The value is taken out of awaited_ before Initialize runs. If there is still no body,
        // Initialize can store it there again for the next time.
        if (awaited_) Initialize(*std::exchange(awaited_, std::nullopt));
    });
}

// Without a body or a HealthComponent the answer is 0, which callers cannot tell from having no
// health left.
int NpcEntityHealthBehaviour::CurrentHealth() const {
    const EntityManager* entities = Entities();
    const auto* health = entities ? entities->TryGet<HealthComponent>(Body()) : nullptr;
    return health ? health->Value : 0;
}

int NpcEntityHealthBehaviour::MaxHp() const {
    const EntityManager* entities = Entities();
    const auto* health = entities ? entities->TryGet<HealthComponent>(Body()) : nullptr;
    return health ? health->MaxValue : 0;
}

void NpcEntityHealthBehaviour::SetCurrentHealth(int value) {
    EntityManager* entities = Entities();
    HealthComponent* health = entities ? entities->TryEdit<HealthComponent>(Body()) : nullptr;
    if (!health) return;
    health->Value = value;
    // The maximum only ever grows here. With 4 of 4, setting 6 gives 6 of 6, and setting 3 after
    // that gives 3 of 6.
    health->MaxValue = std::max(health->MaxValue, value);
    health->HitDirection = ForceDirection;
}

// Health may be set before the body is bound. It then waits for OnEntityInitialized, and a later
// value replaces an earlier one.
void NpcEntityHealthBehaviour::Initialize(int initialHP) {
    if (Entities()) SetCurrentHealth(initialHP);
    else awaited_ = initialHP;
}

void NpcEntityHealthBehaviour::HandleHitReaction(const Vec3& position, const Vec3& forceDirection) {
    if (npcHitReaction_) npcHitReaction_->HandleHitReaction(position, forceDirection);
}

void NpcEntityHealthBehaviour::ActivateDeathVFX() {
    if (npcHitReaction_) npcHitReaction_->ActivateDeathEffect(ForceDirection);
    // Looked up only after the effect has begun. Should the effect finish at once, LeaveEntity has
    // already given the body away and nothing below may touch it.
    EntityManager* entities = Entities();
    if (!entities) return;
    // From here on the body no longer moves the object, which is left to the death effect.
    SwitchOff<CopyTransformToSceneObject>(*entities, Body());
    SwitchOff<AliveTag>(*entities, Body());
    if (auto* health = entities->TryEdit<HealthComponent>(Body())) {
        *health = HealthComponent();
        // A hit without damage, which leaves the direction and the place of the last blow on the
        // fresh component.
        health->Hit(0, ForceDirection, Owner().Position());
        health->ForceMultiplier = 1;
    }
    if (auto* ragdoll = entities->TryEdit<RagdollComponent>(Body()))
        *ragdoll = {Owner().Position(), Owner().Rotation(), ForceDirection, /*ForceMultiplier=*/1, /*Activated=*/true};
    // Or it would stand in the way, and drag the fallen object along.
    if (entities->Has<PhysicsWorldIndex>(Body())) ParkBody(*entities, Body());
}

void PedestrianEntityHealthBehaviour::ActivateDeathVFX() {
    // The base goes first because it fills RagdollComponent, which has to be complete before the
    // event is switched on.
    NpcEntityHealthBehaviour::ActivateDeathVFX();
    EntityManager* entities = Entities();
    if (entities && entities->Has<RagdollActivateEventTag>(Body())) entities->Switch<RagdollActivateEventTag>(Body(), true);
}

// --- of a scene object ---

ComponentSet NpcHybridComponent::GetComponentSet() const { return ComponentSet::Of<NpcTag, AliveTag, NpcTypeComponent>(); }

void NpcHybridComponent::Initialize(EntityManager& entities, SceneObject&, Entity entity) {
    // GetComponentSet has already added the component with its default value, so here it is only
    // set.
    entities.Set(entity, NpcTypeComponent{NpcType::Npc});
}

}  // namespace city
