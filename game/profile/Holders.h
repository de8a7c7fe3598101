#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <algorithm>
#include <climits>

// What the holders of the profile have in common.
namespace game {

// A counter never goes below 0, and never wraps around.
constexpr int Counted(int64_t value, int most = INT_MAX) {
    return static_cast<int>(std::clamp<int64_t>(value, 0, std::max(most, 0)));
}

// False when another one lives: the newcomer is then destroyed.
template <typename Holder>
bool BecomeInstance(Holder& holder) {
    if (!*Holder::Instance) *Holder::Instance = holder;
    if (*Holder::Instance == &holder) return true;
    holder.SetEnabled(false);
    Destroy(&holder);
    return false;
}

}  // namespace game
