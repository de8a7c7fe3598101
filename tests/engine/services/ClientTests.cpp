/*
 * Runs the client's sign-in and profile calls against a real server in the same process. The
 * fixture starts the server, makes a peer current and configures the services with the server's
 * address. Calls give back tasks that end in later frames, so Ended has to run those frames by
 * hand. The server takes its time from a number that the tests move forward.
 */
#include "engine/base/FramePoints.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/hosting/Http.h"
#include "engine/scene/Stage.h"
#include "engine/services/Services.h"
#include "engine/services/ServicesServer.h"

#include <gtest/gtest.h>

namespace engine {

namespace {

struct Client : testing::Test {
    // The server's clock reads this, so it stands before the server and is destroyed after it.
    std::atomic<double> now = 1e9;
    ServicesServer server{{.Now = [this] { return now.load(); }}};
    Peer ann{"Ann"};
    // The peer is current before the stage is made and until the stage is gone; that follows from
    // the order of these members.
    Peer::Scope as{ann};
    Stage stage;
    int frames = 0;  // that the last task took

    Client() { HostedServices::Configure({server.Address()}); }

    // Lets the calls on their way finish and then runs the start of a frame, until the task is
    // done or 100 frames are over. A task that was done already leaves frames at 0, and one that
    // takes too long comes back unfinished.
    template <typename T>
    Task<T> Ended(Task<T> task) {
        for (frames = 0; !task.IsDone() && frames < 100; ++frames) {
            WaitForHttpCalls();
            RunFramePoint(FramePoint::Begin);
        }
        return task;
    }
    // The sign-in has to come first: without it the request for a code fails, as the first test
    // checks.
    std::string Code() {
        Ended(GamesSignIn::SignIn());
        return Ended(GamesSignIn::RequestAccessCode()).Result();
    }
    std::string Guest() { return Ended(HostedAuth::SignInAnonymously()).Result().Id; }
    // This signs in by code and Guest without one, and either replaces the current user.
    std::string Player() { return Ended(HostedAuth::SignInWithCode(Code())).Result().Id; }
};

}  // namespace

TEST_F(Client, AMachineIsTheSamePlayerAndTheSameGuestAgain) {
    EXPECT_TRUE(Ended(GamesSignIn::RequestAccessCode()).IsFailed());
    const std::string player = Player(), guest = Guest();
    EXPECT_NE(player, guest);
    EXPECT_EQ(Player(), player);
    EXPECT_EQ(Guest(), guest);
    EXPECT_EQ(HostedAuth::CurrentUser().value().Id, guest);
    // A PNG file has these three letters after its first byte.
    EXPECT_EQ(Fetch({.Url = GamesSignIn::Player()->AvatarUrl.value()}).Body.substr(1, 3), "PNG");

    // Sign-ins belong to the peer: Bob starts with none, needs his own Configure and becomes
    // another player, though he runs on the same machine.
    Peer bob("Bob");
    const Peer::Scope asBob(bob);
    const Stage ofBob;
    HostedServices::Configure({server.Address()});
    EXPECT_FALSE(GamesSignIn::IsSignedIn() || HostedAuth::CurrentUser());
    EXPECT_NE(Player(), player);
}

TEST_F(Client, LinkingGivesTheGuestsProfileToThePlayer) {
    // Code signs in to the games, not to the hosted services, so there is no user to link to yet.
    EXPECT_EQ(Ended(HostedAuth::LinkWithCode(Code())).Error(), "Nobody is signed in");
    const std::string guest = Guest();
    EXPECT_EQ(Ended(HostedAuth::LinkWithCode(Code())).Result().Id, guest);
    // After the link the player's code leads to the guest's user, so the profile has moved with
    // it.
    EXPECT_EQ(Player(), guest);
}

TEST_F(Client, APlayerWhoHasAUserCannotBeLinkedToAnother) {
    const std::string player = Player();
    // The player got a user from the sign-in above. The guest is a second one, and a player cannot
    // have both.
    Guest();
    EXPECT_EQ(Ended(HostedAuth::LinkWithCode(Code())).Error(), "HTTP/1.1 409 Conflict: This player belongs to another user.");
    EXPECT_EQ(Player(), player);
}

TEST_F(Client, ARecordHoldsTheLastWriteToTheByteAlsoAfterTheTokenRanOut) {
    // The number 1.10, the line breaks and the order of the keys would change if anything on the
    // way parsed the text and wrote it anew.
    const std::string location = "users/" + Player() + "/Currency", text = "{\n  \"z\": 1.10,\n  \"a\": {}\n}";
    EXPECT_TRUE(Ended(ProfileDatabase::Read(location)).IsCompleted());
    // A record that was never written is an empty result, not a failed task.
    EXPECT_FALSE(Ended(ProfileDatabase::Read(location)).Result());
    // The writes below go out with a token that is a day old.
    now = now + 24 * 3600;
    // The first write is held back for 5 frames and the second is not, yet the second must be the
    // one that stays. Taking the fault away affects later calls and not the write that has begun.
    HostedServices::SetFault(ServiceCall::Write, ServiceFault{.DelayFrames = 5});
    ProfileDatabase::Write(location, "1");
    HostedServices::SetFault(ServiceCall::Write, std::nullopt);
    ProfileDatabase::Write(location, text);
    EXPECT_EQ(Ended(ProfileDatabase::Read(location)).Result(), text);
}

TEST_F(Client, ATestChoosesHowAndWhenATaskEnds) {
    // Completed comes last, because the checks after the other two outcomes expect that nobody is
    // signed in.
    for (const TaskState outcome : {TaskState::Cancelled, TaskState::Failed, TaskState::Completed}) {
        HostedServices::SetFault(ServiceCall::SignInAnonymously, ServiceFault{outcome, "no luck", 7});
        const Task<HostedUser> task = HostedAuth::SignInAnonymously();
        std::vector<TaskState> heard;
        task.Then([&](const Task<HostedUser>& ended) { heard.push_back(ended.State()); });
        EXPECT_EQ(Ended(task).Error(), outcome == TaskState::Failed ? "no luck" : "");
        EXPECT_EQ(heard, std::vector{outcome});
        // A cancelled or failed task ends in the 7th frame, and a completed one takes one more.
        EXPECT_EQ(frames, outcome == TaskState::Completed ? 8 : 7);
        EXPECT_EQ(HostedAuth::CurrentUser().has_value(), outcome == TaskState::Completed);
    }
}

TEST_F(Client, TheEndWaitsForWritesButNotForEver) {
    const std::string location = "users/" + Guest() + "/Stats";
    ProfileDatabase::Write(location, "1");
    const Task<std::monostate> last = ProfileDatabase::Write(location, "2");
    // No frame is run here, so the wait itself has to bring both writes to their end.
    EXPECT_TRUE(ProfileDatabase::WaitForWrites(60));
    EXPECT_TRUE(last.IsCompleted());

    const LogCapture log;
    // With a million frames of delay the write cannot end in time, so the wait has to give up and
    // say so.
    HostedServices::SetFault(ServiceCall::Write, ServiceFault{.DelayFrames = 1'000'000});
    ProfileDatabase::Write(location, "3");
    EXPECT_FALSE(ProfileDatabase::WaitForWrites(0.02));
}

TEST_F(Client, TheKeyStaysOnThisMachineAndAStrangePageIsNoAnswer) {
    const std::string location = "users/" + Guest() + "/Stats";
    int requests = 0;
    // Answers every request that reaches it with a redirect and a page, and counts them.
    const HttpStandIn portal([&](const HttpRequest&) { return ++requests, HttpResponse{302, "<html>"}; });
    // Plain HTTP to another machine is refused before anything is sent, so the count stays at 0.
    HostedServices::Configure({"http://far.example"});
    EXPECT_TRUE(Ended(GamesSignIn::SignIn()).IsFailed());
    EXPECT_EQ(requests, 0);

    // Now the three calls do go out, one request each, and the page they get counts as a failure
    // and not as data.
    HostedServices::Configure({.Url = "http://far.example", .AllowsPlainHttp = true});
    EXPECT_TRUE(Ended(GamesSignIn::SignIn()).IsFailed());
    EXPECT_TRUE(Ended(ProfileDatabase::Read(location)).IsFailed());
    EXPECT_TRUE(Ended(ProfileDatabase::Write(location, "1")).IsFailed());
    EXPECT_EQ(requests, 3);
}

}  // namespace engine
