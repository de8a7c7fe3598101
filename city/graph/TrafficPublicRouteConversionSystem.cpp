#include "city/graph/BakingRecords.h"
#include "city/graph/RouteComponents.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/PathInScene.h"

namespace city {

struct TrafficPathConversionSystem;

// A route's baker names scene objects. This puts the lanes and the paths of the graph in their place.
struct TrafficPublicRouteConversionSystem : System {
    Query<const TrafficPublicRouteTempBakingData, const FixedRouteNodeElement> routes_{Required};

    void OnUpdate() override {
        for (const Entity route : routes_.Snapshot()) {
            const auto& sources = Entities().Get<TrafficPublicRouteTempBakingData>(route).RouteNodes;
            auto&& elements = Entities().Buffer<FixedRouteNodeElement>(route);
            for (int i = 0; i < std::ssize(sources) && i < std::ssize(elements); ++i) Complete(elements[i], sources[i]);
        }
    }

    void Complete(FixedRouteNodeElement& element, const TrafficPublicRouteNodeTempData& source) {
        const auto* scope = Entities().TryGet<const TrafficNodeScopeBakingData>(source.TrafficNodeScopeEntity);
        if (!scope) {
            Log::Information("TrafficPublicRouteConversionSystem. Converted path {0} doesn't have TrafficNodeScope component",
                             PathInScene(source.PathInstanceId));
            return;
        }
        const auto& paths = Entities().Single<InstanceIdToGlobalIndexPathMap>().Paths;
        const auto path = paths.find(source.PathInstanceId);
        if (path == paths.end()) return;
        element.PathKey = path->second;
        element.TrafficNodeEntity = FindLane(*scope, source);
        if (source.InitRotation && element.TrafficNodeEntity)
            element.Rotation = Entities().Get<LocalToWorld>(element.TrafficNodeEntity).Rotation;
    }

    static Entity FindLane(const TrafficNodeScopeBakingData& scope, const TrafficPublicRouteNodeTempData& source) {
        const auto& lanes = source.RightPathDirection ? scope.RightLaneEntities : scope.LeftLaneEntities;
        if (source.SourceLaneIndex >= 0 && source.SourceLaneIndex < std::ssize(lanes))
            return lanes[source.SourceLaneIndex].Entity;
        Log::Information("TrafficPublicRouteConversionSystem {}LaneEntity not found. LaneCount {} LaneIndex {} TrafficNode {}",
                         source.RightPathDirection ? "Right" : "Left", lanes.size(), source.SourceLaneIndex,
                         PathInScene(scope.TrafficNodeInstanceId));
        return {};
    }
};
SYSTEM(TrafficPublicRouteConversionSystem).In<BakingGroup>().After<TrafficPathConversionSystem>().WithWorld();

}  // namespace city
