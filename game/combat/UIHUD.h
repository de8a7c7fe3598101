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

    void ShowNutrition(int32_t value);  // of 100
    // For the weapon in his hands, and those that he would load next. None without a weapon.
    void ShowRounds(const std::optional<int>& rounds, int further = 0);

    void OnCreate() override { *Instance = this; }
    void OnFrame() override;

private:
    ui::HurtFlash hurt_;
};

}  // namespace game
