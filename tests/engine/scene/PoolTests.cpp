/*
 * Follows pooled copies of a template from being made in advance, through Pop and Push, to their
 * return. The tests use the shared PoolManager to find or make the pool of a template, and CallLog
 * to see which callbacks reached the root of a copy and which its child. A pool fills itself when
 * it starts, so its settings must be in place before the first frame.
 */
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/PoolManager.h"
#include "engine/scene/Stage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace engine {
namespace {

using testing::ElementsAre;

struct CallLog : Component, IPoolCallback {
    std::vector<std::string> Calls;
    void OnCreateFromPool() override { Calls.push_back("OnCreateFromPool"); }
    void OnReturnToPool() override { Calls.push_back("OnReturnToPool"); }
    void OnPop() override { Calls.push_back("OnPop"); }
    void OnPush() override { Calls.push_back("OnPush"); }
};
COMPONENT(CallLog) {}

class Pools : public testing::Test {
protected:
    Stage stage;

    // The wheel has a log of its own, so that a test can tell callbacks sent to the whole copy
    // from those sent just to its root.
    SceneObject& MakeCar() {
        SceneObject& car = stage.Create("Car");
        car.Add<CallLog>();
        stage.Create("Wheel", &car).Add<CallLog>();
        return stage.MakeTemplate(car);
    }
};

TEST_F(Pools, HandOutAndTakeBack) {
    SceneObject& car = MakeCar();
    ObjectPool& pool = PoolManager::Instance().PoolForObject(car);
    pool.preInstantiateCount = 3;  // in time: the pool starts with the next frame
    stage.Frame();

    EXPECT_EQ(pool.Name(), "CarPool");
    EXPECT_EQ(&PoolManager::Instance().PoolForObject(car), &pool);
    ASSERT_EQ(pool.Owner().ChildCount(), 3);
    const std::vector<SceneObject*> parked(pool.Owner().Children().begin(), pool.Owner().Children().end());
    for (const SceneObject* copy : parked) {
        EXPECT_EQ(copy->Name(), "Car");
        EXPECT_FALSE(copy->IsActive());
        // Parked copies are inactive and are also moved far away from the scene.
        EXPECT_EQ(copy->Position(), Vec3(0, 0, -1000));
    }

    std::vector<SceneObject*> taken;
    // Three copies are parked, so the fourth Pop has to make a new one.
    for (int i = 0; i < 4; ++i) taken.push_back(pool.Pop([](SceneObject& copy) { copy.SetPosition({1, 2, 3}); }));
    // The copy parked last is handed out first.
    EXPECT_THAT(std::vector(taken.begin(), taken.begin() + 3), ElementsAre(parked[2], parked[1], parked[0]));
    EXPECT_EQ(pool.GetObjectsCount(), 0);
    for (SceneObject* copy : taken) {
        EXPECT_TRUE(copy->IsActive());
        EXPECT_EQ(copy->Position(), Vec3(1, 2, 3));
        // Making and popping the copies has already left calls here; the checks below are about
        // the return alone.
        copy->Get<CallLog>()->Calls.clear();
        copy->Child(0)->Get<CallLog>()->Calls.clear();
    }

    // The second round returns copies that are already parked and must change nothing: the count
    // stays 4 instead of 8, and each log holds a single pair of calls.
    for (int round = 0; round < 2; ++round)
        for (SceneObject* copy : taken) ObjectPoolHelper::ReturnToPool(*copy);
    EXPECT_EQ(pool.GetObjectsCount(), 4);
    for (const SceneObject* copy : taken) {
        EXPECT_THAT(copy->Get<CallLog>()->Calls, ElementsAre("OnReturnToPool", "OnPush"));
        // OnPush goes to the root alone, while OnReturnToPool also reaches the children.
        EXPECT_THAT(copy->Child(0)->Get<CallLog>()->Calls, ElementsAre("OnReturnToPool"));
        EXPECT_EQ(copy->Parent(), &pool.Owner());
    }
    pool.Pop();
    // The copy with index 3 was returned last, so this Pop takes it again.
    EXPECT_THAT(taken[3]->Get<CallLog>()->Calls, ElementsAre("OnReturnToPool", "OnPush", "OnCreateFromPool", "OnPop"));
}

TEST_F(Pools, SkipCopiesThatWereDestroyedElsewhere) {
    ObjectPool& pool = PoolManager::Instance().PoolForObject(MakeCar());
    pool.preInstantiateCount = 3;
    stage.Frame();
    SceneObject* first = pool.Owner().Child(0);
    // From the back to the front, because removing child 1 first would move child 2 into its
    // place. These two would have been handed out next, so Pop has to pass over them to reach the
    // first.
    DestroyNow(pool.Owner().Child(2));
    DestroyNow(pool.Owner().Child(1));
    EXPECT_EQ(pool.GetObjectsCount(), 1);
    EXPECT_EQ(pool.Pop(), first);
    // With this off, an empty pool answers with null instead of making another copy.
    pool.autoExtend = false;
    EXPECT_EQ(pool.Pop(), nullptr);
}

TEST_F(Pools, WithoutATemplateFailAloud) {
    SceneObject& car = MakeCar();
    ObjectPool& pool = PoolManager::Instance().PoolForObject(car);
    // The pool outlives its template, and still knows its name for the message.
    DestroyNow(&car);
    try {
        pool.Pop();
        ADD_FAILURE() << "made a copy of nothing";
    } catch (const std::exception& error) {
        EXPECT_STREQ(error.what(), "Missing prefab in pool : CarPool");
    }
    // A new template may get the id of the old one, but not its pool.
    stage.Frame();
    SceneObject* other = &MakeCar();
    EXPECT_NE(&PoolManager::Instance().PoolForObject(*other), &pool);
}

TEST_F(Pools, TakeOnlyTheirOwn) {
    SceneObject& stranger = stage.Create("Stranger");
    ObjectPool& pool = PoolManager::Instance().PoolForObject(MakeCar());
    LogCapture log;
    pool.Push(stranger);
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
    // A refused object is left as it was, apart from the logged error.
    EXPECT_TRUE(stranger.IsActive());
    const Ref<SceneObject> reference = stranger;
    // An object without a pool is destroyed instead, at the end of the frame.
    ObjectPoolHelper::ReturnToPool(stranger);
    stage.Frame();
    EXPECT_FALSE(reference);
}

TEST_F(Pools, CloneUsesAPoolWhenThereIsOne) {
    SceneObject& car = MakeCar();
    // Without the flag, and with no pool yet, this is a plain copy that leaves no pool behind.
    EXPECT_EQ(ObjectPoolHelper::Clone(car).Get<PoolableObjectInfo>(), nullptr);
    EXPECT_EQ(PoolManager::Instance().FindPool(car), nullptr);
    // Passing true makes the pool, and the copy carries a component that leads back to it.
    SceneObject& copy = ObjectPoolHelper::Clone(car, true);
    EXPECT_EQ(&copy.Get<PoolableObjectInfo>()->GetPool(), PoolManager::Instance().FindPool(car));
}

TEST_F(Pools, OfTheSceneAreKnownToTheManager) {
    SceneObject& car = MakeCar();
    SceneObject& manager = stage.Create("PoolManager");
    std::vector<ObjectPool*> pools;
    for (const char* name : {"first", "second", "empty"}) pools.push_back(&stage.Create(name, &manager).Add<ObjectPool>());
    // Two pools share one template and the third has none; the manager, added after this, settles
    // on the first.
    pools[0]->prefab = pools[1]->prefab = car;
    manager.Add<PoolManager>();
    EXPECT_EQ(&PoolManager::Instance().PoolForObject(car), pools[0]);
    PoolManager::Instance().RemoveObjectPool(*pools[0]);
    // The second pool does not move up when the first is removed.
    EXPECT_EQ(PoolManager::Instance().FindPool(car), nullptr);
}

}  // namespace
}  // namespace engine
