/*
 * Gives tests a small city with hand-drawn lanes, in which a line and its vehicles can be set up
 * in a few calls. The constructor makes three templates and registers each under its model number;
 * a test then draws paths, builds the roads, makes a line over them and either places a vehicle on
 * it or leaves that to a spawner. Lines and vehicles refer to paths by number, so the roads must
 * be built first.
 */
#pragma once

#include "city/transport/TrafficPublicAuthorings.h"
#include "city/transport/TrafficPublicSpawnerSystem.h"
#include "city/transport/TrainAuthorings.h"
#include "city/transport/TransportInitializer.h"
#include "engine/entities/Query.h"
#include "tests/city/traffic/TestCity.h"

namespace city {

// A TestCity with transport, a bus and a train of three wagons. Lines are drawn by hand, too.
class TestLines : public TestCity {
public:
    // Model numbers under which the constructor registers the templates. A line names one of them
    // to choose its vehicles.
    static constexpr int Bus = 1, Train = 2, Tram = 3;

    TestLines() : TestCity(8) {
        Config<TrafficParkingConfigReference>(TrafficParkingConfig());
        Config<TrafficRailConfigReference>(TrafficRailConfig{.RotationLerpSpeed = 8});
        TransportInitializer::CreateSystems(GeneralSettingDataSimulation());

        AddModel(Bus, {MakeCar(TrafficGroupType::PublicTransport)});
        AddModel(Tram, {MakeCar(TrafficGroupType::Tram)});
        std::vector<Entity> train(4);
        for (Entity& car : train) car = MakeCar(TrafficGroupType::Tram);
        // The first car leads and the other three follow. With cars 10 m long and a gap of 0.5 m,
        // their centres are 10.5 m apart, which the train tests rely on. Coupled before AddModel,
        // which bakes the cars.
        MakeTrain(Entities, train[0], std::span(train).subspan(1), 0.5f);
        AddModel(Train, train);
    }

    FixedRouteNodeElement StartOf(int path) {
        return {.TrafficNodeEntity = Roads.Lane(path), .Position = Roads[path].RouteNodes[0].Position, .PathKey = path};
    }

    Entity Line(const std::vector<FixedRouteNodeElement>& elements, int model, int vehicles = 1) {
        const Entity line = Entities.Create(
            TrafficPublicRouteCapacityComponent(),
            TrafficPublicRouteSettings{
                .MaxVehicleCount = vehicles, .PreferredIntervalDistanceSQ = 100, .IgnoreCamera = true, .VehicleModel = model});
        Entities.AddBuffer<FixedRouteNodeElement>(line).Assign(elements);
        return line;
    }
    Entity Line(std::initializer_list<int> paths, int model, int vehicles = 1) {
        std::vector<FixedRouteNodeElement> elements;
        for (const int path : paths) elements.push_back(StartOf(path));
        return Line(elements, model, vehicles);
    }

    // A vehicle of the line, so many metres along its first path.
    Entity Vehicle(Entity line, float distance, float now = 0) {
        // Puts the vehicle on the path of element 0 and sends it to element 1, so a line needs at
        // least two elements. If that next one is a lane change, the vehicle has to aim at the
        // point of the change instead of the end of its lane.
        const int path = Entities.Get<FixedRouteNodeElement>(line)[0].PathKey;
        const Entity vehicle = TrafficSpawnUtils::Spawn(
            Entities, Entities.Get<TrafficPublicRouteSettings>(line).VehicleModel,
            TrafficSpawnUtils::OnPath(Entities.Single<PathGraph>(), Entities.Single<RuntimePathDataRef>(), path, distance));
        JoinLine(Entities, vehicle, line, 1, now);
        const FixedRouteNodeElement& next = Entities.Get<FixedRouteNodeElement>(line)[1];
        if (next.IsChangeLaneNode) Entities.Edit<TrafficDestinationComponent>(vehicle).Destination = next.Position;
        return vehicle;
    }

    int CountOf(Entity line) const { return Entities.Get<TrafficPublicRouteCapacityComponent>(line).CurrentVehicleCount; }

    // Gives the seconds that it took, or the limit.
    float RunUntil(const std::function<bool()>& isThere, float limit = 120, float frame = 0.02f) {
        // The condition is asked before each frame, so one that already holds costs no time. Tests
        // also use it to watch every frame.
        float seconds = 0;
        for (; seconds < limit && !isThere(); seconds += frame) World.Frame(frame);
        return seconds;
    }

private:
    Entity MakeCar(TrafficGroupType group) {
        const Entity car = Entities.Create(TemplateTag(), LocalTransform(), LocalToWorld(), CarCapacityComponent{30, 30});
        // 2.5 m wide, 3 m high and 10 m long. The centre at 1.5 m puts the underside at height 0.
        CarComponents::Add(Entities, car, {.Bounds = {{2.5f, 3, 10}, {0, 1.5f, 0}}, .CarType = CarType::Traffic});
        TrafficEntityBakingUtils::AddTrafficComponents(Entities, car, group);
        TrafficPublicVehicleSettings().AddTo(Entities, car);
        return car;
    }

    // The first car stands for the whole model: it alone gets the number and the prefab entry, and
    // its group names every car, itself included.
    void AddModel(int model, const std::vector<Entity>& cars) {
        Entities.Set(cars[0], CarModelComponent{model});
        for (const Entity car : cars) {
            TrafficEntityBakingUtils::Bake(Entities, car);
            Entities.AddBuffer<LinkedEntityGroup>(cars[0]).Add({.Value = car});
        }
        Entities.Create(TrafficPrefabData{cars[0], EntityType::PureEntityNoPhysics, 0});
    }
};

}  // namespace city
