#include "GameScene.h"

#include "city/core/EntityPools.h"
#include "city/core/Trackers.h"
#include "city/core/culling/CullSystems.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"

#include <gtest/gtest.h>

namespace city {

struct TemplateKeeper : Component {
    Ref<SceneObject> prefab;
};
COMPONENT(TemplateKeeper) { field("prefab", &TemplateKeeper::prefab); }
struct KeptTemplate {
    Entity Prefab;
};
BAKER(TemplateKeeper) { baker.Add(baker.Self(), KeptTemplate{.Prefab = baker.Of(authoring.prefab)}); }

namespace {

// The state by its tags, which is what the city reads; null when they contradict each other.
const char* TagsOf(const EntityManager& entities, Entity entity) {
    const char* state = nullptr;
    int on = 0;
    const auto look = [&](bool isOn, const char* name) {
        if (isOn) state = name, ++on;
    };
    look(entities.IsOn<CulledEventTag>(entity), "Culled");
    look(entities.IsOn<InPermittedRangeTag>(entity), "CloseToCamera");
    look(entities.IsOn<InViewOfCameraTag>(entity), "InViewOfCamera");
    look(entities.IsOn<PreInitInCameraTag>(entity), "PreInitInCamera");
    return on == 1 ? state : "contradiction";
}

struct CullingWorld {
    World world;
    Entity point;

    explicit CullingWorld(const CullDistances& distances = {}) {
        CullConfig config;
        static_cast<CullDistances&>(config) = distances;
        CullConfigAuthoring authoring;
        authoring.cullConfig = config;
        world.Entities().Create(CullSystemConfigReference{MakeRecord(authoring.CreateConfigBlob())});
        point = world.Entities().Create(CullPointTag{}, LocalTransform{});
        CullInitializerSystem::Launch(world);
    }
    Entity Add(const Vec3& position, CullStateList list = CullStateList::Default) {
        const Entity entity = world.Entities().Create(LocalTransform{.Position = position});
        world.Entities().Add(entity, CullComponentsExtension::GetComponentSet(list));
        return entity;
    }
    const char* State(Entity entity) {
        world.Frame(0.02f);
        return TagsOf(world.Entities(), entity);
    }
};

TEST(Culling, FollowsTheCullPointAsItPasses) {
    CullingWorld city;
    const Entity prop = city.Add({100, 0, 0});
    const std::pair<float, const char*> until[] = {
        {3.5f, "Culled"}, {7.4f, "CloseToCamera"}, {12.6f, "InViewOfCamera"}, {16.5f, "CloseToCamera"}, {18, "Culled"}};
    int phase = 0;
    for (int frame = 0; frame < 18 * 50; ++frame) {
        const float time = static_cast<float>(frame) * 0.02f;
        if (time > until[phase].first + 1e-3f) ++phase;
        city.world.Entities().Edit<LocalTransform>(city.point).Position.x = time * 10;
        const bool onBorder = std::abs(time - until[phase].first) < 1e-3f;
        const char* state = city.State(prop);
        ASSERT_TRUE(onBorder || state == std::string_view(until[phase].second)) << state << " at " << time << " s";
    }
}

TEST(Culling, BandsAndOverrides) {
    CullingWorld city({.ignoreY = true});
    const auto expect = [&](Vec3 position, const char* plain, const char* withPreinit) {
        EXPECT_STREQ(city.State(city.Add(position)), plain) << position.x;
        EXPECT_STREQ(city.State(city.Add(position, CullStateList::PreInit)), withPreinit) << position.x;
    };
    expect({0, 500, 25}, "InViewOfCamera", "InViewOfCamera");
    expect({26, 0, 0}, "CloseToCamera", "PreInitInCamera");
    expect({33.9f, 0, 0}, "CloseToCamera", "CloseToCamera");
    expect({65, 0, 0}, "Culled", "Culled");

    // Appears long after culling was launched.
    const Entity lighthouse = city.Add({300, 0, 0});
    city.world.Entities().Add(lighthouse, CullSharedConfig{.MaxDistanceSQ = 1e6f, .VisibleDistanceSQ = 1e6f});
    EXPECT_STREQ(city.State(lighthouse), "InViewOfCamera");

    // What is about to be taken back keeps its state.
    const Entity leaving = city.Add({0, 0, 0});
    city.State(leaving);
    city.world.Entities().Add<PooledEventTag>(leaving);
    city.world.Entities().Edit<LocalTransform>(leaving).Position.x = 999;
    EXPECT_STREQ(city.State(leaving), "InViewOfCamera");
}

TEST(Culling, ByCamera) {
    LogCapture log;
    Stage stage;
    CullingWorld city({.cullMethod = CullMethod::CameraView, .viewPortSquareSize = 1});
    const Entity ahead = city.Add({0, 0, 20}), behind = city.Add({0, 0, -20}), above = city.Add({0, 15, 20});
    city.State(ahead);
    city.State(ahead);
    EXPECT_EQ(log.Count(LogLevel::Error), 1) << "the missing camera is missed once";

    SceneObject& camera = stage.Create("Camera");
    camera.SetTag("MainCamera");
    camera.Add<SceneCamera>();
    EXPECT_STREQ(city.State(ahead), "InViewOfCamera");
    EXPECT_STREQ(city.State(behind), "CloseToCamera");
    EXPECT_STREQ(city.State(above), "CloseToCamera");
    camera.SetRotation(AngleAxis(180, Up));
    EXPECT_STREQ(city.State(ahead), "CloseToCamera");
    EXPECT_STREQ(city.State(behind), "InViewOfCamera");
}

TEST(Culling, SquaredDistances) {
    const CullDistances plain;
    EXPECT_NEAR(plain.Squared().PreinitDistanceSQ, 1142.44f, 0.01f);
    EXPECT_EQ((CullDistances{.maxDistance = 30}).Squared().PreinitDistanceSQ, 900);

    const CullCameraSharedConfig camera = CullDistances{.cullMethod = CullMethod::CameraView}.Squared();
    EXPECT_NEAR(camera.ViewPortOffset, 0.2f, 1e-6f);
    EXPECT_EQ(camera.BehindVisibleDistanceSQ, 0);
    EXPECT_EQ(camera.BehindMaxDistanceSQ, camera.MaxDistanceSQ);
    EXPECT_EQ(camera.BehindPreinitDistanceSQ, camera.PreinitDistanceSQ);
    EXPECT_NEAR(
        (CullDistances{.cullMethod = CullMethod::CameraView, .overrideBehindCamera = true}).Squared().BehindPreinitDistanceSQ,
        1142.44f, 0.01f);
}

// Spawned copies start with the tags of their template.
TEST(Culling, CopiesOfPooledTemplatesSurviveTheirFirstFrames) {
    GameScene game;
    SceneObject& car = game.stage.CreateTemplate("Car");
    car.Add<CullStateEntityAuthoring>();
    car.Add<EntityTrackerAuthoring>().addPoolableComponent = true;
    game.furnish = [&](SceneObject& root) { game.stage.Create("Spawner", &root).Add<TemplateKeeper>().prefab = car; };
    game.Load();
    ASSERT_TRUE(game.RunUntilStarted());
    const Entity prefab = game.Entities().Single<KeptTemplate>().Prefab;
    const auto spawn = [&](float x) {
        const Entity copy = game.Entities().Copy(prefab);
        game.Entities().Remove<EntityTrackerComponent>(copy);
        game.Entities().Edit<LocalTransform>(copy).Position.x = x;
        return copy;
    };
    const Entity near = spawn(10), far = spawn(500);
    game.Run(0.1);
    EXPECT_STREQ(TagsOf(game.Entities(), near), "InViewOfCamera");
    EXPECT_FALSE(game.Entities().Exists(far));
}

}  // namespace
}  // namespace city
