#pragma once

#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/CharacterShooting.h"
#include "game/character/MPHealth.h"
#include "game/match/MPPlayerStats.h"
#include "tests/game/match/TestMatch.h"

namespace game {

// One step of the current peer's view towards a place.
inline void TurnViewTo(const Vec3& place) {
    constexpr float PixelsPerDegree = 20;  // at half the sensitivity, and a gentle approach of a half
    const SceneObject& camera = SceneCamera::Main(Stage::Current())->Owner();
    const Vec3 way = Conjugate(camera.Rotation()) * (place - camera.Position());
    Input::Current().MoveMouse(Vec2(std::atan2(way.x, way.z), std::atan2(way.y, way.z)) *
                               (RadiansToDegrees * PixelsPerDegree / 2));
}

// Players who stand on the quay and shoot. The first one is the master client.
class TestShooters : public TestMatch {
public:
    std::vector<TestPeer*> Players;

    explicit TestShooters(std::initializer_list<const char*> names, const LinkConditions& line = {.Delay = 0.1f})
        : TestMatch({.Players = static_cast<int>(names.size()), .Countdown = -1, .Round = 1e6f}) {
        for (const char* name : names) Players.push_back(&Join(name, 0, line));
        const auto plays = [](TestPeer* peer) { return peer->Do([] { return MPMaster::Phase() == GamePhase::Playing; }); };
        if (!RunUntil(20, [&] { return std::ranges::all_of(Players, plays); })) throw std::runtime_error("there is no match");
        Run(1.5);  // of protection after the spawn
    }

    static MPPlayer& Player(int32_t id) { return *Ref(MPPlayer::Get(id)); }
    static float HealthOf(int32_t id) { return Player(id).PlayerHealth()->Value(); }
    static CharacterShooting& Shooting(int32_t id) { return *Ref(Player(id).Owner().Get<CharacterShooting>()); }

    void Put(int32_t id, const Vec3& place) {
        Players[id - 1]->Do([&] { Player(id).Locomotion()->SetPositionAndRotation(place, Identity); });
    }
    // Holds the right button, and turns the view until the crosshair lies on the place.
    void AimAt(int32_t id, const Vec3& place) {
        Players[id - 1]->Do([] { Input::Current().Press(MouseButton::Right); });
        Run(0.3);
        for (int frame = 0; frame < 60; ++frame) {
            Players[id - 1]->Do([&] { TurnViewTo(place); });
            Frame();
        }
    }
    void PullTrigger(int32_t id, float seconds = 0.05f) {
        Players[id - 1]->Do([] { Input::Current().Press(MouseButton::Left); });
        Run(seconds);
        Players[id - 1]->Do([] { Input::Current().Release(MouseButton::Left); });
    }
};

}  // namespace game
