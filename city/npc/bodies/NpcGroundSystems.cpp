// Whether characters stand, fall or land, and what keeps them upright.
#include "city/core/Groups.h"
#include "city/npc/Components.h"
#include "city/pedestrians/Components.h"
#include "engine/entities/System.h"
#include "engine/physics/Components.h"
#include "engine/physics/PhysicsWorld.h"

namespace city {

namespace {

void LookDown(const PhysicsWorld& physics, const Vec3& from, float reach, GroundCasterComponent& caster) {
    const uint32_t layer = caster.CastingLayer;
    const auto ground = physics.CastRay(from, from - Up * reach, {.Categories = {layer, layer}});
    // Fraction is the share of the ray before the hit: with a reach of 10 m, a fraction of 0.03
    // means 0.3 m.
    caster.Distance = ground ? reach * ground->Fraction : GroundCasterComponent::NoGround;
    // Without ground the normal points straight up, so whoever reads it sees level ground and not
    // a slope left over from before.
    caster.Normal = ground ? ground->Normal : Up;
}

// A fall ends when the animator says that the character stands again, however long it has been lying there.
void Fall(const NpcGroundConfig& config, float toGround, NpcStateComponent& state, AnimatorStateComponent& animator) {
    // Set while still in the air, so the animator can begin to land before the feet touch the
    // ground.
    if (toGround < config.StopFallingDistance) animator.StartedLanding = true;
    if (!animator.IsLanded) return;
    state.IsFalling = false;
    state.IsGrounded = true;
    // Clears IsLanded too. Left on, it would end the next fall in its first step.
    animator = {};
}

void Stand(const NpcGroundConfig& config, float toGround, NpcStateComponent& state, AnimatorStateComponent& animator) {
    // Between GroundedDistance and FallingDistance a character is neither grounded nor falling.
    // With 0.2 and 0.5 m, a gap of 0.3 m makes it move as if in the air, yet starts no fall.
    state.IsGrounded = state.IsLanded;
    if (toGround <= config.FallingDistance) return;
    state.IsFalling = true;
    // With a StopFallingDistance of 2 m, a drop of 1 m is short and one of 3 m is not.
    animator.ShortFalling = toGround < config.StopFallingDistance;
}

// What is left of a rotation when it may only turn about the vertical axis. Nothing is left of upside down.
Quat Upright(const Quat& rotation) {
    // Only w and y, the part about the vertical axis, are kept and brought back to length 1. From
    // w = y = 0.6 the length is about 0.849 and both become about 0.707, a quarter turn. Near zero
    // the division would blow up, so the rotation is returned unchanged.
    const float length = std::hypot(rotation.w, rotation.y);
    return length > 1e-4f ? Quat(rotation.w / length, 0, rotation.y / length, 0) : rotation;
}

}  // namespace

struct NpcRaycastGroundSystem : System {
    Query<GroundCasterComponent, const LocalTransform, const Parent> casters_{Required};
    Setting<NpcGroundConfigReference> config_;

    void OnUpdate() override {
        const PhysicsWorld& physics = PhysicsWorld::Of(GetWorld());
        casters_.Parallel([&](GroundCasterComponent& caster, const LocalTransform& point, const Parent& body) {
            // LocalToWorld is still that of the last frame.
            const auto* at = Entities().TryGet<const LocalTransform>(body.Value);
            if (!at) return;
            // The start is put together from two local transforms, so the parent has to be the
            // body itself, with no parent of its own. Scale is not taken into account.
            LookDown(physics, at->Position + at->Rotation * point.Position, config_->CastDistance, caster);
        });
    }
};
SYSTEM(NpcRaycastGroundSystem).In<RaycastGroup>();

struct NpcGroundStateSystem : System {
    Query<NpcStateComponent, AnimatorStateComponent, Touch<AnimatorFallingState>, const GroundCasterRef> characters_{Required};
    Setting<NpcGroundConfigReference> config_;

    void OnUpdate() override {
        characters_.Parallel([&](NpcStateComponent& state, AnimatorStateComponent& animator,
                                 Touch<AnimatorFallingState> falling, const GroundCasterRef& caster) {
            const auto* ground = Entities().TryGet<const GroundCasterComponent>(caster.CasterEntity);
            // If the caster is gone, the state stays as it was last.
            if (!ground) return;
            state.IsLanded = ground->Distance < config_->GroundedDistance;
            state.GroundNormal = ground->Normal;
            (state.IsFalling ? Fall : Stand)(*config_, ground->Distance, state, animator);
            // The tag follows IsFalling in each update, so nobody else should switch it.
            falling.Switch(state.IsFalling);
        });
    }
};
SYSTEM(NpcGroundStateSystem).In<SimulationGroup>();

struct NpcFreezeVerticalRotationSystem : System {
    Query<Touch<BodyMass>, Touch<LocalTransform>, On<NpcTypeComponent>> bodies_{Required};

    void OnUpdate() override {
        bodies_.Parallel([](Touch<BodyMass> mass, Touch<LocalTransform> at) {
            // An inverse inertia of 0 means that no impact can turn the body about that axis. Only
            // y keeps its value, so it can still turn round but not tip over.
            if (const Vec3& inertia = mass->InverseInertia; inertia.x != 0 || inertia.z != 0)
                mass.Edit().InverseInertia = {0, inertia.y, 0};
            // Edit is called only for a body that leans, so upright ones are just read.
            if (at->Rotation.x != 0 || at->Rotation.z != 0) at.Edit().Rotation = Upright(at->Rotation);
        });
    }
};
SYSTEM(NpcFreezeVerticalRotationSystem).In<BeginSimulationGroup>();

}  // namespace city
