/*
 * Shortcuts for tests with fighting players: they reach a player's health, things and input, move
 * him, and turn his view. They act on whichever peer is current, so they are called inside a Do;
 * LookAt enters one itself and runs the frames.
 */
#pragma once

#include "engine/input/Input.h"
#include "engine/net/NetworkTransform.h"
#include "engine/render/SceneCamera.h"
#include "game/combat/Health.h"
#include "game/items/PlayerInventoryModule.h"
#include "game/rig/Aim.h"
#include "tests/game/world/TestWorld.h"

namespace game {

inline Input& Devices() { return Input::Current(); }
inline Health& HealthOf(int id) { return *PlayerNumber(id).Owner().Get<Health>(); }
inline PlayerInventoryModule& ThingsOf(int id) { return *PlayerNumber(id).Owner().Get<PlayerInventoryModule>(); }
inline int RoundsOf(int id) { return ThingsOf(id).slots[PlayerInventoryModule::AmmoSlot].amount; }
// Counts from the origin of the player's own place and keeps the way he faces.
inline void Put(int id, const Vec3& place) {
    const SceneObject& player = PlayerNumber(id).Owner();
    player.Get<NetworkTransform>()->Teleport(PlayerNumber(id).Place()->Origin() + place, player.Rotation());
}
inline WeaponItemSO& Revolver() { return dynamic_cast<WeaponItemSO&>(*Item::Of("Revolver").Kind()); }

// On a client: turns the view until the crosshair lies on the point. The player must be aiming.
inline void LookAt(TestWorld& world, TestPeer& peer, const Vec3& place, int frames = 60) {
    for (int i = 0; i < frames; ++i) {
        peer.Do([&] {
            const SceneObject& camera = SceneCamera::Main(Stage::Current())->Owner();
            // Turned into the camera's own axes, so the angles below are what is still missing.
            // Half of it is made up per frame: 8 degrees off become 4, then 2.
            const Vec3 way = Conjugate(camera.Rotation()) * (Me().Place()->Origin() + place - camera.Position());
            constexpr float PixelsPerDegree = 20;  // at half the sensitivity, and a gentle approach of a half
            Devices().MoveMouse({std::atan2(way.x, way.z) * RadiansToDegrees * PixelsPerDegree / 2,
                                 std::atan2(way.y, way.z) * RadiansToDegrees * PixelsPerDegree / 2});
        });
        world.Frame();
    }
}

}  // namespace game
