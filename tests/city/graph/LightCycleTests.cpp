/*
 * Checks how light handlers step through their timed states, and which state people are shown. The
 * fixture makes handlers from lists of steps and drives the world's clock. Expected states are
 * worked out from the elapsed time modulo the length of the cycle, since a handler's phase hangs
 * on the world's time and not on its own start.
 */
#include "city/graph/LightCycle.h"

#include "engine/entities/EntityManager.h"
#include "engine/entities/World.h"

#include <gtest/gtest.h>

#include <cmath>

namespace city {
namespace {

using enum LightState;

struct Lights : testing::Test {
    World world;
    EntityManager& entities = world.Entities();

    // CycleDuration is worked out from the same steps that go into the buffer, so the two agree.
    // The update tag starts switched off, which lets a test see that a change of state switched it
    // on.
    Entity Handler(std::initializer_list<LightHandlerStateElement> steps) {
        const Entity handler = entities.Create(LightHandlerInitTag{}, LightHandlerStateUpdateTag{});
        entities.Switch<LightHandlerStateUpdateTag>(handler, false);
        entities.AddBuffer<LightHandlerStateElement>(handler).Assign(steps);
        entities.Add(handler, LightHandlerComponent{.CycleDuration = LightCycle::Duration(steps)});
        return handler;
    }
    LightState StateOf(Entity handler) const { return entities.Get<LightHandlerComponent>(handler).State; }
    // Steps of 0.25 s are exact in binary, so the clock lands on the quarter seconds that the
    // tests ask for. Returns at once if the time has already come.
    void RunUntil(double time, float step = 0.25f) {
        while (world.Time().Elapsed < time) world.Frame(step);
    }
};

TEST_F(Lights, CyclesKeepInStepWheneverTheyBegin) {
    const std::initializer_list<LightHandlerStateElement> cycle = {
        {.LightState = Green, .Duration = 10}, {.LightState = Yellow, .Duration = 3}, {.LightState = Red, .Duration = 12}};
    const Entity first = Handler(cycle);
    RunUntil(17.5);
    // Begins at 17.5 s, yet must show Red at 17.75 like the first one, not the Green that opens
    // its list.
    const Entity second = Handler(cycle);
    const Entity forced = Handler(cycle);
    entities.Add<LightHandlerOverrideStateTag>(forced);
    for (double time = 17.75; time < 100; time += 0.25) {
        RunUntil(time);
        const double phase = std::fmod(time, 25);
        const LightState expected = phase < 10 ? Green : phase < 13 ? Yellow : Red;
        ASSERT_EQ(StateOf(first), expected) << time;
        ASSERT_EQ(StateOf(second), expected) << time;
        // IsEnding holds in the second half of each state: Green lasts from 0 to 10 and is ending
        // after 5, Yellow from 10 to 13 after 11.5, Red from 13 to 25 after 19.
        ASSERT_EQ(entities.Get<LightHandlerComponent>(first).IsEnding, phase > (phase < 10   ? 5
                                                                                : phase < 13 ? 11.5
                                                                                             : 19))
            << time;
        ASSERT_EQ(StateOf(forced), Green);
    }
    EXPECT_TRUE(entities.IsOn<LightHandlerStateUpdateTag>(first));

    entities.Remove<LightHandlerOverrideStateTag>(forced);
    // Freed from the override, the handler falls in with the others: 112 is 12 s into the fifth
    // cycle, which is Yellow.
    RunUntil(112);
    EXPECT_EQ(StateOf(forced), Yellow);
}

TEST_F(Lights, AfterAStallNoStateIsLeftOut) {
    const Entity handler = Handler(
        {{.LightState = Green, .Duration = 10}, {.LightState = Yellow, .Duration = 3}, {.LightState = Red, .Duration = 12}});
    world.Frame(1);
    world.Frame(40);
    std::vector<LightState> shown{StateOf(handler)};
    for (int frame = 0; frame < 5; ++frame) {
        world.Frame(0.01f);
        shown.push_back(StateOf(handler));
    }
    // The clock jumps from 1 to 41 s, past the changes at 10, 13, 25, 35 and 38 s. They are shown
    // one per frame, and the last Red stays because the handler has caught up.
    EXPECT_EQ(shown, (std::vector{Yellow, Red, Green, Yellow, Red, Red}));
}

TEST_F(Lights, PeopleSetOutUntilTheWholeGreenEnds) {
    const Entity always = Handler({{.LightState = Green, .Duration = 10}});
    const Entity untimed = Handler({{.LightState = Green}});
    // Green from 20 s on, and for the first 10 s of the next cycle.
    const Entity wrapped = Handler(
        {{.LightState = Green, .Duration = 10}, {.LightState = Red, .Duration = 10}, {.LightState = Green, .Duration = 20}});
    for (double time = 0.25; time < 100; time += 0.25) {
        RunUntil(time);
        const double phase = std::fmod(time, 40);
        ASSERT_EQ(LightCycle::StateForPeople(entities, always), Green) << time;
        ASSERT_EQ(LightCycle::StateForPeople(entities, untimed), Green) << time;
        // The last green runs on into the next cycle, from 20 to 50 s. People's green stops after
        // 38, which is 12 s before that end, and they keep Red from 0 to 10 while the cars still
        // have Green.
        ASSERT_EQ(LightCycle::StateForPeople(entities, wrapped), phase >= 20 && phase <= 38 ? Green : Red) << time;
    }
}

TEST_F(Lights, CyclesWithGaps) {
    const Entity skipping =
        Handler({{.LightState = Red, .Duration = 5}, {.LightState = Green}, {.LightState = Yellow, .Duration = 5}});
    const Entity never = Handler({{.LightState = Red}, {.LightState = Yellow}});
    const Entity empty = Handler({});
    for (double time = 0.25; time < 40; time += 0.25) {
        RunUntil(time);
        // The Green without a duration is passed over: Red fills the first 5 s of a cycle of 10,
        // Yellow the rest.
        ASSERT_EQ(StateOf(skipping), std::fmod(time, 10) < 5 ? Red : Yellow) << time;
        // With no timed step at all, or no step, the handler stays Green.
        ASSERT_EQ(StateOf(never), Green);
        ASSERT_EQ(StateOf(empty), Green);
    }
}

}  // namespace
}  // namespace city
