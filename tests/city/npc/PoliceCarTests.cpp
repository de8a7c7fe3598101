#include "city/npc/CarPoliceAuthoring.h"
#include "city/traffic/Components.h"
#include "engine/baking/Baking.h"
#include "engine/entities/World.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {

TEST(PoliceCars, AreBakedAsCarsThatTrafficLooksOutFor) {
    Stage stage;
    SceneObject& car = stage.Create("Car");
    auto& police = car.Add<CarPoliceEntityAuthoring>();
    police.boundsSourceType = BoundsSourceType::Custom;
    police.boundsSize = {2, 1.5f, 4.6f};
    World world;
    LoadBaked(world.Entities(), Bake(stage.ActiveScene().Roots()));
    UpdateSections(world.Entities());
    const Entity baked = world.Entities().SingleEntity<CarPoliceTag>();
    EXPECT_TRUE(world.Entities().Has<CarTag>(baked));
    EXPECT_TRUE(world.Entities().Has<TrafficCustomRaycastTargetTag>(baked));
    EXPECT_EQ(world.Entities().Get<CarTypeComponent>(baked).CarType, CarType::Police);
    EXPECT_EQ(world.Entities().Get<FactionTypeComponent>(baked).Value, FactionType::City);
}

}  // namespace city
