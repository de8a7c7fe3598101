#include "city/crowd/Components.h"
#include "city/crowd/PedestrianSkins.h"
#include "city/demos/crowds/PedestrianAnimationTestSpawner.h"
#include "engine/animation/Animator.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"

#include <gtest/gtest.h>

namespace city {
namespace {

using Spawner = PedestrianAnimationTestSpawner;

struct CrowdTest : testing::Test {
    CrowdTest() {
        World::CreateDefault();
        Stage.LoadScene("Scenes/CrowdTest");
        People = Stage.FindFirst<Spawner>();
        Config.npcRigType = Spawner::NpcRigType::PureGPU;
        Config.spawnCountGPU = 100;
        Config.spawnCountHybrid = 12;
        Config.animationType = Spawner::PedestrianAnimationType::Walking;
        People->InjectConfig(Config);
    }
    ~CrowdTest() override { World::DisposeDefault(); }

    EntityManager& Entities() { return World::Default().Entities(); }
    std::vector<Entity> Crowd() { return Query<On<SkinAnimatorData, MeshReference>>(Entities()).Snapshot(); }
    Vec3 At(Entity person) { return Entities().Get<LocalTransform>(person).Position; }

    engine::Stage Stage;
    FrameLoop Loop{Stage};
    Ref<Spawner> People;
    PedestrianTestAnimationSpawnerConfig Config;
};

TEST_F(CrowdTest, StandsInRowsAndGrowsAtItsEnd) {
    Loop.Frame();
    const std::vector<Entity> first = Crowd();
    ASSERT_EQ(first.size(), 100u);
    EXPECT_EQ(At(first[0]), Vec3(-15, 0, 0));
    EXPECT_EQ(At(first[29]), Vec3(14, 0, 0));
    EXPECT_EQ(At(first[30]), Vec3(-15, 0, -1));
    for (const Entity person : first) {
        ASSERT_NE(Entities().Get<MeshReference>(person).Mesh, MeshId::None);
        ASSERT_EQ(Entities().Get<SkinAnimatorData>(person).CurrentAnimationHash, AnimationHash("Walking"));
    }

    AnimationStressView& view = *People->animationStressView;
    const auto setCount = [&](int count) {
        view.OnCountChanged(count);
        view.OnUpdateClick();
    };
    setCount(90);
    EXPECT_EQ(Crowd(), std::vector(first.begin(), first.begin() + 90)) << "the newest go";
    setCount(95);
    EXPECT_EQ(At(Crowd().back()), Vec3(-11, 0, -3)) << "nobody stands inside another";
}

TEST_F(CrowdTest, ChangesToRigsAndBack) {
    Loop.Frame();
    People->animationStressView->OnNpcTypeChanged(Spawner::NpcRigType::HybridLegacy);
    Loop.Frame();
    EXPECT_TRUE(Crowd().empty());
    const std::vector<Animator*> rigs = People->Owner().GetAllInChildren<Animator>();
    ASSERT_EQ(rigs.size(), 12u);
    EXPECT_FLOAT_EQ(rigs[0]->GetFloat("yInput"), 0.3f);
    People->animationStressView->OnNpcTypeChanged(Spawner::NpcRigType::PureGPU);
    Loop.Frame();
    EXPECT_EQ(Crowd().size(), 100u);
    EXPECT_TRUE(People->Owner().GetAllInChildren<Animator>().empty());
}

TEST_F(CrowdTest, SaysThatItHasNoSkins) {
    People->pedestrianSkins->CrowdSkins()->characterAnimationContainer.clear();
    const LogCapture log;
    People->Spawn();
    EXPECT_EQ(People->CurrentCount(), 0);
    EXPECT_TRUE(log.Contains("nobody can appear"));
}

}  // namespace
}  // namespace city
