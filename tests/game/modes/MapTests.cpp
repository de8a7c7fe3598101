/*
 * Runs a walking capsule over each mode's map to find starts where a player would be trapped or
 * led away from the middle. AddRunner makes the capsule, RunFrom moves it by hand in fixed steps,
 * and CanLeave tries RunFrom in eight directions. The match runs for three seconds first so that
 * the map is there; after that the whole search happens inside one Do, without further frames.
 */
#include "engine/physics/WalkingCapsule.h"
#include "game/character/SpawnPoint.h"
#include "tests/game/match/TestMatch.h"

#include <gtest/gtest.h>

namespace game {
namespace {

constexpr std::array Ways{0.0f, 45.0f, 90.0f, 135.0f, 180.0f, 225.0f, 270.0f, 315.0f};  // degrees

WalkingCapsule& AddRunner() {
    auto& runner = Stage::Current().Create("Runner").Add<WalkingCapsule>();
    runner.SetRadius(0.28f);
    runner.SetHeight(1.8f);
    // Half the height of 1.8, so the owner's position is at the feet and can be set straight onto
    // the ground.
    runner.SetCenter(Up * 0.9f);
    runner.LetPass(Layers::MaskOf({"Character", "Enemy"}));
    return runner;
}

// Runs as a player does who lets go of nothing, and says how far he has come.
float RunFrom(WalkingCapsule& runner, const Vec3& from, float heading, float seconds) {
    constexpr float Speed = 6, Gravity = 15, Step = 1 / 30.0f;
    runner.Owner().SetPosition(from);
    float fall = 0;
    for (float time = 0; time < seconds; time += Step) {
        runner.Move((AngleAxis(heading, Up) * Forward * Speed - Up * fall) * Step);
        // On the ground a small downward speed stays, about 0.07 m a step, to keep the capsule in
        // touch when the way leads downhill. In the air the speed grows with gravity.
        fall = runner.IsGrounded() ? 2 : fall + Gravity * Step;
    }
    return Length(Flat(runner.Owner().Position() - from));
}

// Open ground gives about 0.7 * 6 = 4.2 metres, so 3 allows for a bump on the way. Each try sets
// the runner back to place and leaves it elsewhere, so callers must note its position beforehand.
bool CanLeave(WalkingCapsule& runner, const Vec3& place) {
    constexpr float Enough = 3;  // metres: no hollow thing on a map is wider
    return std::ranges::any_of(Ways, [&](float heading) { return RunFrom(runner, place, heading, /*seconds=*/0.7f) > Enough; });
}

}  // namespace

struct MapOfMode : testing::TestWithParam<const char*> {};

// Somebody stood in a hollow tower for a whole round.
TEST_P(MapOfMode, TrapsNobodyWhoRunsFromWhereHeBegins) {
    TestMatch match({.Countdown = -1, .Round = 600, .Mode = GetParam()});
    TestPeer& ann = match.Open("Ann");
    ann.Do([] { MPConnection::Instance()->PlayAlone(); });
    match.Run(3);
    ann.Do([] {
        WalkingCapsule& runner = AddRunner();
        const std::vector<SpawnPoint*> points = Stage::Current().FindAll<SpawnPoint>();
        // Without this an empty list would let the test pass with nothing tried.
        ASSERT_GE(points.size(), 8);
        for (const SpawnPoint* point : points) {
            for (const Vec3 aside : {Zero, Right, -Right, Forward, -Forward}) {
                const Vec3 start = point->Owner().Position() + aside * point->radius + Up * 0.05f;
                for (const float heading : Ways) {
                    RunFrom(runner, start, heading, /*seconds=*/3);
                    const Vec3 end = runner.Owner().Position();
                    EXPECT_TRUE(CanLeave(runner, end)) << fmt::format("from ({:.1f}, {:.1f}) to ({:.1f}, {:.1f}, {:.1f})",
                                                                      start.x, start.z, end.x, end.y, end.z);
                }
            }
        }
    });
}

// Some looked out to sea, and one who ran ahead fell into it.
TEST_P(MapOfMode, ShowsWhoBeginsItsMiddle) {
    TestMatch match({.Countdown = -1, .Round = 600, .Mode = GetParam()});
    TestPeer& ann = match.Open("Ann");
    ann.Do([] { MPConnection::Instance()->PlayAlone(); });
    match.Run(3);
    ann.Do([] {
        constexpr float Central = 15;  // metres
        WalkingCapsule& runner = AddRunner();
        for (const SpawnPoint* point : Stage::Current().FindAll<SpawnPoint>(/*includeInactive=*/true)) {
            const Vec3 start = point->Owner().Position();
            if (Length(Flat(start)) < Central) continue;
            // Three seconds at 6 metres a second cover at most about 18 metres along the way the
            // point faces. A start 40 metres from the middle must end less than 35 from it.
            RunFrom(runner, start + Up * 0.05f, point->Owner().EulerAngles().y, /*seconds=*/3);
            EXPECT_LT(Length(Flat(runner.Owner().Position())), Length(Flat(start)) - 5)
                << fmt::format("from ({:.1f}, {:.1f})", start.x, start.z);
        }
    });
}

INSTANTIATE_TEST_SUITE_P(Dock, MapOfMode, testing::Values("Duel", "Capture the flag", "Conquest", "Rush"),
                         [](const auto& mode) {
                             // Names of test cases can't contain spaces, so this mode gets a short
                             // one; the other three serve as they are.
                             return std::string(mode.param).substr(0, 4) == "Capt" ? "Flags" : mode.param;
                         });

}  // namespace game
