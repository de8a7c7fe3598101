#pragma once

#include "engine/physics/Solid.h"

#include <utility>
#include <vector>

namespace engine {

struct PlacedCollider;

// Finds the few colliders that a query may touch among a hundred thousand: a tree of ever larger bounds.
class BoundsTree {
public:
    // Gives the leaf to remove it by.
    int Add(const SolidBounds& bounds, uint32_t layers, const PlacedCollider* item);
    void Remove(int leaf);
    const SolidBounds& BoundsOf(int leaf) const { return nodes_[leaf].Box; }
    uint32_t LayersOf(int leaf) const { return nodes_[leaf].Layers; }

    // Calls `visit(item)` for items on some of the layers, near bounds first. `reaches(bounds, distance)` says whether,
    // and after what distance, the query enters bounds. Those beyond `length` are left out; `visit` may shorten it.
    template <typename Reaches, typename Visit>
    void Walk(uint32_t layers, const float& length, Reaches&& reaches, Visit&& visit) const {
        struct Step {
            int Node;
            float Distance;
        };
        std::vector<Step> waiting;
        waiting.reserve(64);
        const auto consider = [&](int node) {
            float distance = 0;
            const bool meets = (nodes_[node].Layers & layers) && reaches(nodes_[node].Box, distance);
            if (meets) waiting.push_back({node, distance});
            return meets;
        };
        if (root_ >= 0) consider(root_);
        while (!waiting.empty()) {
            const Step step = waiting.back();
            waiting.pop_back();
            if (step.Distance > length) continue;
            const Node& node = nodes_[step.Node];
            if (node.Item) {
                visit(*node.Item);
                continue;
            }
            const bool first = consider(node.Children[0]), second = consider(node.Children[1]);
            if (!first || !second) continue;
            Step &last = waiting.back(), &before = *(&last - 1);
            if (before.Distance < last.Distance) std::swap(before, last);
        }
    }

private:
    struct Node {
        SolidBounds Box;
        uint32_t Layers = 0;
        int Parent = -1;
        int Children[2] = {-1, -1};
        int Height = 0;
        const PlacedCollider* Item = nullptr;  // leaves only
    };
    int NewNode();
    int FindPlace(const SolidBounds& bounds) const;
    void Replace(int child, int by);  // below child's parent
    void Refresh(int node);           // from its children
    void Improve(int node);
    void RefreshUpwards(int node);

    std::vector<Node> nodes_;
    int root_ = -1;
    int free_ = -1;  // linked by Parent
};

}  // namespace engine
