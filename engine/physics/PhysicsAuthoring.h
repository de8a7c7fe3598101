#pragma once

#include "engine/physics/Components.h"
#include "engine/scene/Component.h"

// What builders put on an object that is baked, to give its entity a body.
namespace engine {

enum class ShapeType : uint8_t { Box, Sphere, Capsule, Cylinder, Plane, Mesh, Solids };

// Alone, it makes a body that never moves. Below a PhysicsBodyAuthoring it becomes part of that body, with the categories,
// friction and response of the body's first shape; a trigger there stays an entity of its own and moves along.
class PhysicsShapeAuthoring : public Component {
public:
    ShapeType type = ShapeType::Box;
    Vec3 center{0, 0, 0};
    Quat rotation{1, 0, 0, 0};
    Vec3 size{1, 1, 1};
    float radius = 0.5f;
    float height = 1;
    CollisionMesh mesh;
    std::vector<Solid> solids;

    float friction = 0.5f;
    uint32_t belongsTo = ~0u;
    uint32_t collidesWith = ~0u;
    CollisionResponse response = CollisionResponse::Collides;
    bool listsTriggers = false;

    // Seen from another place, on an object of that scale.
    PhysicsShape Shape(const RigidTransform& place = {}, const Vec3& scale = Vec3(1)) const;
};

// The same as a body that never moves, of a shape that only code sets. Its object has no scale.
class StandingShapeAuthoring : public Component {
public:
    PhysicsShape Shape;
    uint32_t BelongsTo = ~0u;
};

enum class BodyMotion : uint8_t { Dynamic, Kinematic, Static };

struct MassDistribution {
    Vec3 Center{0, 0, 0};
    Quat Orientation{1, 0, 0, 0};
    Vec3 InertiaTensor{1, 1, 1};  // of a kilogram; 0 locks the axis
};

class PhysicsBodyAuthoring : public Component {
public:
    BodyMotion motion = BodyMotion::Dynamic;
    float mass = 1;
    float linearDamping = 0.01f;
    float angularDamping = 0.05f;
    float gravityFactor = 1;
    std::optional<MassDistribution> massDistribution;  // none: that of its shapes
    bool smoothing = true;
};

}  // namespace engine
