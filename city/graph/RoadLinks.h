#pragma once

#include "city/graph/Components.h"
#include "engine/entities/EntityManager.h"

#include <unordered_map>

namespace city {

// Joins what is loaded with different sections. Lanes, sub nodes and pedestrian nodes refer to each other across borders by
// key; while the one who owns the key is loaded, the reference leads to it. Knows the lanes of each path, too.
class RoadLinks {
public:
    RoadLinks(EntityManager& entities, int pathCount);

    void Join(Entity segment);   // it was loaded
    void Leave(Entity segment);  // it is about to go

    const std::shared_ptr<std::vector<RuntimePathData>>& Paths() const { return paths_; }

private:
    enum class Kind : uint8_t { Lane, SubNode, PedestrianNode };
    struct Key {
        int Hash;
        Kind What;  // a lane and a sub node may lie in one cell
        friend bool operator==(const Key&, const Key&) = default;
    };
    struct KeyHash {
        size_t operator()(const Key& key) const {
            return static_cast<uint32_t>(key.Hash) ^ static_cast<size_t>(key.What) << 32;
        }
    };
    // A reference in somebody's list of connections.
    struct Link {
        Entity Source;
        int Element;
        Kind What;  // which one of the element
    };
    struct Place {
        Entity Owner;             // null while it is not loaded
        std::vector<Link> Links;  // that lead here
    };

    template <typename F>
    void ForNodes(Entity segment, F visit) const;  // visit(node, kind)
    template <typename F>
    void ForLinks(Entity node, F visit) const;  // visit(key, link, where it leads now)
    Key KeyOf(Entity node, Kind kind) const;    // by which other sections refer to it; -1: they don't

    void SetLink(const Link& link, Entity target);
    void AddLink(const Key& key, const Link& link);
    void RemoveLinks(const Key& key, Entity source);
    void SetOwner(const Key& key, Entity owner);
    void RemoveOwner(const Key& key, Entity owner);

    EntityManager& entities_;
    std::shared_ptr<std::vector<RuntimePathData>> paths_;
    std::unordered_map<Key, Place, KeyHash> places_;
};

// Lies on the entity of the path graph, and so goes with the roads.
struct RoadLinksReference : Unhashed {
    std::shared_ptr<RoadLinks> Links;
};

}  // namespace city
