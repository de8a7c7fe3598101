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

// Finds the places on which a car stands. Those that are culled keep what was found last.
struct TrafficNodeCalculateOverlapSystem : System {
    Query<const LocalToWorld, Touch<TrafficNodeAvailableComponent>, NotOn<CulledEventTag>> lanes_;
    Singleton<CarHashMap> carHashMap_;
    Setting<TrafficRoadOverlapConfigReference> config_;

    void OnUpdate() override {
        const CarGrid& cars = *carHashMap_->Cars;
        const TrafficRoadOverlapConfig config = *config_;
        lanes_.Parallel([&](const LocalToWorld& place, Touch<TrafficNodeAvailableComponent> available) {
            const bool isFree =
                !cars.Near(place.Position, 10, [&](const CarHashEntityComponent& car) { return Covers(car, place, config); });
            if (available->IsAvailable != isFree) available.Edit().IsAvailable = isFree;
        });
    }
};
SYSTEM(TrafficNodeCalculateOverlapSystem).In<HashMapGroup>().After<CarHashMapSystem>().WithWorld();

}  // namespace city
