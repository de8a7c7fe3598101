#include "game/match/Gameplay.h"
#include "game/match/MPPlayerStats.h"
#include "game/matchview/chat/MPChatConnection.h"
#include "game/matchview/chat/MPChatInput.h"
#include "game/matchview/chat/MPGameChat.h"
#include "tests/game/matchview/TestScreens.h"

namespace game {
namespace {

constexpr MatchRules Endless{.Players = 1, .Countdown = -1, .Round = 1e5f};

TEST(MatchChat, ReachesTheOwnTeamAndWhoComesLater) {
    TestScreens screens(Endless);
    std::vector<TestPeer*> players;
    for (const std::string name : {"Ann", "Ben", "Cleo"}) {  // red, blue, and whichever is smaller
        players.push_back(&screens.Open(name));
        screens.AddTeams(*players.back());
        players.back()->Do([] { MPConnection::Instance()->TryJoinRoom(); });
        screens.Run(3);
    }
    const auto teamOf = [](TestPeer& peer) { return peer.Do([] { return MPLocalPlayer::Instance()->TeamNumber(); }); };
    screens.Play(*players[0],
                 "press Return\ntype \"<color=red>To\u202e the crane\"\npress Return\nsee \"Ann: <color=red>To  the crane\"");
    screens.Run(0.5);
    for (TestPeer* peer : {players[1], players[2]}) {
        const bool isFriend = teamOf(*peer) == teamOf(*players[0]);
        EXPECT_EQ(IsSeen(*peer, "Ann: <color=red>To  the crane"), isFriend);
        EXPECT_EQ(IsSeen(*peer, "Message from enemy team has been hidden!"), !isFriend);
    }
    TestPeer& dora = screens.Join("Dora");  // without teams she hears everybody
    dora.Do([] { MPGameChat::Instance()->allowedChannel = AllowedChannels::All; });
    screens.Run(4);
    EXPECT_TRUE(IsSeen(dora, "To  the crane"));
}

TEST(MatchChat, LetsNobodySpeakForOthersOrFloodIt) {
    TestScreens screens(Endless);
    TestPeer &ann = screens.Join("Ann"), &ben = screens.Join("Ben");
    screens.Run(4);
    int lines = 0;
    ann.Do([&] {
        EventBus::Listen(*MPGameChat::Instance(), "OnGetMessage", [&](const std::string& line, MPChatInput::MessageType, bool) {
            ++lines;
            EXPECT_TRUE(line.starts_with("Ben: ")) << line;
            EXPECT_LE(line.size(), 300u);
        });
    });
    ben.Do([] {
        for (int i = 0; i < 100; ++i)
            MPGameChat::Instance()->AddMessage("Ann: I give up " + std::string(5 * i, '!'), /*broadcast=*/true);
    });
    screens.Run(1);
    EXPECT_EQ(lines, 10);
}

TEST(MatchChat, TellsNewcomersAllThatWasSaid) {
    TestScreens screens(Endless);
    TestPeer& ann = screens.Join("Ann");
    screens.Run(3);
    for (int line = 1; line <= 12; ++line, screens.Run(1.2))
        ann.Do([&] { MPGameChat::Instance()->AddMessage(fmt::format("Ann: {} o'clock", line), /*broadcast=*/true); });
    TestPeer& ben = screens.Join("Ben");
    screens.Run(3);
    EXPECT_TRUE(IsSeen(ben, "Ann: 12 o'clock"));
}

TEST(MatchChat, TellsWhatTheMatchSaysAlsoAfterALineToAll) {
    TestScreens screens(Endless);
    TestPeer& ann = screens.Join("Ann");
    screens.Run(4);
    screens.Play(ann, "press Return\nclick \"All players\"\ntype \"Hello, all\"\npress Return\nsee \"Ann: Hello, all\"");
    ann.Do([] { MPDebug::Log("Ben joined the game"); });
    screens.Play(
        ann,
        "see \"Match (1)\"\npress Tab\nwait 0.2\nsee \"Match (1)\"\npress Escape\nsee \"Ben joined the game\"\npress Return\ngone \"Hello, all\"");
}

TEST(MatchChat, CanBeSwitchedOff) {
    TestScreens screens(Endless);
    TestPeer &ann = screens.Join("Ann"), &ben = screens.Join("Ben");
    screens.Run(4);
    ann.Do([] { MPGameChat::Instance()->SetEnabled(false); });
    for (TestPeer* peer : {&ann, &ben}) peer->Do([] { MPGameChat::Instance()->AddMessage("Hello", /*broadcast=*/true); });
    screens.Run(0.5);
    EXPECT_FALSE(IsSeen(ann, "Hello"));
    EXPECT_TRUE(IsSeen(ann, "Nobody can speak in this match."));
    EXPECT_TRUE(IsSeen(ben, "Ben: Hello"));
}

TEST(MatchChat, HidesMutedPlayersAndForbiddenWords) {
    Stage stage;
    MPGameChat& chat = stage.Create("Chat").Add<MPGameChat>();
    chat.mutedPlayers = {4};
    EXPECT_TRUE(chat.IsMessageClean(3, "Ann: F00K"));
    EXPECT_FALSE(chat.IsMessageClean(3, "Ann: what the f00k"));
    EXPECT_FALSE(chat.IsMessageClean(4, "Ann: hello"));
}

// As a changed game can.
void SayPrivately(const std::string& userId, const std::string& text) {
    MPChatConnection::Instance()->Disconnect();
    auto talker = std::make_shared<ChatClient>();
    talker->OnConnected.Add([=, talker = talker.get()] { talker->SendPrivate(userId, text); });
    talker->Connect(*MPConnection::Instance()->service);
    Stage::Current().OnStepsBegin.Add([talker] { talker->Service(); });
}

TEST(MatchChat, GoesOnAfterItsLineWasLost) {
    TestScreens screens(Endless);
    TestPeer &ann = screens.Open("Ann"), &ben = screens.Open("Ben");
    for (TestPeer* peer : {&ann, &ben}) {
        screens.Play(*peer, "click \"Chat\"\nwait 1");
        peer->Do([] { MPChatConnection::Instance()->logOnTimeOut = 3; });
    }
    const auto talk = [&](const std::string& line) {
        screens.Run(10);
        ann.Do([&] { MPChatConnection::Instance()->Send("Ann: " + line, MPChatConnection::GlobalChannel); });
        screens.Play(ben, "see \"Ann: " + line + "\"");
    };
    // The same user comes in once more, which ends only the line of the chat.
    ann.Do([] {
        auto second = std::make_shared<ChatClient>();
        second->Connect(*MPConnection::Instance()->service);
        Stage::Current().OnStepsBegin.Add([second] { second->Service(); });
    });
    talk("Here I am again");
    screens.Kill(*screens.Service);
    screens.Run(15);
    screens.Serve();
    talk("Here we all are");
    ann.Do([] {
        for (int line = 0; line < 12; ++line)
            MPChatConnection::Instance()->Send("Ann: " + std::to_string(line), MPChatConnection::GlobalChannel);
    });
    screens.Play(ann, "see \"You write too fast: nobody got your last line.\"");
}

TEST(Friends, MeetInOneMatchWhateverMapTheyHadChosen) {
    TestScreens screens(Endless);
    TestPeer &ann = screens.Open("Ann"), &ben = screens.Open("Ben");
    ben.Do([] { EventBus::Raise("OnSelectMap", "Moon", "Dock"); });
    for (TestPeer* peer : {&ann, &ben}) screens.Play(*peer, "click \"Chat\"\nwait 1");
    screens.Play(ann, "click \"Invite\"\nsee \"Invited\"");
    screens.Play(ben, "see \"Ann invites you to a match\"\nclick \"Decline\"");
    screens.Play(ann, "see \"Ben would rather not\"\nclick \"Invite\"");
    screens.Play(ben, "see \"Ann invites you to a match\"");
    // Only who was accepted may take him along, and nobody puts another invitation under his hand.
    TestPeer& cleo = screens.Open("Cleo");
    screens.Play(cleo, "click \"Chat\"\nwait 1");
    const std::string idOfBen = ben.Do([] { return RoomClient::UserId(); });
    cleo.Do([&] {
        SayPrivately(idOfBen, "StartMatch");
        SayPrivately(idOfBen, "pwfReq/" + idOfBen);
    });
    screens.Run(2);
    EXPECT_FALSE(ben.Do([] { return RoomClient::CurrentRoom(); }));
    screens.Play(ben, "click \"Accept\"\nsee \"Round 1\"");
    screens.Run(4);
    EXPECT_EQ(FiguresOf(ann), FiguresOf(ben));
    EXPECT_NE(FiguresOf(ann).find("Ben"), std::string::npos);
    for (TestPeer* peer : {&ann, &ben}) EXPECT_FALSE(peer->Do([] { return MPChatInput::Instance()->IsChatWindowOpen(); }));
}

TEST(Friends, SeeWhoIsThere) {
    TestScreens screens(Endless);
    TestPeer& ann = screens.Open("Ann");
    screens.Play(ann, "click \"Chat\"\nsee \"Nobody else is here\"");
    std::vector<TestPeer*> others;
    for (const std::string name : {"Ben", "Cleo", "Dora", "Emil", "Fay"}) {
        others.push_back(&screens.Open(name));
        screens.Play(*others.back(), "click \"Chat\"");
    }
    screens.Run(6);
    const auto seenBy = [](TestPeer& peer) {
        return peer.Do([] { return std::ssize(MPChatConnection::Instance()->Users()); });
    };
    for (TestPeer* peer : others) EXPECT_EQ(seenBy(*peer), 5);
    screens.Run(100);
    EXPECT_EQ(seenBy(ann), 5);
    others[0]->Do([] { MPChatConnection::Instance()->Disconnect(); });
    screens.Run(1);
    EXPECT_EQ(seenBy(ann), 4);
    screens.Kill(*others[1]);
    screens.Run(100);
    EXPECT_EQ(seenBy(ann), 3);
}

TEST(Friends, MeetAlsoWhileOneOfThemPlaysAlone) {
    TestScreens screens({.Players = 2, .Rounds = 1, .Countdown = 0, .Round = 5});
    TestPeer &ann = screens.Open("Ann"), &ben = screens.Open("Ben");
    for (TestPeer* peer : {&ann, &ben}) screens.Play(*peer, "click \"Chat\"\nwait 1");
    screens.Play(ben, "press Escape\nclick \"Try it alone\"\nsee \"You are alone\"");
    screens.Run(60);
    EXPECT_TRUE(IsSeen(ben, "You are alone"));
    screens.Play(ann, "click \"Invite\"");
    screens.Play(ben, "see \"Ann invites you to a match\"\npress Return\nclick \"Accept\"\nsee \"Round 1\"");
    EXPECT_EQ(FiguresOf(ann), FiguresOf(ben));
    EXPECT_NE(FiguresOf(ann).find("Ben"), std::string::npos);
}

TEST(Friends, HearThatTheyAcceptedTooLate) {
    TestScreens screens(Endless);
    TestPeer &ann = screens.Open("Ann"), &ben = screens.Open("Ben"), &cleo = screens.Open("Cleo");
    for (TestPeer* peer : {&ann, &ben, &cleo}) screens.Play(*peer, "click \"Chat\"\nwait 1");
    const auto invite = [&](TestPeer& other) {
        const std::string id = other.Do([] { return RoomClient::UserId(); });
        ann.Do([&] { MPChatConnection::Instance()->SendPWFRequestTo(id); });
        screens.Play(other, "see \"Ann invites you to a match\"");
    };
    const auto acceptInVain = [&](TestPeer& other) {
        screens.Play(other, "click \"Accept\"\nwait 5\nsee \"Ann has no time any more\"");
        EXPECT_FALSE(other.Do([] { return RoomClient::CurrentRoom(); }));
    };
    invite(ben);
    invite(cleo);
    acceptInVain(ben);
    ann.Do([] { MPConnection::Instance()->TryJoinRoom(); });
    screens.Run(2);
    acceptInVain(cleo);
    invite(ben);
    ann.Do([] { MPChatConnection::Instance()->Disconnect(); });
    acceptInVain(ben);
}

}  // namespace
}  // namespace game
