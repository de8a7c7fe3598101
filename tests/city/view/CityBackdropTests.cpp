/*
 * The backdrop is made when its picture is first asked for. Asking places an order, which can be
 * taken once, and later requests place no other.
 */
#include "engine/base/Random.h"
#include "engine/render/Backdrop.h"
#include "engine/render/MeshList.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

TEST(CityBackdrop, IsMadeOnceOnRequestAndLeavesTheGameAsItWas) {
    Stage stage;
    // A copy taken beforehand shows at the end whether making the city used up any shared random
    // numbers.
    RandomGenerator untouched = SharedRandom();
    EXPECT_EQ(Backdrop::TakeOrder(), nullptr);
    ASSERT_NE(Backdrop::Picture(), nullptr);

    const std::unique_ptr<Backdrop> city = Backdrop::TakeOrder();
    ASSERT_NE(city, nullptr);
    MeshList list;
    city->Fill(list, 16 / 9.0f);
    EXPECT_GT(list.Count(MeshList::Eye), 100u);

    Backdrop::Picture();
    EXPECT_EQ(Backdrop::TakeOrder(), nullptr);
    EXPECT_TRUE(stage.FindAll<Component>(/*includeInactive=*/true).empty());
    EXPECT_EQ(SharedRandom().NextUInt(), untouched.NextUInt());
}

}  // namespace
}  // namespace engine
