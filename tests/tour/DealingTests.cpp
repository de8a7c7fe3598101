// The minutes of a street pass quickly inside the test.
#include "engine/hosting/Http.h"
#include "engine/play/Viewer.h"
#include "engine/services/Services.h"
#include "engine/services/ServicesServer.h"
#include "engine/ui/OnScreen.h"
#include "game/profile/PlayerCurrencyController.h"
#include "game/profile/PlayerInfoController.h"
#include "tests/city/start/StartedGame.h"
#include "tests/tour/Tour.h"

namespace game {

using namespace engine;
using tour::Tour;

namespace {

struct DealingGame : city::GameRun {
    using city::GameRun::GameRun;

    bool Play(std::string_view lines) {
        // Waits for the HTTP calls before each frame. Game time runs faster than a clock here, and
        // without the wait the script's seconds could be over before the services had answered.
        return Script("test", lines).Run([&] {
            WaitForHttpCalls();
            Loop.Frame();
        });
    }
    // Says yes to everybody until a text shows.
    bool DealUntil(std::string_view text, int seconds) {
        // A round takes about one second of game time, whether he presses 1 or merely waits, so
        // `seconds` limits game time. It ends early when the text shows or a script fails.
        for (int second = 0; second < seconds && !ui::IsOnScreen(text); ++second) {
            if (!Play(ui::IsOnScreen("1. ") ? "press 1\nwait 0.9" : "wait 1")) return false;
        }
        // Looks once more, because the text may have come up in the last round.
        return ui::IsOnScreen(text);
    }
};

}  // namespace

TEST_F(Tour, AStreetPaysCoins) {
    // Both files are changed before the game opens this folder's content. Four minutes are 240
    // seconds, which is what the last wait for the result allows.
    Change("Scenes/America new.scene", "time_for_one_game_min 10", "time_for_one_game_min 4");
    Change("Dealing/Rooms.asset", "RoomServiceSettings", "RoomServiceSettings\n  port 1");  // nobody serves there
    // Declared before the game, so it is destroyed after it and can answer as long as the game
    // lives.
    const ServicesServer services({.PasswordCost = 4});
    DealingGame game(Folder() + "/content");
    // Has to be set before the menu opens, so that the first calls already go to the server of
    // this test.
    HostedServices::Configure({.Url = services.Address()});
    game.Open("StartMenu");
    ASSERT_TRUE(game.Play(R"(
        click "Career"
        click "Load"
        see "3/3"
        click "Play"
        click "Skirmish"
        gone "Skirmish")"))
        << "main menu, stage";
    ASSERT_TRUE(game.DealUntil("-$20", /*seconds=*/40)) << "supplier, purse";
    ASSERT_TRUE(game.Play(R"(
        wait 1
        press 1
        hold W Shift 6
        keys down W
        see "F: Sell here"
        wait 0.1
        keys up W
        press F)"))
        << "corner";
    // From here on the order of the texts matters: each wait says yes to whatever is offered on
    // the way, so a stage that never comes shows up as a wait that ran out.
    ASSERT_TRUE(game.DealUntil("hold up that wall", /*seconds=*/100)) << "buyers, work";
    ASSERT_TRUE(game.DealUntil("low on stock", /*seconds=*/150)) << "an employee, the phone";
    if (const std::optional<std::string> file = PictureFile("dealing")) {
        // Turns the view only when a picture is wanted, so the run is otherwise the same without
        // one.
        game.Play("mouse by 2000 0\nwait 0.5");  // to him
        Viewer().SavePicture(*file);
    }
    ASSERT_TRUE(game.Play("press F\nsee \"Here's what I made\"\nwait 0.8\npress 1")) << "an employee, purse";
    ASSERT_TRUE(game.DealUntil("Your deals", /*seconds=*/240)) << "clock, result";
    EXPECT_TRUE(game.Play(R"(
        see "Hired"
        click "Back to the menu"
        see "The city is waiting"
        see "2/3"
        wait 1)"))
        << "result";
    EXPECT_GE((*PlayerInfoController::Instance)->TotalDrugsSold, 5) << "statistics";
    EXPECT_GT((*PlayerCurrencyController::Instance)->PlayerCoinCount, 50) << "result, purse";
}

}  // namespace game
