/*
 * Checks that references between nodes stay right while sections of a random town are loaded and
 * unloaded in any order. Town keeps the truth as plain indices: the nodes, the routes of the paths
 * and the ways of the walkers. Load builds entities as baking leaves them, with keys in place of
 * references to other sections, and has RoadLinks join them; Unload takes them away again. After
 * each change the test compares the references in the city with that truth.
 */
#include "city/graph/RoadLinks.h"

#include "engine/base/Random.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// Sections that come and go, with lanes, sub nodes and pedestrian nodes that refer to each other at random.
struct Town {
    static constexpr int Sections = 6, Lanes = 30, SubNodes = 60, Walkers = 20, Paths = 60;

    struct Node {
        int Section;
        int Key;
        Entity Self;  // null while it is not loaded
    };
    // Links holds on to Entities, so Entities must be declared first. Random must likewise be
    // ready before the constructor picks from it.
    EntityManager Entities;
    RoadLinks Links{Entities, Paths};
    RandomGenerator Random{7};
    std::vector<Node> Nodes;               // lanes, then sub nodes, then walkers
    std::vector<std::vector<int>> Routes;  // of each path: a lane, sub nodes, a lane
    std::vector<std::vector<int>> Ways;    // of each walker
    std::array<Entity, Sections> Segments;

    Town() {
        // Lanes and sub nodes share their keys: they may lie in one cell.
        for (int i = 0; i < Lanes + SubNodes + Walkers; ++i) Nodes.push_back({Pick(0, Sections), i % (2 * Lanes), {}});
        for (int path = 0; path < Paths; ++path) {
            std::vector<int> route{Pick(0, Lanes)};
            const int target = Pick(0, Lanes);
            // Up to three sub nodes, as the upper bound of Pick is exclusive. A route therefore
            // has at least two stops, its first and last lane.
            for (int count = Pick(0, 4); count > 0; --count) {
                // A sub node with the target's key is left out. Both hashes of a connection could
                // then be equal although the path still goes on.
                if (const int subNode = Pick(Lanes, Lanes + SubNodes); Nodes[subNode].Key != Nodes[target].Key)
                    route.push_back(subNode);
            }
            route.push_back(target);
            Routes.push_back(route);
        }
        for (int walker = 0; walker < Walkers; ++walker)
            Ways.push_back({Walker(Pick(0, Walkers)), Walker(Pick(0, Walkers)), Walker(Pick(0, Walkers))});
    }
    int Pick(int from, int to) { return Random.NextInt(from, to); }
    static int Walker(int index) { return Lanes + SubNodes + index; }

    // As baked: references within the section are there, the others are keys.
    int KeyOf(int from, int to) const { return Nodes[from].Section == Nodes[to].Section ? -1 : Nodes[to].Key; }
    Entity Baked(int from, int to) const { return Nodes[from].Section == Nodes[to].Section ? Nodes[to].Self : Entity(); }

    void Load(int section) {
        const Entity segment = Segments[section] = Entities.Create();
        Entities.Add(segment, ComponentSet::Of<SegmentTrafficNodeData, SegmentPedestrianNodeData>());
        // All nodes of the section are created before any connection is written, because Baked
        // reads the Self of nodes that may come later in the list.
        for (int i = 0; i < static_cast<int>(Nodes.size()); ++i) {
            Node& node = Nodes[i];
            if (node.Section != section) continue;
            if (i >= Walker(0)) {
                node.Self = Entities.Create(PedestrianSectionData{.NodeHash = node.Key});
                Entities.Add(node.Self, ComponentSet::Of<NodeConnectionDataElement, NodeSectionConnectionDataElement>());
                Entities.Buffer<SegmentPedestrianNodeData>(segment).Add({.Entity = node.Self});
            } else {
                node.Self = Entities.Create(TrafficNodeDynamicConnection{
                    .ConnectionType = ConnectionType::ExternalStreamingConnection, .PositionHash = node.Key});
                Entities.Add<PathConnectionElement>(node.Self);
                Entities.Buffer<SegmentTrafficNodeData>(segment).Add({.Entity = node.Self, .SubNode = i >= Lanes});
            }
        }
        // With the route 3, 40, 8, lane 3 gets target 8 and sub node 40, and sub node 40 gets 8 as
        // both. A route 3, 8 has no sub node, so lane 3 stores -1 and a null entity for it.
        ForConnections([&](int path, int from, int next, int target) {
            if (Nodes[from].Section != section) return;
            Entities.Buffer<PathConnectionElement>(Nodes[from].Self)
                .Add({.GlobalPathIndex = path,
                      .ConnectedHash = KeyOf(from, target),
                      .ConnectedSubHash = next == target && from < Lanes ? -1 : KeyOf(from, next),
                      .ConnectedNodeEntity = Baked(from, target),
                      .ConnectedSubNodeEntity = next == target && from < Lanes ? Entity() : Baked(from, next)});
        });
        for (int walker = 0; walker < Walkers; ++walker) {
            const Entity self = Nodes[Walker(walker)].Self;
            if (Nodes[Walker(walker)].Section != section) continue;
            for (const int other : Ways[walker]) {
                Entities.Buffer<NodeConnectionDataElement>(self).Add({.ConnectedEntity = Baked(Walker(walker), other)});
                Entities.Buffer<NodeSectionConnectionDataElement>(self).Add({.ConnectedHash = KeyOf(Walker(walker), other)});
            }
        }
        // Joins last, when the segment lists its nodes and their connections are filled.
        Links.Join(segment);
    }
    void Unload(int section) {
        // Leaves while the segment and its nodes still exist. The exchange then clears each stored
        // entity, which is how the rest of the town knows that it is not loaded.
        Links.Leave(Segments[section]);
        Entities.Destroy(std::exchange(Segments[section], Entity()));
        for (Node& node : Nodes)
            if (node.Section == section) Entities.Destroy(std::exchange(node.Self, Entity()));
    }

    // visit(path, from, next stop, last stop)
    template <typename F>
    void ForConnections(F visit) const {
        for (int path = 0; path < Paths; ++path) {
            for (size_t stop = 0; stop + 1 < Routes[path].size(); ++stop)
                visit(path, Routes[path][stop], Routes[path][stop + 1], Routes[path].back());
        }
    }
};

TEST(RoadLinks, ReferencesLeadToWhatIsLoaded) {
    Town town;
    for (int change = 0; change < 300; ++change) {
        const int section = town.Pick(0, Town::Sections);
        // Picking a loaded section unloads it, so sections go and come back many times over the
        // 300 changes.
        if (town.Segments[section]) town.Unload(section);
        else town.Load(section);

        // Counts the connections met so far for each node. Load wrote them in this same order of
        // paths, so the count is the index of the next one in the node's buffer.
        std::vector<size_t> seen(town.Nodes.size());
        town.ForConnections([&](int path, int from, int next, int target) {
            const Entity self = town.Nodes[from].Self;
            const Entity end = town.Nodes[target].Self;
            if (from < Town::Lanes && from == town.Routes[path].front()) {
                const RuntimePathData& lanes = (*town.Links.Paths())[path];
                ASSERT_EQ(lanes.SourceNode, self);
                // While the lane at the start is not loaded, the path has no target either, even
                // if that lane is there.
                ASSERT_EQ(lanes.ConnectedNode, self ? end : Entity());
            }
            if (!self) return;
            const PathConnectionElement& connection = town.Entities.Get<PathConnectionElement>(self)[seen[from]++];
            ASSERT_EQ(connection.ConnectedNodeEntity, end) << "change " << change << ", path " << path;
            ASSERT_EQ(connection.ConnectedSubNodeEntity,
                      next == target && from < Town::Lanes ? Entity() : town.Nodes[next].Self);
        });
        for (int walker = 0; walker < Town::Walkers; ++walker) {
            const auto connections = town.Entities.TryGet<NodeConnectionDataElement>(town.Nodes[Town::Walker(walker)].Self);
            for (size_t i = 0; i < connections.size(); ++i)
                ASSERT_EQ(connections[i].ConnectedEntity, town.Nodes[town.Ways[walker][i]].Self);
        }
    }
}

}  // namespace
}  // namespace city
