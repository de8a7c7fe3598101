/*
 * Checks the sign-in that LoginManager does when the menu opens: first to the games service, then
 * to the hosted one, or as a guest who is linked later. Opening the menu is imitated by putting a
 * new LoginManager on the stage. Its events append words to one string, so a single comparison
 * checks which events came and in what order. Faults set on the hosted services break a chosen
 * step until they are mended.
 */
#include "game/accounts/LoginManager.h"
#include "tests/game/accounts/FrontEnd.h"

namespace game {
namespace {

struct SignIn : FrontEnd {
    SignIn() { Game.Use(Server); }

    // As when the menu opens.
    LoginManager& Open() {
        // Removes the login of the previous call, so a reference from an earlier Open must not be
        // used after this.
        Destroy(Game.Stage.Find("Sign-in"));
        SceneObject& object = Game.Stage.Create("Sign-in");
        LoginManager& login = object.Add<LoginManager>();
        // The fields and listeners are set before the next frame runs, so the events of that frame
        // are already noted.
        login.userNameText = object.Add<ui::Label>();
        login.userImage = object.Add<ui::Image>();
        const auto note = [&](Event<>& event, const char* word) { event.Add([this, word] { Events += word; }); };
        note(login.OnVaskelAuthSuccess, "games ");
        note(login.OnVaskelAuthFailure, "!games ");
        note(login.OnSkyvaultAuthSuccess, "hosted ");
        note(login.OnSkyvaultAuthFailure, "!hosted ");
        note(login.OnAnonymousAuthSuccess, "anonymous ");
        note(login.OnAnonymousAuthFailure, "!anonymous ");
        return login;
    }
    std::string EventsOf(int frames = 10) {
        Game.Frames(frames);
        // Hands over the words and empties the string, so each check sees only the events since
        // the one before.
        return std::exchange(Events, {});
    }
    static void Fail(ServiceCall call) { HostedServices::SetFault(call, ServiceFault{TaskState::Failed}); }
    static void Mend(ServiceCall call) { HostedServices::SetFault(call, std::nullopt); }

    ServicesServer Server;
    GameRun Game;
    std::string Events;
};

TEST_F(SignIn, NeedsNoKeyAndIsImmediateTheSecondTime) {
    const LoginManager& first = Open();
    EXPECT_EQ(EventsOf(), "games hosted ");
    EXPECT_EQ(first.userImage->texture->Size(), Int2(96, 96));
    // Copied, because the next Open destroys the object it comes from.
    const std::string user = first.userID;

    const LoginManager& second = Open();
    // One frame is enough here, while the first sign-in was given ten.
    EXPECT_EQ(EventsOf(1), "games hosted ");
    EXPECT_EQ(second.userID, user);
    EXPECT_TRUE(second.userImage->texture);
    EXPECT_EQ(Log.Count(LogLevel::Error), 0);
}

TEST_F(SignIn, GoesOnFromWhereItFailedWhenTheMenuOpensAgain) {
    // The calls stand in the order of the sign-in. If the games service fails, the hosted one is
    // not tried and reports nothing; if a later step fails, the games event has already come.
    const std::pair<ServiceCall, const char*> failures[] = {{ServiceCall::GamesSignIn, "!games "},
                                                            {ServiceCall::AccessCode, "games !hosted "},
                                                            {ServiceCall::SignInWithCode, "games !hosted "}};
    for (const auto& [call, events] : failures) {
        Fail(call);
        const LoginManager& login = Open();
        EXPECT_EQ(EventsOf(), events);
        EXPECT_EQ(login.userID, "");
        Mend(call);
    }
    Open();
    EXPECT_EQ(EventsOf(), "games hosted ");
}

TEST_F(SignIn, ByHandWorksAfterAFailure) {
    Fail(ServiceCall::GamesSignIn);
    LoginManager& login = Open();
    // Runs the frames in which the automatic sign-in fails and drops its events, so that the last
    // check sees only the sign-in by hand.
    EventsOf();
    EXPECT_EQ(login.userNameText->text, "Sign in Failed!!");
    Mend(ServiceCall::GamesSignIn);
    login.VaskelManualSignIn();
    EXPECT_EQ(EventsOf(), "games hosted ");
}

TEST_F(SignIn, AGuestKeepsTheUserWhenLinked) {
    LoginManager& login = Open();
    // Switched off before its first frame, so no automatic sign-in gets ahead of the guest login.
    login.SetEnabled(false);
    HostedServices::SetFault(ServiceCall::SignInAnonymously, ServiceFault{TaskState::Cancelled});
    login.SkyvaultLoginAnonymously();
    EXPECT_EQ(EventsOf(), "!hosted !anonymous ");
    Mend(ServiceCall::SignInAnonymously);
    login.SkyvaultLoginAnonymously();
    EXPECT_EQ(EventsOf(), "hosted anonymous ");
    const std::string guest = login.userID;

    GamesSignIn::Activate();
    // For a guest, the sign-in by hand goes through Link, so this fault is the one that stops it.
    // canLinkAccount stays true after the failure, which lets the second try link the same user.
    Fail(ServiceCall::Link);
    login.VaskelManualSignIn();
    EXPECT_EQ(EventsOf(), "games !hosted ");
    EXPECT_TRUE(login.canLinkAccount);
    Mend(ServiceCall::Link);
    login.VaskelManualSignIn();
    EXPECT_EQ(EventsOf(), "games hosted ");
    EXPECT_FALSE(login.canLinkAccount);
    EXPECT_EQ(login.userID, guest);
}

}  // namespace
}  // namespace game
