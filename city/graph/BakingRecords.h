#pragma once

#include "city/core/EntityBinding.h"
#include "city/graph/PathGraph.h"
#include "engine/entities/Component.h"

#include <unordered_map>

// What the bakers of road objects leave for the baking systems. None of it is in the city that is played.
//
// An entity named here may be that of a scene object: ask BakerExtension::GetEntity for the one that carries its data.
namespace city {

// --- traffic nodes ---

// A waypoint at which cars may appear.
struct TempSubTrafficNodeData {
    city::Entity Entity;
    int LocalWaypointIndex = 0;
};
struct TempIntersectPointData {
    Vec3 Point{0, 0, 0};
    uint8_t LocalNodeIndex = NoRouteNode;
    int IntersectedPathInstanceId = 0;
};
// A path, on its way into the graph.
struct PathTempSettingsData {
    int InstanceId = 0;
    int GlobalPathIndex = -1;  // once TrafficNodeConversionSystem has run
    PathBlobData Path;         // its relations are still empty
    std::vector<TempIntersectPointData> IntersectPoints;
    std::vector<TempSubTrafficNodeData> SubNodes;
    Entity CustomLightEntity;  // a handler for this path alone

    // The lane at the end of the path. If it joins another path: the lane where the other path begins.
    Entity ConnectedScopeEntity;  // the traffic node's own
    bool ConnectedRightLane = true;
    int ConnectedLaneIndex = 0;
    int ConnectedPathInstanceId = 0;  // of the path that it joins; 0: none
};
struct TrafficNodeTempData {
    city::Entity Entity;  // the lane
    std::vector<PathTempSettingsData> Paths;
};

// On the traffic node's own entity.
struct TrafficNodeScopeBakingData : BuildTime {
    int TrafficNodeInstanceId = 0;
    Vec3 Position{0, 0, 0};
    int CrossWalkIndex = -1;  // once TrafficNodeConversionSystem has run
    bool IsOneWay = false;
    bool IsEndOfOneWay = false;
    std::vector<TrafficNodeTempData> RightLaneEntities;
    std::vector<TrafficNodeTempData> LeftLaneEntities;

    // Those from which traffic goes on from here.
    const std::vector<TrafficNodeTempData>& GetMainLaneEntities() const {
        return IsOneWay && IsEndOfOneWay ? LeftLaneEntities : RightLaneEntities;
    }
};

// On the traffic node's own entity: the indexes of the lanes that other bakers want watched.
struct WatchedLanesBakingData : BuildTime {
    std::vector<int> RightLanes;
    std::vector<int> LeftLanes;
};

// Where a traffic node belongs: on its own entity, and on its lanes and sub nodes once TrafficNodeConversionSystem has run.
struct TrafficNodeCrossroadRef : BuildTime {
    Entity RelatedCrossroadEntity;
    Entity RelatedSubCrossroadEntity;  // the part of a crossroad that is split into several segments

    bool SubCrossroad() const { return static_cast<bool>(RelatedSubCrossroadEntity); }
    Entity CurrentRelatedCrossroad() const { return SubCrossroad() ? RelatedSubCrossroadEntity : RelatedCrossroadEntity; }
};

// Once TrafficNodeConversionSystem has run: the paths of the graph by the scene objects that they are made from.
struct InstanceIdToGlobalIndexPathMap : BuildTime {
    std::unordered_map<int, int> Paths;
};

// --- crossroads ---

struct CrossroadBakingData : BuildTime {
    Vec3 Position{0, 0, 0};
    std::vector<Entity> TrafficNodeScopes;  // the traffic nodes' own entities
    bool HasInnerSubNodes = false;          // it is so large that cars may appear between its traffic nodes
};

// On each light handler's entity.
struct TrafficLightHandlerBakingData : BuildTime {
    Entity CrossroadEntity;  // the crossroad object's own; null: none
    int Id = 0;              // by which scene objects will find it; 0: not at all
    bool IsArrow = false;
};

// --- pedestrian nodes ---

struct PedestrianNodeBakingData : BuildTime {
    Entity LightEntity;             // its light handler object's; null: none
    Entity TrafficNodeScopeEntity;  // the traffic node that it belongs to; null: none
    Entity CrossroadEntity;         // in the end the segment that it lies in
    int PedestrianNodeInstanceId = 0;
    Vec3 Position{0, 0, 0};
};

// --- fixed routes ---

// What an element of a route stands for.
struct TrafficPublicRouteNodeTempData {
    Entity TrafficNodeScopeEntity;  // the own entity of the traffic node that the path leaves
    int PathInstanceId = 0;
    int SourceLaneIndex = 0;
    bool InitRotation = false;       // the element takes the lane's rotation
    bool RightPathDirection = true;  // an own lane of the node, else an external one
};
// On a route's entity: one entry for each FixedRouteNodeElement.
struct TrafficPublicRouteTempBakingData : BuildTime {
    std::vector<TrafficPublicRouteNodeTempData> RouteNodes;
};

// --- objects that load and unload with a segment ---

enum class SectionObjectType : int32_t {
    AttachToClosest,
    CreateNewIfNessesary,
    ProviderObject,
    CustomObject,
};
struct SectionObjectBakingData : BuildTime {
    city::SectionObjectType SectionObjectType = SectionObjectType::AttachToClosest;
    Entity RelatedObject;
    Vec3 Position{0, 0, 0};
    std::vector<Entity> ChildEntities;
};

}  // namespace city
