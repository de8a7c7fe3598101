#include "game/combat/UIHUD.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "game/combat/Health.h"
#include "game/screens/Attention.h"
#include "game/screens/Money.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(UIHUD) {}

SCREEN(UIHUD) {
    const ui::Box corner = screen.Corner(ui::Corner::Bottom), row = corner.Plate().Columns();
    corner.Get<ui::Rect>().maxSize.x = INFINITY;  // three columns are wider than what else stands in corners
    const ui::Box health = row.Column(), nutrition = row.Column();
    self.panel = corner.Panel();
    self.healthText = health.Note({});
    self.healthSlider = health.Meter("favorite", ui::Tone::Bad);
    self.nutritionText = nutrition.Note({});
    self.nutritionSlider = nutrition.Meter("restaurant", ui::Tone::Accent);
    self.fundsText = row.Counter("paid", {});
    self.roundsText = row.Counter("adjust", {});
    for (const Ref<ui::Image>& slider : {self.healthSlider, self.nutritionSlider})
        slider->Owner().Parent()->Get<ui::Rect>()->size.x = ui::Theme::Current().numberWidth;
    nutrition.Object().SetActive(false);
    self.ShowRounds(std::nullopt);
    corner.Object().SetActive(false);
}

void UIHUD::OnFrame() {
    const Health* health = Health::localPlayer->Get();
    panel->SetShown(health && Attention::IsScreenFree());
    if (!health) return;
    const int32_t now = health->isDeath ? 0 : *health->currentHealth;
    hurt_.Watch(now, GetStage().Time.Now().Delta);
    healthSlider->fill = static_cast<float>(now) / Health::maxHealth;
    if (const NetPlayer* player = health->Owner().Get<NetPlayer>()) fundsText->text = MoneyText(player->funds);
    healthText->text = fmt::format("Health: {}/{}", now, Health::maxHealth);
}

void UIHUD::ShowNutrition(int32_t value) {
    nutritionSlider->fill = static_cast<float>(value) / 100;
    nutritionText->text = fmt::format("Nutrition: {}/100", value);
    nutritionText->Owner().Parent()->SetActive(true);
}

void UIHUD::ShowRounds(const std::optional<int>& rounds, int further) {
    roundsText->Owner().Parent()->SetActive(rounds.has_value());
    if (rounds) roundsText->text = fmt::format("{}{}", *rounds, further > 0 ? fmt::format(" + {}", further) : "");
}

}  // namespace game
