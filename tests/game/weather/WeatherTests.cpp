#include "game/weather/Weather.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(Weather, ChangesEachDay) { EXPECT_NE(Forecast(0), Forecast(1)); }

}  // namespace
}  // namespace game
