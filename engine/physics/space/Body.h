#pragma once

#include "engine/physics/PhysicsShape.h"

#include <memory>
#include <optional>
#include <vector>

class btRigidBody;
struct btDbvtNode;

// What a Space is filled with. Both kinds of physics own these as members; each leaves its space when it ends. Places and
// directions are those of the world unless a comment says otherwise.
namespace engine::physics {

class Body;
class Link;
class Space;
class Suspension;
struct Pair;

struct FixtureSettings {
    PhysicsShape Shape;
    RigidTransform Place;  // in its body, or in the world if it has none
    float Scale = 1;
    CollisionFilter Filter;
    float Friction = 0.5f;
    bool IsTrigger = false;
    bool Walks = false;  // triggers notice it even without a body

    friend bool operator==(const FixtureSettings&, const FixtureSettings&) = default;
};

// In which steps a fixture's contacts are reported. Those of triggers always are.
enum class Reporting : uint8_t { Never, WhileAwake, Always };

// A shape in a space: standing, or part of a body.
class Fixture {
public:
    Fixture() = default;
    Fixture(const Fixture&) = delete;
    ~Fixture() { Leave(); }

    void* Owner = nullptr;
    uint64_t Order = 0;  // different for all of a space. Decides between equal hits, and the order of touches
    Reporting Reports = Reporting::Never;

    // Enters the space, or changes within it. It stays out without a shape, and when its place is not a number.
    void Set(Space& space, Body* body, const FixtureSettings& settings);
    // Whatever it touched is forgotten without an exit.
    void Leave();
    const FixtureSettings& Settings() const { return settings_; }
    Body* GetBody() const { return body_; }
    RigidTransform PlaceInWorld() const;

    void Ignore(Fixture& other, bool ignores);
    bool Ignores(const Fixture& other) const;

private:
    friend class Body;
    friend struct SpaceInside;
    friend struct Pair;
    void WakeNeighbours() const;
    void DropContacts();  // and wakes whoever leaned on it

    FixtureSettings settings_;
    Space* space_ = nullptr;
    Body* body_ = nullptr;
    btDbvtNode* leaf_ = nullptr;
    int tree_ = -1;
    int disturbedSlot_ = -1;
    uint64_t sought_ = 0;  // the last step in which it looked for others
    SolidBounds bounds_;   // from the space's origin. During a step, with all that it may reach
    std::vector<Pair*> pairs_;
    std::vector<uint64_t> ignored_;  // orders of older fixtures: a bullet takes the entry along when it goes
};

struct BodySettings {
    BodyMass Mass;            // without an inverse mass the body is kinematic: it goes its way, whatever is there
    float LinearDamping = 0;  // 1/s
    float AngularDamping = 0;
    float GravityFactor = 1;
    Vec3 LinearFreedom{1, 1, 1};  // 0 for each frozen axis of the world
    Vec3 AngularFreedom{1, 1, 1};

    friend bool operator==(const BodySettings&, const BodySettings&) = default;
};

// Something that moves. It keeps its settings and velocities while it is in no space.
class Body {
public:
    Body();
    Body(const Body&) = delete;
    ~Body();

    void* Owner = nullptr;

    void Enter(Space& space, const RigidTransform& pose);
    void Leave();  // with its fixtures, links and wheels
    Space* GetSpace() const { return space_; }

    const BodySettings& Settings() const { return settings_; }
    void Set(const BodySettings& settings);
    bool IsDynamic() const { return settings_.Mass.InverseMass > 0; }

    RigidTransform Pose() const;
    void SetPose(const RigidTransform& pose);  // it jumps there
    // A kinematic body gets there with the next step, and pushes aside what is in the way.
    void MoveTo(const RigidTransform& pose);
    const std::optional<RigidTransform>& Target() const { return target_; }
    Vec3 CenterOfMass() const;

    // Whatever is not a number changes nothing. Everything else wakes the body, unless it is zero. Angles are radians.
    Vec3 Velocity() const;
    Vec3 AngularVelocity() const;
    void SetVelocity(const Vec3& velocity);
    void SetAngularVelocity(const Vec3& velocity);
    void AddImpulse(const Vec3& linear, const Vec3& angular);
    void AddForce(const Vec3& force, const Vec3& torque);  // during the next step
    Vec3 InertiaTimes(const Vec3& angular) const;

    bool IsAwake() const { return awakeSlot_ >= 0; }
    void Wake();
    void Sleep();

private:
    friend class Fixture;
    friend class Link;
    friend class Suspension;
    friend struct SpaceInside;
    friend struct Pair;
    void ApplySettings();
    void Disturb();

    std::unique_ptr<btRigidBody> rigid_;  // lies at the centre of mass, from the space's origin
    BodySettings settings_;
    Space* space_ = nullptr;
    std::vector<Fixture*> fixtures_;
    std::vector<Link*> links_;
    Suspension* suspension_ = nullptr;
    std::optional<RigidTransform> target_;
    bool hadTarget_ = false;  // in the last step
    int slot_ = -1, awakeSlot_ = -1;
    uint64_t solved_ = 0;  // the last step in which it was part of an island
    float stillSeconds_ = 0;
};

}  // namespace engine::physics
