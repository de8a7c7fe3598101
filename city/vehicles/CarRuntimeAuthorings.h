#pragma once

#include "city/core/HybridEntityRuntimeAuthoring.h"
#include "city/vehicles/VehicleDataCollection.h"

namespace engine {
class RigidBody;
}

// What a car needs that gets its entity while the game runs, from a HybridEntityRuntimeAuthoring on the same object.
// `Reset` fills a component from what its object has.
namespace city {

class BoundsRuntimeAuthoring : public Component, public IRuntimeEntityComponentSetProvider, public IRuntimeInitEntity {
public:
    Vec3 boundsSize{0, 0, 0};
    Vec3 boundsCenter{0, 0, 0};
    bool addObstacleComponent = true;
    bool drawBounds = false;

    void Reset();  // around all meshes
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
    void OnLateFrame() override;
};

class CarModelRuntimeAuthoring : public Component, public IRuntimeEntityComponentSetProvider, public IRuntimeInitEntity {
public:
    Ref<VehicleDataCollection> vehicleDataCollection;
    int carModel = 0;  // its place there
    std::string id;    // or its name there, which counts if it is given

    void Reset();
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

class VelocityRuntimeAuthoring : public Component, public IRuntimeEntityComponentSetProvider, public IRuntimeInitEntity {
public:
    Ref<RigidBody> rb;

    void Reset();
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

// The engine that is heard of such a car while its entity is alive. Its model says how it sounds, and its body how fast it
// runs.
class CarSoundRuntimeAuthoring : public Component, public IRuntimeEntityComponentSetProvider, public IRuntimeInitEntity {
public:
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
    void OnFrame() override;
};

// A door. Its object lies below the car's, and has a HybridEntityRuntimeAuthoring of its own.
class VehicleEntryRuntimeAuthoring : public Component, public IRuntimeEntityComponentSetProvider, public IRuntimeInitEntity {
public:
    Ref<SceneObject> parent;  // the car

    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

// Seats and doors. At least one seat is taken.
class CarCapacityRuntimeAuthoring : public Component, public IRuntimeEntityComponentSetProvider, public IRuntimeInitEntity {
public:
    int maxCapacity = 1;
    std::vector<Ref<VehicleEntryRuntimeAuthoring>> entryPoints;

    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

// The road graph does not know where such a car is, so cars near it look for it with casts.
class CustomRaycastTargetHybridComponent : public HybridComponentBase, public IRuntimeEntityComponentSetProvider {
public:
    ComponentSet GetComponentSet() const override;
};

}  // namespace city
