/*
 * Keeps the bounds of colliders in a binary tree, so that a query can skip whole branches by their
 * box and layers. Leaves hold the items, and every inner node has two children and joins their
 * boxes and layers. Add and Remove change the tree in one place, then walk up to the root,
 * refreshing each node and swapping branches where that makes it tighter or lower. Nodes refer to
 * each other by index, as the vector may move them when it grows.
 */
#include "engine/physics/BoundsTree.h"

#include <glm/common.hpp>

#include <algorithm>

namespace engine {

namespace {

SolidBounds Join(const SolidBounds& a, const SolidBounds& b) { return {glm::min(a.Min, b.Min), glm::max(a.Max, b.Max)}; }

// Half the surface: how likely a query is to enter.
float Surface(const SolidBounds& box) {
    const Vec3 size = box.Max - box.Min;
    return size.x * size.y + size.y * size.z + size.z * size.x;
}

}  // namespace

int BoundsTree::NewNode() {
    if (free_ < 0) {
        nodes_.emplace_back();
        return static_cast<int>(nodes_.size()) - 1;
    }
    const int node = free_;
    // Free nodes form a list that is linked through Parent.
    free_ = nodes_[node].Parent;
    nodes_[node] = {};
    return node;
}

// The item must not be null: it is what tells a leaf from an inner node. The returned index stays
// that of this leaf until it is removed, since swaps only change links.
int BoundsTree::Add(const SolidBounds& bounds, uint32_t layers, const PlacedCollider* item) {
    const int leaf = NewNode();
    nodes_[leaf].Box = bounds;
    nodes_[leaf].Layers = layers;
    nodes_[leaf].Item = item;
    if (root_ < 0) return root_ = leaf;

    const int neighbour = FindPlace(bounds);
    const int parent = NewNode();
    // Must come before the neighbour's Parent is overwritten, as Replace reads it to find where
    // the new node belongs.
    Replace(neighbour, parent);
    nodes_[parent].Children[0] = neighbour;
    nodes_[parent].Children[1] = leaf;
    nodes_[neighbour].Parent = nodes_[leaf].Parent = parent;
    RefreshUpwards(parent);
    return leaf;
}

void BoundsTree::Remove(int leaf) {
    const int parent = nodes_[leaf].Parent;
    if (parent < 0) {
        root_ = -1;
    } else {
        // The comparison serves as the index of the sibling: if the leaf is child 0 it gives 1,
        // otherwise 0.
        const int other = nodes_[parent].Children[nodes_[parent].Children[0] == leaf];
        Replace(parent, other);
        // If the sibling is now the root, its Parent is -1 and nothing is left to refresh.
        RefreshUpwards(nodes_[other].Parent);
        nodes_[parent] = {.Parent = free_};
        free_ = parent;
    }
    nodes_[leaf] = {.Parent = free_};
    free_ = leaf;
}

// Down to the leaf next to which new bounds make the tree's surfaces grow least.
int BoundsTree::FindPlace(const SolidBounds& bounds) const {
    int place = root_;
    while (!nodes_[place].Item) {
        const auto growth = [&](int child) {
            const Node& node = nodes_[child];
            // Next to a leaf a new node is needed, so its whole surface counts; an inner node only
            // grows. A leaf joined to a surface of 10 costs 10, an inner node that goes from 8 to
            // 9 costs 1.
            return Surface(Join(node.Box, bounds)) - (node.Item ? 0 : Surface(node.Box));
        };
        const int* children = nodes_[place].Children;
        place = children[growth(children[1]) < growth(children[0])];
    }
    return place;
}

void BoundsTree::Replace(int child, int by) {
    const int parent = nodes_[child].Parent;
    nodes_[by].Parent = parent;
    if (parent < 0) root_ = by;
    else nodes_[parent].Children[nodes_[parent].Children[1] == child] = by;
}

void BoundsTree::Refresh(int node) {
    Node& n = nodes_[node];
    const Node &a = nodes_[n.Children[0]], &b = nodes_[n.Children[1]];
    n.Box = Join(a.Box, b.Box);
    n.Layers = a.Layers | b.Layers;
    n.Height = std::max(a.Height, b.Height) + 1;
}

// Swaps a child with one of the other child's children when that makes the bounds between them smaller, or else lower.
void BoundsTree::Improve(int node) {
    int* best[2] = {};
    // Pairs compare by surface first, so height decides only between equal surfaces. Starting from
    // zero, a swap that gains nothing is refused.
    std::pair<float, int> most(0, 0);  // what is gained in surface, and in height
    for (int side = 0; side < 2; ++side) {
        int& child = nodes_[node].Children[side];
        Node& other = nodes_[nodes_[node].Children[!side]];
        if (other.Item) continue;
        for (int i = 0; i < 2; ++i) {
            int& rising = other.Children[i];
            const Node &staying = nodes_[other.Children[!i]], &sinking = nodes_[child];
            const float surface = Surface(other.Box) - Surface(Join(sinking.Box, staying.Box));
            // The height now, less that after the swap. If other is 2 high, rising 1, and staying
            // and sinking are leaves of height 0, it is 2 - 1 = 1.
            const int height = std::max(other.Height, sinking.Height) -
                               std::max({sinking.Height + 1, staying.Height + 1, nodes_[rising].Height});
            if (std::pair(surface, height) <= most) continue;
            most = {surface, height};
            best[0] = &child;
            best[1] = &rising;
        }
    }
    if (!best[0]) return;
    // Read before the swap, after which this slot holds the sinking node, whose Parent is still
    // the upper one.
    const int other = nodes_[*best[1]].Parent;
    std::swap(*best[0], *best[1]);
    nodes_[*best[0]].Parent = node;
    nodes_[*best[1]].Parent = other;
    // The lower node first, since the upper one is joined from it.
    Refresh(other);
    Refresh(node);
}

void BoundsTree::RefreshUpwards(int node) {
    for (; node >= 0; node = nodes_[node].Parent) {
        // Improve compares the boxes and heights of the children, so those below must be up to
        // date: hence the walk from the bottom up.
        Refresh(node);
        Improve(node);
    }
}

}  // namespace engine
