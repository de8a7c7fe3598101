/*
 * Translates what the pilot does with his hands into an AeroplaneInput and passes it to
 * AeroplaneController::Move in each step. The base class finds the pilot's input and overrules the
 * roll and yaw at the edge of the land; its two variants differ in how Read fills the input. Hands
 * ask for an angle of lean or pitch, and Towards turns that into a deflection. The four-axis
 * variant gathers its hand in OnFrame, and Read uses it in the steps.
 */
#include "game/vehicles/AeroplaneUserControl.h"

#include "engine/base/Damping.h"
#include "engine/input/Input.h"
#include "engine/net/NetworkPlace.h"
#include "engine/net/Networked.h"
#include "engine/scene/Stage.h"
#include "game/rig/InputHandler.h"
#include "game/screens/WarningTextManager.h"
#include "game/vehicles/PlayerInteraction.h"
#include "game/vehicles/VehicleSync.h"

namespace game {

COMPONENT(AeroplaneUserControl) {
    field("maxRollAngle", &AeroplaneUserControl::maxRollAngle).Range(0, 180).Unit("degrees").Help("While the hand is full");
    field("maxPitchAngle", &AeroplaneUserControl::maxPitchAngle).Range(0, 90).Unit("degrees").Help("The same");
    field("furthest", &AeroplaneUserControl::furthest)
        .Range(0, 100000)
        .Unit("m")
        .Help("From the middle of its world, where it turns back by itself; 0: nowhere");
}
NETWORKED(AeroplaneUserControl, "AeroplaneUserControl") {}

COMPONENT(AeroplaneUserControl4Axis) {
    using T = AeroplaneUserControl4Axis;
    field.Base<AeroplaneUserControl>();
    field("mouseSensitivity", &T::mouseSensitivity).Range(0, 10).Help("Of the full hand, for a degree that turns a view");
    field("stickSensitivity", &T::stickSensitivity).Range(0, 10).Help("The same for a stick that is tilted the whole way");
    field("mouseReturn", &T::mouseReturn).Range(0, 60).Unit("s").Help("In which what the mouse has done wears off");
}
NETWORKED(AeroplaneUserControl4Axis, "AeroplaneUserControl4Axis") {}

COMPONENT(AeroplaneUserControl2Axis) { field.Base<AeroplaneUserControl>(); }
NETWORKED(AeroplaneUserControl2Axis, "AeroplaneUserControl2Axis") {}

void AeroplaneUserControl::OnCreate() { m_Aeroplane = Owner().Get<AeroplaneController>(); }

// Who doesn't drive just looks round. While C is held the pilot's view is kept aside, and the
// four-axis hand returns to the middle.
Vehicle::View AeroplaneUserControl::ViewByHand() const {
    if (!canDrive) return View::LooksRound;
    return Input::Current().IsHeld(Key::C) ? View::IsKeptAside : View::Steers;
}

const InputHandler* AeroplaneUserControl::PilotsInput() const {
    // Null at each link that is missing: not driving here, no seats, no driver or no input.
    // Callers have to test for it.
    const VehicleSync* seats = canDrive ? Owner().Get<VehicleSync>() : nullptr;
    const PlayerInteraction* pilot = seats ? seats->Driver() : nullptr;
    return pilot ? pilot->Owner().Get<InputHandler>() : nullptr;
}

void AeroplaneUserControl::OnStep() {
    // Without input Move isn't called, and the AeroplaneController runs its engine down by itself.
    if (const InputHandler* input = PilotsInput(); input && m_Aeroplane) m_Aeroplane->Move(TurnedBack(Read(*input)));
}

// Beyond the drawn land there is only haze, in which nobody would find his way home.
AeroplaneInput AeroplaneUserControl::TurnedBack(AeroplaneInput input) {
    constexpr float CloseEnough = 45;             // degrees
    constexpr float WellInside = 50, ToRead = 4;  // metres; s
    const Vec3 home = Flat((Place() ? Place()->Origin() : Zero) - Owner().Position());
    // The warning is armed again 50 m inside the limit. With furthest at 5000 it shows at 5000 and
    // can return after the aeroplane has been within 4950, so flying along the edge doesn't repeat
    // it.
    if (furthest <= 0 || Length(home) < furthest - WellInside) isToldOfTheEnd_ = false;
    if (furthest <= 0 || Length(home) < furthest) return input;
    const float aside = DeltaAngle(Owner().EulerAngles().y, ToEuler(LookRotation(home)).y);
    // Heading roughly home, the pilot keeps full control even out there.
    if (std::abs(aside) < CloseEnough) return input;
    if (!std::exchange(isToldOfTheEnd_, true))
        WarningTextManager::Instance().ShowWarning("The land ends here. The aeroplane turns back by itself.", ToRead);
    // Leans fully to the side on which home lies. Pitch, throttle and brakes stay the pilot's.
    input.Roll = Towards(std::copysign(1.0f, aside), maxRollAngle, m_Aeroplane->RollAngle);
    input.Yaw = 0;
    return input;
}

float AeroplaneUserControl::Towards(float hand, float mostDegrees, float angle) {
    constexpr float Firmness = 1.5f;  // for each radian that is missing
    if (hand == 0) return 0;          // it levels itself
    // With half a hand, 60 degrees at most and level wings, 30 degrees or 0.52 rad are missing,
    // which gives 0.79. Nearing the wanted angle the deflection shrinks, and past it the sign
    // turns.
    return std::clamp((std::clamp(hand, -1.0f, 1.0f) * mostDegrees * DegreesToRadians - angle) * Firmness, -1.0f, 1.0f);
}

// A mouse tells how far it went, and a stick where it is.
void AeroplaneUserControl4Axis::OnFrame() {
    constexpr float Still = 0.02f;
    const InputHandler* input = PilotsInput();
    if (!input || ViewByHand() != View::Steers) {
        hand_ = {0, 0};
    } else if (input->flyInput == Vec2(0, 0)) {
        // Wears off first, then the new movement is added. The clamp keeps a wide sweep from being
        // stored beyond the full hand.
        hand_ *= 1 - DampedShare(mouseReturn, GetStage().Time.Now().Delta);
        hand_ = glm::clamp(hand_ + (input->IsCurrentDeviceMouse() ? input->camMoveInput : Vec2(0)) * mouseSensitivity, Vec2(-1),
                           Vec2(1));
        // Snapped to an exact 0, for Towards lets the aeroplane level itself at nothing else.
        if (glm::length(hand_) < Still) hand_ = {0, 0};
    } else {
        hand_ = glm::clamp(input->flyInput * stickSensitivity, Vec2(-1), Vec2(1));
    }
}

// Its rudder alone would push it sideways, so it leans into that turn.
AeroplaneInput AeroplaneUserControl4Axis::Read(const InputHandler& input) const {
    constexpr float Leaning = 0.5f;
    const float yaw = std::clamp(input.driveInput.x, -1.0f, 1.0f);
    // Full rudder counts as half a hand: with maxRollAngle 60 it asks for a lean of 30 degrees.
    return {.Roll = Towards(hand_.x + yaw * Leaning, maxRollAngle, m_Aeroplane->RollAngle),
            .Pitch = Towards(hand_.y, maxPitchAngle, m_Aeroplane->PitchAngle),
            .Yaw = yaw,
            .Throttle = input.driveInput.y,
            .AirBrakes = input.aimInput};
}

AeroplaneInput AeroplaneUserControl2Axis::Read(const InputHandler& input) const {
    return {.Roll = Towards(input.moveInput.x, maxRollAngle, m_Aeroplane->RollAngle),
            .Pitch = Towards(input.moveInput.y, maxPitchAngle, m_Aeroplane->PitchAngle),
            .Throttle = Input::Current().PadPedals() - (ViewByHand() == View::Steers ? input.camMoveInput.y : 0),
            .AirBrakes = input.aimInput};
}

}  // namespace game
