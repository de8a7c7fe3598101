#pragma once

#include "city/traffic/Braking.h"
#include "city/traffic/Configs.h"
#include "city/traffic/obstacles/TrafficObstacles.h"
#include "city/traffic/wayround/WayRound.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"

// What there is to see round the cars that were left in the streets.
namespace city {

// A car that stands and keeps to no path.
struct LeftCar {
    Entity Self;
    Vec3 Position;
    Quat Rotation;
    Vec3 Size;
    bool HasQueue = false;         // somebody waits behind it
    Vec3 SizeOfFirst{2, 1.5f, 5};  // the longest one who does, or might
    // Where people stand at it. Then the box above is around all of them, and this one around the car.
    std::vector<Vec3> People{};
    Vec3 OwnPosition{}, OwnSize{};
};

// Somebody on foot may stand at it, such as at its door, so near that nobody fits between the two. Then they are passed as one.
bool StandsAt(const LeftCar& left, const Vec3& person);
void WidenFor(const Vec3& person, LeftCar& left);
constexpr Vec3 SizeOnFoot{0.8f, 1.8f, 0.8f};
// Beside a car that stands aslant, the corners of the box around it and its people would reach over free ground.
StretchTaken FindStretchOf(const StreetAhead& street, const LeftCar& left);

// As it is in one frame.
struct WayRoundRoad {
    EntityManager& Entities;
    const PathGraph& Graph;
    const RuntimePathDataRef& Lanes;
    const TrafficObstacles& Obstacles;
    const CarGrid& AllCars;
    const TrafficObstacleConfig& Config;
    double Elapsed;  // seconds
    float Frame;
    std::span<const LeftCar> Left;
    std::span<const Entity> OnWay;  // those who drive round one of them

    float Now() const { return static_cast<float>(Elapsed); }
    // Null: it is none of them.
    const LeftCar* FindLeft(Entity car) const;
    // With those that stand near it in the oncoming lane.
    StretchTaken StretchOf(const StreetAhead& street, const LeftCar& left) const;
    StretchTaken StretchOf(const StreetAhead& street, Entity left) const { return StretchOf(street, *FindLeft(left)); }
    // With the next ones in the same lane, as far as a car of this size has to pass them all in one go.
    StretchTaken StretchToPass(const StreetAhead& street, Entity left, const Vec3& size) const;
    bool IsOnWay(Entity car) const { return Entities.Has<TrafficWayRoundComponent>(car); }
    // Metres along the street. Whoever is on a lane beside it gets that much farther while he changes over.
    float PlaceOf(const StreetAhead& street, Entity car) const;
    int InnerLaneOf(Entity car) const;  // the one beside the oncoming lane, of several; else its own path
    bool IsOnLaneBeside(Entity car) const { return InnerLaneOf(car) != PathOf(car); }
    int StreetBehind(Entity car) const;  // see FindStreetBefore
    const LocalTransform& At(Entity car) const { return Entities.Get<const LocalTransform>(car); }
    int PathOf(Entity car) const { return Entities.Get<const TrafficPathComponent>(car).CurrentGlobalPathIndex; }
    bool IsInCrossing(int path) const { return Graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad); }
    bool StandsInCrossing(Entity car) const { return IsInCrossing(PathOf(car)); }
    bool IsBoundForBay(Entity car) const;  // a parking place or a stop, farther on in this street
    bool IsDriver(Entity car) const { return Entities.Has<TrafficTag>(car) && Entities.Has<HasDriverTag>(car); }
    bool ChoosesItsWay(Entity car) const { return Entities.Has<TrafficDefaultTag>(car); }  // others keep to a route
    TrafficGroupType GroupOf(Entity car) const { return Entities.Get<const TrafficTypeComponent>(car).TrafficGroup; }
    bool MayUse(int path, Entity car) const { return Graph.GetPathData(path).IsAvailable(GroupOf(car)); }
    bool HasStopped(Entity car) const { return city::HasStopped(Entities.Get<const SpeedComponent>(car).Value); }
    Vec3 SizeOf(Entity car) const { return Entities.Get<const BoundsComponent>(car).Size; }
};

// Whether a car stands behind another one that faces the same way, with no larger gap between the two.
bool IsRightBehind(const CarHashEntityComponent& car, const CarHashEntityComponent& other, float gap);

// Metres from a car that was left to the first one behind it, which may be a bus before a wide crossing.
constexpr float FarthestInQueue = 70;

constexpr float Creeping = 0.5f;       // m/s: in a crossing, whoever is no faster doesn't count as coming
constexpr float PaceBesideOthers = 3;  // m/s, on a way that leads close by somebody

// Whether it stands in the way of a car of this size that keeps to its lane.
bool IsInLane(const StretchTaken& taken, const Vec3& size);

// How far such a car has to keep aside in a lane to get past it, towards the far side. `onLane`: a point of that lane.
float FindMetresBeside(const LeftCar& left, const Vec3& size, const Vec3& onLane, const Vec3& side);
float FindMetresBeside(const PathGraph& graph, const LeftCar& left, const Vec3& size, int lane);

// Whether another one stands beside it on that lane, or so shortly behind it that the car does not fit in between.
bool IsLaneTaken(const WayRoundRoad& road, const LeftCar& left, int lane, Entity car);

// Whether it leaves one of several lanes free, other than the inner one if the car is on that. Then drivers change over to it.
bool LeavesOtherLaneFree(const WayRoundRoad& road, const LeftCar& left, int inner, Entity car);

// Somebody who wants to get by, and how.
struct Passer {
    Entity Car;
    std::span<const Vec3> Points;  // that it drives to
    Entity Left;                   // its way keeps clear of that one
    int Lane = -1;                 // those who get round the same car, in this lane, are left out; -1: they are not
};
struct InWay {
    Entity Car;        // null: nobody
    float Metres = 0;  // from the middle of the one that wants to get by
};
// The nearest car on that way, wherever it belongs.
InWay FindInWay(const WayRoundRoad& road, const Passer& passer);

}  // namespace city
