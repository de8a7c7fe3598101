#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// Who decides about its object in a room, and whose it is. It reads the RoomView beside it. An object without this component
// stands for itself, and outside a room everything is this peer's.
class NetworkInfo final : public Component {
public:
    bool IsServer() const;       // the master client: health and deaths are changed there alone
    bool IsLocalPlayer() const;  // it belongs to this peer

    // The same for the object or one above it; true where none has the component.
    static bool IsServer(const SceneObject& object);
    static bool IsLocalPlayer(const SceneObject& object);
};

}  // namespace game
