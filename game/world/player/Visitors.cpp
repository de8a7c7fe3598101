/*
 * Keeps the colliders that are inside something, each at most once because Enter removes an
 * earlier entry first, and hands over those that were switched off without leaving.
 */
#include "game/world/Visitors.h"

#include "engine/physics/Colliders.h"

namespace game {

void Visitors::Enter(Collider& visitor) {
    Leave(visitor);
    inside_.emplace_back(visitor);
}

void Visitors::Leave(const Collider& visitor) {
    std::erase_if(inside_, [&](const Ref<Collider>& each) { return each == &visitor; });
}

std::vector<Collider*> Visitors::TakeGone() {
    std::vector<Collider*> gone;
    // Destroyed colliders are dropped as well, but are not returned, since nothing is left to
    // point to.
    std::erase_if(inside_, [&](const Ref<Collider>& each) {
        if (each && each->IsActiveAndEnabled()) return false;
        if (each) gone.push_back(each.Get());
        return true;
    });
    return gone;
}

}  // namespace game
