#include "game/menu/MainMenuManager.h"

#include "engine/base/Date.h"
#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/accounts/StartOrder.h"
#include "game/profile/Holders.h"

namespace game {

COMPONENT(MenuOverlay) {
    field("mainMenuManager", &MenuOverlay::mainMenuManager);
    field("tab", &MenuOverlay::tab).Help("Its text in the bar. Overlays with the same one share it, and it opens the first");
}

COMPONENT(MainMenuManager) {
    field.Order(StartOrder::MainMenuManager);
    field("overlays", &MainMenuManager::overlays);
    field("loadingOverlay", &MainMenuManager::loadingOverlay);
    field("mainMenu", &MainMenuManager::mainMenu);
}

void MainMenuManager::OnCreate() {
    if (!BecomeInstance(*this)) return;
    // No two visits bring the same jobs and rewards.
    const TimeSpan now = GetStage().Time.DateNow().Since1970;
    SharedRandom() =
        RandomGenerator::FromIndex(static_cast<uint32_t>(std::chrono::floor<std::chrono::milliseconds>(now).count()));
}

void MainMenuManager::OnStart() {
    HideAllWindows();
    ToggleLoginOverlay();
}

void MainMenuManager::ShowOverlay(const TypeInfo& kind) {
    const auto isOpen = [](const Ref<MenuOverlay>& overlay) { return overlay && overlay->Owner().IsActiveInHierarchy(); };
    for (const Ref<MenuOverlay>& overlay : overlays) {
        if (overlay) overlay->Owner().SetActive(&overlay->Type() == &kind && !isOpen(overlay));
    }
    const auto open = std::ranges::find_if(overlays, isOpen);
    anyOverlayActive_ = open != overlays.end();
    if (!anyOverlayActive_) return OnOverlayClosed->Raise();
    *currentOverlay = *open;
    OnOverlayOpened->Raise();
}

void MainMenuManager::HideAllWindows() {
    for (const Ref<MenuOverlay>& overlay : overlays) {
        if (overlay) overlay->Owner().SetActive(false);
    }
    anyOverlayActive_ = false;
}

void MainMenuManager::AlreadyLoggedIn() {
    if (loadingOverlay) loadingOverlay->SetActive(false);
    if (mainMenu) mainMenu->SetActive(true);
}

}  // namespace game
