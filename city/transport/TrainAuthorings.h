#pragma once

#include "city/core/EntityPools.h"
#include "city/core/RuntimeEntityAuthoring.h"
#include "city/vehicles/HullAdapters.h"

// A train is a traffic car, the head, and a row of wagons that follow it. `Reset` fills a component from what its object has.
namespace city {

// On the template of a head. Its wagons are traffic cars below it.
class TrafficParentWagonAuthoring : public Component {
public:
    float wagonOffset = 0.5f;              // metres between two cars' ends
    std::vector<Ref<SceneObject>> wagons;  // front to back
};

// What baking does with that: it makes a train of traffic cars.
void MakeTrain(EntityManager& entities, Entity head, std::span<const Entity> wagons, float wagonOffset);

// On the scene object of a wagon.
class TrainWagonRuntimeAuthoring : public Component, public IRuntimeEntityComponentSetProvider, public IRuntimeInitEntity {
public:
    Ref<RigidBody> rb;

    void Reset();
    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
};

// On the scene object of a head. On a hull it only lists the wagons. An object that makes its own entity is coupled to theirs,
// and its scripts move them all.
class TrainRuntimeAuthoring : public Component,
                              public IRuntimeEntityComponentSetProvider,
                              public IRuntimeInitEntity,
                              public IHybridLinkEntity {
public:
    float wagonOffset = 0.5f;
    std::vector<Ref<TrainWagonRuntimeAuthoring>> wagons;  // front to back

    ComponentSet GetComponentSet() const override;
    void Initialize(EntityManager& entities, SceneObject& root, Entity entity) override;
    void Destroy() override;  // takes the wagons below it again, so that it is whole in its pool
};

// Gives the hull of a wagon the cull state of its head's, and so its physics and its scripts.
class TrainWagonSceneAdapter : public Component {
public:
    Ref<PhysicsHybridEntityAdapter> parentAdapter, childAdapter;

    void Reset();
    void Initialize();  // now, and with every change of the head
    void UpdateState();

    void OnDisable() override;
};

}  // namespace city
