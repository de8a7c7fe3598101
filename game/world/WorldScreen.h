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
    std::string hint;  // for newcomers
    Ref<ui::Panel> waiting, keys, leaving, over;
    Ref<SceneObject> question;  // on Escape. Who has brought the player in adds to it how friends follow
    Ref<ui::Label> reason, warning, loss;
    Ref<ui::ToastColumn> news;  // of everything that there is to tell
    Ref<ui::Button> stay, leave, quit;

    void OnCreate() override;
    void OnFrame() override;
    void OnDestroy() override;

private:
    static std::string LossOfOthers();  // when the player leaves, or ends the program. Empty: none
    void Ask(bool asks);
    void ShowConsequences() const;
    void GiveHint();
    void EndVisit();

    Attention asking_;
    bool isVisiting_ = false;
};

}  // namespace game
