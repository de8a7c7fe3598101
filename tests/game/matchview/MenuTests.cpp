#include "game/match/SettingsManager.h"
#include "tests/game/matchview/TestScreens.h"

#include <filesystem>

namespace game {
namespace {

TEST(MatchMenu, RemembersWhatWasChosen) {
    TestScreens screens;
    TestPeer& ann = screens.AddPlayer("Ann");
    ann.Do([] {
        SettingsManager::SelectedCharacterStartDataIndex.Set(7);  // of an older game, which had more
        SettingsManager::SelectedSceneIndex.Set(700);
        SettingsManager::SelectedGameModeIndex.Set(700);
        Stage::Current().LoadScene("Scenes/MatchMenu");
        EXPECT_EQ(SettingsManager::SelectedCharacterStartDataIndex.Get(), 2);
        EXPECT_LT(SettingsManager::SelectedSceneIndex.Get(), 700);
        EXPECT_LT(SettingsManager::SelectedGameModeIndex.Get(), 700);
    });
    // Nobody plays as "Player". One letter is too short a name.
    screens.Play(ann, R"(
        see "Enter Name..."
        click "Connect"
        see "Enter Name..."
        type "Name" "A"
        click "Next character"
        see "Docker"
        click "Previous character"
        see "Foreman"
        click "Connect"
        see "Welcome to '")");
    ann.Do([] {
        EXPECT_EQ(SettingsManager::PlayerName.Get(), "##A");
        EXPECT_EQ(RoomClient::LocalPlayer()->NickName(), "##A");
        EXPECT_EQ(MPLocalPlayer::Instance()->ModelIndex(), 2);
    });
    TestPeer& again = screens.AddPlayer("Ann again");
    again.Do([] {
        SettingsManager::SelectedCharacter.Set("Foreman");  // the list was in another order
        Stage::Current().LoadScene("Scenes/MatchMenu");
    });
    screens.Play(again, "see \"Foreman\"");
}

TEST(MatchMenu, ListsOpenMatches) {
    TestScreens screens({.Players = 1, .Countdown = -1, .Round = 600});
    TestPeer& ann = screens.Join("Ann");
    screens.Run(3);
    TestPeer& ben = screens.Open("Ben");
    screens.Play(ben, R"(
        click "Open matches"
        see "1 / 8"
        see "Ann"
        click "Join"
        see "Round 1"
        press Escape
        click "Leave the match"
        see "Press Connect to join...")");
    screens.Run(0.5);
    EXPECT_EQ(FiguresOf(ann), "Ann 0 0");
    TestPeer& nobody = screens.AddPlayer("Nobody");
    nobody.Do([] { Stage::Current().LoadScene("Scenes/MatchMenu"); });
    screens.Play(nobody, R"(
        click "Open matches"
        click "Join"
        gone "1 / 8"
        see "Enter Name..."
        type "Name" "Cleo"
        click "Open matches"
        click "Join"
        see "Round 1")");
}

// Somebody who has typed the line of a friend.
TestPeer& OpenAsFriend(TestScreens& screens, const std::string& name) {
    TestPeer& peer = screens.AddPlayer(name);
    EXPECT_TRUE(screens.JoinFriend(peer));
    peer.Do([] { Stage::Current().LoadScene("Scenes/MatchMenu"); });
    screens.Play(peer, "type \"Name\" \"" + name + "\"\npress Return");
    return peer;
}

// Ann plays another mode than the menu's first one.
TEST(MatchMenu, LeadsToTheFriendWhoseLineWasTyped) {
    TestScreens screens({.Players = 2, .Countdown = -1, .Round = 600, .Mode = "Rush"});
    TestPeer& ann = screens.Join("Ann");
    screens.Run(4);
    TestPeer& ben = OpenAsFriend(screens, "Ben");
    screens.Play(ben, R"(
        see "Ann plays Rush on Dock"
        click "Previous mode"
        see "Conquest"
        wait 1
        see "Conquest"
        click "Next mode"
        click "Connect"
        see "Round 1")");
    EXPECT_EQ(ann.Do([] { return MPPlayer::Players().size(); }), 2u);
}

TEST(MatchMenu, HasFriendsFindWhoeverTriesItAlone) {
    TestScreens screens;
    TestPeer &ann = OpenAsFriend(screens, "Ann"), &ben = OpenAsFriend(screens, "Ben");
    screens.Play(ann, "click \"Try it alone\"\nsee \"Waiting for another player\"");
    screens.Play(ben, "see \"Ann plays \"\nclick \"Connect\"\nsee \"Round 1\"");
    EXPECT_EQ(ann.Do([] { return MPPlayer::Players().size(); }), 2u);
}

TEST(MatchMenu, SaysThatTheFriendIsAwayAndLetsOnePlayAlone) {
    TestScreens screens;
    TestPeer& ben = OpenAsFriend(screens, "Ben");
    screens.Kill(*screens.Service);
    for (int attempt = 0; attempt < 2; ++attempt)
        screens.Play(ben, "wait 20\nsee \"It does while your friend plays\"\nclick \"Connect\"\nsee \"Connecting\"");
    screens.Play(ben, "see \"It does while your friend plays\"\nclick \"Try it alone\"\nsee \"You are alone\"");
}

// Neither can have seen yet what the other one wants to play.
TEST(MatchMenu, BringsFriendsTogetherWhoConnectAtOnceForTwoModes) {
    TestScreens screens;
    TestPeer &ann = OpenAsFriend(screens, "Ann"), &ben = OpenAsFriend(screens, "Ben");
    ann.Do([] { EventBus::Raise("OnSelectGameMode", std::string("Rush")); });
    ben.Do([] { EventBus::Raise("OnSelectGameMode", std::string("Conquest")); });
    for (TestPeer* peer : {&ann, &ben}) peer->Do([] { MPConnection::Instance()->TryJoinRoom(); });
    screens.Play(ben, "see \"You play Rush on Dock with Ann\"\nsee \"Round 1\"");
    for (TestPeer* peer : {&ann, &ben}) {
        EXPECT_EQ(peer->Do([] { return MPPlayer::Players().size(); }), 2u);
        EXPECT_EQ(peer->Do([] { return MPMaster::Instance()->Owner().Name(); }), "Rush");
    }
}

TEST(MatchMenu, LeadsToAFriendWhoseMatchBeganAfterTheChoice) {
    TestScreens screens({.Players = 2, .Mode = "Rush"});
    TestPeer& ben = OpenAsFriend(screens, "Ben");
    screens.Play(ben, "click \"Previous mode\"");
    TestPeer& ann = screens.Join("Ann");
    screens.Play(ben, "see \"plays Rush on Dock\"\nclick \"Connect\"\nsee \"Round 1\"");
    EXPECT_EQ(ann.Do([] { return MPPlayer::Players().size(); }), 2u);
    ann.Do([] { RoomClient::SetRoomAccess(/*isOpen=*/true, /*isVisible=*/true, 2); });
    screens.Play(OpenAsFriend(screens, "Carl"), "see \"Your friends' match is full\"");
}

TEST(MatchMenu, LeadsBackIntoAnOpenMatchAfterACrash) {
    std::string folder = std::filesystem::temp_directory_path() / "match-XXXXXX";
    ASSERT_TRUE(::mkdtemp(folder.data()));
    TestScreens screens({.Players = 1, .Countdown = -1, .Round = 600, .Mode = "Rush"});
    TestPeer& ann = screens.Join("Ann");
    screens.Run(4);
    const auto start = [&]() -> TestPeer& {
        TestPeer& ben = screens.AddPlayer("Ben", {}, folder);
        ben.Do([] { Stage::Current().LoadScene("Scenes/MatchMenu"); });
        screens.Play(ben, "type \"Name\" \"Ben\"\npress Return");
        return ben;
    };
    TestPeer& ben = start();
    screens.Play(ben, "click \"Open matches\"\nclick \"Join\"\nsee \"Round 1\"\nwait 1");
    screens.Kill(ben);
    screens.Run(16);
    screens.Play(start(), "click \"Connect\"\nsee \"Round 1\"");
    EXPECT_EQ(ann.Do([] { return MPPlayer::Players().size(); }), 2u);
    std::filesystem::remove_all(folder);
}

TEST(MatchMenu, JoinsAlsoWhenTheListChangesDuringTheClick) {
    TestScreens screens({.Players = 1, .Countdown = -1, .Round = 600});
    screens.Join("Ann");
    screens.Run(3);
    TestPeer& ben = screens.Open("Ben");
    screens.Play(ben, "click \"Open matches\"\nsee \"1 / 8\"\nmouse \"Join\"\nmouse down");
    screens.Join("Carl");
    screens.Play(ben, "see \"2 / 8\"\nmouse up\nsee \"Round 1\"");
}

TEST(MatchMenu, HoldsWhoPausesAlsoWhenARoundBegins) {
    TestScreens screens({.Players = 1, .Countdown = 3, .Round = 600});
    TestPeer& ann = screens.Join("Ann");
    screens.Play(ann, "see \"The match begins\"\npress Escape\nsee \"Resume\"\nkeys down W\nsee \"Round 1\"\nwait 1");
    EXPECT_EQ(FiguresOf(ann), "Ann 0 0");
    EXPECT_LT(std::abs(ann.Do([] { return MPLocalPlayer::Instance()->Owner().Position().z; })), 0.1f);
    screens.Play(ann, "click \"Resume\"\nwait 1");
    EXPECT_GT(std::abs(ann.Do([] { return MPLocalPlayer::Instance()->Owner().Position().z; })), 1);
}

TEST(MatchMenu, ComesBackWithoutThePauseWhenTheConnectionIsLost) {
    TestScreens screens({.Players = 1, .Countdown = -1, .Round = 600});
    TestPeer& ann = screens.Join("Ann");
    screens.Play(ann, "see \"Round 1\"\npress Escape\nsee \"Leave the match\"");
    ann.SetConditions({.Loss = 1});
    ASSERT_TRUE(
        screens.RunUntil(60, [&] { return ann.Do([] { return Stage::Current().ActiveScene().Name() == "MatchMenu"; }); }));
    screens.Run(0.5);
    EXPECT_FALSE(IsSeen(ann, "Leave the match"));
}

// What a match leaves behind would add up.
TEST(MatchMenu, LeadsIntoTenMatchesThatAreTheSame) {
    TestScreens screens({.Players = 2, .Rounds = 1, .Countdown = 0, .Round = 1, .Interval = 0});
    TestPeer &ann = screens.Open("Ann"), &ben = screens.Open("Ben");
    const auto countObjects = [&] {
        return ann.Do([] { return Stage::Current().FindAll<Component>(/*includeInactive=*/true).size(); });
    };
    std::vector<size_t> inMatch, inMenu;
    for (size_t match = 1; match <= 10; ++match) {
        for (TestPeer* peer : {&ann, &ben}) screens.Play(*peer, "click \"Connect\"");
        ASSERT_TRUE(screens.RunUntil(20, [&] { return IsSeen(ann, "Round 1"); })) << match;
        screens.Run(0.5);
        inMatch.push_back(countObjects());
        ASSERT_TRUE(screens.RunUntil(20, [&] { return screens.Heard(ann, "OnMatchEnd").size() == match; })) << match;
        for (TestPeer* peer : {&ann, &ben}) screens.Play(*peer, "click \"Close\"\nsee \"Press Connect to join...\"");
        inMenu.push_back(countObjects());
    }
    EXPECT_EQ(inMatch.back(), inMatch[1]);
    EXPECT_EQ(inMenu.back(), inMenu[1]);
}

}  // namespace
}  // namespace game
