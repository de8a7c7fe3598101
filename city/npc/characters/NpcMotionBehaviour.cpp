/*
 * Drives a character that is a scene object with a walking capsule, while it shares the streets
 * with cars, people and props that are entities. In each fixed step the wish to move is steered
 * through people, Walk turns it into a velocity, obstacles trim that, and the capsule moves. Each
 * frame then passes the velocity to the related entity and the gait to the animator, and the late
 * frame pushes the capsule out of cars. The gait is the state that the steps and the frames share.
 */
#include "city/core/Components.h"
#include "city/core/GeneralSettings.h"
#include "city/core/HybridEntity.h"
#include "city/npc/Controls.h"
#include "city/npc/Locomotion.h"
#include "city/npc/NpcBehaviour.h"
#include "city/npc/Steering.h"
#include "engine/entities/World.h"
#include "engine/physics/ScenePhysics.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(NpcMotionBehaviour) { field("runningSpeed", &NpcMotionBehaviour::runningSpeed).Range(1, 20).Unit("m/s"); }

// Each of these may be missing on the object; the methods below check before they use them.
void NpcMotionBehaviour::OnCreate() {
    characterController_ = Owner().Get<WalkingCapsule>();
    animator_ = Owner().Get<Animator>();
    npcBehaviour_ = Owner().Get<NpcBehaviourBase>();
    input_ = Owner().Get<IMotionInput>();
    shootTargetProvider_ = Owner().Get<IShootTargetProvider>();
    entity_ = Owner().Get<IHybridEntityRef>();
}

float NpcMotionBehaviour::SpeedFactor() const {
    return isShooting_ && npcBehaviour_ ? std::max(npcBehaviour_->ReducationFactor(), 1.0f) : 1;
}

// The gait of the character's entity, which a blast shoves.
AnimatorMovementComponent& NpcMotionBehaviour::Gait() {
    World* world = entity_ ? World::FindDefault() : nullptr;
    // Looked up anew on each call. Without an entity, or without the component on it, the
    // character's own gait_ serves, so Walk and the animator still work on the same state.
    auto* shared = world ? world->Entities().TryEdit<AnimatorMovementComponent>(entity_->RelatedEntity()) : nullptr;
    AnimatorMovementComponent& gait = shared ? *shared : gait_;
    // Written each time, so a change of the field takes effect at once and the entity's copy can't
    // differ.
    gait.RunningSpeed = runningSpeed;
    return gait;
}

void NpcMotionBehaviour::OnStep() {
    if (!characterController_ || !characterController_->Enabled()) return;
    const float seconds = GetStage().Time.FixedStep;
    // A distance for this step, not a speed: at 9.81 and 0.02 s it is about 0.2 m down. It is not
    // summed up over steps, and on the ground it keeps the capsule pressed down.
    Vec3 way = ScenePhysics::Gravity() * seconds;
    // In the air there is no steering and no turning, and Walk is not called, so the gait stays as
    // it was.
    if (characterController_->IsGrounded()) {
        const std::optional<Vec3> aim =
            shootTargetProvider_ ? shootTargetProvider_->GetShootDirection(Owner().Position()) : std::nullopt;
        const LocomotionStep step = Walk({.Aim = aim.value_or(Zero),
                                          .Way = input_ ? ThroughPeople(input_->MovementInput()) : Zero,
                                          .Facing = Owner().Forward(),
                                          .Place = Owner().Position(),
                                          .SpeedFactor = SpeedFactor(),
                                          .Seconds = seconds},
                                         Gait());
        if (step.Rotation) Owner().SetRotation(*step.Rotation);
        // Walk has noted its velocity before this trims it. What the obstacles take away therefore
        // appears as lost headway in the next step, and the animation slows down.
        way += PastObstacles(step.Velocity, seconds) * seconds;
    }
    characterController_->Move(way);
}

// Bends the wish, while PastObstacles limits the finished velocity. Both read the capsule's radius
// unchecked, so they may be called only once the capsule is known to exist, as OnStep does.
Vec3 NpcMotionBehaviour::ThroughPeople(const Vec3& way) const {
    const World* world = World::FindDefault();
    const auto* people = world ? world->Entities().TrySingle<NpcHashMap>() : nullptr;
    if (!people) return way;
    return ThroughPedestrians(world->Entities(), *people->NpcMultiHashMap, Owner().Position(), characterController_->Radius(),
                              way, runningSpeed);
}

// Its capsule meets no pedestrians, only cars and props that are scene objects, and would stop at a lamp post.
Vec3 NpcMotionBehaviour::PastObstacles(const Vec3& velocity, float seconds) const {
    const World* world = World::FindDefault();
    const auto* cars = world ? world->Entities().TrySingle<CarHashMap>() : nullptr;
    const auto* props = world ? world->Entities().TrySingle<StandingProps>() : nullptr;
    const auto* people = world ? world->Entities().TrySingle<NpcHashMap>() : nullptr;
    const Vec3 place = Owner().Position();
    const float radius = characterController_->Radius();
    // Each call gets what the one before has left of the way, so the props have the last word. A
    // map that doesn't exist skips its part.
    Vec3 way = velocity;
    if (people)
        way = SlideAlongPeople(*people->NpcMultiHashMap, Entity(), place, radius, way, seconds, /*alongCharacters=*/false);
    if (cars) way = SlideAlongCars(*cars->Cars, place, radius, way, seconds);
    if (props) way = SlideAlongProps(*props->All, place, radius, way, seconds);
    return way;
}

// Cars that are entities don't push its capsule. So it is shoved along like a body of theirs, once they have moved.
void NpcMotionBehaviour::OnLateFrame() {
    const World* world = World::FindDefault();
    const auto* core = world ? world->Entities().TrySingle<GeneralCoreSettingsDataReference>() : nullptr;
    const auto* cars = world ? world->Entities().TrySingle<CarHashMap>() : nullptr;
    if (!characterController_ || !characterController_->IsActiveAndEnabled() || !cars || !core ||
        !core->Config->PellowPhysics())
        return;
    // This is a distance, not a velocity, so it goes to Move without a time factor.
    const Vec3 way = WayOutOfCars(world->Entities(), *cars->Cars, Owner().Position(), characterController_->Radius());
    if (way != Zero) characterController_->Move(way);
}

void NpcMotionBehaviour::OnFrame() {
    if (World* world = entity_ ? World::FindDefault() : nullptr) {
        if (auto* velocity = world->Entities().TryEdit<VelocityComponent>(entity_->RelatedEntity()))
            velocity->Value = characterController_ ? Flat(characterController_->Velocity()) : Zero;
    }
    if (!animator_) return;
    const AnimatorMovementComponent& gait = Gait();
    animator_->SetFloat("yInput", GaitShown(gait));
    animator_->SetFloat("xInput", gait.CurrentSideLerp);
    // Read back from the animator, where NpcBehaviourBase::Shoot sets it. It must come before
    // SpeedMultiplier, since SpeedFactor depends on it; the fixed steps use it too.
    isShooting_ = animator_->GetBool("IsAiming");
    animator_->SetFloat("SpeedMultiplier", StrideRate(gait) * SpeedFactor());
}

}  // namespace city
