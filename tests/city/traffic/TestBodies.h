#pragma once

#include "city/core/SwitchedOff.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/Components.h"
#include "tests/city/traffic/TestCity.h"

namespace city {

inline void AddGround(EntityManager& entities) {
    entities.Create(LocalTransform(), PhysicsWorldIndex(),
                    BodyCollider{.Shape = PhysicsShape::Plane(), .Filter = {.BelongsTo = CollisionCategories::Ground}});
}

// Makes a car of a TestCity a simple body. Without a mass, nothing moves it.
inline Entity GiveBody(EntityManager& entities, Entity car, std::optional<float> kilograms = 1500) {
    const BodyCollider collider{PhysicsShape::Box({2, 1.4f, 4}, {Up * 0.7f}),
                                {.BelongsTo = CollisionCategories::Cars},
                                0,
                                CollisionResponse::RaisesContacts};
    entities.Add(car, collider);
    entities.Add(car, PhysicsWorldIndex());
    if (!kilograms) return car;
    AddSwitchedOff<TrafficSkiddingTag>(entities, car);
    entities.Add(car, BodyVelocity());
    entities.Add(car, MassOf(collider.Shape, *kilograms));
    return car;
}

// Such as the player's: it stands on no path, and asks to be cast at.
inline Entity AddMarkedCar(EntityManager& entities, const Vec3& position, const Quat& rotation = Identity) {
    return GiveBody(
        entities,
        entities.Create(LocalTransform{position, rotation}, LocalToWorld{position, rotation}, TrafficCustomRaycastTargetTag()),
        std::nullopt);
}

}  // namespace city
