#pragma once

#include "engine/scene/SceneObject.h"
#include "engine/ui/Controls.h"
#include "engine/ui/Panel.h"
#include "game/rig/InputHandler.h"
#include "game/screens/Attention.h"

namespace game {

// The way into the world and out of it: the wait, the keys, the question on Escape, and why it is over.
class WorldScreen final : public Component {
public:
    // The player wants to leave the world. Whoever has brought him in takes him back; without a listener the program ends.
    static inline PerPeer<Event<>> OnLeave;

    Ref<InputHandler> input;
    Ref<ui::Panel> waiting, keys, leaving, over;
    Ref<ui::Label> reason, consequence;
    Ref<ui::Button> stay, leave, quit;

    void OnCreate() override;
    void OnFrame() override;

private:
    void Ask(bool asks);

    Attention asking_;
};

}  // namespace game
