/*
 * Carries cars through the timed steps of starting and stopping their engines, and bends the pitch
 * and volume of the driving sound to match. Both systems keep their progress in the same
 * CarIgnitionData, where an EndTime of 0 in the Default state means that nothing has begun.
 * Advance takes one step per update and reports the end, upon which Finish clears the data and
 * changes the tags. Without a config a sequence finishes at once.
 */
#include "city/core/BlobCurveUtils.h"
#include "city/core/Groups.h"
#include "city/sound/Configs.h"
#include "city/traffic/Components.h"
#include "city/vehicles/CarSharedConfigUtils.h"
#include "engine/entities/System.h"

// Starting and stopping an engine take their time, whether or not anything is heard. Few cars do so at once, so these systems
// walk a snapshot and change tags as they go.
namespace city {

namespace {

// `progress` runs from 0 to 1.
SoundVolume SoundOfCatching(const CarIgnitionConfig& config, const BlobEngineSoundData& engine, float progress) {
    return {
        .Volume = Lerp(engine.MinVolume, config.MaxVolume, BlobCurveUtils::Evaluate(config.EngineStartedVolumeCurve, progress)),
        .Pitch = Lerp(engine.MinPitch, config.MaxPitch, BlobCurveUtils::Evaluate(config.EngineStartedPitchCurve, progress))};
}

SoundVolume SoundOfStopping(const CarStopEngineConfig& config, const BlobEngineSoundData& engine, float secondsLeft) {
    if (secondsLeft <= config.IdleAfterStopping) return {.Volume = 0, .Pitch = config.TargetMinPitch};
    // With StoppingDuration 2 and IdleAfterStopping 1 the whole stop lasts 3 seconds. At 2 seconds
    // left the progress is 1 - (2 - 1) / 2 = 0.5, and from 1 second left the car is silent.
    const float progress = 1 - (secondsLeft - config.IdleAfterStopping) / config.StoppingDuration;
    return {.Volume = Lerp(engine.MinVolume, config.TargetMinVolume, progress),
            .Pitch = Lerp(engine.MinPitch, config.TargetMinPitch, progress)};
}

// Who gets in resets the state and leaves the end time, or asks for an ignition, or only takes the empty seat.
bool WasEnteredDuringStop(const CarIgnitionData& data, bool isIgniting, bool hasDriver) {
    if (data.IgnitionState == IgnitionState::Default) return data.EndTime != 0;
    // WasEmpty tells a new driver from one who has been sitting there since the stop began; the
    // latter does not call it off.
    return data.IgnitionState == IgnitionState::EngineStopping && (isIgniting || (data.WasEmpty && hasDriver));
}

}  // namespace

// What both sequences do with a car's sound: nothing, when the traffic has none.
struct CarEngineSystemBase : System {
    MaybeSetting<SoundLevelConfigReference> level_;
    MaybeSetting<CarSharedDataConfigReference> models_;

    float Now() const { return static_cast<float>(Time().Elapsed); }
    bool IsHeard(Entity car) const {
        return level_ && level_->TrafficHasSounds && models_ && Entities().Has<CarSoundData>(car);
    }

    // Leaves a request and does not change CarSoundType itself, so DrivingSoundOf can stay null
    // for a while after Driving was asked for.
    void AskFor(Entity car, CarSoundType slot) const {
        if (!IsHeard(car)) return;
        Entities().Edit<CarSoundData>(car).NewCarSoundType = slot;
        Entities().Switch<CarUpdateSound>(car, true);
    }
    // Null while the car does not play it.
    SoundVolume* DrivingSoundOf(Entity car) const {
        if (!IsHeard(car)) return nullptr;
        const CarSoundData& sound = Entities().Get<CarSoundData>(car);
        return sound.CarSoundType == CarSoundType::Driving ? Entities().TryEdit<SoundVolume>(sound.SoundEntity) : nullptr;
    }
    // Reads models_ without a test, so call it only once IsHeard, or a sound from DrivingSoundOf,
    // has shown that the setting exists.
    BlobEngineSoundData EngineOf(Entity car) const {
        return CarSharedConfigUtils::GetEngineData(*models_, Entities().Get<CarModelComponent>(car).Value);
    }
    template <typename... Tags>
    void Remove(Entity car) const {
        (Entities().Remove<Tags>(car), ...);
    }
};

struct CarIgnitionStateSystem : CarEngineSystemBase {
    Query<On<CarIgnitionStartedTag, CarIgnitionData, CarModelComponent>> cars_{Required};
    MaybeSetting<CarIgnitionConfigReference> config_;

    void OnUpdate() override {
        for (const Entity car : cars_.Snapshot())
            if (!config_ || Advance(car, Entities().Edit<CarIgnitionData>(car))) Finish(car);
    }

    // True when it is over.
    bool Advance(Entity car, CarIgnitionData& data) const {
        // With an idle time of 1, an ignition of 3 and a running time of 1, a start at 0 s reaches
        // Ignition at 1 s with its end at 4 s, EngineStarted at 3 s, and is over at 4 s.
        const float left = data.EndTime - Now(), running = config_->StartedTimeDuration;
        if (data.IgnitionState == IgnitionState::Default) {
            data = {.IgnitionState = IgnitionState::IdleBeforeIgnite, .EndTime = Now() + config_->IdleBeforeStart};
        } else if (data.IgnitionState == IgnitionState::IdleBeforeIgnite && left <= 0) {
            data = {.IgnitionState = IgnitionState::Ignition, .EndTime = Now() + config_->IgnitionDuration};
            AskFor(car, CarSoundType::Ignition);
        } else if (data.IgnitionState == IgnitionState::Ignition && (running <= 0 || left <= running)) {
            // EndTime stays, since the running time is the last part of the ignition and not an
            // addition to it. Without a running time this step comes early, but the sequence still
            // lasts until EndTime.
            data.IgnitionState = IgnitionState::EngineStarted;
            if (running > 0) AskFor(car, CarSoundType::Driving);
        } else if (data.IgnitionState == IgnitionState::EngineStarted) {
            // Asking for a running time above 0 also keeps the division below from dividing by
            // zero.
            if (SoundVolume* sound = running > 0 ? DrivingSoundOf(car) : nullptr)
                *sound = SoundOfCatching(*config_, EngineOf(car), 1 - left / running);
            return left <= 0;
        }
        return false;
    }

    void Finish(Entity car) const {
        Entities().Set(car, CarIgnitionData());
        Remove<CarIgnitionStartedTag, CarCustomEnginePitchTag>(car);
        Entities().Add<CarEngineStartedTag>(car);
    }
};

struct CarStoppingEngineSystem : CarEngineSystemBase {
    Query<On<CarStoppingEngineStartedTag, CarIgnitionData, CarModelComponent>> cars_{Required};
    MaybeSetting<CarStopEngineConfigReference> config_;

    void OnUpdate() override {
        for (const Entity car : cars_.Snapshot()) {
            const bool hasDriver = Entities().Has<HasDriverTag>(car);
            CarIgnitionData& data = Entities().Edit<CarIgnitionData>(car);
            // The order of these tests matters. Someone getting in is looked for first, then an
            // ignition under way, which shows as an end time with a state other than
            // EngineStopping. Only what remains is a stop to begin or to continue.
            if (WasEnteredDuringStop(data, Entities().Has<CarIgnitionStartedTag>(car), hasDriver)) CallOff(car);
            else if (data.EndTime != 0 && data.IgnitionState != IgnitionState::EngineStopping)
                LeaveToIgnition(car, data.IgnitionState);
            else if (!config_ || Advance(car, data, hasDriver)) Finish(car);
        }
    }

    // True when it is over.
    bool Advance(Entity car, CarIgnitionData& data, bool hasDriver) const {
        if (data.EndTime == 0) {
            data = {.IgnitionState = IgnitionState::EngineStopping,
                    .EndTime = Now() + config_->StoppingDuration + config_->IdleAfterStopping};
        }
        // Once set, this stays set for the rest of the stop, so a driver who appears later counts
        // as newly entered.
        data.WasEmpty |= !hasDriver;
        const float left = data.EndTime - Now();
        SoundVolume* sound = DrivingSoundOf(car);
        if (!sound) {
            // Asked again on each update until the driving sound plays. The clock runs on
            // meanwhile, so a stop without sound takes just as long.
            AskFor(car, CarSoundType::Driving);
        } else if (!data.EngineStarted) {
            *sound = SoundOfStopping(*config_, EngineOf(car), left);
            // Here EngineStarted marks that the silent sound has been written; later updates of
            // this stop leave the sound alone.
            data.EngineStarted = left <= config_->IdleAfterStopping;
        }
        return left <= 0;
    }

    void Finish(Entity car) const {
        Entities().Set(car, CarIgnitionData());
        Remove<CarStoppingEngineStartedTag>(car);
        if (Entities().Has<CarRemoveDriverAfterStopEngineTag>(car)) Remove<CarEngineStartedTag, CarCustomEnginePitchTag>(car);
        else if (Entities().Has<TrafficEnteredTriggerNodeTag>(car)) Entities().Switch<TrafficEnteredTriggerNodeTag>(car, true);
    }

    // The engine goes on, unless the new driver starts it anew.
    void CallOff(Entity car) const {
        Entities().Set(car, CarIgnitionData());
        Remove<CarStoppingEngineStartedTag, CarRemoveDriverAfterStopEngineTag>(car);
        // The cleared data lets CarIgnitionStateSystem begin at its first step. The engine does
        // not count as running in the meantime, and that system's Finish adds the tag again.
        if (Entities().Has<CarIgnitionStartedTag>(car)) Remove<CarEngineStartedTag>(car);
        else Remove<CarCustomEnginePitchTag>(car);
    }

    // An engine that is being started cannot be stopped.
    void LeaveToIgnition(Entity car, IgnitionState state) const {
        Remove<CarStoppingEngineStartedTag>(car);
        if (state != IgnitionState::EngineStarted) Remove<CarEngineStartedTag>(car);
    }
};

// Were the order reversed, the ignition could meet data in the state EngineStopping, for which its
// Advance has no step. Running first, this system clears such data in time.
SYSTEM(CarStoppingEngineSystem).In<MainThreadEventGroup>().Before<CarIgnitionStateSystem>();
SYSTEM(CarIgnitionStateSystem).In<MainThreadEventGroup>();

}  // namespace city
