#include "city/npc/ChaserController.h"
#include "city/pedestrians/Components.h"
#include "city/player/GeneralSettingData.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/run/CityRun.h"
#include "engine/base/Screen.h"
#include "engine/input/Input.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// How far from the player people are afraid; 0: nowhere.
float FrighteningRadius(CityRun& city) {
    const auto* danger = city.Entities().TrySingle<TriggerComponent>();
    return danger ? std::sqrt(danger->TriggerDistanceSQ) : 0;
}

TEST(Fear, SpreadsAroundAPlayerWhoShootsOrShowsAWeapon) {
    for (const auto world : {WorldSimulationType::Pellow, WorldSimulationType::HybridScene}) {
        CityRun city("Scenes/CityOnFoot", [&](CityPlan& plan) {
            static_cast<CityValues&>(plan) = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0, .People = 200};
            dynamic_cast<GeneralSettingData&>(*plan.settings).worldSimulationType = world;
        });
        PlayerSession::Forget();
        int firstShots = 0;
        ChaserController::OnStartShooting->Add(&city.Root(), [&] { ++firstShots; });
        ASSERT_TRUE(city.Start());
        city.Run(1);
        EXPECT_EQ(FrighteningRadius(city), 0);

        Input& input = Input::Current();
        input.PlaceMouse(Vec2(Screen::Size()) * Vec2(0.7f, 0.5f));
        input.Press(MouseButton::Left);
        city.Run(1);
        EXPECT_FLOAT_EQ(FrighteningRadius(city), 12);
        input.Release(MouseButton::Left);
        city.Run(1.9);
        EXPECT_FLOAT_EQ(FrighteningRadius(city), 12) << "for 2 s after the last shot";
        city.Run(0.2);
        EXPECT_FLOAT_EQ(FrighteningRadius(city), 5) << "it is still in the hand";
        city.Stage().FindFirst<PlayerSession>()->SwitchWeaponHidedState(/*isHided=*/true);
        city.Run(0.1);
        EXPECT_EQ(FrighteningRadius(city), 0);

        input.Press(MouseButton::Left);
        city.Run(0.1);
        input.Release(MouseButton::Left);
        EXPECT_EQ(firstShots, 1);
    }
}

}  // namespace
}  // namespace city
