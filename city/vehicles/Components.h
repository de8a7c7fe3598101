#pragma once

#include "city/core/Components.h"
#include "city/core/Health.h"
#include "engine/base/Flags.h"
#include "engine/entities/Component.h"

#include <vector>

// What every car has, whoever drives it. Speeds are metres a second unless a name says otherwise.
namespace city {

constexpr float KmhPerMps = 3.6f;

enum class FactionType : int32_t { Player = 1, City = 2, Mafia = 4, All = 7 };
FLAGS(FactionType);
enum class CarType : int32_t { None, Player, Police, Mafia, Traffic };

struct CarTag {};
// A police car with its crew: others keep out of its way as of any car's, but its hull takes the shots, and nobody can take it.
struct CrewedCarTag {};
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

// --- the engine, and what is heard of a car ---

// Only a car with this drives.
struct CarEngineStartedTag {};
// Add one of these, together with CarCustomEnginePitchTag, to start or stop the engine. It is taken away when that is done.
struct CarIgnitionStartedTag {};
struct CarStoppingEngineStartedTag {};
// After its stop the engine is left off. Without this, the car goes on to what its traffic node has for it.
struct CarRemoveDriverAfterStopEngineTag {};
// Starting or stopping gives the engine's sound its volume and pitch, and the speed does not.
struct CarCustomEnginePitchTag {};

enum class IgnitionState : int32_t { Default, IdleBeforeIgnite, Ignition, EngineStarted, EngineStopping };
struct CarIgnitionData {
    city::IgnitionState IgnitionState = IgnitionState::Default;
    bool EngineStarted = false;  // despite its name: the stop has silenced the engine
    float EndTime = 0;           // of the phase; 0 while the engine is neither started nor stopped
    bool WasEmpty = false;       // at some time during this stop, so a driver is a new one
};

enum class CarSoundType : int32_t { Ignition, Idle, Driving, Horn, EnterCar, ExitCar };
struct CarSoundData {
    Entity SoundEntity;  // of its engine
    city::CarSoundType CarSoundType = CarSoundType::Ignition;
    city::CarSoundType NewCarSoundType = CarSoundType::Ignition;
    bool WaitForInit = false;  // a new sound entity is on its way
};
// On: NewCarSoundType is asked for.
struct CarUpdateSound : Switchable {};
// On: it may have an engine sound.
struct HasSoundTag : Switchable {};
// Add it to set a parameter of the engine's sound. It is taken away in the next frame.
struct CarUpdateParamSound {
    int ParamId = 0;  // its place among the sound's parameters
    float ParamValue = 0;
};
struct CarHornComponent {
    float NextHornTime = 0;
    float StandsSince = 0;  // though no light holds it; 0: it gets on
};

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

// --- crashes, hits and explosions; times are seconds of the world ---

enum class TrafficCollisionDirectionType : uint8_t { None, Left, Front, Right, Back };

// The other car that it touches, or touched last.
struct CarCollisionComponent {
    float CollisionTime = 0;           // of the first touch
    float LastCollisionEventTime = 0;  // of the latest
    float LastIdleTime = 0;            // when it last went on after a collision
    float LastRollTime = 0;            // when it last rolled, after the player had hit it
    float LastCalculation = 0;         // when it last thought of backing off; later than now after it has
    Entity LastCollisionEntity;
    TrafficCollisionDirectionType SourceCollisionDirectionType = TrafficCollisionDirectionType::None;  // its own side
    TrafficCollisionDirectionType TargetCollisionDirectionType = TrafficCollisionDirectionType::None;  // the other one's

    bool HasCollision() const { return static_cast<bool>(LastCollisionEntity); }
    float CollisionDuration() const { return LastCollisionEventTime - CollisionTime; }
};

// A car with this explodes when it dies. One without only vanishes.
struct CarStartExplodeComponent {
    bool ExplodeIsEnabled = false;  // it has begun
    float EnableTimeStamp = 0;      // ... at this time
    bool IsPooled = false;          // the wreck is to be cleared away
};
// On a car that was shot to pieces, or left burning. Until then nothing destroys it.
struct CarFuseComponent {
    double BurstsAt = 0;
};
struct CarExplodeRequestedTag {};
struct CarExplodeVfxProcessedTag {};

// What rises from its engine.
struct EngineDamageData {
    int CurrentState = -1;  // among the settings' bands; -1: none
    Entity RelatedEntity;   // that the band's effect follows
    Vec3 SpawnOffset{0, 1.2f, 1.5f};
};

// On a hull while it shudders from a hit, together with the two values that its material reads.
struct HitReactionStateComponent {
    float ActivateTime = 0;  // after which it is over
    int CarModel = 0;
    uint32_t OwnMaterial = 0;  // the MaterialId that it gets back
};
struct HitReactionMaterialDataComponent {
    bool IsForth = false;
    float TValue = 0;
};
struct CarShaderDeviationData {
    Vec3 Value{0, 0, 0};
};
struct CarShaderLerpData {
    float Value = 0;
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
    int Health = -1;  // 0: bullets and thieves pass it by
    city::FactionType FactionType = FactionType::All;
};

}  // namespace city
