/*
 * A camera flies through a small city while each frame checks how its people are shown: by a rig,
 * by the crowd's mesh, or not at all. The suite repeats this for several kinds of rig and one
 * other kind of body, which the fixture writes into the shared settings before the scene is
 * loaded. FaultOf judges one person in one frame, and the test tolerates a fault only for a short
 * run of frames, since a change of skin takes time. The city is loaded twice so that remains of
 * the first round would show in the second.
 */
#include "city/core/CullComponents.h"
#include "city/crowd/AnimationTables.h"
#include "city/crowd/PedestrianEntityRef.h"
#include "city/pedestrians/PedestrianSpawnerConfigHolder.h"
#include "city/run/CityPlan.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Scenes.h"
#include "tests/city/crowd/Shown.h"

#include <gtest/gtest.h>

#include <map>

namespace city {
namespace {

// One row of the suite; Name becomes the last part of the test's name, so it must be unique and
// made of letters, digits or underscores.
struct Choice {
    const char* Name;
    NpcRigType Rig;
    PedestrianEntityType Body = PedestrianEntityType::NoPhysics;
};

// A small city, through which the camera flies and turns.
struct CrowdInTheCity : testing::TestWithParam<Choice> {
    CrowdInTheCity() {
        CityPlan& plan = *Assets::Load<CityPlan>("City/Plan");
        plan.Roads = {.Columns = 3, .Rows = 3};
        plan.Cars = 10;
        plan.People = 60;
        plan.CullMethod = CullMethod::CameraView;
        auto& people = *Assets::Load<PedestrianSettingsConfig>("City/PedestrianSettings");
        people.pedestrianRigType = GetParam().Rig;
        people.pedestrianSkinType = NpcSkinType::RigShowOnlyInView;
        people.pedestrianEntityType = GetParam().Body;
    }
    ~CrowdInTheCity() override { World::DisposeDefault(); }

    static EntityManager& Entities() { return World::Default().Entities(); }
    static Animator* RigOf(Entity person) {
        const auto* link = Entities().TryGet<PedestrianAnimatorLink>(person);
        return link ? link->Animator.Get() : nullptr;
    }

    // At 25 m/s the last frame, 399 / 60 = 6.65 s, lies at x = 66 after a turn of 665 degrees.
    // People therefore enter and leave the view again and again.
    void Fly(float seconds) {
        const Vec3 position = Vec3(-100, 2, 0) + Right * seconds * 25.0f;
        Stage.FindFirst<SceneCamera>()->Owner().SetPositionAndRotation(position, AngleAxis(seconds * 100, Up));
        // The cull points are moved along, since culling by distance would otherwise stay where
        // the city began.
        Query<LocalTransform, On<CullPointTag>>(Entities()).Each([&](LocalTransform& at) { at.Position = position; });
    }

    // Empty when the person is shown once, in the right place and at the right pace.
    static std::string FaultOf(Entity person) {
        const Animator* rig = RigOf(person);
        const bool hasCrowdSkin = Entities().IsOn<MeshReference>(person);
        if (rig && hasCrowdSkin) return "seen twice";
        // Having no skin is a fault only in view of the camera.
        if (!rig && !hasCrowdSkin) return Entities().IsOn<InViewOfCameraTag>(person) ? "missing" : "";
        const MovementState movement = Entities().Get<StateComponent>(person).MovementState;
        if (rig && Distance(rig->Owner().Position(), Entities().Get<LocalTransform>(person).Position) > 0.2f) return "astray";
        // Somebody in a custom state plays a clip of its own, which the movement does not tell.
        if (Entities().IsOn<CustomAnimatorStateTag>(person)) return "";
        // A rig must have yInput 0 exactly when its person is idle; a crowd skin must play the
        // clip that belongs to the movement.
        const bool fits = rig ? (rig->GetFloat("yInput") == 0) == (movement == MovementState::Idle)
                              : Entities().Get<SkinAnimatorData>(person).CurrentAnimationHash ==
                                    PedestrianGPUAnimationsConstans::GetAnimationHash(movement);
        return fits ? "" : "in the wrong clip";
    }

    engine::Stage Stage;
    FrameLoop Loop{Stage};
};

TEST_P(CrowdInTheCity, EverybodyInViewIsShownOnceInEachLoad) {
    constexpr int Patience = 30;  // frames: nobody gets a skin more often than every 0.4 s
    LogCapture log;
    for (int load = 0; load < 2; ++load) {
        World::CreateDefault();
        ASSERT_TRUE(Scenes::Load("City"));
        // Faulty frames in a row for each entity index; one good frame sets the count back to 0.
        std::map<int, int> faultyFrames;
        int shown = 0;
        for (int frame = 0; frame < 400; ++frame) {
            Loop.Frame();
            Fly(static_cast<float>(frame) / 60);
            for (const Entity person : Query<On<PedestrianCommonSettings>>(Entities()).Snapshot()) {
                // From frame 100 on, people with an odd index may get a rig, so both kinds are
                // mixed where the tag exists.
                if (frame == 100 && person.Index % 2 && Entities().Has<PreventHybridSkinTagTag>(person))
                    Entities().Switch<PreventHybridSkinTagTag>(person, false);
                const std::string fault = FaultOf(person);
                int& frames = faultyFrames[person.Index];
                frames = fault.empty() ? 0 : frames + 1;
                ASSERT_LT(frames, Patience) << fault << " in frame " << frame;
                shown += Entities().IsOn<HasSkinTag>(person);
            }
        }
        // Summed over 400 frames, this asks for somewhat more than one person shown per frame, so
        // an empty city cannot pass.
        EXPECT_GT(shown, 500);
        // A rig without its person, or a person linked to no rig, makes the two counts differ.
        EXPECT_EQ(std::ssize(Stage.FindAll<PedestrianEntityRef>()), Query<On<PedestrianAnimatorLink>>(Entities()).Count());
        Scenes::Unload("City");
        Loop.Frame();
        Loop.Frame();
        EXPECT_TRUE(Stage.FindAll<PedestrianEntityRef>(/*includeInactive=*/true).empty());
    }
    EXPECT_EQ(log.Count(LogLevel::Error), 0);
}

INSTANTIATE_TEST_SUITE_P(Skins, CrowdInTheCity,
                         testing::Values(Choice{"Crowd", NpcRigType::PureGPU}, Choice{"Rigs", NpcRigType::HybridLegacy},
                                         Choice{"Both", NpcRigType::HybridAndGPU},
                                         Choice{"OnRequest", NpcRigType::HybridOnRequestAndGPU},
                                         Choice{"Bodies", NpcRigType::HybridLegacy, PedestrianEntityType::Physics}),
                         [](const auto& test) { return test.param.Name; });

}  // namespace
}  // namespace city
