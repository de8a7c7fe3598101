#pragma once

#include "city/start/LoadSceneDataConfig.h"
#include "city/start/PlayerMenuSettings.h"
#include "engine/base/Peer.h"
#include "engine/scene/Event.h"

namespace engine::ui {
class Button;
class Panel;
}  // namespace engine::ui

namespace city {

class FriendsView;
class MainMenuBottomView;
class MainMenuConfigView;
class MainMenuSceneSelectionView;
class MainMenuToolbarView;
class PersonalSettings;

// The start menu: a list of scenes, and the settings of the chosen one. Edits go into the loaded assets and the preferences,
// never into content. It loads nothing itself: the GameBootstrapper listens.
class MainMenuSceneSelectionController : public Component {
public:
    static inline PerPeer<bool> StartFromMenu;   // the menu has been open in this run
    static inline PerPeer<int> ChosenScenes;     // each choice is a new game
    static inline PerPeer<bool> HasTouchScreen;  // the menu has shown its second list

    bool forceMobileConfigs = false;
    std::vector<Ref<LoadSceneDataConfig>> loadSceneDataConfigs, loadSceneDataConfigsMobile;
    Ref<MainMenuSceneSelectionView> mainMenuSceneSelectionView;
    Ref<FriendsView> friendsView;
    Ref<MainMenuToolbarView> mainMenuToolbarView;
    Ref<MainMenuConfigView> mainMenuConfigView;
    Ref<MainMenuBottomView> mainMenuBottomView;
    Ref<ui::Panel> page, question;  // Escape asks before the game ends
    Ref<ui::Button> stay, leave;
    Event<const LoadSceneDataConfig&> OnSceneLoad;

    bool IsMobile() const { return forceMobileConfigs; }
    std::span<const Ref<LoadSceneDataConfig>> LoadSceneDataConfigs() const {
        return IsMobile() ? loadSceneDataConfigsMobile : loadSceneDataConfigs;
    }

    void OnCreate() override;
    void OnFrame() override;

private:
    void LoadAll();
    void TakeUp(PersonalSettings& own);
    void SelectScene(int index);
    void SelectGameOfFriend(const std::string& scene, const std::string& news);
    void SelectTab(int index);
    void Reset();
    void SaveAndShow();
    const LoadSceneDataConfig* SelectedEntry() const;
    SettingsAsset* SelectedConfig() const;

    PlayerMenuSettings settings_;
};

}  // namespace city
