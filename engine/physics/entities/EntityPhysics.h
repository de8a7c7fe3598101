#pragma once

#include "engine/entities/EntityManager.h"
#include "engine/physics/Components.h"
#include "engine/physics/PhysicsStep.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/physics/space/Roster.h"
#include "engine/physics/space/Space.h"

namespace engine::physics {

// What an entity says of its body right now. Null: it has no such record.
struct BodyRecords {
    LocalTransform Place;
    const BodyCollider* Collider;
    const BodyVelocity* Velocity;
    const BodyMass* Mass;
    const BodyDamping* Damping;
    const BodyGravityFactor* Gravity;
    const BodyRestingPlace* Rest;
};

// An entity's counterpart in the space.
struct EntityBody {
    Entity Self;
    std::optional<Body> Moving;
    Fixture Placed;
    // As last read or written. While the entity's are the same, the body keeps its finer values, and may sleep.
    RigidTransform Pose;
    BodyVelocity Velocity;
    int Slot = -1;
    bool IsWanted = false;
};

// The physics of one world of entities. Its systems call it in this order.
class EntityPhysics final : public PhysicsWorld {
public:
    static EntityPhysics& Of(const World& world);

    void Take(Entity entity, const BodyRecords& records);
    int Count() const { return all_.size(); }
    // Removes the bodies that were not wanted since the last call.
    void Want(Entity entity) { byIndex_[entity.Index]->IsWanted = true; }
    void RemoveUnwanted();

    void Solve(const PhysicsStep& settings, double time, float seconds);
    void Export(EntityManager& entities);
    void RaiseEvents(EntityManager& entities);

private:
    using Overlap = std::pair<Entity, Entity>;
    EntityBody& Counterpart(Entity entity);
    void TakeMotion(EntityBody& body, const BodyRecords& records);
    void ListTriggerEvents(EntityManager& entities, std::vector<Overlap> now);

    std::unordered_map<int32_t, std::unique_ptr<EntityBody>> byIndex_;
    Roster<EntityBody, &EntityBody::Slot> all_;
    uint64_t lastOrder_ = 0;
    bool solved_ = false;            // in this step
    std::vector<Overlap> overlaps_;  // of the last step, sorted; each from both sides
    std::vector<Entity> listeners_;  // whose lists are not empty
};

}  // namespace engine::physics
