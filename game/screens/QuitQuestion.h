#pragma once

#include "engine/base/Peer.h"
#include "game/screens/Dialogs.h"

namespace game {

// Asks a player who ends the program while others play on his machine. It asks once: whoever closes the window again means it.
class QuitQuestion final : public UIBaseDialog {
public:
    // What the game that runs here would take from others, as a sentence for the player. Whoever hosts one adds it.
    static inline PerPeer<Event<std::string&>> OnLookForLoss;

    Ref<ui::Label> loss;
    Ref<ui::Button> quit;

    static bool HoldsBack();  // the end of the program, until he has answered

    void OnCreate() override;

private:
    Routine Ask();

    RoutineHandle work_;
};

}  // namespace game
