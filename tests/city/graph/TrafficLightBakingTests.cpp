/*
 * Builds traffic light crossroads on an editing stage, bakes them and compares the light handler
 * entities that come out. Crossroads and their handlers are added first, since the bake reads the
 * stage as it stands at that moment. The result is keyed by the id through which scene objects
 * look handlers up, so one comparison covers ids, crossroad indexes and cycle lengths.
 */
#include "city/core/CitySettingsInitializer.h"
#include "city/graph/Components.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightHandler.h"
#include "engine/baking/Baking.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

#include <map>

namespace city {
namespace {

using enum LightState;

struct LitCrossroads : testing::Test {
    LogCapture log;
    Stage stage{StageMode::Editing};
    GeneralSettingDataCore settings;
    EntityManager entities;

    TrafficLightCrossroad& Crossroad(int id) {
        auto& crossroad = stage.Create("Crossroad").Add<TrafficLightCrossroad>();
        crossroad.customSettings = true;
        crossroad.uniqueId = id;
        return crossroad;
    }
    TrafficLightHandler& Handler(TrafficLightCrossroad& crossroad, int index, std::vector<LightStateInfo> cycle) {
        auto& handler = stage.Create("Handler", &crossroad.Owner()).Add<TrafficLightHandler>();
        // The link is kept on both sides, from handler to crossroad here and from crossroad to
        // handler by index below.
        handler.trafficLightCrossroad = crossroad;
        handler.lightStates = std::move(cycle);
        crossroad.trafficLightHandlerData[index] = handler;
        return handler;
    }
    struct Baked {
        int Crossroad;
        double Cycle;
        friend bool operator==(const Baked&, const Baked&) = default;
    };
    // By the id under which scene objects find them; -1 without.
    std::multimap<int, Baked> Handlers() {
        LoadBaked(entities, Bake(stage.ActiveScene().Roots()));
        UpdateSections(entities);
        std::multimap<int, Baked> handlers;
        // Maybe keeps entities without an id in the result. They come with a null pointer and are
        // filed under -1, where a plain component in the query would drop them.
        Query<const LightHandlerComponent, Maybe<const LightHandlerID>> all(entities);
        all.Each([&](const LightHandlerComponent& light, const LightHandlerID* id) {
            handlers.insert({id ? id->Value : -1, {light.CrossRoadIndex, light.CycleDuration}});
        });
        return handlers;
    }
};

TEST_F(LitCrossroads, BecomeTheHandlersThatAreOn) {
    stage.Create("Settings").Add<CitySettingsCoreInitializer>().settings = settings;
    // Set after the initializer was given the settings, so the ids expected below depend on it
    // seeing this later change.
    settings.worldSimulationType = WorldSimulationType::HybridScene;

    TrafficLightCrossroad& first = Crossroad(1000);
    TrafficLightHandler& main = Handler(first, 0, {{Green, 20}, {Yellow, 3}, {Red, 23}});
    TrafficLightHandler& arrow = Handler(first, 1, {});
    first.customArrowLights.push_back({.currentTrafficLightHandler = arrow, .relatedTrafficLightHandler = main});
    Handler(first, 2, {});
    TrafficLightCrossroad& second = Crossroad(2000);
    Handler(second, 0, {{Green, 1}}).Owner().SetActive(false);
    Handler(second, 1, {{Green, 5}, {Red, 5}});
    TrafficLightCrossroad& dark = Crossroad(3000);
    Handler(dark, 0, {{Green, 1}});
    dark.hasLights = false;
    Handler(Crossroad(0), 0, {{Green, 7}});

    // An id is the crossroad's id plus the handler's index, as 1000 + 1 = 1001. The cycle is the
    // sum of the states, 20 + 3 + 23 = 46, and the arrow without states takes over the 46 of its
    // related handler. The inactive handler and the dark crossroad yield nothing. The dark one
    // takes no index either, so the crossroad with id 0 comes third, as 2, and its handler gets no
    // id.
    EXPECT_EQ(Handlers(),
              (std::multimap<int, Baked>{{1000, {0, 46}}, {1001, {0, 46}}, {1002, {0, 0}}, {2001, {1, 10}}, {-1, {2, 7}}}));
    EXPECT_TRUE(log.Contains("0 light states"));
}

TEST_F(LitCrossroads, HaveNoIdsWhereLightsAreEntities) {
    stage.Create("Settings").Add<CitySettingsCoreInitializer>().settings = settings;
    Handler(Crossroad(1000), 0, {{Green, 1}});
    // The settings keep their default simulation type here, so the handler has no id although its
    // crossroad has 1000.
    EXPECT_EQ(Handlers(), (std::multimap<int, Baked>{{-1, {0, 1}}}));
}

}  // namespace
}  // namespace city
