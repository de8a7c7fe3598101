#pragma once

#include "city/core/Components.h"
#include "city/core/Health.h"
#include "engine/entities/Component.h"

#include <vector>

// What every car has, whoever drives it. Speeds are metres a second unless a name says otherwise.
namespace city {

constexpr float KmhPerMps = 3.6f;

enum class FactionType : int32_t { All = 7 };
enum class CarType : int32_t { None, Player, Police, Mafia, Traffic };

struct CarTag {};
// Others steer around it.
struct ObstacleTag {};
struct HasDriverTag {};

struct SpeedComponent {
    float Value = 0;  // negative backwards
    float LaneLimit = 0;
    float CurrentLimit = 0;  // 0 or less: none

    float SpeedKmh() const { return Value * KmhPerMps; }
};
struct FactionTypeComponent {
    FactionType Value = FactionType::All;
};
struct CarTypeComponent {
    city::CarType CarType = CarType::None;
};

// Its place in the registry of models, VehicleDataCollection.
struct CarModelComponent {
    int Value = 0;
};
// Null: the car has no visible hull.
struct CarRelatedHullComponent {
    Entity HullEntity;
};

// Seats. They stay with the car; who sits in them knows it.
struct CarCapacityComponent {
    int MaxCapacity = 0;
    int AvailableCapacity = 0;
    int EnteredCount() const { return MaxCapacity - AvailableCapacity; }
};
struct VehicleEntryElement : BufferElement {
    Entity EntryPointEntity;
    bool RightSide = false;
};
// On an entry point.
struct VehicleLinkComponent {
    Entity LinkedVehicle;
};

enum class IgnitionState : int32_t { Default, IdleBeforeIgnite, Ignition, EngineStarted, EngineStopping };
struct CarIgnitionData {
    city::IgnitionState IgnitionState = IgnitionState::Default;
    bool EngineStarted = false;
    float EndTime = 0;
};
struct CarEngineStartedTag {};
struct CarStoppingEngineStartedTag {};

// What a driver does with the car, whoever drives.
struct VehicleInputReader {
    float Throttle = 0;  // -1 to 1; negative drives backwards or brakes
    float SteeringInput = 0;
    int HandbrakeInput = 0;  // 1: on

    static VehicleInputReader GetBrake() { return {.HandbrakeInput = 1}; }
};

// --- wheels that only look like it: they are drawn with the car, and no entities of their own ---

struct CarWheel {
    Vec3 Position{0, 0, 0};  // of its centre, in the car
    bool Steering = false;
    friend bool operator==(const CarWheel&, const CarWheel&) = default;
};
// Where the wheels of a car are.
struct CarWheelLayout : Shared {
    float Radius = 0.3f;
    std::vector<CarWheel> Wheels;
    friend bool operator==(const CarWheelLayout&, const CarWheelLayout&) = default;
};
// How they stand, in radians. Kept up for cars in view.
struct CarWheelsComponent {
    float Spin = 0;      // forwards
    float Steering = 0;  // to the right
};

// --- where cars are ---

// A car as others find it near a place.
struct CarHashEntityComponent {
    city::Entity Entity;
    int CarModel = -1;
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;
    Vec3 BoundsSize{0, 0, 0};
    Vec3 Velocity{0, 0, 0};
    int Health = -1;
    city::FactionType FactionType = FactionType::All;
};

}  // namespace city
