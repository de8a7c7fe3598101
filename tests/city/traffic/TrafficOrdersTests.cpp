#include "TestCity.h"
#include "city/core/CullComponents.h"
#include "city/graph/RouteComponents.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficCustomPathStartFollowService.h"
#include "city/traffic/TrafficNodeEntitySelectorService.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/render/SceneCamera.h"
#include "engine/ui/Controls.h"
#include "engine/ui/OnScreen.h"

#include <gtest/gtest.h>

namespace city {
namespace {

using Orders = TrafficCustomPathStartFollowService;

// Notes the paths that a car takes.
struct Logbook {
    std::vector<int> Paths;

    void Note(const EntityManager& entities, Entity car) {
        const int path = entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex;
        if (Paths.empty() || Paths.back() != path) Paths.push_back(path);
    }
};

TEST(TrafficOrders, ACarTakesExactlyThePathsThatItIsGivenAndIsFreeAfterwards) {
    CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 40});
    ASSERT_TRUE(city.Start());
    EntityManager& entities = city.Entities();
    const PathGraph graph = entities.Single<PathGraph>();
    const Entity car = Query<On<TrafficDefaultTag>>(entities).Snapshot().front();
    std::vector<int> chain{entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex};
    while (chain.size() < 6) chain.push_back(graph.GetConnectedPaths(chain.back()).back());

    LogCapture log;
    EXPECT_FALSE(Orders::SetFollowPath(car, {}) || Orders::SetFollowPath(car, std::array{chain[0], graph.Count()}) ||
                 Orders::SetFollowPath({}, chain) || Orders::SetFollowPath(car, std::array{chain[0], chain[2]}) ||
                 Orders::SetFollowPath(car, std::array{chain[3]}));
    EXPECT_EQ(log.Count(LogLevel::Error), 5);
    EXPECT_TRUE(entities.Has<TrafficDefaultTag>(car));

    Logbook logbook;
    const auto drive = [&](int seconds) {
        for (int frame = 0; frame < seconds * 20; ++frame) {
            logbook.Note(entities, car);
            city.Frame(0.05f);
        }
    };
    ASSERT_TRUE(Orders::SetFollowPath(car, chain));
    drive(120);
    EXPECT_EQ(logbook.Paths, chain);
    EXPECT_EQ(entities.Get<SpeedComponent>(car).Value, 0);
    // One that has arrived takes another order.
    const std::array further{graph.GetConnectedPaths(chain.back()).front()};
    ASSERT_TRUE(Orders::SetFollowPath(car, further));
    drive(60);
    chain.push_back(further[0]);
    EXPECT_EQ(logbook.Paths, chain);
    Orders::RemoveFollowPath(car);
    drive(60);
    EXPECT_GT(logbook.Paths.size(), chain.size());
}

TEST(TrafficOrders, ACarJoinsAPathThatLeavesItsLaneAndWaitsBehindAJam) {
    TestCity city;
    const int straight = city.Roads.Path({{0, 0, 0}, {0, 0, 60}}), right = city.Roads.Path({{0, 0, 0}, {10, 0, 60}});
    const int jammed = city.Roads.Path({{10, 0, 60}, {10, 0, 120}}), last = city.Roads.Path({{10, 0, 120}, {10, 0, 180}});
    city.Roads.Path({{10, 0, 60}, {40, 0, 120}});
    city.Roads.Build();
    const Entity car = city.Car(straight, 2), wreck = city.ParkedCar(jammed, 4);
    const std::vector chain{right, jammed, last};
    ASSERT_TRUE(Orders::SetFollowPath(car, chain));
    Logbook logbook;
    for (int second = 0; second < 80; ++second) {
        if (second == 50) city.Entities.Destroy(wreck);
        logbook.Note(city.Entities, car);
        city.Run(1, 20);
    }
    EXPECT_EQ(logbook.Paths, chain);
    EXPECT_EQ(city.Figures().Overlaps, 0);
}

TEST(TrafficOrders, ARouteLoopsAndAsksForItsLaneChange) {
    TestCity city;
    const int ring = city.Roads.Ring(8, 40), beside = city.Roads.Path({{500, 0, 0}, {500, 0, 100}});
    city.Roads.Build();
    const Entity bus = city.Car(ring + 7, 5), line = city.Entities.Create();
    city.Entities.Remove<TrafficDefaultTag>(bus);
    city.Entities.Add<TrafficFixedRouteTag>(bus);
    city.Entities.Add(bus, TrafficFixedRouteComponent{.RouteEntity = line, .LoopPath = true, .RouteLength = 8});
    for (int path = ring; path < ring + 8; ++path)
        city.Entities.AddBuffer<FixedRouteNodeElement>(line).Add({.TrafficNodeEntity = city.Roads.Lane(path), .PathKey = path});
    Logbook logbook;
    for (int i = 0; i < 200 && logbook.Paths.size() < 11; ++i, city.Run(0.5f, 20)) logbook.Note(city.Entities, bus);
    ASSERT_EQ(city.PathOf(bus), ring + 1);

    Elements<FixedRouteNodeElement> route = city.Entities.Buffer<FixedRouteNodeElement>(line);
    route[3] = {.TrafficNodeEntity = city.Roads.Lane(ring + 2),
                .Position = city.Entities.Single<PathGraph>().GetPositionOnRoad(ring + 2, 15).Position,
                .PathKey = ring + 2,
                .IsChangeLaneNode = 1};
    route[4] = {.Position = {500, 0, 20}, .PathKey = beside, .CustomLocalTargetWaypointIndex = 1};
    for (int i = 0; i < 200 && !city.Entities.IsOn<TrafficChangingLaneEventTag>(bus); ++i) city.Run(0.1f, 20);
    EXPECT_EQ(city.Entities.Get<TrafficChangeLaneComponent>(bus).TargetPathGlobalIndex, beside);
}

TEST(TrafficOrders, LanesInViewHaveButtonsThatNameThemAndGoWithThem) {
    Stage stage;
    TestCity city;
    city.Roads.Ring(6, 10);
    city.Roads.Build();
    SceneObject& camera = stage.Create("Camera").Add<SceneCamera>().Owner();
    camera.SetTag("MainCamera");
    camera.SetPositionAndRotation({0, 30, -30}, AngleAxis(45, Right));
    for (int lane = 0; lane < 5; ++lane) city.Entities.Switch<CulledEventTag>(city.Roads.Lane(lane), false);
    auto& selector = stage.Create("Selector").Add<TrafficNodeEntitySelectorService>();
    selector.OnEntitySelected.Add([&](Entity lane) { selector.SelectedEntity = lane; });
    const auto buttons = [&] {
        for (int frame = 0; frame < 2; ++frame) stage.Frame();
        return std::ranges::count(ui::TextsOnScreen(), "Select");
    };
    selector.draw = true;
    ASSERT_EQ(buttons(), 5);

    const SceneObject* element = ui::FindElement("Select");
    ASSERT_EQ(ui::WhyNotClickable(*element), "");
    element->Get<ui::Button>()->Clicked();
    const SceneObject& button = element->GetInParents<WorldButton>()->Owner();
    EXPECT_LT(Distance(button.Position(), city.Entities.Get<LocalToWorld>(selector.SelectedEntity).Position + 3.0f * Up),
              0.01f);
    EXPECT_GT(Dot(button.Forward(), NormalizedSafe(button.Position() - camera.Position())), 0.999f);
    EXPECT_EQ(selector.GetNextEntities(selector.SelectedEntity).size(), 1u);

    selector.draw = false;
    city.Entities.Destroy(selector.SelectedEntity);
    EXPECT_EQ(buttons(), 4);
    const auto entry = std::make_shared<EntitySceneSelectorServiceBase::SceneEntityData>(1000);
    entry->Position = camera.ToWorld({20, -3, 5});
    selector.SetSelectedEntities({entry, entry});
    EXPECT_EQ(buttons(), 5);
    EXPECT_EQ(ui::WhyNotClickable(*ui::FindElement("Select")), "") << "the nearest lies beside the screen";
    selector.ClearAll();
    EXPECT_EQ(buttons(), 4);
}

}  // namespace
}  // namespace city
