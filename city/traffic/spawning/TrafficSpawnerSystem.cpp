#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/graph/Configs.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/base/Random.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

namespace city {

namespace {

// Where cars may appear now.
struct Range {
    Vec3 Center{0, 0, 0};
    bool IgnoreY = false;
    float MinSQ = -1;
    float MaxSQ = std::numeric_limits<float>::max();

    bool Contains(const Vec3& place) const {
        const Vec3 way = place - Center;
        const float distance = LengthSquared(IgnoreY ? Flat(way) : way);
        return distance > MinSQ && distance < MaxSQ;
    }
};

struct Model {
    Entity Prefab;
    float WeightUpTo;  // its own and that of those before
    TrafficGroupType Group;
    Vec3 Size;
};

// A car that has its place, and is still to be made.
struct Coming {
    const Model* Of;
    int Path;
    float Distance;  // along the path
};

// Looks for places where cars can appear, one after the other. They keep their distance to each other and to all that is there.
class SpawnPass {
public:
    SpawnPass(EntityManager& entities, std::span<const Entity> nodes, const Range& range)
        : entities_(entities),
          graph_(entities.Single<PathGraph>()),
          minDistance_(entities.Single<TrafficSpawnerConfigBlobReference>().Reference->MinSpawnCarDistance),
          cars_(*entities.Single<CarHashMap>().Cars),
          nodes_(nodes),
          range_(range) {
        float sum = 0;
        for (const TrafficPrefabData& prefab : TrafficSpawnUtils::GetPrefabs(entities)) {
            const Entity car = prefab.PrefabEntity;
            if (!entities.Has<TrafficDefaultTag>(car) || prefab.Weight <= 0) continue;
            models_.push_back({car, sum += prefab.Weight, entities.Get<TrafficTypeComponent>(car).TrafficGroup,
                               entities.Get<BoundsComponent>(car).Size});
        }
    }

    void Add(int count) {
        if (models_.empty()) return;
        // When several in a row find no place, the city is full.
        constexpr int MostFailures = 3;
        for (int failures = 0; count > 0 && failures < MostFailures;) {
            const bool isAdded = AddOne();
            failures = isAdded ? 0 : failures + 1;
            count -= isAdded;
        }
        Make();
    }

private:
    bool AddOne() {
        const float drawn = random_.NextFloat() * models_.back().WeightUpTo;
        const Model& model = *std::ranges::lower_bound(models_, drawn, {}, &Model::WeightUpTo);
        constexpr int MostPlaces = 50;
        for (int i = 0; i < MostPlaces; ++i)
            if (TryPlace(model)) return true;
        return false;
    }

    bool TryPlace(const Model& model) {
        const Entity node = nodes_[random_.NextInt(0, static_cast<int>(nodes_.size()))];
        const auto& settings = entities_.Get<TrafficNodeSettingsComponent>(node);
        const auto exits = entities_.TryGet<PathConnectionElement>(node);
        if (exits.empty() || !settings.IsAvailableForSpawn || random_.NextFloat() >= settings.ChanceToSpawn) return false;
        const PathConnectionElement& exit = exits[random_.NextInt(0, static_cast<int>(exits.size()))];
        const auto* target = entities_.TryGet<TrafficNodeSettingsComponent>(exit.ConnectedNodeEntity);
        const PathData& path = graph_.GetPathData(exit.GlobalPathIndex);
        // Nobody appears where paths meet, or in a bend, where long cars need both lanes.
        if (!target || !target->IsAvailableForSpawnTarget || !path.IsAvailable(model.Group) || path.IntersectedCount > 0 ||
            path.PathRoadType == PathRoadType::TurnRoad || path.NeighbourCount > 0)
            return false;

        // The whole car stands on the path, and has some way to go.
        const float first = model.Size.z / 2, last = path.PathLength - std::max(first, minDistance_);
        if (last < first) return false;
        const float distance = settings.AllowedRouteRandomizeSpawning ? random_.NextFloat(first, last) : first;
        if (IsTaken(exit.GlobalPathIndex, distance, model)) return false;
        const PositionOnRoad at = graph_.GetPositionOnRoad(exit.GlobalPathIndex, distance);
        if (!range_.Contains(at.Position) || !graph_.GetPathNodeData(path, at.PathNodeIndex).IsAvailable(model.Group) ||
            IsBlocked(at, model))
            return false;

        coming_.push_back({&model, exit.GlobalPathIndex, distance});
        onPath_.emplace(exit.GlobalPathIndex, coming_.size() - 1);
        return true;
    }

    // From the middle of one car to that of another.
    float MinDistance(float length, float otherLength) const { return (length + otherLength) / 2 + minDistance_; }

    // By a car that will appear, too.
    bool IsTaken(int path, float distance, const Model& model) const {
        const auto [begin, end] = onPath_.equal_range(path);
        return std::any_of(begin, end, [&](const auto& entry) {
            const Coming& other = coming_[entry.second];
            return std::abs(other.Distance - distance) <= MinDistance(model.Size.z, other.Of->Size.z);
        });
    }

    // By a car that is there: ahead or behind, not on the lane beside, unless it is about to leave that.
    bool IsBlocked(const PositionOnRoad& at, const Model& model) const {
        constexpr float LongestCar = 20, Gap = 0.3f;
        return cars_.Near(at.Position, MinDistance(model.Size.z, LongestCar), [&](const CarHashEntityComponent& car) {
            const Vec3 way = car.Position - at.Position;
            const float ahead = Dot(way, at.Direction), beside = Length(way - at.Direction * ahead);
            return std::abs(ahead) <= MinDistance(model.Size.z, car.BoundsSize.z) &&
                   (beside <= (model.Size.x + car.BoundsSize.x) / 2 + Gap ||
                    entities_.IsOn<TrafficChangingLaneEventTag>(car.Entity));
        });
    }

    // All cars of a model are copied at once.
    void Make() {
        const RuntimePathDataRef lanes = entities_.Single<RuntimePathDataRef>();
        std::vector<Entity> made;
        for (const Model& model : models_) {
            made.resize(std::ranges::count(coming_, &model, &Coming::Of));
            entities_.Copy(model.Prefab, made);
            auto car = made.begin();
            for (const Coming& coming : coming_)
                if (coming.Of == &model)
                    TrafficSpawnUtils::SetUp(entities_, *car++,
                                             TrafficSpawnUtils::OnPath(graph_, lanes, coming.Path, coming.Distance));
        }
    }

    EntityManager& entities_;
    const PathGraph graph_;  // creating cars may move the component
    const float minDistance_;
    const CarGrid& cars_;
    const std::span<const Entity> nodes_;
    const Range range_;
    std::vector<Model> models_;
    std::vector<Coming> coming_;
    std::unordered_multimap<int, size_t> onPath_;  // places in `coming_`
    RandomGenerator& random_ = SharedRandom();
};

}  // namespace

// Keeps as many cars in the city as its settings say. The first ones appear all at once and everywhere, later ones out of
// sight and a few at a time.
struct TrafficSpawnerSystem : System {
    using Nodes = Query<On<TrafficNodeAvailableTag>, Present<TrafficNodeSettingsComponent>>;
    Nodes allNodes_, nodes_;
    Query<On<TrafficTag>> cars_;
    Query<On<CullPointTag>, const LocalTransform> cullPoint_;
    Singleton<PathGraph> graph_;
    Singleton<RuntimePathDataRef> pathNodes_;
    Setting<TrafficSpawnerConfigBlobReference> spawner_;
    Setting<CullSystemConfigReference> culling_;
    CullState spawnState_ = CullState::CloseToCamera;
    bool isFirst_ = true;
    double nextSpawnTime_ = 0;

    void OnCreate() override {
        if (const auto* config = Entities().TrySingle<CitySpawnConfigReference>())
            spawnState_ = config->Config->TrafficSpawnStateNode;
        CullComponentsExtension::InitStateQuery(allNodes_, CullState::InViewOfCamera);
        CullComponentsExtension::InitStateQuery(nodes_, spawnState_);
    }

    void OnUpdate() override {
        const TrafficSpawnerConfigBlob& config = *spawner_;
        Nodes& nodes = isFirst_ ? allNodes_ : nodes_;
        float wanted = static_cast<float>(config.PreferableCount);
        if (config.MaxCarsPerNode > 0)
            wanted = std::min(wanted, std::floor(config.MaxCarsPerNode * static_cast<float>(nodes.Count())));
        int missing = static_cast<int>(wanted) - cars_.Count();
        if (missing <= 0 || (!isFirst_ && Time().Elapsed < nextSpawnTime_)) return;

        if (!isFirst_) missing = std::min(missing, config.MaxSpawnCountByIteration);
        const std::vector<Entity> near = nodes.Snapshot();
        const std::optional<Range> range = GetRange();
        if (near.empty() || !range) return;
        SpawnPass(Entities(), near, *range).Add(missing);
        isFirst_ = false;
        nextSpawnTime_ =
            Time().Elapsed + static_cast<double>(SharedRandom().NextFloat(config.MinSpawnDelay, config.MaxSpawnDelay));
    }

    // None while nobody knows where the middle of it all is.
    std::optional<Range> GetRange() {
        const CullSystemConfig& culling = *culling_;
        if (!culling.HasCull) return Range();
        if (cullPoint_.IsEmpty()) return {};
        const bool inSight = isFirst_ || spawnState_ == CullState::InViewOfCamera;
        return Range{.Center = Entities().Get<LocalTransform>(cullPoint_.Snapshot().front()).Position,
                     .IgnoreY = culling.IgnoreY,
                     .MinSQ = inSight ? -1 : culling.VisibleDistanceSQ,
                     .MaxSQ = culling.MaxDistanceSQ};
    }
};
SYSTEM(TrafficSpawnerSystem).In<SpawnerGroup>();

void TrafficSpawnUtils::LaunchSpawner(World& world) {
    TrafficSpawnerSystem& spawner = *world.CreateSystem<TrafficSpawnerSystem>();
    spawner.Enabled = spawner.isFirst_ = true;
    world.Update<TrafficSpawnerSystem>();
}

}  // namespace city
