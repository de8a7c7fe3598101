/*
 * Puts a stage under random stress and checks that component hooks still arrive in a legal order.
 * Each hook reports to Expect(), which checks the step, records the new state and sometimes calls
 * DoSomething(); that changes the tree, which can raise further hooks inside the first. Dice,
 * Alive and Calm are shared by all components, so the test must set them before it runs a stage,
 * and must set Calm before that stage is destroyed.
 */
#include "engine/base/Guarded.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {

// Does something random to the tree in every hook, and checks that its own hooks come in the order that is promised.
struct Chaos : Component {
    static inline RandomGenerator* Dice = nullptr;
    // Goes up in OnCreate and down in OnDestroy, so it must be back at zero once the stage is
    // gone.
    static inline int Alive = 0;
    static inline bool Calm = false;
    enum { Fresh, Created, On, Off, Destroyed } State = Fresh;
    // Kept apart from State, because a component can be switched off and on again but may start
    // only once.
    bool Started = false;

    // A component that was never created may vanish without a word; one that was created must have
    // had OnDestroy first.
    ~Chaos() override { EXPECT_TRUE(State == Fresh || State == Destroyed) << State; }
    void OnCreate() override { Expect(State == Fresh, Created), ++Alive; }
    void OnEnable() override { Expect(State == Created || State == Off, On); }
    void OnStart() override { Expect(State == On && !std::exchange(Started, true), State); }
    void OnFrame() override { Expect(State == On && Started, State); }
    void OnDisable() override { Expect(State == On, Off); }
    void OnDestroy() override { Expect(State == Created || State == Off, Destroyed), --Alive; }

    void Expect(bool rightPlace, decltype(State) next) {
        EXPECT_TRUE(rightPlace) << "from " << State << " to " << next;
        // Stored before the deed below, which may raise the next hook on this very component.
        State = next;
        static int depth = 0;
        // One hook in three does something, and only down to the fourth level, so that hooks
        // within hooks come to an end. After the deed only static data is touched, since the
        // component itself may be destroyed by then.
        if (++depth < 5 && Dice->NextInt(0, 3) == 0) DoSomething();
        --depth;
    }
    static void DoSomething();
    static Routine Work() {
        while (true) {
            co_await NextFrame();
            DoSomething();
        }
    }
};
COMPONENT(Chaos) {}
struct EarlyChaos : Chaos {};
COMPONENT(EarlyChaos) { field.Order(-1); }

void Chaos::DoSomething() {
    // The order matters: the deeds up to SetSiblingIndex are the first 15, and the five behind
    // them add components or objects. DoSomething() leaves those five out by their position, so a
    // new deed must go into the right group and both numbers there must follow.
    static constexpr void (*deeds[])(Stage & stage, Chaos & one, SceneObject & object, SceneObject & other) = {
        [](auto&, auto&, auto& object, auto&) { Destroy(&object); },
        [](auto&, auto&, auto& object, auto&) { DestroyNow(&object); },
        [](auto&, auto& one, auto&, auto&) { Destroy(&one); },
        [](auto&, auto& one, auto&, auto&) { DestroyNow(&one); },
        [](auto&, auto&, auto& object, auto&) { object.SetActive(!object.IsActive()); },
        [](auto&, auto& one, auto&, auto&) { one.SetEnabled(!one.Enabled()); },
        [](auto&, auto&, auto& object, auto&) { object.SetParent(nullptr); },
        [](auto&, auto&, auto& object, auto& other) { object.SetParent(&other); },
        [](auto&, auto& one, auto&, auto&) { one.StartRoutine(Work()); },
        [](auto&, auto& one, auto&, auto&) { one.StopRoutines(); },
        [](auto& stage, auto&, auto& object, auto&) { stage.MakeTemplate(object); },
        [](auto& stage, auto&, auto& object, auto&) { stage.Keep(object); },
        [](auto& stage, auto&, auto&, auto&) { stage.UnloadScene(stage.ActiveScene()); },
        [](auto& stage, auto&, auto& object, auto&) {
            SceneObject* root = &stage.MakeTemplate(object);
            stage.Wake(stage.CreateScene("Loaded"), {&root, 1});
        },
        [](auto&, auto&, auto& object, auto&) { object.SetSiblingIndex(object.SiblingIndex() / 2); },
        // More of them:
        [](auto&, auto&, auto& object, auto&) { object.template Add<Chaos>(); },
        [](auto&, auto&, auto& object, auto&) { object.template Add<EarlyChaos>(); },
        [](auto& stage, auto&, auto& object, auto&) { stage.Create("Child", &object).template Add<Chaos>(); },
        [](auto& stage, auto&, auto& object, auto&) { stage.Copy(object); },
        [](auto& stage, auto&, auto& object, auto& other) { stage.Copy(object, &other); },
    };
    if (Calm) return;
    Stage& stage = Stage::Current();
    const std::vector<Component*>& all = *TypeInfo::Of<Chaos>().Living;
    // Keeps the tree from dying out, and makes sure there is a component to pick.
    if (all.size() < 20) stage.Create("Object").Add<Chaos>();
    const auto any = [&]() -> Chaos& { return static_cast<Chaos&>(*all[Dice->NextInt(0, static_cast<int>(all.size()))]); };
    Chaos& one = any();
    // What the first deed destroys must bear the second one. A copy that copies itself is refused.
    for (int i = 0; i < 2; ++i) {
        // The upper bound is exclusive: 20 reaches all deeds, 15 only those that come before the
        // additions. From 100 living components on, nothing of that last group is chosen.
        const auto deed = deeds[Dice->NextInt(0, all.size() < 100 ? 20 : 15)];
        RunGuarded("A deed", [&] { deed(stage, one, one.Owner(), any().Owner()); });
    }
}

TEST(Chaos, HooksKeepTheirOrderWhateverHappensInThem) {
    for (int seed = 1; seed <= 20; ++seed) {
        SCOPED_TRACE(seed);
        LogCapture complaints;
        // The dice depend on the seed alone, so a failing seed can be run again.
        RandomGenerator dice = RandomGenerator::FromIndex(seed);
        Chaos::Dice = &dice;
        Chaos::Alive = 0;
        Chaos::Calm = false;
        {
            Stage stage(StageMode::Editing);
            for (int frame = 0; frame < 100; ++frame) {
                // The first ten frames run in editing mode, so both modes get their share of
                // deeds.
                if (frame == 10) stage.Play();
                Chaos::DoSomething();
                stage.Frame();
            }
            Chaos::Calm = true;  // or the stage would never see the end of them
        }
        // The stage has been destroyed at the end of the block above, and everything in it must
        // have gone along.
        EXPECT_EQ(Chaos::Alive, 0);
        EXPECT_TRUE(TypeInfo::Of<Chaos>().Living->empty());
        if (testing::Test::HasFailure()) return;
    }
}

}  // namespace engine
