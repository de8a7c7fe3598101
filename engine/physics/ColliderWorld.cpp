/*
 * Keeps the bounds tree in step with the colliders, but lazily. A change only queues its collider;
 * the next call of Tree() places what is queued and hands out the tree. The tree points into the
 * colliders themselves, so each has to leave it before it dies.
 */
#include "engine/physics/ColliderWorld.h"

#include "engine/base/Peer.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/SceneObject.h"

#include <glm/common.hpp>

namespace engine {

ColliderWorld& ColliderWorld::Get() {
    static PerPeer<ColliderWorld> world;
    return *world;
}

void ColliderWorld::NoteChange(Collider& collider) {
    if (collider.changed_) return;
    collider.changed_ = true;
    // 0 means not numbered yet. The number is kept from then on, and settles ties between query
    // results.
    if (collider.placed_.Order == 0) collider.placed_.Order = ++lastOrder_;
    changed_.push_back(collider);
}

void ColliderWorld::Remove(Collider& collider) {
    if (collider.placed_.Leaf >= 0) tree_.Remove(collider.placed_.Leaf);
    collider.placed_.Leaf = -1;
}

const BoundsTree& ColliderWorld::Tree() {
    for (const Ref<Collider>& collider : changed_)
        if (collider) Place(*collider);
    changed_.clear();
    return tree_;
}

void ColliderWorld::Place(Collider& collider) {
    SceneObject& owner = collider.Owner();
    owner.WatchPlace();
    collider.changed_ = false;

    PlacedCollider& placed = collider.placed_;
    placed.Owner = &collider;
    placed.IsTrigger = collider.isTrigger_;
    placed.Shape.Center = owner.ToWorld(collider.center_);
    placed.Shape.Rotation = owner.Rotation();
    collider.Measure(glm::abs(owner.Scale()), placed.Shape.Half, placed.Shape.Radius);

    SolidBounds bounds = placed.Shape.GetBounds();
    const uint32_t layer = 1u << (owner.Layer() & 31);
    if (!bounds.IsFinite()) return Remove(collider);  // one lost object must not hide all others
    if (placed.Leaf >= 0) {
        // The shape is already up to date here, so a leaf that still encloses it can stay: with 0
        // to 1 stored as -0.5 to 1.5, a move by 0.4 leaves the tree alone.
        if (tree_.BoundsOf(placed.Leaf).Contains(bounds) && tree_.LayersOf(placed.Leaf) == layer) return;
        tree_.Remove(placed.Leaf);
        // What moved once will move again: leave it some room.
        bounds.Min -= 0.5f;
        bounds.Max += 0.5f;
    }
    placed.Leaf = tree_.Add(bounds, layer, &placed);
}

}  // namespace engine
