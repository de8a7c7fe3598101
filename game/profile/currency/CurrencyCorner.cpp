/*
 * Builds the menu's corner for progress and currencies. The coin, passport and timer labels are
 * handed to the controller and the timer, which write them from then on. Level and bar are read
 * from the controller each late frame instead.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/profile/PassportTimer.h"

#include <fmt/core.h>

namespace game {

// Level, coins and passports, at the top right of the menu.
struct CurrencyCorner : Component {
    Ref<PlayerCurrencyController> currency;
    Ref<PassportTimer> timer;
    Ref<ui::Label> level;
    Ref<ui::Image> progress;

    void OnLateFrame() override {
        const auto gained = static_cast<float>(currency->PlayerExperienceCount - currency->PreviousLevelExp);
        // With a level from 100 to 250, an experience of 175 fills 75 / 150, half the bar. Equal
        // bounds would divide by 0, so they show a full one.
        const auto needed = static_cast<float>(currency->NextLevelExp - currency->PreviousLevelExp);
        level->text = fmt::format("Level {}", currency->PlayerCurrentLevel);
        progress->fill = needed > 0 ? std::clamp(gained / needed, 0.0f, 1.0f) : 1;
    }
};
COMPONENT(CurrencyCorner) {
    field("currency", &CurrencyCorner::currency);
    field("timer", &CurrencyCorner::timer);
}

SCREEN(CurrencyCorner) {
    const ui::Box plate = screen.Corner(ui::Corner::TopRight).Plate();
    const ui::Box level = plate.Row();
    self.level = level.Text({});
    self.progress = level.Bar(ui::Tone::Good);
    self.currency->coinTextList.emplace_back(plate.Figure("Coins", "monetization_on", ui::Tone::Accent));
    self.currency->passportText = plate.Figure("Passports", "badge", ui::Tone::Blue);
    self.timer->timerText = plate.Number({}, ui::Tone::Note);
}

}  // namespace game
