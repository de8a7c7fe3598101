/*
 * Runs the same small city twice, once with explosions and a view that is filled every frame, and
 * compares the hashes of all its entities, so that drawing can't change the simulation.
 */
#include "city/run/CityRun.h"
#include "engine/entities/WorldHash.h"
#include "engine/render/SceneView.h"

#include <gtest/gtest.h>

namespace city {
namespace {

uint64_t HashOfACity(bool withEffects) {
    CityRun city({.Roads = {.Columns = 3, .Rows = 2}, .Cars = 30});
    EXPECT_TRUE(city.Start());
    SceneView view;
    MeshList list;
    for (int frame = 0; frame < 120; ++frame) {
        // Four explosions, at frames 0, 30, 60 and 90.
        if (withEffects && frame % 30 == 0)
            city.Stage().Copy(*Assets::LoadTemplate("Effects/Explosion")).SetPosition({0, 0, 20});
        city.Frame();
        if (withEffects) view.Fill(list, {.Eyes = {.Position = {0, 5, 0}}}, DrawnScene::Of(city.Stage()));
    }
    // Makes sure the effects were really seen, as otherwise equal hashes would prove nothing.
    EXPECT_EQ(list.Count(MeshList::SeeThrough) > 0, withEffects);
    return WorldHash::Of(city.Entities()).Total;
}

TEST(Looking, ACityRunsTheSameWithEffectsAndSomebodyWhoLooks) { EXPECT_EQ(HashOfACity(true), HashOfACity(false)); }

}  // namespace
}  // namespace city
