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
    constexpr float Lowest = 0.08f, Highest = 0.9f, Step = 0.1f, MostMoved = 2.2f;  // of the picture; metres
    if (const SceneCamera* camera = SceneCamera::Main(GetStage())) {
        const Vec3 wanted = isOfThePlayer ? BesideThePlayer(*camera) : place_;
        Vec3 place = wanted;
        const auto isAt = [&](const auto& isThere) {
            const Vec3 seen = camera->ToViewport(place);
            return seen.z > 0 && isThere(seen.y) && std::abs(place.y - wanted.y) < MostMoved;
        };
        while (isAt([](float height) { return height > Highest; })) place.y -= Step;
        while (isOfThePlayer && isAt([](float height) { return height < Lowest; })) place.y += Step;
        Owner().SetPosition(place);
    }
    WorldUIItem::OnLateFrame();
}

// High above a thing that is behind or beside him it would seem to belong to what he faces. So it comes down to the thing, or
// as near to it as the picture reaches. Indoors the camera is low, and what is higher than its eye would hang at the ceiling.
Vec3 WorldButton::BesideThePlayer(const SceneCamera& camera) const {
    constexpr float Gliding = 0.8f, Farthest = 0.7f, Low = 0.3f, BelowEye = 0.8f;  // metres
    const std::optional<PlayerInView> player = camera.Player();
    if (!player) return place_;
    const Vec3 forward = NormalizedSafe(Flat(camera.Owner().Forward()));
    const float ahead = Dot(thing_ - player->Feet, forward);
    const Vec3 low = thing_ + forward * std::max(-Farthest - ahead, 0.0f) + Up * Low;
    const float highest = std::max(camera.Owner().Position().y - BelowEye, thing_.y + Low);
    const Vec3 high(place_.x, std::min(place_.y, highest), place_.z);
    return Lerp(low, high, std::clamp(ahead / Gliding, 0.0f, 1.0f));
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
