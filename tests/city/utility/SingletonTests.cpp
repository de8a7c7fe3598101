/*
 * Checks how a service that exists once is found, made and replaced. Instance makes a missing
 * service under a shared parent, whereas InstanceIfExist merely looks. Both tests use LampService,
 * whose state is reached through static calls, and each has its own stage.
 */
#include "city/utility/SingletonSceneComponent.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {
namespace {

struct LampService : SingletonSceneComponent<LampService> {};
COMPONENT(LampService) {}
struct HornService : SingletonSceneComponent<HornService> {};
COMPONENT(HornService) {}

TEST(Singletons, AreMadeOnDemandAndOutliveScenes) {
    EXPECT_EQ(LampService::InstanceIfExist(), nullptr);  // also without a stage
    Stage stage;
    EXPECT_EQ(LampService::InstanceIfExist(), nullptr);
    LampService* lamps = LampService::Instance();
    ASSERT_NE(lamps, nullptr);
    EXPECT_EQ(lamps->Name(), "LampService");
    // Services of different types hang under the same parent.
    EXPECT_EQ(HornService::Instance()->Owner().Parent(), lamps->Owner().Parent());
    EXPECT_EQ(lamps->Owner().Parent()->Name(), "AutoSingletons");
    // The made service must not belong to the active scene, or it would go with it here.
    stage.UnloadScene(stage.ActiveScene());
    stage.Frame();
    EXPECT_EQ(LampService::Instance(), lamps);
}

TEST(Singletons, TheNextCopyTakesOver) {
    Stage stage;
    auto& first = stage.Create("first").Add<LampService>();
    // The first copy stays in charge; this one waits as a spare and takes over when the first is
    // destroyed.
    auto& second = stage.Create("second").Add<LampService>();
    EXPECT_EQ(LampService::Instance(), &first);
    DestroyNow(&first.Owner());
    EXPECT_EQ(LampService::Instance(), &second);
    // Once the last one is gone, nobody brings the service back by asking ...
    DestroyNow(&second.Owner());
    EXPECT_EQ(LampService::Instance(), nullptr);
    // ... but a new scene may.
    auto& third = stage.Create("third").Add<LampService>();
    EXPECT_EQ(LampService::Instance(), &third);
}

}  // namespace
}  // namespace city
