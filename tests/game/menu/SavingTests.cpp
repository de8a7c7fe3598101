#include "engine/scene/Application.h"
#include "engine/scene/Describe.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/Preferences.h"
#include "game/menu/MainMenuManager.h"
#include "game/menu/rewards/JobsOverlay.h"
#include "tests/game/menu/Menu.h"

#include <sys/wait.h>

#include <csignal>
#include <random>

namespace game {

struct CountedAds : Component, IInterstitialAds {
    int Shown = 0;
    void ShowInterstitialAd() override { ++Shown; }
};
COMPONENT(CountedAds) {}

namespace {

constexpr std::string_view StatsFile = "Saves/player-stats-data.json", EquipmentFile = "Saves/player-equipment-data.json";
constexpr std::string_view RewardKey = "PlayerExpToIncrease", ExperienceKey = "MatchExperience";

constexpr std::string_view CurrencyText = R"({
  "PlayerPassportCount": 2,
  "PlayerCoinCount": 120,
  "PlayerExperienceCount": 40,
  "PlayerCurrentLevel": 0,
  "ClaimedRewards": {
    "0": true
  },
  "passportSaveTime": "2031-05-06T07:08:09.25+02:00",
  "lastRecordedTimer": "01:59:10.5000000"
})";
constexpr std::string_view StatsText = R"({
  "Kills": 11,
  "Deaths": 10,
  "KD_ratio": 1.1,
  "Accuracy": 0.0,
  "Headshots": 3,
  "TotalMoneyEarned": 900,
  "TotalDrugsSold": 4,
  "Exp": 45,
  "Rank": 2,
  "SaveTime": "2031-05-06T07:08:09.25+02:00"
})";
constexpr std::string_view EquipmentText = R"({
  "playerEquipmentList": [
    "Pistol"
  ],
  "primaryWeaponsSaveInfo": [
    {
      "equipmentName": "Rifle",
      "equipmentLevel": 2,
      "equipmentExperience": 3
    }
  ],
  "secondaryWeaponsSaveInfo": [],
  "itemSaveInfo": []
})";
constexpr std::pair<std::string_view, std::string_view> Files[] = {
    {CurrencyFile, CurrencyText}, {StatsFile, StatsText}, {EquipmentFile, EquipmentText}};

using Saving = FrontEnd;

TEST_F(Saving, WritesToTheByteWhatHasChangedAndNothingElse) {
    const std::function<void(Menu&)> occasions[] = {[](Menu& menu) { menu.Leave(); },
                                                    [](Menu&) { Application::Current().SetPaused(true); },
                                                    [](Menu&) { Application::Current().OnQuit(); }};
    for (const auto& occasion : occasions) {
        Menu menu;
        auto& equipment = menu.The<LoadoutEquipmentOverlay>();
        equipment.characterArray = {{.equipName = "Pistol"}};
        equipment.primaryWeaponArray = {{.equipName = "Rifle"}};
        for (auto* catalogue : {&equipment.secondayWeaponArray, &equipment.item1Array, &equipment.item2Array})
            catalogue->clear();
        for (const auto& [file, text] : Files) DataFiles::Write(file, text);
        menu.SignIn();
        for (const auto& [file, text] : Files) DataFiles::Write(file, "of another game");
        menu.Currency().IncreasePlayerCoinCount(1);
        occasion(menu);
        std::string changed(CurrencyText);
        EXPECT_EQ(DataFiles::Read(CurrencyFile), changed.replace(changed.find("120"), 3, "121"));
        for (const std::string_view file : {StatsFile, EquipmentFile}) EXPECT_EQ(DataFiles::Read(file), "of another game");
    }
    EXPECT_EQ(Log.Count(LogLevel::Error), 0);
}

// The game may be killed at any moment.
TEST_F(Saving, KeepsWithinASecondWhatThePlayerChanges) {
    Menu menu;
    menu.SignIn();
    menu.Frames();
    menu.Currency().IncreasePlayerCoinCount(7);
    menu.The<MainMenuManager>().ToggleLoadoutOverlay();
    EXPECT_TRUE(menu.Play("click \"Main weapon\"\nclick \"Equip\"\nwait 1.1"));
    EXPECT_EQ(Parsed<PlayerCurrencyInfoData>(DataFiles::Read(CurrencyFile)).PlayerCoinCount, 7);
    EXPECT_EQ(Parsed<PlayerEquipmentInfoData>(DataFiles::Read(EquipmentFile)).playerEquipmentList->size(), 1u);
    EXPECT_TRUE(Preferences::Has("Jobs"));
}

// A double click on the icon opens two.
TEST_F(Saving, TheSecondGameLeavesTheFirstOnesProfileAlone) {
    Menu first(Folder);
    first.SignIn();
    {
        Menu second(Folder);
        second.SignIn();
        const Peer::Scope asFirst(first.Player);
        first.Currency().IncreaseExperienceCount(100);
        first.Leave();
        const Peer::Scope asSecond(second.Player);
        second.Currency().IncreaseExperienceCount(5);
        second.Leave();
        second.Open();
        second.SignIn();
        EXPECT_EQ(second.Currency().PlayerExperienceCount, 5) << "it goes on as long as it is open";
    }
    EXPECT_TRUE(Log.Contains("Another game is open"));
    EXPECT_EQ(Parsed<PlayerCurrencyInfoData>(DataFiles::Read(CurrencyFile)).PlayerExperienceCount, 100);
}

TEST_F(Saving, WritesNothingForAUserWhoseRecordWasNotLoaded) {
    Menu menu;
    menu.Leave();
    menu.Open();
    menu.SignIn("ann");
    menu.The<LoginManager>().userID = "bob";
    menu.Leave();
    for (const auto& [file, text] : Files) EXPECT_FALSE(DataFiles::Exists(file));
}

TEST_F(Saving, ADamagedFileIsKeptAndTheStartValuesApply) {
    for (const std::string_view text : {"", "{\"PlayerCoinCount\": 12", "null", R"({"PlayerCoinCount": 1e99})",
                                        R"({"ClaimedRewards": {"x": true}})", R"({"passportSaveTime": "soon"})"}) {
        Menu menu;
        DataFiles::Write(CurrencyFile, text);
        menu.SignIn();
        menu.Leave();
        EXPECT_EQ(DataFiles::Read(fmt::format("{}.unreadable-1", CurrencyFile)), text);
        EXPECT_EQ(Parsed<PlayerCurrencyInfoData>(DataFiles::Read(CurrencyFile)).PlayerPassportCount, 3);
    }
}

TEST_F(Saving, TheMatchRewardIsStoredAtOnceAndPaidOnce) {
    Menu menu;
    menu.Stage.Find("Ads")->SetActive(false);
    const CountedAds& ads = menu.Stage.Create("Ads").Add<CountedAds>();
    DataFiles::Write(CurrencyFile, CurrencyText);
    PlayerCurrencyController::LeaveMatchReward(60, 20);
    PlayerCurrencyController::LeaveMatchReward(40, 10);
    menu.Frames();
    EXPECT_EQ(Preferences::GetInt(RewardKey), 100) << "it waits for a record";
    menu.SignIn();
    const auto stored = Parsed<PlayerCurrencyInfoData>(DataFiles::Read(CurrencyFile));
    EXPECT_EQ(stored.PlayerCoinCount, 220);
    EXPECT_EQ(stored.PlayerExperienceCount, 70);
    EXPECT_EQ(Preferences::GetInt(RewardKey) + Preferences::GetInt(ExperienceKey), 0);
    menu.SignIn();
    EXPECT_EQ(menu.Currency().PlayerCoinCount, 220);
    EXPECT_EQ(ads.Shown, 1);
}

TEST_F(Saving, ASkirmishThatWasBrokenOffGivesItsPassportBack) {
    Menu menu;
    menu.SignIn();
    for (const auto& [hasEnded, passports] : {std::pair(false, 3), {true, 2}}) {
        menu.Currency().BeginSkirmish();
        EXPECT_EQ(menu.Currency().PlayerPassportCount, 2);
        menu.Leave();
        if (hasEnded) PlayerCurrencyController::LeaveMatchReward(5, 0);
        menu.Open();
        menu.SignIn();
        EXPECT_EQ(menu.Currency().PlayerPassportCount, passports);
    }
}

TEST_F(Saving, WhatWasDoneInTheStreetIsStoredAtOnceAndCountedOnce) {
    Menu menu;
    DataFiles::Write(StatsFile, StatsText);
    PlayerInfoController::LeaveDeeds({.Kills = 2, .Accuracy = 40, .TotalMoneyEarned = 50, .TotalDrugsSold = 5});
    PlayerInfoController::LeaveDeeds({.Deaths = 2, .Exp = 10});
    for (int visit = 0; visit < 2; ++visit) {
        menu.SignIn();
        const auto stored = Parsed<PlayerStatsInfoData>(DataFiles::Read(StatsFile));
        EXPECT_TRUE(stored.Kills == 13 && stored.Deaths == 12 && stored.TotalMoneyEarned == 950 && stored.TotalDrugsSold == 9);
        EXPECT_TRUE(stored.KD_ratio == 1.08f && stored.Accuracy == 40 && stored.Exp == 55 && stored.Rank == 2);
    }
}

// Each save has one coin and one kill more, and the child reports it once it is through.
[[noreturn]] void SaveUntilKilled(const std::string& folder, int report) {
    Menu menu(folder);
    menu.SignIn();
    for (int turn = 0; turn < 10'000; ++turn) {
        menu.Currency().IncreasePlayerCoinCount(1);
        menu.The<PlayerInfoController>().SetPlayerKills(menu.Currency().PlayerCoinCount);
        Application::Current().OnQuit();
        if (::write(report, &menu.Currency().PlayerCoinCount, sizeof(int)) < 0) break;
    }
    ::_exit(0);
}

// It waits for the disk, so it is short. --gtest_repeat=10 makes it 200 kills.
TEST_F(Saving, AKillLeavesTheOldRecordOrTheNewOne) {
    std::random_device random;
    for (int round = 0; round < 20; ++round) {
        int pipe[2], saved = 0;
        ASSERT_EQ(::pipe(pipe), 0);
        const pid_t child = ::fork();
        ASSERT_GE(child, 0);
        if (child == 0) SaveUntilKilled(Folder, pipe[1]);
        ::close(pipe[1]);
        EXPECT_GT(::read(pipe[0], &saved, sizeof saved), 0);
        ::usleep(random() % 10'000);
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        while (::read(pipe[0], &saved, sizeof saved) > 0) continue;
        ::close(pipe[0]);

        const GameRun next(Folder);
        const int coins = Parsed<PlayerCurrencyInfoData>(DataFiles::Read(CurrencyFile)).PlayerCoinCount;
        const int kills = Parsed<PlayerStatsInfoData>(DataFiles::Read(StatsFile)).Kills;
        ASSERT_TRUE(saved <= kills && kills <= coins && coins <= saved + 1) << saved << " " << kills << " " << coins;
    }
}

struct Cloud : FrontEnd {
    Cloud() {
        Game.Frames(10);
        Game.Leave();
        Store(CurrencyText);
    }

    static std::string Location() { return fmt::format("users/{}/Currency", HostedAuth::CurrentUser().value().Id); }
    void Store(std::string_view text) {
        ProfileDatabase::Write(Location(), std::string(text));
        Game.Frames(5);
    }
    std::optional<std::string> Stored() {
        const auto read = ProfileDatabase::Read(Location());
        Game.Frames(5);
        return read.Result();
    }
    void Visit() {
        Game.Open();
        Game.Frames(10);
    }

    ServicesServer Server;
    Menu Game{{}, &Server};
};

TEST_F(Cloud, TheProfileIsAsItWasLeft) {
    Visit();
    Game.Currency().IncreasePlayerCoinCount(5);
    Game.The<PlayerInfoController>().IncreasePlayerKills(2);
    Game.Stage.UnloadAllScenesNow();
    Visit();
    EXPECT_EQ(Game.Currency().PlayerCoinCount, 125);
    EXPECT_EQ(Game.The<PlayerInfoController>().Kills, 2);
    EXPECT_FALSE(DataFiles::Exists(CurrencyFile));
    EXPECT_EQ(Log.Count(LogLevel::Error), 0);
}

TEST_F(Cloud, ARecordThatDidNotArriveIsNeverReplaced) {
    Preferences::SetInt(RewardKey, 100);
    for (const ServiceFault& fault : {ServiceFault{TaskState::Failed}, {TaskState::Cancelled}, {.DelayFrames = 12}}) {
        HostedServices::SetFault(ServiceCall::Read, fault);
        Visit();
        Game.Leave();
        HostedServices::SetFault(ServiceCall::Read, std::nullopt);
        EXPECT_EQ(Stored(), CurrencyText);
    }
    Store("[1]");
    Visit();
    Game.Leave();
    EXPECT_EQ(Stored(), "[1]");
    EXPECT_EQ(PlayerCurrencyController::WaitingCoins(), 100);
}

TEST_F(Cloud, WhatWaitsForOnePlayerIsNotGivenToAnother) {
    Visit();
    PlayerCurrencyController::LeaveMatchReward(60, 0);
    PlayerInfoController::LeaveDeeds({.Kills = 3});
    const auto jobs = [&] {
        std::string all;
        for (const auto& row : Game.The<JobsOverlay>().jobTypeButtonComponentsList) all += row->job.objective + "\n";
        return all;
    };
    const std::string own = jobs();
    Game.The<LoginManager>().SkyvaultLoginAnonymously();
    Game.Frames(10);
    EXPECT_EQ(Game.Currency().PlayerCoinCount, 0);
    EXPECT_EQ(Game.The<PlayerInfoController>().Kills, 0);
    Game.The<LoginManager>().VaskelSignIn();
    Game.Frames(10);
    EXPECT_EQ(Game.Currency().PlayerCoinCount, 180);
    EXPECT_EQ(Game.The<PlayerInfoController>().Kills, 3);
    EXPECT_EQ(jobs(), own);
}

TEST_F(Cloud, TheMatchRewardWaitsUntilAWriteHasGoneThrough) {
    Preferences::SetInt(RewardKey, 100);
    HostedServices::SetFault(ServiceCall::Write, ServiceFault{TaskState::Failed});
    Visit();
    Game.Leave();
    Visit();
    EXPECT_EQ(PlayerCurrencyController::WaitingCoins(), 100);

    HostedServices::SetFault(ServiceCall::Write, std::nullopt);
    Game.Stage.UnloadAllScenesNow();
    EXPECT_TRUE(ProfileDatabase::WaitForWrites(30));
    EXPECT_EQ(PlayerCurrencyController::WaitingCoins(), 0);
    EXPECT_EQ(Parsed<PlayerCurrencyInfoData>(Stored()).PlayerCoinCount, 220);
}

// The database may be full for a while.
TEST_F(Cloud, WhatCouldNotBeWrittenIsWrittenLater) {
    Visit();
    HostedServices::SetFault(ServiceCall::Write, ServiceFault{TaskState::Failed});
    Game.Currency().IncreasePlayerCoinCount(5);
    Game.Frames(3 * 60);
    HostedServices::SetFault(ServiceCall::Write, std::nullopt);
    Game.Frames(10 * 60);
    EXPECT_EQ(Parsed<PlayerCurrencyInfoData>(Stored()).PlayerCoinCount, 125);
}

TEST_F(Cloud, AHolderThatStartsLateKeepsItsRecord) {
    Game.Open();
    Game.Currency().SetEnabled(false);
    Game.Frames(10);
    Game.Currency().SetEnabled(true);
    Game.Frames();
    EXPECT_EQ(Game.Currency().PlayerCoinCount, 120);
}

}  // namespace
}  // namespace game
