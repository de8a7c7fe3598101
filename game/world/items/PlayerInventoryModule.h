#pragma once

#include "engine/base/Peer.h"
#include "engine/net/NetworkComponent.h"
#include "game/Game.h"

namespace game {

// What a player carries. There are no items yet.
class PlayerInventoryModule final : public NetworkComponent {
public:
    static inline PerPeer<bool> inMenu;  // the inventory's window is open
};

}  // namespace game
