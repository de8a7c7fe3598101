#pragma once

#include "engine/relay/RoomView.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// What else a passer-by's owner tells the others: for scripts of a scene that lead him along a path.
class PedestrianSync final : public Component, public RoomStream {
public:
    int32_t currentPathIndex = 0;
    bool isWalking = false;

    void WriteState(NetWriter& out) override { out.Write(currentPathIndex, isWalking); }
    void ReadState(NetReader& in, const RoomMessage& /*message*/) override { in.ReadInto(currentPathIndex, isWalking); }
};

}  // namespace game
