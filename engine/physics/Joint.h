#pragma once

#include "engine/physics/RigidBody.h"

namespace engine {

namespace physics {
class Link;
}

// Hangs the body of its object on another one, or on the world. The two stay together at the anchor, turn about it within
// limits, and do not collide with each other.
//
// The angles are 0 in the pose that the two have when the joint is created or connected. So a ragdoll that is copied from a
// template keeps its limits, whatever pose it falls from.
class Joint final : public Component {
public:
    Joint();
    ~Joint() override;

    RigidBody* ConnectedBody() const { return connectedBody_.Get(); }
    void Connect(RigidBody* body);  // null: the world

    // Both are seen from the object.
    const Vec3& Anchor() const { return anchor_; }
    void SetAnchor(const Vec3& anchor);
    const Quat& Frame() const { return frame_; }  // the axes of the limits

    // Degrees that this body may turn about x, y and z of the frame; equal ones lock the axis. Those about y stay within 84,
    // so let y run along a bone and x be the axis of a knee.
    const Vec3& LowerLimits() const { return lowerLimits_; }
    const Vec3& UpperLimits() const { return upperLimits_; }
    void SetLimits(const Vec3& lower, const Vec3& upper);
    float Friction() const { return friction_; }  // N m against every turn
    void SetFriction(float friction);

    // How it stands right now, by the two objects. It is open by the distance between the two points.
    Vec3 Angles() const;
    Vec3 AnchorInWorld() const;
    Vec3 ConnectedAnchorInWorld() const;

private:
    friend class physics::StagePhysics;
    friend void DescribeFields(FieldList<Joint>&);
    void OnCreate() override;
    void OnActivityChanged() override;
    void Changed();
    void TakeRestPose();
    RigidTransform InOwnBody() const;
    RigidTransform InConnectedBody() const;
    RigidTransform ConnectedPose() const;

    Ref<RigidBody> connectedBody_;
    Vec3 anchor_{0, 0, 0};
    Quat frame_{1, 0, 0, 0};
    Vec3 lowerLimits_{-45, -45, -45};
    Vec3 upperLimits_{45, 45, 45};
    float friction_ = 1;

    RigidTransform restPose_;   // of the object, seen from the connected body
    bool hangsOnWorld_ = true;  // else it lets go when the connected body is destroyed
    bool noted_ = false;
    std::unique_ptr<physics::Link> link_;
};

}  // namespace engine
