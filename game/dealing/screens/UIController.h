#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace engine::ui {
class Button;
class Image;
class Label;
class Panel;
}  // namespace engine::ui

namespace game {

// What a player of the street sees of himself: cash, health, and what he can use right now. It lies on his object, and shows
// together with the `playerUI` of the PlayerController beside it.
class UIController final : public Component {
public:
    static inline PerPeer<Event<SceneObject& /*player*/>> callToMe;  // his employees come

    Ref<ui::Panel> panel;
    Ref<ui::Label> PlayerCashString;
    Ref<ui::Image> PlayerHealthBar;
    Ref<ui::Button> useButton;

    void UpdateCashString(int32_t cash);
    void ToggleUseButton(bool isShown);
    bool UseWasPressed() const;  // the key, or the button on the screen
    void CallToMeFunction(SceneObject& player);

    void OnCreate() override;
    void OnFrame() override;
    void OnLateFrame() override { wasUseClicked_ = false; }

private:
    bool wasUseClicked_ = false;
};

}  // namespace game
