/*
 * Lets scene objects carry colliders, and builds their shapes only when asked. A setter or an
 * edited field calls Changed, which outdates the built shape and notes the collider with the
 * StagePhysics of the current stage. The next call of Shape has the concrete type make it anew,
 * with the object's scale already worked in. The state shared with the physics is likewise made on
 * first use, so even a collider that was never switched on can be asked for its bounds or told to
 * ignore another.
 */
#include "engine/physics/Colliders.h"

#include "engine/physics/RigidBody.h"
#include "engine/physics/objects/StagePhysics.h"
#include "engine/physics/shapes/Scaling.h"
#include "engine/scene/Describe.h"

#include <glm/common.hpp>

namespace engine {

using physics::StagePhysics;

namespace {

// Mirrored scales count by their size: (-3, 1, 2) gives 3.
float Greatest(const Vec3& scale) { return std::max({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)}); }

}  // namespace

RECORD(Solid) {
    field("Center", &Solid::Center).Unit("m");
    field("Rotation", &Solid::Rotation);
    field("Half", &Solid::Half).Range(0, 1e6).Unit("m");
    field("Radius", &Solid::Radius).Range(0, 1e6).Unit("m");
}
RECORD(CollisionMesh) {
    field("Vertices", &CollisionMesh::Vertices).Unit("m");
    field("Triangles", &CollisionMesh::Triangles).Help("Three indexes of vertices each");
}

// An edited field ends in the same Changed as its setter, so both ways outdate the shape.
COMPONENT(Collider) {
    field("Center", &Collider::center_).Unit("m").OnChange<&Collider::Changed>();
    field("IsTrigger", &Collider::isTrigger_).OnChange<&Collider::Changed>();
    field("Friction", &Collider::friction_).Range(0, 10).OnChange<&Collider::Changed>();
}
COMPONENT(BoxCollider) {
    field.Base<Collider>();
    field("Size", &BoxCollider::size_).Range(0, 1e6).Unit("m").OnChange<&BoxCollider::Changed>();
}
COMPONENT(SphereCollider) {
    field.Base<Collider>();
    field("Radius", &SphereCollider::radius_).Range(0, 1e6).Unit("m").OnChange<&SphereCollider::Changed>();
}
COMPONENT(CapsuleCollider) {
    field.Base<Collider>();
    field("Radius", &CapsuleCollider::radius_).Range(0, 1e6).Unit("m").OnChange<&CapsuleCollider::Changed>();
    field("Height", &CapsuleCollider::height_).Range(0, 1e6).Unit("m").OnChange<&CapsuleCollider::Changed>();
}
COMPONENT(PlaneCollider) { field.Base<Collider>(); }
COMPONENT(MeshCollider) {
    field.Base<Collider>();
    field("Mesh", &MeshCollider::mesh_).OnChange<&MeshCollider::Changed>();
}
COMPONENT(SolidsCollider) {
    field.Base<Collider>();
    field("Solids", &SolidsCollider::solids_).OnChange<&SolidsCollider::Changed>();
}
// Its shape is not among the fields, and comes from SetShape.
COMPONENT(StandingShapeCollider) { field.Base<Collider>(); }

// Both are defined here, where ColliderState is a complete type, as the unique_ptr needs to
// destroy it.
Collider::Collider() = default;
Collider::~Collider() = default;

// It is const because Shape and Bounds are, though it may create the state on the way.
physics::ColliderState& Collider::State() const {
    if (!state_) {
        auto& self = const_cast<Collider&>(*this);
        if (order_ == 0) StagePhysics::Current().Note(self);  // it was never switched on, and has no order yet
        state_ = std::make_unique<physics::ColliderState>();
        state_->Placed.Owner = &self;
        // The order is copied into the state, which is why Note has to hand one out before this
        // point.
        state_->Placed.Order = order_;
        state_->Placed.Reports = physics::Reporting::WhileAwake;
    }
    return *state_;
}

void Collider::Changed() {
    // Only the scale is forgotten. That is enough for Shape to rebuild, as it compares scales and
    // would not notice a new size or center by itself.
    if (state_) state_->ShapeScale.reset();
    StagePhysics::Current().Note(*this);
}

// A move leaves the built shape alone. If the scale has changed too, Shape finds that out by
// itself.
void Collider::OnPlaceChanged() { StagePhysics::Current().NoteMove(*this); }

void Collider::OnActivityChanged() {
    if (IsActiveAndEnabled()) StagePhysics::Current().Note(*this);
    else StagePhysics::Current().Remove(*this);
}

void Collider::SetCenter(const Vec3& center) {
    center_ = center;
    Changed();
}
void Collider::SetTrigger(bool isTrigger) {
    isTrigger_ = isTrigger;
    Changed();
}
void Collider::SetFriction(float friction) {
    friction_ = friction;
    Changed();
}
void Collider::LetPass(uint32_t layers) {
    // Replaces the earlier layers and does not add to them.
    passingLayers_ = layers;
    Changed();
}

RigidBody* Collider::AttachedBody() const {
    for (const SceneObject* object = &Owner(); object; object = object->Parent()) {
        auto* body = object->Get<RigidBody>();
        // Under an inactive object no component counts as active, so there the body's own switch
        // decides, and a collider keeps its body while both are switched off. A disabled body is
        // passed over and the search goes on upwards.
        if (body && (object->IsActiveInHierarchy() ? body->IsActiveAndEnabled() : body->Enabled())) return body;
    }
    return nullptr;
}

const PhysicsShape& Collider::Shape() const {
    physics::ColliderState& state = State();
    const Vec3 scale = Owner().Scale();
    // Meshes and lists are too much work to be made anew for every move, or for the rounding of a scale.
    const bool holds = state.Shape.Parts() && state.ShapeScale && Distance(*state.ShapeScale, scale) < 1e-4f;
    // The comparison is with the scale of the last build, not with the last one seen, so tiny
    // drifts cannot add up unnoticed. A difference of 0.00005 keeps the shape, and one of 0.001
    // makes it anew.
    if (!holds) {
        state.Shape = MakeShape(scale);
        state.ShapeScale = scale;
    }
    return state.Shape;
}

// The scale is already in the shape, so the pose adds only position and rotation.
SolidBounds Collider::Bounds() const { return Shape().BoundsAt(physics::PoseOf(Owner())); }

Vec3 Collider::NearestPoint(const Vec3& point) const { return Shape().NearestPoint(physics::PoseOf(Owner()), point); }

// State is called on both, so the pair can be set before either collider was ever active.
void Collider::Ignore(Collider& other, bool ignores) { State().Placed.Ignore(other.State().Placed, ignores); }

void BoxCollider::SetSize(const Vec3& size) {
    size_ = size;
    Changed();
}
PhysicsShape BoxCollider::MakeShape(const Vec3& scale) const {
    // A mirrored scale may not make the size negative, but must move the center to the other side.
    // With scale -2 along x, a size of 1 becomes 2 and a center at 0.5 goes to -1.
    return PhysicsShape::Box(glm::abs(size_ * scale), {Center() * scale});
}

void SphereCollider::SetRadius(float radius) {
    radius_ = radius;
    Changed();
}
PhysicsShape SphereCollider::MakeShape(const Vec3& scale) const {
    // A sphere cannot be stretched, so the greatest scale is used and it covers at least what an
    // uneven scale would ask for.
    return PhysicsShape::Sphere(radius_ * Greatest(scale), Center() * scale);
}

void CapsuleCollider::SetRadius(float radius) {
    radius_ = radius;
    Changed();
}
void CapsuleCollider::SetHeight(float height) {
    height_ = height;
    Changed();
}
PhysicsShape CapsuleCollider::MakeShape(const Vec3& scale) const {
    // The capsule stands along y, so its height follows that scale alone.
    return PhysicsShape::Capsule(radius_ * Greatest(Flat(scale)), height_ * std::abs(scale.y), {Center() * scale});
}

// A plane has no size, so the scale only moves its center.
PhysicsShape PlaneCollider::MakeShape(const Vec3& scale) const { return PhysicsShape::Plane({Center() * scale}); }

void MeshCollider::SetMesh(CollisionMesh mesh) {
    mesh_ = std::move(mesh);
    Changed();
}
// Starts from the unscaled mesh each time, so repeated changes of scale do not pile up rounding.
PhysicsShape MeshCollider::MakeShape(const Vec3& scale) const { return physics::ScaledMesh(mesh_, {Center()}, scale); }

void SolidsCollider::SetSolids(std::vector<Solid> solids) {
    solids_ = std::move(solids);
    Changed();
}
PhysicsShape SolidsCollider::MakeShape(const Vec3& scale) const { return physics::ScaledSolids(solids_, {Center()}, scale); }

void StandingShapeCollider::SetShape(const PhysicsShape& shape) {
    shape_ = shape;
    Changed();
}

}  // namespace engine
