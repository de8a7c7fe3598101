#pragma once

#include "engine/base/Peer.h"
#include "engine/scene/Component.h"
#include "engine/scene/Event.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

class MainMenuManager;

// A panel of the main menu. It is open while its object is active.
class MenuOverlay : public Component {
public:
    Ref<MainMenuManager> mainMenuManager;
    std::string tab;  // its text in the bar. Overlays with the same one share it, and it opens the first; none: no tab
};

// Opens one overlay at a time. Its object also plays the menu's music.
class MainMenuManager : public Component {
public:
    static inline PerPeer<Ref<MainMenuManager>> Instance;
    static inline PerPeer<Event<>> OnOverlayOpened, OnOverlayClosed;  // by whether a switch leaves one open
    static inline PerPeer<Ref<MenuOverlay>> currentOverlay;           // that the last switch has left open

    std::vector<Ref<MenuOverlay>> overlays;
    Ref<SceneObject> loadingOverlay, mainMenu;  // what is to be seen before the player can do anything, and after that

    void ShowOverlay(const TypeInfo& kind);  // closes it when it is open, and closes all others
    template <typename Overlay>
    void ShowOverlay() {
        ShowOverlay(TypeInfo::Of<Overlay>());
    }
    // Each stands beside its overlay.
    void ToggleLoginOverlay();
    void ToggleStartMenuOverlay();
    void ToggleWorldProgressOverlay();
    void ToggleStatsOverlay();
    void ToggleLoadoutOverlay();
    void ToggleLoadoutEquipmentOverlay();
    void ToggleJobsOverlay();
    void ToggleSeasonPassOverlay();
    void ToggleChestOverlay();

    void HideAllWindows();
    void AlreadyLoggedIn();
    bool AnyOverlayActive() const { return anyOverlayActive_; }
    const MenuOverlay* OpenOverlay() const { return anyOverlayActive_ ? currentOverlay->Get() : nullptr; }

    void OnCreate() override;
    void OnStart() override;

private:
    bool anyOverlayActive_ = false;
};

}  // namespace game
