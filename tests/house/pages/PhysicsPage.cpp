/*
 * Shows physics from two sides: a component that answers triggers and contacts of scene objects,
 * and functions that work on entities. The barrel is an entity put together from its components,
 * and the height is found with a ray through the physics world.
 */
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Components.h"
#include "engine/physics/Contact.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/SceneObject.h"

// What docs/physics.md shows.
namespace engine::physics_page {

struct Mine : Component {
    void OnTriggerEnter(Collider&) override {
        for (Collider* near : OverlapSphere(Owner().Position(), 5, {.WorldOf = &Owner()})) {
            // Colliders without a body have nothing to push and are passed over.
            if (RigidBody* body = near->AttachedBody())
                body->AddExplosionForce(400, Owner().Position(), 5, 1, ForceMode::Impulse);
        }
    }
    void OnContactEnter(const Contact& contact) override { Log::Information("hit by {}", contact.Object->Name()); }
};

void AddBarrel(EntityManager& entities) {
    const BodyCollider collider{PhysicsShape::Cylinder(0.5f, 1)};
    entities.Create(LocalTransform{{0, 4, 0}}, PhysicsWorldIndex{}, collider, BodyVelocity{}, MassOf(collider.Shape, 40));
}

// In a system. Parallel loops may ask, too.
float HeightAbove(const World& world, const Vec3& point) {
    const PhysicsWorld& physics = PhysicsWorld::Of(world);
    const auto ground = physics.CastRay(point, point - Up * 10.0f, {{.BelongsTo = 1, .CollidesWith = 1}});
    // The fraction is the part of the 10 unit ray before the hit, so 0.25 means a height of 2.5.
    // No hit gives 10, the same as ground at the ray's very end.
    return ground ? ground->Fraction * 10 : 10;
}

}  // namespace engine::physics_page
