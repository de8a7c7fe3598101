#pragma once

#include "city/core/GeneralSettings.h"
#include "city/graph/Configs.h"
#include "city/pedestrians/Configs.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficEntityBakingUtils.h"
#include "city/traffic/TrafficFigures.h"
#include "city/traffic/TrafficInitializer.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/vehicles/CarComponents.h"
#include "engine/entities/World.h"
#include "tests/city/graph/SmallRoads.h"

namespace city {

struct TrafficFiguresSystem;

// A few roads drawn by hand and the cars on them, for tests of how cars behave. All settings have their defaults, and all
// systems of traffic run that these ask for. It is the default world.
//
//     TestCity city;
//     const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 100}});
//     city.Roads.Build();
//     const Entity slow = city.Car(street, 40, 5), fast = city.Car(street, 0, 14);
//     city.Run(5);
//     EXPECT_GT(city.Position(slow).z - city.Position(fast).z, 4);
class TestCity {
public:
    explicit TestCity(float brakePower = TrafficSettingsConfigBlob().BrakePower,
                      const std::function<void(GeneralSettingDataSimulation&)>& change = {}) {
        GeneralSettingDataSimulation settings;
        if (change) change(settings);
        Config<PedestrianGeneralSettingsReference>(PedestrianGeneralSettingsData(settings));
        Config<GeneralCoreSettingsDataReference>(GeneralCoreSettingsData(settings));
        Config<CommonGeneralSettingsReference>(CommonGeneralSettingsData(settings));
        Config<TrafficGeneralSettingsReference>(TrafficGeneralSettingsData(settings));
        Config<TrafficSettingsConfigBlobReference>(TrafficSettingsConfigBlob{.BrakePower = brakePower});
        Config<TrafficSpawnerConfigBlobReference>(TrafficSpawnerConfigBlob());
        Config<TrafficCommonSettingsConfigBlobReference>(TrafficCommonSettingsConfigBlob());
        Config<TrafficDestinationConfigReference>(TrafficDestinationConfig());
        Config<TrafficApproachConfigReference>(TrafficApproachConfig());
        Config<RotationCurveReference>(CurveData());
        Config<TrafficCustomDestinationConfigReference>(TrafficCustomDestinationConfig());
        Config<TrafficChangeLaneConfigReference>(TrafficChangeLaneConfig());
        Config<TrafficObstacleConfigReference>(TrafficObstacleConfig());
        Config<TrafficAvoidanceConfigReference>(TrafficAvoidanceConfig());
        Config<TrafficAntistuckConfigReference>(TrafficAntistuckConfig());
        Config<TrafficRoadConfigReference>(TrafficRoadConfig());
        Config<NpcCommonConfigReference>(NpcCommonConfig());
        Config<TrafficNpcObstacleConfigReference>(TrafficNpcObstacleConfig());
        Config<RaycastConfigReference>(RaycastConfig());
        Config<TrafficCollisionConfigReference>(TrafficCollisionConfig());

        const Entity saloon = Entities.Create(TemplateTag(), LocalTransform(), LocalToWorld());
        CarComponents::Add(Entities, saloon, {.Bounds = {{2, 1.4f, 4}, {0, 0.7f, 0}}, .CarType = CarType::Traffic});
        TrafficEntityBakingUtils::AddTrafficComponents(Entities, saloon);
        TrafficEntityBakingUtils::Bake(Entities, saloon);
        Entities.Create(TrafficPrefabData{saloon, EntityType::PureEntityNoPhysics, 1});
        TrafficInitializer::CreateSystems(settings);
        World.CreateSystem<TrafficFiguresSystem>();
    }
    ~TestCity() { engine::World::DisposeDefault(); }
    TestCity(const TestCity&) = delete;

    engine::World& World = engine::World::CreateDefault();
    EntityManager& Entities = World.Entities();
    SmallRoads Roads{Entities};

    // Puts a settings record in the place of the one there is.
    template <typename TReference, typename TConfig>
    void Config(const TConfig& config) {
        const TReference reference{MakeRecord(config)};
        if (Entities.HasSingle<TReference>()) Entities.EditSingle<TReference>() = reference;
        else Entities.Create(reference);
    }

    // A car on its way along a path, so many metres from where that begins.
    Entity Car(int path, float distance, float speed = 0) {
        TrafficSpawnParams params =
            TrafficSpawnUtils::OnPath(Entities.Single<PathGraph>(), Entities.Single<RuntimePathDataRef>(), path, distance);
        params.Speed = speed;
        return TrafficSpawnUtils::Spawn(Entities, 0, params);
    }
    // One without a driver, which stays where it is.
    Entity ParkedCar(int path, float distance) {
        const Entity car = Car(path, distance);
        Entities.Remove<HasDriverTag>(car);
        Entities.Remove<CarEngineStartedTag>(car);
        return car;
    }
    // The player's own is no part of the traffic. It stays where it is until it is put elsewhere.
    void PutPlayer(const Vec3& position, const Quat& rotation, float speed) {
        if (!player_) {
            player_ = Entities.Create(CarTag(), HasDriverTag(), LocalToWorld(), VelocityComponent(),
                                      BoundsComponent{.Size = {1.8f, 1.4f, 4.6f}});
        }
        Entities.Set(player_, LocalToWorld(position, rotation));
        Entities.Set(player_, VelocityComponent{.Value = rotation * Forward * speed});
    }

    void Run(float seconds, float framesPerSecond = 60) {
        for (int frame = 0; static_cast<float>(frame) < seconds * framesPerSecond; ++frame) World.Frame(1 / framesPerSecond);
    }
    const TrafficFigures& Figures() const { return Entities.Single<TrafficFigures>(); }
    int PathOf(Entity car) const { return Entities.Get<const TrafficPathComponent>(car).CurrentGlobalPathIndex; }
    Vec3 Position(Entity car) const { return Entities.Get<LocalTransform>(car).Position; }
    float Speed(Entity car) const { return Entities.Get<SpeedComponent>(car).Value; }

private:
    Entity player_;
};

}  // namespace city
