#include "engine/services/Services.h"
#include "engine/ui/OnScreen.h"
#include "game/menu/MainMenuManager.h"
#include "tests/engine/relay/TestRooms.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(Career, ShowsInWhichStageAFriendIs) {
    TestRooms rooms;
    rooms.Serve();
    TestPeer &ann = rooms.AddPlayer("Ann"), &ben = rooms.AddPlayer("Ben");
    ASSERT_TRUE(rooms.JoinFriend(ann) && rooms.JoinFriend(ben));
    const auto seesFriend = [&] { return ben.Do([] { return ui::IsOnScreen("A friend is there"); }); };
    ben.Do([] {
        HostedServices::Configure({"http://127.0.0.1:1"});  // whoever is signed in goes back to the first page
        Stage::Current().LoadScene("Scenes/MainMenuScene");
    });
    rooms.Run(1);
    ben.Do([] { Ref(*MainMenuManager::Instance)->ToggleWorldProgressOverlay(); });
    rooms.Run(1);
    EXPECT_FALSE(seesFriend());
    ann.Do([] { Stage::Current().LoadScene("Scenes/America new"); });
    rooms.Run(4);
    EXPECT_TRUE(seesFriend());
}

}  // namespace
}  // namespace game
