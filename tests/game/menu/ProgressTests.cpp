// What a player chooses and wins, and finds again.
#include "engine/storage/DataFiles.h"
#include "game/menu/loadout/LoadoutOverlay.h"
#include "game/menu/rewards/ChestOverlay.h"
#include "game/menu/rewards/JobsOverlay.h"
#include "game/menu/rewards/RewardManager.h"
#include "game/menu/rewards/SeasonPassOverlay.h"
#include "tests/game/menu/Menu.h"

namespace game {
namespace {

constexpr std::string_view OwnedEquipment = "Saves/player-equipment-data.json";
using Progress = FrontEnd;

TEST_F(Progress, ANewPlayerFindsSlotsCoinsAndClaimsAgain) {
    const ServicesServer server;
    const auto open = [&](Menu& game) {
        game.The<UIDataSaver>().useCloudSave = false;
        game.Frames(10);
        return game.Play("see \"The city is waiting\"");
    };
    int coins = 0;
    {
        Menu game(Folder, &server);
        EXPECT_TRUE(open(game));
        EXPECT_TRUE(game.Play(R"(
            click "Loadout"
            click "Character"
            press Right
            press Right
            press Return
            see "Roy"
            click "Side weapon"
            click "Equip"
            click "Second item"
            click "Next"
            click "Equip"
            see "Smoke can"
            click "Season"
            click "Claim"
            see "Claimed"
            click "Chest"
            click "Knock"
            click "Knock"
            click "Knock"
            see "It is about to open"
            press Return
            see "Done")"));
        coins = game.Currency().PlayerCoinCount;
        EXPECT_EQ(coins, 0) << "the season has given fifty, and the chest has taken them";
        EXPECT_TRUE(game.Play("click \"Done\"\nclick \"Chest\"\nsee \"bring more\""));
        game.Leave();
    }
    Menu game(Folder, &server);
    EXPECT_TRUE(open(game));
    EXPECT_EQ(game.Currency().PlayerCoinCount, coins);
    EXPECT_TRUE(
        game.Play("click \"Loadout\"\nsee \"Roy\"\nsee \"Revolver\"\nsee \"Smoke can\"\nclick \"Season\"\nsee \"Claimed\""));
    EXPECT_EQ(game.The<SeasonPassOverlay>().currentRewardIndex, 1);
}

// The street reads the record.
TEST_F(Progress, ANewPlayerIsWhomHomeShows) {
    const ServicesServer server;
    std::vector<std::string> shown;
    for (int visit = 0; visit < 2; ++visit) {
        Menu game(Folder, &server);
        game.Frames(10);
        EXPECT_TRUE(game.Play("see \"The city is waiting\"\nwait 1.1"));
        shown.push_back(game.The<LoadoutOverlay>().Character()->equipName);
        EXPECT_EQ((*UIDataSaver::currentPlayerEquipmentInfoData)->playerEquipmentList, std::vector{shown.front()});
        game.Leave();
    }
    EXPECT_EQ(shown[1], shown[0]);
}

TEST_F(Progress, WeaponsAndItemsKeepWhatTheyHaveLearntWithoutBeingLookedAt) {
    const PlayerEquipmentInfoData record{.playerEquipmentList = {{"Shotgun", "Toolbox"}},
                                         .primaryWeaponsSaveInfo = {{{"Shotgun", 2, 27}}},  // from before ten made a level
                                         .itemSaveInfo = {{{"Toolbox", 1, 3}}}};
    Menu game;
    DataFiles::Write(OwnedEquipment, WriteRecord(record));
    for (int visit = 0; visit < 2; ++visit) {
        game.SignIn();
        game.Leave();
        game.Open();
    }
    game.SignIn();
    game.Frames(5);
    game.The<MainMenuManager>().ToggleLoadoutOverlay();
    EXPECT_TRUE(game.Play("click \"Shotgun\"\nsee \"Lvl. 4\"\nsee \"7/10\"\nclick \"Back\"\nclick \"Toolbox\"\nsee \"3/10\""));
}

TEST_F(Progress, TheSeasonOpensWithTheLevelAndIsDrawnAnewWithEachRecord) {
    Menu game;
    auto& season = game.The<SeasonPassOverlay>();
    const auto card = [&](int place) { return season.rewardContainer->Child(place); };
    game.SignIn();
    season.ClaimReward(*card(0)->Get<RewardTypeButtonComponent>());
    season.ClaimReward(*card(0)->Get<RewardTypeButtonComponent>());
    EXPECT_EQ(game.Currency().PlayerCoinCount, 50);
    EXPECT_FALSE(card(1)->FindChild("unlockImage")->IsActive());
    game.Currency().IncreaseExperienceCount(100);
    EXPECT_TRUE(card(1)->FindChild("unlockImage")->IsActive());

    game.SignIn("bob");  // nothing was saved, so the profile is that of a new player
    EXPECT_EQ(season.currentRewardIndex, 0);
    EXPECT_TRUE(card(0)->FindChild("unlockImage")->IsActive());
    game.Currency().experienceCurve = Curve({{0, 0}, {1, 100}});
    game.Currency().IncreaseExperienceCount(1000);
    game.Currency().IncreaseExperienceCount(0);
    EXPECT_EQ(season.fill->fill, 1);
}

TEST_F(Progress, AChestThatIsLeftWhileItOpensPaysAndIsReadyAgain) {
    Menu game;
    game.SignIn();
    game.Frames(5);
    auto& chest = game.The<ChestOverlay>();
    auto& rewards = game.The<RewardManager>();
    rewards.chestRewardListSO->rewardsList = {Assets::Load<ChestRewardSO>("Menu/Front/Rewards/Coins")};
    game.Currency().SetPlayerCoinCount(2 * chest.price);
    auto& menu = game.The<MainMenuManager>();
    menu.ToggleChestOverlay();
    for (int knock = 0; knock < 4; ++knock) chest.DoClickingAnimation();
    EXPECT_FALSE(chest.IsReady());
    game.Frames(200);
    EXPECT_EQ(game.Currency().PlayerCoinCount, chest.price);
    menu.ToggleJobsOverlay();
    const int coins = game.Currency().PlayerCoinCount;
    EXPECT_GT(coins, chest.price);
    menu.ToggleChestOverlay();
    EXPECT_TRUE(chest.IsReady());
    game.Frames(300);
    EXPECT_EQ(game.Currency().PlayerCoinCount, coins);
    EXPECT_TRUE(game.Play("see \"Knock until\"\ngone \"Done\""));
}

TEST_F(Progress, AChestThatIsOpenBeforeTheProfileComesKnowsTheCoinsThen) {
    Menu game;
    DataFiles::Write(CurrencyFile, WriteRecord(PlayerCurrencyInfoData{.PlayerCoinCount = 70}));
    game.Frames(5);
    game.The<MainMenuManager>().ToggleChestOverlay();
    EXPECT_TRUE(game.Play("see \"bring more\""));
    game.SignIn();
    EXPECT_TRUE(game.Play("see \"costs 50 coins. Knock\"\nclick \"Knock\"\nsee \"It rattles\""));
}

TEST_F(Progress, JobsAreDoneInTheStreetAndPaidOnce) {
    Menu game;
    const auto open = [&] {
        auto& jobs = game.The<JobsOverlay>();
        std::erase_if(jobs.jobsTestsList, [](const JobsTest& job) { return job.counts != Deed::DrugsSold; });
        game.Frames();
        game.SignIn();
    };
    PlayerInfoController::LeaveDeeds({.TotalDrugsSold = 7});
    open();
    EXPECT_EQ(game.The<JobsOverlay>().jobTypeButtonComponentsList[0]->objectiveCount, 0) << "it was sold before";
    game.Leave();
    PlayerInfoController::LeaveDeeds({.TotalDrugsSold = 40});
    game.Open();
    open();
    for (const auto& row : game.The<JobsOverlay>().jobTypeButtonComponentsList) game.The<JobsOverlay>().ClaimJobReward(*row);
    EXPECT_EQ(game.Currency().PlayerCoinCount, 40 + 90 + 130);
    game.Leave();
    game.Open();
    open();
    const auto& jobs = game.The<JobsOverlay>();
    EXPECT_EQ(jobs.weeklyJobTypeButtonComponentsList[0]->dailyJobsCount, 2);
    for (const auto& row : jobs.jobTypeButtonComponentsList) EXPECT_EQ(row->objectiveCount, 0);

    // Whoever plays next on this machine has sold nothing yet.
    game.Leave();
    DataFiles::Remove("Saves/player-stats-data.json");
    PlayerInfoController::LeaveDeeds({.TotalDrugsSold = 1});
    game.Open();
    open();
    game.Leave();
    PlayerInfoController::LeaveDeeds({.TotalDrugsSold = 5});
    game.Open();
    open();
    for (const auto& row : game.The<JobsOverlay>().jobTypeButtonComponentsList) EXPECT_EQ(row->objectiveCount, 5);
}

TEST_F(Progress, JobsCountForTheDaysThatHaveCome) {
    for (const auto& [date, open] :
         {std::pair("2026-12-27T23:30:00+02:00", 1), {"2026-12-28T00:30:00+02:00", 2}, {"2026-12-26T12:00:00Z", 7}}) {
        Menu game;
        game.Stage.Time.SetDate(*ParseDate(date));
        game.Frames();
        game.The<MainMenuManager>().ToggleJobsOverlay();
        game.Frames();
        const auto& days = game.The<JobsOverlay>().weeklyJobTypeButtonComponentsList;
        EXPECT_EQ(std::ranges::count_if(days, [](const auto& day) { return day->isAvaliable; }), open) << date;
    }
    // On a Sunday there is one day to fill. Once it is full, a claim still brings a new job.
    Menu game;
    game.Stage.Time.SetDate(*ParseDate("2026-12-27T12:00:00Z"));
    game.Frames();
    game.The<MainMenuManager>().ToggleJobsOverlay();
    game.Frames();
    auto& jobs = game.The<JobsOverlay>();
    JobTypeButtonComponent& row = *jobs.jobTypeButtonComponentsList[0];
    for (int claim = 0; claim < 3; ++claim) {
        row.objectiveCount = row.job.objectiveQuantity;
        jobs.IncreaseObjectiveCount(row);
        EXPECT_EQ(row.objectiveCount, 0);
    }
    EXPECT_EQ(jobs.weeklyJobTypeButtonComponentsList[0]->dailyJobsCount, 2);
    EXPECT_FALSE(jobs.currentWeeklyDayButton);
}

}  // namespace
}  // namespace game
