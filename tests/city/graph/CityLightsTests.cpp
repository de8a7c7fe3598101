/*
 * Checks that the lamps of traffic lights show the state of the handler that their frame follows.
 * The first test builds one handler, one frame and three lamps by hand in a bare world. The second
 * runs a generated city for an hour of its time, notes the handlers' states in each turn, and
 * compares them with the lamps one frame later.
 */
#include "city/graph/LightCycle.h"
#include "city/run/CityRun.h"
#include "engine/entities/Query.h"
#include "engine/entities/World.h"
#include "engine/render/MeshComponents.h"

#include <gtest/gtest.h>

#include <set>

namespace city {
namespace {

TEST(CityLights, ADamagedFrameIsDarkUntilItIsMended) {
    World world;
    EntityManager& entities = world.Entities();
    const Entity handler =
        entities.Create(LightHandlerComponent{.State = LightState::RedYellow}, LightHandlerOverrideStateTag());
    LightFrameData lamps;
    for (Entity* lamp : {&lamps.RedEntity, &lamps.YellowEntity, &lamps.GreenEntity}) {
        *lamp = entities.Create(MeshReference());
        entities.Switch<MeshReference>(*lamp, false);
    }
    // The frame is due for an update and damaged at once. Later the test switches off the damage
    // alone, so the lamps must catch up without a new change of light.
    const Entity frame = entities.Create(lamps, LightFrameHandlerEntityComponent{.RelatedEntityHandler = handler},
                                         LightFrameHandlerStateComponent(), LightHandlerStateUpdateTag(), PropsDamagedTag());
    const auto lit = [&](Entity lamp) { return entities.IsOn<MeshReference>(lamp); };
    for (int i = 0; i < 3; ++i) world.Frame();
    EXPECT_FALSE(lit(lamps.RedEntity) || lit(lamps.YellowEntity) || lit(lamps.GreenEntity));
    entities.Switch<PropsDamagedTag>(frame, false);
    world.Frame();
    EXPECT_TRUE(lit(lamps.RedEntity) && lit(lamps.YellowEntity) && !lit(lamps.GreenEntity));
}

TEST(CityLights, OneStreamHasGreenAndLampsShowIt) {
    CityRun city({.Roads = {.Columns = 4, .Rows = 4}});
    ASSERT_TRUE(city.Start());
    EntityManager& entities = city.Entities();
    Query<const LightHandlerComponent> handlers(entities);
    Query<const LightFrameData, const LightFrameHandlerEntityComponent> frames(entities);
    Query<const TrafficNodeComponent> lanes(entities);

    std::set<Entity> turned;
    for (int second = 0; second < 3600; ++second) {
        // 0.98 s here and the single frame of 0.02 s below make each turn one second.
        city.Run(0.98, 0.49f);
        std::map<int, Entity> green;  // by crossroad
        std::map<Entity, LightState> shown, shownToPeople;
        handlers.Each([&](Entity handler, const LightHandlerComponent& light) {
            shown[handler] = light.State;
            shownToPeople[handler] = LightCycle::StateForPeople(entities, handler);
            if (light.State != LightState::Green) return;
            turned.insert(handler);
            // The emplace fails when the crossroad already has a green handler, so two streams
            // with green at once end the test.
            ASSERT_TRUE(green.emplace(light.CrossRoadIndex, handler).second) << "second " << second;
        });

        city.Frame(0.02f);  // lamps follow one frame later
        frames.Each([&](const LightFrameData& lamps, const LightFrameHandlerEntityComponent& follows) {
            // Lamps for people follow the same handler as those for cars, but show the state
            // worked out for people, which can differ from the handler's own.
            const LightState state =
                lamps.IsForPeople ? shownToPeople.at(follows.RelatedEntityHandler) : shown.at(follows.RelatedEntityHandler);
            const bool isGreen = entities.IsOn<MeshReference>(lamps.GreenEntity);
            const bool isRed = entities.IsOn<MeshReference>(lamps.RedEntity);
            const bool isYellow = entities.IsOn<MeshReference>(lamps.YellowEntity);
            ASSERT_EQ(isGreen, state == LightState::Green) << "second " << second;
            // A frame without a yellow lamp shows red during yellow: neither green nor yellow is
            // lit then, so the next check demands red. Exactly one lamp is lit in either kind of
            // frame.
            ASSERT_EQ(isYellow, lamps.YellowEntity && state == LightState::Yellow);
            ASSERT_EQ(isRed, !isGreen && !isYellow);
        });
        // A failed ASSERT leaves just the lambda it stands in, so the test has to stop itself
        // here.
        if (HasFatalFailure()) return;
    }
    EXPECT_EQ(turned.size(), static_cast<size_t>(handlers.Count())) << "everybody gets green";
    EXPECT_GT(frames.Count(), 0);
    int lit = 0;
    // Counts the lanes whose light is a real handler, so that a city with lights tied to no lane
    // fails.
    lanes.Each([&](const TrafficNodeComponent& lane) { lit += entities.Has<LightHandlerComponent>(lane.LightEntity); });
    EXPECT_GT(lit, 0);
}

}  // namespace
}  // namespace city
