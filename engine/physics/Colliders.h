#pragma once

#include "engine/physics/PhysicsShape.h"
#include "engine/scene/Component.h"

#include <memory>

namespace engine {

class RigidBody;
namespace physics {
class StagePhysics;
struct ColliderState;
}  // namespace physics

// A shape of a scene object that queries find (Queries.h) and bodies bump into, from its creation on and wherever the object
// is right now. It belongs to the nearest RigidBody on or above its object, and stands still without one. Inactive objects and
// colliders that are switched off don't answer. Scaled objects have scaled colliders.
class Collider : public Component {
public:
    Collider();
    ~Collider() override;

    const Vec3& Center() const { return center_; }  // seen from the object
    void SetCenter(const Vec3& center);
    // A trigger only reports what enters it: nothing bumps into it, and queries can leave it out.
    bool IsTrigger() const { return isTrigger_; }
    void SetTrigger(bool isTrigger);
    // Two colliders rub with the geometric mean of theirs.
    float Friction() const { return friction_; }
    void SetFriction(float friction);
    // What lies on these layers passes through it, and raises no hooks.
    uint32_t PassingLayers() const { return passingLayers_; }
    void LetPass(uint32_t layers);
    // A WalkingCapsule stops at it even where it lets that pass: people hold up no vehicle, and walk through none.
    bool StopsWalkers() const { return stopsWalkers_; }
    void SetStopsWalkers(bool stops) { stopsWalkers_ = stops; }

    RigidBody* AttachedBody() const;
    // These three also answer while it is switched off. The shape has the object's scale, but not its place.
    const PhysicsShape& Shape() const;
    SolidBounds Bounds() const;
    Vec3 NearestPoint(const Vec3& point) const;  // the point itself when it lies inside

    // The two pass through each other from the next step on, and raise no hooks.
    void Ignore(Collider& other, bool ignores = true);

protected:
    virtual PhysicsShape MakeShape(const Vec3& scale) const = 0;
    void Changed();
    physics::ColliderState& State() const;

private:
    friend class physics::StagePhysics;
    friend void DescribeFields(FieldList<Collider>&);
    void OnPlaceChanged() override;
    void OnActivityChanged() override;

    Vec3 center_{0, 0, 0};
    float friction_ = 0.6f;
    uint32_t passingLayers_ = 0;
    bool isTrigger_ = false;
    bool stopsWalkers_ = false;
    bool noted_ = false;                                     // waits for the next query or step to be placed anew
    uint64_t order_ = 0;                                     // of creation
    mutable std::unique_ptr<physics::ColliderState> state_;  // made on first use
};

class BoxCollider final : public Collider {
public:
    const Vec3& Size() const { return size_; }
    void SetSize(const Vec3& size);

private:
    friend void DescribeFields(FieldList<BoxCollider>&);
    PhysicsShape MakeShape(const Vec3& scale) const override;
    Vec3 size_{1, 1, 1};
};

class SphereCollider final : public Collider {
public:
    float Radius() const { return radius_; }
    void SetRadius(float radius);

private:
    friend void DescribeFields(FieldList<SphereCollider>&);
    PhysicsShape MakeShape(const Vec3& scale) const override;
    float radius_ = 0.5f;
};

// Upright along the object's y axis.
class CapsuleCollider : public Collider {
public:
    explicit CapsuleCollider(float height = 1) : height_(height) {}

    float Radius() const { return radius_; }
    void SetRadius(float radius);
    float Height() const { return height_; }  // with both round ends
    void SetHeight(float height);

private:
    friend void DescribeFields(FieldList<CapsuleCollider>&);
    PhysicsShape MakeShape(const Vec3& scale) const override;
    float radius_ = 0.5f;
    float height_;
};

// Endless ground that faces along the object's y axis. Everything below it is inside.
class PlaneCollider final : public Collider {
    PhysicsShape MakeShape(const Vec3& scale) const override;
};

// On a body that forces move, it acts as its convex hull.
class MeshCollider final : public Collider {
public:
    const CollisionMesh& Mesh() const { return mesh_; }
    void SetMesh(CollisionMesh mesh);

private:
    friend void DescribeFields(FieldList<MeshCollider>&);
    PhysicsShape MakeShape(const Vec3& scale) const override;
    CollisionMesh mesh_;
};

// Many solids that count as one collider, like the houses and trees of a block. They are seen from the object.
class SolidsCollider final : public Collider {
public:
    const std::vector<Solid>& Solids() const { return solids_; }
    void SetSolids(std::vector<Solid> solids);

private:
    friend void DescribeFields(FieldList<SolidsCollider>&);
    PhysicsShape MakeShape(const Vec3& scale) const override;
    std::vector<Solid> solids_;
};

// A shape that only code sets, like the houses of a whole city. It has its final size, whatever the object's scale is. Files
// and copies of the object don't have it.
class StandingShapeCollider final : public Collider {
public:
    void SetShape(const PhysicsShape& shape);

private:
    PhysicsShape MakeShape(const Vec3&) const override { return shape_; }
    PhysicsShape shape_;
};

}  // namespace engine
