#pragma once

#include "engine/physics/shapes/BulletMaths.h"

#include <BulletCollision/BroadphaseCollision/btDbvt.h>

#include <algorithm>

// Walks through Bullet's trees of bounds. Its own walks share one stack, so only one thread at a time may use them, and they
// neither take near bounds first nor shorten a ray at a hit.
namespace engine::physics {

using Volume = btDbvtVolume;

inline Volume ToBullet(const SolidBounds& bounds) { return Volume::FromMM(ToBullet(bounds.Min), ToBullet(bounds.Max)); }
inline SolidBounds FromBullet(const Volume& volume) { return {FromBullet(volume.Mins()), FromBullet(volume.Maxs())}; }

inline Volume Transformed(const Volume& volume, const btTransform& by) {
    return Volume::FromCE(by * volume.Center(), by.getBasis().absolute() * volume.Extents());
}
// With everything that it passes on its way, and `room` to all sides.
inline Volume Swept(Volume volume, const btVector3& way, double room) {
    volume.SignedExpand(way);
    volume.Expand(AllAxes(room));
    return volume;
}

// Builds the tree anew, halving it along its longest side. Bullet's own rebuild takes whichever axis divides most evenly, which
// cuts a flat city into layers and strips.
void Rebalance(btDbvt& tree);

// Bounds on their way along a direction of length 1; a zero direction stands still.
class MovingVolume {
public:
    MovingVolume(const Volume& start, const btVector3& direction) : start_(start) {
        // Huge instead of endless, which would give no number where it runs along a side.
        for (int i = 0; i < 3; ++i) inverse_[i] = std::abs(direction[i]) > 1e-30 ? 1 / direction[i] : 1e30;
    }
    bool Enters(const Volume& other, double& distance) const {
        const btVector3 a = (other.Mins() - start_.Maxs()) * inverse_, b = (other.Maxs() - start_.Mins()) * inverse_;
        distance = std::max({std::min(a.x(), b.x()), std::min(a.y(), b.y()), std::min(a.z(), b.z()), 0.0});
        return distance <= std::min({std::max(a.x(), b.x()), std::max(a.y(), b.y()), std::max(a.z(), b.z())});
    }

private:
    Volume start_;
    btVector3 inverse_;
};

// Calls `visit(leaf)`, near bounds first. `reaches(volume, distance)` says whether, and after what distance, the query enters
// bounds. Those beyond `length` are left out; `visit` may shorten it.
template <typename Reaches, typename Visit>
void Walk(const btDbvt& tree, const double& length, const Reaches& reaches, const Visit& visit) {
    struct Step {
        const btDbvtNode* Node;
        double Distance;
    };
    constexpr int UsualDepth = 64;
    Step room[UsualDepth];
    btAlignedObjectArray<Step> waiting;
    waiting.initializeFromBuffer(room, 0, UsualDepth);
    const auto consider = [&](const btDbvtNode* node) {
        double distance = 0;
        const bool meets = reaches(node->volume, distance) && distance <= length;
        if (!meets) return false;
        waiting.push_back({node, distance});
        // A large tree is mostly waiting for memory. In a leaf, the first of these is what it stands for.
        __builtin_prefetch(node->childs[0]);
        __builtin_prefetch(node->childs[1]);
        return true;
    };
    if (tree.m_root) consider(tree.m_root);
    while (waiting.size() > 0) {
        const Step step = waiting[waiting.size() - 1];
        waiting.pop_back();
        if (step.Distance > length) continue;
        if (step.Node->isleaf()) {
            visit(*step.Node);
            continue;
        }
        const bool first = consider(step.Node->childs[0]), second = consider(step.Node->childs[1]);
        const int last = waiting.size() - 1;
        if (first && second && waiting[last - 1].Distance < waiting[last].Distance) waiting.swap(last - 1, last);
    }
}

template <typename Visit>
void WalkAlong(const btDbvt& tree, const MovingVolume& moving, const double& length, const Visit& visit) {
    Walk(
        tree, length, [&](const Volume& volume, double& distance) { return moving.Enters(volume, distance); }, visit);
}

template <typename Visit>
void WalkWithin(const btDbvt& tree, const Volume& bounds, const Visit& visit) {
    Walk(
        tree, 0.0, [&](const Volume& volume, double&) { return Intersect(bounds, volume); }, visit);
}

}  // namespace engine::physics
