/*
 * Makes a menu overlay that consists of one page titled "Shop" and takes its fields from
 * MenuOverlay.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "game/menu/MainMenuManager.h"

// What docs/main-menu.md shows.
namespace game::main_menu_page {

struct ShopOverlay : MenuOverlay {};
COMPONENT(ShopOverlay) { field.Base<MenuOverlay>(); }
SCREEN(ShopOverlay) { screen.Page("Shop", {.ShowsScene = true, .IsFull = true, .IsBelowBar = true}); }

}  // namespace game::main_menu_page
