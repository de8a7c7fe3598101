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

// Under a ceiling the camera is low, and the button would be above the picture.
void WorldButton::OnLateFrame() {
    constexpr float Highest = 0.9f, Step = 0.1f, MostDown = 2.2f;  // of the picture; metres
    if (const SceneCamera* camera = SceneCamera::Main(GetStage())) {
        Vec3 place = place_;
        const auto isAbove = [&](const Vec3& seen) { return seen.z > 0 && seen.y > Highest; };
        while (place.y > place_.y - MostDown && isAbove(camera->ToViewport(place))) place.y -= Step;
        Owner().SetPosition(place);
    }
    WorldUIItem::OnLateFrame();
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
