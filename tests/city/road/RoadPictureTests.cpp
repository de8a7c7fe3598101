#include "city/road/RoadPicture.h"

#include "city/road/CityRoads.h"
#include "city/road/Path.h"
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

}  // namespace
}  // namespace city
