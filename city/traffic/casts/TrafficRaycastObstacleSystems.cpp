#include "city/core/Groups.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/casts/TrafficCasts.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "engine/entities/System.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/physics/Queries.h"

namespace city {

struct TrafficLightRequestSystem;

using namespace TrafficCasts;

// Casts among the bodies of entities. Only the nearest hit is looked at: what lies behind another car is that one's business.
struct TrafficRaycastObstacleSystem : System {
    DueCars cars_;
    Singleton<PathGraph> graph_;
    Setting<RaycastConfigReference> config_;
    Setting<TrafficCommonSettingsConfigBlobReference> common_;
    Setting<TrafficGeneralSettingsReference> features_;
    MaybeSetting<TrafficChangeLaneConfigReference> laneChange_;

    void OnUpdate() override {
        const PhysicsWorld& physics = PhysicsWorld::Of(GetWorld());
        const uint32_t categories = CategoriesOf(*config_, *common_);
        cars_.Serve([&](Step at, const Caster& car) {
            const Sweep sweep(*config_, *graph_, car);
            for (const Sweep::Piece& piece : sweep.Pieces()) {
                const auto hit = physics.CastShape(PhysicsShape::Box(piece.HalfSize * 2.0f), piece.Rotation(), piece.From,
                                                   piece.From + piece.Direction * piece.Length, {{categories, categories}});
                if (!hit) continue;
                if (!Counts(at.Self, hit->Body)) break;
                const float distance = piece.Start + hit->Fraction * piece.Length;
                return Note(*config_, car.Found, distance - (MayTurnOut(at.Self, car, hit->Body) ? RoomToTurnOut : 0),
                            hit->Body);
            }
            Note(*config_, car.Found, std::nullopt);
        });
    }

    // Two cars that both change lanes would wait for each other.
    bool Counts(Entity car, Entity hit) const {
        const EntityManager& entities = Entities();
        if (!hit || hit == car) return false;
        if (entities.IsOn<TrafficChangingLaneEventTag>(car) && entities.IsOn<TrafficChangingLaneEventTag>(hit)) return false;
        return common_->RaycastAlways() || IsCustomTarget(entities, hit, features_->AvoidanceSupport);
    }
    // Whether the car would pass the other one, on a lane beside its own. Somebody has left that there, or may yet get out,
    // and then it is too late to keep more room. Long ones never do.
    bool MayTurnOut(Entity self, const Caster& car, Entity hit) const {
        const EntityManager& entities = Entities();
        const int path = car.Path.CurrentGlobalPathIndex;
        return laneChange_ && car.Size.z <= laneChange_->MaxLength && entities.Has<TrafficCustomRaycastTargetTag>(hit) &&
               !entities.IsOn<TrafficChangingLaneEventTag>(self) && graph_->Exist(path) &&
               !TrafficChangeLaneUtils::GetLanesBeside(*graph_, path).empty();
    }
};
SYSTEM(TrafficRaycastObstacleSystem).In<RaycastGroup>();

// Casts among scene objects, all of a frame in one batch. Every hit counts.
struct TrafficSceneRaycastObstacleSystem : System {
    DueCars cars_;
    Singleton<PathGraph> graph_;
    Setting<RaycastConfigReference> config_;
    Setting<TrafficCommonSettingsConfigBlobReference> common_;
    std::vector<std::optional<Sweep>> sweeps_;  // by car
    std::vector<BoxCast> casts_;                // of all their pieces

    void OnUpdate() override {
        const std::vector<Entity> cars = cars_.Snapshot();
        const QueryFilter filter{.Layers = LayersOf(*config_, *common_), .Triggers = false};
        sweeps_.resize(cars.size());
        cars_.Serve([&](Step at, const Caster& car) { sweeps_[at.Index].emplace(*config_, *graph_, car); });
        casts_.clear();
        for (const auto& sweep : sweeps_) {
            for (const Sweep::Piece& piece : sweep->Pieces())
                casts_.push_back({{piece.From, piece.HalfSize, piece.Rotation()}, piece.Direction, piece.Length, filter});
        }
        const std::vector<std::optional<Hit>> hits = CastBoxes(casts_);
        auto hit = hits.begin();
        for (size_t i = 0; i < cars.size(); ++i) {
            std::optional<float> nearest;
            for (const Sweep::Piece& piece : sweeps_[i]->Pieces()) {
                if (*hit && !nearest) nearest = piece.Start + (*hit)->Distance;
                ++hit;
            }
            Note(*config_, Entities().Edit<TrafficRaycastObstacleComponent>(cars[i]), nearest);
        }
    }
};
SYSTEM(TrafficSceneRaycastObstacleSystem).In<PreEarlyJobGroup>().After<TrafficLightRequestSystem>();

}  // namespace city
