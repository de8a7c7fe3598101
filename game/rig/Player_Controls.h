#pragma once

#include "engine/input/Actions.h"
#include "game/Game.h"

namespace game {

// Which keys, buttons and sticks do what. "Look" is in degrees from the mouse, and in degrees a second from a stick.
struct Player_Controls {
    ActionMap Player_Movement{{
        {.Name = "Move",
         .Vectors = {{KeyVector{{Key::W, Key::Up}, {Key::S, Key::Down}, {Key::A, Key::Left}, {Key::D, Key::Right}}},
                     {.Source = PadStick::Left, .DeadZone = true}}},
        {.Name = "Drive",
         .Vectors = {{KeyVector{{Key::W, Key::Up}, {Key::S, Key::Down}, {Key::A, Key::Left}, {Key::D, Key::Right}}},
                     {PadDriving()}}},
        {.Name = "Sprint", .Buttons = {PadButton::North, Key::LeftShift}},
        {.Name = "Jump", .Buttons = {Key::Space, PadButton::South}},
    }};
    ActionMap Player_Actions{{
        {.Name = "Aim", .Buttons = {PadButton::LeftTrigger, MouseButton::Right}},
        {.Name = "Shoot", .Buttons = {MouseButton::Left, PadButton::RightTrigger}},
        // A vehicle's pedals are the triggers.
        {.Name = "BrakeHard", .Buttons = {MouseButton::Right, PadButton::East}},
        {.Name = "FireFromVehicle", .Buttons = {MouseButton::Left, PadButton::RightShoulder}},
    }};
    ActionMap Player_UI_Actions{{
        {.Name = "EmoteWheel", .Buttons = {Key::M, PadButton::RightShoulder}},
        {.Name = "WeaponWheel", .Buttons = {Key::U, PadButton::LeftShoulder}},
        {.Name = "Inventory", .Buttons = {Key::I, PadButton::Select}},
        {.Name = "Menu", .Buttons = {PadButton::Start, Key::Escape}},
    }};
    ActionMap Player_Camera_Movement{std::vector<ActionBindings>{
        {.Name = "Look", .Vectors = {{.Source = MouseVector(), .InvertY = true}, {.Source = PadLook(), .InvertY = true}}},
        {.Name = "Fly", .Vectors = {{.Source = PadStick::Right, .InvertY = true, .DeadZone = true}}},
    }};

    void Enable() {
        for (ActionMap* map : Maps()) map->Enable();
    }
    void Disable() {
        for (ActionMap* map : Maps()) map->Disable();
    }
    std::array<ActionMap*, 4> Maps() {
        return {&Player_Movement, &Player_Actions, &Player_UI_Actions, &Player_Camera_Movement};
    }
};

}  // namespace game
