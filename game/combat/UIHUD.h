#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/SceneObject.h"
#include "engine/ui/HurtFlash.h"
#include "game/Game.h"

#include <optional>

namespace engine::ui {
class Image;
class Label;
class Panel;
}  // namespace engine::ui

namespace game {

// How the local player is. It knows his health and his money by itself; whoever knows more tells it.
class UIHUD final : public Component {
public:
    static inline PerPeer<Ref<UIHUD>> Instance;

    Ref<ui::Panel> panel;
    Ref<ui::Image> healthSlider, nutritionSlider;
    Ref<ui::Label> healthText, nutritionText, roundsText, fundsText;

    void ShowNutrition(int32_t value);                  // of 100
    void ShowRounds(const std::optional<int>& rounds);  // for the weapon in his hands; none without one

    void OnCreate() override { *Instance = this; }
    void OnFrame() override;

private:
    ui::HurtFlash hurt_;
};

}  // namespace game
