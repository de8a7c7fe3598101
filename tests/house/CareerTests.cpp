/*
 * Two players share one test room server: Ann goes into a street, and Ben, on the main menu with
 * its overlay open, is checked for what he is told about her. Each action runs inside one player
 * through Do, and Run then plays frames so that the news can travel before the next check. The
 * evidence is text on Ben's screen and, at the end, the scene in which he is.
 */
#include "engine/scene/Scenes.h"
#include "engine/script/Script.h"
#include "engine/services/Services.h"
#include "engine/ui/OnScreen.h"
#include "game/menu/MainMenuManager.h"
#include "tests/engine/relay/TestRooms.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// Ann is in a street. Ben chooses one.
struct Career : testing::Test, TestRooms {
    using TestRooms::Run;
    Career() {
        Serve();
        EXPECT_TRUE(JoinFriend(ann) && JoinFriend(ben));
        ben.Do([] {
            HostedServices::Configure({"http://127.0.0.1:1"});  // whoever is signed in goes back to the first page
            Stage::Current().LoadScene("Scenes/MainMenuScene");
        });
        // The overlay is asked of MainMenuManager::Instance in the next step, so the menu scene
        // has to be loaded first.
        Run(1);
        ben.Do([] { Ref(*MainMenuManager::Instance)->ToggleWorldProgressOverlay(); });
        Run(1);
    }
    void Enter(TestPeer& peer, const std::string& street) {
        peer.Do([&] { Scenes::Load(street); });
        Run(4);
    }
    bool BenSees(const char* text) {
        return ben.Do([&] { return ui::IsOnScreen(text); });
    }
    TestPeer &ann = AddPlayer("Ann"), &ben = AddPlayer("Ben");
};

TEST_F(Career, ShowsInWhichStageAFriendIs) {
    EXPECT_FALSE(BenSees("A friend is there"));
    Enter(ann, "America new");
    EXPECT_TRUE(BenSees("A friend is there"));
}

TEST_F(Career, LetsNobodyStandAloneBesideAFullStreet) {
    Enter(ann, "Game2");
    // With Ann inside, a limit of one player makes the street full.
    ann.Do([] { RoomClient::SetRoomAccess(/*isOpen=*/true, /*isVisible=*/true, /*maxPlayers=*/1); });
    Run(2);
    EXPECT_TRUE(BenSees("Full: "));
    Script script = ben.Do([] { return Script("ben", "click \"Tutorial\"\nsee \"have filled that street\"\nwait 5"); });
    while (ben.Do([&] { return script.Step(); }) == Script::State::Running) Frame();
    EXPECT_TRUE(BenSees("Choose a stage"));
    // Loading the street directly goes past the list, which refused him above, so the refusal must
    // also send him back to the menu.
    Enter(ben, "Game2");  // as if he had been quicker than the list
    EXPECT_TRUE(BenSees("have filled that street"));
    ben.Do([] { EXPECT_EQ(Stage::Current().ActiveScene().Name(), "MainMenuScene"); });
}

}  // namespace
}  // namespace game
