/*
 * Checks how players get into rooms, lose them and come back when the service, the line or another
 * player fails. Join and Open create the players, and MPConnection then looks for a room or makes
 * one; the tests end the service or spoil a line at a chosen moment and read the outcome from the
 * scene, the room's name and FiguresOf. In the text of FiguresOf the first number after a name is
 * the x of the character. Most tests share the fixture Playing, while those about whole matches
 * set rules of their own.
 */
#include "game/character/CharacterLocomotion.h"
#include "game/match/MPPlayerStats.h"
#include "tests/game/match/TestMatch.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// One player is enough to play, and the round is longer than any test of the fixture runs, so no
// match ends by itself in between.
constexpr MatchRules Alone{.Players = 1, .Countdown = -1, .Round = 600};

std::string SceneOf(TestPeer& peer) {
    return peer.Do([] { return Stage::Current().ActiveScene().Name(); });
}
// A peer may be in no room at all, and "none" makes that comparable as text.
std::string RoomOf(TestPeer& peer) {
    return peer.Do([] { return RoomClient::CurrentRoom() ? RoomClient::CurrentRoom()->Name : "none"; });
}
void TryJoin(TestPeer& peer) {
    peer.Do([] { MPConnection::Instance()->TryJoinRoom(); });
}

// testing::Test has a Run of its own, so without the using declaration a plain Run(5) in the tests
// would be ambiguous.
struct Playing : testing::Test, TestMatch {
    Playing() : TestMatch(Alone) {}
    using TestMatch::Run;
};

TEST_F(Playing, GivesUpWithoutAService) {
    Kill(*Service);
    TestPeer& ann = Open("Ann");
    // The limits must be set before TryJoinRoom starts the first attempt. Three attempts of 2 s
    // each last at least 6 s, so after 5 s it is still trying, and well before 25 s it has given
    // up with a single "Disconnected".
    ann.Do([] {
        MPConnection::Instance()->maxConnectionAttempts = 3;
        MPConnection::Instance()->logOnTimeOut = 2;
        MPConnection::Instance()->TryJoinRoom();
    });
    Run(5);
    EXPECT_EQ(Heard(ann, "Disconnected").size(), 0u);
    ann.Do([] { EXPECT_EQ(MPConnection::Instance()->Trouble, "The room service doesn't answer. Trying again ..."); });
    Run(20);
    EXPECT_EQ(Heard(ann, "Disconnected").size(), 1u);

    Serve();
    Run(5);
    EXPECT_EQ(RoomOf(ann), "none");  // it doesn't try for ever
    // Once it has given up, the service's return alone changes nothing; the player has to ask
    // again.
    TryJoin(ann);
    Run(5);
    EXPECT_EQ(RoomOf(ann), "Dock Duel (1)");
}

TEST_F(Playing, GoesBackToTheMenuWithoutTheServiceAndOnInAnother) {
    TestPeer &ann = Join("Ann"), &ben = Join("Ben");
    Run(4);
    EXPECT_EQ(FiguresOf(ben), "Ann 0 0 | Ben 2 0");
    Kill(*Service);
    Run(10);
    // One comparison covers two things: the scene is the menu, and FiguresOf lists nobody.
    for (TestPeer* peer : {&ann, &ben}) EXPECT_EQ(SceneOf(*peer) + FiguresOf(*peer), "MatchMenu");
    Serve();
    Run(1);
    for (TestPeer* peer : {&ann, &ben}) TryJoin(*peer);
    Run(4);
    EXPECT_EQ(FiguresOf(ben), FiguresOf(ann));
    EXPECT_EQ(FiguresOf(ben).size(), FiguresOf(ann).size());
}

// The answer and the end of the line arrive in the same frame.
TEST_F(Playing, IsInTheMenuWhenTheServiceEndsAsItJoins) {
    TestPeer& ann = Join("Ann");
    ASSERT_TRUE(RunUntil(5, [&] { return ann.Do([] { return RoomClient::State() == RoomClientState::Joining; }); }));
    // The single frame lets the service answer the request before it is removed, while Ann hasn't
    // had a frame of her own to read the answer.
    Service->Frame();
    Remove(*Service);
    Run(1);
    EXPECT_EQ(SceneOf(ann), "MatchMenu");
}

TEST_F(Playing, FindsItsMatchOnceTheServiceIsBackThatEndedAsItAsked) {
    TestPeer& ann = Join("Ann");
    ASSERT_TRUE(RunUntil(5, [&] { return ann.Do([] { return RoomClient::State() == RoomClientState::Joining; }); }));
    // Here the service is gone without having had a frame to answer, so Ann is left waiting. She
    // must report the trouble and, unlike after giving up, find her match without another TryJoin.
    Kill(*Service);
    Run(12);
    ann.Do([] { EXPECT_EQ(MPConnection::Instance()->Trouble, "The room service doesn't answer. Trying again ..."); });
    Serve();
    Run(25);
    EXPECT_EQ(RoomOf(ann), "Dock Duel (1)");
}

TEST_F(Playing, ReturnsToItsPlaceAfterABadLine) {
    TestPeer &ann = Join("Ann"), &ben = Join("Ben");
    Run(4);
    // Away from the place at x = 2 where he began, so that the 9 at the end can only come from the
    // match he left.
    ben.Do([] { MPLocalPlayer::Instance()->Locomotion()->SetPositionAndRotation({9, 0, 12}, Identity); });
    Run(1);
    // Nothing gets through any more, and after 12 s both sides must have noticed: Ben is in the
    // menu, and Ann no longer lists him.
    ben.SetConditions({.Loss = 1});
    Run(12);
    EXPECT_EQ(SceneOf(ben), "MatchMenu");
    EXPECT_EQ(FiguresOf(ann), "Ann 0 0");
    ben.SetConditions({});
    Run(1);
    TryJoin(ben);
    Run(3);
    for (TestPeer* peer : {&ann, &ben}) EXPECT_EQ(FiguresOf(*peer), "Ann 0 0 | Ben 9 0");
}

// Two rooms have free places.
TEST_F(Playing, GoesBackToItsOwnMatchAndToItsFriends) {
    TestPeer& ann = Join("Ann");
    Run(3);
    const auto open = [&](bool isOpen) { ann.Do([&] { RoomClient::SetRoomAccess(isOpen, isOpen, 8); }); };
    // While Ann's room is closed, Ben has to open a second one, and Cleo follows him there. Run(3)
    // must pass before it opens again, or they could end up with Ann.
    open(false);
    Run(1);
    TestPeer &ben = Join("Ben"), &cleo = Join("Cleo"), &dora = Open("Dora"), &eve = Open("Eve");
    for (TestPeer* peer : {&dora, &eve}) peer->Do([] { MPConnection::Instance()->Connect(); });
    Run(3);
    open(true);
    cleo.SetConditions({.Loss = 1});
    Run(12);
    cleo.SetConditions({});
    Run(1);
    TryJoin(cleo);
    Run(3);
    // Both rooms are open now, so a free place alone wouldn't decide it; Cleo must return to the
    // one she dropped out of.
    EXPECT_EQ(RoomOf(cleo), "Dock Duel (2)");
    EXPECT_EQ(RoomOf(ben), RoomOf(cleo));

    // With Ben's room closed, Ann's is the only one left for the friends.
    ben.Do([] { RoomClient::SetRoomAccess(/*isOpen=*/false, /*isVisible=*/false, 8); });
    const auto idOf = [](TestPeer& peer) { return peer.Do([] { return RoomClient::UserId(); }); };
    const std::vector<std::string> friends{idOf(dora), idOf(eve)};
    // Eve is second in the list and so waits for Dora, who is first. Both get the same list in the
    // same order, or each might wait for the other.
    eve.Do([&] { MPConnection::Instance()->TryPlayWithFriends(friends); });
    Run(2);
    EXPECT_EQ(RoomOf(eve), "none");  // until the first of them has a room
    dora.Do([&] { MPConnection::Instance()->TryPlayWithFriends(friends); });
    Run(4);
    EXPECT_EQ(RoomOf(dora), "Dock Duel (1)");
    EXPECT_EQ(RoomOf(eve), RoomOf(dora));
}

// Ann hears of Cem's room later than Ben does, and so they give theirs different names.
TEST_F(Playing, MeetsAFriendWhoOpensAMatchInTheSameMoment) {
    TestPeer &ann = Open("Ann", 0, {.Delay = 0.1f}), &ben = Open("Ben"), &cem = Open("Cem");
    for (TestPeer* peer : {&ann, &ben, &cem}) peer->Do([] { MPConnection::Instance()->Connect(); });
    Run(1);
    cem.Do([] { EventBus::Raise("OnSelectMap", "Town", "Dock"); });
    TryJoin(cem);
    // Goes on in the very frame in which Ben knows of Cem's room. Ann's line is 0.1 s slower, so
    // she still counts none. Cem's room has another map, so the two must find each other and not
    // him.
    ASSERT_TRUE(RunUntil(5, [&] { return ben.Do([] { return RoomClient::RoomCount(); }) == 1; }));
    for (TestPeer* peer : {&ann, &ben}) TryJoin(*peer);
    Run(4);
    EXPECT_EQ(RoomOf(ann), RoomOf(ben));
    EXPECT_NE(RoomOf(ann), RoomOf(cem));
}

// A stranger opens room after room in which one would wait in the loading screen, and some show a map in the lobby first.
TEST_F(Playing, IsLedToMapsOnly) {
    TestPeer &eve = Open("Eve"), &finn = Open("Finn"), &ann = Open("Ann"), &ben = Open("Ben");
    for (TestPeer* peer : {&finn, &ann, &ben}) peer->Do([] { MPConnection::Instance()->Connect(); });
    eve.Do([] { EventBus::Raise("OnSelectMap", "Dock", "Loading"); });
    TryJoin(eve);
    Run(3);
    TryJoin(finn);
    Run(3);
    EXPECT_EQ(SceneOf(finn), "Dock");
    // Changes the scene of a running room from a map to the loading screen. Ann must then pass it
    // by and open her own, and Ben must choose hers.
    finn.Do([] {
        RoomTable changed;
        changed.Set(RoomScene, "Loading");
        RoomClient::SetRoomProperties(changed);
    });
    TryJoin(ann);
    Run(4);
    TryJoin(ben);
    Run(4);
    for (TestPeer* peer : {&ann, &ben}) EXPECT_EQ(SceneOf(*peer), "Dock");
    EXPECT_NE(RoomOf(ann), RoomOf(finn));
    EXPECT_EQ(RoomOf(ben), RoomOf(ann));
}

TEST_F(Playing, MakesARoomOfItsOwnWhenTheOthersAreClosed) {
    std::vector<TestPeer*> players;
    for (int number = 1; number <= 8; ++number) {  // hidden rooms have numbers, too
        players.push_back(&Join(fmt::format("Player {}", number)));
        Run(2);
        // All eight rooms are closed, and just the first stays visible. Rooms 5 to 8 are still
        // occupied when Ben comes, so a number picked from the visible list alone could be one of
        // theirs.
        players.back()->Do([&] { RoomClient::SetRoomAccess(/*isOpen=*/false, /*isVisible=*/number == 1, 8); });
        Run(0.5f);
    }
    for (int number = 1; number <= 4; ++number) Remove(*players[number - 1]);
    Run(1);
    TestPeer& ben = Join("Ben");
    Run(4);
    EXPECT_EQ(FiguresOf(ben), "Ben 0 0");
}

TEST_F(Playing, HasANameAndAPlaceOfItsOwn) {
    std::vector<TestPeer*> players;
    // The part from the slash on isn't shown, so three players want to be Ann and get numbers.
    // Bytes that aren't valid UTF-8, line breaks and the sign that reverses the writing direction
    // are dropped; where nothing remains, the fifth player becomes "Player 5".
    for (const std::string name : {"Ann", "Ann/2", "Ann/3", "\xFF\n Bo\u202E", "\xFF"})
        players.push_back(&Join(name, 0, {.Delay = 0.1f}));
    Run(4);
    EXPECT_EQ(FiguresOf(*players[1]), "Ann 0 0 | Ann (1) 2 0 | Ann (2) 4 0 | Bo 6 0 | Player 5 8 0");
    Remove(*players[1]);
    Run(1);
    // Cem gets the free place at x = 2, while the others keep their places and names; Ann (2)
    // doesn't move up.
    Join("Cem");
    Run(3);
    EXPECT_EQ(FiguresOf(*players[0]), "Ann 0 0 | Ann (2) 4 0 | Bo 6 0 | Player 5 8 0 | Cem 2 0");
}

TEST_F(Playing, JoinsAListedRoomWithItsMap) {
    TestPeer &ann = Join("Ann"), &ben = Open("Ben");
    ben.Do([] {
        // Ben's own choice must give way to the map of the room that he picks from the list.
        EventBus::Raise("OnSelectMap", "Town", "City");
        MPConnection::Instance()->Connect();
    });
    Run(3);
    ben.Do([] {
        ASSERT_EQ(MPConnection::Instance()->RoomInfos().size(), 1u);
        MPConnection::Instance()->Trouble = "The connection to the other players was lost.";  // of the match before
        MPConnection::Instance()->JoinListedRoom(MPConnection::Instance()->RoomInfos()[0].Name);
    });
    Run(3);
    EXPECT_EQ(SceneOf(ben), "Dock");
    EXPECT_EQ(FiguresOf(ben), FiguresOf(ann));
    ben.Do([] { EXPECT_EQ(MPConnection::Instance()->Trouble, ""); });
}

TEST(Matches, FollowEachOther) {
    TestMatch matches({.Players = 2, .Rounds = 1, .Countdown = 0, .Round = 1, .Interval = 0});
    TestPeer &ann = matches.Join("Ann"), &ben = matches.Join("Ann/2", 1);
    for (size_t match = 1; match <= 3; ++match) {
        // The events heard add up over all matches, so the count must equal the number of the
        // match.
        ASSERT_TRUE(matches.RunUntil(20, [&] { return matches.Heard(ben, "OnMatchEnd").size() == match; })) << match;
        matches.Run(2);
        for (TestPeer* peer : {&ann, &ben}) {
            EXPECT_EQ(SceneOf(*peer) + FiguresOf(*peer), "MatchMenu");
            peer->Do([] {
                // Inactive objects count too, so a second copy brought along by the return to the
                // menu would be found even if it were switched off.
                EXPECT_EQ(Stage::Current().FindAll<MPConnection>(/*includeInactive=*/true).size(), 1u);
                EXPECT_EQ(Stage::Current().FindAll<GameModes>(/*includeInactive=*/true).size(), 1u);
            });
            TryJoin(*peer);
        }
    }
}

TEST(Matches, LeaveNothingToTheNextOneWhenLeftHalfway) {
    TestMatch match({.Players = 1, .Rounds = 3, .Countdown = 0, .Round = 2, .Interval = 1});
    TestPeer& ann = match.Join("Ann");
    // Returns a condition for RunUntil. round is captured by value because the condition outlives
    // this call.
    const auto isInRound = [&](int round) {
        return [&ann, round] {
            return ann.Do([&] { return MPMaster::Phase() == GamePhase::Playing && MPMaster::CurrentRound() == round; });
        };
    };
    ASSERT_TRUE(match.RunUntil(20, isInRound(2)));
    ann.Do([] {
        MPLocalPlayer::Instance()->Owner().SetPosition({9, 0, 0});
        MPLocalPlayer::Instance()->Stats()->Set("Frags", 3);
        MPConnection::Instance()->LeaveRoomAndGoToMenu();
    });
    match.Run(1);
    // Counted after leaving, so that whatever the departure itself raises is included. The new
    // match then goes from round 1 to 2 and may add one of each; more would mean that the
    // abandoned match still runs along.
    const size_t stops = match.Heard(ann, "OnStopGame").size(), resets = match.Heard(ann, "OnResetGame").size();
    TryJoin(ann);
    ASSERT_TRUE(match.RunUntil(5, isInRound(1)));
    EXPECT_EQ(FiguresOf(ann), "Ann 0 0");
    ann.Do([] { EXPECT_EQ(MPLocalPlayer::Instance()->Stats()->Get("Frags"), RoomValue(0)); });
    ASSERT_TRUE(match.RunUntil(5, isInRound(2)));
    EXPECT_EQ(match.Heard(ann, "OnStopGame").size(), stops + 1);
    EXPECT_EQ(match.Heard(ann, "OnResetGame").size(), resets + 1);
}

// The master client has told of Ben's character, and he is gone before that arrives.
TEST(Newcomers, DoNotSeeWhoHasJustDroppedOut) {
    TestMatch match({.Players = 1, .Countdown = -1, .Round = 1000});
    match.Join("Ann", 0, {.Delay = 0.2f});
    match.Run(4);
    TestPeer& ben = match.Join("Ben");
    match.Run(3);
    match.Kill(ben);
    match.Run(3.5);
    std::vector<TestPeer*> newcomers;
    // The six join 0.3 s apart, from 3.5 to 5 s after Ben's end, so that some arrive close to the
    // moment when his absence is noticed.
    for (const char* name : {"Cem", "Dan", "Eve", "Fay", "Gil", "Hal"}) {
        newcomers.push_back(&match.Join(name));
        match.Run(0.3);
    }
    match.Run(6);
    for (TestPeer* peer : newcomers) EXPECT_EQ(FiguresOf(*peer).find("Ben"), std::string::npos) << FiguresOf(*peer);
}

}  // namespace
}  // namespace game
