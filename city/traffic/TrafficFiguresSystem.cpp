#include "city/core/Components.h"
#include "city/core/CullPhysics.h"
#include "city/core/Groups.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/Components.h"
#include "city/traffic/TrafficFigures.h"
#include "city/traffic/obstacles/TrafficLights.h"
#include "city/vehicles/CarHashMap.h"
#include "city/vehicles/HullAdapters.h"
#include "city/vehicles/ObstacleLayout.h"
#include "engine/base/Log.h"
#include "engine/base/Workers.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

#include <optional>

namespace city {

namespace {

// What is remembered of each car, by the index of its entity.
template <typename T>
class PerCar {
public:
    T& Of(Entity car, const T& atFirst) {
        if (static_cast<size_t>(car.Index) >= cars_.size()) cars_.resize(car.Index + 1);
        auto& [owner, value] = cars_[car.Index];
        if (std::exchange(owner, car) != car) value = atFirst;
        return value;
    }

private:
    std::vector<std::pair<Entity, T>> cars_;
};

// Where a car last made progress.
struct Progress {
    Vec3 Place{0, 0, 0};
    double Time = 0;
    bool IsCounted = false;
    bool IsPutOff = false;
};

// True once for each time that the car does not get on. Whoever finds no gap parks again, but somebody has to get it out in the
// end.
bool GetsStuck(Progress& progress, const Vec3& position, bool isParked, bool isPutOff, double now) {
    constexpr float LeastWay = 5;
    const double longest = isPutOff ? 600 : 180;
    const bool isOut = std::exchange(progress.IsPutOff, isPutOff) && !isPutOff;
    if (isParked || isOut || DistanceSquared(position, progress.Place) >= LeastWay * LeastWay) progress = {position, now};
    return now - progress.Time > longest && !std::exchange(progress.IsCounted, true);
}

// It is parked, and should have got its driver by now.
bool Overstays(const EntityManager& entities, Entity car, double now) {
    const auto* rest = entities.TryGet<TrafficIdleParkingNodeProcessComponent>(car);
    return entities.Has<ParkingDriverRequestTag>(car) || (rest && rest->Activated && now > rest->DeactivateTimestamp);
}

// The line that a car comes to, and the lane that it wants behind it.
struct Line {
    Entity Lane, Next;
};

// From the car's centre, in the direction of the lane: whoever has passed its line may turn to any side. Negative once it has
// passed. None when the lane is not near.
std::optional<float> DistanceTo(const EntityManager& entities, Entity lane, const LocalTransform& car) {
    constexpr float Near = 12;
    const auto* place = entities.TryGet<const LocalToWorld>(lane);
    if (!place || DistanceSquared(place->Position, car.Position) > Near * Near) return std::nullopt;
    return Dot(place->Position - car.Position, place->Forward());
}

// Goes by places alone, not by what the car believes. A slow frame may carry it over the line before it takes the next path.
bool RunsRed(const EntityManager& entities, Line& line, const LocalTransform& at, const TrafficDestinationComponent& to) {
    const Line watched = line;
    const auto isBefore = [&](Entity lane) { return DistanceTo(entities, lane, at).value_or(0) > 0; };
    if (isBefore(to.PreviousNode)) line = {to.PreviousNode, to.DestinationNode};
    else if (isBefore(to.DestinationNode)) line = {to.DestinationNode, to.NextDestinationNode};
    else line = {};
    if (line.Lane == watched.Lane || DistanceTo(entities, watched.Lane, at).value_or(1) > 0) return false;
    const Entity light = TrafficLights::FindLight(entities, watched.Lane, watched.Next);
    const auto* handler = entities.TryGet<const LightHandlerComponent>(light);
    return handler && (handler->State == LightState::Red || handler->State == LightState::RedYellow);
}

// The way from the nearest point of a path to a place. The path's ends are drawn out, because a car takes its next path a
// little before that begins.
Vec3 OffsetFromPath(std::span<const RouteNodeData> nodes, const Vec3& place) {
    constexpr float DrawnOut = 8;
    Vec3 nearest(EndlessRoom);
    for (size_t i = 1; i < nodes.size(); ++i) {
        const Vec3 way = nodes[i].Position - nodes[i - 1].Position, along = NormalizedSafe(way),
                   from = place - nodes[i - 1].Position;
        const float first = i == 1 ? -DrawnOut : 0, last = Length(way) + (i + 1 == nodes.size() ? DrawnOut : 0);
        const Vec3 offset = from - along * std::clamp(Dot(from, along), first, last);
        if (LengthSquared(offset) < LengthSquared(nearest)) nearest = offset;
    }
    return nearest;
}

// Where a slope begins or ends, a vehicle touches the road with its ends or its middle, and the rest hangs above it. The wheels
// of a long one stand between the two, and lie on the road where its middle is below a crest that its ends overhang.
float HeightAbovePath(std::span<const RouteNodeData> nodes, const Vec3& middle, const Vec3& toNose) {
    const float inMiddle = OffsetFromPath(nodes, middle).y;
    float height = inMiddle;
    for (const Vec3& end : {middle - toNose, middle + toNose}) {
        const float atEnd = OffsetFromPath(nodes, end).y;
        if (atEnd * inMiddle < 0) return 0;
        if (std::abs(atEnd) < std::abs(height)) height = atEnd;
    }
    return height;
}

// Where the arms of a crossing lie at different heights, the ground runs between the paths. Gives how far these are apart.
float HeightBetweenPaths(const PathGraph& graph, int path) {
    float most = 0;
    for (const IntersectPathInfo& crossing : graph.GetIntersectedPaths(path)) {
        const Vec3 other = graph.GetClosestPoint(crossing.IntersectedPathIndex, crossing.IntersectPosition);
        const Vec3 own = graph.GetClosestPoint(path, crossing.IntersectPosition);
        most = std::max(most, std::abs(other.y - own.y));
    }
    return most;
}

// `strays`: it has a reason to be beside its path.
bool IsOffRoad(const PathGraph& graph, int path, const Vec3& offset, const Quat& rotation, bool strays) {
    constexpr float Aside = 3, Height = 0.35f, LeastUpright = 0.9f;
    const float tooHigh = std::abs(offset.y) - Height;
    return (rotation * Up).y < LeastUpright || (tooHigh > 0 && tooHigh > HeightBetweenPaths(graph, path)) ||
           (!strays && Length(Flat(offset)) > Aside);
}

}  // namespace

// Measures braking step by step: the mean of a frame would hide a jolt. A car that has crept up to its place is eased into it
// without its brakes; one that arrives faster is stopped dead, and that counts. A wagon that takes up its gap does not, nor
// does a car that gets its body back: in a bend it is slower along its nose than along its way.
struct TrafficBrakingFiguresSystem : System {
    Query<const SpeedComponent, Maybe<const TrafficAccurateAligmentCustomMovementTag>, Maybe<const PhysicsWorldIndex>,
          On<TrafficTag, HasDriverTag, AliveTag>, Absent<TrafficWagonComponent>>
        cars_;
    struct Measured {
        float Speed;
        int64_t Step;
        bool HasBody;
    };
    PerCar<Measured> before_;
    int64_t step_ = 0;

    void OnUpdate() override {
        constexpr float Creeping = 2;  // m/s
        float& hardest = Entities().EditSingle<TrafficFigures>().HardestBraking;
        ++step_;
        cars_.Each([&](Entity car, const SpeedComponent& speed, const TrafficAccurateAligmentCustomMovementTag* aligns,
                       const PhysicsWorldIndex* body) {
            const Measured now{std::abs(speed.Value), step_, IsLiveBody(body)};
            const Measured before = std::exchange(before_.Of(car, now), now);
            if (before.Step + 1 == step_ && before.HasBody == now.HasBody && !(aligns && before.Speed <= Creeping))
                hardest = std::max(hardest, (before.Speed - now.Speed) / Time().Delta);
        });
    }
};
SYSTEM(TrafficBrakingFiguresSystem).In<FixedStepPhase>().Last();

// Carries the figures, counted or not: an entity that came with the counting would change the indexes of all later ones, and
// with them the run.
struct TrafficFiguresHolder : System {
    void OnCreate() override {
        Entities().Add(Self(), TrafficFigures());
        Enabled = false;
    }
    void OnUpdate() override {}
};
SYSTEM(TrafficFiguresHolder).In<PresentationPhase>().WithWorld();

// Counts what must not happen. It costs time, so only the runs that want the figures create it.
struct TrafficFiguresSystem : System {
    Query<const LocalTransform, const BoundsComponent, const SpeedComponent, const TrafficDestinationComponent,
          Maybe<const TrafficStuckInfoComponent>, On<TrafficTag>>
        cars_;
    LiveBodies<const LocalTransform, const BoundsComponent, const TrafficPathComponent, const TrafficSettingsComponent,
               On<HasDriverTag, AliveTag>>
        bodies_;
    Query<const LocalTransform, const BoundsComponent, const TrafficPathComponent, const TrafficSettingsComponent,
          On<HasDriverTag, AliveTag>, Off<TrafficSceneMovementDisabled>>
        hulls_;
    MaybeSingleton<PathGraph> graph_;
    PerCar<bool> wasOffRoad_;

    struct Watched {
        city::Progress Progress;
        city::Line Line;
    };
    PerCar<Watched> watched_;

    std::vector<CarHashEntityComponent> all_;
    CarGrid grid_;
    using Pair = std::pair<Entity, Entity>;
    std::vector<Pair> overlaps_;  // in order

    void OnCreate() override {
        Entities().EditSingle<TrafficFigures>().IsCounted = true;
        GetWorld().CreateSystem<TrafficBrakingFiguresSystem>();
    }

    void OnUpdate() override {
        TrafficFigures& figures = Entities().EditSingle<TrafficFigures>();
        all_.clear();
        cars_.Each([&](Entity car, const LocalTransform& at, const BoundsComponent& bounds, const SpeedComponent& speed,
                       const TrafficDestinationComponent& to, const TrafficStuckInfoComponent* stuck) {
            all_.push_back({.Entity = car, .Position = at.Position, .Rotation = at.Rotation, .BoundsSize = bounds.Size});
            const auto count = [&](int& figure, std::string_view what) { Count(figure, what, car, {}); };
            if (!std::isfinite(speed.Value + at.Position.x + at.Position.z + at.Rotation.w))
                count(figures.NotANumber, "a car's place is not a number");
            else figures.DistanceKm += std::abs(speed.Value) * Time().Delta / 1000;

            Watched& watched = watched_.Of(car, {.Progress = {at.Position, Time().Elapsed}});
            const bool isWagon = Entities().Has<TrafficWagonComponent>(car);  // behind a head that had green
            if (RunsRed(Entities(), watched.Line, at, to) && !isWagon && Entities().IsOn<AliveTag>(car))
                count(figures.RedLightRuns, "a car runs a red light");
            const auto* parked = Entities().TryGet<TrafficParkedComponent>(car);
            // In a car park, cars leave one by one, and the first may find no gap.
            const bool waitsForTurn =
                HasAny(Entities().Get<const TrafficStateComponent>(car).TrafficIdleState, TrafficIdleState::WaitForExitArea);
            const bool isPutOff = waitsForTurn || (parked && parked->IsPutOff);
            const bool isParked =
                !isPutOff && !Entities().Has<HasDriverTag>(car) && !Overstays(Entities(), car, Time().Elapsed);
            if (GetsStuck(watched.Progress, at.Position, isParked, isPutOff, Time().Elapsed))
                count(figures.Stuck, "a car is stuck");
            if (stuck && stuck->IsRemoved) count(figures.RemovedStuck, "a stuck car is taken away");
        });
        CountNewOverlaps(figures);
        if (graph_) CountOffRoad(figures);
    }

    void Count(int& figure, std::string_view what, Entity car, Entity other) {
        ++figure;
        TrafficFigures& figures = Entities().EditSingle<TrafficFigures>();
        std::tie(figures.LastCar, figures.LastOther) = Pair(car, other);
        const Vec3& place = Entities().Get<LocalTransform>(car).Position;
        Log::Information("After {:.0f} s {} at {:.1f}, {:.1f}", Time().Elapsed, what, place.x, place.z);
    }

    void CountOffRoad(TrafficFigures& figures) {
        const auto look = [&](Entity car, const LocalTransform& at, const BoundsComponent& bounds,
                              const TrafficPathComponent& path, const TrafficSettingsComponent& settings) {
            if (!graph_->Exist(path.CurrentGlobalPathIndex)) return;
            const auto nodes = graph_->GetRouteNodes(path.CurrentGlobalPathIndex);
            const Vec3 place = at.Position - Up * settings.OffsetY;
            Vec3 offset = OffsetFromPath(nodes, place);
            // Its middle may still be in the bend before that, and whoever makes room for others backs up there.
            if (const std::optional<int> before = graph_->FindPieceBefore(path.CurrentGlobalPathIndex)) {
                const Vec3 there = OffsetFromPath(graph_->GetRouteNodes(*before), place);
                if (LengthSquared(Flat(there)) < LengthSquared(Flat(offset))) offset = there;
            }
            const Vec3 toNose = at.Forward() * (bounds.Size.z / 2);
            offset.y = HeightAbovePath(nodes, place, toNose);
            // Its nose may already touch the next path, at the foot of a slope.
            for (const int next : graph_->GetConnectedPaths(path.CurrentGlobalPathIndex)) {
                const float height = HeightAbovePath(graph_->GetRouteNodes(next), place, toNose);
                if (std::abs(height) < std::abs(offset.y)) offset.y = height;
            }
            const bool strays =
                Entities().IsOn<TrafficChangingLaneEventTag>(car) || Entities().Has<TrafficCustomDestinationComponent>(car);
            const bool isOff = IsOffRoad(*graph_, path.CurrentGlobalPathIndex, offset, at.Rotation, strays);
            if (std::exchange(wasOffRoad_.Of(car, false), isOff) || !isOff) return;
            Count(figures.OffRoad, "a car is off the road", car, {});
        };
        bodies_.Each(look);
        hulls_.Each(look);
    }

    // The cars of one train touch in a bend.
    Entity HeadOf(Entity car) const {
        const auto* wagon = Entities().TryGet<TrafficWagonComponent>(car);
        return wagon ? wagon->OwnerEntity : car;
    }

    // Of pairs that did not overlap in the frame before.
    void CountNewOverlaps(TrafficFigures& figures) {
        grid_.File(all_);
        constexpr size_t partSize = 512;
        std::vector<std::vector<Pair>> found((all_.size() + partSize - 1) / partSize);
        Workers::Shared().Run(static_cast<int>(found.size()), [&](int part) {
            for (size_t i = part * partSize; i < std::min((part + 1) * partSize, all_.size()); ++i) {
                const CarHashEntityComponent& car = all_[i];
                const ObstacleLayout layout(car.Position, car.Rotation, car.BoundsSize * 0.5f);
                const float reach = (car.BoundsSize.x + car.BoundsSize.z) * 0.5f + LongestCar * 0.5f;
                grid_.Near(car.Position, reach, [&](const CarHashEntityComponent& other) {
                    if (car.Entity < other.Entity && std::abs(car.Position.y - other.Position.y) < 2 &&
                        layout.Intersects({other.Position, other.Rotation, other.BoundsSize * 0.5f}))
                        found[part].emplace_back(car.Entity, other.Entity);
                    return false;
                });
            }
        });
        std::vector<Pair> now;
        for (const auto& pairs : found) now.insert(now.end(), pairs.begin(), pairs.end());
        std::erase_if(now, [&](const Pair& pair) { return HeadOf(pair.first) == HeadOf(pair.second); });
        std::ranges::sort(now);
        for (const Pair& pair : now) {
            if (std::ranges::binary_search(overlaps_, pair)) continue;
            Count(figures.Overlaps, "two cars touch", pair.first, pair.second);
        }
        overlaps_ = std::move(now);
    }
};
SYSTEM(TrafficFiguresSystem).In<PresentationPhase>();

}  // namespace city
