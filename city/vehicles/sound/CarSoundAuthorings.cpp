/*
 * Bakes the sound components of cars, the sounds they share, and the timings and curves for
 * starting and stopping engines. CarSoundAuthoring marks its entities with a build-time tag, by
 * which CarSoundBakingSystem finds them and switches their sound tags off.
 */
#include "city/vehicles/CarSoundAuthorings.h"

#include "city/core/BlobCurveUtils.h"
#include "engine/baking/Baking.h"
#include "engine/entities/System.h"
#include "engine/scene/Describe.h"

namespace city {

struct CarSoundEntityBakingTag : BuildTime {};

COMPONENT(CarSoundAuthoring) {}
BAKER(CarSoundAuthoring) {
    baker.Add(baker.Self(),
              ComponentSet::Of<CarSoundData, CarUpdateSound, HasSoundTag, CarHornComponent, CarSoundEntityBakingTag>());
}

// A car begins without a sound, and without asking for one.
struct CarSoundBakingSystem : System {
    // The two sound tags are touched rather than required to be on, so the query does not depend
    // on their state. IncludeTemplates takes in templates as well, so that cars made from them
    // begin just as quiet.
    Query<On<CarSoundEntityBakingTag, CarModelComponent>, Touch<CarUpdateSound>, Touch<HasSoundTag>, IncludeTemplates> cars_{
        Required};

    void OnUpdate() override {
        cars_.Each([](Touch<CarUpdateSound> request, Touch<HasSoundTag> hasSound) {
            request.Switch(false);
            hasSound.Switch(false);
        });
    }
};
SYSTEM(CarSoundBakingSystem).In<BakingGroup>().WithWorld();

COMPONENT(CarCommonSoundConfigAuthoring) {
    using T = CarCommonSoundConfigAuthoring;
    field("soundLevelConfigHolder", &T::soundLevelConfigHolder);
    field("collisionSound", &T::collisionSound);
    field("carExplodeSound", &T::carExplodeSound);
    field("bulletHitSound", &T::bulletHitSound);
    field("npcHitSound", &T::npcHitSound);
}

void CarCommonSoundConfigAuthoring::Bake(Baker& baker) {
    // If the level is missing or has no sounds, the config keeps its default values. It is
    // recorded all the same, so a reader finds the component in either case.
    CarSoundCommonConfig config;
    if (const Ref<SoundLevelConfig> level = SoundLevelConfig::Of(soundLevelConfigHolder); level && level->hasSounds)
        config = {SoundIdOf(collisionSound), SoundIdOf(carExplodeSound), SoundIdOf(bulletHitSound), SoundIdOf(npcHitSound)};
    baker.Add(baker.Extra(), CarSoundCommonConfigReference{baker.Record(config)});
}

COMPONENT(CarIgnitionConfigAuthoring) {
    using T = CarIgnitionConfigAuthoring;
    field("hasIgnition", &T::HasIgnition).Help("Who gets into a car in view has to start it");
    field("idleBeforeStart", &T::IdleBeforeStart).Range(0, 25).Unit("s");
    field("ignitionDuration", &T::IgnitionDuration).Range(0.1, 25).Unit("s");
    // If this is longer than the ignition itself, the curves do not begin at 0: with an ignition
    // of 2 and a value of 4, the running part starts with 2 seconds left, at a progress of 1 - 2 /
    // 4 = 0.5.
    field("engineStartedTimeDuration", &T::StartedTimeDuration)
        .Range(0, 25)
        .Unit("s")
        .Help("The last part of the ignition, in which the engine runs");
    field("maxPitch", &T::MaxPitch).Range(0.1, 5);
    field("maxVolume", &T::MaxVolume).Range(0.1, 5);
    // The number of samples for both curves; more of them follow a steep curve more closely and
    // take more memory.
    field("curveBlobStepsCount", &T::curveBlobStepsCount).Range(10, 400);
    field("pitchAnimationCurve", &T::pitchAnimationCurve).Help("Over that last part: 0 is the engine at rest, 1 the most");
    field("volumeAnimationCurve", &T::volumeAnimationCurve);
}

// The assignment copies just the config part of this component. The curves edited here are then
// sampled into arrays, which the ignition evaluates while it runs.
CarIgnitionConfig CarIgnitionConfigAuthoring::CreateConfigBlob() const {
    CarIgnitionConfig config = *this;
    config.EngineStartedPitchCurve = BlobCurveUtils::GenerateCurveArray(pitchAnimationCurve, curveBlobStepsCount);
    config.EngineStartedVolumeCurve = BlobCurveUtils::GenerateCurveArray(volumeAnimationCurve, curveBlobStepsCount);
    return config;
}

COMPONENT(CarStoppingEngineConfigAuthoring) {
    using T = CarStopEngineConfig;
    field("hasStopEngine", &T::HasStopEngine).Help("A car that parks in view stops its engine");
    // The lower limit matters, because the fading of the sound divides by this duration.
    field("stoppingDuration", &T::StoppingDuration).Range(0.1, 25).Unit("s");
    // Comes on top of the stopping duration: 2 and 1 make a stop of 3 seconds, the last of them
    // silent.
    field("idleAfterStopping", &T::IdleAfterStopping).Range(0, 25).Unit("s");
    field("targetMinPitch", &T::TargetMinPitch).Range(0, 1);
    field("targetMinVolume", &T::TargetMinVolume).Range(0, 1);
}

}  // namespace city
