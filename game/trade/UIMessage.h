#pragma once

#include "engine/base/Peer.h"
#include "engine/ui/Panel.h"
#include "game/Game.h"

namespace game {

// Tells the local player what became of his money and his things. A later note takes the place of an earlier one.
class UIMessage final : public Component {
public:
    static void ShowMessage(std::string text);

    Ref<ui::Toast> toast;

    void OnCreate() override { *instance_ = this; }
    void OnFrame() override;

private:
    static inline PerPeer<Ref<UIMessage>> instance_;
};

}  // namespace game
