#include "city/transport/TrafficAreaAuthoring.h"

#include "city/graph/BakingRecords.h"
#include "city/transport/Components.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/scene/Describe.h"

#include <set>

namespace city {

struct TrafficNodeConversionSystem;
struct TrafficPathConversionSystem;

using NodePlaceType = TrafficAreaAuthoring::NodePlaceType;
using NodeSettingsData = TrafficAreaAuthoring::NodeSettingsData;
using NodeData = TrafficAreaAuthoring::NodeData;

RECORD(NodeSettingsData) { field("PlaceType", &NodeSettingsData::PlaceType); }
RECORD(NodeData) { field("Nodes", &NodeData::Nodes); }
COMPONENT(TrafficAreaAuthoring) {
    using T = TrafficAreaAuthoring;
    field("maxQueueCount", &T::maxQueueCount).Range(0, 1000).Help("The entrance locks when so many cars wait");
    field("maxSkipEnterOrderCount", &T::maxSkipEnterOrderCount)
        .Range(0, 1000)
        .Help("After so many cars have left, one that waits may enter; 0: only when no driver is inside");
    field("hasExitOrder", &T::hasExitOrder).Help("Parked cars leave one at a time");
    field("allowDuplicateNodes", &T::allowDuplicateNodes).Help("A node may have several roles");
    field("nodeSettingsDictionary", &T::nodeSettingsDictionary).Help("Which lanes of a node take the role");
    field("nodeData", &T::nodeData).Help("The nodes of each role");
}

bool TrafficAreaAuthoring::HasNode(const TrafficNode& node) const {
    return std::ranges::any_of(
        nodeData, [&](const auto& role) { return std::ranges::count(role.second.Nodes, &node, &Ref<TrafficNode>::Get) > 0; });
}

void TrafficAreaAuthoring::AddNode(TrafficNode& node, TrafficAreaNodeType role) {
    if (!allowDuplicateNodes) RemoveNode(node);
    std::vector<Ref<TrafficNode>>& nodes = nodeData[role].Nodes;
    if (std::ranges::count(nodes, &node, &Ref<TrafficNode>::Get) == 0) nodes.push_back(node);
}

void TrafficAreaAuthoring::RemoveNode(const TrafficNode& node) {
    for (auto& [role, data] : nodeData) std::erase_if(data.Nodes, [&](const Ref<TrafficNode>& one) { return one == &node; });
}

void TrafficAreaAuthoring::ClearNullNodes() {
    for (auto& [role, data] : nodeData) std::erase_if(data.Nodes, [](const Ref<TrafficNode>& one) { return !one; });
}

std::span<const Ref<TrafficNode>> TrafficAreaAuthoring::TryToGetNodes(TrafficAreaNodeType role) const {
    const NodeData* data = nodeData.Find(role);
    return data ? std::span(data->Nodes) : std::span<const Ref<TrafficNode>>();
}

NodePlaceType TrafficAreaAuthoring::GetNodePlace(TrafficAreaNodeType role) const {
    const NodeSettingsData* settings = nodeSettingsDictionary.Find(role);
    return settings ? settings->PlaceType : NodePlaceType::Default;
}

Entity TrafficAreas::Create(EntityManager& entities, int maxQueueCount, int maxSkipEnterOrderCount, bool hasExitOrder) {
    const Entity area = entities.Create(TrafficAreaTag(), TrafficAreaComponent{maxQueueCount, maxSkipEnterOrderCount});
    entities.Add(area, ComponentSet::Of<TrafficAreaEnterCarQueueElement, TrafficAreaExitCarQueueElement,
                                        TrafficAreaEnterNodeElement, TrafficAreaQueueNodeElement>());
    if (hasExitOrder) entities.Add<TrafficAreaHasExitParkingOrderTag>(area);
    const ComponentSet work = ComponentSet::Of<TrafficAreaProcessingEnterQueueTag, TrafficAreaProcessingExitQueueTag,
                                               TrafficAreaUpdateLockStateTag, TrafficAreaCarObserverEnabledTag>();
    entities.Add(area, work);
    for (const ComponentType* tag : work.Types()) entities.Switch(area, *tag, false);
    return area;
}

void TrafficAreas::AddLane(EntityManager& entities, Entity area, Entity lane, TrafficAreaNodeType role) {
    if (role == TrafficAreaNodeType::Enter) entities.Buffer<TrafficAreaEnterNodeElement>(area).Add({.NodeEntity = lane});
    if (role == TrafficAreaNodeType::Queue) entities.Buffer<TrafficAreaQueueNodeElement>(area).Add({.NodeEntity = lane});
    entities.Add(lane, TrafficAreaNode{role, area});
    entities.Add(
        lane,
        ComponentSet::Of<TrafficAreaEntryNodeComponent, TrafficAreaProcessEnteredNodeTag, TrafficNodeAvailableComponent>());
    entities.Switch<TrafficAreaProcessEnteredNodeTag>(lane, false);
}

struct TrafficAreaBakerTempBakingData : BuildTime {
    struct Node {
        Entity Scope;
        TrafficAreaNodeType Role;
        NodePlaceType Place;
    };
    std::vector<Node> Nodes;  // of a node with several roles, the last one counts
};

BAKER(TrafficAreaAuthoring) {
    using enum TrafficAreaNodeType;
    constexpr std::pair<TrafficAreaNodeType, const char*> Roles[] = {
        {Default, "default"}, {Enter, "enter"}, {Queue, "queue"}, {Exit, "exit"}};
    TrafficAreaBakerTempBakingData data;
    for (const auto& [role, name] : Roles) {
        const std::span<const Ref<TrafficNode>> nodes = authoring.TryToGetNodes(role);
        for (size_t i = 0; i < nodes.size(); ++i) {
            if (nodes[i]) data.Nodes.push_back({baker.Of(nodes[i], Place::None), role, authoring.GetNodePlace(role)});
            else Log::Information("Traffic Area {0}. Index {1} {2} node is null", authoring.Name(), i, name);
        }
    }
    baker.Add(TrafficAreas::Create(baker.Entities(), authoring.maxQueueCount, authoring.maxSkipEnterOrderCount,
                                   authoring.hasExitOrder),
              data);
}

// Gives the lanes their roles. An area comes and goes with its lanes if they all lie in one section, and else stays for good: a
// lane finds only what lies in its own section or in none.
struct TrafficAreaConversionSystem : System {
    Query<const TrafficAreaBakerTempBakingData> areas_{Required};

    void OnUpdate() override {
        for (const Entity area : areas_.Snapshot()) {
            std::set<SceneSection> sections;
            for (const auto& node : std::vector(Entities().Get<TrafficAreaBakerTempBakingData>(area).Nodes)) {
                for (const Entity lane : TakeLanes(node)) {
                    TrafficAreas::AddLane(Entities(), area, lane, node.Role);
                    const SceneSection* section = Entities().TryGet<SceneSection>(lane);
                    sections.insert(section ? *section : SceneSection());
                }
            }
            if (sections.size() == 1) Entities().Add(area, *sections.begin());
        }
    }

    // The paths behind a barrier are marked as such: the gate of the crossing before it must not count their room.
    std::vector<Entity> TakeLanes(const TrafficAreaBakerTempBakingData::Node& node) const {
        auto* scope = Entities().TryEdit<TrafficNodeScopeBakingData>(node.Scope);
        if (!scope) return {};
        const bool isLeft = node.Place == NodePlaceType::Default ? &scope->GetMainLaneEntities() == &scope->LeftLaneEntities
                                                                 : node.Place == NodePlaceType::ForceLeftLane;
        std::vector<Entity> lanes;
        for (TrafficNodeTempData& lane : isLeft ? scope->LeftLaneEntities : scope->RightLaneEntities) {
            lanes.push_back(lane.Entity);
            if (node.Role != TrafficAreaNodeType::Queue) continue;
            for (PathTempSettingsData& path : lane.Paths) path.Path.Options |= PathOptions::BehindBarrier;
        }
        return lanes;
    }
};
SYSTEM(TrafficAreaConversionSystem)
    .In<BakingGroup>()
    .After<TrafficNodeConversionSystem>()
    .Before<TrafficPathConversionSystem>()
    .WithWorld();

}  // namespace city
