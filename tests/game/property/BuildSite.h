/*
 * Gives a test one server with two joined players and short verbs for standing, looking, pressing
 * and ordering. Whatever changes the game acts inside one peer's Do and then runs the world, so
 * that its effect can reach the others before the test reads it. Places go in as metres from
 * ground and come out as centimetres from it.
 */
#pragma once

#include "engine/input/Input.h"
#include "engine/net/NetworkTransform.h"
#include "engine/render/SceneCamera.h"
#include "game/property/PlaceableObject.h"
#include "game/property/PlacementModule.h"
#include "game/property/PropertyArea.h"
#include "tests/game/world/TestWorld.h"

// The first player builds on his own ground, by keys and mouse. Places are seen from its middle.
namespace game {

inline PlacementModule& BuilderOf(int id) { return *PlayerNumber(id).Owner().Get<PlacementModule>(); }

// "Wall at 0 208 192", in centimetres, of all who are in the current peer's instance.
inline std::vector<std::string> BuildingsFrom(const Vec3& from) {
    std::vector<std::string> all;
    for (const PlaceableObject* each : Stage::Current().FindAll<PlaceableObject>()) {
        const Int3 at(glm::round((each->Owner().Position() - from) * 100.0f));
        all.push_back(fmt::format("{} at {} {} {}", each->Name(), at.x, at.y, at.z));
    }
    return all;
}

struct BuildSite {
    TestWorld world;
    TestPeer &me = world.Join(1), &other = world.Join(2);
    // Declared after me and other, since members are set up in this order and player 1 must have
    // joined first. A test that gives him other ground sets it anew.
    Vec3 ground = world.Server.Do([] { return BuilderOf(1).propertyArea->Owner().Position(); });

    void Stand(TestPeer& peer, int id, const Vec3& place) {
        world.Server.Do([&] { PlayerNumber(id).Owner().Get<NetworkTransform>()->Teleport(ground + place, Identity); });
        world.Run(0.3f);
        Look(peer, {place.x, 1, place.z + 5});
    }
    void Look(TestPeer& peer, const Vec3& place) {
        constexpr float PixelsPerDegree = 5;  // half of what it takes: a gentle approach
        for (int i = 0; i < 60; ++i) {
            peer.Do([&] {
                const SceneObject& camera = SceneCamera::Main(Stage::Current())->Owner();
                // Measured anew in each frame from where the camera is by then, so that the error
                // halves: 40 degrees, 20, 10.
                const Vec3 way = Conjugate(camera.Rotation()) * (ground + place - camera.Position());
                Input::Current().MoveMouse(Vec2(std::atan2(way.x, way.z), std::atan2(way.y, way.z)) * RadiansToDegrees *
                                           PixelsPerDegree);
            });
            world.Frame();
        }
    }
    void Press(TestPeer& peer, DeviceButton button) {
        peer.Do([&] { Input::Current().Press(button), Input::Current().Release(button); });
        world.Run(0.2f);
    }
    // Goes past hand and preview to the server. A refusal shows only in SeenBy or Funds.
    void Order(const char* kind, const Vec3& place, float turn = 0) {
        world.Server.Do([&] { BuilderOf(1).CmdPlace(kind, ground + place, AngleAxis(turn, Up)); });
        world.Run(0.2f);
    }
    std::vector<std::string> SeenBy(TestPeer& peer) {
        return peer.Do([&] { return BuildingsFrom(ground); });
    }
    int Funds() {
        return world.Server.Do([] { return *PlayerNumber(1).funds; });
    }
};

}  // namespace game
