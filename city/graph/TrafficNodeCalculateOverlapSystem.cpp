#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/graph/Components.h"
#include "city/graph/Configs.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct CarHashMapSystem;

namespace {

bool Covers(const CarHashEntityComponent& car, const LocalToWorld& lane, const TrafficRoadOverlapConfig& config) {
    const Vec3 way = car.Position - lane.Position;
    const float length = car.BoundsSize.z * config.SizeMultiplier, width = car.BoundsSize.x * config.SizeMultiplier;
    const float distance = Length(way);
    if (!(distance < std::max(length, width))) return false;
    if (config.CalculateMethod == CalculateMethod::LowAccuracy) return distance < length;
    // 1: the car is on the lane's line, 0: beside it
    const float ahead = distance > 0 ? std::abs(Dot(Flat(way), lane.Forward())) / distance : 1;
    return distance < Lerp(width, length, ahead);
}

}  // namespace

// Finds the lanes on which a car stands. Those that are culled keep what was found last. Lanes with places to stand are asked
// about all the time; the others, nearly all of them, take turns.
struct TrafficNodeCalculateOverlapSystem : System {
    Query<const LocalToWorld, const TrafficNodeCapacityComponent, Touch<TrafficNodeAvailableComponent>, NotOn<CulledEventTag>>
        lanes_;
    int turn_ = 0;

    void OnCreate() override {
        RequireSingleton<CarHashMap>();
        RequireSingleton<TrafficRoadOverlapConfigReference>();
    }

    void OnUpdate() override {
        const CarGrid& cars = *Entities().Single<CarHashMap>().Cars;
        const TrafficRoadOverlapConfig config = *Entities().Single<TrafficRoadOverlapConfigReference>().Config;
        constexpr int Turns = 16;  // frames
        turn_ = (turn_ + 1) % Turns;
        lanes_.Parallel([&](Entity lane, const LocalToWorld& place, const TrafficNodeCapacityComponent& places,
                            Touch<TrafficNodeAvailableComponent> available) {
            if (lane.Index % Turns != turn_ && places.Capacity == -1) return;
            const bool isFree =
                !cars.Near(place.Position, 10, [&](const CarHashEntityComponent& car) { return Covers(car, place, config); });
            if (available->IsAvailable != isFree) available.Edit().IsAvailable = isFree;
        });
    }
};
SYSTEM(TrafficNodeCalculateOverlapSystem).In<HashMapGroup>().After<CarHashMapSystem>().WithWorld();

}  // namespace city
