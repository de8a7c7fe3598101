// The walkways of a whole city, as they are baked, while its sections come and go.
#include "city/graph/Components.h"
#include "city/graph/RoadConfigAuthoring.h"
#include "city/run/CityRun.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"

#include <gtest/gtest.h>

#include <map>

namespace city {
namespace {

using Place = std::pair<float, float>;
using Walkways = std::multimap<Place, std::vector<std::optional<Place>>>;  // where each node leads; none: not loaded

// Keyed by place and not by entity, so that nodes of two different cities can be compared. Exact
// floats will do as keys, because both cities are built from the same values. Several nodes may
// share a place, hence the multimap.
Walkways WalkwaysOf(EntityManager& entities) {
    const auto placeOf = [&](Entity node) {
        const Vec3 position = entities.Get<LocalToWorld>(node).Position;
        return Place(position.x, position.z);
    };
    Walkways walkways;
    Query<const NodeConnectionDataElement>(entities).Each([&](Entity node, std::span<const NodeConnectionDataElement> ways) {
        auto& ends = walkways.emplace(placeOf(node), Walkways::mapped_type())->second;
        // The order of the ways is kept, and one that leads to no entity becomes an empty entry,
        // so the lists can be compared one to one.
        for (const NodeConnectionDataElement& way : ways)
            ends.push_back(way.ConnectedEntity ? std::optional(placeOf(way.ConnectedEntity)) : std::nullopt);
    });
    return walkways;
}

TEST(StreamedWalkways, LeadToEveryNeighbourThatIsLoadedAndToNoOther) {
    // With people there are also the benches, which come and go with their nodes.
    const CityValues values{
        .Roads = {.Columns = 6, .Rows = 3}, .ParkingStreets = 0.5f, .Cars = 0, .People = 1, .LivingDistance = 100};
    const auto streaming = [](CityRun& city) { return city.Root().GetInChildren<RoadStreamingConfigAuthoring>(); };
    Walkways whole;
    {
        // The measure for all that follows: the same city with nothing streamed, where every way
        // has its end.
        CityRun city(values);
        streaming(city)->streamingIsEnabled = false;
        ASSERT_TRUE(city.Start());
        whole = WalkwaysOf(city.Entities());
    }

    CityRun city(values);
    streaming(city)->addsPathReach = false;
    // Sections go later than they come, so between 130 and 150 it depends on the way there what is
    // loaded.
    streaming(city)->distanceForStreamingIn = 130;
    streaming(city)->distanceForStreamingOut = 150;
    ASSERT_TRUE(city.Start());
    // Small steps, jumps and ways back, so that sections are left and entered again from both
    // sides.
    for (const float x : {-300, -200, -100, 0, 100, 300, 200, -50, -300}) {
        city.SetCullPoint({x, 0, 20});
        city.Run(1);
        const Walkways loaded = WalkwaysOf(city.Entities());
        ASSERT_GT(loaded.size(), 50u);
        // Fewer than the whole city, or nothing would have been streamed at all.
        ASSERT_LT(loaded.size(), whole.size());
        for (const auto& [place, ends] : loaded) {
            // Where several nodes share a place, it can't be told which one is meant, so these are
            // left out.
            if (whole.count(place) != 1) continue;
            Walkways::mapped_type expected = whole.find(place)->second;
            // What is not loaded now is expected to be empty: a node that leads to A and B, with B
            // away, must give A and none.
            for (std::optional<Place>& end : expected)
                if (!loaded.contains(*end)) end.reset();
            ASSERT_EQ(ends, expected) << "at " << place.first << ", " << place.second << " seen from " << x;
        }
    }
}

}  // namespace
}  // namespace city
