#pragma once

#include "engine/net/NetworkComponent.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <string>
#include <vector>

namespace game {

// What players drop and the dead leave behind in one place of a server.
class Leftovers final : public Component {
public:
    static constexpr size_t Most = 100;

    // Spawns it for everybody. When too many lie there, one goes: the oldest of the address that has left most, so that a
    // stranger who drops thousands takes away only his own.
    static void Add(SceneObject& thing, const NetworkComponent& from);

private:
    struct Leftover {
        Ref<SceneObject> Thing;
        std::string Address;  // none: of a bot
    };
    std::vector<Leftover> things_;  // the oldest first
};

}  // namespace game
