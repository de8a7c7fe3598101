#include "city/core/Components.h"
#include "city/core/EntityPools.h"
#include "city/traffic/Components.h"
#include "city/traffic/TrafficFigures.h"
#include "city/vehicles/CarHashMap.h"
#include "city/vehicles/ObstacleLayout.h"
#include "engine/base/Workers.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

#include <iterator>

namespace city {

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
    Query<const LocalTransform, const BoundsComponent, const SpeedComponent, const TrafficStateComponent,
          const TrafficDestinationComponent, Touch<PooledEventTag>, On<TrafficTag>>
        cars_;

    // What is remembered of a car.
    struct Watched {
        Entity Car;
        double StandsSince = 0;
        bool HasStoodLong = false;
        Entity Line;  // of the light that it passes
        bool IsBeforeLine = false;
    };
    std::vector<Watched> watched_;  // by the entity's index

    static constexpr float LongestCar = 20;
    std::vector<CarHashEntityComponent> all_;
    CarGrid grid_;
    using Pair = std::pair<Entity, Entity>;
    std::vector<Pair> overlaps_;  // in order

    void OnCreate() override { Entities().EditSingle<TrafficFigures>().IsCounted = true; }

    void OnUpdate() override {
        TrafficFigures& figures = Entities().EditSingle<TrafficFigures>();
        all_.clear();
        cars_.Each([&](Entity car, const LocalTransform& at, const BoundsComponent& bounds, const SpeedComponent& speed,
                       const TrafficStateComponent& state, const TrafficDestinationComponent& to,
                       Touch<PooledEventTag> pooled) {
            all_.push_back({.Entity = car, .Position = at.Position, .Rotation = at.Rotation, .BoundsSize = bounds.Size});
            const auto count = [&](int& figure) { ++figure, figures.LastCar = car, figures.LastOther = {}; };
            if (!std::isfinite(speed.Value + at.Position.x + at.Position.z + at.Rotation.w)) count(figures.NotANumber);
            else figures.DistanceKm += std::abs(speed.Value) * Time().Delta / 1000;

            if (static_cast<size_t>(car.Index) >= watched_.size()) watched_.resize(car.Index + 1);
            Watched& watched = watched_[car.Index];
            if (watched.Car != car) watched = {.Car = car, .StandsSince = Time().Elapsed};
            if (HasPassedRed(watched, at, to)) count(figures.RedLightRuns);

            const bool isParked = HasAny(state.TrafficIdleState, TrafficIdleState::Parking);
            if (std::abs(speed.Value) > 0.1f || isParked) {
                watched.StandsSince = Time().Elapsed;
                watched.HasStoodLong = false;
            }
            const double stood = Time().Elapsed - watched.StandsSince;
            if (stood > 180 && !std::exchange(watched.HasStoodLong, stood > 180)) count(figures.Stuck);
            if (pooled.IsOn() && stood > 10) count(figures.RemovedStuck);
        });
        CountNewOverlaps(figures);
    }

    bool HasPassedRed(Watched& watched, const LocalTransform& at, const TrafficDestinationComponent& to) const {
        const auto* line = std::as_const(Entities()).TryGet<const LocalToWorld>(to.PreviousNode);
        const bool isBefore = line && Dot(line->Position - at.Position, at.Forward()) > 0;
        const bool hasPassed = watched.Line == to.PreviousNode && watched.IsBeforeLine && !isBefore;
        watched.Line = to.PreviousNode;
        watched.IsBeforeLine = isBefore;
        if (!hasPassed) return false;
        const auto* node = std::as_const(Entities()).TryGet<const TrafficNodeComponent>(to.PreviousNode);
        const auto* light = node ? std::as_const(Entities()).TryGet<const LightHandlerComponent>(node->LightEntity) : nullptr;
        return light && light->State == LightState::Red;
    }

    // Of pairs that did not overlap in the frame before.
    void CountNewOverlaps(TrafficFigures& figures) {
        grid_.Fill(all_);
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
        std::ranges::sort(now);
        for (const Pair& pair : now) {
            if (std::ranges::binary_search(overlaps_, pair)) continue;
            ++figures.Overlaps;
            std::tie(figures.LastCar, figures.LastOther) = pair;
        }
        overlaps_ = std::move(now);
    }
};
SYSTEM(TrafficFiguresSystem).In<PresentationPhase>();

}  // namespace city
