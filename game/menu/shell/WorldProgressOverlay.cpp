#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "game/menu/MainMenuManager.h"
#include "game/menu/ads/AdsManager.h"
#include "game/menu/shell/Tile.h"
#include "game/profile/PlayerCurrencyController.h"
#include "game/screens/WarningTextManager.h"

namespace game {

// The stages that a player can enter.
struct WorldProgressOverlay : MenuOverlay {
    Ref<AdsManager> ads;
    Ref<const SceneObject> tutorialPicture, skirmishPicture, warzonePicture;
    Ref<ui::Button> tutorialButton, skirmishButton, warzoneButton, adButton;
    Ref<SceneObject> loadingImage;

    void OnCreate() override {
        tutorialButton->Clicked.Add(this, [this] { LoadTutorialStage(); });
        skirmishButton->Clicked.Add(this, [this] { LoadSkirmishStage(); });
        warzoneButton->Clicked.Add(this, [] {
            LoadWarzoneStage();
            WarningTextManager::Instance().ShowWarning("The war zone is closed");
        });
        adButton->Clicked.Add(this, [this] { ads->AskForRewardedAd(); });
    }
    void OnEnable() override { loadingImage->SetActive(false); }

    void LoadTutorialStage() { Enter("Game2"); }
    void LoadSkirmishStage() {
        PlayerCurrencyController& currency = **PlayerCurrencyController::Instance;
        if (currency.PlayerPassportCount < 1)
            return WarningTextManager::Instance().ShowWarning("You don't have enough passports", 2);
        if (Enter("America new")) currency.BeginSkirmish();
    }
    static void LoadWarzoneStage() { Log::Detail("Calling Warzone Stage"); }

private:
    // A second click in the frame that the first one still has enters nothing, and so costs nothing.
    bool Enter(std::string_view scene) {
        if (loadingImage->IsActive() || !Scenes::Load(scene)) return false;
        loadingImage->SetActive(true);
        return true;
    }
};
COMPONENT(WorldProgressOverlay) {
    field.Base<MenuOverlay>();
    field("ads", &WorldProgressOverlay::ads);
    field("tutorialPicture", &WorldProgressOverlay::tutorialPicture);
    field("skirmishPicture", &WorldProgressOverlay::skirmishPicture);
    field("warzonePicture", &WorldProgressOverlay::warzonePicture);
}

SCREEN(WorldProgressOverlay) {
    const ui::Box page = screen.Page("Choose a stage", {.ShowsScene = true, .IsFull = true, .IsBelowBar = true});
    page.Note("A skirmish takes one of your passports. New ones come with time, or for watching an ad.");
    const ui::Box stages = page.Columns().Tall();
    const auto add = [&](const Ref<const SceneObject>& picture, const char* name, const char* note, const char* icon,
                         const char* price) {
        const ui::Box tile = AddTile(stages, picture, name, note);
        const ui::Box row = tile.Row();
        row.Icon(icon, ui::Tone::Blue);
        row.Text(price);
        return Ref(tile.Get<ui::Button>());
    };
    self.tutorialButton = add(self.tutorialPicture, "Tutorial", "Quiet streets, to find your feet in", "school", "Free");
    self.skirmishButton = add(self.skirmishPicture, "Skirmish", "Every corner belongs to somebody", "badge", "1 passport");
    self.warzoneButton = add(self.warzonePicture, "War zone", "Nobody has come back from there yet", "lock", "Closed");
    const ui::Box loading = page.Column();
    loading.Waiting("Loading");
    self.loadingImage = loading;
    self.adButton = page.FooterButton("Watch an ad for coins and a passport");
}

void MainMenuManager::ToggleWorldProgressOverlay() { ShowOverlay<WorldProgressOverlay>(); }

}  // namespace game
