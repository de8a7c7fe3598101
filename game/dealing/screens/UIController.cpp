#include "game/dealing/screens/UIController.h"

#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/KeyWords.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/character/Sounds.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/screens/Attention.h"
#include "game/screens/Money.h"
#include "game/screens/WorldLabel.h"

namespace game {

namespace {

constexpr Key UseKey = Key::F;

// What the armour would take off. Nothing reads the result yet but the log.
void NoteArmor(const SceneObject& player, float damage) {
    AttributeManager* attributes = player.Get<AttributeManager>();
    const Attribute* armor = attributes ? attributes->Find("Armor") : nullptr;
    if (!armor || armor->Value() <= 0) return;
    const float reduced = damage * (1 - std::clamp(2 * armor->Value() / armor->Max, 0.0f, 1.0f));
    Log::Detail("[Armor] Damage reduced from {} to {}", damage, reduced);
}

}  // namespace

COMPONENT(UIController) {
    using T = UIController;
    field("panel", &T::panel).Hidden();
    field("PlayerCashString", &T::PlayerCashString).Hidden();
    field("PlayerHealthBar", &T::PlayerHealthBar).Hidden();
    field("stock", &T::stock).Hidden();
    field("advice", &T::advice).Hidden();
    field("useButton", &T::useButton).Hidden();
    field("paidSound", &T::paidSound).Help("When he gets money");
    field("listenerMark", &T::listenerMark).Help("Over the head of whom he would talk to. Its object is inactive");
}

SCREEN(UIController) {
    const ui::Box corner = screen.Corner(ui::Corner::Bottom);
    corner.Get<ui::Rect>().maxSize.x = ui::Theme::Current().widestPage;
    self.panel = corner.Panel();
    self.advice = corner.Plate().Text({});
    self.useButton = corner.Button({});
    self.useButton->Owner().SetActive(false);
    const ui::Box row = corner.Plate().Columns();
    self.PlayerHealthBar = row.Meter("favorite", ui::Tone::Bad);
    self.PlayerHealthBar->Owner().Parent()->Get<ui::Rect>()->size.x = ui::Theme::Current().numberWidth;
    self.PlayerCashString = row.Counter("payments", MoneyText(0), ui::Tone::Good);
    self.stock = row.Counter("eco", "0", ui::Tone::Good);
    corner.Object().SetActive(false);
}

void UIController::OnCreate() {
    useButton->Clicked.Add(this, [this] { wasUseClicked_ = true; });
    EventBus::ListenOn(Owner(), *this, "OnHealthDamage",
                       [this](float amount, Vec3, Vec3, SceneObject*, Collider*) { NoteArmor(Owner(), amount); });
}

void UIController::OnFrame() {
    const PlayerController* player = Owner().Get<PlayerController>();
    const bool isShown = player && player->playerUI && player->playerUI->IsActive();
    panel->SetShown(isShown);
    const MPHealth* body = Owner().Get<MPHealth>();
    if (const Attribute* health = body ? body->HealthAttribute() : nullptr) {
        PlayerHealthBar->fill = health->Value() / health->Max;
        if (isShown) hurt_.Watch(static_cast<int>(std::ceil(health->Value())), GetStage().Time.Now().Delta);
    }
}

void UIController::UpdateCashString(int32_t cash) {
    const int32_t change = cash - std::exchange(cash_, cash);
    PlayerCashString->text = MoneyText(cash);
    if (change > 0) PlayAt(paidSound, Owner().Position());
}

void UIController::ShowStock(int32_t count) { stock->text = std::to_string(count); }

void UIController::ToggleUseButton(bool isShown, std::string_view use) {
    ui::KeyWords::Set(*useButton->label, fmt::format("{{{}|West}}: {}", NameOf(UseKey), use));
    useButton->Owner().SetActive(isShown);
}

void UIController::MarkListener(const SceneObject* listener) {
    constexpr float AboveHisSign = 2.3f;  // m
    if (!listenerMark) return;
    SceneObject& mark = listenerMark->Owner();
    if (listener) mark.SetPosition(listener->Position() + Up * AboveHisSign);
    if (mark.IsActive() == (listener != nullptr)) return;
    mark.SetActive(listener != nullptr);
    if (listener && listenerMark->label) ui::KeyWords::Set(*listenerMark->label, fmt::format("{{{}|West}}", NameOf(UseKey)));
}

void UIController::Advise(std::string_view whatToDo) {
    advice->text = whatToDo;
    advice->Owner().Parent()->SetActive(!whatToDo.empty());
}

bool UIController::UseWasPressed() const {
    return wasUseClicked_ || Attention::WasPressedInPlay(UseKey) || Attention::WasPressedInPlay(Key::E);
}

void UIController::CallToMeFunction(SceneObject& player) { (*callToMe)(player); }

}  // namespace game
