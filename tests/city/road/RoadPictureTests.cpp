#include "city/road/RoadPicture.h"

#include "city/road/CityRoads.h"
#include "city/road/Path.h"
#include "city/road/RoadParent.h"
#include "city/road/TrafficLightCrossroad.h"
#include "engine/base/Log.h"
#include "engine/render/DrawList.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(RoadPicture, NamesAndSkipsPathsWithoutASourceNode) {
    Stage stage(StageMode::Editing);
    BuildCityRoads(stage, {});
    const std::vector<Path*> paths = stage.FindAll<Path>();
    for (Path* path : paths) path->sourceTrafficNode = nullptr;

    LogCapture log;
    DrawList list;
    DrawRoads(stage, list, {});
    EXPECT_EQ(log.Count(LogLevel::Error), static_cast<int>(paths.size()));
    EXPECT_TRUE(log.Contains(paths.front()->Name()));
    EXPECT_FALSE(list.IsEmpty());
}

// An outline that crosses itself would leave a hole in the asphalt, which shows as a sliver of pavement.
TEST(RoadPicture, PavesACrossingWholeInWhateverOrderItGotItsArms) {
    Stage stage(StageMode::Editing);
    const RoadParent& roads = BuildCityRoads(stage, {});
    SceneObject* const roots[] = {&roads.Owner()};
    const auto pavedBetweenArms = [&] {
        DrawList list;
        DrawRoadSurfaces(roots, list);
        float area = 0;
        for (const DrawShape& shape : list.Layers().at(AsphaltLayer)) {
            const std::span<const Vec3> kerb = list.Points(shape);
            for (size_t i = 0; shape.Kind == ShapeKind::Polygon && i < kerb.size(); ++i)
                area += Cross(kerb[i], kerb[(i + 1) % kerb.size()]).y / 2;
        }
        return area;
    };
    const float whole = pavedBetweenArms();
    EXPECT_GT(whole, 100);
    for (TrafficLightCrossroad* crossing : stage.FindAll<TrafficLightCrossroad>())
        if (crossing->trafficNodes.size() > 3) std::swap(crossing->trafficNodes[1], crossing->trafficNodes[2]);
    EXPECT_NEAR(pavedBetweenArms(), whole, 1);
}

}  // namespace
}  // namespace city
