/*
 * Flies a sightseer low and then high over a crossing full of people and compares how loud the
 * crowd is.
 */
#include "city/play/Sightseer.h"
#include "city/run/CityRun.h"
#include "engine/audio/AudioPlayer.h"
#include "engine/render/SceneCamera.h"

#include <gtest/gtest.h>

namespace city {

TEST(Sightseer, HearsTheCrowdWhileItFliesLow) {
    CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0, .People = 500});
    auto& sightseer = city.Camera().Owner().Add<Sightseer>();
    ASSERT_TRUE(city.Start());
    for (const bool isLow : {true, false}) {
        const Vec3 crossing = city.Builder()->Sights().Crossing;
        // First 10 above the crossing, then 60.
        sightseer.LookFrom({.Is = StartView::Kind::Given, .Position = crossing + Up * (isLow ? 10.0f : 60.0f)}, {});
        city.Run(5);
        const std::vector<AudioInstanceState> sounds = AudioPlayer::Current().Living();
        const auto crowd =
            std::ranges::find_if(sounds, [](const AudioInstanceState& sound) { return sound.Event->Path.ends_with("Crowd"); });
        // The sound must be alive at both heights. High up it is only quieter, not above 0.04.
        ASSERT_NE(crowd, sounds.end());
        EXPECT_EQ(crowd->Volume > 0.04f, isLow) << crowd->Volume;
    }
}

}  // namespace city
