#pragma once

#include "city/City.h"
#include "engine/audio/AudioInstance.h"
#include "engine/base/Maths.h"
#include "engine/entities/Component.h"

#include <vector>

// A sound that happens at a point goes into the SoundEventQueue. One that lasts, changes or follows something is an entity:
// a copy of one of five templates, see SoundExtension.h.
namespace city {

inline constexpr int NoSound = -1;  // in place of a sound's id

enum class SoundType : int32_t { Default, OneShot, Tracking, TrackingVehicle, TrackingAndLoop };
// Which template it is a copy of.
struct SoundSharedType : Shared {
    city::SoundType SoundType = SoundType::Default;
    friend bool operator==(const SoundSharedType&, const SoundSharedType&) = default;
};

// --- what a producer writes ---

struct SoundComponent {
    int Id = 0;
};
struct SoundVolume {
    float Volume = 0;
    float Pitch = 0;  // a 0 that was never anything else leaves the sound its own
};
enum class SoundEventType : int32_t { Default, Stop, StopFadeout, Play };
// A request, which is cleared when it has been carried out.
struct SoundEventComponent {
    SoundEventType NewEvent = SoundEventType::Default;
};
// The wanted values of the sound's parameters, in their order.
struct FloatParameter : BufferElement {
    float Value = 0;
};
// The entity goes when its sound starts, and that plays to its end.
struct OneShot {};
// It is heard where the target is, and goes with it.
struct TrackSoundComponent {
    Entity TargetEntity;
};
// It plays for so many seconds, and goes.
struct LoopSoundData {
    float Duration = 0;
    float FinishTimestamp = 0;  // 0 until it has begun
};
// It starts after so many seconds.
struct SoundDelayData {
    float Duration = 0;
    float FinishTimestamp = 0;  // 0 until the wait has begun
};

// On a car's engine sound. The tag is on until the car knows of it.
struct CarInitSoundEntity {
    Entity VehicleEntity;
    bool Initialized = false;
};
struct CarInitSoundEntityTag : Switchable {};

// --- what the sound systems keep ---

struct OmbrelSound : CleanUp, Unhashed {
    AudioInstance Event;
};
// What the instance was last sent.
struct SoundCacheVolume {
    float PreviousVolume = 0;
    float PreviousPitch = 0;
};
struct OmbrelFloatParameter : BufferElement {
    int ParameterId = -1;  // -1: the event has none of that name
    float CurrentValue = 0;
};
// Its number is no sound's, but the entity holds settings and must stay.
struct UnknownSoundTag {};

struct CrowdSoundVolume {
    float CurrentVolume = 0;
    float TargetVolume = 0;
};

// --- the queue ---

struct SoundEventData {
    Entity TargetEntity;  // carried along; nothing follows it
    int Id = NoSound;
    Vec3 Position{0, 0, 0};
    float Volume = 1;
    float Delay = 0;                                 // carried along; nothing waits for it
    city::SoundType SoundType = SoundType::Default;  // OneShot goes straight to the player, any other becomes an entity first
};

// A single component that every world has. It has no lock: add to it from one thread, never from a parallel loop.
//
//     Singleton<SoundEventQueue> sounds_;
//     sounds_->PlayOneShot(config_->CollisionSoundId, position);
struct SoundEventQueue : Unhashed {
    std::vector<SoundEventData>* EventQueue = nullptr;

    void PlayOneShot(int id, const Vec3& position, float volume = 1) const {
        if (id != NoSound)
            EventQueue->push_back({.Id = id, .Position = position, .Volume = volume, .SoundType = SoundType::OneShot});
    }
};

}  // namespace city
