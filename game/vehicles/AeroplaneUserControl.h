#pragma once

#include "game/vehicles/AeroplaneController.h"
#include "game/vehicles/Vehicle.h"

namespace game {

class InputHandler;

// Hands the local pilot's controls to the AeroplaneController beside it. Its seats say who that is.
class AeroplaneUserControl : public Vehicle {
public:
    // A hand at rest is 0, and a full one holds these.
    float maxRollAngle = 60, maxPitchAngle = 40;  // degrees
    float furthest = 750;                         // metres from its world's middle: there it turns back by itself. 0: nowhere

    View ViewByHand() const override;  // a pilot holds C to look round

    void OnCreate() override;
    void OnStep() override;

protected:
    virtual AeroplaneInput Read(const InputHandler& input) const = 0;
    const InputHandler* PilotsInput() const;          // null unless the local player flies
    AeroplaneInput TurnedBack(AeroplaneInput input);  // and tells the pilot once why
    // Turns the aeroplane towards the angle that the hand wants, so that nobody rolls over by holding it a little too long.
    static float Towards(float hand, float mostDegrees, float angle);

    Ref<AeroplaneController> m_Aeroplane;

private:
    bool isToldOfTheEnd_ = false;  // since it was last well inside
};

// Keys are power and rudder, as a pad's triggers and left stick, and the mouse or the right stick leans and climbs: it goes
// where the view would.
class AeroplaneUserControl4Axis final : public AeroplaneUserControl {
public:
    // Each device has its own: of the full hand, for a degree of the mouse, and for a stick that is tilted the whole way.
    float mouseSensitivity = 0.05f, stickSensitivity = 1;
    float mouseReturn = 1.6f;  // s in which what the mouse has done wears off

    void OnFrame() override;

private:
    AeroplaneInput Read(const InputHandler& input) const override;

    Vec2 hand_{0, 0};
};

// Keys or the left stick lean and climb, and the mouse or the triggers give power.
class AeroplaneUserControl2Axis final : public AeroplaneUserControl {
    AeroplaneInput Read(const InputHandler& input) const override;
};

}  // namespace game
