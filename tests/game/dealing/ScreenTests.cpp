#include "engine/input/Input.h"
#include "engine/relay/RoomClient.h"
#include "engine/scene/Application.h"
#include "engine/scene/Stage.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/Blocks.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/dealing/people/EmployeeController.h"
#include "game/dealing/screens/PhoneController.h"
#include "game/dealing/screens/ResultControl.h"
#include "game/dealing/screens/SceneSwitch.h"
#include "game/dealing/screens/UIMasterControl.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(StreetResult, TheRankGoesByAllDeals) {
    const struct {
        DealResult Deals;
        int32_t Experience, Money;
    } cases[]{{{.Money = 399}, 10, 5},
              {{.Money = -50}, 10, 5},
              {{.Money = 150, .Kills = 2, .SpotsTaken = 1}, 20, 10},
              {{.Money = 99, .Kills = 2, .SpotsTaken = 2, .Recruited = 1}, 50, 25},
              {{.Recruited = 6}, 200, 100},
              {{.Money = 700}, 500, 250}};
    for (const auto& [deals, experience, money] : cases) {
        const DealRank& rank = RankOf(WorkOutRank(deals));
        EXPECT_EQ(rank.ExpReward, experience) << deals.Total();
        EXPECT_EQ(rank.MoneyReward, money) << deals.Total();
    }
}

TEST(StreetResult, ComesWhenTheTimeIsOver) {
    Stage stage;
    auto& leaderboard = stage.Create("Leaderboard").Add<ResultControl>();
    leaderboard.Owner().SetActive(false);
    auto& result = stage.Create("Result").Add<ResultControl2>();
    result.Owner().SetActive(false);
    result.leaderboard = leaderboard;
    auto& clock = stage.Create("Clock").Add<UIMasterControl>();
    clock.time_for_one_game_min = 1;
    clock.result = result;
    auto& wayOut = stage.Create("Way out").Add<SceneSwitch>();

    for (int frame = 0; frame < 59 * 4; ++frame) stage.Frame(0.25f);
    EXPECT_FALSE(result.Owner().IsActive());
    Input::Current().Press(Key::Escape);
    stage.Frame(0.1f);
    Input::Current().Release(Key::Escape);
    EXPECT_TRUE(wayOut.panel->IsShown());
    for (int frame = 0; frame < 8; ++frame) stage.Frame(0.25f);
    ASSERT_TRUE(result.Owner().IsActive());
    EXPECT_FALSE(wayOut.panel->IsShown());
    EXPECT_EQ(clock.game_time_txt->text, "00:00");
    EXPECT_EQ(result.next->label->text, "Back to the menu") << "nobody else was there";
}

TEST(WayOut, ThroughTheWindowsButtonCostsThePassport) {
    Stage stage;
    stage.Create("Way out").Add<SceneSwitch>();
    for (const bool isInRoom : {false, true}) {
        Preferences::SetInt("PassportOfSkirmish", 1);
        if (isInRoom) RoomClient::StartOffline();
        Application::Current().OnQuit();
        EXPECT_EQ(Preferences::Has("PassportOfSkirmish"), !isInRoom);
    }
    RoomClient::Disconnect();
}

TEST(Phone, HasARowForEachEmployeeUntilHeGoes) {
    Stage stage;
    auto& phone = stage.Create("Phone").Add<PhoneController>();
    SceneObject *carl = &stage.Create("Carl"), *mo = &stage.Create("Mo"), &stranger = stage.Create("Stranger");
    for (SceneObject* employee : {carl, mo}) {
        employee->Add<EmployeeController>();
        phone.AddToContacts(*employee);
        phone.AddToContacts(*employee);
    }
    stage.Frame(0.1f);
    EXPECT_EQ(phone.MessagePanel->ChildCount(), 2);
    phone.RecieveMessage("almost out", *mo);
    phone.RecieveMessage("who is this", stranger);
    phone.RecieveMessage("low on stock", *mo);
    EXPECT_EQ(phone.messages.size(), 3u);
    EXPECT_EQ(phone.toasts->Owner().ChildCount(), 2) << "his second toast takes the place of his first";
    const auto texts = [&](int row) {
        std::string all;
        for (const ui::Label* label : phone.MessagePanel->Child(row)->GetAllInChildren<ui::Label>(/*includeInactive=*/true))
            all += label->text + "|";
        return all;
    };
    EXPECT_EQ(texts(0), "Employee 1|On the corner|");
    EXPECT_EQ(texts(1), "Employee 2|low on stock|");

    phone.RemoveFromContacts(*carl);
    Destroy(mo);
    stage.Frame(0.1f);
    stage.Frame(0.1f);
    EXPECT_EQ(phone.MessagePanel->ChildCount(), 0);
    phone.AddToContacts(*carl);
    EXPECT_EQ(carl->Get<EmployeeController>()->employeeNumber, 2);  // no number is given twice
}

}  // namespace
}  // namespace game
