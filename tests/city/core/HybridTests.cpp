/*
 * Tests pairs of a scene object and an entity: who moves whom, and what happens to one when the
 * other goes. Most tests put objects straight on the stage and entities in the default world, then
 * run the frame loop; only the last one loads the full game scene through its bootstrap. Changes
 * made between frames generally take effect during the next one, so the number of frames before a
 * check is part of what is tested. Objects from pools are recognized by their address when they
 * are taken again.
 */
#include "GameScene.h"
#include "city/core/CopyTransform.h"
#include "city/core/EntityBinding.h"
#include "city/core/HybridEntityRuntimeAuthoring.h"
#include "city/core/PedestrianSkinFactory.h"
#include "city/core/SimpleTypedFactoryBase.h"
#include "city/core/VFXFactory.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/physics/RigidBody.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/scene/Layers.h"
#include "engine/scene/PoolManager.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// Every test gets a new stage and default world through GameScene. Both bases have a member named
// Run, so the using declaration picks the one that advances the game; without it the name would be
// ambiguous.
struct Hybrids : testing::Test, GameScene {
    void Frame(float seconds = 0.02f) { loop.Frame(seconds); }
    using GameScene::Run;
    int Linked() { return Query<const SceneObjectLink>(Entities()).Count(); }
};

TEST_F(Hybrids, ObjectsAndEntitiesFollowEachOther) {
    SceneObject &shown = stage.Create("Shown"), &walker = stage.Create("Walker"), &point = stage.Create("Point");
    // The height of 7 differs from the entity's 2, so it can be told whether the copy touches y.
    walker.SetPosition({0, 7, 0});
    const auto lead = [&](SceneObject& object) {
        return Entities().Create(LocalTransform{{1, 2, 3}}, LocalToWorld{{1, 2, 3}}, CopyTransformToSceneObject{},
                                 SceneObjectLink{.Object = object});
    };
    const Entity leader = lead(shown);
    Entities().Switch<CopyTransformToSceneObject>(leader, false);
    // With this tag only x and z are taken from the entity and the object keeps its own height,
    // hence (1, 7, 3) below.
    Entities().Add<HybridPhysicsObjectTag>(lead(walker));
    point.Add<CullPointRuntimeAuthoring>();
    Frame();
    EXPECT_EQ(shown.Position(), Vec3(0));
    EXPECT_EQ(walker.Position(), Vec3(1, 7, 3));

    Entities().Switch<CopyTransformToSceneObject>(leader, true);
    point.SetPosition({5, 0, 5});
    Frame();
    EXPECT_EQ(shown.Position(), Vec3(1, 2, 3));
    // SingleEntity also relies on the object having made exactly one cull point, not another in
    // each frame.
    EXPECT_EQ(Entities().Get<LocalToWorld>(Entities().SingleEntity<CullPointTag>()).Position, Vec3(5, 0, 5));
}

TEST_F(Hybrids, ABodyIsShownSmoothlyBetweenItsSteps) {
    SceneObject& object = stage.Create("Ball");
    // Without gravity and at a constant 2 m/s, uneven movement can only come from how the steps
    // are interpolated.
    const Entity body =
        Entities().Create(LocalTransform{}, LocalToWorld{}, BodyVelocity{.Linear = {2, 0, 0}}, BodyMass{}, BodyGravityFactor{0},
                          PhysicsWorldIndex{}, InterpolateTransformData{}, SceneObjectLink{.Object = object});
    for (int frame = 0; frame < 1440; ++frame) {
        const float before = object.Position().x;
        Frame(1 / 144.0f);
        // A frame should cover 2 / 144, about 0.014 m. The bounds allow 0 to 0.02 m, so the object
        // may neither slip back nor leap ahead when a physics step falls between two frames.
        ASSERT_NEAR(object.Position().x - before, 0.01f, 0.01f + 1e-6f) << frame;
    }
    const World& world = World::Default();
    // This frame's length is worked out from the physics clock, so that it ends 0.025 s after the
    // last step time wherever the 1440 frames left off. The expected 0.01 m beyond the previous
    // pose is then 0.005 s of travel at 2 m/s.
    Frame(static_cast<float>(PhysicsWorld::Of(world).StepTime() + 0.025 - world.Time().Elapsed));
    EXPECT_NEAR(object.Position().x - Entities().Get<InterpolateTransformData>(body).PreviousTransform.Position.x, 0.01f,
                1e-4f);
}

TEST_F(Hybrids, AnAdapterEndsInItsEntitysStateAndGivesTheEntityUp) {
    auto& adapter = stage.Create("Hull").Add<HybridEntityAdapter>();
    const Entity car =
        Entities().Create(CullStateComponent{.State = CullState::InViewOfCamera}, HybridEntityAdapterLink{.Adapter = adapter});
    PoolEntityUtils::AddPoolComponents(Entities(), car);
    Run(1);
    // The adapter takes over the entity's state as it is now; the edit in the next line comes too
    // late for that.
    adapter.Initialize(car);
    Entities().Edit<CullStateComponent>(car).State = CullState::CloseToCamera;
    Run(0.1);
    // The adapter looks at the state only now and then: 0.1 s after the change it still has the
    // old one, and by 0.3 s it must have caught up.
    EXPECT_EQ(adapter.CullState(), CullState::InViewOfCamera) << "too soon";
    Run(0.2);
    EXPECT_EQ(adapter.CullState(), CullState::CloseToCamera);

    // Switching the object off asks for its entity to be destroyed, which the next frame carries
    // out. The pool components added above are what makes the entity eligible.
    adapter.Owner().SetActive(false);
    Frame();
    EXPECT_FALSE(Entities().Exists(car));
}

TEST_F(Hybrids, ARuntimeHybridHasOneEntityWhileItIsOn) {
    auto& worlds = stage.Create("Worlds").Add<EntityWorldService>();
    SceneObject& pattern = stage.CreateTemplate("Crate");
    pattern.Add<HybridEntityRuntimeAuthoring>().AddHybridComponent<CopyTransformFromSceneObjectHybridComponent>();
    ObjectPool& pool = PoolManager::Instance().PoolForObject(pattern);
    SceneObject& crate = *pool.Pop();
    auto& hybrid = *crate.Get<HybridEntityRuntimeAuthoring>();
    // The second round repeats everything after the world was disposed, with the same crate, which
    // must get an entity in the new world too.
    for (int world = 0; world < 2; ++world) {
        Frame();
        EXPECT_EQ(Linked(), 1);
        EXPECT_TRUE(Entities().Has<CopyTransformFromSceneObject>(hybrid.RelatedEntity()));
        // The link goes and comes at once with the object's active state, so no frame lies between
        // these lines.
        crate.SetActive(false);
        EXPECT_EQ(Linked(), 0);
        crate.SetActive(true);
        // Now the end comes from the entity's side: the frame destroys it and sends the crate back
        // to its pool, which the Pop below confirms by address.
        PoolEntityUtils::DestroyEntity(Entities(), hybrid.RelatedEntity());
        Frame();
        EXPECT_EQ(Linked(), 0);
        ASSERT_EQ(pool.Pop(), &crate);
        worlds.DisposeWorld();
    }
}

TEST_F(Hybrids, SmokeFollowsACarAndReturnsWhenItIsGone) {
    VFXFactory& factory = *VFXFactory::Instance();
    factory.vfxPrefabData.Add(VFXType::DefaultCarSmoke, stage.CreateTemplate("Smoke").Add<ParticleEffect>());
    const Entity car = Entities().Create(LocalTransform{}, LocalToWorld{});
    VFXBehaviour& smoke = *factory.GetVFX(VFXType::DefaultCarSmoke);
    smoke.Play(car, 100, {0, 2, 0});
    // The smoke follows the world transform, so the frame must first turn this position into a
    // matrix. The offset of 2 up is added, giving (10, 2, 0).
    Entities().Edit<LocalTransform>(car).Position = {10, 0, 0};
    Frame();
    EXPECT_EQ(smoke.Owner().Position(), Vec3(10, 2, 0));
    Entities().Destroy(car);
    Frame();
    EXPECT_FALSE(smoke.Owner().IsActive());

    SceneObject& hull = stage.Create("Hull");
    // Getting the same object again shows that the finished smoke went back to its pool instead of
    // being replaced by a new copy.
    ASSERT_EQ(factory.GetVFX(VFXType::DefaultCarSmoke), &smoke);
    // Played on a scene object, the smoke hangs below it as a child. It has to leave when the hull
    // is switched off, or a pooled hull would carry it into its next use.
    smoke.Play(hull, 100, {0, 2, 0});
    hull.SetActive(false);
    EXPECT_EQ(hull.ChildCount(), 0) << "the next car in this hull does not smoke";

    ASSERT_EQ(factory.GetVFX(VFXType::DefaultCarSmoke), &smoke);
    // The duration of 0.5 s is not the moment of removal: at 0.6 s the object is still active, and
    // by 1.6 s it is gone.
    smoke.Play(0.5f, Vec3(0));
    Run(0.4);
    EXPECT_TRUE(smoke.Owner().IsActive());
    Run(0.2);
    EXPECT_TRUE(smoke.Owner().IsActive()) << "it vanishes before one's eyes";
    Run(1);
    EXPECT_FALSE(smoke.Owner().IsActive());

    LogCapture log;
    // The first call gives null, so the second one runs as well. Both fail, yet only one line may
    // be logged.
    EXPECT_FALSE(factory.GetVFX(VFXType::HydrantWater) || factory.GetVFX(VFXType::HydrantWater));
    EXPECT_EQ(log.Lines().size(), 1u);
}

TEST_F(Hybrids, AnEntryWithoutATemplateKeepsItsIndexAndGivesNothing) {
    auto& named = stage.Create("Characters").Add<SimpleCustomTypedFactoryBase>();
    auto& skins = stage.Create("Skins").Add<PedestrianSkinFactory>();
    skins.pedestrianSkinFactoryData = Assets::Create<PedestrianSkinFactoryData>("Skins");
    named.poolSize = 2;
    for (const std::string name : {"A", "B", "C"}) {
        // The entry in the middle has no template. It still takes index 1, so C stays at index 2
        // in both factories.
        SceneObject* pattern = name == "B" ? nullptr : &stage.CreateTemplate(name);
        named.prefabData.Add(name, pattern);
        skins.pedestrianSkinFactoryData->ragdollPrefabDataDictionary.Add(name, {.Skin = pattern});
    }
    LogCapture log;
    EXPECT_EQ(named.Get(2)->Name(), named.GetName(2));
    Frame();
    // Two entries with a template times a poolSize of 2 make 4 copies; the empty entry adds none.
    EXPECT_EQ(named.Owner().ChildCount(), 4) << "idle copies lie below their factory";
    // These are the empty entry, an index past the end, a negative index and an unknown name; each
    // must give null.
    EXPECT_FALSE(named.Get(1) || named.Get(3) || named.Get(-1) || named.Get("D"));
    EXPECT_EQ(skins.SpawnSkin(2)->Name(), "C");
    EXPECT_FALSE(skins.SpawnSkin(1) || skins.SpawnSkin(3) || skins.SpawnSkin("D"));
    EXPECT_TRUE(log.Contains("Characters Entry is null B") && log.Contains("Skin Prefab 'B' is null"));
}

TEST_F(Hybrids, ARagdollDoesNotLiftTheCarThatHasHitIt) {
    stage.Create("Road").Add<PlaneCollider>();
    SceneObject& car = stage.Create("Car");
    car.SetLayer(Layers::IndexOf("Car"));
    car.SetPosition(Up * 0.4f);
    // The box reaches from 0.15 to 0.65 m and the bone's sphere from 0.1 to 0.5 m, so they overlap
    // from the first step.
    car.Add<BoxCollider>().SetSize({2, 0.5f, 4});
    car.Add<RigidBody>().SetMass(1500);
    // Nothing else moves the car without gravity, so the exact comparison below catches the
    // slightest push from the bone.
    car.Get<RigidBody>()->SetUsesGravity(false);
    SceneObject& figure = stage.Create("Figure");
    SceneObject& bone = stage.Create("Bone", &figure);
    bone.SetLocalPosition(Up * 0.3f);
    bone.Add<SphereCollider>().SetRadius(0.2f);
    bone.Add<RigidBody>();
    figure.Add<RagdollBase>().SwitchActiveState(true, Zero, 1);
    Run(0.5);
    EXPECT_EQ(car.Position(), Up * 0.4f);
    // The bone has fallen until its sphere of radius 0.2 rests on the road.
    EXPECT_NEAR(bone.Position().y, 0.2f, 0.01f);
}

TEST_F(Hybrids, NobodyKicksARagdollWhoRunsThroughIt) {
    stage.Create("Road").Add<PlaneCollider>();
    SceneObject& figure = stage.Create("Figure");
    SceneObject& bone = stage.Create("Bone", &figure);
    bone.SetLocalPosition(Up * 0.2f);
    bone.Add<SphereCollider>().SetRadius(0.2f);
    bone.Add<RigidBody>();
    figure.Add<RagdollBase>().SwitchActiveState(true, Zero, 1);
    SceneObject &officer = stage.Create("Officer"), &player = stage.Create("Player");
    for (SceneObject* one : {&officer, &player}) one->SetLayer(Layers::IndexOf("Character"));
    officer.Add<CapsuleCollider>().SetCenter(Up);
    auto& feet = player.Add<WalkingCapsule>();
    feet.SetCenter(Up);
    player.SetPosition(Right * -2.0f);
    for (int step = 0; step < 40; ++step) {
        // The officer is placed anew each step, 0.1 m further from z = -1, and stands right in the
        // bone at step 10.
        officer.SetPosition(Forward * (static_cast<float>(step) * 0.1f - 1));
        // The player waits until the officer has passed, then makes 20 moves of 0.2 m from x = -2
        // to 2, straight through the bone. Ending at 2 shows that the bone does not hold him up
        // either.
        if (step >= 20) feet.Move(Right * 0.2f);
        Run(0.02);
    }
    EXPECT_LT(Length(Flat(bone.Position())), 0.01f);
    EXPECT_LT(Distance(player.Position(), Right * 2.0f), 0.01f);
}

TEST_F(Hybrids, ARagdollIsThrownAndStandsAgain) {
    SceneObject& figure = stage.Create("Figure");
    SceneObject& bone = stage.Create("Bone", &figure);
    bone.SetLocalPosition(Up);
    bone.Add<SphereCollider>();
    auto& body = bone.Add<RigidBody>();
    auto& ragdoll = figure.Add<RagdollBase>();
    // Until it is switched on the ragdoll's bodies are kinematic, so physics leaves the bones to
    // the pose.
    EXPECT_TRUE(body.IsKinematic());
    ragdoll.SwitchActiveState(true, Up, 0.5f);
    EXPECT_NEAR(body.Velocity().y, 5, 1e-4f);
    Run(0.2);
    // At 5 m/s, 0.2 s lift the bone by about 1 m, less some 0.2 m of fall, from its start at 1.
    EXPECT_GT(bone.Position().y, 1.5f);
    ragdoll.SwitchActiveState(false);
    Run(0.1);
    // Switching off gives the bone exactly the local position it had before the throw.
    EXPECT_EQ(bone.LocalPosition(), Up);
}

// Writes arrivals and departures into one string, so their order can be checked along with their
// number.
struct Watcher final : IEntityListener {
    std::string Heard;
    void OnInitialized(EntityWeakRef&) override { Heard += '+'; }
    void OnUnload(EntityWeakRef&) override { Heard += '-'; }
};

TEST_F(Hybrids, AReferenceHearsOfItsEntityOnlyWhileTheIdIsItsOwn) {
    // Without this option in the scene the ids would not be bound to references. It has to be set
    // before Load, which calls furnish.
    furnish = [](SceneObject& root) { root.Add<EntityBindingConfigAuthoring>().bindingAvailable = true; };
    Load();
    ASSERT_TRUE(RunUntilStarted());
    // Each call makes another entity with the same id 7 and runs a frame, in which the id is
    // registered.
    const auto come = [&] {
        const Entity entity = Entities().Create(EntityID{7}, EntityIDInitTag{});
        Frame();
        return entity;
    };
    Entities().Destroy(come());  // before anybody listens
    Watcher watcher;
    EntityWeakRef lane(7);
    lane.SubscribeBinding(watcher);
    // The temporary ends with this statement, so its subscription must be withdrawn before the
    // frame below.
    EntityWeakRef(7).SubscribeBinding();  // gone at once, without a word
    Frame();
    EXPECT_EQ(watcher.Heard, "");

    const Entity older = come(), newer = come();
    // The id already belongs to the newer entity, so the end of the older one must neither be
    // reported nor clear the reference.
    Entities().Destroy(older);
    Frame();
    EXPECT_EQ(lane.Entity(), newer);
    Entities().Destroy(newer);
    Frame();
    EXPECT_FALSE(Entities().Exists(newer));
    come();
    // Replacing the default world ends the last entity without a Destroy, and the listener must
    // still hear of it.
    World::CreateDefault();
    Frame();
    // In order: older comes, newer comes, newer goes, the last one comes, its world goes. The end
    // of older is missing on purpose.
    EXPECT_EQ(watcher.Heard, "++-+-");
}

}  // namespace
}  // namespace city
