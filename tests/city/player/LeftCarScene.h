#pragma once

#include "city/graph/PathGraph.h"
#include "city/traffic/TrafficFigures.h"
#include "engine/entities/World.h"
#include "tests/city/player/Thief.h"

#include <stdexcept>

namespace city {

struct TrafficFiguresSystem;

struct HowLeft {
    float Aside = 0;    // metres to the right
    float Degrees = 0;  // from the street's direction to the right
    int Model = 0;
};

// Streets in which somebody leaves cars, and drivers whom a test sends there.
class LeftCarScene : public Thief {
public:
    LeftCarScene(WorldSimulationType world, const std::function<void(CityPlan&)>& edit, const auto&... start)
        : Thief(world, edit, start...) {
        World::Default().CreateSystem<TrafficFiguresSystem>();
    }
    LeftCarScene(WorldSimulationType world, int cars, int lanes = 1)
        : LeftCarScene(world, [=](CityPlan& plan) {
              plan.Cars = cars;
              plan.Roads.Lanes = lanes;
          }) {}

    // The first path that fits.
    int FindPath(const auto& fits) const {
        for (int path = 0; path < Graph.Count(); ++path)
            if (fits(path)) return path;
        throw std::runtime_error("The city has no such path");
    }
    // With one lane each way.
    int FindStreet(float longerThan = 80) const {
        return FindPath([&](int path) {
            return Graph.GetPathData(path).HasOncomingLane() && Graph.GetPathData(path).PathLength > longerThan;
        });
    }
    bool IsInCrossing(int path) const { return Graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad); }

    int Model(const std::string& id) {
        return City.Stage().FindFirst<PlayerCarPool>()->vehicleDataCollection->GetCarModelIndexByID(id);
    }
    int Lorry() { return Model("Lorry"); }
    // Nobody sits in it.
    Entity LeaveCar(const PositionOnRoad& at, const HowLeft& left = {}) {
        const Vec3 forward = AngleAxis(left.Degrees, Up) * at.Direction;
        SceneObject* hull = City.Stage().FindFirst<PlayerCarSpawner>()->Spawn(
            left.Model, {.At = RigidTransform{Beside(at, left.Aside), LookRotation(forward)}});
        const Entity car = hull->Get<IHybridEntityRef>()->RelatedEntity();
        Entities().Remove<PlayerTag>(car);
        return car;
    }
    static Vec3 Beside(const PositionOnRoad& at, float right) { return at.Position + Cross(Up, at.Direction) * right; }

    // A driver, so far along the path.
    Entity SendCar(int path, float along, int model = 0, float speed = 0) {
        auto place = TrafficSpawnUtils::OnPath(Graph, Entities().Single<RuntimePathDataRef>(), path, along);
        place.Speed = speed;
        return TrafficSpawnUtils::Spawn(Entities(), model, place);
    }
    // As a bus, unless said.
    void MakeLong(Entity car, float length = 11.5f) { Entities().Edit<BoundsComponent>(car).Size = {2.5f, 3, length}; }
    // Gives the one that it had.
    float SetTopSpeed(Entity car, float speed) {
        return std::exchange(Entities().Edit<TrafficSettingsComponent>(car).MaxSpeed, speed);
    }
    const TrafficFigures& Figures() { return Entities().Single<TrafficFigures>(); }
    int PathOf(Entity car) { return Entities().Get<TrafficPathComponent>(car).CurrentGlobalPathIndex; }
    float MetresPast(const PositionOnRoad& at, Entity car) {
        return Dot(Entities().Get<LocalTransform>(car).Position - at.Position, at.Direction);
    }

    // Gives whether it is done by then.
    bool RunUntil(int seconds, const auto& isDone) {
        for (int second = 0; second < seconds && !isDone(); ++second) City.Run(1);
        return isDone();
    }

    const PathGraph& Graph = Entities().Single<PathGraph>();
};

}  // namespace city
