#pragma once

#include "city/demos/tiles/TileGridView.h"

namespace city::tiles {

class TileGameMobileInput;

// The pages of the palette, as buttons with their names.
class PagePanel : public Component {
public:
    Event<int> OnPackageClicked;

    void Init(const std::vector<std::string>& pages);
    void Clear();

private:
    void Choose(int page);
    std::vector<Ref<ui::Button>> buttons_;
};

// The screen of the tile game. It raises events for what the player wants, and shows what it is told.
class TileGameUI : public Component {
public:
    Ref<TileGridViewIconData> icons;
    Ref<TileGridView> tileGridView;
    Ref<PagePanel> pagePanel;
    Ref<ui::Button> removeButton, menuButton;

    Event<int> OnPageSelected;
    Event<int> OnTileSelected;  // the ID of a template
    Event<PrefabType, int> OnVariantSelected;
    Event<PlacingType> OnModeClicked;
    Event<> OnVariantPopupOpened;

    void InitPages(const std::vector<std::string>& pages) { pagePanel->Init(pages); }
    void Populate(const TilePrefabDataContainer& page) { tileGridView->Populate(page); }
    void SetVariant(PrefabType type, int variant) { tileGridView->SetVariant(type, variant); }
    virtual void Unselect();
    void GoBack();  // closes what is open, or else leads to the menu

    void OnCreate() override;

protected:
    virtual void OnTileSelectedInternal(int id);
    virtual void OnModeSelectedInternal(PlacingType type);
};

// Shows the buttons of the touch input while they do something.
class TileGameMobileUI : public TileGameUI {
public:
    Ref<TileGameMobileInput> mobileInput;

    void Unselect() override;
    void OnStart() override;

protected:
    void OnTileSelectedInternal(int id) override;
    void OnModeSelectedInternal(PlacingType type) override;
};

// Explains the game to those who have never closed it.
class Tutorial : public Component {
public:
    static constexpr std::string_view RuntimeRoadTutorialKey = "RuntimeRoadTutorial";  // a preference

    std::string text;
    Dictionary<std::string, std::string> keys;  // what each one does
    Ref<ui::Panel> tutorialCanvas;
    Ref<ui::Button> closeButton;

    void SwitchPanel(bool isShown) { tutorialCanvas->SetShown(isShown); }
    void OnStart() override;
};

}  // namespace city::tiles
