#include "city/graph/BakingRecords.h"
#include "city/graph/LightTriggers.h"
#include "city/graph/TrafficNodes.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/Path.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

namespace city {
namespace {

// Makes an entity of each lane and each waypoint at which cars may appear, and notes the paths that leave the lanes. What
// is broken is reported and left out.
class TrafficNodeBaking {
public:
    TrafficNodeBaking(Baker& baker, const TrafficNode& node) : baker_(baker), node_(node) {}

    void Run() {
        if (!node_.trafficLightCrossroad)
            Log::Information("WARNING! Traffic node '{0}' TrafficLightCrossroad is null", PathInScene(node_));
        node_.CheckForNullPaths();
        if (node_.trafficNodeType == TrafficNodeType::TriggerLight && !node_.Owner().Get<TrafficNodeLightTriggerAuthoring>()) {
            Log::Information(
                "WARNING! {} is of type 'TriggerLight', but doesn't have the required 'TrafficNodeLightTriggerAuthoring' component",
                Header());
        }
        CheckSide(false, node_.HasRightLanes());
        CheckSide(true, node_.HasLeftLanes());

        TrafficNodeScopeBakingData scope;
        scope.TrafficNodeInstanceId = node_.InstanceId();
        scope.Position = node_.Owner().Position();
        scope.IsOneWay = node_.isOneWay;
        scope.IsEndOfOneWay = node_.isEndOfOneWay;
        for (int lane = 0; lane < node_.GetLaneCount(false); ++lane) scope.RightLaneEntities.push_back(MakeLane(lane, false));
        for (int lane = 0; lane < node_.GetLaneCount(true); ++lane) scope.LeftLaneEntities.push_back(MakeLane(lane, true));

        const Entity self = baker_.Self(Place::None);
        TrafficNodeCrossroadRef crossroad;
        crossroad.RelatedCrossroadEntity = baker_.Of(node_.trafficLightCrossroad, Place::None);
        baker_.Add(self, scope, crossroad);
    }

private:
    std::string Header() const { return fmt::format("TrafficNode: {0}", PathInScene(node_)); }

    void CheckSide(bool external, bool shallExist) const {
        if (!shallExist && !node_.Lanes(external).empty())
            Log::Information("WARNING! {} has invalid {} lanes", Header(), external ? "left" : "right");
    }

    TrafficNodeTempData MakeLane(int laneIndex, bool external) {
        const int side = external ? -1 : 1;
        const LaneArray* lane = node_.TryToGetLaneData(laneIndex, external);

        TrafficNodeSettingsComponent settings;
        settings.TrafficNodeType = node_.trafficNodeType;
        settings.LaneDirectionSide = side;
        settings.LaneIndex = laneIndex;
        settings.ChanceToSpawn = node_.chanceToSpawn;
        settings.Weight = node_.weight;
        settings.CustomAchieveDistance = node_.customAchieveDistance;
        settings.HasCrosswalk = node_.hasCrosswalk;
        // Cars that appear on a lit crossing would stand in everybody's way.
        const TrafficLightCrossroad* crossroad = node_.trafficLightCrossroad.Get();
        settings.AllowedRouteRandomizeSpawning = external || !crossroad || !crossroad->HasLights();

        TrafficNodeTempData made;
        made.Entity = MakeNode(TrafficNodeExtension::GetLanePosition(node_, laneIndex, external),
                               TrafficNodeExtension::GetNodeRotation(node_, side), settings, lane ? lane->UniqueID : 0);
        if (node_.HasLight(side)) {
            baker_.Entities().Edit<TrafficNodeComponent>(made.Entity).LightEntity =
                baker_.Of(node_.trafficLightHandler, Place::None);
        }
        if (!lane) {
            // A side without any lane has been named, if it should have some.
            if (!node_.Lanes(external).empty() && !node_.IgnoreEmptyLanes())
                Log::Information("{} doesn't have {} lane index", Header(), laneIndex);
            return made;
        }
        for (const Ref<Path>& path : lane->paths)
            if (path && TrafficNodeExtension::ExpectSource(node_, *path)) AddPath(made.Paths, *path, settings);
        return made;
    }

    Entity MakeNode(const Vec3& position, const Quat& rotation, const TrafficNodeSettingsComponent& settings, int id) {
        const Entity node = TrafficNodes::Create(baker_.Entities(), position, rotation, settings);
        EntityIDBakingData binding;
        binding.Value = id;
        if (id) baker_.Add(node, binding);
        return node;
    }

    void AddPath(std::vector<PathTempSettingsData>& paths, const Path& path, const TrafficNodeSettingsComponent& lane) {
        PathTempSettingsData made;
        made.InstanceId = path.InstanceId();
        if (!SetTarget(made, path) || !SetWaypoints(made.Path, path)) return;

        made.Path.PathLength = path.pathLength;
        made.Path.SourceLaneIndex = lane.LaneIndex;
        made.Path.Priority = path.priority;
        made.Path.PathCurveType = path.pathCurveType;
        made.Path.PathRoadType = path.pathRoadType;
        made.Path.PathConnectionType = path.pathConnectionType;
        made.Path.TrafficGroup = path.TrafficGroup();
        if (path.rail) made.Path.Options = made.Path.Options | PathOptions::Rail;
        if (path.EnterOfCrossroad()) made.Path.Options = made.Path.Options | PathOptions::EnterOfCrossroad;
        if (LeadsBackIntoLoop(path)) made.Path.Options = made.Path.Options | PathOptions::BackIntoLoop;
        if (path.customLightHandler && path.customLightHandler->HasCustomLight(path))
            made.CustomLightEntity = baker_.Of(path.customLightHandler, Place::None);

        for (const IntersectPointInfo& crossing : path.intersects) {
            if (!crossing.IntersectedPath) {
                Log::Information("Path '{0}' intersected path is null", PathInScene(path));
                continue;
            }
            const int nodeCount = std::min(static_cast<int>(path.wayPoints.size()), static_cast<int>(NoRouteNode));
            const bool hasNode = crossing.LocalNodeIndex >= 0 && crossing.LocalNodeIndex < nodeCount;
            made.IntersectPoints.push_back(
                {.Point = crossing.GetIntersectPoint(path),
                 .LocalNodeIndex = static_cast<uint8_t>(hasNode ? crossing.LocalNodeIndex : NoRouteNode),
                 .IntersectedPathInstanceId = crossing.IntersectedPath->InstanceId()});
        }
        AddSubNodes(made.SubNodes, path, lane);
        paths.push_back(std::move(made));
    }

    // False when the path leads nowhere.
    bool SetTarget(PathTempSettingsData& made, const Path& path) const {
        const TrafficNode* target = path.connectedTrafficNode.Get();
        if (path.pathConnectionType == PathConnectionType::PathPoint) {
            const Path* joined = path.connectedPath.Get();
            target = joined ? joined->sourceTrafficNode.Get() : nullptr;
            if (target) {
                made.ConnectedPathInstanceId = joined->InstanceId();
                made.ConnectedRightLane = !joined->IsExternal();
                made.ConnectedLaneIndex = joined->SourceLaneIndex();
            }
        } else if (target) {
            made.ConnectedRightLane = !path.EndsInExternalLane();
            made.ConnectedLaneIndex = path.connectedLaneIndex;
        }
        made.ConnectedScopeEntity = baker_.Of(target, Place::None);
        if (made.ConnectedScopeEntity) return true;
        Log::Information("WARNING! Path '{0}' leads nowhere", PathInScene(path));
        return false;
    }

    // False when the path has lost its shape.
    bool SetWaypoints(PathBlobData& made, const Path& path) const {
        for (const Ref<PathNode>& waypoint : path.wayPoints) {
            if (!waypoint) break;
            made.RouteNodes.push_back(
                {.Position = waypoint->Owner().Position(),
                 .SpeedLimit = waypoint->SpeedLimitMs(),
                 .ForwardNodeDirection = !waypoint->backwardDirection,
                 .TrafficGroup = waypoint->customGroup ? waypoint->CustomGroupType() : path.TrafficGroup()});
            if (waypoint->customGroup) made.Options = made.Options | PathOptions::HasCustomNode;
        }
        if (made.RouteNodes.size() >= 2 && made.RouteNodes.size() == path.wayPoints.size()) return true;
        Log::Information("Path '{0}' Waypoint index '{1}' is null", PathInScene(path), made.RouteNodes.size());
        return false;
    }

    void AddSubNodes(std::vector<TempSubTrafficNodeData>& subNodes, const Path& path,
                     const TrafficNodeSettingsComponent& lane) {
        TrafficNodeSettingsComponent settings;
        settings.LaneDirectionSide = lane.LaneDirectionSide;
        settings.LaneIndex = lane.LaneIndex;
        settings.ChanceToSpawn = lane.ChanceToSpawn;
        path.IterateWaypoints([&](PathNode& waypoint, int index) {
            if (!waypoint.spawnNode) return;
            const SceneObject& place = waypoint.Owner();
            subNodes.push_back({MakeNode(place.Position(), place.Rotation(), settings, waypoint.uniqueId), index});
        });
    }

    Baker& baker_;
    const TrafficNode& node_;
};

}  // namespace

BAKER(TrafficNode) { TrafficNodeBaking(baker, authoring).Run(); }

}  // namespace city
