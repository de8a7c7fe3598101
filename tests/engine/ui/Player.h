/*
 * Plays a user: the helpers change the shared input and then run frames of the stage, so that the
 * interface can react to it. Places are centres of elements on the screen, found by component or
 * by name.
 */
#pragma once

#include "engine/base/Screen.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"

#include <gmock/gmock.h>

namespace engine::ui {

// A peer with a stage, an empty screen to build on, and hands.
class Player : public testing::Test {
protected:
    static Vec2 At(const Component& element) { return ScreenArea(element.Owner()).Center(); }
    static Vec2 At(std::string_view name) { return ScreenArea(*Ref(FindElement(name))).Center(); }

    void Frames(int count = 1) {
        for (int i = 0; i < count; ++i) stage.Frame();
    }
    void Point(Vec2 at) {
        input.PlaceMouse(at);
        Frames();
    }
    void Click(Vec2 at) {
        input.PlaceMouse(at);
        Press({MouseButton::Left});
    }
    // A frame runs between the press and the move, so the press is felt at the start of the way.
    void Drag(Vec2 from, Vec2 to) {
        input.PlaceMouse(from);
        input.Press(MouseButton::Left);
        Frames();
        Point(to);
        input.Release(MouseButton::Left);
        Frames();
    }
    // Down and up fall into one frame, and the whole list is down before the first button is let
    // go.
    void Press(std::initializer_list<DeviceButton> buttons) {
        for (const DeviceButton button : buttons) input.Press(button);
        for (const DeviceButton button : buttons) input.Release(button);
        Frames();
    }
    void Type(std::string text) {
        input.Type(std::move(text));
        Frames();
    }

    Peer peer{"player"};
    // Members are made in this order, so the scope is open before Input::Current() is asked.
    Peer::Scope asPlayer{peer};
    Stage stage;
    Input& input = Input::Current();
    ScreenBuilder screen{stage.Create("Screen")};
};

}  // namespace engine::ui
