#include "city/core/Groups.h"
#include "city/traffic/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {
namespace {

constexpr float SidePointDotValue = 0.4f;

struct Detour {
    TrafficCustomDestinationComponent& Custom;
    TrafficPathComponent& Path;
    SpeedComponent& Speed;

    void Begin(const TrafficCustomDestinationConfig& config, float now) {
        Custom.Init = true;
        Custom.PreviousDestination = Path.DestinationWayPoint;
        Custom.PreviousSpeedLimit = Speed.LaneLimit;
        Path.DestinationWayPoint = Custom.Destination;
        Path.PathDirection = Custom.BackwardDirection ? PathForwardType::Forward : PathForwardType::Backward;
        Speed.LaneLimit = config.DefaultSpeedLimit;
        if (Custom.AchieveDistance == 0) Custom.AchieveDistance = config.DefaultAchieveDistance;
        const float duration = Custom.CustomDuration != 0 ? Custom.CustomDuration : config.DefaultDuration;
        if (duration != 0 && Custom.DisableTimestamp == 0) Custom.DisableTimestamp = now + duration;
    }

    void End() {
        Custom.Passed = true;
        Path.DestinationWayPoint = Custom.PreviousDestination;
        Path.PathDirection = Custom.BackwardDirection ? PathForwardType::Backward : PathForwardType::Forward;
        Speed.LaneLimit = Custom.PreviousSpeedLimit;
    }
};

Vec3 PointOf(VehicleBoundsPoint point, const LocalTransform& at, float length) {
    switch (point) {
        case VehicleBoundsPoint::SourcePosition:
            break;
        case VehicleBoundsPoint::ForwardPoint:
            return at.Position + at.Forward() * (length / 2);
        case VehicleBoundsPoint::BackwardPoint:
            return at.Position - at.Forward() * (length / 2);
    }
    return at.Position;
}

}  // namespace

// Takes cars to a point beside their route and back. Whoever sends one adds TrafficCustomDestinationComponent; setting its
// DisableTimestamp to the present calls the car back early.
struct TrafficCustomDestinationSystem : System {
    Query<TrafficCustomDestinationComponent, TrafficPathComponent, SpeedComponent, const BoundsComponent, const LocalTransform,
          On<HasDriverTag>, NotOn<TrafficSwitchTargetNodeRequestTag>>
        cars_{Required};
    Setting<TrafficCustomDestinationConfigReference> config_;

    void OnUpdate() override {
        const float now = static_cast<float>(Time().Elapsed);
        ParallelCommands commands = Commands(CommandPoint::BeginSimulation).Parallel();
        cars_.Parallel([&](Step step, TrafficCustomDestinationComponent& custom, TrafficPathComponent& path,
                           SpeedComponent& speed, const BoundsComponent& bounds, const LocalTransform& at) {
            if (custom.Passed) return;
            Detour detour{custom, path, speed};
            if (!custom.Init) detour.Begin(*config_, now);

            const Vec3 toPoint = custom.Destination - PointOf(custom.VehicleBoundsPoint, at, bounds.Size.z);
            const float left = Length(toPoint);
            const Vec3 direction = NormalizedSafe(custom.Destination - at.Position);
            if (config_->CheckSidePoint && left < config_->SidePointDistance &&
                std::abs(Dot(Flat(direction), at.Forward())) < SidePointDotValue)
                speed.LaneLimit = config_->SidePointSpeedLimit;

            const bool isOver = custom.DisableTimestamp > 0 && now >= custom.DisableTimestamp;
            // A car that backs up aslant may just miss the point, and would circle round it.
            constexpr float Missed = 1;  // metres
            const bool isPast = custom.VehicleBoundsPoint == VehicleBoundsPoint::BackwardPoint && left < Missed &&
                                Dot(toPoint, at.Forward()) > 0;
            if (left >= custom.AchieveDistance && !isPast && !isOver) return;
            detour.End();
            if (!custom.CustomProcess) commands.At(step.SortKey).Remove<TrafficCustomDestinationComponent>(step.Self);
        });
    }
};
// The driver has to know at once that he is to reverse. If he opened the throttle for a single step, the car would whirl round
// to the point behind it.
SYSTEM(TrafficCustomDestinationSystem).In<SimulationGroup>().Before<TrafficInputGroup>().WithWorld();

}  // namespace city
