#include "city/core/WorldInteractView.h"

#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace city {

COMPONENT(WorldUIItem) {}
COMPONENT(WorldButton) {
    field("button", &WorldButton::button).Hidden();
    field("givesWay", &WorldButton::givesWay).Help("It is left out where a nearer one with this would lie over it");
}
COMPONENT(WorldInteractView) {
    field("worldButton", &WorldInteractView::worldButton);
    field("worldButtonOffset", &WorldInteractView::worldButtonOffset).Unit("m").Help("From the place that it is given");
}

SCREEN(WorldButton) {
    const ui::Box middle = screen.InWorld();
    middle.Object().GetInParents<ui::Canvas>(/*includeInactive=*/true)->givesWay = self.givesWay;
    self.button = middle.Button(std::string(WorldInteractView::DEFAULT_BUTTON_LABLE));
}

void WorldUIItem::OnLateFrame() {
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    if (!camera) return;
    const Vec3 away = Owner().Position() - camera->Owner().Position();
    if (away != Zero) Owner().SetRotation(LookRotation(away));
}

void WorldButton::OnCreate() {
    button->Clicked.Add(this, [this] {
        // A copy, since the action may give the button another one.
        if (const std::function<void()> action = onClick_) action();
    });
}

void WorldButton::Initialize(std::function<void()> onClick, std::string_view buttonLabel) {
    onClick_ = std::move(onClick);
    if (!buttonLabel.empty()) SetText(buttonLabel);
}

void WorldButton::SetText(std::string_view buttonLabel) { button->label->text = buttonLabel; }

void WorldInteractView::SetWorldButton(const Vec3& worldPosition, std::function<void()> onClickAction, std::string_view text) {
    SwitchWorldButtonState(true);
    worldButton->Initialize(std::move(onClickAction), text.empty() ? DEFAULT_BUTTON_LABLE : text);
    SetPosition(worldPosition);
}

}  // namespace city
