#include "engine/scene/Describe.h"
#include "game/menu/MainMenuManager.h"

namespace game {

// The statistics, which the StatisticsPage on the same object shows.
struct StatsOverlay : MenuOverlay {};
COMPONENT(StatsOverlay) { field.Base<MenuOverlay>(); }

void MainMenuManager::ToggleStatsOverlay() { ShowOverlay<StatsOverlay>(); }

}  // namespace game
