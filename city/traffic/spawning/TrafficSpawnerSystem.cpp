#include "city/core/CullComponents.h"
#include "city/core/Groups.h"
#include "city/graph/Configs.h"
#include "city/graph/RouteComponents.h"
#include "city/pedestrians/Components.h"
#include "city/traffic/Braking.h"
#include "city/traffic/Configs.h"
#include "city/traffic/TrafficFigures.h"
#include "city/traffic/TrafficPlaces.h"
#include "city/traffic/TrafficSpawnUtils.h"
#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "city/vehicles/CarFootprint.h"
#include "city/vehicles/CarHashMap.h"
#include "city/vehicles/ObstacleLayout.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

#include <ranges>
#include <set>

namespace city {

namespace {

// Of the cars that could queue on them, streets take this share and still flow.
constexpr float FlowingShare = 0.7f;

// How many cars could queue on a path, one every `spacing` metres. A single place counts less: a car enters it only when the
// one before has left, so a gap needs a whole cycle of the lights to travel back by one car.
float PlacesOn(const PathData& path, float spacing) {
    constexpr float SinglePlace = 0.75f;
    if (!path.HoldsQueue() || path.IsClosed() || path.TrafficGroup == TrafficGroupType::Tram) return 0;
    return path.PathLength < 2 * spacing ? SinglePlace : std::floor(path.PathLength / spacing);
}

// How many cars could queue on the streets within the range, one every `spacing` metres. Counting ends at `enough`.
float CountPlaces(const PathGraph& graph, const SpawnRange& range, float spacing, float enough) {
    const float radius = std::sqrt(range.MaxSQ), inner = range.MinSQ < 0 ? -radius : std::sqrt(range.MinSQ);
    float count = 0;
    for (int index = 0; index < graph.Count() && count < enough; ++index) {
        const PathData& path = graph.GetPathData(index);
        const float places = PlacesOn(path, spacing);
        if (places == 0) continue;
        const float distance = std::sqrt(range.DistanceSquaredTo(graph.GetStartPosition(path)));
        if (distance + path.PathLength < radius && distance - path.PathLength > inner) count += places;
        else if (distance - path.PathLength < radius && distance + path.PathLength > inner) {
            for (float place = 0.5f; place < places; ++place)
                if (range.Contains(graph.GetPositionOnRoad(index, place * spacing).Position)) count += std::min(places, 1.0f);
        }
    }
    return count;
}

// How many cars the streets do without for a line. Its vehicles can't take another way when a street is full, so they need
// streets that flow. They keep to one lane, while cars spread over all: for each vehicle, every lane has two cars less.
float PlacesForLine(const PathGraph& graph, const SpawnRange& range, std::span<const FixedRouteNodeElement> line,
                    int vehicles) {
    constexpr size_t CarsInLane = 2;
    size_t streets = 0, lanes = 0;
    for (const FixedRouteNodeElement& element : line) {
        if (!graph.Exist(element.PathKey) || PlacesOn(graph.GetPathData(element.PathKey), 1) == 0) continue;
        ++streets;
        if (range.Contains(element.Position)) lanes += 1 + graph.GetParallelPaths(element.PathKey).size();
    }
    return streets == 0 ? 0 : static_cast<float>(CarsInLane * lanes * vehicles) / static_cast<float>(streets);
}

struct Model {
    Entity Prefab;
    float WeightUpTo;  // the weight of this model and of all before it
    TrafficGroupType Group;
    Vec3 Size;
};

float MeanLength(std::span<const Model> models) {
    float length = 0, before = 0;
    for (const Model& model : models)
        length += model.Size.z * (model.WeightUpTo - std::exchange(before, model.WeightUpTo)) / models.back().WeightUpTo;
    return length;
}

// A car that has its place, and is still to be made.
struct Coming {
    const Model* Of;
    int Path;
    float Distance;         // along the path
    bool IsParked = false;  // in the place that the path leads out of
};

// People cross streets, and go round cars that stand there. A new car would kill people who stand there.
bool HasPeople(const EntityManager& entities, const RigidTransform& place, const Vec3& size) {
    constexpr float Step = 0.8f;
    const auto* people = entities.TrySingle<NpcHashMap>();
    const ObstacleSquare ground({.Position = place.Position, .Rotation = place.Rotation, .BoundsSize = size}, Step);
    return people && people->NpcMultiHashMap->Near(place.Position, size.z + Step, [&](const NpcHashEntityComponent& person) {
        return std::abs(person.Position.y - place.Position.y) < size.y && ground.Contains(person.Position);
    });
}

// Looks for places where cars can appear, one after the other. New cars keep their distance to each other, to other cars and to
// people.
class SpawnPass {
public:
    SpawnPass(EntityManager& entities, std::vector<Entity> nodes, const SpawnRange& range, const TrafficObstacleConfig& config,
              float frame)
        : entities_(entities),
          config_(config),
          graph_(entities.Single<PathGraph>()),
          minDistance_(entities.Single<TrafficSpawnerConfigBlobReference>().Reference->MinSpawnCarDistance),
          cars_(*entities.Single<CarHashMap>().Cars),
          nodes_(std::move(nodes)),
          range_(range),
          frame_(frame) {
        float sum = 0;
        const auto* settings = entities.TrySingle<PedestrianGeneralSettingsReference>();
        const bool hasBuses = !settings || settings->Config->TrafficPublicSupport;
        for (const TrafficPrefabData& prefab : TrafficSpawnUtils::GetPrefabs(entities)) {
            const Entity car = prefab.PrefabEntity;
            if (!entities.Has<TrafficDefaultTag>(car) || prefab.Weight <= 0) continue;
            const TrafficGroupType group = entities.Get<TrafficTypeComponent>(car).TrafficGroup;
            if (group == TrafficGroupType::PublicTransport && !hasBuses) continue;
            models_.push_back({car, sum += prefab.Weight, group, entities.Get<BoundsComponent>(car).Size});
            const auto& driving = entities.Get<TrafficSettingsComponent>(car);
            longestStop_ = std::max(longestStop_, Braking(driving.BrakePower, frame).Horizon(driving.MaxSpeed));
        }
        const float length = MeanLength(models_);
        spacing_ = length / 2 + TrafficObstacleUtils::StandingDistance(config, length);
    }

    // How many cars the streets take beside the vehicles of lines and still flow, in sight or not; exact only if that is fewer
    // than wanted.
    int Capacity(float wanted, std::span<const Entity> lines) const {
        SpawnRange all = range_;
        all.MinSQ = -1;
        float forLines = 0;
        for (const Entity line : lines) {
            forLines += PlacesForLine(graph_, all, entities_.Get<FixedRouteNodeElement>(line),
                                      entities_.Get<TrafficPublicRouteSettings>(line).MaxVehicleCount);
        }
        const float places = CountPlaces(graph_, all, spacing_, (wanted + forLines) / FlowingShare);
        return static_cast<int>(std::ceil(FlowingShare * places - forLines));
    }

    // Whether too few places lie out of sight to bring back the cars that leave a town at dead ends.
    bool SeesNearlyAll(int capacity) const {
        const float few = static_cast<float>(capacity) / 10;
        return CountPlaces(graph_, range_, spacing_, few) < few;
    }
    // Such a town would die out. So new cars come as far away as half of it.
    void UseFarHalf(std::vector<Entity> nodes) {
        float farthest = 0;
        for (const Entity node : nodes)
            farthest = std::max(farthest, range_.DistanceSquaredTo(entities_.Get<LocalToWorld>(node).Position));
        nodes_ = std::move(nodes);
        range_.MinSQ = std::min(range_.MinSQ, farthest / 4);
    }

    void Add(int count, int mayPark) {
        if (models_.empty()) return;
        mayPark_ = mayPark;
        // When several in a row find no place, the city is full.
        constexpr int MostFailures = 6;
        for (int failures = 0; count > 0 && failures < MostFailures;) {
            const bool isAdded = AddOne();
            failures = isAdded ? 0 : failures + 1;
            count -= isAdded;
        }
        Make();
    }

    bool HasRoom(const Vec3& size, int path, float distance) const {
        const Model model{.Size = size};
        return EndsInStreet(path, distance + size.z / 2) && !IsPromised(path, model) &&
               !IsBlocked(path, graph_.GetPositionOnRoad(path, distance), distance, model);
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

    // Once enough cars are parked, all other parking places are left out. They may be most of the nodes.
    Entity DrawNode() {
        while (!nodes_.empty()) {
            Entity& drawn = nodes_[random_.NextInt(0, static_cast<int>(nodes_.size()))];
            if (mayPark_ > 0 || entities_.Get<TrafficNodeSettingsComponent>(drawn).TrafficNodeType != TrafficNodeType::Parking)
                return drawn;
            drawn = nodes_.back();
            nodes_.pop_back();
        }
        return {};
    }

    bool TryPlace(const Model& model) {
        const Entity node = DrawNode();
        if (!node) return false;
        const auto& settings = entities_.Get<TrafficNodeSettingsComponent>(node);
        const auto exits = entities_.TryGet<PathConnectionElement>(node);
        if (exits.empty() || !settings.IsAvailableForSpawn || random_.NextFloat() >= settings.ChanceToSpawn) return false;
        const PathConnectionElement& exit = exits[random_.NextInt(0, static_cast<int>(exits.size()))];
        const auto* target = entities_.TryGet<TrafficNodeSettingsComponent>(exit.ConnectedNodeEntity);
        const PathData& path = graph_.GetPathData(exit.GlobalPathIndex);
        if (!target || !path.IsAvailable(model.Group)) return false;
        if (settings.TrafficNodeType == TrafficNodeType::Parking) return TryToPark(model, node, exit.GlobalPathIndex);
        if (!target->IsAvailableForSpawnTarget || !path.HoldsQueue() ||
            entities_.Get<TrafficNodeCapacityComponent>(exit.ConnectedNodeEntity).HasCar())
            return false;

        // The whole car stands on the path, and has some way to go.
        const float first = model.Size.z / 2, last = path.PathLength - first - minDistance_;
        if (last < first) return false;
        const float distance = settings.AllowedRouteRandomizeSpawning ? random_.NextFloat(first, last) : first;
        if (IsTaken(exit.GlobalPathIndex, distance, model)) return false;
        const PositionOnRoad at = graph_.GetPositionOnRoad(exit.GlobalPathIndex, distance);
        if (!range_.Contains(at.Position) || !graph_.GetPathNodeData(path, at.PathNodeIndex).IsAvailable(model.Group) ||
            IsPromised(exit.GlobalPathIndex, model) || IsBlocked(exit.GlobalPathIndex, at, distance, model) ||
            IsOnFullRing(exit.GlobalPathIndex))
            return false;

        coming_.push_back({&model, exit.GlobalPathIndex, distance});
        onPath_.emplace(exit.GlobalPathIndex, coming_.size() - 1);
        return true;
    }

    bool TryToPark(const Model& model, Entity place, int exit) {
        if (entities_.Get<TrafficNodeCapacityComponent>(place).Capacity < 1 ||
            !range_.Contains(graph_.GetStartPosition(exit)) || IsCovered(entities_.Get<LocalToWorld>(place), model) ||
            IsBesideFullStreet(exit, model) || !placesTaken_.insert(place).second)
            return false;
        --mayPark_;
        coming_.push_back({&model, exit, 0, /*IsParked=*/true});
        return true;
    }

    // Whether the street before a parking place is full. A car will want to come out there, and so would the next one in the
    // place.
    bool IsBesideFullStreet(int exit, const Model& model) const {
        const int lane = graph_.GetPathData(exit).BayLane;
        return lane >= 0 && IsPromised(lane, model);
    }

    // Whether a car that has given the place back is still backing out of it, or somebody on foot is there.
    bool IsCovered(const LocalToWorld& place, const Model& model) const {
        return TrafficSpawnUtils::IsCovered(entities_, {place.Position, place.Rotation}, model.Size);
    }

    // From the middle of one car to that of another.
    float MinDistance(float length, float otherLength) const { return (length + otherLength) / 2 + minDistance_; }

    // Whether another car will appear there.
    bool IsTaken(int path, float distance, const Model& model) const {
        const auto [begin, end] = onPath_.equal_range(path);
        return std::any_of(begin, end, [&](const auto& entry) {
            const Coming& other = coming_[entry.second];
            return std::abs(other.Distance - distance) <= MinDistance(model.Size.z, other.Of->Size.z);
        });
    }

    // A gate has let cars into the crossing before the path, and these need the room that is left.
    bool IsPromised(int path, const Model& model) const {
        const auto* traffic = entities_.TrySingle<TrafficObstacles>();
        if (!traffic || path >= traffic->Crossroads->PathCount()) return false;
        return traffic->Crossroads->IsFull({*traffic->Cars, graph_, config_}, path, model.Size.z);
    }

    // A lane that comes back to itself without an exit, like the outer one around a city, locks when it is full, however
    // empty the other streets are.
    bool IsOnFullRing(int start) const {
        constexpr int LongestRing = 200;  // paths; chance does not fill a longer one
        const auto* traffic = entities_.TrySingle<TrafficObstacles>();
        size_t cars = 1;
        float places = 0;
        for (int i = 0, path = start; i < LongestRing; ++i) {
            auto next = graph_.GetConnectedPaths(path) |
                        std::views::filter([&](int way) { return graph_.GetPathData(way).BayLane < 0; });
            if (std::ranges::distance(next) != 1) return false;
            cars += onPath_.count(path) + (traffic ? traffic->Cars->On(path).size() : 0);
            places += PlacesOn(graph_.GetPathData(path), spacing_);
            path = next.front();
            if (path == start) return static_cast<float>(cars) > FlowingShare * places;
        }
        return false;
    }

    // Whether the nose of a car, so many metres from where the path begins, stays in the street. Beyond that is a bend or a
    // crossing, and whoever appears there has not waited for the others.
    bool EndsInStreet(int path, float nose) const {
        std::optional<int> piece = path;
        while (piece && graph_.GetPathData(*piece).HoldsQueue()) {
            nose -= graph_.GetPathData(*piece).PathLength;
            if (nose <= 0) return true;
            piece = graph_.FindNextPiece(*piece);
        }
        return false;
    }

    // Whether people are there, a car, or one that comes too fast to stop. One on the lane beside does not count, unless it is
    // about to leave that; one that has not reached the path yet may still turn into it. In a bend, a car of the same
    // lane lies beside too.
    bool IsBlocked(int path, const PositionOnRoad& at, float fromStart, const Model& model) const {
        constexpr float Gap = 0.3f;
        if (HasPeople(entities_, {at.Position, LookRotation(at.Direction)}, model.Size)) return true;
        const float reach = MinDistance(model.Size.z, LongestCar) + longestStop_;
        return cars_.Near(at.Position, reach, [&](const CarHashEntityComponent& car) {
            // Round something that stands in the road, it may come along any lane.
            if (entities_.IsOn<TrafficChangingLaneEventTag>(car.Entity)) return true;
            const Vec3 way = car.Position - at.Position;
            const float ahead = Dot(way, at.Direction), beside = Length(way - at.Direction * ahead);
            const bool comes = ahead < 0 && Dot(way, car.Velocity) < 0;
            const float least = MinDistance(model.Size.z, car.BoundsSize.z) + (comes ? StoppingDistanceOf(car) : 0);
            if (std::abs(ahead) > least || beside > least) return false;
            return IsOn(path, car) || IsPullingOut(car) ||
                   beside <= (model.Size.x + WidthAcross(at.Direction, car)) / 2 + Gap || (comes && -ahead > fromStart);
        });
    }
    // A car that turns into its parking place still reaches far out of that.
    static float WidthAcross(const Vec3& direction, const CarHashEntityComponent& car) {
        const Vec3 side{direction.z, 0, -direction.x};
        return std::abs(Dot(car.Rotation * Right, side)) * car.BoundsSize.x +
               std::abs(Dot(car.Rotation * Forward, side)) * car.BoundsSize.z;
    }
    bool IsOn(int path, const CarHashEntityComponent& car) const {
        const auto* route = entities_.TryGet<const TrafficPathComponent>(car.Entity);
        return route && route->CurrentGlobalPathIndex == path;
    }
    bool IsPullingOut(const CarHashEntityComponent& car) const {
        const auto* route = entities_.TryGet<const TrafficPathComponent>(car.Entity);
        return route && entities_.Has<HasDriverTag>(car.Entity) && graph_.Exist(route->CurrentGlobalPathIndex) &&
               graph_.GetPathData(route->CurrentGlobalPathIndex).HasOption(PathOptions::LeavesBay);
    }

    float StoppingDistanceOf(const CarHashEntityComponent& car) const {
        const auto* driving = entities_.TryGet<const TrafficSettingsComponent>(car.Entity);
        return driving ? Braking(driving->BrakePower, frame_).Horizon(Length(car.Velocity)) : longestStop_;
    }

    // All cars of a model are copied at once.
    void Make() {
        const RuntimePathDataRef lanes = entities_.Single<RuntimePathDataRef>();
        std::vector<Entity> made;
        for (const Model& model : models_) {
            made.resize(std::ranges::count(coming_, &model, &Coming::Of));
            entities_.Copy(model.Prefab, made);
            auto car = made.begin();
            for (const Coming& coming : coming_) {
                if (coming.Of != &model) continue;
                if (coming.IsParked) TrafficSpawnUtils::SetUpParked(entities_, *car++, coming.Path);
                else {
                    TrafficSpawnUtils::SetUp(entities_, *car++,
                                             TrafficSpawnUtils::OnPath(graph_, lanes, coming.Path, coming.Distance));
                }
            }
        }
    }

    EntityManager& entities_;
    const TrafficObstacleConfig& config_;
    const PathGraph graph_;  // creating cars may move the component
    const float minDistance_;
    const CarGrid& cars_;
    std::vector<Entity> nodes_;
    SpawnRange range_;
    const float frame_;  // seconds
    float longestStop_ = 0;
    float spacing_ = 0;  // of cars in a queue
    std::vector<Model> models_;
    std::vector<Coming> coming_;
    std::unordered_multimap<int, size_t> onPath_;  // places in `coming_`
    int mayPark_ = 0;                              // how many more
    std::set<Entity> placesTaken_;
    RandomGenerator& random_ = SharedRandom();
};

}  // namespace

// Keeps as many cars in the city as its settings say and its streets can take. The first ones appear all at once and
// everywhere, later ones out of sight and a few at a time.
struct TrafficSpawnerSystem : System {
    using Nodes = Query<On<TrafficNodeAvailableTag>, Present<TrafficNodeSettingsComponent>>;
    Nodes allNodes_, nodes_;
    Query<On<TrafficTag>, Absent<TrafficFixedRouteLinkComponent>, Absent<TrainTag>> cars_;  // lines count their own
    Query<On<TrafficPublicRouteSettings>> lines_;
    Query<On<TrafficTag, TrafficNodeLinkedComponent>> parked_;
    Singleton<PathGraph> graph_;
    Singleton<RuntimePathDataRef> pathNodes_;
    Setting<TrafficSpawnerConfigBlobReference> spawner_;
    Setting<CullSystemConfigReference> culling_;
    Setting<TrafficObstacleConfigReference> obstacleConfig_;
    CullState spawnState_ = CullState::CloseToCamera;
    bool isFirst_ = true;
    bool hasSaidFull_ = false;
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
        const bool isInSight = isFirst_ || spawnState_ == CullState::InViewOfCamera;
        const std::optional<SpawnRange> range = TrafficSpawnUtils::FindRange(Entities(), *culling_, isInSight);
        if (allNodes_.IsEmpty() || !range) return;
        SpawnPass pass(Entities(), nodes.Snapshot(), *range, *obstacleConfig_, Time().Delta);
        const int capacity = pass.Capacity(wanted, lines_.Snapshot());
        if (pass.SeesNearlyAll(capacity)) pass.UseFarHalf(allNodes_.Snapshot());
        if (capacity > 0 && static_cast<float>(capacity) < wanted && !std::exchange(hasSaidFull_, true)) {
            Log::Warning("TrafficSpawnerSystem. Only {} of the {} cars fit: fuller streets would lock", capacity, wanted);
            Entities().Add(Self(), FullStreets{capacity, static_cast<int>(wanted)});
        }
        pass.Add(std::min(missing, capacity - cars_.Count()),
                 TrafficPlaces::IsParkingOn(Entities()) ? config.MaxParkingCarsCount - parked_.Count() : 0);
        isFirst_ = false;
        nextSpawnTime_ =
            Time().Elapsed + static_cast<double>(SharedRandom().NextFloat(config.MinSpawnDelay, config.MaxSpawnDelay));
    }
};
SYSTEM(TrafficSpawnerSystem).In<SpawnerGroup>();

std::optional<SpawnRange> TrafficSpawnUtils::FindRange(EntityManager& entities, const CullSystemConfig& culling,
                                                       bool isInSight) {
    if (!culling.HasCull) return SpawnRange();
    const std::vector<Entity> cullPoints = Query<On<CullPointTag>, const LocalTransform>(entities).Snapshot();
    if (cullPoints.empty()) return {};
    return SpawnRange{.Center = entities.Get<LocalTransform>(cullPoints.front()).Position,
                      .IgnoreY = culling.IgnoreY,
                      .MinSQ = isInSight ? -1 : culling.VisibleDistanceSQ,
                      .MaxSQ = culling.MaxDistanceSQ};
}

bool TrafficSpawnUtils::HasRoom(World& world, const Vec3& size, int path, float distance) {
    EntityManager& entities = world.Entities();
    const TrafficObstacleConfig& config = *entities.Single<TrafficObstacleConfigReference>().Config;
    return SpawnPass(entities, {}, {}, config, world.Time().Delta).HasRoom(size, path, distance);
}

bool TrafficSpawnUtils::IsCovered(const EntityManager& entities, const RigidTransform& place, const Vec3& size, Entity self) {
    if (HasPeople(entities, place, size)) return true;
    const ObstacleLayout ground(place.Position, place.Rotation, size * 0.5f);
    return VisitCarsOn(*entities.Single<CarHashMap>().Cars, ground,
                       [&](const CarHashEntityComponent& car) { return car.Entity != self; });
}

void TrafficSpawnUtils::LaunchSpawner(World& world) {
    TrafficSpawnerSystem& spawner = *world.CreateSystem<TrafficSpawnerSystem>();
    spawner.Enabled = spawner.isFirst_ = true;
    world.Update<TrafficSpawnerSystem>();
}

}  // namespace city
