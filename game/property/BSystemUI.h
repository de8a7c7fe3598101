#pragma once

#include "engine/scene/SceneObject.h"
#include "game/screens/Attention.h"

namespace engine::ui {
class Button;
class Label;
class Panel;
}  // namespace engine::ui

namespace game {

class BSystem;
class UICategory;

// What there is to build, by its categories. It lies beside the BSystem, which opens it.
class BSystemUI final : public Component {
public:
    Ref<ui::Panel> content;
    Ref<UICategory> uICategory;
    Ref<ui::Label> accountInfoText, ground, future;
    Ref<ui::Button> clearPlaceableButton, done;

    void SetActive(bool isActive);
    bool Active() const { return static_cast<bool>(attention_); }

    void OnCreate() override;
    void OnFrame() override;
    void OnDisable() override { SetActive(false); }

private:
    void Show(std::string path);  // of a category; "" is what holds all of them

    std::string path_;
    Attention attention_;
};

}  // namespace game
