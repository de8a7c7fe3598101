/*
 * Builds the palette and the tutorial's dialog, and turns clicks into events for whoever runs the
 * game. A click passes from the page panel, the tile grid or a button to the TileGameUI, which
 * moves the marks first and raises its own event last. The mobile screen overrides those handlers
 * to switch the touch buttons as well. OnCreate subscribes to the controls that Build puts into
 * the fields, so the screen has to be built before it runs.
 */
#include "city/demos/tiles/TileGameUI.h"

#include "city/demos/tiles/TileGameInput.h"
#include "city/start/SceneService.h"
#include "engine/scene/Describe.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/FocusKeys.h"

namespace city::tiles {

COMPONENT(PagePanel) {}
COMPONENT(TileGameUI) { field("icons", &TileGameUI::icons); }
COMPONENT(TileGameMobileUI) {
    field.Base<TileGameUI>();
    field("mobileInput", &TileGameMobileUI::mobileInput);
}
COMPONENT(Tutorial) {
    field("text", &Tutorial::text);
    field("keys", &Tutorial::keys).Help("What each one does");
}

namespace {

void Build(TileGameUI& self, ui::ScreenBuilder& screen) {
    const ui::Box palette = screen.Corner(ui::Corner::TopLeft).Plate();
    self.pagePanel = palette.Row().Object().Add<PagePanel>();
    self.tileGridView = palette.Scrolling().Object().Add<TileGridView>();
    self.tileGridView->tileGridViewIconData = self.icons;
    self.removeButton = palette.Button("Remove", "delete");
    palette.Object().Add<ui::FocusKeys>().isInPlay = true;
    self.menuButton = screen.Corner(ui::Corner::TopRight).Button("Menu", "menu");
}

}  // namespace

SCREEN(TileGameUI) { Build(self, screen); }
SCREEN(TileGameMobileUI) { Build(self, screen); }

SCREEN(Tutorial) {
    const ui::Box dialog = screen.Dialog("Lay your own roads");
    dialog.Paragraph(self.text);
    for (const auto& [key, deed] : self.keys) dialog.KeyHint(key, deed);
    self.closeButton = dialog.MainButton("Start building");
    self.tutorialCanvas = dialog.Panel();
}

// Replaces the buttons of an earlier call. The first page is marked as chosen, but no event is
// raised for it, so the caller has to fill the grid with page 0 on its own.
void PagePanel::Init(const std::vector<std::string>& pages) {
    Clear();
    for (int page = 0; page < std::ssize(pages); ++page) {
        ui::Button& button = *buttons_.emplace_back(ui::Box(Owner()).Button(pages[page]));
        button.isChosen = page == 0;
        button.Clicked.Add(this, [this, page] { Choose(page); });
    }
}

void PagePanel::Clear() {
    for (const Ref<ui::Button>& button : std::exchange(buttons_, {})) DestroyNow(&button->Owner());
}

// The marks move before the event is raised, so listeners already see the new choice.
void PagePanel::Choose(int page) {
    for (int i = 0; i < std::ssize(buttons_); ++i) buttons_[i]->isChosen = i == page;
    OnPackageClicked(page);
}

void TileGameUI::OnCreate() {
    pagePanel->OnPackageClicked.Add(this, [this](int page) { OnPageSelected(page); });
    tileGridView->OnTileSelected.Add(this, [this](int id) { OnTileSelectedInternal(id); });
    tileGridView->OnVariantSelected.Add(this, [this](PrefabType type, int variant) { OnVariantSelected(type, variant); });
    tileGridView->OnVariantPopupOpened.Add(this, [this] { OnVariantPopupOpened(); });
    removeButton->Clicked.Add(this, [this] { OnModeSelectedInternal(PlacingType::Remove); });
    menuButton->Clicked.Add(this, [] { SceneService::LeaveToMenu(); });
}

void TileGameUI::Unselect() {
    tileGridView->Mark(0);
    removeButton->isChosen = false;
}

// Takes one step back for each call: first the tutorial, then an open pop-up, then the menu. The
// tutorial is closed through its button's event, so that the preference is stored as with a real
// click. DisablePopup closes and reports at once, so it must not be called just to ask.
void TileGameUI::GoBack() {
    const Tutorial* tutorial = Owner().Get<Tutorial>();
    if (tutorial && tutorial->tutorialCanvas->IsShown()) tutorial->closeButton->Clicked();
    else if (!tileGridView->DisablePopup()) SceneService::LeaveToMenu();
}

// A tile and the remove mode exclude each other, hence Unselect before the new mark.
void TileGameUI::OnTileSelectedInternal(int id) {
    Unselect();
    tileGridView->Mark(id);
    OnTileSelected(id);
}

void TileGameUI::OnModeSelectedInternal(PlacingType type) {
    Unselect();
    removeButton->isChosen = type == PlacingType::Remove;
    OnModeClicked(type);
}

void TileGameMobileUI::OnStart() { mobileInput->SwitchButtons(false); }

void TileGameMobileUI::Unselect() {
    TileGameUI::Unselect();
    mobileInput->SwitchButtons(false);
}

// The base has to go first: it calls the virtual Unselect, which switches the touch buttons off.
// In the other order they would be off after a tile is chosen.
void TileGameMobileUI::OnTileSelectedInternal(int id) {
    TileGameUI::OnTileSelectedInternal(id);
    mobileInput->SwitchButtons(true);
}

void TileGameMobileUI::OnModeSelectedInternal(PlacingType type) {
    TileGameUI::OnModeSelectedInternal(type);
    const bool removes = type == PlacingType::Remove;
    mobileInput->SwitchAction(removes, "Remove it");
    mobileInput->SwitchUnselect(removes);
}

void Tutorial::OnStart() {
    const std::string key(RuntimeRoadTutorialKey);
    // Any value but 0 means that the tutorial was closed before; then no handler is added either.
    if (Preferences::GetInt(key) != 0) return;
    SwitchPanel(true);
    closeButton->Clicked.Add(this, [this, key] {
        Preferences::SetInt(key, 1);
        SwitchPanel(false);
    });
}

}  // namespace city::tiles
