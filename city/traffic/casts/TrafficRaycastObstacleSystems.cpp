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

// Whether the car could pass somebody who stands ahead, on a lane beside its own. Somebody has left that there, or may yet get
// out, and then it is too late to keep more room.
static bool MayTurnOut(const EntityManager& entities, const PathGraph& graph, Entity self, const Caster& car) {
    const int path = car.Path.CurrentGlobalPathIndex;
    return car.Path.PathDirection != PathForwardType::Backward && !entities.IsOn<TrafficChangingLaneEventTag>(self) &&
           graph.Exist(path) && TrafficChangeLaneUtils::HasLaneBeside(graph, path);
}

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
                if (car.Round && car.Round->Left == hit->Body) continue;  // its way keeps clear of the car that it overtakes
                if (!Counts(at.Self, hit->Body)) break;
                const float distance = piece.Start + hit->Fraction * piece.Length;
                const float toTurnOut = MayTurnOut(at.Self, car, hit->Body) ? RoomToTurnOut : 0;
                return Note(car.Found, GapOf(*config_, car) + toTurnOut, distance, hit->Body);
            }
            Note(car.Found, 0, std::nullopt);
        });
    }

    // Two cars that both change lanes would wait for each other.
    bool Counts(Entity car, Entity hit) const {
        const EntityManager& entities = Entities();
        if (!hit || hit == car) return false;
        if (entities.IsOn<TrafficChangingLaneEventTag>(car) && entities.IsOn<TrafficChangingLaneEventTag>(hit)) return false;
        return common_->RaycastAlways() || IsCustomTarget(entities, hit, features_->AvoidanceSupport) || Meets(car, hit);
    }
    // A driver who was shoved out of his lane may come towards cars that keep to theirs.
    bool Meets(Entity car, Entity hit) const {
        const EntityManager& entities = Entities();
        return entities.Has<TrafficCustomRaycastTargetTag>(car) && !entities.IsOn<TrafficBackwardMovementTag>(car) &&
               entities.Has<TrafficTag>(hit) &&
               Dot(entities.Get<const LocalTransform>(car).Forward(), entities.Get<const LocalTransform>(hit).Forward()) < 0;
    }
    bool MayTurnOut(Entity self, const Caster& car, Entity hit) const {
        return laneChange_ && Entities().Has<TrafficCustomRaycastTargetTag>(hit) &&
               city::MayTurnOut(Entities(), *graph_, self, car);
    }
};
SYSTEM(TrafficRaycastObstacleSystem).In<RaycastGroup>();

// Casts among scene objects, all of a frame in one batch. Every hit counts. A box leaves out what it touches from the start, or
// each car would hit its own hull; there, the cars that others cast at are found by the ground that they cover.
struct TrafficSceneRaycastObstacleSystem : System {
    DueCars cars_;
    Singleton<PathGraph> graph_;
    Setting<RaycastConfigReference> config_;
    Setting<TrafficCommonSettingsConfigBlobReference> common_;
    Setting<TrafficGeneralSettingsReference> features_;
    MaybeSetting<TrafficChangeLaneConfigReference> laneChange_;
    Query<const LocalToWorld, const BoundsComponent, On<CarTag, TrafficCustomRaycastTargetTag>, Absent<TrafficTag>> strays_;
    // A car that somebody has left against another is still shoved away: it could not make way, and might lock the street.
    Query<const LocalToWorld, const BoundsComponent, On<CarTag, HasDriverTag>,
          Any<TrafficCustomRaycastTargetTag, CarExplodeRequestedTag, TrafficCollidedTag>>
        candidates_;
    struct Target {
        Entity Self;
        ObstacleLayout Ground;
    };
    std::vector<Target> targets_;
    std::vector<std::optional<Sweep>> sweeps_;  // by car
    std::vector<float> gaps_;                   // the same: see GapOf
    std::vector<float> toTurnOut_;              // the same
    std::vector<Entity> passed_;                // the same: whom it drives round
    std::vector<BoxCast> casts_;                // of all their pieces

    void OnUpdate() override {
        const std::vector<Entity> cars = cars_.Snapshot();
        const QueryFilter filter{.Layers = LayersOf(*config_, *common_), .Triggers = false};
        sweeps_.resize(cars.size());
        gaps_.resize(cars.size());
        toTurnOut_.resize(cars.size());
        passed_.resize(cars.size());
        cars_.Serve([&](Step at, const Caster& car) {
            sweeps_[at.Index].emplace(*config_, *graph_, car);
            const bool mayTurnOut = laneChange_ && MayTurnOut(Entities(), *graph_, at.Self, car);
            gaps_[at.Index] = GapOf(*config_, car);
            toTurnOut_[at.Index] = mayTurnOut ? RoomToTurnOut : 0;
            passed_[at.Index] = car.Round ? car.Round->Left : Entity();
        });
        casts_.clear();
        for (const auto& sweep : sweeps_) {
            for (const Sweep::Piece& piece : sweep->Pieces())
                casts_.push_back({{piece.From, piece.HalfSize, piece.Rotation()}, piece.Direction, piece.Length, filter});
        }
        const std::vector<std::optional<Hit>> hits = CastBoxes(casts_);
        FindTargets();
        auto hit = hits.begin();
        for (size_t i = 0; i < cars.size(); ++i) {
            std::optional<float> nearest;
            Entity stray;
            for (const Sweep::Piece& piece : sweeps_[i]->Pieces()) {
                if (!nearest && StandsAtStart(*sweeps_[i], piece, cars[i], passed_[i])) nearest = piece.Start;
                if (*hit && !nearest && !IsOn(passed_[i], (*hit)->Point)) {
                    nearest = piece.Start + (*hit)->Distance;
                    stray = FindStray((*hit)->Point);
                    if (stray) *nearest -= toTurnOut_[i];
                }
                ++hit;
            }
            Note(Entities().Edit<TrafficRaycastObstacleComponent>(cars[i]), gaps_[i], nearest, stray);
        }
    }

    void FindTargets() {
        targets_.clear();
        candidates_.Each([&](Entity car, const LocalToWorld& at, const BoundsComponent& bounds) {
            if (IsCustomTarget(Entities(), car, features_->AvoidanceSupport))
                targets_.push_back({car, {at.Position, at.Rotation, bounds.Size * 0.5f}});
        });
    }
    bool StandsAtStart(const Sweep& sweep, const Sweep::Piece& piece, Entity self, Entity passed) const {
        if (targets_.empty()) return false;
        const ObstacleLayout ground = sweep.GroundAtStart(piece);
        return std::ranges::any_of(targets_, [&](const Target& target) {
            return target.Self != self && target.Self != passed && ground.Intersects(target.Ground);
        });
    }

    static bool IsOn(const LocalToWorld& at, const BoundsComponent& bounds, const Vec3& point) {
        constexpr float Slack = 0.3f;  // its hull may reach out of its bounds
        const Vec3 offset = glm::abs(Conjugate(at.Rotation) * (point - at.Position));
        return offset.x < bounds.Size.x / 2 + Slack && offset.z < bounds.Size.z / 2 + Slack;
    }
    // The car may also be passing a person on foot, who has no hull.
    bool IsOn(Entity passed, const Vec3& point) const {
        const auto* bounds = Entities().TryGet<const BoundsComponent>(passed);
        return bounds && IsOn(Entities().Get<const LocalToWorld>(passed), *bounds, point);
    }
    // The car that keeps to no path on which a point lies. Null: there is none.
    Entity FindStray(const Vec3& point) {
        Entity found;
        strays_.Each([&](Entity car, const LocalToWorld& at, const BoundsComponent& bounds) {
            if (IsOn(at, bounds, point)) found = car;
        });
        return found;
    }
};
SYSTEM(TrafficSceneRaycastObstacleSystem).In<PreEarlyJobGroup>().After<TrafficLightRequestSystem>();

}  // namespace city
