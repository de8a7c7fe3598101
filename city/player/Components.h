#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/entities/Component.h"
#include "engine/entities/RecordRef.h"

#include <optional>

// What makes a character, a car or a thing in the city the player's. PlayerTag is in city/core/Trackers.h.
namespace city {

// --- on foot ---

// On the player's character and its band.
struct PlayerMobTag {};
struct PlayerNpcComponent {
    Entity AvailableCarEntity;   // the nearest that the player could take; null: none
    bool IsAtLockedCar = false;  // there is none, but one that nobody else may drive, like a bus
};
struct PlayerPhysicsShapeComponent {};

// One of the band.
struct PlayerMobNpcComponent {
    Entity TargetCarEntity;  // it is to get into this one; null: none
    int SideIndex = 0;       // its place around the player
    float NextUnlockTime = 0;
    Vec3 PreviousPlayerPosition{0, 0, 0};
    std::optional<Vec3> IsShotFrom;  // by the nearest who fires

    bool ShouldEnterCar() const { return static_cast<bool>(TargetCarEntity); }
};
struct NpcShouldEnterCarTag {};  // it walks to the player's car, and obeys nothing else
struct NpcEnterCarTag {};        // it is there, and waits for a seat

// --- cars ---

enum class PlayerInteractCarState : int32_t { Default, InCar, CloseToCar, OutOfCar };
enum class EnterCarState : int32_t { Leave = -1, Default = 0, Enter = 1 };
// Both are single. The first is a request, the second is to be announced once.
struct PlayerEnterCarStateComponent {
    city::EnterCarState EnterCarState = city::EnterCarState::Default;
};
struct PlayerInteractCarStateComponent {
    city::PlayerInteractCarState PlayerInteractCarState = city::PlayerInteractCarState::Default;
};

// A car's template for the player. On an entity of its own.
struct PlayerCarPrefabContainer {
    Entity PrefabEntity;
    int CarModel = -1;
};

// On a car of the traffic: the player rides it from now on.
struct TrafficPlayerSelected {};

// --- aiming ---

enum class ShootDirectionSource : int32_t {
    Joystick,   // the direction of the right stick
    CrossHair,  // ... which catches the nearest target within a cone
    Mouse,      // what it points at
};

struct PlayerTargetSettings {
    ShootDirectionSource PlayerShootDirectionSource = ShootDirectionSource::Mouse;
    float MaxTargetDistanceSQ = 0;
    float MaxCaptureAngle = 0;  // degrees to each side
    float DefaultAimPointDistance = 0;
    float DefaultAimPointYPosition = 0;  // in the world
};
struct PlayerTargetSettingsReference {
    RecordRef<PlayerTargetSettings> Config;
};
// The crosshair can catch it.
struct PlayerTargetComponent {
    float ScaleRadius = 0;  // of the crosshair meanwhile
};

struct CrossHairComponent {
    static constexpr Vec3 OutOfSight{0, -100, 0};  // where the crosshair lies while it marks nothing
    float TargetScale = 1;
    float CurrentScale = 1;  // of its scene object
};
struct CrossHairUpdateScaleTag : Switchable {};

}  // namespace city
