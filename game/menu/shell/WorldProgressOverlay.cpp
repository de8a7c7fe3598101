#include "engine/base/Log.h"
#include "engine/net/Friends.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "game/menu/MainMenuManager.h"
#include "game/menu/ads/AdsManager.h"
#include "game/menu/shell/Tile.h"
#include "game/profile/PlayerCurrencyController.h"
#include "game/screens/FriendsNote.h"
#include "game/screens/WarningTextManager.h"

namespace game {

// Another street beside the tutorial and the skirmish.
struct StreetStage {
    std::string scene, title, description;
    Ref<const SceneObject> picture;
    bool takesPassport = true;

    Ref<ui::Button> Button;
};
RECORD(StreetStage) {
    field("scene", &StreetStage::scene).Help("The name of a scene that Scenes.asset lists");
    field("title", &StreetStage::title);
    field("description", &StreetStage::description);
    field("picture", &StreetStage::picture).Help("A template");
    field("takesPassport", &StreetStage::takesPassport);
}

// The stages that a player can enter.
struct WorldProgressOverlay : MenuOverlay {
    Ref<AdsManager> ads;
    Ref<const SceneObject> tutorialPicture, skirmishPicture, warzonePicture;
    std::vector<StreetStage> streets;
    Ref<ui::Button> tutorialButton, skirmishButton, warzoneButton, adButton;
    Ref<SceneObject> loadingImage;

    void OnCreate() override {
        tutorialButton->Clicked.Add(this, [this] { LoadTutorialStage(); });
        skirmishButton->Clicked.Add(this, [this] { LoadSkirmishStage(); });
        for (const StreetStage& street : streets) {
            street.Button->Clicked.Add(this, [this, scene = street.scene, takesPassport = street.takesPassport] {
                takesPassport ? LoadSkirmish(scene) : void(Enter(scene));
            });
        }
        warzoneButton->Clicked.Add(this, [] {
            LoadWarzoneStage();
            WarningTextManager::Instance().ShowWarning("The war zone is closed");
        });
        adButton->Clicked.Add(this, [this] { ads->AskForRewardedAd(); });
    }
    void OnEnable() override { loadingImage->SetActive(false); }

    void LoadTutorialStage() { Enter("Game2"); }
    void LoadSkirmishStage() { LoadSkirmish("America new"); }
    static void LoadWarzoneStage() { Log::Detail("Calling Warzone Stage"); }

private:
    void LoadSkirmish(std::string_view scene) {
        PlayerCurrencyController& currency = **PlayerCurrencyController::Instance;
        if (currency.PlayerPassportCount < 1)
            return WarningTextManager::Instance().ShowWarning("You don't have enough passports", 2);
        if (Enter(scene)) currency.BeginSkirmish();
    }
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
    field("streets", &WorldProgressOverlay::streets).Help("More stages, between the skirmish and the war zone");
}

SCREEN(WorldProgressOverlay) {
    const ui::Box page = screen.Page("Choose a stage", {.ShowsScene = true, .IsFull = true, .IsBelowBar = true});
    const bool hasFriends = !Friends::HostOf("rooms").empty() || !Friends::LineOf("rooms").empty();
    page.Note(fmt::format("A skirmish takes one of your passports. New ones come with time, or for watching an ad.{}",
                          hasFriends ? " Friends who choose the same stage meet there." : ""));
    const ui::Box stages = page.Columns().Tall();
    const auto add = [&](const Ref<const SceneObject>& picture, const std::string& name, const std::string& note,
                         const char* icon, const char* price) {
        const ui::Box tile = AddTile(stages, picture, name, note);
        const ui::Box row = tile.Row();
        row.Icon(icon, ui::Tone::Blue);
        row.Text(price);
        return Ref(tile.Get<ui::Button>());
    };
    const auto addStreet = [&](const Ref<const SceneObject>& picture, const std::string& name, const std::string& note,
                               bool takesPassport) {
        return takesPassport ? add(picture, name, note, "badge", "1 passport") : add(picture, name, note, "school", "Free");
    };
    self.tutorialButton =
        addStreet(self.tutorialPicture, "Tutorial", "Quiet streets, to find your feet in", /*takesPassport=*/false);
    self.tutorialButton->isEntry = true;  // it costs nothing
    self.skirmishButton =
        addStreet(self.skirmishPicture, "Skirmish", "More corners, for up to four players", /*takesPassport=*/true);
    for (StreetStage& street : self.streets)
        street.Button = addStreet(street.picture, street.title, street.description, street.takesPassport);
    self.warzoneButton = add(self.warzonePicture, "War zone", "Nobody has come back from there yet", "lock", "Closed");
    AddFriendsNote(page, "rooms", /*isOwnServer=*/false);
    const ui::Box loading = page.Column();
    loading.Waiting("Loading");
    self.loadingImage = loading;
    self.adButton = page.FooterButton("Watch an ad for coins and a passport");
}

void MainMenuManager::ToggleWorldProgressOverlay() { ShowOverlay<WorldProgressOverlay>(); }

}  // namespace game
