#include "game/dealing/screens/UIController.h"

#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/screens/Attention.h"

namespace game {

namespace {

constexpr Key UseKey = Key::F;

// What the armour would take off. Nothing reads the result yet but the log.
void NoteArmor(const SceneObject& player, float damage) {
    AttributeManager* attributes = player.Get<AttributeManager>();
    const Attribute* armor = attributes ? attributes->Find("Armor") : nullptr;
    if (!armor || armor->Value() <= 0) return;
    const float reduced = damage * (1 - std::clamp(2 * armor->Value() / armor->Max, 0.0f, 1.0f));
    Log::Information("[Armor] Damage reduced from {} to {}", damage, reduced);
}

}  // namespace

COMPONENT(UIController) {
    using T = UIController;
    field("panel", &T::panel).Hidden();
    field("PlayerCashString", &T::PlayerCashString).Hidden();
    field("PlayerHealthBar", &T::PlayerHealthBar).Hidden();
    field("useButton", &T::useButton).Hidden();
}

SCREEN(UIController) {
    const ui::Box corner = screen.Corner(ui::Corner::Bottom);
    self.panel = corner.Panel();
    self.useButton = corner.Button(fmt::format("{}: Use", NameOf(UseKey)));
    self.useButton->Owner().SetActive(false);
    const ui::Box row = corner.Plate().Columns();
    self.PlayerHealthBar = row.Meter("favorite", ui::Tone::Bad);
    self.PlayerHealthBar->Owner().Parent()->Get<ui::Rect>()->size.x = ui::Theme::Current().numberWidth;
    self.PlayerCashString = row.Counter("payments", "$0", ui::Tone::Good);
    corner.Object().SetActive(false);
}

void UIController::OnCreate() {
    useButton->Clicked.Add(this, [this] { wasUseClicked_ = true; });
    EventBus::ListenOn(Owner(), *this, "OnHealthDamage",
                       [this](float amount, Vec3, Vec3, SceneObject*, Collider*) { NoteArmor(Owner(), amount); });
}

void UIController::OnFrame() {
    const PlayerController* player = Owner().Get<PlayerController>();
    panel->SetShown(player && player->playerUI && player->playerUI->IsActive());
    const MPHealth* body = Owner().Get<MPHealth>();
    if (const Attribute* health = body ? body->HealthAttribute() : nullptr)
        PlayerHealthBar->fill = health->Value() / health->Max;
}

void UIController::UpdateCashString(int32_t cash) { PlayerCashString->text = fmt::format("${}", cash); }

void UIController::ToggleUseButton(bool isShown) { useButton->Owner().SetActive(isShown); }

bool UIController::UseWasPressed() const {
    return wasUseClicked_ || Attention::WasPressedInPlay(UseKey) || Attention::WasPressedInPlay(PadButton::West);
}

void UIController::CallToMeFunction(SceneObject& player) { (*callToMe)(player); }

}  // namespace game
