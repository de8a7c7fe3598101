#include "city/graph/RoadLinks.h"

namespace city {

RoadLinks::RoadLinks(EntityManager& entities, int pathCount)
    : entities_(entities), paths_(std::make_shared<std::vector<RuntimePathData>>(pathCount)) {}

void RoadLinks::Join(Entity segment) {
    ForNodes(segment, [&](Entity node, Kind kind) {
        if (kind == Kind::Lane) {
            for (const PathConnectionElement& connection : entities_.TryGet<PathConnectionElement>(node))
                (*paths_)[connection.GlobalPathIndex] = {.SourceNode = node, .ConnectedNode = connection.ConnectedNodeEntity};
        }
        // References within a section are baked, and stay.
        ForLinks(node, [&](const Key& key, const Link& link, Entity target) {
            if (!target) AddLink(key, link);
        });
        if (const Key key = KeyOf(node, kind); key.Hash != -1) SetOwner(key, node);
    });
}

void RoadLinks::Leave(Entity segment) {
    ForNodes(segment, [&](Entity node, Kind kind) {
        if (const Key key = KeyOf(node, kind); key.Hash != -1) RemoveOwner(key, node);
        ForLinks(node, [&](const Key& key, const Link& link, Entity) { RemoveLinks(key, link.Source); });
        if (kind == Kind::Lane) {
            for (const PathConnectionElement& connection : entities_.TryGet<PathConnectionElement>(node))
                (*paths_)[connection.GlobalPathIndex] = {};
        }
    });
}

template <typename F>
void RoadLinks::ForNodes(Entity segment, F visit) const {
    for (const SegmentTrafficNodeData& node : entities_.TryGet<SegmentTrafficNodeData>(segment))
        visit(node.Entity, node.SubNode ? Kind::SubNode : Kind::Lane);
    for (const SegmentPedestrianNodeData& node : entities_.TryGet<SegmentPedestrianNodeData>(segment))
        visit(node.Entity, Kind::PedestrianNode);
}

template <typename F>
void RoadLinks::ForLinks(Entity node, F visit) const {
    const auto visitKey = [&](const Key& key, int element, Kind what, Entity target) {
        if (key.Hash != -1) visit(key, Link{node, element, what}, target);
    };
    int element = 0;
    for (const PathConnectionElement& connection : entities_.TryGet<PathConnectionElement>(node)) {
        visitKey({connection.ConnectedHash, Kind::Lane}, element, Kind::Lane, connection.ConnectedNodeEntity);
        // After the last sub node comes the lane itself.
        const bool isLast = connection.ConnectedSubHash == connection.ConnectedHash;
        visitKey({connection.ConnectedSubHash, isLast ? Kind::Lane : Kind::SubNode}, element, Kind::SubNode,
                 connection.ConnectedSubNodeEntity);
        ++element;
    }
    const auto connections = entities_.TryGet<NodeConnectionDataElement>(node);
    element = 0;
    for (const NodeSectionConnectionDataElement& other : entities_.TryGet<NodeSectionConnectionDataElement>(node)) {
        visitKey({other.ConnectedHash, Kind::PedestrianNode}, element, Kind::PedestrianNode,
                 connections[element].ConnectedEntity);
        ++element;
    }
}

RoadLinks::Key RoadLinks::KeyOf(Entity node, Kind kind) const {
    if (kind == Kind::PedestrianNode) {
        const auto* known = entities_.TryGet<PedestrianSectionData>(node);
        return {known ? known->NodeHash : -1, kind};
    }
    const auto* known = entities_.TryGet<TrafficNodeDynamicConnection>(node);
    return {known && known->Has(ConnectionType::ExternalStreamingConnection) ? known->PositionHash : -1, kind};
}

void RoadLinks::SetLink(const Link& link, Entity target) {
    if (link.What == Kind::PedestrianNode) {
        entities_.Buffer<NodeConnectionDataElement>(link.Source)[link.Element].ConnectedEntity = target;
        return;
    }
    PathConnectionElement& connection = entities_.Buffer<PathConnectionElement>(link.Source)[link.Element];
    if (link.What == Kind::SubNode) {
        connection.ConnectedSubNodeEntity = target;
        return;
    }
    connection.ConnectedNodeEntity = target;
    RuntimePathData& path = (*paths_)[connection.GlobalPathIndex];
    if (path.SourceNode == link.Source) path.ConnectedNode = target;
}

void RoadLinks::AddLink(const Key& key, const Link& link) {
    Place& place = places_[key];
    place.Links.push_back(link);
    if (place.Owner) SetLink(link, place.Owner);
}

void RoadLinks::RemoveLinks(const Key& key, Entity source) {
    const auto found = places_.find(key);
    if (found == places_.end()) return;
    std::erase_if(found->second.Links, [&](const Link& link) { return link.Source == source; });
    if (found->second.Links.empty() && !found->second.Owner) places_.erase(found);
}

void RoadLinks::SetOwner(const Key& key, Entity owner) {
    Place& place = places_[key];
    if (place.Owner) return;  // two in one cell: the first one counts
    place.Owner = owner;
    for (const Link& link : place.Links) SetLink(link, owner);
}

void RoadLinks::RemoveOwner(const Key& key, Entity owner) {
    const auto found = places_.find(key);
    if (found == places_.end() || found->second.Owner != owner) return;
    found->second.Owner = Entity();
    for (const Link& link : found->second.Links) SetLink(link, Entity());
    if (found->second.Links.empty()) places_.erase(found);
}

}  // namespace city
