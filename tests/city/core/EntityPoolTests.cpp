/*
 * Each test builds its own world or value, sets up entities by hand and steps the world with
 * Frame. Requests such as DestroyEntity or a switched tag are acted on by systems during a frame,
 * so the checks for removal come after one or more frames. The pool tests cover removal on
 * request, by culling and by elapsed time; the tracker tests cover following a moving or vanishing
 * target. The cell and health tests need no world and compare computed values directly.
 */
#include "city/core/CullComponents.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/HashMapHelper.h"
#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/PoolManager.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {

// A declaration is enough here, because the type is only named as the template argument of
// CreateSystem.
struct PoolHybridEntitySystem;

namespace {

TEST(EntityPools, TakesBackWhatIsAskedForOrCulled) {
    World world;
    EntityManager& entities = world.Entities();
    // The cull tag is switched off right after creation, because a pooled entity whose tag is on
    // is taken back in the next frame.
    const auto make = [&] {
        const Entity entity = entities.Create(CulledEventTag{});
        entities.Switch<CulledEventTag>(entity, false);
        PoolEntityUtils::AddPoolComponents(entities, entity);
        return entity;
    };
    const Entity living = make(), asked = make(), culled = make(), both = make();
    // It has the cull tag but no pool components, so it must survive: culling alone gives the pool
    // no right to an entity.
    const Entity stranger = entities.Create(CulledEventTag{});
    world.Frame();
    EXPECT_TRUE(entities.Exists(asked));

    PoolEntityUtils::DestroyEntity(entities, asked);
    // This one is asked for and culled in the same frame, so both reasons must end in a single
    // removal.
    PoolEntityUtils::DestroyEntity(entities, both);
    entities.Switch<CulledEventTag>(culled, true);
    entities.Switch<CulledEventTag>(both, true);
    EXPECT_TRUE(entities.Exists(asked)) << "asking destroys nothing";
    world.Frame();
    EXPECT_TRUE(entities.Exists(living) && entities.Exists(stranger));
    EXPECT_FALSE(entities.Exists(asked) || entities.Exists(culled) || entities.Exists(both));
}

TEST(EntityPools, SceneObjectsReturnToTheirPool) {
    Stage stage;
    World world;
    world.CreateSystem<PoolHybridEntitySystem>();
    SceneObject& car = stage.CreateTemplate("Car");
    ObjectPool& pool = PoolManager::Instance().PoolForObject(car);
    SceneObject& body = *pool.Pop();
    const Entity entity = world.Entities().Create(SceneObjectLink{.Object = body});
    // The HybridEntity kind makes the linked object go back to its pool along with the entity's
    // removal; the checks below need both halves.
    PoolEntityUtils::AddPoolComponents(world.Entities(), entity, EntityWorldType::HybridEntity);
    PoolEntityUtils::DestroyEntity(world.Entities(), entity);
    world.Frame();
    EXPECT_FALSE(world.Entities().Exists(entity));
    EXPECT_FALSE(body.IsActive());
    EXPECT_EQ(pool.GetObjectsCount(), 1);
}

TEST(EntityPools, LifeTimesEnd) {
    World world;
    const Entity entity = world.Entities().Create(LifeTimeComponent{.DestroyTimeStamp = 0.5f});
    // Four frames of 0.1249 s add up to 0.4996 s, just short of the 0.5 s stamp. The next 0.125 s
    // brings the time to 0.6246 s and ends the entity.
    for (int frame = 0; frame < 4; ++frame) world.Frame(0.125f - 1e-4f);
    EXPECT_TRUE(world.Entities().Exists(entity));
    world.Frame(0.125f);
    EXPECT_FALSE(world.Entities().Exists(entity));
}

TEST(Trackers, FollowAndRetire) {
    World world;
    EntityManager& entities = world.Entities();
    // The quarter turn about Up shows that offsets are in the target's own space: 2 forward
    // becomes 2 along x, so {0, 1, 2} from (10, 0, 0) lands on (12, 1, 0).
    const Entity car = entities.Create(LocalTransform{.Position = {10, 0, 0}, .Rotation = AngleAxis(90, Up)}, LocalToWorld{},
                                       InViewOfCameraTag{});
    const auto track = [&](EntityTrackerComponent tracker) {
        // The scale of 3 must outlast the tracking, which may overwrite the position but not the
        // size.
        const Entity entity = entities.Create(LocalTransform{.Scale = 3}, tracker);
        PoolEntityUtils::AddPoolComponents(entities, entity);
        return entity;
    };
    const Entity smoke = track({.LinkedEntity = car, .HasOffset = true, .Offset = {0, 1, 2}});
    const Entity shine = track({.LinkedEntity = car, .TrackOnlyInView = true});
    // A tracker without a linked entity has nothing to follow and must retire by itself within two
    // frames.
    const Entity orphan = track({});
    const Entity flames = track({.LinkedEntity = car, .HasOffset = true, .Offset = {0, 1, 2}});
    // With a LocalToWorld the flames show whether tracking runs before the transforms are
    // computed; if it ran later, the matrix would lag by a frame.
    entities.Add(flames, LocalToWorld{});
    world.Frame();
    EXPECT_LT(Distance(entities.Get<LocalTransform>(smoke).Position, Vec3(12, 1, 0)), 1e-5f);
    EXPECT_LT(Distance(entities.Get<LocalToWorld>(flames).Position, Vec3(12, 1, 0)), 1e-5f) << "in the same frame";
    EXPECT_EQ(entities.Get<LocalTransform>(smoke).Scale, 3);
    world.Frame();
    EXPECT_FALSE(entities.Exists(orphan));
    EXPECT_TRUE(entities.Exists(shine));
    // Only the tracker with TrackOnlyInView may end here. The smoke follows the same car and has
    // to stay until the car itself is destroyed.
    entities.Switch<InViewOfCameraTag>(car, false);
    world.Frame();
    world.Frame();
    EXPECT_FALSE(entities.Exists(shine));
    EXPECT_TRUE(entities.Exists(smoke));
    entities.Destroy(car);
    world.Frame();
    world.Frame();
    EXPECT_FALSE(entities.Exists(smoke));
}

TEST(Trackers, FollowTheOnePlayer) {
    World world;
    EntityManager& entities = world.Entities();
    const Entity player = entities.Create(PlayerTag{}, LocalToWorld{.Position = {5, 0, 0}});
    const Entity ear = entities.Create(PlayerTrackerTag{}, LocalTransform{});
    world.Frame();
    EXPECT_EQ(entities.Get<LocalTransform>(ear).Position.x, 5);
    // A second player makes the target ambiguous. The first one also moves to 7, so a value of 5
    // proves that the ear followed neither of them.
    entities.Create(PlayerTag{}, LocalToWorld{.Position = {9, 0, 0}});
    entities.Set(player, LocalToWorld{.Position = {7, 0, 0}});
    world.Frame();
    EXPECT_EQ(entities.Get<LocalTransform>(ear).Position.x, 5) << "with two players it stays";
}

TEST(HashMapHelper, Neighbourhoods) {
    const auto keysOf = [](std::initializer_list<Int3> cells) {
        std::vector<int> keys;
        for (const Int3& cell : cells) keys.push_back(CellKey(cell));
        return keys;
    };
    // The keys come in a fixed order with the cell of the position itself first, and the
    // comparison below checks that order too.
    const auto nine = HashMapHelper::GetHashMapPosition9Cells({5, 0, 5}, 10, 10);
    EXPECT_EQ(
        std::vector<int>(nine.begin(), nine.end()),
        keysOf({{0, 0, 0}, {1, 0, 0}, {-1, 0, 0}, {0, 0, 1}, {0, 0, -1}, {-1, 0, 1}, {1, 0, 1}, {-1, 0, -1}, {1, 0, -1}}));
    // With a reach of 3 the nine probes span 2 to 8 on both axes, all inside cell 0, and equal
    // keys are kept once.
    EXPECT_EQ(HashMapHelper::GetHashMapPosition9Cells({5, 0, 5}, 10, 3).size(), 1);
    // Just before a border, 10 m more would be rounded up to the cell after the next.
    const auto atBorder = HashMapHelper::GetHashMapPosition5Cells({std::nextafter(10.0f, 0.0f), 0, -1e-9f}, 10, 10);
    // The z of -1e-9 lies in cell -1. Taking 10 from it in float gives exactly -10, which is still
    // cell -1, so a neighbour found that way would never be -2.
    EXPECT_EQ(std::vector<int>(atBorder.begin(), atBorder.end()),
              keysOf({{0, 0, -1}, {1, 0, -1}, {-1, 0, -1}, {0, 0, 0}, {0, 0, -2}}));
    // The result is the centre of the cell with the height dropped: 12 is in cell 1, centred on
    // 15, and -4 is in cell -1, centred on -5.
    EXPECT_EQ(HashMapHelper::GetCellPosition({12, 3, -4}, 10), Vec3(15, 0, -5));
    // Halves go to the even neighbour: 0.5 becomes 0, while 1.5 and 2.5 both become 2.
    EXPECT_EQ(HashMapHelper::GetHashRoundPosition({5, 15, 25}, 10), Int3(0, 2, 2));
}

TEST(Health, NeverFallsBelowZero) {
    HealthComponent health(4);
    health.Hit(3, Up, Zero);
    EXPECT_TRUE(health.IsAlive());
    // One point is left after the first hit, so the second would lead to -2 and has to stop at 0.
    health.Hit(3, Up, Zero);
    EXPECT_EQ(health.Value, 0);
    EXPECT_FALSE(health.IsAlive() || HealthComponent(-5).IsAlive());
}

}  // namespace
}  // namespace city
