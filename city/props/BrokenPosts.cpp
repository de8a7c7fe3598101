#include "city/props/BrokenPosts.h"

#include "engine/entities/EntityManager.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/Components.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Layers.h"
#include "engine/scene/SceneObject.h"
#include "engine/things/PostFall.h"

#include <glm/common.hpp>

namespace city::BrokenPosts {

static constexpr float Bumper = 0.5f;  // metres: where it is hit

void BreakOff(EntityManager& entities, Entity prop) {
    const auto* mass = entities.TryGet<BodyMass>(prop);
    if (!mass || !entities.Has<BodyVelocity>(prop) || !entities.Has<BodyCollider>(prop)) return;
    const LocalTransform& at = entities.Get<LocalTransform>(prop);
    BodyVelocity& velocity = entities.Edit<BodyVelocity>(prop);
    const SolidBounds bounds = entities.Get<BodyCollider>(prop).Shape.BoundsAt({at.Position, at.Rotation});
    const PostFall fall =
        PostFallAfter(VelocityAt(velocity, *mass, at, at.Position + at.Up() * Bumper), bounds.Max - bounds.Min);
    velocity.Linear = fall.Velocity;
    SetAngularVelocityInWorld(velocity, *mass, at.Rotation, fall.Turning);
    entities.Edit<BodyCollider>(prop).Filter.CollidesWith = CollisionCategories::Ground;
}

void BreakOff(RigidBody& body) {
    SolidBounds bounds{Vec3(INFINITY), Vec3(-INFINITY)};
    for (const Collider* part : body.Owner().GetAllInChildren<Collider>()) {
        bounds.Min = glm::min(bounds.Min, part->Bounds().Min);
        bounds.Max = glm::max(bounds.Max, part->Bounds().Max);
    }
    const PostFall fall =
        PostFallAfter(body.VelocityAt(body.Position() + body.Rotation() * Up * Bumper), bounds.Max - bounds.Min);
    body.SetVelocity(fall.Velocity);
    body.SetAngularVelocity(fall.Turning);
    for (Collider* part : body.Owner().GetAllInChildren<Collider>()) {
        part->LetPass(~Layers::MaskOf("Ground"));
        part->SetStopsWalkers(false);
    }
}

// Code moves people, and they would push over whatever they walk into, as would a body that is thrown. Whoever has a
// WalkingCapsule stops at it by himself.
void Stand(RigidBody& body) {
    for (Collider* part : body.Owner().GetAllInChildren<Collider>()) {
        part->LetPass(Layers::MaskOf({"Character", "Fallen"}));
        part->SetStopsWalkers(true);
    }
}

}  // namespace city::BrokenPosts
