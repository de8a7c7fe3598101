#pragma once

#include "engine/animation/Motion.h"
#include "engine/people/Skeleton.h"

#include <functional>

namespace engine {

// A pose as somebody would describe it: where the hips, hands and feet are, and which way things face. All is seen from the
// person's object, and turns are degrees as FromEuler takes them: forward, to the right, and leaning to the left.
struct Stance {
    struct Arm {
        Vec3 Wrist;
        Vec3 Elbow;  // the way that it points
        Vec3 Hand;   // its turn on the forearm
    };
    struct Leg {
        Vec3 Ankle;
        Vec3 Foot;       // its turn
        float Toes = 0;  // degrees that they bend upwards
    };

    Vec3 Hips{0, skeleton::HipsHeight - 0.0015f, 0};
    Vec3 Pelvis{0, 0, 0}, Chest{0, 0, 0}, Head{0, 0, 0};  // turns
    std::array<Arm, 2> Arms;                              // by side
    std::array<Leg, 2> Legs;

    Arm& ArmOn(BodySide side) { return Arms[static_cast<size_t>(side)]; }
    Leg& LegOn(BodySide side) { return Legs[static_cast<size_t>(side)]; }
    Vec3 Shoulder(BodySide side) const;
    Vec3 HipJoint(BodySide side) const;
};

// An arm from the stance's shoulder, by degrees: swung forward, spread outwards, and bent at the elbow.
Stance::Arm SwungArm(const Stance& stance, BodySide side, float swing, float spread, float bend);
Stance::Arm HangingArm(const Stance& stance, BodySide side);
Stance::Leg StandingLeg(BodySide side);

// By inverse kinematics. What is out of reach is pointed at.
BodyPose Solve(const Stance& stance);

Quat AimInHand();  // the turn of what a hand holds: it aims along the fingers, with the thumb on top

// Gives a motion of known length its tracks and frames. `stance` takes seconds.
void Record(Motion& motion, const std::function<Stance(float)>& stance, bool isGrounded = true);

}  // namespace engine
