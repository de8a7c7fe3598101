#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/sound/SoundExtension.h"
#include "city/traffic/Braking.h"
#include "city/traffic/driving/TrafficHorn.h"
#include "city/vehicles/CarSharedConfigUtils.h"
#include "engine/base/Random.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/render/DebugLayers.h"

namespace city {

struct CarUpdateParamSoundSystem;

// With a long way to go a driver has some patience more.
float PatienceOf(const TrafficHornConfig& config, float remaining) {
    constexpr float Pace = 5;  // m/s
    return config.IdleTimeToStart + remaining / Pace;
}

HornAttempt DrawHornAttempt(const TrafficHornConfig& config, float now, int entityIndex) {
    constexpr uint32_t SeedStep = 1337;
    const uint32_t seed = GetSeed(now, entityIndex);
    RandomGenerator first(seed), second(seed + SeedStep * static_cast<uint32_t>(entityIndex));
    first.NextUInt();
    second.NextUInt();
    return {.Delay = first.NextFloat(config.Delay.x, config.Delay.y),
            .Sounds = first.NextFloat() < config.ChanceToStart,
            .Duration = second.NextFloat(config.HornDuration.x, config.HornDuration.y)};
}

// A queue may reach back over several paths, from where its light is not known.
static bool QueuesAtLight(const EntityManager& entities, Entity car) {
    constexpr int LongestQueue = 32;
    for (int i = 0; i < LongestQueue && entities.Has<HasDriverTag>(car); ++i) {
        const auto* light = entities.TryGet<TrafficLightDataComponent>(car);
        const auto* obstacle = entities.TryGet<TrafficObstacleComponent>(car);
        if (!light || !obstacle) return false;
        if (light->StopsAtLight()) return true;
        car = obstacle->ObstacleEntity;
    }
    return false;
}

// Drivers in view who are held up honk now and then.
struct TrafficHornSoundSystem : System {
    Query<Touch<CarHornComponent>, const CarModelComponent, const SpeedComponent, const TrafficDestinationComponent,
          const TrafficLightDataComponent, const TrafficObstacleComponent, Maybe<const TrafficNpcObstacleComponent>,
          Maybe<const TrafficRaycastObstacleComponent>, Maybe<const TrafficNoTargetTag>,
          On<HasDriverTag, CarEngineStartedTag, AliveTag, InViewOfCameraTag>, Absent<TrafficPlayerControlTag>>
        cars_{Required};
    SoundQuery templates_{SoundType::TrackingAndLoop};
    Setting<TrafficHornConfigReference> config_;
    Setting<CarSharedDataConfigReference> models_;

    void OnUpdate() override {
        const float now = static_cast<float>(Time().Elapsed);
        cars_.Each([&](Entity car, Touch<CarHornComponent> horn, const CarModelComponent& model, const SpeedComponent& speed,
                       const TrafficDestinationComponent& destination, const TrafficLightDataComponent& light,
                       const TrafficObstacleComponent& obstacle, const TrafficNpcObstacleComponent* people,
                       const TrafficRaycastObstacleComponent* cast, const TrafficNoTargetTag* noTarget) {
            const bool stands = HasStopped(speed.Value) && IsHeldUp(light, obstacle, people, cast, noTarget);
            if (stands != (horn->StandsSince != 0)) horn.Edit().StandsSince = stands ? now : 0;
            const bool isImpatient = stands && now - horn->StandsSince >= PatienceOf(*config_, destination.DistanceToEndOfPath);
            if (!isImpatient || now <= horn->NextHornTime) return;
            const HornAttempt attempt = DrawHornAttempt(*config_, now, car.Index);
            horn.Edit().NextHornTime = now + attempt.Delay;
            if (attempt.Sounds && !QueuesAtLight(Entities(), car)) Honk(car, model.Value, attempt.Duration);
        });
    }

    void Honk(Entity car, int model, float seconds) const {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        const int id = CarSharedConfigUtils::GetSoundID(*models_, model, CarSoundType::Horn);
        if (const Entity sound = SoundExtension::CreateTrackedSoundEntity(commands, templates_.Template(), id, car))
            commands.Set(sound, LoopSoundData{.Duration = seconds});
    }
};
SYSTEM(TrafficHornSoundSystem).In<MainThreadEventGroup>().After<CarUpdateParamSoundSystem>();

static void DrawPatience(LayerCanvas& canvas, World& world, const Camera&) {
    const EntityManager& entities = world.Entities();
    const auto* config = entities.TrySingle<TrafficHornConfigReference>();
    Query<const LocalToWorld, const CarHornComponent, const TrafficDestinationComponent, On<HasDriverTag, InViewOfCameraTag>>
        cars(world.Entities());
    cars.Each(
        [&](Entity car, const LocalToWorld& at, const CarHornComponent& horn, const TrafficDestinationComponent& destination) {
            if (!config || horn.StandsSince == 0 || QueuesAtLight(entities, car)) return;
            const float stood = static_cast<float>(world.Time().Elapsed) - horn.StandsSince;
            const float patience = PatienceOf(*config->Config, destination.DistanceToEndOfPath);
            canvas.Shapes.Text(at.Position + Up * 2.5f, fmt::format("{:.0f} of {:.0f} s", stood, patience),
                               stood < patience ? Rgb(0xFFD080) : Rgb(0xFF5A4D));
        });
}
DEBUG_LAYER("horns", "How long drivers who are held up have stood, and will before they honk", DrawPatience);

}  // namespace city
