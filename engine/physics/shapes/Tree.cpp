/*
 * Rebuilds a Bullet tree from the top down out of its own nodes: leaves keep their bounds and
 * data, while the forks are linked anew and get merged bounds.
 */
#include "engine/physics/shapes/Tree.h"

#include <glm/common.hpp>

#include <span>
#include <vector>

namespace engine::physics {

namespace {

struct Leaf {
    Vec3 Center;
    btDbvtNode* Node;
};

// Takes its forks from the end of `spare`.
btDbvtNode* Build(std::span<Leaf> leaves, btDbvtNode* parent, std::vector<btDbvtNode*>& spare) {
    // A lone leaf must not touch `spare`, which is empty by the time the last one is linked.
    btDbvtNode* node = leaves.size() == 1 ? leaves[0].Node : spare.back();
    node->parent = parent;
    if (leaves.size() == 1) return node;
    spare.pop_back();

    Vec3 min = leaves[0].Center, max = min;
    for (const Leaf& leaf : leaves) min = glm::min(min, leaf.Center), max = glm::max(max, leaf.Center);
    const int axis = ToBullet(max - min).maxAxis();
    const size_t half = leaves.size() / 2;
    // Halves by number, not by position, so even leaves with equal centres divide, and 1000 of
    // them lie at most 10 levels deep.
    std::ranges::nth_element(leaves, leaves.begin() + half, {}, [&](const Leaf& leaf) { return leaf.Center[axis]; });
    node->childs[0] = Build(leaves.first(half), node, spare);
    node->childs[1] = Build(leaves.subspan(half), node, spare);
    Merge(node->childs[0]->volume, node->childs[1]->volume, node->volume);
    return node;
}

}  // namespace

void Rebalance(btDbvt& tree) {
    if (tree.m_leaves < 2) return;
    std::vector<Leaf> leaves;
    std::vector<btDbvtNode*> forks{tree.m_root};
    for (size_t i = 0; i < forks.size(); ++i) {
        for (btDbvtNode* child : forks[i]->childs) {
            if (child->isleaf()) leaves.push_back({FromBullet(child->volume.Center()), child});
            else forks.push_back(child);
        }
    }
    // 5 leaves hang on 4 forks, just as many as `Build` takes.
    tree.m_root = Build(leaves, nullptr, forks);
}

}  // namespace engine::physics
