#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/traffic/Configs.h"
#include "engine/entities/System.h"

namespace city {

namespace {

// Whether the car has been kept from getting on for too long. While it is not, its progress is noted.
bool IsStuck(TrafficStuckInfoComponent& info, bool isHeldUp, float remaining, float now, const TrafficAntistuckConfig& config) {
    const bool isWatched = info.SavedTimestamp != 0;
    if (isHeldUp && isWatched && info.SavedRemainDistance - remaining <= config.StuckDistanceDiff)
        return now - info.SavedTimestamp > config.ObstacleStuckTime;
    if (remaining == 0) return false;

    // With a long way to go it gets some patience more.
    constexpr float Pace = 5;
    info.SavedRemainDistance = remaining;
    info.SavedTimestamp = now + std::clamp(remaining / Pace, 0.0f, config.ObstacleStuckTime);
    return false;
}

}  // namespace

// Takes cars away that do not get on any more, where nobody sees it.
struct TrafficCullStuckedSystem : System {
    Query<TrafficStuckInfoComponent, const TrafficObstacleComponent, const TrafficDestinationComponent,
          const TrafficLightDataComponent, Touch<PooledEventTag>, Maybe<const TrafficNoTargetTag>,
          Maybe<const InViewOfCameraTag>, On<TrafficTag, HasDriverTag>, Off<PooledEventTag>, NotOn<CulledEventTag>,
          Absent<TrafficPlayerControlTag>>
        cars_{Required};
    Setting<TrafficAntistuckConfigReference> config_;

    void OnUpdate() override {
        const float now = static_cast<float>(Time().Elapsed);
        cars_.Parallel([&](TrafficStuckInfoComponent& info, const TrafficObstacleComponent& obstacle,
                           const TrafficDestinationComponent& destination, const TrafficLightDataComponent& light,
                           Touch<PooledEventTag> pooled, const TrafficNoTargetTag* noTarget, const InViewOfCameraTag* inView) {
            const bool mayDrive =
                light.LightStateOfTargetNode == LightState::Green || light.LightStateOfTargetNode == LightState::Uninitialized;
            const bool isHeldUp = (obstacle.HasObstacle() || noTarget) && mayDrive;
            if (IsStuck(info, isHeldUp, destination.DistanceToEndOfPath, now, *config_) &&
                !(config_->CullOutOfTheCameraOnly && inView))
                pooled.Switch(true);
        });
    }
};
SYSTEM(TrafficCullStuckedSystem).In<LateEventGroup>();

}  // namespace city
