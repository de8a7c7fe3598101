#pragma once

#include "engine/scene/Object.h"
#include "game/Game.h"

#include <vector>

namespace engine {
class Collider;
}

namespace game {

// Who is in a trigger. Physics raises no exit for a collider that is switched off, as that of a player is who has died or sits
// in a car. So ask for those who have gone in each frame, and treat them as if they had left.
class Visitors {
public:
    void Enter(Collider& visitor);
    void Leave(const Collider& visitor);
    std::vector<Collider*> TakeGone();
    bool IsEmpty() const { return inside_.empty(); }

private:
    std::vector<Ref<Collider>> inside_;
};

}  // namespace game
