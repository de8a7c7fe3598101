#pragma once

#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"

#include <glm/ext/vector_double3.hpp>

namespace engine {

// An upright capsule that code moves, and that never gets into anything. It has no weight: the caller adds gravity.
// Triggers notice it, and bodies bump into it as into a wall.
class WalkingCapsule final : public CapsuleCollider {
public:
    WalkingCapsule() : CapsuleCollider(/*height=*/2) {}

    // Moves the object at once. It slides along what is in the way, climbs steps and slopes, and follows the ground down
    // them unless the move goes up. Switched off, it stays where it is.
    void Move(const Vec3& way);

    // Of the last move.
    bool IsGrounded() const { return isGrounded_; }
    const Vec3& Velocity() const { return velocity_; }         // what it really went, over the time of the frame or step
    std::span<const Hit> Touched() const { return touched_; }  // good until the end of the frame

private:
    friend void DescribeFields(FieldList<WalkingCapsule>&);

    float stepHeight_ = 0.3f;
    float slopeLimit_ = 45;
    bool isGrounded_ = false;
    Vec3 velocity_{0, 0, 0};
    std::vector<Hit> touched_;
    // Far out, a float rounds a frame's way by a tenth. This is the place before rounding.
    glm::dvec3 exact_{0, 0, 0};
};

}  // namespace engine
