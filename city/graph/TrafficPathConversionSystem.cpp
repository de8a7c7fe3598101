#include "city/graph/BakingRecords.h"
#include "city/graph/Components.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/scene/PathInScene.h"

namespace city {

struct TrafficNodeConversionSystem;

namespace {

// Finds out what the paths are to each other.
class PathRelations {
public:
    explicit PathRelations(const EntityManager& entities) : entities_(entities) {}

    std::vector<PathBlobData> Of(std::span<const Entity> scopes) {
        const auto forSides = [&](auto visit) {
            for (const Entity scope : scopes) {
                const auto& node = entities_.Get<TrafficNodeScopeBakingData>(scope);
                visit(node.RightLaneEntities);
                visit(node.LeftLaneEntities);
            }
        };
        forSides([&](const std::vector<TrafficNodeTempData>& lanes) {
            for (const TrafficNodeTempData& lane : lanes)
                for (const PathTempSettingsData& path : lane.Paths) sources_.push_back(&path);
        });
        std::ranges::sort(sources_, {}, [](const PathTempSettingsData* path) { return path->GlobalPathIndex; });
        for (const PathTempSettingsData* path : sources_) paths_.push_back(path->Path);

        forSides([&](const std::vector<TrafficNodeTempData>& lanes) { RelateLanes(lanes); });
        for (const PathTempSettingsData* path : sources_) {
            FindCrossings(*path);
            if (path->Path.PathConnectionType == PathConnectionType::TrafficNode) FindNextPaths(*path);
        }
        for (const PathTempSettingsData* path : sources_)
            if (path->Path.PathConnectionType == PathConnectionType::PathPoint) Join(*path);
        FindBays(paths_);
        FindOncomingLanes(paths_);
        std::vector<bool> isExit;
        for (const PathTempSettingsData* path : sources_) isExit.push_back(IsExit(*path));
        if (!FindLostWays(paths_, isExit)) {
            Log::Warning(
                "Nearly all streets lead only to arms without a street, where cars will stand. Join such arms, or draw a street from "
                "each: cars vanish at its end.");
        }
        return std::move(paths_);
    }

private:
    PathBlobData& Made(const PathTempSettingsData& path) { return paths_[path.GlobalPathIndex]; }

    void RelateLanes(const std::vector<TrafficNodeTempData>& lanes) {
        for (size_t i = 0; i < lanes.size(); ++i) {
            for (const PathTempSettingsData& path : lanes[i].Paths) {
                for (const PathTempSettingsData& other : lanes[i].Paths)
                    if (&other != &path) Made(path).NeighbourPathsIndexes.push_back(other.GlobalPathIndex);
                if (i > 0) AddParallels(path, lanes[i - 1]);
                if (i + 1 < lanes.size()) AddParallels(path, lanes[i + 1]);
            }
        }
    }
    void AddParallels(const PathTempSettingsData& path, const TrafficNodeTempData& beside) {
        for (const PathTempSettingsData& other : beside.Paths) {
            if (path.Path.PathRoadType == PathRoadType::StraightRoad && other.Path.PathRoadType == PathRoadType::StraightRoad)
                Made(path).ParallelPathsIndexes.push_back(other.GlobalPathIndex);
        }
    }

    static const IntersectPathInfo* CrossingWith(const PathBlobData& path, int other) {
        const auto found = std::ranges::find(path.IntersectedPaths, other, &IntersectPathInfo::IntersectedPathIndex);
        return found == path.IntersectedPaths.end() ? nullptr : &*found;
    }
    void FindCrossings(const PathTempSettingsData& path) {
        for (const TempIntersectPointData& point : path.IntersectPoints) {
            const auto crossed = indexes_.find(point.IntersectedPathInstanceId);
            if (crossed == indexes_.end()) {
                Log::Information("Path {0} crosses path {1}, which leads nowhere", PathInScene(path.InstanceId),
                                 PathInScene(point.IntersectedPathInstanceId));
            } else Made(path).IntersectedPaths.push_back({crossed->second, point.Point, point.LocalNodeIndex});
        }
    }

    // The lane at its end.
    const TrafficNodeTempData& TargetOf(const PathTempSettingsData& path) const {
        const auto& target = entities_.Get<TrafficNodeScopeBakingData>(path.ConnectedScopeEntity);
        return (path.ConnectedRightLane ? target.RightLaneEntities : target.LeftLaneEntities)[path.ConnectedLaneIndex];
    }
    void FindNextPaths(const PathTempSettingsData& path) {
        for (const PathTempSettingsData& next : TargetOf(path).Paths)
            Made(path).NextConnectedPathsIndexes.push_back(next.GlobalPathIndex);
    }
    bool IsExit(const PathTempSettingsData& path) const {
        return path.Path.PathConnectionType == PathConnectionType::TrafficNode &&
               entities_.Get<TrafficNodeSettingsComponent>(TargetOf(path).Entity).TrafficNodeType ==
                   TrafficNodeType::DestroyVehicle;
    }

    // A path that joins another near its end goes on with what follows there.
    void Join(const PathTempSettingsData& path) {
        constexpr float Near = 5;
        const auto joined = indexes_.find(path.ConnectedPathInstanceId);
        const IntersectPathInfo* place = joined == indexes_.end() ? nullptr : CrossingWith(Made(path), joined->second);
        if (!place) {
            Log::Information(
                "Path '{0}' Connected path '{1}'. Path Point Connected path not found. Make sure that the "
                "path is connected to the correct lane index & last point aligned on connected path",
                PathInScene(path.InstanceId), PathInScene(path.ConnectedPathInstanceId));
            return;
        }
        const PathBlobData& other = paths_[joined->second];
        Made(path).ConnectedPathIndex = joined->second;
        if (DistanceSquared(other.RouteNodes.back().Position, place->IntersectPosition) < Near * Near)
            Made(path).NextConnectedPathsIndexes = other.NextConnectedPathsIndexes;
    }

    const EntityManager& entities_;
    const std::unordered_map<int, int>& indexes_ = entities_.Single<InstanceIdToGlobalIndexPathMap>().Paths;
    std::vector<const PathTempSettingsData*> sources_;  // by GlobalPathIndex
    std::vector<PathBlobData> paths_;
};

}  // namespace

// Fills in the graph that PathGraphEntityAuthoring put into the scene.
struct TrafficPathConversionSystem : System {
    Query<const TrafficNodeScopeBakingData> scopes_{Required};

    void OnCreate() override { RequireSingleton<PathGraph>(); }
    void OnUpdate() override {
        Entities().EditSingle<PathGraph>() = PathGraph(PathRelations(Entities()).Of(scopes_.Snapshot()));
    }
};
SYSTEM(TrafficPathConversionSystem).In<BakingGroup>().After<TrafficNodeConversionSystem>().WithWorld();

}  // namespace city
