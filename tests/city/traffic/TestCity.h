#pragma once

#include "city/core/GeneralSettings.h"
#include "city/graph/Configs.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficEntityBakingUtils.h"
#include "city/traffic/TrafficInitializer.h"
#include "city/vehicles/CarComponents.h"
#include "engine/entities/World.h"
#include "tests/city/graph/SmallRoads.h"

namespace city {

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
    TestCity() {
        const GeneralSettingDataSimulation settings;
        Config<GeneralCoreSettingsDataReference>(GeneralCoreSettingsData(settings));
        Config<CommonGeneralSettingsReference>(CommonGeneralSettingsData(settings));
        Config<TrafficGeneralSettingsReference>(TrafficGeneralSettingsData(settings));
        Config<TrafficSettingsConfigBlobReference>(TrafficSettingsConfigBlob());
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

        template_ = Entities.Create(TemplateTag(), LocalTransform(), LocalToWorld());
        CarComponents::Add(Entities, template_, {.Bounds = {{2, 1.4f, 4}, {0, 0.7f, 0}}, .CarType = CarType::Traffic});
        TrafficEntityBakingUtils::AddTrafficComponents(Entities, template_);
        TrafficEntityBakingUtils::Bake(Entities, template_);
        TrafficInitializer::CreateSystems(settings);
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
        const auto& graph = Entities.Single<PathGraph>();
        const auto& ends = Entities.Single<RuntimePathDataRef>();
        const PositionOnRoad at = graph.GetPositionOnRoad(path, distance);
        const RouteNodeData& passed = graph.GetPathNodeData(path, at.PathNodeIndex);
        const Quat rotation = LookRotation(at.Direction);

        const Entity car = Entities.Copy(template_);
        Entities.Set(car, LocalTransform{.Position = at.Position, .Rotation = rotation});
        Entities.Set(car, LocalToWorld{.Position = at.Position, .Rotation = rotation});
        Entities.Set(car, VelocityComponent{at.Direction * speed});
        Entities.Set(car, SpeedComponent{.Value = speed, .LaneLimit = passed.SpeedLimit, .CurrentLimit = passed.SpeedLimit});
        Entities.Set(car, TrafficMovementComponent{.CurrentCalculatedRotation = rotation, .CurrentMovementDirection = 1});
        Entities.Set(car, TrafficPathComponent{
                              .DestinationWayPoint = graph.GetPathNodeData(path, at.PathNodeIndex + 1).Position,
                              .PreviousDestination = passed.Position,
                              .LocalPathNodeIndex = at.PathNodeIndex + 1,
                              .CurrentGlobalPathIndex = path,
                              .PathDirection = passed.ForwardNodeDirectionType(),
                              .Priority = graph.GetPathData(path).Priority,
                          });
        Entities.Set(
            car, TrafficDestinationComponent{
                     .Destination = graph.GetEndPosition(path),
                     .PathConnectionType = graph.GetPathData(path).PathConnectionType,
                     .DistanceToEndOfPath = Distance(at.Position, graph.GetEndPosition(path)),
                     .DistanceToWaypoint = Distance(at.Position, graph.GetPathNodeData(path, at.PathNodeIndex + 1).Position),
                     .DestinationNode = ends.TryToGetConnectedNode(path),
                     .PreviousNode = ends.TryToGetSourceNode(path),
                     .CurrentNode = ends.TryToGetSourceNode(path),
                 });
        return car;
    }
    // One without a driver, which stays where it is.
    Entity ParkedCar(int path, float distance) {
        const Entity car = Car(path, distance);
        Entities.Remove<HasDriverTag>(car);
        Entities.Remove<CarEngineStartedTag>(car);
        return car;
    }

    void Run(float seconds) {
        for (int frame = 0; static_cast<float>(frame) < seconds * 60; ++frame) World.Frame();
    }
    Vec3 Position(Entity car) const { return Entities.Get<LocalTransform>(car).Position; }
    float Speed(Entity car) const { return Entities.Get<SpeedComponent>(car).Value; }

private:
    Entity template_;
};

}  // namespace city
