/*
 * Describes the colliders' fields and turns the size of each kind into the half extents and radius
 * that ColliderWorld places. Setters and edited fields alike end in Changed(), which only queues
 * the collider, so several changes between two queries cost one placement. The scale that
 * Measure() gets has no signs, as Place() strips them.
 */
#include "engine/physics/Colliders.h"

#include "engine/physics/ColliderWorld.h"
#include "engine/scene/Describe.h"

namespace engine {

COMPONENT(Collider) {
    field("Center", &Collider::center_).Unit("m").OnChange<&Collider::Changed>();
    field("IsTrigger", &Collider::isTrigger_).OnChange<&Collider::Changed>();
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

// The tree points at this collider's placement, so the leaf has to go with it. One that was never
// placed has no leaf, and nothing happens.
Collider::~Collider() { ColliderWorld::Get().Remove(*this); }

void Collider::Changed() { ColliderWorld::Get().NoteChange(*this); }

void Collider::SetCenter(const Vec3& center) {
    center_ = center;
    Changed();
}
void Collider::SetTrigger(bool isTrigger) {
    isTrigger_ = isTrigger;
    Changed();
}

void BoxCollider::SetSize(const Vec3& size) {
    size_ = size;
    Changed();
}
// The sign of a size is dropped: -2 at scale 3 gives a half extent of 3.
void BoxCollider::Measure(const Vec3& scale, Vec3& half, float&) const { half = glm::abs(size_) * scale * 0.5f; }

void SphereCollider::SetRadius(float radius) {
    radius_ = radius;
    Changed();
}
// It stays round under uneven scale by taking the largest: 0.5 at (1, 2, 3) becomes 1.5.
void SphereCollider::Measure(const Vec3& scale, Vec3&, float& radius) const {
    radius = radius_ * std::max({scale.x, scale.y, scale.z});
}

void CapsuleCollider::SetRadius(float radius) {
    radius_ = radius;
    Changed();
}
void CapsuleCollider::SetHeight(float height) {
    height_ = height;
    Changed();
}
// The half extent is that of the line between the centres of the round ends. Height 2 and radius
// 0.5 at a y scale of 2 give 2 - 0.5 = 1.5. If the ends leave no room for a line, it is a sphere
// of the full radius.
void CapsuleCollider::Measure(const Vec3& scale, Vec3& half, float& radius) const {
    radius = radius_ * std::max(scale.x, scale.z);
    half = {0, std::max(0.0f, height_ * scale.y * 0.5f - radius), 0};
}

}  // namespace engine
