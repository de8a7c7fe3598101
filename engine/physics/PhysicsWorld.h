#pragma once

#include "engine/entities/Component.h"
#include "engine/physics/PhysicsShape.h"

#include <optional>
#include <span>
#include <vector>

namespace engine {

class World;
namespace physics {
class Space;
}

// A step of the entities' physics, inside FixedStepPhase:
//
//     PhysicsInitializationPhase
//         BuildPhysicsWorldSystem     takes what systems wrote
//     ...                             systems that cast
//     PhysicsSimulationPhase
//         SolveBodiesSystem
//         BeforeBodyExportPhase       systems that still want the old pose
//         ExportBodiesSystem          writes transforms and velocities
//         PhysicsEventsSystem         contacts, and the lists of triggers
struct BeforeBodyExportPhase;

struct BodyHit {
    Entity Body;
    float Fraction = 0;    // of the way
    Vec3 Point{0, 0, 0};   // on the body
    Vec3 Normal{0, 0, 0};  // away from it
};

// Two bodies touched in a step, and the collider of at least one of them raises contacts.
struct BodyContact {
    Entity A, B;
    float Impulse = 0;     // N s, summed over all points
    Vec3 Normal{0, 0, 0};  // from B to A
    Vec3 Point{0, 0, 0};   // the mean of all
};

struct BodyFilter {
    CollisionFilter Categories;
    bool Triggers = false;
};

// What systems can ask of the physics of their world. It knows the bodies as the last of the systems above left them. Parallel
// loops may ask.
class PhysicsWorld {
public:
    static const PhysicsWorld& Of(const World& world);

    // The nearest hit. A ray skips what holds its origin.
    std::optional<BodyHit> CastRay(const Vec3& from, const Vec3& to, const BodyFilter& filter = {}) const;
    // Of a solid or a cylinder. What it touches from the start is hit at fraction 0, with a normal against the direction.
    std::optional<BodyHit> CastShape(const PhysicsShape& shape, const Quat& rotation, const Vec3& from, const Vec3& to,
                                     const BodyFilter& filter = {}) const;

    // Of the last step.
    std::span<const BodyContact> Contacts() const { return contacts_; }
    double StepTime() const { return stepTime_; }
    float StepLength() const { return stepLength_; }  // 0 before the first

    const physics::Space& GetSpace() const { return *space_; }  // for the room itself

protected:
    PhysicsWorld();
    ~PhysicsWorld();

    std::unique_ptr<physics::Space> space_;
    std::vector<BodyContact> contacts_;
    double stepTime_ = 0;
    float stepLength_ = 0;
};

}  // namespace engine
