#pragma once

#include "engine/physics/shapes/Callback.h"
#include "engine/physics/space/Body.h"

#include <glm/ext/vector_double3.hpp>

#include <span>

namespace engine::physics {

struct SpaceInside;

// Far from the origin of the world, floats are too coarse for what is added up or compared closely.
using Exact = glm::dvec3;

// What a query sends through a space: a solid or a cylinder. Without a shape it is a point.
struct Probe {
    Exact Position{0, 0, 0};
    PhysicsShape Shape;
    Quat Rotation{1, 0, 0, 0};
};

// Which fixtures a query finds.
struct Choice {
    CollisionFilter Filter;
    bool Triggers = true;
    Callback<bool(const Fixture&)> Accepts;
};

// What a cast makes of the pieces that the probe touches where it starts.
enum class AtStart : uint8_t {
    Skipped,
    Counts,  // at distance 0, with a normal against the direction
    Slides,  // only if it moves further in. This kind of cast stops `Clearance` before every surface
};
inline constexpr float Clearance = 0.005f;

struct Cast {
    Probe Moving;
    Vec3 Direction{0, 0, 0};  // of any length; along the zero vector nothing is hit
    float Length = 0;
    AtStart Start = AtStart::Skipped;
};

struct Strike {
    const Fixture* Target = nullptr;
    Exact Point{0, 0, 0};  // on the fixture
    Vec3 Normal{0, 0, 0};  // away from it
    float Distance = 0;
};

enum class TouchPhase : uint8_t { Enter, Stay, Exit };

struct TouchPoint {
    Vec3 Position;
    Vec3 Normal;  // away from the second fixture
};

// What happened between two fixtures in a step. Triggers and exits have no points.
struct Touching {
    const Fixture* First;
    const Fixture* Second;
    TouchPhase Phase;
    bool IsTrigger;
    float Impulse;          // N s, summed over the points
    Vec3 RelativeVelocity;  // of the first, seen from the second, before the step
    uint32_t FirstPoint, PointCount;
    bool IsWheel = false;  // the first stands for a wheel, and the second is its ground
};

// One world of physics, for either kind. Nothing crosses from one to another.
//
// Bullet's trees, detectors, manifolds, bodies and solver do the work; its btDiscreteDynamicsWorld does not join them.
// That one visits every object in each step, searches all pairs to remove one body, and cannot tell the colliders of a body
// apart. Here a step starts from what is awake, so whatever stands or sleeps costs nothing.
//
// The same calls in the same order give the same result bit for bit, with any number of threads.
class Space {
public:
    explicit Space(const Vec3& origin = Zero);
    Space(const Space&) = delete;
    ~Space();  // after everything in it

    void SetGravity(const Vec3& gravity);
    void Step(float seconds);
    // Of the last step. They point to fixtures and bodies that may have ended since.
    std::span<Body* const> Moved() const;
    std::span<const Touching> Touches() const;  // those of wheels, then the others by the orders of their fixtures
    std::span<const TouchPoint> PointsOf(const Touching& touch) const;

    // Any number of threads may ask at once, while none changes the space. A fixture is hit once at most.
    std::optional<Strike> CastNearest(const Cast& cast, const Choice& choice) const;
    std::vector<Strike> CastAll(const Cast& cast, const Choice& choice) const;            // by distance, then order
    std::vector<const Fixture*> Overlap(const Probe& probe, const Choice& choice) const;  // by order
    // The piece that the probe lies deepest in, or else the nearest within `reach`. Inside, the distance is below 0.
    std::optional<Strike> Deepest(const Probe& probe, float reach, const Choice& choice) const;

    // For pictures.
    void ForFixtures(const SolidBounds& within, Callback<void(const Fixture&)> visit) const;
    void ForContactPoints(Callback<void(const TouchPoint&)> visit) const;

    SpaceInside& Inside() const { return *inside_; }

private:
    std::unique_ptr<SpaceInside> inside_;
};

}  // namespace engine::physics
