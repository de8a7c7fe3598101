#pragma once

#include "engine/physics/space/Body.h"

namespace engine::physics {

class BallJoint;

struct LinkSettings {
    RigidTransform InFirst;   // where the joint lies in each of the two bodies
    RigidTransform InSecond;  // in the world without a second body
    Vec3 Lowest{0, 0, 0};     // radians that the first may turn about each of the joint's axes
    Vec3 Highest{0, 0, 0};
    float Friction = 0;  // N m

    friend bool operator==(const LinkSettings&, const LinkSettings&) = default;
};

// A ball joint with limits between two bodies, which do not collide with each other, or between one and the world.
class Link {
public:
    Link();
    Link(const Link&) = delete;
    ~Link();

    // Both bodies are in the same space. Settings that are not numbers join nothing.
    void Join(Body& first, Body* second, const LinkSettings& settings);
    void Leave();
    Body* Other(const Body& body) const { return first_ == &body ? second_ : first_; }

private:
    friend class Body;
    friend struct SpaceInside;
    void PlaceFrames();  // after a centre of mass has moved
    void Project();

    std::unique_ptr<BallJoint> joint_;
    LinkSettings settings_;
    Body* first_ = nullptr;
    Body* second_ = nullptr;
    uint64_t solved_ = 0, projected_ = 0;  // the last step in which it was
};

}  // namespace engine::physics
