#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/npc/ChasingCar.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/traffic/TrafficPlaces.h"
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
// while, it stands parked in a bay or at the kerb, as if they had pushed it aside, and they get by.
struct LeftCarSystem : System {
    // Obstacles of a scene have no type.
    Query<const LocalToWorld, const BoundsComponent, On<CarTag, CarTypeComponent, TrafficCustomRaycastTargetTag>,
          Absent<TrafficTag>, Absent<HasDriverTag>, Absent<PlayerTag>>
        left_;
    Query<const TrafficNodeSettingsComponent, const TrafficNodeCapacityComponent, const LocalToWorld, Absent<TrafficAreaNode>>
        nodes_;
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
            Park(car);
        }
    }

    bool HoldsUpOthers(Entity left, const Vec3& place) const {
        constexpr float Near = 40, Patience = 30;  // metres; seconds, red lights not counted
        return cars_->Cars->Near(place, Near, [&](const CarHashEntityComponent& car) {
            const auto* held = Entities().TryGet<const TrafficStuckInfoComponent>(car.Entity);
            if (!held || held->HeldSeconds < Patience) return false;
            return WaitsFor(left, Entities().Get<const TrafficObstacleComponent>(car.Entity),
                            Entities().TryGet<const TrafficRaycastObstacleComponent>(car.Entity));
        });
    }

    struct Place {
        RigidTransform At;
        Entity Bay;
        float Cost = INFINITY;  // metres to it, and how many more a better one may lie off
    };
    static constexpr float Farthest = 120, Detour = 60;  // metres

    void Park(Entity car) {
        Place best;
        FindBay(car, best);
        FindPlaceAtKerb(car, best);
        if (best.Cost == INFINITY) return;
        PutCar(Entities(), car, best.At);
        if (!best.Bay) return;
        CommandBuffer commands(Entities());
        TrafficPlaces::Take(Entities(), commands, car, best.Bay);
        commands.Play();
    }

    void FindBay(Entity car, Place& best) {
        constexpr float Longest = 6;  // metres: a van
        const Vec3 from = Entities().Get<LocalToWorld>(car).Position, size = Entities().Get<BoundsComponent>(car).Size;
        if (size.z > Longest) return;
        nodes_.Each([&](Entity node, const TrafficNodeSettingsComponent& settings, const TrafficNodeCapacityComponent& places,
                        const LocalToWorld& at) {
            const RigidTransform bay{at.Position, at.Rotation};
            const float distance = Distance(bay.Position, from);
            if (settings.TrafficNodeType == TrafficNodeType::Parking && places.Capacity > 0 && distance < Farthest &&
                distance < best.Cost && IsFree(car, bay, size))
                best = {bay, node, distance};
        });
    }

    // Beside rails it stops trams, beside the only lane lorries and buses, and near a crossing the queue before that. Such
    // places count as farther off.
    void FindPlaceAtKerb(Entity car, Place& best) const {
        constexpr float Step = 1, FromLane = 1.2f, FromCrossing = 20;  // metres
        const Vec3 from = Entities().Get<LocalToWorld>(car).Position, size = Entities().Get<BoundsComponent>(car).Size;
        for (int path = 0; path < graph_->Count(); ++path) {
            const PathData& street = graph_->GetPathData(path);
            // Bays lie between the lane and the kerb.
            if (!street.HoldsQueue() || street.HasOption(PathOptions::HasBays) ||
                !street.IsAvailable(TrafficGroupType::Default) || !IsAtKerb(*graph_, path))
                continue;
            const bool isOnlyLane = graph_->GetParallelPaths(path).empty();
            const float detour = (street.HasOption(PathOptions::Rail) ? Detour : 0) + (isOnlyLane ? Detour : 0);
            const float nearest = Distance(graph_->GetClosestPoint(path, from), from);
            if (nearest > Farthest || nearest + detour > best.Cost) continue;
            for (float along = size.z / 2; along < street.PathLength - size.z / 2; along += Step) {
                const PositionOnRoad lane = graph_->GetPositionOnRoad(path, along);
                const RigidTransform kerb{lane.Position + Cross(Up, lane.Direction) * FromLane, LookRotation(lane.Direction)};
                const float tooNearEnd = std::max(1 - std::min(along, street.PathLength - along) / FromCrossing, 0.0f);
                const float cost = Distance(kerb.Position, from) + detour + tooNearEnd * Detour;
                if (cost < best.Cost && !IsNearOther(car, kerb.Position) && IsFree(car, kerb, size)) best = {kerb, {}, cost};
            }
        }
    }

    // The two might close the street again.
    bool IsNearOther(Entity car, const Vec3& place) const {
        constexpr float Apart = 15;  // metres
        return std::ranges::any_of(left_.Snapshot(), [&](Entity other) {
            return other != car && Distance(Entities().Get<LocalToWorld>(other).Position, place) < Apart;
        });
    }

    bool IsFree(Entity car, const RigidTransform& place, const Vec3& size) const {
        constexpr float Gap = 1;  // metres
        return !IsCarSeen(place.Position) && !TrafficSpawnUtils::IsCovered(Entities(), place, size + 2 * Gap * Forward, car);
    }
};
SYSTEM(LeftCarSystem).In<StructuralSystemGroup>();

}  // namespace city
