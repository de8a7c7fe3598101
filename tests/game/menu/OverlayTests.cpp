#include "engine/input/Input.h"
#include "engine/scene/Application.h"
#include "engine/scene/Scenes.h"
#include "engine/storage/DataFiles.h"
#include "game/menu/MainMenuManager.h"
#include "game/menu/ads/AdsManager.h"
#include "tests/game/menu/Menu.h"

namespace game {
namespace {

// With a server the player is signed in as soon as the menu opens.
struct Overlays : FrontEnd {
    Overlays() { Game.Frames(10); }

    ServicesServer Server;
    Menu Game{{}, &Server};
};

TEST_F(Overlays, OneIsOpenAtATimeAndItsOwnTabClosesIt) {
    int opened = 0, closed = 0;
    MainMenuManager::OnOverlayOpened->Add([&] { ++opened; });
    MainMenuManager::OnOverlayClosed->Add([&] { ++closed; });
    EXPECT_TRUE(
        Game.Play("click \"Jobs\"\nsee \"This week\"\ngone \"The city is waiting\"\nclick \"Season\"\ngone \"This week\""));
    EXPECT_TRUE(Game.Play("click \"Season\"\ngone \"exp\""));
    EXPECT_EQ(std::pair(opened, closed), std::pair(2, 1));
    EXPECT_FALSE(Game.The<MainMenuManager>().AnyOverlayActive());
}

TEST_F(Overlays, WithoutServicesTheMenuStaysUsableAndSaysWhy) {
    Menu game{{}, nullptr};
    for (const ServiceCall call : {ServiceCall::GamesSignIn, ServiceCall::SignInAnonymously})
        HostedServices::SetFault(call, ServiceFault{TaskState::Failed});
    game.The<LoginManager>().SetEnabled(true);
    EXPECT_TRUE(game.Play("see \"The services do not answer\"\nclick \"Try again\"\nsee \"The services do not answer\""));
    EXPECT_TRUE(game.Play("click \"Play\"\nclick \"Watch an ad for coins and a passport\"\nsee \"nothing to show\""));
}

TEST_F(Overlays, ASkirmishCostsAPassportAndNobodyEntersWithoutOne) {
    EXPECT_TRUE(Game.Play("see \"3/3\""));
    Game.Currency().SetPlayerPassportCount(1);
    EXPECT_TRUE(Game.Play("click \"Play\"\nclick \"Skirmish\"\nsee \"Back to the menu\""));
    EXPECT_TRUE(Scenes::FindOpen("America new"));
    EXPECT_TRUE(ProfileDatabase::WaitForWrites(30));

    EXPECT_TRUE(Game.Play("click \"Back to the menu\"\nclick \"Play\""));
    Game.Currency().SetPlayerPassportCount(0);
    EXPECT_TRUE(
        Game.Play("click \"Skirmish\"\nsee \"You don't have enough passports\"\nwait 1.8\n"
                  "see \"You don't have enough passports\"\nwait 0.5\ngone \"You don't have enough passports\""));
    EXPECT_TRUE(Scenes::FindOpen("MainMenuScene"));
}

TEST_F(Overlays, KeysAndPadReachEverything) {
    Input::Current().ConnectPad(true);
    EXPECT_TRUE(Game.Play("see \"RB\"\npad RightShoulder\nsee \"Choose a stage\"\npad RightShoulder\nsee \"Choose a slot\""));
    // The first press brings the focus into the middle, the next ones lead on from there.
    EXPECT_TRUE(Game.Play("pad Left\npad Left\npad Left\npad South\nsee \"Choose your equipment\""));
    EXPECT_TRUE(Game.Play("pad Right\npad LeftStick 1 0\nwait 0.2\npad LeftStick 0 0\npad South\nsee \"Roy\""));
    EXPECT_TRUE(Game.Play("pad East\nsee \"The city is waiting\"\npress PageDown\nsee \"Choose a stage\""));
    EXPECT_TRUE(Game.Play("press Left\npress Left\npress Return\nsee \"Back to the menu\""));
}

TEST_F(Overlays, AScreenInBetweenCanBringTheMenu) {
    Game.Leave();
    Game.Stage.Create("Loader").AddComponent(*TypeInfo::Find("LoadSceneAsync"));
    EXPECT_TRUE(Game.Play("see \"The city is waiting\""));
}

TEST_F(Overlays, AHundredVisitsLeaveNothingBehind) {
    size_t components = 0;
    for (int visit = 0; visit < 100; ++visit) {
        Game.Leave();
        const size_t left = Game.Stage.FindAll<Component>(/*includeInactive=*/true).size();
        if (visit == 0) components = left;
        ASSERT_EQ(left, components);
        for (const Event<>* event : {&*UIDataSaver::OnPlayerCurrencyLoaded, &*UIDataSaver::OnPlayerStatsLoaded,
                                     &*UIDataSaver::OnPlayerEquipmentLoaded, &Application::Current().OnQuit})
            ASSERT_FALSE(event->HasListeners());
        Game.Open();
        Game.Frames(3);
    }
}

TEST_F(Overlays, AWatchedAdPaysAndAnInterstitialLeadsToTheChest) {
    EXPECT_TRUE(Game.Play("see \"3/3\""));
    Game.Currency().SetPlayerPassportCount(1);
    Game.The<AdsManager>().GiveReward({.RewardAmount = 25.9});
    EXPECT_EQ(std::pair(Game.Currency().PlayerCoinCount, Game.Currency().PlayerPassportCount), std::pair(25, 2));

    EXPECT_TRUE(
        Game.Play("click \"Play\"\nclick \"Watch an ad for coins and a passport\"\nclick \"Close\"\nsee \"50\"\nsee \"3/3\""));
    Game.The<AdsManager>().ShowInterstitialAd();
    EXPECT_TRUE(Game.Play("see \"From the house\"\nclick \"Close\"\nsee \"Knock\""));
    HostedServices::SetFault(ServiceCall::LoadAd, ServiceFault{.DelayFrames = 10});
    Game.The<AdsManager>().LoadInterstitialAd();
    Game.The<AdsManager>().ShowInterstitialAd();
    EXPECT_TRUE(Game.Play("see \"From the house\""));
}

}  // namespace
}  // namespace game
