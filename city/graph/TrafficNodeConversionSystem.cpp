#include "city/core/BakerExtension.h"
#include "city/core/HashMapHelper.h"
#include "city/graph/BakingRecords.h"
#include "city/graph/Components.h"
#include "city/graph/Configs.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/PathInScene.h"

namespace city {

struct TrafficLightConversionSystem;
struct TrafficSectionConversionSystem;

namespace {

template <typename Reference>
auto ConfigOf(const EntityManager& entities) {
    const Reference* reference = entities.TrySingle<Reference>();
    using Config = std::remove_cvref_t<decltype(*reference->Config)>;
    return reference ? *reference->Config : Config();
}

// Numbers the paths, and leads them from lane to lane.
// It holds references into the records of the scopes while it adds components to lanes and sub nodes. That moves these only:
// a scope gets none here, and lies in no table with them.
class TrafficNodeConversion {
public:
    explicit TrafficNodeConversion(EntityManager& entities) : entities_(entities) {}

    void Run(std::span<const Entity> scopes) {
        int crosswalks = 0;
        for (const Entity scope : scopes) ForLanes(scope, [&](TrafficNodeTempData& lane) { RemoveLostPaths(lane); });
        for (const Entity scope : scopes) {
            auto& data = entities_.Edit<TrafficNodeScopeBakingData>(scope);
            data.CrossWalkIndex = crosswalks++;
            ForLanes(scope, [&](TrafficNodeTempData& lane) {
                FinishLane(lane.Entity, data);
                Settle(lane.Entity, scope, false);
                for (const PathTempSettingsData& path : lane.Paths)
                    for (const TempSubTrafficNodeData& subNode : path.SubNodes) Settle(subNode.Entity, scope, true);
            });
        }
        // Paths lead to lanes that have all settled by now.
        for (const Entity scope : scopes) {
            ForLanes(scope, [&](TrafficNodeTempData& lane) {
                for (PathTempSettingsData& path : lane.Paths) Connect(lane.Entity, path);
            });
        }
        for (const Entity scope : scopes) WatchLanes(scope);
        entities_.Create(paths_);
        if (entities_.HasSingle<RoadStatConfig>()) WriteStatistics(entities_.EditSingle<RoadStatConfig>());
    }

private:
    template <typename Visit>
    void ForLanes(Entity scope, Visit visit) {
        auto& data = entities_.Edit<TrafficNodeScopeBakingData>(scope);
        for (auto* side : {&data.RightLaneEntities, &data.LeftLaneEntities})
            for (TrafficNodeTempData& lane : *side) visit(lane);
    }

    // The lane where a path ends; null when its traffic node has no such lane.
    const TrafficNodeTempData* TargetOf(const PathTempSettingsData& path) const {
        const auto* scope = entities_.TryGet<TrafficNodeScopeBakingData>(path.ConnectedScopeEntity);
        if (!scope) return nullptr;
        const auto& lanes = path.ConnectedRightLane ? scope->RightLaneEntities : scope->LeftLaneEntities;
        const bool exists = path.ConnectedLaneIndex >= 0 && path.ConnectedLaneIndex < static_cast<int>(lanes.size());
        return exists ? &lanes[path.ConnectedLaneIndex] : nullptr;
    }
    void RemoveLostPaths(TrafficNodeTempData& lane) {
        std::erase_if(lane.Paths, [&](const PathTempSettingsData& path) {
            if (TargetOf(path)) return false;
            Log::Information("Path {0} leads to lane {1} of a traffic node that has no such lane", PathInScene(path.InstanceId),
                             path.ConnectedLaneIndex);
            for (const TempSubTrafficNodeData& subNode : path.SubNodes) entities_.Destroy(subNode.Entity);
            return true;
        });
    }

    void FinishLane(Entity lane, const TrafficNodeScopeBakingData& scope) {
        auto& settings = entities_.Edit<TrafficNodeSettingsComponent>(lane);
        if (settings.TrafficNodeType != TrafficNodeType::Default) {
            const auto isIn = [type = settings.TrafficNodeTypeFlag()](int flags) { return (type & flags) != 0; };
            settings.AllowedRouteRandomizeSpawning &= isIn(rules_.IsAvailableForRouteRandomizeSpawningFlags);
            settings.IsAvailableForSpawn = isIn(rules_.IsAvailableForSpawnFlags);
            settings.IsAvailableForSpawnTarget = isIn(rules_.IsAvailableForSpawnTargetFlags);
            // People board in the lane at their kerb. Buses in the other ones find no place there, and pass the stop.
            const std::vector<TrafficNodeTempData>& lanes = scope.GetMainLaneEntities();
            const bool isAside = settings.TrafficNodeType == TrafficNodeType::TrafficPublicStop &&
                                 (lanes.empty() || lane != lanes.back().Entity);
            entities_.Edit<TrafficNodeCapacityComponent>(lane).Capacity = isIn(rules_.LinkedNodeFlags) && !isAside ? 1 : -1;
        }

        auto& node = entities_.Edit<TrafficNodeComponent>(lane);
        if (!node.LightEntity) return;
        node.LightEntity = BakerExtension::GetEntity(entities_, node.LightEntity);
        if (const auto* light = entities_.TryGet<LightHandlerComponent>(node.LightEntity)) {
            node.CrossRoadIndex = light->CrossRoadIndex;
            return;
        }
        Log::Information(
            "TrafficNode {0} has a TrafficLightHandler without lights. Make sure that it is enabled & assigned to "
            "TrafficLightCrossroad",
            PathInScene(scope.TrafficNodeInstanceId));
        node.LightEntity = {};
    }

    void WatchLanes(Entity scope) {
        const auto* watched = entities_.TryGet<const WatchedLanesBakingData>(scope);
        if (!watched) return;
        const auto& node = entities_.Get<TrafficNodeScopeBakingData>(scope);
        for (const int lane : watched->RightLanes)
            entities_.Add<TrafficNodeAvailableComponent>(node.RightLaneEntities[lane].Entity);
        for (const int lane : watched->LeftLanes)
            entities_.Add<TrafficNodeAvailableComponent>(node.LeftLaneEntities[lane].Entity);
    }

    // The lane or sub node joins its segment, and will load and unload with it.
    void Settle(Entity node, Entity scope, bool isSubNode) {
        TrafficNodeCrossroadRef home = entities_.Get<TrafficNodeCrossroadRef>(node);
        if (!home.CurrentRelatedCrossroad()) home = entities_.Get<TrafficNodeCrossroadRef>(scope);
        const Entity segment = BakerExtension::GetEntity(entities_, home.CurrentRelatedCrossroad());
        entities_.Set(node, home);
        entities_.Add(node, cullComponents_);
        if (entities_.Has<SegmentTrafficNodeData>(segment))
            entities_.Buffer<SegmentTrafficNodeData>(segment).Add({.Entity = node, .SubNode = isSubNode});
        if (const SceneSection* section = entities_.TryGet<SceneSection>(segment)) entities_.Add(node, SceneSection(*section));
        ++statistics_.TrafficNodeTotal;
    }

    void Connect(Entity lane, PathTempSettingsData& path) {
        path.GlobalPathIndex = pathCount_++;
        paths_.Paths.emplace(path.InstanceId, path.GlobalPathIndex);

        const Entity target = TargetOf(path)->Entity;
        const auto add = [&](Entity from, int startNode, Entity next, Entity light) {
            const PathConnectionElement element{.GlobalPathIndex = path.GlobalPathIndex,
                                                .ConnectedHash = Link(from, target),
                                                .ConnectedSubHash = Link(from, next),
                                                .StartLocalNodeIndex = startNode,
                                                .ConnectedNodeEntity = target,
                                                .ConnectedSubNodeEntity = next,
                                                .CustomLightEntity = light};
            entities_.Buffer<PathConnectionElement>(from).Add(element);
        };
        const std::vector<TempSubTrafficNodeData>& subNodes = path.SubNodes;
        add(lane, 0, subNodes.empty() ? Entity() : subNodes[0].Entity,
            BakerExtension::GetEntity(entities_, path.CustomLightEntity));
        for (size_t i = 0; i < subNodes.size(); ++i) {
            add(subNodes[i].Entity, subNodes[i].LocalWaypointIndex, i + 1 < subNodes.size() ? subNodes[i + 1].Entity : target,
                {});
        }
    }

    // The key by which streaming finds the target; -1 when both are always there together.
    int Link(Entity from, Entity to) {
        const auto sectionOf = [&](Entity node) {
            const SceneSection* section = entities_.TryGet<SceneSection>(node);
            return section ? section->Section : 0;
        };
        if (!to || sectionOf(from) == sectionOf(to)) return -1;
        MarkDynamic(from, ConnectionType::StreamingConnection);
        return MarkDynamic(to, ConnectionType::ExternalStreamingConnection);
    }
    int MarkDynamic(Entity node, ConnectionType type) {
        if (!entities_.Has<TrafficNodeDynamicConnection>(node)) {
            const Vec3 place = Flat(entities_.Get<LocalToWorld>(node).Position);
            entities_.Add(node, TrafficNodeDynamicConnection{
                                    .PositionHash = HashMapHelper::GetHashMapPosition(place, streaming_.NodeCellSize)});
            ++statistics_.TrafficNodeStreamingTotal;
        }
        auto& connection = entities_.Edit<TrafficNodeDynamicConnection>(node);
        if (!connection.Has(type)) {
            connection.ConnectionType = connection.ConnectionType | type;
            ++(type == ConnectionType::StreamingConnection ? statistics_.TrafficNodeDynamicStreaming
                                                           : statistics_.TrafficNodePassiveConnection);
        }
        return connection.PositionHash;
    }

    void WriteStatistics(RoadStatConfig& all) const {
        const int pedestrianNodes = all.PedestrianNodeTotal;
        all = statistics_;
        all.PedestrianNodeTotal = pedestrianNodes;
    }

    EntityManager& entities_;
    const TrafficRoadConfig rules_ = ConfigOf<TrafficRoadConfigReference>(entities_);
    const RoadStreamingConfig streaming_ = ConfigOf<RoadStreamingConfigReference>(entities_);
    const ComponentSet cullComponents_ =
        CullComponentsExtension::GetComponentSet(ConfigOf<CitySpawnConfigReference>(entities_).TrafficNodeStateList);
    int pathCount_ = 0;
    InstanceIdToGlobalIndexPathMap paths_;
    RoadStatConfig statistics_;
};

}  // namespace

struct TrafficNodeConversionSystem : System {
    Query<const TrafficNodeScopeBakingData> scopes_{Required};

    void OnUpdate() override { TrafficNodeConversion(Entities()).Run(scopes_.Snapshot()); }
};
SYSTEM(TrafficNodeConversionSystem)
    .In<BakingGroup>()
    .After<TrafficSectionConversionSystem, TrafficLightConversionSystem>()
    .WithWorld();

}  // namespace city
