#pragma once

#include "engine/physics/Solid.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace engine {

namespace physics {
class ShapeParts;
}

// A surface of triangles. Both sides of each are solid.
struct CollisionMesh {
    std::vector<Vec3> Vertices;
    std::vector<uint32_t> Triangles;  // three indexes each
};

// The form of something that collides, in its own space. It never changes, and copies share their triangles and solids.
class PhysicsShape {
public:
    enum class Kind : uint8_t { None, Solid, Cylinder, Plane, Mesh, Solids };

    PhysicsShape() = default;
    // Negative sizes count as 0.
    static PhysicsShape Of(const Solid& solid);
    static PhysicsShape Box(const Vec3& size, const RigidTransform& place = {});
    static PhysicsShape Sphere(float radius, const Vec3& center = Zero);
    // Both are upright along y. The height of a capsule includes its round ends.
    static PhysicsShape Capsule(float radius, float height, const RigidTransform& place = {});
    static PhysicsShape Cylinder(float radius, float height, const RigidTransform& place = {});
    // Endless. It faces up, and everything below it is inside.
    static PhysicsShape Plane(const RigidTransform& place = {});
    // Broken triangles are left out. On a body that forces move, a mesh acts as its convex hull.
    static PhysicsShape Mesh(CollisionMesh mesh);
    static PhysicsShape Solids(std::vector<Solid> solids);
    // The same, but only their bounds are kept until something comes near. Then any thread may make them once more.
    static PhysicsShape SolidsWhenNeeded(std::function<std::vector<Solid>()> make);

    Kind What() const { return kind_; }
    // The solid itself, or the box around a cylinder, mesh or list. Of a plane, only the place.
    const Solid& Box() const { return box_; }
    std::span<const Solid> Solids() const;  // a list's, or the one that it is
    const CollisionMesh* Mesh() const;      // null for other kinds
    const physics::ShapeParts* Parts() const { return parts_.get(); }

    SolidBounds BoundsAt(const RigidTransform& place) const;
    // The point itself when it lies inside.
    Vec3 NearestPoint(const RigidTransform& place, const Vec3& point) const;

    // Meshes and lists are equal when one is a copy of the other.
    friend bool operator==(const PhysicsShape&, const PhysicsShape&) = default;

private:
    PhysicsShape(Kind kind, const Solid& box);
    PhysicsShape(Kind kind, std::shared_ptr<const physics::ShapeParts> parts);

    Kind kind_ = Kind::None;
    Solid box_;
    std::shared_ptr<const physics::ShapeParts> parts_;
};

// Two things meet when each belongs to one of the 32 categories that the other one meets.
struct CollisionFilter {
    uint32_t BelongsTo = ~0u;
    uint32_t CollidesWith = ~0u;

    bool Meets(const CollisionFilter& other) const {
        return (BelongsTo & other.CollidesWith) && (other.BelongsTo & CollidesWith);
    }
    friend bool operator==(const CollisionFilter&, const CollisionFilter&) = default;
};

// How hard a body is to move and to turn. 0 is endlessly hard: nothing pushes it, or turns it about that axis.
struct BodyMass {
    RigidTransform Frame;  // in the body: its centre of mass, and the axes of its inertia
    float InverseMass = 1;
    Vec3 InverseInertia{1, 1, 1};

    friend bool operator==(const BodyMass&, const BodyMass&) = default;
};

struct PlacedShape {
    PhysicsShape Shape;
    RigidTransform Place;
};

// That of a body which is filled evenly with `kilograms`. Without any volume it turns like a ball of 1 m across. A given
// centre of mass only moves the frame.
BodyMass MassOf(std::span<const PlacedShape> shapes, float kilograms, const std::optional<Vec3>& center = {});
BodyMass MassOf(const PhysicsShape& shape, float kilograms, const std::optional<Vec3>& center = {});

}  // namespace engine
