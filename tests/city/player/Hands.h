#pragma once

#include "city/player/MotionInputs.h"
#include "engine/base/Peer.h"
#include "engine/base/Screen.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/input/Input.h"
#include "engine/ui/OnScreen.h"

#include <gtest/gtest.h>

namespace city {

// A person at a screen of 1280 x 720, who looks down at the origin of an empty world.
class Hands : public testing::Test {
protected:
    ~Hands() override { World::DisposeDefault(); }

    void Frames(int count = 1) {
        for (int i = 0; i < count; ++i) loop.Frame(0.02f);
    }
    // Puts a finger on a joystick; the direction is right and up.
    void Tilt(std::string_view joystick, Vec2 direction, int finger = 0) {
        Frames();  // what has just appeared cannot be touched yet
        const ui::Area pad = ui::ScreenArea(*Ref(ui::FindElement(joystick)));
        input.Touch(finger, pad.Center());
        Frames();
        input.Touch(finger, pad.Center() + direction * pad.Size() / 2.0f);
        Frames();
    }
    void PressMouseAt(const Vec3& place) {
        const Vec3 pixel = camera.ToScreen(place);
        input.PlaceMouse(Vec2(pixel.x, pixel.y));
        input.Press(MouseButton::Left);
        Frames();
    }

    Peer peer{"player"};
    Peer::Scope asPlayer{peer};
    engine::Stage stage;
    World& world = World::CreateDefault();
    FrameLoop loop{stage};
    Input& input = Input::Current();
    SceneCamera& camera = [this]() -> SceneCamera& {
        Screen::SetSize({1280, 720});
        SceneObject& eye = stage.Create("Eye");
        eye.SetTag("MainCamera");
        eye.SetPositionAndRotation({0, 10, -10}, FromEuler({45, 0, 0}));
        return eye.Add<SceneCamera>();
    }();
};

}  // namespace city
