#pragma once

#include "engine/base/Peer.h"
#include "engine/ui/Panel.h"
#include "game/Game.h"

namespace game {

// Says in red why something does not happen. It is made on first use, and outlives the scenes.
class WarningTextManager : public Component {
public:
    Ref<ui::Toast> toast;

    static WarningTextManager& Instance();
    void ShowWarning(std::string message, float duration = 2);  // in place of the one before
    static void HideWarning();

private:
    static inline PerPeer<Ref<WarningTextManager>> instance_;
};

}  // namespace game
