#include "city/traffic/driving/TrafficHorn.h"

#include <gtest/gtest.h>

#include <algorithm>

// What docs/first-hour.md changes.
namespace city::first_hour_page {

// With a long way to go a driver has some patience more, but nobody has much.
float PatienceOf(const TrafficHornConfig& config, float remaining) {
    constexpr float Pace = 5;  // m/s
    constexpr float Most = 3;  // seconds
    return std::min(config.IdleTimeToStart + remaining / Pace, Most);
}

TEST(Horn, NobodyIsPatientForLong) {
    EXPECT_FLOAT_EQ(PatienceOf({.IdleTimeToStart = 1}, /*remaining=*/5), 2);
    EXPECT_FLOAT_EQ(PatienceOf({.IdleTimeToStart = 1}, /*remaining=*/100), 3);
}

}  // namespace city::first_hour_page
