#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

#include <functional>

namespace engine {
class SceneCamera;
namespace ui {
class Button;
}
}  // namespace engine

// A button that floats above something in the world. content/City/WorldButton.template is one.
namespace city {

// Turns its face to the main camera: its forward axis points away from it.
class WorldUIItem : public Component {
public:
    void OnLateFrame() override;
};

class WorldButton : public WorldUIItem {
public:
    Ref<ui::Button> button;      // made by its screen
    bool givesWay = false;       // to a nearer one that would lie over it
    bool isOfThePlayer = false;  // who is at the thing

    void Initialize(std::function<void()> onClick, std::string_view buttonLabel);  // an empty label keeps the text
    void SetText(std::string_view buttonLabel);
    void SetPosition(const Vec3& position, const Vec3& thing) {
        Owner().SetPosition(place_ = position);
        thing_ = thing;
    }

    void OnCreate() override;
    void OnEnable() override { onClick_ = nullptr; }
    void OnLateFrame() override;

private:
    Vec3 BesideThePlayer(const SceneCamera& camera) const;

    Vec3 place_{0, 0, 0}, thing_{0, 0, 0};
    std::function<void()> onClick_;
};

class WorldInteractView : public Component {
public:
    static constexpr std::string_view DEFAULT_BUTTON_LABLE = "Enter";

    Ref<WorldButton> worldButton;
    Vec3 worldButtonOffset{0, 3, 0};

    // Shows it, with this one action.
    void SetWorldButton(const Vec3& worldPosition, std::function<void()> onClickAction, std::string_view text = {});
    void SwitchWorldButtonState(bool isActive) { Owner().SetActive(isActive); }
    void SetPosition(const Vec3& worldPosition) { worldButton->SetPosition(worldPosition + worldButtonOffset, worldPosition); }
    void SetText(std::string_view text) { worldButton->SetText(text); }
};

}  // namespace city
