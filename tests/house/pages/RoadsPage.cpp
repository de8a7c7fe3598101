#include "city/graph/Components.h"
#include "city/graph/PathGraph.h"
#include "city/road/ParkingLineBuilder.h"
#include "city/road/Path.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/TrafficNode.h"
#include "engine/entities/EntityManager.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

// What docs/roads.md shows.
namespace city::roads_page {

// clang-format off
TEST(Roads, AreLaidByCode) {
    constexpr std::array<Vec3, 2> middle = {{{200, 0, 0}, {200, 0, 150}}};
    engine::Stage stage(engine::StageMode::Editing);

    auto& roads = stage.Create("Roads").Add<RoadParent>();
    auto& placer = stage.Create("Placer").Add<RoadSegmentPlacer>();
    placer.AddRoadSegment("Crossroad2", {0, 0, 0});
    placer.AddRoadSegment("TurnRoad2", {0, 0, 120});

    RoadSegmentCreator& street = *placer.AddRoadSegmentCreator();
    street.laneCount = 2;
    street.drawnStreet.addAlongLine = true;  // a footpath on either side
    street.drawnStreet.SetCustomPath(middle);
    Path& lane = *street.TryToGetNode(0)->lanes.back().paths[0];

    ParkingLineBuilder& parking = street.Parking();
    parking.tempParkingLineSettings.placeCount = 4;
    parking.DraftBeside(lane, {200, 0, 50}, ParkingStyle::Across);
    parking.CreateParkingLine();  // EditParkingLine makes a draft of it again

    placer.Connect();       // again after something moved; paths to a neighbour that left are removed
    roads.BakePathData();   // lengths, crossings, ids; says what is missing

    ASSERT_EQ(parking.lineDatas.size(), 1u);
    EXPECT_EQ(parking.lineDatas[0].LineData.size(), 4u);
}

bool LeadsOnWithoutLight(EntityManager& entities, int path) {
    const auto& graph = entities.Single<PathGraph>();
    const auto& lanes = entities.Single<RuntimePathDataRef>();
    for (const int next : graph.GetConnectedPaths(path)) {      // also neighbours, parallels, crossings
        const Entity lane = lanes.TryToGetConnectedNode(next);  // null: the road ahead is not loaded
        if (lane && !entities.Get<TrafficNodeComponent>(lane).LightEntity) return true;
    }
    return false;
}
// clang-format on

}  // namespace city::roads_page
