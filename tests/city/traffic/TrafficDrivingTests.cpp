#include "tests/city/traffic/TestCity.h"

#include <gmock/gmock.h>

namespace city {
namespace {

TEST(TrafficDriving, ACarGoesRoundAndRound) {
    TestCity city;
    const int first = city.Roads.Ring(16, 50, 50 / KmhPerMps);
    city.Roads.Build();
    const Entity car = city.Car(first, 10);
    std::vector<int> visits(16);
    int last = -1;
    float innermost = 1000, outermost = 0;
    for (int second = 0; second < 300; ++second) {
        city.Run(1);
        innermost = std::min(innermost, Length(city.Position(car)));
        outermost = std::max(outermost, Length(city.Position(car)));
        const int path = city.Entities.Get<TrafficPathComponent>(car).CurrentGlobalPathIndex;
        if (path != std::exchange(last, path)) ++visits[path];
    }
    EXPECT_THAT(visits, testing::Each(testing::Ge(4)));
    // The ring itself lies between 125.7 m at the middle of its paths and 128.1 m at their ends.
    EXPECT_GT(innermost, 125);
    EXPECT_LT(outermost, 129);
}

}  // namespace
}  // namespace city
