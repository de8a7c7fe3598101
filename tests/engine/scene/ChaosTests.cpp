#include "engine/base/Random.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {

// Does something random to the tree in every hook, and checks that its own hooks come in the order that is promised.
struct Chaos : Component {
    static inline RandomGenerator* Dice = nullptr;
    static inline int Alive = 0;
    enum { Fresh, Created, On, Off, Destroyed } State = Fresh;
    bool Started = false;

    ~Chaos() override { EXPECT_TRUE(State == Fresh || State == Destroyed) << State; }
    void OnCreate() override { Expect(State == Fresh, Created), ++Alive; }
    void OnEnable() override { Expect(State == Created || State == Off, On); }
    void OnStart() override { Expect(State == On && !std::exchange(Started, true), State); }
    void OnFrame() override { Expect(State == On && Started, State); }
    void OnDisable() override { Expect(State == On, Off); }
    void OnDestroy() override { Expect(State == Created || State == Off, Destroyed), --Alive; }

    void Expect(bool rightPlace, decltype(State) next) {
        EXPECT_TRUE(rightPlace) << "from " << State << " to " << next;
        State = next;
        if (Dice->NextInt(0, 3) == 0) DoSomething();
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
    Stage& stage = Stage::Current();
    const auto all = stage.FindAll<Chaos>(true);
    const auto any = [&] { return all[Dice->NextInt(0, static_cast<int>(all.size()))]; };
    if (all.size() < 20) stage.Create("Object").Add<Chaos>();
    if (all.empty()) return;
    Chaos& one = *any();
    SceneObject& object = one.Owner();
    switch (Dice->NextInt(0, all.size() < 300 ? 14 : 10)) {
        case 0: return Destroy(&object);
        case 1: return DestroyNow(&object);
        case 2: return Destroy(&one);
        case 3: return DestroyNow(&one);
        case 4: case 5: return object.SetActive(!object.IsActive());
        case 6: return one.SetEnabled(!one.Enabled());
        case 7: return object.SetParent(nullptr);
        case 8:
            if (SceneObject& parent = any()->Owner(); &parent != &object && !parent.IsBelow(object)) object.SetParent(&parent);
            return;
        case 9:
            if (object.IsActiveInHierarchy()) one.StartRoutine(Work());
            return;
        case 10: object.Add<Chaos>(); return;
        case 11: object.Add<EarlyChaos>(); return;
        case 12: stage.Create("Child", &object).Add<Chaos>(); return;
        case 13: if (object.ChildCount() < 3) stage.Copy(object); return;
    }
}

TEST(Chaos, HooksKeepTheirOrderWhateverHappensInThem) {
    for (uint32_t seed = 1; seed <= 20; ++seed) {
        SCOPED_TRACE(seed);
        RandomGenerator dice = RandomGenerator::FromIndex(seed);
        Chaos::Dice = &dice;
        Chaos::Alive = 0;
        {
            Stage stage;
            for (int frame = 0; frame < 300; ++frame) {
                Chaos::DoSomething();
                stage.Frame();
            }
        }
        EXPECT_EQ(Chaos::Alive, 0);
        EXPECT_TRUE(TypeInfo::Of<Chaos>().Living.empty());
        if (testing::Test::HasFailure()) return;
    }
}

}  // namespace engine
