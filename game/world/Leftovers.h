#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <deque>

namespace game {

// What players drop and the dead leave behind in one place of a server.
class Leftovers final : public Component {
public:
    static constexpr size_t Most = 100;

    // Spawns it for everybody. When too many lie there, the oldest goes.
    static void Add(SceneObject& thing);

private:
    std::deque<Ref<SceneObject>> things_;
};

}  // namespace game
