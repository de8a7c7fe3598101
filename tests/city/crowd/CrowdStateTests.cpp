/*
 * Follows one pedestrian of a small crowd frame by frame and compares the row of clips they were
 * drawn in with the row their states call for. The parameterised tests run once per skin choice,
 * so crowd skins, rigs and both together must show the same sequence. A test sets a state or
 * movement, lets frames pass with Watch, and hides the person with LookAway, during which nothing
 * is recorded. The row grows until a test clears it. The last two tests build their own square,
 * one for a simulation without custom states and one for the shader times of a crowd skin.
 */
#include "Shown.h"
#include "city/core/EntityPools.h"

namespace city {
namespace {

using Names = std::vector<std::string>;

// One person, and the clips in which they were seen, each once in a row.
struct Watched {
    explicit Watched(const SkinChoice& choice) : square(choice, FewPeople) {}

    // Counts frames of 0.02 s, rounded, so that 1.4 s gives 70 in spite of float error, and 0 s
    // runs none. A clip is added when it differs from the last one, so it is listed again if it
    // returns after another.
    void Watch(float seconds) {
        for (int frame = 0; frame < std::lround(seconds * 50); ++frame) {
            square.Frame();
            for (const std::string& clip : ClipsDrawn(square, person))
                if (seen.empty() || seen.back() != clip) seen.push_back(clip);
        }
    }
    // Splits the time out of view in two, so that halfWay can change the state while nobody looks.
    // The person is in view again on return, before a further frame has run.
    void LookAway(
        float seconds, const std::function<void()>& halfWay = [] {}) {
        square.SetInView(person, false);
        square.Run(seconds / 2);
        halfWay();
        square.Run(seconds / 2);
        square.SetInView(person, true);
    }
    void Ask(AnimationState state) { square.SetCustomState(person, state); }
    void WalkOn() {
        Ask(AnimationState::Default);
        square.SetMovement(person, MovementState::Walking);
    }

    // Declared before person, whose initialiser already adds to it.
    CrowdSquare square;
    Entity person = square.Add(0, Zero);
    Names seen;
};

struct EachSkin : testing::TestWithParam<SkinChoice> {
    Watched one{GetParam()};
};
std::string NameOf(const testing::TestParamInfo<SkinChoice>& info) {
    // Picked by position, so the names must keep the order of the values below, and a further skin
    // needs a name here.
    return std::array{"AlwaysCrowd", "CrowdInView", "AlwaysRig", "RigInView", "Both"}[info.index];
}
INSTANTIATE_TEST_SUITE_P(Pedestrians, EachSkin, testing::Values(AlwaysCrowd, CrowdInView, AlwaysRig, RigInView, BothSkins),
                         NameOf);

TEST_P(EachSkin, SitDownGetUpAndWalkOnWhetherOrNotTheCameraLooksAway) {
    // The second pair hides the person from 0.2 s to 0.68 s after the request, the third until 1.5
    // s before the 5 s are over. A length of 0 means that nobody looks away.
    const std::pair<float, float> aways[] = {{0, 0}, {0.2f, 0.48f}, {0.5f, 3}, {2, 2}};  // from when, how long
    one.Watch(1);
    for (const auto& [from, length] : aways) {
        one.seen.clear();
        one.Ask(AnimationState::StandToSit);
        one.Watch(from);
        if (length > 0) one.LookAway(length);
        one.Watch(5 - from - length);
        one.Ask(AnimationState::SitToStand);
        one.Watch(1.4f);
        one.WalkOn();
        one.Watch(1);
        if (one.seen.front() == "Walking") one.seen.erase(one.seen.begin());  // while the request is on its way
        EXPECT_EQ(one.seen, (Names{"StandToSit", "SittingIdle", "SitToStand", "Idle", "Walking"})) << "away from " << from;
    }
}

TEST_P(EachSkin, WhoIsAskedToSitJustAsTheSkinAppearsSitsDownOnce) {
    one.square.Run(1);
    for (const bool isInView : {false, true}) {
        for (int frames = 0; frames < 3; ++frames) {
            // The new person is added before the old one is destroyed, and one.person already
            // names the new one by then.
            PoolEntityUtils::DestroyEntity(one.square.Entities(), std::exchange(one.person, one.square.Add(0, Zero)));
            one.square.SetInView(one.person, isInView);
            // Puts the request 0, 1 or 2 frames after the person appeared, to catch the skin at
            // different steps of its loading.
            one.square.Run(0.02f * frames);
            one.Ask(AnimationState::StandToSit);
            one.square.Frame();
            one.square.SetInView(one.person, true);
            one.seen.clear();
            one.Watch(3);
            std::erase(one.seen, "Walking");
            EXPECT_EQ(one.seen, (Names{"StandToSit", "SittingIdle"})) << frames;
        }
    }
}

TEST_P(EachSkin, AreFirstSeenInWhatTheyDoByNow) {
    one.Watch(1);
    one.seen.clear();
    one.LookAway(2, [&] { one.Ask(AnimationState::Talking2); });
    one.Watch(1);
    one.LookAway(2, [&] { one.WalkOn(); });
    one.Watch(1);
    one.LookAway(2, [&] { one.square.SetMovement(one.person, MovementState::Running); });
    one.Watch(1);
    EXPECT_EQ(one.seen, (Names{"Talking2", "Walking", "Running"}));
}

TEST_P(EachSkin, WhoLeftABenchUnseenDoesNotSitDownAgain) {
    one.Watch(1);
    one.Ask(AnimationState::StandToSit);
    one.Watch(0.5f);
    one.seen.clear();
    one.square.SetInView(one.person, false);
    one.square.Run(3);
    one.Ask(AnimationState::SitToStand);
    one.LookAway(3, [&] { one.WalkOn(); });
    one.Watch(2);
    EXPECT_EQ(one.seen, Names{"Walking"});
}

TEST_P(EachSkin, TheEndOfATalkUnseenDoesNotEndTheNextState) {
    one.Ask(AnimationState::Talking1);
    one.Watch(1);
    // No frame runs between the two requests, so Default is replaced before it could be shown.
    one.LookAway(1, [&] { one.WalkOn(), one.Ask(AnimationState::SittingIdle); });
    one.seen.clear();
    one.Watch(2);
    EXPECT_EQ(one.seen, Names{"SittingIdle"});
}

TEST_P(EachSkin, WhoeverStepsAsideForAPlayerIsSeenWalkingAlsoInATalk) {
    // The first WalkingLeft in the row comes from this component, as no custom state has been
    // asked for yet; the second is the custom state.
    one.square.Entities().Add(one.person, PaceComponent{.Step = AnimationState::WalkingLeft});
    one.square.SetMovement(one.person, MovementState::Idle);
    one.Watch(0.5f);
    for (const AnimationState state : {AnimationState::Talking1, AnimationState::WalkingLeft, AnimationState::Talking2}) {
        one.Ask(state);
        one.Watch(0.5f);
    }
    EXPECT_EQ(one.seen, (Names{"WalkingLeft", "Talking1", "WalkingLeft", "Talking2"}));
}

TEST_P(EachSkin, WhoFleesWhileGettingUpEndsUpRunning) {
    one.Ask(AnimationState::SittingIdle);
    one.Watch(1);
    one.Ask(AnimationState::SitToStand);
    one.Watch(0.3f);
    one.Ask(AnimationState::Default);
    one.square.SetMovement(one.person, MovementState::Running);
    one.Watch(1.5f);
    // Idle may show for a moment between getting up and running, which is allowed.
    std::erase(one.seen, "Idle");
    EXPECT_EQ(one.seen, (Names{"SittingIdle", "SitToStand", "Running"}));
}

TEST_P(EachSkin, WhoIsFrightenedAndCannotRunCowers) {
    one.square.Entities().Add<ScaryRunningTag>(one.person);
    one.square.SetMovement(one.person, MovementState::Running);
    one.Watch(1);
    one.square.SetMovement(one.person, MovementState::Idle);
    one.Watch(1);
    one.WalkOn();
    one.Watch(1);
    EXPECT_EQ(one.seen, (Names{"Running", "Cowering", "Walking"}));
}

TEST(CrowdSkins, OnlyStandWalkAndRunInACleanSimulation) {
    Watched one({.SkinType = NpcSkinType::RigShowOnlyInView, .ForceCleanSimulation = true});
    one.Watch(1);
    one.Ask(AnimationState::StandToSit);
    one.Watch(2);
    one.Ask(AnimationState::Default);
    one.square.SetMovement(one.person, MovementState::Running);
    one.Watch(1);
    EXPECT_EQ(one.seen, (Names{"Walking", "Running"}));
}

TEST(CrowdSkins, SittingDownFadesIntoTheMomentAtWhichAllOthersSit) {
    CrowdSquare square(AlwaysCrowd, FewPeople);
    const Entity person = square.Add(1, Zero);
    square.Run(3);
    square.SetCustomState(person, AnimationState::StandToSit);
    square.Run(0.5f);
    // Read while the fade still runs. The loop below then waits until _PlaybackTime turns
    // negative, after which the global time drives the clip.
    const float target = PeopleDrawn(square)[0].Get("_TargetPlaybackTime")->AsNumber();
    while (PeopleDrawn(square)[0].Get("_PlaybackTime")->AsNumber() >= 0) square.Frame();
    const auto value = [drawn = PeopleDrawn(square)[0]](const char* name) { return drawn.Get(name)->AsNumber(); };
    // A global time of 7.3 and a phase of 0.4 in a clip of 2 s would give 1.7. The tolerance is
    // just over one frame of 0.02 s.
    EXPECT_NEAR(std::fmod(value("_GlobalTime") + value("_Phase"), value("_ClipLength")), target, 0.021f);
}

}  // namespace
}  // namespace city
