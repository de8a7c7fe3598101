#include "RandomRider.h"
#include "city/player/Components.h"
#include "engine/entities/Query.h"
#include "engine/input/Input.h"
#include "engine/ui/OnScreen.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// The button of any way that is offered.
SceneObject* FindWay() {
    for (const char* way : {"Straight on", "Left", "Right"})
        if (SceneObject* button = ui::FindElement(way)) return button;
    return nullptr;
}

TEST(Riding, TheCarTakesTheWayThatIsChosenAndElseItsDriversOwn) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        RandomRider rider({.Cars = 60}, /*seed=*/7, world);
        CityRun& city = rider.City;
        ASSERT_TRUE(rider.Start());
        const auto to = [&] { return city.Entities().Get<TrafficDestinationComponent>(rider.Car()); };
        int crossings = 0;
        for (int second = 0, path = rider.Path(); second < 240; ++second) {
            city.Run(1);
            crossings += std::exchange(path, rider.Path()) != rider.Path();
        }
        EXPECT_GT(crossings, 6);

        for (int frame = 0; frame < 60 * 60 && !(FindWay() && to().DistanceToEndOfPath < 60); ++frame) city.Frame();
        ASSERT_TRUE(FindWay());
        const int street = rider.Path();
        Input::Current().PlaceMouse(ui::ScreenArea(*Ref(FindWay())).Center());
        Input::Current().Press(MouseButton::Left);
        city.Frame();
        Input::Current().Release(MouseButton::Left);
        city.Frame();
        const int chosen = to().NextGlobalPathIndex;
        EXPECT_EQ(std::ranges::count(city.Entities().Single<PathGraph>().GetConnectedPaths(street), chosen), 1);
        EXPECT_FALSE(FindWay());
        EXPECT_TRUE(ui::FindElement("Next: left") || ui::FindElement("Next: right") || ui::FindElement("Next: straight on"));
        for (int second = 0; second < 60 && rider.Path() == street; ++second) city.Run(1);
        EXPECT_EQ(rider.Path(), chosen);
    }
}

TEST(Riding, GoesWhereItIsSentAndKeepsTheRules) {
    for (const bool othersChangeLanes : {true, false}) {
        SCOPED_TRACE(othersChangeLanes);
        RandomRider rider;
        rider.City.Settings().changeLaneSupport = rider.City.Settings().trafficPublicSupport = othersChangeLanes;
        ASSERT_TRUE(rider.Start());
        rider.Ride(400);
        EXPECT_GT(rider.Ways, 5);
        EXPECT_GT(rider.Lanes, 0);
        EXPECT_EQ(rider.WrongWays, 0);
        EXPECT_EQ(rider.Figures().Overlaps, 0);
        EXPECT_EQ(rider.Figures().RedLightRuns, 0);
        EXPECT_EQ(rider.Figures().OffRoad, 0);
    }
}

TEST(Riding, StartsOnShortStreetsAndOnWideOnes) {
    EXPECT_TRUE(RandomRider({.Roads = {.StreetLength = 20}, .Cars = 20}).Start());
    EXPECT_TRUE(RandomRider({.Roads = {.Lanes = 3}, .Cars = 20}).Start());
}

TEST(Riding, TheKeysOfferOnlyWhatCanBeChosen) {
    RandomRider rider;
    ASSERT_TRUE(rider.Start());
    for (int second = 0; second < 40; ++second) {
        rider.City.Run(1);
        EXPECT_EQ(ui::IsOnScreen("Choose a way"), FindWay() != nullptr) << second;
        EXPECT_EQ(ui::IsOnScreen("a lane"), ui::FindElement("Left lane") || ui::FindElement("Right lane")) << second;
    }
}

TEST(Riding, AnyCarCanBeTakenAndTheLastOneGoesOnAlone) {
    RandomRider rider;
    ASSERT_TRUE(rider.Start());
    EntityManager& entities = rider.City.Entities();
    const Entity first = rider.Car();
    rider.City.Run(40);
    const int street = rider.Path();
    const Entity second = Query<On<TrafficDefaultTag, HasDriverTag>>(entities).Snapshot().front();
    entities.Add<TrafficPlayerSelected>(second);
    rider.City.Frame();
    rider.City.Frame();
    EXPECT_EQ(rider.Car(), second);
    const SceneObject& seen = *rider.City.Stage().FindFirst<PlayerActorTracker>()->Actor();
    EXPECT_LT(Distance(seen.Position(), entities.Get<LocalToWorld>(second).Position), 1);
    rider.City.Run(60);
    EXPECT_NE(entities.Get<TrafficPathComponent>(first).CurrentGlobalPathIndex, street);
}

}  // namespace
}  // namespace city
