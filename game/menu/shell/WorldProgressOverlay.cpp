#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/net/Friends.h"
#include "engine/relay/RoomClient.h"
#include "engine/relay/RoomServiceSettings.h"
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

constexpr const char *TutorialScene = "Game2", *SkirmishScene = "America new";

struct StageTile {
    std::string Scene;
    Ref<ui::Button> Button;
    Ref<ui::Label> Friends;  // how many are there
    bool IsFull = false;
};

// The stages that a player can enter, and in which of them friends are.
struct WorldProgressOverlay : MenuOverlay, RoomCallbacks {
    Ref<RoomServiceSettings> service;
    Ref<AdsManager> ads;
    Ref<const SceneObject> tutorialPicture, skirmishPicture, warzonePicture;
    std::vector<StreetStage> streets;
    Ref<ui::Button> tutorialButton, skirmishButton, warzoneButton, adButton;
    Ref<SceneObject> loadingImage;
    std::vector<StageTile> tiles;  // of the stages that are open
    Ref<ui::Label> version;        // why a friend is in none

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
    void OnEnable() override {
        loadingImage->SetActive(false);
        rooms_.clear();
        ShowFriends();
        ListenToRooms(*this);
    }
    void OnDisable() override {
        StopListening();
        if (std::exchange(looksForFriends_, false)) RoomClient::Disconnect();
    }
    void OnFrame() override {
        constexpr double Pause = 5;  // s
        if (!service || !SharesServer("rooms") || RoomClient::State() > RoomClientState::ClientCreated || Uptime() < nextLook_)
            return;
        nextLook_ = Uptime() + Pause;
        looksForFriends_ = RoomClient::Connect(*service);
    }
    void OnConnectedToMaster() override { RoomClient::JoinLobby(); }
    void OnRoomList(const std::vector<RoomInfo>& changed) override {
        for (const RoomInfo& room : changed) {
            rooms_.erase(room.Name);
            if (!room.WasRemoved) rooms_[room.Name] = room;
        }
        ShowFriends();
    }
    void OnDisconnected(const std::string&) override {
        rooms_.clear();
        ShowFriends();
    }

    void LoadTutorialStage() { Enter(TutorialScene); }
    void LoadSkirmishStage() { LoadSkirmish(SkirmishScene); }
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
        constexpr float ToRead = 4;  // s
        if (std::ranges::find(tiles, scene, &StageTile::Scene)->IsFull) {
            WarningTextManager::Instance().ShowWarning(FullStreetNote, ToRead);
            return false;
        }
        if (loadingImage->IsActive() || !Scenes::Load(scene)) return false;
        loadingImage->SetActive(true);
        return true;
    }

    // The focus begins where most of them are and wait for others.
    void ShowFriends() {
        version->text = !rooms_.empty() || !RoomClient::SeesOtherVersions() ? "" : OtherVersionNote;
        const StageTile* entry = &tiles.front();
        int most = 0;
        for (StageTile& tile : tiles) {
            int friends = 0;
            bool hasPlace = false;
            for (const auto& [name, room] : rooms_) {
                if (room.Properties.Get<std::string>(RoomScene) != tile.Scene) continue;
                friends += room.PlayerCount;
                hasPlace |= !room.IsFull();
            }
            tile.IsFull = friends > 0 && !hasPlace;
            tile.Friends->text = friends == 0   ? ""
                                 : tile.IsFull  ? fmt::format("Full: {} friends", friends)
                                 : friends == 1 ? "A friend is there"
                                                : fmt::format("{} friends are there", friends);
            if (tile.IsFull || friends <= most) continue;
            entry = &tile;
            most = friends;
        }
        for (const StageTile& tile : tiles) tile.Button->isEntry = &tile == entry;
    }

    std::map<std::string, RoomInfo> rooms_;  // of all streets, by name
    bool looksForFriends_ = false;
    double nextLook_ = 0;
};
COMPONENT(WorldProgressOverlay) {
    field.Base<MenuOverlay>();
    field("service", &WorldProgressOverlay::service).Help("The one of the streets: it knows where friends are");
    field("ads", &WorldProgressOverlay::ads);
    field("tutorialPicture", &WorldProgressOverlay::tutorialPicture);
    field("skirmishPicture", &WorldProgressOverlay::skirmishPicture);
    field("warzonePicture", &WorldProgressOverlay::warzonePicture);
    field("streets", &WorldProgressOverlay::streets).Help("More stages, between the skirmish and the war zone");
}

SCREEN(WorldProgressOverlay) {
    const ui::Box page = screen.Page("Choose a stage", {.ShowsScene = true, .IsFull = true, .IsBelowBar = true});
    page.Note(fmt::format("A skirmish takes one of your passports. New ones come with time, or for watching an ad.{}",
                          SharesServer("rooms") ? " Friends who choose the same stage meet there." : ""));
    const ui::Box stages = page.Columns().Tall();
    const auto add = [&](const StreetStage& stage, const char* icon, const char* price) {
        const ui::Box tile = AddTile(stages, stage.picture, stage.title, stage.description);
        const ui::Box row = tile.Row();
        row.Icon(icon, ui::Tone::Blue);
        row.Text(price);
        row.Spacer();
        return StageTile{stage.scene, tile.Get<ui::Button>(), row.Text({}, ui::Tone::Accent)};
    };
    const auto addStreet = [&](const StreetStage& street) {
        self.tiles.push_back(street.takesPassport ? add(street, "badge", "1 passport") : add(street, "school", "Free"));
        return self.tiles.back().Button;
    };
    self.tutorialButton = addStreet({.scene = TutorialScene,
                                     .title = "Tutorial",
                                     .description = "Quiet streets, to find your feet in",
                                     .picture = self.tutorialPicture,
                                     .takesPassport = false});
    self.tutorialButton->isEntry = true;  // it costs nothing
    self.skirmishButton = addStreet({.scene = SkirmishScene,
                                     .title = "Skirmish",
                                     .description = "More corners, for up to four players",
                                     .picture = self.skirmishPicture});
    for (StreetStage& street : self.streets) street.Button = addStreet(street);
    self.warzoneButton =
        add({.title = "War zone", .description = "Nobody has come back from there yet", .picture = self.warzonePicture}, "lock",
            "Closed")
            .Button;
    AddFriendsNote(page, "rooms", /*isOwnServer=*/false);
    self.version = page.Error();
    const ui::Box loading = page.Column();
    loading.Waiting("Loading");
    self.loadingImage = loading;
    self.adButton = page.FooterButton("Watch an ad for coins and a passport");
}

void MainMenuManager::ToggleWorldProgressOverlay() { ShowOverlay<WorldProgressOverlay>(); }

}  // namespace game
