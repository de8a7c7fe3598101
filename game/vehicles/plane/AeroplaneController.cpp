/*
 * Flies an aeroplane by simple rules of lift, drag and turning, and lets other peers see its
 * controls. On the simulating peer Move takes the pilot's input once per fixed step, and OnStep
 * takes over in steps without one. OnFrame there sends the controls in signs; elsewhere it eases
 * the same public values towards signs, so that sounds and moving parts can read them on both
 * sides. Measure supplies angles, speed and height to both.
 */
#include "game/vehicles/AeroplaneController.h"

#include "engine/base/Damping.h"
#include "engine/net/Networked.h"
#include "engine/physics/RigidBody.h"
#include "engine/physics/WheelCollider.h"
#include "engine/scene/Stage.h"
#include "game/vehicles/Vehicle.h"

namespace game {

COMPONENT(AeroplaneController) {
    using T = AeroplaneController;
    field.Base<ChaseView>();
    field("m_MaxEnginePower", &T::m_MaxEnginePower).Range(0, 1000).Unit("m/s²");
    field("m_Lift", &T::m_Lift).Range(0, 10).Help("Times the square of its speed: m/s² upwards");
    field("m_ZeroLiftSpeed", &T::m_ZeroLiftSpeed).Range(0, 1000).Unit("m/s").Help("At which it has none any more");
    field("m_RollEffect", &T::m_RollEffect).Range(0, 10);
    field("m_PitchEffect", &T::m_PitchEffect).Range(0, 10);
    field("m_YawEffect", &T::m_YawEffect).Range(0, 10);
    field("m_BankedTurnEffect", &T::m_BankedTurnEffect).Range(0, 10).Help("How fast it turns to where it leans");
    field("m_AerodynamicEffect", &T::m_AerodynamicEffect).Range(0, 10).Help("How fast its way follows its nose");
    field("m_AutoTurnPitch", &T::m_AutoTurnPitch).Range(0, 10).Help("It holds its nose up in a turn");
    field("m_AutoRollLevel", &T::m_AutoRollLevel).Range(0, 10).Help("It levels its wings by itself");
    field("m_AutoPitchLevel", &T::m_AutoPitchLevel).Range(0, 10);
    field("m_AirBrakesEffect", &T::m_AirBrakesEffect).Range(1, 100).Help("Times its drag");
    field("m_ThrottleChangeSpeed", &T::m_ThrottleChangeSpeed).Range(0, 100).Unit("1/s");
    field("m_DragIncreaseFactor", &T::m_DragIncreaseFactor).Range(0, 1).Help("Drag for each m/s");
    field("wheels", &T::wheels).Help("The one that steers first");
    field("SyncInputTime", &T::SyncInputTime).Range(0, 10).Unit("s").Help("At least, between two reports of the controls");
}
NETWORKED(AeroplaneController, "AeroplaneController") {
    net.Variable(&AeroplaneController::signs);
    net.Command<&AeroplaneController::CmdMoveAeroplane>();
}

void AeroplaneController::OnCreate() {
    body_ = Owner().Get<RigidBody>();
    if (!body_) return;
    // Move derives the drag from these in each step. Starting from the body's current drag instead
    // would let the factors pile up.
    originalDrag_ = body_->Drag();
    originalAngularDrag_ = body_->AngularDrag();
}

// Flight

void AeroplaneController::Measure() {
    const Quat toLocal = Conjugate(Owner().Rotation());
    const Vec3 ahead = Normalized(Flat(Owner().Forward())), aheadSeen = toLocal * ahead, aside = toLocal * Cross(Up, ahead);
    // The level heading is looked at from inside the aeroplane. With the nose 30 degrees up it
    // appears below the nose, so PitchAngle is -30 degrees, in radians; RollAngle is positive with
    // the right wing down. Pointing straight up or down leaves no heading, and both become 0.
    PitchAngle = ahead == Zero ? 0 : std::atan2(aheadSeen.y, aheadSeen.z);
    RollAngle = ahead == Zero ? 0 : std::atan2(aside.y, aside.x);
    ForwardSpeed = std::max(0.0f, Dot(Vehicle::VelocityOf(Owner()), Owner().Forward()));
    Altitude = Vehicle::HeightOf(Owner());
}

void AeroplaneController::Move(const AeroplaneInput& input) {
    if (!body_) return;
    // Tells OnStep that a pilot flew, which spares one step of running down.
    isFlown_ = true;
    const float seconds = GetStage().Time.FixedStep;
    Measure();
    RollInput = std::clamp(input.Roll, -1.0f, 1.0f);
    PitchInput = std::clamp(input.Pitch, -1.0f, 1.0f);
    YawInput = std::clamp(input.Yaw, -1.0f, 1.0f);
    AirBrakes = input.AirBrakes;
    Throttle = std::clamp(Throttle + std::clamp(input.Throttle, -1.0f, 1.0f) * seconds * m_ThrottleChangeSpeed, 0.0f, 1.0f);

    const float banked = std::sin(RollAngle);
    const float roll = RollInput == 0 ? -RollAngle * m_AutoRollLevel : RollInput;
    // Negative pitch lifts the nose. The square makes a lean to either side pull it up alike: at
    // 30 degrees it is 0.25 of m_AutoTurnPitch.
    const float pitch = (PitchInput == 0 ? -PitchAngle * m_AutoPitchLevel : PitchInput) - banked * banked * m_AutoTurnPitch;

    Vec3 velocity = body_->Velocity();
    const float drag = originalDrag_ + Length(velocity) * m_DragIncreaseFactor;
    body_->SetDrag(AirBrakes ? drag * m_AirBrakesEffect : drag);
    body_->SetAngularDrag(originalAngularDrag_ * std::max(1.0f, ForwardSpeed));

    const Vec3 way = Normalized(velocity), nose = Owner().Forward(), right = Owner().Right();
    // The square of the cosine between nose and way: 1 straight ahead, 0.25 at 60 degrees aside.
    // At a standstill it is 0, and lift and turning vanish with it.
    const float along = Dot(nose, way), grip = along * along;  // it doesn't fly sideways
    if (way != Zero) {
        const float turned = std::clamp(ForwardSpeed * grip * m_AerodynamicEffect * seconds, 0.0f, 1.0f);
        velocity = Lerp(velocity, nose * ForwardSpeed, turned);
        body_->SetVelocity(velocity);
    }
    // It turns about the vertical, and pulls harder the more it leans: so a turn costs no height.
    constexpr float Steepest = 0.45f;  // the cosine of the lean that it makes up for
    const float share = m_ZeroLiftSpeed > 0 ? std::clamp(1 - ForwardSpeed / m_ZeroLiftSpeed, 0.0f, 1.0f) : 0;
    // With m_Lift 0.002, a zero-lift speed of 300 and 100 m/s, level flight gets 10000 * 0.002 *
    // 0.67, about 13 m/s². A lean of 60 degrees doubles that; beyond some 63 degrees the divisor
    // stays at 0.45.
    const float lift = ForwardSpeed * ForwardSpeed * m_Lift * share * grip / std::max(Steepest, std::cos(RollAngle));
    // At right angles to the way, so lift bends the path without pushing along it.
    const Vec3 upwards = Normalized(Cross(velocity, right));
    body_->AddForce(nose * EnginePower() + upwards * lift, ForceMode::Acceleration);
    const Vec3 turn = right * (pitch * m_PitchEffect) - nose * (roll * m_RollEffect) +
                      Up * (YawInput * m_YawEffect + banked * m_BankedTurnEffect);
    body_->AddTorque(turn * (ForwardSpeed * grip), ForceMode::Acceleration);
    Roll(AirBrakes, YawInput);
}

// On the ground it steers by its nose wheel, and the air brakes are its brakes.
void AeroplaneController::Roll(bool brakes, float steering) const {
    constexpr float Torque = 4000, Lock = 40, Stiffens = 12;  // N m; degrees; m/s at which it turns half as far
    for (const Ref<WheelCollider>& wheel : wheels) {
        wheel->SetBrakeTorque(brakes ? Torque : 0);
        // At 12 m/s full steering gives 40 / 2 = 20 degrees. The other wheels are kept straight.
        wheel->SetSteerAngle(wheel == wheels.front() ? steering * Lock / (1 + ForwardSpeed / Stiffens) : 0);
    }
}

// Without a pilot its engine stops, and on the ground it brakes.
void AeroplaneController::OnStep() {
    // The flag is used up here, so the first step without a Move already counts as pilotless.
    if (!Vehicle::IsSimulatedHere(Owner()) || std::exchange(isFlown_, false)) return;
    Throttle = std::max(0.0f, Throttle - GetStage().Time.FixedStep * m_ThrottleChangeSpeed);
    RollInput = PitchInput = YawInput = 0;
    AirBrakes = false;
    Roll(/*brakes=*/true, 0);
}

// Signs

void AeroplaneController::Announce() {
    const double now = GetStage().Time.Now().Elapsed;
    if (now < nextTick_) return;
    const auto inHundredths = [](float share) { return static_cast<int8_t>(std::lround(share * 100)); };
    const AeroplaneSigns seen{inHundredths(RollInput), inHundredths(PitchInput), inHundredths(YawInput), inHundredths(Throttle),
                              AirBrakes};
    // Compared in hundredths, so tiny movements send nothing. No time is booked for an unchanged
    // state: after a rest the next change goes out at once, and one that falls into the waiting
    // time is found again afterwards.
    if (seen == *signs) return;
    nextTick_ = now + SyncInputTime;
    // Set here too, or the next frames would find the same difference and send it again.
    signs = seen;
    if (!isServer()) Send<&AeroplaneController::CmdMoveAeroplane>(seen);
}

void AeroplaneController::CmdMoveAeroplane(const AeroplaneSigns& now) { signs = now; }

void AeroplaneController::OnFrame() {
    if (Vehicle::IsSimulatedHere(Owner())) return Announce();
    constexpr float Catching = 0.3f;  // s
    const float share = DampedShare(Catching, GetStage().Time.Now().Delta);
    const auto follow = [share](float& value, int8_t hundredths) {
        value = Lerp(value, static_cast<float>(hundredths) / 100, share);
    };
    follow(RollInput, signs->Roll);
    follow(PitchInput, signs->Pitch);
    follow(YawInput, signs->Yaw);
    follow(Throttle, signs->Throttle);
    AirBrakes = signs->AirBrakes;
    // Move doesn't run on these peers, so angles, speed and height are measured here.
    Measure();
}

}  // namespace game
