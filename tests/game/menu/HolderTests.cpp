#include "engine/scene/Application.h"
#include "engine/storage/DataFiles.h"
#include "tests/game/menu/Menu.h"

namespace game {
namespace {

using namespace std::chrono_literals;
using Holders = FrontEnd;

void StorePassports(int count, TimeSpan left, TimeSpan ago) {
    const PlayerCurrencyInfoData record{
        .PlayerPassportCount = count, .passportSaveTime = Today + -ago, .lastRecordedTimer = left};
    DataFiles::Write(CurrencyFile, WriteRecord(record));
}

TEST_F(Holders, PassportsComeBackWhileTheGameIsClosedAndNoClockTakesThem) {
    Menu menu;
    StorePassports(1, 2h, 10h);
    menu.Currency().playerMaxPassport = 5;
    menu.SignIn();
    EXPECT_EQ(menu.Currency().PlayerPassportCount, 3);
    menu.Frames();
    EXPECT_EQ(menu.Currency().passportText->text, "4/3");
    EXPECT_EQ(menu.The<PassportTimer>().PassportCountTimer, 3h);

    menu.Leave();
    menu.Stage.Time.SetDate(Today + -24h);
    menu.Open();
    menu.Currency().playerMaxPassport = 5;
    menu.SignIn();
    EXPECT_EQ(menu.Currency().PlayerPassportCount, 4);
    EXPECT_EQ(menu.The<PassportTimer>().PassportCountTimer, 3h);
}

TEST_F(Holders, TheTimerShowsWhileItRunsAndCountsAPause) {
    Menu menu;
    StorePassports(2, 2h, 49500ms);
    menu.SignIn();
    EXPECT_TRUE(menu.Play("see \"2/3\"\nsee \"New in: 1h 59m 10s\"\npicture menu.png"));

    Application::Current().SetPaused(true);
    menu.Stage.Time.SetDate(Today + 1h + 54min);
    Application::Current().SetPaused(false);
    menu.Frames();
    EXPECT_EQ(menu.The<PassportTimer>().timerText->text, "New in: 5m 10s");

    menu.The<PassportTimer>().timeRate = 1000;
    EXPECT_TRUE(menu.Play("see \"3/3\"\ngone \"New in\""));
}

TEST_F(Holders, OneGainIsOneLevelAtMost) {
    Menu menu;
    PlayerCurrencyController& currency = menu.Currency();
    currency.experienceCurve = Curve({{0, 0}, {1, 100}, {2, 300}});
    menu.SignIn();
    for (const auto& [gain, experience, level] : {std::tuple(99, 99, 0), {1000, 300, 1}, {0, 300, 2}, {INT_MAX, 300, 2}}) {
        currency.IncreaseExperienceCount(gain);
        EXPECT_EQ(std::pair(currency.PlayerExperienceCount, currency.PlayerCurrentLevel), std::pair(experience, level));
    }
    currency.SetExperienceCount(0);
    currency.PlayerCurrentLevel = 0;
    currency.UpdateLevel();
    currency.IncreaseExperienceCount(300);
    menu.Frames();
    EXPECT_EQ(currency.PlayerCurrentLevel, 2) << "the screen shows what the gain was worth";
}

TEST_F(Holders, CountersStayInTheirRange) {
    Menu menu;
    PlayerCurrencyController& currency = menu.Currency();
    currency.SetPlayerCoinCount(5);
    currency.IncreasePlayerCoinCount(INT_MAX);
    EXPECT_EQ(currency.PlayerCoinCount, INT_MAX);
    currency.SetPlayerCoinCount(5);
    currency.DecreasePlayerCoinCount(6);
    EXPECT_EQ(currency.coinTextList[0]->text, "0");
    currency.IncreasePassportCount(5);
    EXPECT_EQ(currency.PlayerPassportCount, 3);
    currency.DecreasePassportCount(5);
    EXPECT_EQ(currency.PlayerPassportCount, 0);

    PlayerInfoController& stats = menu.The<PlayerInfoController>();
    stats.SetPlayerKills(4);
    stats.IncreasePlayerKills(-5);
    stats.SetPlayerKD_ratio(-3);
    EXPECT_EQ(stats.killsText->text + stats.KDRatioText->text, "00");
}

TEST_F(Holders, TheRankIsThePlaceAmongTheRivalsFromTheStart) {
    Menu menu;
    PlayerInfoController& stats = menu.The<PlayerInfoController>();
    menu.SignIn();
    menu.Frames();
    EXPECT_EQ(stats.RankText->text, "5");
    stats.MaxRank = 5;
    for (const auto& [experience, shown] : {std::pair(60, "1"), {45, "3"}, {0, "5+"}}) {
        stats.SetPlayerExp(experience);
        EXPECT_EQ(stats.RankText->text, shown);
    }
}

TEST_F(Holders, ASecondOneGoes) {
    Menu menu;
    const Ref<PlayerCurrencyController> first = menu.Currency();
    const Ref<PlayerCurrencyController> second = menu.Stage.Create("Second").Add<PlayerCurrencyController>();
    menu.Frames();
    EXPECT_FALSE(second);
    EXPECT_EQ(*PlayerCurrencyController::Instance, first);
}

}  // namespace
}  // namespace game
