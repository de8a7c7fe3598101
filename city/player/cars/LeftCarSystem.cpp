#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/npc/ChasingCar.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

// Right of others, in the same direction.
bool IsAtKerb(const PathGraph& graph, int path) {
    const PositionOnRoad at = graph.GetPositionOnRoad(path, 0);
    return std::ranges::none_of(graph.GetParallelPaths(path), [&](int beside) {
        return Dot(graph.GetStartPosition(beside) - at.Position, Cross(Up, at.Direction)) > 0;
    });
}

}  // namespace

// A car that the player has left across a street closes it. Once others have waited there for long, and nobody has looked for a
// while, it stands parked at the kerb, as if they had pushed it aside, and they get round it.
struct LeftCarSystem : System {
    // Obstacles of a scene have no type.
    Query<const LocalToWorld, const BoundsComponent, On<CarTag, CarTypeComponent, TrafficCustomRaycastTargetTag>,
          Absent<TrafficTag>, Absent<HasDriverTag>, Absent<PlayerTag>>
        left_;
    Singleton<CarHashMap> cars_;
    Singleton<PathGraph> graph_;
    std::map<Entity, double> unseenSince_;

    void OnUpdate() override {
        constexpr double LookedAway = 20;  // seconds
        const double now = Time().Elapsed;
        const std::map<Entity, double> before = std::exchange(unseenSince_, {});
        for (const Entity car : left_.Snapshot()) {
            const Vec3 place = Entities().Get<LocalToWorld>(car).Position;
            if (IsCarSeen(place)) continue;
            const auto known = before.find(car);
            double& since = unseenSince_[car] = known == before.end() ? now : known->second;
            if (now - since < LookedAway || !HoldsUpOthers(car, place)) continue;
            since = now;
            if (const std::optional<RigidTransform> kerb = FindPlaceAtKerb(car)) PutCar(Entities(), car, *kerb);
        }
    }

    bool HoldsUpOthers(Entity left, const Vec3& place) const {
        constexpr float Near = 40, Patience = 30;  // metres; seconds, red lights not counted
        return cars_->Cars->Near(place, Near, [&](const CarHashEntityComponent& car) {
            const auto* held = Entities().TryGet<const TrafficStuckInfoComponent>(car.Entity);
            if (!held || held->HeldSeconds < Patience) return false;
            const auto* cast = Entities().TryGet<const TrafficRaycastObstacleComponent>(car.Entity);
            return Entities().Get<const TrafficObstacleComponent>(car.Entity).ObstacleEntity == left ||
                   (cast && cast->HasObstacle && cast->ObstacleEntity == left);
        });
    }

    // The nearest one where drivers can get round it. Trams can't, so one beside rails is the second choice.
    std::optional<RigidTransform> FindPlaceAtKerb(Entity car) const {
        constexpr float Farthest = 120, BesideRails = 60, Step = 1, FromLane = 1.2f, FromCrossing = 20;  // metres
        const Vec3 from = Entities().Get<LocalToWorld>(car).Position, size = Entities().Get<BoundsComponent>(car).Size;
        std::optional<RigidTransform> best;
        float least = Farthest;
        for (int path = 0; path < graph_->Count(); ++path) {
            const PathData& street = graph_->GetPathData(path);
            const float detour = street.HasOption(PathOptions::Rail) ? BesideRails : 0;
            if (!street.HoldsQueue() || !street.IsAvailable(TrafficGroupType::Default) || !IsAtKerb(*graph_, path) ||
                Distance(graph_->GetClosestPoint(path, from), from) + detour > least)
                continue;
            const float fromEnds = std::max(size.z / 2, std::min(FromCrossing, street.PathLength / 3));
            for (float along = fromEnds; along < street.PathLength - fromEnds; along += Step) {
                const PositionOnRoad lane = graph_->GetPositionOnRoad(path, along);
                const RigidTransform kerb{lane.Position + Cross(Up, lane.Direction) * FromLane, LookRotation(lane.Direction)};
                const float distance = Distance(kerb.Position, from) + detour;
                if (distance >= least || !IsFree(car, kerb, size)) continue;
                least = distance;
                best = kerb;
            }
        }
        return best;
    }

    // Two that stand near each other might close the street again.
    bool IsFree(Entity car, const RigidTransform& place, const Vec3& size) const {
        constexpr float Apart = 15, Gap = 1;  // metres
        const bool isNearOther = std::ranges::any_of(left_.Snapshot(), [&](Entity other) {
            return other != car && Distance(Entities().Get<LocalToWorld>(other).Position, place.Position) < Apart;
        });
        return !isNearOther && !IsCarSeen(place.Position) &&
               !TrafficSpawnUtils::IsCovered(Entities(), place, size + 2 * Gap * Forward, car);
    }
};
SYSTEM(LeftCarSystem).In<StructuralSystemGroup>();

}  // namespace city
