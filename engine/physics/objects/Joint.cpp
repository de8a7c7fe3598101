/*
 * Ties an object to another body, or to the world, with limits on how far it may turn. The pose
 * between the two is recorded on creation and whenever the connected body changes, and the limits
 * and angles are measured from it. Other changes only note the joint with the StagePhysics, which
 * takes them up from there.
 */
#include "engine/physics/Joint.h"

#include "engine/physics/objects/StagePhysics.h"
#include "engine/physics/space/Link.h"
#include "engine/scene/Describe.h"

#include <glm/gtc/quaternion.hpp>

namespace engine {

using physics::PoseOf;
using physics::StagePhysics;

COMPONENT(Joint) {
    // Another body makes the old rest pose meaningless, so this takes a new one where the other
    // fields only note a change.
    field("ConnectedBody", &Joint::connectedBody_).Help("Without one it hangs on the world").OnChange<&Joint::TakeRestPose>();
    field("Anchor", &Joint::anchor_).Unit("m").OnChange<&Joint::Changed>();
    field("Frame", &Joint::frame_).Help("The axes of the limits").OnChange<&Joint::Changed>();
    field("LowerLimits", &Joint::lowerLimits_).Range(-180, 180).Unit("degrees").OnChange<&Joint::Changed>();
    field("UpperLimits", &Joint::upperLimits_).Range(-180, 180).Unit("degrees").OnChange<&Joint::Changed>();
    field("Friction", &Joint::friction_).Range(0, 1e6).Unit("N m").OnChange<&Joint::Changed>();
    field.Order(-1000);  // takes the rest pose before anybody's creation hook moves a bone
}

// The link lives as long as the joint, so it can be told to leave without asking whether it
// exists.
Joint::Joint() : link_(std::make_unique<physics::Link>()) {}
Joint::~Joint() = default;

void Joint::OnCreate() { TakeRestPose(); }

void Joint::OnActivityChanged() {
    if (IsActiveAndEnabled()) Changed();
    else link_->Leave();
}

void Joint::Changed() { StagePhysics::Current().Note(*this); }

void Joint::TakeRestPose() {
    const RigidTransform own = PoseOf(Owner()), other = ConnectedPose();
    const Quat inverse = Conjugate(other.Rotation);
    // The own pose as seen from the other body: at x = 5 with the other at x = 3, both unturned,
    // it is 2. Wherever the two are at this moment becomes the zero of the angles.
    restPose_ = {inverse * (own.Position - other.Position), inverse * own.Rotation};
    hangsOnWorld_ = !connectedBody_;
    Changed();
}

void Joint::Connect(RigidBody* body) {
    connectedBody_ = body;
    TakeRestPose();
}
void Joint::SetAnchor(const Vec3& anchor) {
    anchor_ = anchor;
    Changed();
}
void Joint::SetLimits(const Vec3& lower, const Vec3& upper) {
    lowerLimits_ = lower;
    upperLimits_ = upper;
    Changed();
}
void Joint::SetFriction(float friction) {
    friction_ = friction;
    Changed();
}

RigidTransform Joint::ConnectedPose() const { return connectedBody_ ? PoseOf(connectedBody_->Owner()) : RigidTransform{}; }

// A rigid transform has no scale, so the anchor is scaled here. The frame is normalized because it
// is an editable field and may hold any length.
RigidTransform Joint::InOwnBody() const { return {anchor_ * Owner().Scale(), Normalized(frame_)}; }

// The same frame seen from the other body. In the rest pose the two coincide in the world, and
// their difference later is what the joint has to hold or limit.
RigidTransform Joint::InConnectedBody() const {
    const RigidTransform own = InOwnBody();
    return {restPose_.ToWorld(own.Position), restPose_.Rotation * own.Rotation};
}

Vec3 Joint::AnchorInWorld() const { return Owner().ToWorld(anchor_); }
Vec3 Joint::ConnectedAnchorInWorld() const { return ConnectedPose().ToWorld(InConnectedBody().Position); }

Vec3 Joint::Angles() const {
    // The turn is one about x, times one about y, times one about z.
    const Quat rest = ConnectedPose().Rotation * InConnectedBody().Rotation;
    // The turn from the rest frame to the present one, which in the rest pose is none, so that all
    // angles are 0.
    const glm::mat3 turn = glm::mat3_cast(Conjugate(rest) * Owner().Rotation() * InOwnBody().Rotation);
    // The matrix is indexed by column, then row, so turn[2][0] is the sine of the angle about y.
    // Rounding can bring it slightly above 1, where asin would give no number, hence the clamp.
    return Vec3(std::atan2(-turn[2][1], turn[2][2]), std::asin(std::clamp(turn[2][0], -1.0f, 1.0f)),
                std::atan2(-turn[1][0], turn[0][0])) *
           RadiansToDegrees;
}

}  // namespace engine
