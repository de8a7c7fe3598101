#include "city/graph/Components.h"
#include "city/run/CityRun.h"
#include "engine/entities/Query.h"
#include "engine/render/MeshComponents.h"

#include <gtest/gtest.h>

#include <set>

namespace city {
namespace {

TEST(CityLights, OneStreamHasGreenAndLampsShowIt) {
    CityRun city({.Roads = {.Columns = 4, .Rows = 4}});
    ASSERT_TRUE(city.Start());
    EntityManager& entities = city.Entities();
    Query<const LightHandlerComponent> handlers(entities);
    Query<const LightFrameData, const LightFrameHandlerEntityComponent> frames(entities);
    Query<const TrafficNodeComponent> lanes(entities);

    std::set<Entity> turned;
    for (int second = 0; second < 3600; ++second) {
        city.Run(0.98, 0.49f);
        std::map<int, Entity> green;  // by crossroad
        std::map<Entity, LightState> shown;
        handlers.Each([&](Entity handler, const LightHandlerComponent& light) {
            shown[handler] = light.State;
            if (light.State != LightState::Green) return;
            turned.insert(handler);
            ASSERT_TRUE(green.emplace(light.CrossRoadIndex, handler).second) << "second " << second;
        });

        city.Frame(0.02f);  // lamps follow one frame later
        frames.Each([&](const LightFrameData& lamps, const LightFrameHandlerEntityComponent& follows) {
            const LightState state = shown.at(follows.RelatedEntityHandler);
            const bool isGreen = entities.IsOn<MeshReference>(lamps.GreenEntity);
            const bool isRed = entities.IsOn<MeshReference>(lamps.RedEntity);
            const bool isYellow = entities.IsOn<MeshReference>(lamps.YellowEntity);
            ASSERT_EQ(isGreen, state == LightState::Green) << "second " << second;
            ASSERT_EQ(isYellow, lamps.YellowEntity && state == LightState::Yellow);
            ASSERT_EQ(isRed, !isGreen && !isYellow);
        });
        if (HasFatalFailure()) return;
    }
    EXPECT_EQ(turned.size(), static_cast<size_t>(handlers.Count())) << "everybody gets green";
    EXPECT_GT(frames.Count(), 0);
    int lit = 0;
    lanes.Each([&](const TrafficNodeComponent& lane) { lit += entities.Has<LightHandlerComponent>(lane.LightEntity); });
    EXPECT_GT(lit, 0);
}

}  // namespace
}  // namespace city
