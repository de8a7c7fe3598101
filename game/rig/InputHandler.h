#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <memory>

namespace game {

struct Player_Controls;

// What the player is doing, as flags and vectors. It listens from the moment at which it is first switched on.
class InputHandler final : public Component {
public:
    bool analogMovement = false;  // a stick that is tilted half walks at half the speed

    Vec2 moveInput{0, 0}, camMoveInput{0, 0};
    Vec2 driveInput{0, 0};                       // to the right, and the pedals: 1 accelerates
    Vec2 flyInput{0, 0};                         // of a stick, to the right and down; the mouse flies by its `camMoveInput`
    bool brakeInput = false, fireInput = false;  // in a vehicle
    bool sprintInput = false, jumpInput = false, aimInput = false, shootInput = false;  // while held
    bool emoteWheelInput = false, weaponWheelInput = false;
    bool escapeMenuInput = false, inventoryInput = false;  // each press flips these
    bool IsCurrentDeviceMouse() const;                     // `camMoveInput` is a turn, and not a rate

    // As of the last tick. An amount is at most 1.
    float horizontal = 0, vertical = 0, moveAmount = 0;
    float camHorizontal = 0, camVertical = 0, camMoveAmount = 0;

    InputHandler();
    ~InputHandler() override;

    // A pull that no shot has answered yet waits so many seconds for the weapon, and at least until the next frame. In long
    // frames one click follows another before `shootInput` is false.
    bool IsPullWaiting(double longestWait) const;
    void AnswerPull() { pulledAt_ = -INFINITY; }

    void TickInput();
    void HandleMoveInput();
    void HandleCameraMoveInput();

    void OnEnable() override;

private:
    void Subscribe();
    void Listen();

    std::unique_ptr<Player_Controls> controls_;
    double pulledAt_ = -INFINITY;
};

}  // namespace game
