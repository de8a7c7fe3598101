#include "TestCity.h"

#include <gtest/gtest.h>

namespace city {
namespace {

TEST(TrafficEntityBaking, ACarOnAStreetDrivesAndAParkedOneStays) {
    TestCity city;
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}}, 10);
    city.Roads.Build();
    const Entity moving = city.Car(street, 100), parked = city.ParkedCar(street, 20);
    city.Run(5);
    EXPECT_GT(city.Position(moving).z, 100 + 20);
    EXPECT_EQ(city.Position(parked), Vec3(0, 0, 20));
}

}  // namespace
}  // namespace city
