/*
 * Checks how skins come and go: when a crowd skin or a rig is loaded, dropped, exchanged for the
 * other kind or given back to its pool. The tests build a CrowdSquare for a skin choice, change
 * view or components, run frames and then count. Showing counts entities with a mesh reference,
 * PeopleDrawn gives what reaches the draw list, and RigOf tells whether a pedestrian has a rig;
 * read together they tell the kinds apart. Changes to the recipe or the rig template have to be
 * made before the people who depend on them are added.
 */
#include "Bustle.h"
#include "Shown.h"
#include "city/core/culling/CullSystems.h"
#include "city/crowd/AnimationTables.h"
#include "city/crowd/DummySkinAuthoring.h"
#include "engine/baking/Baker.h"
#include "engine/base/Log.h"
#include "engine/entities/Transforms.h"
#include "engine/people/PersonClips.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PoolManager.h"

namespace city {

// These two serve below as template arguments, for which a declaration is enough; the names must
// match their definitions letter for letter.
struct UnloadOnRequestHybridGPUSkinSystem;
struct UpdatePermamentGPUSkinSystem;

// Has a template baked.
struct DummyTemplateHolder : Component {
    Ref<SceneObject> pedestrian;
};
COMPONENT(DummyTemplateHolder) {}
BAKER(DummyTemplateHolder) { baker.Of(authoring.pedestrian); }

struct Fainting : Component, INpcHitReaction {
    void HandleHitReaction(const Vec3&, const Vec3&) override {}
    // Reports the end within the same call, so a test need not wait for a death to play.
    void ActivateDeathEffect(const Vec3&) override { OnDeathEffectFinished(); }
};
COMPONENT(Fainting) {}

namespace {

int Showing(const CrowdSquare& square) { return Query<On<MeshReference>>(square.Entities()).Count(); }

TEST(CrowdSkins, GoAtOnceWithTheViewAndComeBackNoSoonerThanAllowed) {
    CrowdSquare square(CrowdInView, FewPeople);
    square.Entities().Create(CullPointTag(), LocalTransform());
    // The limits are squared distances: 1e4 stands for 100 units, far beyond the grid, so turning
    // the camera is what decides.
    square.Entities().Create(CullSystemConfigReference{MakeRecord(CullSystemConfig{
        .CullMethod = CullMethod::CameraView, .MaxDistanceSQ = 1e4, .VisibleDistanceSQ = 1e4, .BehindMaxDistanceSQ = 1e4})});
    CullInitializerSystem::Launch(World::Default());
    const auto turn = [&](float degrees) {
        square.Camera().Owner().SetRotation(AngleAxis(degrees, Up));
        square.Frame();
    };
    square.AddGrid(20, 5, 1);
    square.Run(1);
    // These ten get their skins about a second after the first twenty, which is what sets them
    // apart below.
    square.AddGrid(10, 5, 1);
    square.Frame();
    EXPECT_EQ(PeopleDrawn(square).size(), 30u);
    turn(180);
    EXPECT_EQ(Showing(square), 0);
    turn(0);
    // Twenty return in the frame of the turn, as their skins were loaded long enough ago. The
    // other ten are still absent 0.34 s later and are back after two more frames, so their pause
    // ends in between.
    EXPECT_EQ(PeopleDrawn(square).size(), 20u);
    square.Run(0.34f);
    EXPECT_EQ(Showing(square), 20);
    square.Run(0.04f);
    EXPECT_EQ(Showing(square), 30);
}

TEST(CrowdSkins, InstancesAreTakenInTurnAndSharedWhenNoneIsLeft) {
    CrowdSquare square(AlwaysCrowd, FewPeople);
    std::vector<Entity> people;
    for (int i = 0; i < 12; ++i) people.push_back(square.Add(0, Zero));
    square.Run(1);
    for (const Entity person : people) square.SetCustomState(person, AnimationState::StandToSit);
    // Short enough that the people still hold their instances when these are looked at.
    square.Run(0.2f);
    const auto instanceOf = [&](int i) { return square.Entities().Get<TakenAnimationDataComponent>(people[i]).TakenMeshIndex; };
    // Ten instances are handed out in a row, and the two people left over share some of the same
    // ten.
    for (int i = 0; i < 10; ++i) EXPECT_EQ(instanceOf(i), instanceOf(0) + i);
    // The cast turns a negative difference into a huge number, so that one comparison checks both
    // ends of the range: -1 becomes 4294967295 and fails.
    for (int i = 10; i < 12; ++i) EXPECT_LT(static_cast<unsigned>(instanceOf(i) - instanceOf(0)), 10u);
    // One holder is destroyed while the others finish sitting down. Both ways must bring the
    // counts back to 0, also where an instance had two holders.
    square.Entities().Destroy(people[0]);
    square.Run(1);
    EXPECT_FALSE(square.Entities().Exists(people[0]));
    for (const TakenInstanceElement& instance : square.Entities().Single<TakenInstanceElement>())
        EXPECT_EQ(instance.Holders, 0);
}

// As a stress scene does it: no pedestrians, no tables, and two systems.
TEST(CrowdSkins, PlayOnEntitiesThatWerePutTogetherByHand) {
    CrowdSquare square({.SkinType = NpcSkinType::NoSkin}, FewPeople);
    CrowdSkinFactory& factory = *square.Skins().CrowdSkins();
    World::Default().CreateSystem<UpdatePermamentGPUSkinSystem>();
    auto& provider = *World::Default().CreateSystem<CrowdSkinProviderSystem>();
    provider.crowdSkinFactory = factory;
    provider.CreateBlobEntity();
    CommandBuffer commands(square.Entities());
    // The entity is only recorded until Play, so its shader components must go into the same
    // buffer before that. Skin 1 and clip 2 are the pair that the check of the clip length looks
    // up again.
    const Entity entity =
        commands.Create(SkinUpdateComponent{factory.GetSavedAnimationHash(1, 2)}, SkinAnimatorData{1}, GPUSkinTag(),
                        UpdateSkinTag(), HasSkinTag(), DisableUnloadSkinTag(), LocalToWorld(), MeshReference());
    ShaderUtils::AddShaderComponents(commands, entity, /*includeTransition=*/true);
    commands.Play();
    square.Run(1);
    const std::vector<MeshList::Listed> drawn = PeopleDrawn(square);
    ASSERT_EQ(drawn.size(), 1u);
    EXPECT_EQ(drawn[0].Get("_ClipLength")->AsNumber(), factory.GetSkinData(1)->Animations[2].ClipLength);
    EXPECT_EQ(drawn[0].Get("_GlobalTime")->AsNumber(), square.Now());
}

TEST(BothSkins, WorkAgainInTheNextSceneAndLeaveNoTemplatesBehind) {
    CrowdSquare square(BothSkins, FewPeople);
    Stage& stage = square.Stage();
    const Entity first = square.Add(0, Zero);
    square.SetCustomState(first, AnimationState::StandToSit);
    square.SetInView(first, false);
    square.Run(0.6f);
    square.Look();
    // These turn empty once their objects are destroyed, which is how the test sees that no
    // template stays behind. They are fetched now, while the scene still has its skins.
    const Ref<SceneObject> rig = square.Skins().Rigs()->GetEntry(0)->Skin,
                           ragdoll = square.Skins().CrowdSkins()->GetSkinData(0)->Ragdoll;
    square.Entities().Destroy(first);
    // The camera is taken out of its parent and kept, as the drawing below still needs it after
    // the scene has gone.
    square.Camera().Owner().SetParent(nullptr);
    stage.Keep(square.Camera().Owner());
    stage.UnloadAllScenesNow();
    square.Frame();
    EXPECT_FALSE(rig || ragdoll);

    SceneObject* root = &stage.CreateTemplate("Next");
    const PedestrianSkins& skins = AddPedestrianSkins(*root);
    stage.Wake(stage.CreateScene("Next"), {&root, 1});
    // The systems are created anew for the skins of the next scene, since those of the first scene
    // are gone.
    CreateSkinSystems(BothSkins, skins);
    const Entity near = square.Add(0, Zero), far = square.Add(1, Right);
    square.SetInView(far, false);
    square.SetCustomState(far, AnimationState::StandToSit);
    // Long enough for sitting down to end, so that far must have gone on to SittingIdle without
    // another request.
    square.Run(1.2f);
    EXPECT_TRUE(RigOf(square, near));
    EXPECT_EQ(square.Entities().Get<SkinAnimatorData>(far).CurrentAnimationHash, AnimUtils::StringToHash("SittingIdle"));
    EXPECT_EQ(PeopleDrawn(square).size(), 2u);
}

TEST(BothSkins, TheRigGoesOnWhereTheCrowdSkinWasAndNobodyIsSeenTwice) {
    CrowdSquare square(BothSkins, [](CrowdRecipe& crowd, SceneObject& root) {
        FewPeople(crowd, root);
        auto& idle = *Assets::Load<PoseClip>("People/Clips/Idle");
        idle.seconds = 2;
        idle.keys.resize(1);
    });
    const Entity person = square.Add(0, Zero, MovementState::Idle), other = square.Add(1, Forward * -50.0f);
    square.SetInView(person, false);
    square.SetInView(other, false);
    square.Run(7.48f);
    EXPECT_FALSE(RigOf(square, person));
    square.SetInView(person, true);
    square.Frame();
    ASSERT_TRUE(RigOf(square, person));
    // 7.48 s and one frame make 7.5 s. In a clip of 2 s that is 1.5 s, or 0.75 of its length, so
    // the rig has to take over the time of the crowd skin instead of starting at 0.
    EXPECT_NEAR(RigOf(square, person)->CurrentState().NormalizedTime, 0.75f, 0.001f);

    // The shortest stay is two frames, so the view changes back while the skins may still be
    // changing places.
    for (const float stay : {0.04f, 0.3f, 2.0f}) {
        for (const bool isInView : {false, true}) {
            square.SetInView(person, isInView);
            for (int frame = 0; frame < stay * 50; ++frame) {
                square.Frame();
                // Checked in each frame: 0 would be a gap in the handover, and 2 would mean that
                // the person is drawn as both kinds.
                ASSERT_EQ(PeopleDrawn(square).size(), 1u);
                ASSERT_FALSE(RigOf(square, other));
            }
            // After a short stay either kind may be showing, so only the stay of 2 s settles which
            // one it has to be.
            EXPECT_TRUE(stay < 1 || (RigOf(square, person) != nullptr) == isInView);
        }
    }
}

TEST(BothSkins, TheRigGoesOnSittingDownAndTalksWhenTalkingSharesItsClip) {
    CrowdSquare square(BothSkins, [](CrowdRecipe& crowd, SceneObject& root) {
        FewPeople(crowd, root);
        // Talking2 now shares the clip of Idle, so the clip alone cannot tell the rig which state
        // to enter.
        crowd.states->pureAnimationData[AnimationState::Talking2].AnimationGUID = "idle";
    });
    const Entity sitter = square.Add(0, Zero), talker = square.Add(0, Right);
    for (const Entity person : {sitter, talker}) square.SetInView(person, false);
    square.Run(3);
    square.SetCustomState(sitter, AnimationState::StandToSit);
    square.SetCustomState(talker, AnimationState::Talking2);
    square.Run(0.4f);
    const float reached = square.Entities().Get<ShaderPlaybackTime>(sitter).Value;
    for (const Entity person : {sitter, talker}) square.SetInView(person, true);
    square.Frame();
    const AnimatorStateInfo sitting = RigOf(square, sitter)->CurrentState(1);
    EXPECT_EQ(sitting.Name, "StandToSit");
    // Normalised time multiplied by length gives seconds. Had the crowd skin reached 0.38, the rig
    // would have to be at 0.40, one frame further on.
    EXPECT_NEAR(sitting.NormalizedTime * sitting.Length, reached + 0.02f, 0.001f);
    EXPECT_EQ(RigOf(square, talker)->CurrentState(1).Name, "Talking2");
}

TEST(BothSkins, ARigOnRequestComesEvenOutOfViewAndGoesWhenThatIsAskedFor) {
    CrowdSquare square(RigOnRequest, FewPeople);
    const Entity asked = square.Add(0, Zero), early = square.Add(0, Right);
    // This one asks before its first frame, whereas the other asks when it has been there for a
    // second.
    square.Entities().Switch<PreventHybridSkinTagTag>(early, false);
    square.Run(1);
    EXPECT_FALSE(RigOf(square, asked));
    square.SetInView(asked, false);
    square.Entities().Switch<PreventHybridSkinTagTag>(asked, false);
    square.Run(1);
    EXPECT_TRUE(RigOf(square, asked));
    EXPECT_EQ(PeopleDrawn(square).size(), 2u);

    World::Default().SwitchSystem<UnloadOnRequestHybridGPUSkinSystem>(true);
    square.Frame();
    // Two mesh references mean that both people have crowd skins again, and two draws mean that no
    // rig is shown beside them.
    EXPECT_EQ(Showing(square), 2);
    EXPECT_EQ(PeopleDrawn(square).size(), 2u);
}

TEST(Rigs, OneWithoutItsReferenceIsGivenBackAndTheNextTryMaySucceed) {
    for (const SkinChoice& choice : {RigInView, BothSkins}) {
        CrowdSquare square(choice, FewPeople);
        SceneObject& rig = *square.Skins().Rigs()->GetEntry(0)->Skin;
        // Taken from the template before anybody is added, so the rig copied from it lacks the
        // reference too.
        DestroyNow(rig.Get<PedestrianEntityRef>());
        const Entity person = square.Add(0, Zero);
        square.Add(99, Zero);
        LogCapture log;
        square.Run(2);
        // Tries go on during these 2 s, so a count of 2 also means that a failure is not logged
        // again at each try.
        EXPECT_EQ(log.Count(LogLevel::Error), 2);
        // The copy goes back to the pool after a failed try and is used again; a new one for each
        // try would make this number grow.
        EXPECT_EQ(PoolManager::Instance().PoolForObject(rig).GetObjectsCount(), 1);
        // With both kinds the crowd skin stands in for the rig, while with rigs alone there is
        // nothing to draw.
        EXPECT_EQ(PeopleDrawn(square).size(), choice.RigType == NpcRigType::HybridAndGPU ? 1u : 0u);

        // Completes the pooled copy and not the template. It is switched off in its pool, hence
        // includeInactive, and the next try takes it from there.
        square.Stage().FindFirst<Person>(/*includeInactive=*/true)->Owner().Add<PedestrianEntityRef>();
        square.Run(0.44f);
        EXPECT_TRUE(RigOf(square, person));
    }
}

TEST(Rigs, OfPedestriansWithBodiesGoUphill) {
    CrowdSquare square({.RigType = NpcRigType::HybridLegacy, .HasPhysics = true}, FewPeople);
    const Entity person = square.Add(0, Zero);
    square.Run(1);
    // As the frame's transform phase leaves somebody who has made a step.
    const Vec3 uphill(0, 0.5f, 1);
    square.Entities().Edit<LocalTransform>(person).Position = square.Entities().Edit<LocalToWorld>(person).Position = uphill;
    square.Run(0.1f);
    // The height of 0.5 must survive on the entity as well as on the rig, so neither may be pulled
    // back to level ground.
    EXPECT_EQ(square.Entities().Get<LocalTransform>(person).Position, uphill);
    EXPECT_EQ(RigOf(square, person)->Owner().Position(), uphill);
}

TEST(Rigs, WhoseDeathHasBeenPlayedGoBackWithTheirEntity) {
    CrowdSquare square(AlwaysRig, FewPeople);
    // Added to the template first, so that the rig made for this person has it.
    square.Skins().Rigs()->GetEntry(0)->Skin->Add<Fainting>();
    const Entity person = square.Add(0, Zero);
    square.Run(1);
    RigOf(square, person)->Owner().Get<Fainting>()->ActivateDeathEffect(Forward);
    square.Frame();
    EXPECT_FALSE(square.Entities().Exists(person));
    EXPECT_TRUE(PeopleDrawn(square).empty());
}

// The same at full size is in crowd_bench.
TEST(Pedestrians, WhoComeAndGoLeaveNothingBehindOnAnyNumberOfThreads) {
    for (const SkinChoice& choice : {CrowdInView, RigInView, BothSkins, RigOnRequest}) {
        const BustleResult one = RunBustle(choice, 100, 5, /*threads=*/1), three = RunBustle(choice, 100, 5, /*threads=*/3);
        EXPECT_EQ(one.Fault, "");
        // Equal hashes mean that the outcome does not depend on how the work is split among
        // threads.
        EXPECT_EQ(one.Hash, three.Hash);
    }
}

TEST(Dummies, ShowWhenTheirTemplateSaysAndGoWithTheirPedestrian) {
    using enum DummySkinAuthoring::When;
    for (const DummySkinAuthoring::When when : {Always, InView, OutOfView}) {
        CrowdSquare square({.SkinType = NpcSkinType::NoSkin}, [&](CrowdRecipe& crowd, SceneObject& root) {
            FewPeople(crowd, root);
            SceneObject& pedestrian = root.GetStage().CreateTemplate("Pedestrian");
            pedestrian.Add<DummySkinAuthoring>().shown = when;
            root.Add<DummyTemplateHolder>().pedestrian = pedestrian;
        });
        square.Frame();
        EntityManager& entities = square.Entities();
        // The pedestrian was baked as a template, which the query finds because of
        // IncludeTemplates. The copy still needs the view tags that are added next.
        const Entity person = entities.Copy(Query<On<DummySkinData>, IncludeTemplates>(entities).Single());
        entities.Add(person, ComponentSet::Of<CullStateComponent, InViewOfCameraTag, InPermittedRangeTag>());
        entities.Edit<LocalTransform>(person).Position = Right;
        for (const bool isInView : {true, false, true}) {
            square.SetInView(person, isInView);
            square.Frame();
            const std::vector<MeshList::Listed> drawn = PeopleDrawn(square);
            // The conditional binds last, so everything before it is the condition. For OutOfView
            // the inner comparison is false, which equals isInView just when the person is out of
            // view, and one dummy is expected.
            ASSERT_EQ(drawn.size(), when == Always || (when == InView) == isInView ? 1u : 0u);
            EXPECT_TRUE(drawn.empty() || drawn[0].Drawn->Place.Position == Right);
        }
        // Noted before the person is destroyed, as the component that names the dummy goes with
        // them.
        const Entity dummy = entities.Get<DummySkinData>(person).DummyEntity;
        entities.Destroy(person);
        EXPECT_FALSE(entities.Exists(dummy));
    }
}

}  // namespace
}  // namespace city
