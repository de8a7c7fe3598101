#include "city/core/DefaultWorldUtils.h"

#include "city/core/EntityExtension.h"
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "engine/base/Log.h"

#include <gtest/gtest.h>

namespace city {
namespace {

struct Settings {
    int Cars = 0;
};
struct Spawned {};

struct TestSpawnSystem : BeginSimulationSystemBase {
    void OnUpdate() override {
        GetCommandBuffer().Create(Spawned{});
        GetParallelCommandBuffer().At(0).Create(Spawned{});
    }
};
SYSTEM(TestSpawnSystem);

class DefaultWorldUtilsTest : public ::testing::Test {
protected:
    DefaultWorldUtilsTest() { World::CreateDefault(); }
    ~DefaultWorldUtilsTest() override { World::DisposeDefault(); }

    int Spawns() {
        World::Default().Frame();
        return Query<Spawned>(World::Default().Entities()).Count();
    }
    LogCapture log_;
};

TEST_F(DefaultWorldUtilsTest, ASystemIsCreatedOnceAndStaysInItsFirstGroup) {
    using namespace DefaultWorldUtils;
    auto* first = CreateAndAddSystemManaged<TestSpawnSystem, SceneSyncGroup>();
    EXPECT_TRUE(log_.Lines().empty());
    EXPECT_EQ((CreateAndAddSystemManaged<TestSpawnSystem, SpawnerGroup>()), first);
    CreateAndAddSystemUnmanaged<TestSpawnSystem, SpawnerGroup>();
    CreateAndAddSystemManaged<TestSpawnSystem, SpawnerGroup>(true);
    CreateAndAddSystemUnmanaged<TestSpawnSystem, SpawnerGroup>(true);
    ASSERT_EQ(log_.Lines().size(), 2u);
    EXPECT_EQ(log_.Lines()[0].Text, "DefaultWorldUtils. CreateAndAddSystemManaged system TestSpawnSystem already exist");
    EXPECT_EQ(log_.Lines()[1].Text, "DefaultWorldUtils. CreateAndAddSystemUnmanaged system TestSpawnSystem already exist");

    EXPECT_EQ(Spawns(), 2);
    SwitchActiveManagedSystem<SpawnerGroup>(false);
    EXPECT_EQ(Spawns(), 4);
    SwitchActiveManagedSystem<SceneSyncGroup>(false);
    EXPECT_EQ(Spawns(), 4);
    SwitchActiveManagedSystem<SceneSyncGroup>(true);
    EXPECT_TRUE(SwitchActiveUnmanagedSystem<TestSpawnSystem>(false));
    EXPECT_EQ(Spawns(), 4);
}

TEST_F(DefaultWorldUtilsTest, AConfigIsReadWhenThereIsExactlyOne) {
    using namespace DefaultWorldUtils;
    Settings settings{5};
    EXPECT_FALSE(TryToGetConfig(settings, false));
    EXPECT_EQ(settings.Cars, 0);
    EXPECT_TRUE(log_.Lines().empty());

    EntityManager().Create(Settings{7});
    EXPECT_TRUE(TryToGetConfig(settings));
    EXPECT_EQ(settings.Cars, 7);

    EntityManager().Create(Settings{8});
    EXPECT_FALSE(TryToGetConfig(settings));
    EXPECT_EQ(settings.Cars, 0);
    EXPECT_EQ(log_.Count(LogLevel::Error), 1);
}

}  // namespace
}  // namespace city
