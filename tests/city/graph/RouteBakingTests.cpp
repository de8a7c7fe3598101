#include "city/graph/BakingRecords.h"
#include "city/graph/Components.h"
#include "city/graph/RouteComponents.h"
#include "city/road/Path.h"
#include "city/road/RoadParent.h"
#include "city/road/TrafficNode.h"
#include "city/run/CityRun.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/Describe.h"

#include <gtest/gtest.h>

namespace city {

// A route with three elements on one path: with the lane's rotation, with its own, and on a lane that does not exist.
struct ShortRoute : Component {
    Ref<Path> path;
};
COMPONENT(ShortRoute) { field("path", &ShortRoute::path); }
BAKER(ShortRoute) {
    const Entity route = baker.Self(Place::None), node = baker.Of(authoring.path->sourceTrafficNode, Place::None);
    const int path = authoring.path->InstanceId();
    baker.Add(route, TrafficPublicRouteTempBakingData{.RouteNodes = {{node, path, 0, true}, {node, path, 0}, {node, path, 1}}});
    baker.Add(route, ComponentSet::Of<FixedRouteNodeElement>());
    for (int i = 0; i < 3; ++i) baker.Entities().Buffer<FixedRouteNodeElement>(route).Add({.Rotation = AngleAxis(7, Up)});
}

namespace {

TEST(Routes, MeetTheirLanesAndPathsWhenBaked) {
    const LogCapture log;
    CityRun city({.Roads = {.Columns = 2, .Rows = 2}, .Cars = 0});
    Path& path = *city.SubScene().GetInChildren<TrafficNode>()->GetAnyPath(false);
    const Vec3 start = path.StartPosition(), ahead = -path.sourceTrafficNode->Owner().Forward();
    city.Stage().Create("Route", &city.SubScene()).Add<ShortRoute>().path = path;
    ASSERT_TRUE(city.Start());

    const auto route = city.Entities().TryGet<FixedRouteNodeElement>(city.Entities().SingleEntity<FixedRouteNodeElement>());
    for (const FixedRouteNodeElement& element : route)
        EXPECT_LT(Distance(city.Entities().Single<PathGraph>().GetStartPosition(element.PathKey), start), 0.01f);
    EXPECT_LT(Distance(route[0].Rotation * Forward, ahead), 0.01f);
    EXPECT_EQ(route[1].Rotation, AngleAxis(7, Up));
    EXPECT_FALSE(route[2].TrafficNodeEntity);
}

}  // namespace
}  // namespace city
