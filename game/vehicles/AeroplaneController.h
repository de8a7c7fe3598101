#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/rig/ChaseView.h"

namespace engine {
class RigidBody;
class WheelCollider;
}  // namespace engine

namespace game {

// What a pilot does with the controls, from -1 to 1. Positive: the right wing down, the nose down, to the right, more power.
struct AeroplaneInput {
    float Roll = 0, Pitch = 0, Yaw = 0, Throttle = 0;
    bool AirBrakes = false;
};

// What others see of that. Shares are hundredths.
struct AeroplaneSigns {
    int8_t Roll = 0, Pitch = 0, Yaw = 0, Throttle = 0;
    bool AirBrakes = false;

    friend bool operator==(const AeroplaneSigns&, const AeroplaneSigns&) = default;
};

// Flies an aeroplane: easily, and not quite as nature would. Its velocity turns to where the nose points, and without a hand on
// the controls it levels itself. Forces are for each kilogram, so its mass only counts in crashes.
class AeroplaneController final : public NetworkComponent, public ChaseView {
public:
    float m_MaxEnginePower = 10;                 // m/s²
    float m_Lift = 0.03f, m_ZeroLiftSpeed = 55;  // grows with the square of the speed, and is gone at this one, in m/s
    float m_RollEffect = 0.25f, m_PitchEffect = 0.2f, m_YawEffect = 0.06f, m_BankedTurnEffect = 0.08f;
    float m_AerodynamicEffect = 0.05f;  // how fast its velocity follows the nose
    float m_AutoTurnPitch = 0.04f, m_AutoRollLevel = 1, m_AutoPitchLevel = 1;
    float m_AirBrakesEffect = 4, m_ThrottleChangeSpeed = 0.7f, m_DragIncreaseFactor = 0.004f;
    std::vector<Ref<WheelCollider>> wheels;  // the one that steers first
    float SyncInputTime = 0.1f;              // s

    // As each peer sees it. Angles are radians: the right wing down, and the nose down.
    float Altitude = 0, ForwardSpeed = 0, Throttle = 0, RollAngle = 0, PitchAngle = 0;
    float RollInput = 0, PitchInput = 0, YawInput = 0;
    bool AirBrakes = false;
    float EnginePower() const { return Throttle * m_MaxEnginePower; }
    SyncVar<AeroplaneSigns> signs;

    void Move(const AeroplaneInput& input);  // in each step of whoever flies it

    void CmdMoveAeroplane(const AeroplaneSigns& now);

    void OnCreate() override;
    void OnStep() override;
    void OnFrame() override;

private:
    void Measure();
    void Roll(bool brakes, float steering) const;
    void Announce();

    Ref<RigidBody> body_;
    float originalDrag_ = 0, originalAngularDrag_ = 0;
    bool isFlown_ = false;  // in this step
    double nextTick_ = 0;
};

}  // namespace game
