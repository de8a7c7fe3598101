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
    const ui::Box page = screen.Page("Statistics", {.ShowsScene = true});
    const ui::Box columns = page.Columns();
    const ui::Box fights = columns.Card("Fights").Wide();
    holder.killsText = fights.Figure("Kills");
    holder.deathsText = fights.Figure("Deaths");
    holder.KDRatioText = fights.Figure("Kills per death");
    holder.accuracyText = fights.Figure("Accuracy");
    holder.headshotsText = fights.Figure("Headshots");
    const ui::Box career = columns.Card("Career").Wide();
    holder.RankText = career.Figure("Rank");
    holder.totalMoneyEarnedText = career.Figure("Money earned");
    holder.totalDrugsSoldText = career.Figure("Drugs sold");
}

}  // namespace game
