/*
 * Builds the page of statistics as two columns of cards and hands the number label of each card to
 * the PlayerInfoController, which writes into them whenever its values change. The page itself
 * reads no values. Its reference to the holder must be set before the screen is built.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/profile/PlayerInfoController.h"

namespace game {

// Gives the holder of the statistics its labels. It may be hidden while the holder goes on.
struct StatisticsPage : Component {
    Ref<PlayerInfoController> statistics;
};
COMPONENT(StatisticsPage) { field("statistics", &StatisticsPage::statistics); }

SCREEN(StatisticsPage) {
    PlayerInfoController& holder = *self.statistics;
    const ui::Box page = screen.Page("Statistics", {.ShowsScene = true, .IsFull = true, .IsBelowBar = true});
    // Makes one card and returns a reference to its number alone, since icon and caption stay as
    // they are.
    const auto add = [](const ui::Box& row, const char* icon, const char* caption, ui::Tone tone) {
        const ui::Box card = row.Card().Wide();
        card.Icon(icon, tone);
        card.Spacer();
        // The zero stands until the holder next shows its values, as handing over a label does not
        // fill it.
        ui::Label& number = card.Title("0");
        card.Text(caption, ui::Tone::Note);
        return Ref(number);
    };
    const ui::Box fights = page.Columns().Tall();
    holder.killsText = add(fights, "gps_fixed", "Kills", ui::Tone::Bad);
    holder.deathsText = add(fights, "sentiment_very_dissatisfied", "Deaths", ui::Tone::Bad);
    holder.KDRatioText = add(fights, "balance", "Kills per death", ui::Tone::Bad);
    holder.headshotsText = add(fights, "person_pin", "Headshots", ui::Tone::Bad);
    const ui::Box career = page.Columns().Tall();
    holder.RankText = add(career, "leaderboard", "Rank", ui::Tone::Accent);
    holder.totalMoneyEarnedText = add(career, "payments", "Money earned", ui::Tone::Accent);
    holder.totalDrugsSoldText = add(career, "local_pharmacy", "Drugs sold", ui::Tone::Accent);
    holder.accuracyText = add(career, "track_changes", "Accuracy last time, in %", ui::Tone::Accent);
}

}  // namespace game
