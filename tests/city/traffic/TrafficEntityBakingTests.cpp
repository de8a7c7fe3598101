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

TEST(TrafficEntityBaking, WheelsTurnWhileSomebodyMaySeeThem) {
    TestCity city;
    const int street = city.Roads.Path({{0, 0, 0}, {0, 0, 500}});
    city.Roads.Build();
    const Entity car = city.Car(street, 10);
    CarWheelLayout layout;
    layout.Radius = 0.5f;
    city.Entities.Add(car, layout);
    city.Entities.Add<CarWheelsComponent>(car);
    const auto spin = [&] { return city.Entities.Get<CarWheelsComponent>(car).Spin; };
    city.Run(0.5f);
    EXPECT_EQ(spin(), 0);

    city.Entities.Switch<InViewOfCameraTag>(car, true);
    city.World.Frame(0.001f);
    const float start = city.Position(car).z;
    city.Run(0.2f);
    EXPECT_NEAR(spin() * layout.Radius, city.Position(car).z - start, 0.01f);
}

}  // namespace
}  // namespace city
