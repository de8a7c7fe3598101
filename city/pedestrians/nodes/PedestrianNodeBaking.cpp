// Pedestrian nodes become entities. Until the last step, a connection may name a scene object's entity in place of its node's.
#include "city/core/BakerExtension.h"
#include "city/graph/BakingRecords.h"
#include "city/graph/Components.h"
#include "city/graph/Configs.h"
#include "city/pedestrians/Components.h"
#include "city/road/PedestrianNode.h"
#include "city/road/PedestrianNodeSettings.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficNode.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/PathInScene.h"

namespace city {

struct TrafficSectionConversionSystem;

// On the last sub node of a walkway that goes both ways, whose far end still leads straight back.
struct PedestrianSubNodeBakingData : BuildTime {
    // SourceEntity is the node that made the sub nodes and is a node's entity already.
    // TargetEntity comes straight from the baker and may still be the scene object's, so it has to
    // go through NodeOf before its connections are read.
    Entity SourceEntity;
    Entity TargetEntity;
};

namespace {

// NoteSurroundings logs a node of these types that has no traffic node, and LinkToLane does not
// let a later node take the lane's exit from one.
bool NeedsLane(PedestrianNodeType type) {
    return type == PedestrianNodeType::CarParking || type == PedestrianNodeType::TrafficPublicStopStation;
}

int CountSubNodes(const PedestrianNode& from, const PedestrianNode& to) {
    // The count belongs to one direction, so FirstNodeTowards asks both ends and takes the larger.
    // Missing data gives 0 and a negative count passes through; neither makes sub nodes.
    const CustomConnectionData* data = from.TryToGetConnectionData(&to);
    constexpr int Most = 1000;  // a mistyped count must not use up the scene's entities
    return data ? std::min(data->SubNodeCount, Most) : 0;
}

// Which end makes the sub nodes of a walkway that goes both ways. Their ids would not do: those differ from load to load.
bool ComesFirst(const PedestrianNode& one, const PedestrianNode& other) {
    // Compared by x, then z, then y: of (3, 0, 5) and (3, 0, 8) the first wins by its z. Both ends
    // must never get true, or the walkway would get two sets of sub nodes. Nodes at the very same
    // place both get false and are joined directly.
    const Vec3 here = one.Owner().Position(), there = other.Owner().Position();
    return std::tie(here.x, here.z, here.y) < std::tie(there.x, there.z, there.y);
}

class NodeBaking {
public:
    NodeBaking(Baker& baker, const PedestrianNode& node) : baker_(baker), entities_(baker.Entities()), node_(node) {}

    // The entity has to exist before the other steps, which all write to self_. AddConnections
    // also writes the node's settings, because the sum of the weights is known only there.
    void Run() {
        const SceneObject& object = node_.Owner();
        self_ = Create(object.Position(), object.Rotation());
        // Bakers of other nodes can name only the scene object, so its entity keeps this link to
        // the node made here.
        baker_.Add(baker_.Self(Place::None), BakerEntityRef{.LinkedEntity = self_});
        if (node_.uniqueId != 0) baker_.Add(self_, EntityIDBakingData{.Value = node_.uniqueId});
        if (node_.canSpawnInView) baker_.Add<NodeCanSpawnInVisionTag>(self_);
        NoteSurroundings();
        AddCapacity();
        AddWhatItsTypeNeeds();
        AddConnections();
    }

private:
    // With all that every node has, at once: a city has tens of thousands of them.
    Entity Create(const Vec3& position, const Quat& rotation) {
        // Put together on the first call and shared by all nodes and sub nodes after it. A
        // component that only some nodes need belongs in the later steps instead.
        static const ComponentSet components = [] {
            ComponentSet set = CullComponentsExtension::GetComponentSet();
            const ComponentSet own =
                ComponentSet::Of<NodeSettingsComponent, NodeCapacityComponent, NodeLightSettingsComponent,
                                 NodeConnectionDataElement, PedestrianNodeBakingData, LocalTransform, LocalToWorld>();
            for (const ComponentType* type : own.Types()) set.Add(*type);
            return set;
        }();
        const Entity made = entities_.Create(components);
        entities_.Set(made, LocalTransform{.Position = position, .Rotation = rotation});
        entities_.Set(made, LocalToWorld{.Position = position, .Rotation = rotation});
        // Holds for nodes without a lane; LinkToLane replaces it with what the lane says.
        entities_.Set(made, NodeLightSettingsComponent{.HasCrosswalk = true});
        // Sub nodes keep just this position, with no light or traffic node. For the node itself
        // NoteSurroundings writes the whole component again.
        entities_.Edit<PedestrianNodeBakingData>(made).Position = position;
        return made;
    }

    // Sub nodes get these settings too, so they take width, height and spawn chance from the node
    // that makes them. Only the type and the sum of weights are their own.
    NodeSettingsComponent Settings(PedestrianNodeType type, float sumWeight) const {
        return {.NodeType = type,
                .NodeShapeType = node_.pedestrianNodeShapeType,
                .Weight = node_.priorityWeight,
                .SumWeight = sumWeight,
                .CustomAchieveDistance = node_.customAchieveDistance,
                .CanSpawnInVision = node_.canSpawnInView,
                .ChanceToSpawn = node_.chanceToSpawn,
                .MaxPathWidth = node_.maxPathWidth,
                .Height = node_.Height(),
                .HasMovementRandomOffset = node_.hasMovementRandomOffset};
    }

    void NoteSurroundings() {
        PedestrianNodeBakingData data{.LightEntity = baker_.Of(node_.relatedTrafficLightHandler, Place::None),
                                      .TrafficNodeScopeEntity = baker_.Of(node_.connectedTrafficNode, Place::None),
                                      .PedestrianNodeInstanceId = node_.InstanceId(),
                                      .Position = node_.Owner().Position()};
        // The crossroad is looked up only for a node that names neither a light nor a traffic
        // node.
        if (!data.LightEntity && !data.TrafficNodeScopeEntity)
            data.CrossroadEntity = baker_.Of(node_.Owner().GetInParents<TrafficLightCrossroad>(), Place::None);
        entities_.Set(self_, data);
        if (!data.TrafficNodeScopeEntity && NeedsLane(node_.pedestrianNodeType)) {
            Log::Information("Node '{0}' Type '{1}' doesn't have linked traffic node", PathInScene(node_),
                             node_.PredefinedCapacity() ? "CarParking" : "TrafficPublicStopStation");
        }
    }

    // A parking place has its one place free only while a car stands there.
    void AddCapacity() {
        const int free = node_.Capacity();
        // With a Capacity() of 0, a node with predefined capacity gets {1, 0} and another one {0,
        // 0}. A negative capacity is stored as it is but leaves out the tag below, while 0 still
        // gets it.
        entities_.Set(self_, NodeCapacityComponent{node_.PredefinedCapacity() ? 1 : free, free});
        if (free >= 0) baker_.Add<NodeHasCapacityOptionTag>(self_);
    }

    void AddWhatItsTypeNeeds() {
        switch (node_.pedestrianNodeType) {
            case PedestrianNodeType::Sit:
                return AddSeats();
            case PedestrianNodeType::Idle:
                return AddIdleTimes<PedestrianNodeIdleSettings>();
            case PedestrianNodeType::TalkArea:
                return AddTalkArea(node_.CurrentPedestrianNodeAreaSettings);
            case PedestrianNodeType::TrafficPublicStopStation:
                baker_.Add(self_, ComponentSet::Of<WaitQueueElement, WaitQueueComponent, NodeProcessWaitQueueTag>());
                // The tag is added but starts switched off, so a new station does not count as
                // having a queue to work on.
                entities_.Switch<NodeProcessWaitQueueTag>(self_, false);
                return AddIdleTimes<PedestrianNodeStopStationSettings>();
            default:
                return;
        }
    }

    template <typename T>
    void AddIdleTimes() {
        // Settings on the scene object win; without them the limits that T itself declares are
        // used, so each kind of node can have its own usual times.
        const T* own = node_.Owner().Get<T>();
        const Vec2 times = own ? own->idleDuration : Vec2(T::MIN_IDLE_TIME, T::MAX_IDLE_TIME);
        baker_.Add(self_, NodeIdleComponent{times.x, times.y});
    }

    void AddSeats() {
        const PedestrianNodeSeatSettings usual;
        const auto* own = node_.Owner().Get<PedestrianNodeSeatSettings>();
        const PedestrianNodeSeatSettings& seats = own ? *own : usual;
        // A negative capacity becomes 0 seats, since the buffer below is resized to this number
        // and holds one element for each seat.
        const int count = std::max(node_.Capacity(), 0);
        baker_.Add(self_, NodeSeatSettingsComponent{.InitialPosition = node_.Owner().Position(),
                                                    .InitialRotation = node_.Owner().Rotation(),
                                                    .SeatsCount = count,
                                                    .BaseOffset = seats.baseOffset,
                                                    .SeatOffset = seats.seatOffset,
                                                    .EnterSeatOffset = seats.enterSeatOffset,
                                                    .SeatHeight = seats.seatHeight});
        entities_.AddBuffer<BenchSeatElement>(self_).Resize(count);
    }

    void AddTalkArea(const PedestrianNodeAreaSettings& area) {
        baker_.Add(self_, ComponentSet::Of<CustomSpawnerTag, NodeTalkAreaTag, NodeAreaSpawnedTag, NodeAreaSpawnRequestedTag>());
        // Both tags are present but off: nothing has been spawned or asked for yet.
        entities_.Switch<NodeAreaSpawnedTag>(self_, false);
        entities_.Switch<NodeAreaSpawnRequestedTag>(self_, false);
        baker_.Add(self_, SpawnAreaComponent{area.areaShapeType, area.areaSize, area.minSpawnCount, area.maxSpawnCount});
        baker_.Add(self_, TalkAreaSettingsComponent{area.unlimitedTalkTime, area.minTalkTime, area.maxTalkTime});
    }

    void AddConnections() {
        // Connections store running totals, not single weights. Neighbours of weight 1, 2 and 1
        // are stored as 1, 3 and 4, and the node's SumWeight becomes 4, so the order in which they
        // are added matters.
        float sum = 0;
        bool listsAny = false;
        node_.IterateConnectedNodes([&](const PedestrianNode& other) {
            // Set before the checks, so the message below is about nodes that list no neighbour at
            // all, not about those whose neighbours were all turned down.
            listsAny = true;
            if (!node_.HasConnection(&other) || !node_.CheckConnection(other)) return;
            // The weight is added only once there is a target; a neighbour without an entity
            // leaves no gap in the totals.
            if (const Entity target = FirstNodeTowards(other)) Connect(self_, target, sum += other.priorityWeight);
        });
        const PedestrianNodeType type = node_.pedestrianNodeType;
        entities_.Set(self_, Settings(type, sum));
        if (!listsAny && type != PedestrianNodeType::TalkArea && type != PedestrianNodeType::TrafficPublicEntry)
            Log::Information("PedestrianNode {0} doesn't have connections", PathInScene(node_));
    }

    void Connect(Entity from, Entity to, float sumWeight) {
        entities_.Buffer<NodeConnectionDataElement>(from).Add({.ConnectedEntity = to, .SumWeight = sumWeight});
    }

    // The other node, or the first of the sub nodes on the way.
    Entity FirstNodeTowards(const PedestrianNode& other) {
        const Entity target = baker_.Of(&other, Place::None);
        const bool isOneWay = node_.IsOneWayConnection(other);
        // Both ends come to the same number this way, even if only one of them holds it.
        const int count = std::max(CountSubNodes(node_, other), CountSubNodes(other, node_));
        // On a walkway that goes both ways, the end that does not come first connects straight to
        // the other node for now. PedestrianSubNodeConversionSystem turns that connection to the
        // last sub node later.
        if (!target || count <= 0 || !(isOneWay || ComesFirst(node_, other))) return target;

        // With a count of 2 the chain is self, s0, s1, target. The loop below visits s0 and s1
        // only: s0 leads to s1, s1 to the target and, if the way goes back, s1 to s0 and s0 to
        // self.
        std::vector<Entity> chain{self_};
        for (int i = 0; i < count; ++i)
            chain.push_back(Create(node_.GetSubNodePosition(other.Owner().Position(), i, count), Identity));
        chain.push_back(target);

        // Running totals again: with weights 2 for the other node and 1 for this one, the way on
        // is stored as 2 and the way back as 3. One way only, the sum is 2.
        const float sum = other.priorityWeight + (isOneWay ? 0 : node_.priorityWeight);
        for (size_t i = 1; i + 1 < chain.size(); ++i) {
            entities_.Set(chain[i], Settings(PedestrianNodeType::Default, sum));
            Connect(chain[i], chain[i + 1], other.priorityWeight);
            if (!isOneWay) Connect(chain[i], chain[i - 1], sum);
        }
        // The second to last entry is the last sub node. It cannot be self_, as count is at least
        // 1 here.
        if (!isOneWay)
            baker_.Add(chain[chain.size() - 2], PedestrianSubNodeBakingData{.SourceEntity = self_, .TargetEntity = target});
        return chain[1];
    }

    Baker& baker_;
    EntityManager& entities_;
    const PedestrianNode& node_;
    // Empty until Run creates the node.
    Entity self_;
};

}  // namespace

BAKER(PedestrianNode) { NodeBaking(baker, authoring).Run(); }

// Leads the way back through the sub nodes, too.
struct PedestrianSubNodeConversionSystem : System {
    Query<const PedestrianSubNodeBakingData> lastOnes_{Required};

    void OnUpdate() override {
        lastOnes_.Each([&](Entity subNode, const PedestrianSubNodeBakingData& walkway) {
            const Entity far = NodeOf(walkway.TargetEntity);
            // The far end may have no connections to correct, for instance if its object never
            // became a node.
            if (!Entities().Has<NodeConnectionDataElement>(far)) return;
            const auto back = Entities().Buffer<NodeConnectionDataElement>(far);
            const auto straight =
                std::ranges::find(back, walkway.SourceEntity, [&](const auto& way) { return NodeOf(way.ConnectedEntity); });
            // Only the entity changes; the running total stays, so the far node's choice between
            // its ways is as before. If the far end has no way back to the source, nothing is
            // found and nothing changes.
            if (straight != back.end()) straight->ConnectedEntity = subNode;
        });
    }

    Entity NodeOf(Entity object) const { return BakerExtension::GetEntity(Entities(), object); }
};
SYSTEM(PedestrianSubNodeConversionSystem).In<BakingGroup>().First().Before<TrafficSectionConversionSystem>().WithWorld();

// Joins the nodes to each other, to their lights and to their lanes, all of which are complete by now.
struct PedestrianNodeConversionSystem : System {
    Query<const PedestrianNodeBakingData, On<NodeSettingsComponent, NodeLightSettingsComponent>> nodes_{Required};
    MaybeSetting<CitySpawnConfigReference> spawning_;

    void OnUpdate() override {
        const ComponentSet culling =
            CullComponentsExtension::GetComponentSet(spawning_ ? spawning_->PedestrianNodeStateList : CullStateList::Default);
        // The loop adds components to these entities, so it goes through a fixed list and not
        // through the live query.
        const std::vector<Entity> nodes = nodes_.Snapshot();
        for (const Entity node : nodes) {
            // Taken as a copy, because components are added to the node further down.
            const PedestrianNodeBakingData data = Entities().Get<PedestrianNodeBakingData>(node);
            for (NodeConnectionDataElement& connection : Entities().Buffer<NodeConnectionDataElement>(node))
                connection.ConnectedEntity = BakerExtension::GetEntity(Entities(), connection.ConnectedEntity);
            Entities().Edit<NodeLightSettingsComponent>(node).LightEntity =
                BakerExtension::GetEntity(Entities(), data.LightEntity);
            // The last of the main lanes is the one that gets linked. Without a traffic node, or
            // without main lanes, the node keeps the light settings it was created with, apart
            // from LightEntity.
            if (const auto* scope = Entities().TryGet<TrafficNodeScopeBakingData>(data.TrafficNodeScopeEntity);
                scope && !scope->GetMainLaneEntities().empty())
                LinkToLane(node, scope->GetMainLaneEntities().back().Entity, scope->CrossWalkIndex);
            Entities().Add(node, culling);
        }
        // Sub nodes match the query as well: two nodes with 3 sub nodes between them count as 5.
        if (Entities().HasSingle<RoadStatConfig>())
            Entities().EditSingle<RoadStatConfig>().PedestrianNodeTotal = static_cast<int>(nodes.size());
    }

    void LinkToLane(Entity node, Entity lane, int crosswalkIndex) {
        // Written before anything is added to the node, as adding could leave this reference
        // pointing to old storage.
        auto& light = Entities().Edit<NodeLightSettingsComponent>(node);
        light.CrosswalkIndex = crosswalkIndex;
        light.HasCrosswalk = Entities().Get<TrafficNodeSettingsComponent>(lane).HasCrosswalk;

        // Drivers and passengers get out at this one, so the end of a crosswalk does not take the place of a station.
        Entity& exit = Entities().Edit<TrafficNodeCapacityComponent>(lane).PedestrianNodeEntity;
        // An empty exit takes any node. A crosswalk's end gives way to whichever node comes next,
        // while a station or parking place stays, even against another station.
        if (!exit || !NeedsLane(Entities().Get<NodeSettingsComponent>(exit).NodeType)) exit = node;

        Entities().Add(node, NodeLinkedTrafficNodeComponent{lane});
        Entities().AddBuffer<ConnectedPedestrianNodeElement>(lane).Add({.PedestrianNodeEntity = node});
    }
};
SYSTEM(PedestrianNodeConversionSystem).In<PostBakingGroup>().WithWorld();

}  // namespace city
