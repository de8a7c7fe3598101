#pragma once

#include "engine/audio/AudioEvent.h"
#include "engine/base/Peer.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"
#include "engine/ui/HurtFlash.h"
#include "game/Game.h"

namespace engine::ui {
class Button;
class Image;
class Label;
class Panel;
}  // namespace engine::ui

namespace game {

class WorldLabel;

// What a player of the street sees of himself: cash, goods, health, what he can use right now, and what to do next. It lies on
// his object, and shows together with the `playerUI` of the PlayerController beside it.
class UIController final : public Component {
public:
    static inline PerPeer<Event<SceneObject& /*player*/>> callToMe;  // his employees come

    Ref<ui::Panel> panel;
    Ref<ui::Label> PlayerCashString, stock, advice;
    Ref<ui::Image> PlayerHealthBar;
    Ref<ui::Button> useButton;
    Ref<AudioEvent> paidSound;
    Ref<WorldLabel> listenerMark;

    void UpdateCashString(int32_t cash);
    void ShowStock(int32_t count);
    void ToggleUseButton(bool isShown, std::string_view use = "Use");
    void MarkListener(const SceneObject* listener);  // whom he would talk to, if anybody
    void Advise(std::string_view whatToDo);          // empty: nothing
    bool UseWasPressed() const;                      // the key, or the button on the screen
    void CallToMeFunction(SceneObject& player);

    void OnCreate() override;
    void OnFrame() override;
    void OnLateFrame() override { wasUseClicked_ = false; }

private:
    bool wasUseClicked_ = false;
    int32_t cash_ = 0;  // that shows
    ui::HurtFlash hurt_;
};

}  // namespace game
