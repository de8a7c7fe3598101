/*
 * Checks the object tree without any files: transforms below turned and scaled parents, sibling
 * order, lookups by type and interface, copies and references. Most tests build a small tree in a
 * Stage of their own and compare addresses, names or positions. Recorder notes wake calls in a
 * list shared by all stages, so a test that reads it clears it first. Destroy takes effect at
 * EndFrame, and several checks stand on purpose before or after that call.
 */
#include "Recorder.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

#include <gmock/gmock.h>

namespace engine {

// Not a Component itself, so finding it shows that lookups also work through a plain interface.
struct IHonk {
    virtual ~IHonk() = default;
    virtual int Honk() const = 0;
};
class Horn : public Component, public IHonk {
public:
    int Sound = 0;
    int Honk() const override { return Sound; }
};
// A Horn by inheritance: a lookup for Horn must return it, while one for Whistle must not return a
// plain Horn.
class Whistle : public Horn {};

// Copies its template twice, which may be its own object.
struct Nest : Component {
    Ref<SceneObject> egg;
    void OnCreate() override {
        for (int copies = 0; copies < 2; ++copies) GetStage().Copy(*egg, &Owner());
    }
};
COMPONENT(Nest) { field("egg", &Nest::egg); }
COMPONENT(Horn) { field("Sound", &Horn::Sound); }
COMPONENT(Whistle) { field.Base<Horn>(); }

namespace {

using testing::ElementsAre;

// Compares by distance, since scaled and turned values carry rounding errors; tests that need
// exact values use EXPECT_EQ instead.
void ExpectNear(const Vec3& a, const Vec3& b) {
    EXPECT_LT(Distance(a, b), 1e-4f) << a.x << " " << a.y << " " << a.z << " is not " << b.x << " " << b.y << " " << b.z;
}

TEST(Tree, QuarterTurnsReadBackExactlyBelowTurnedParents) {
    Stage stage;
    SceneObject& parent = stage.Create("Parent");
    SceneObject& child = stage.Create("Child", &parent);
    for (int turn = 0; turn < 4; ++turn) {
        parent.SetRotation(FromEuler({0, 90.0f * turn, 0}));
        child.SetRotation(FromEuler({0, 270, 0}));
        EXPECT_EQ(child.EulerAngles(), Vec3(0, 270, 0));
        child.SetLocalRotation(FromEuler({0, 90, 0}));
        // The parent's turn adds to the local 90 degrees. At turn 3 that is 270 + 90 = 360, which
        // must read back as 0.
        EXPECT_EQ(child.EulerAngles(), Vec3(0, (turn * 90 + 90) % 360, 0));
    }
    parent.SetRotation(FromEuler({0, 90, 0}));
    child.SetLocalPosition({0, 0, 2});
    ExpectNear(child.Position(), {2, 0, 0});  // a positive turn about y takes z to x
}

TEST(Tree, NewParentsKeepTheWorldPlaceUnlessToldOtherwise) {
    Stage stage;
    SceneObject& parent = stage.Create("Parent");
    parent.SetPositionAndRotation({10, 0, 5}, FromEuler({0, 90, 0}));
    parent.SetLocalScale({2, 2, 2});
    SceneObject& child = stage.Create("Child");
    child.SetPositionAndRotation({1, 2, 3}, FromEuler({0, 45, 0}));
    child.SetParent(&parent);
    ExpectNear(child.Position(), {1, 2, 3});
    ExpectNear(child.EulerAngles(), {0, 45, 0});
    ExpectNear(child.Scale(), {1, 1, 1});
    // The world scale stays 1 below a parent of scale 2, so the local scale becomes 0.5.
    ExpectNear(child.LocalScale(), {0.5f, 0.5f, 0.5f});
    ExpectNear(child.ToLocal(child.ToWorld({4, 5, 6})), {4, 5, 6});
    child.SetParent(nullptr);
    ExpectNear(child.Position(), {1, 2, 3});
    ExpectNear(child.LocalScale(), {1, 1, 1});

    child.SetLocalPosition({1, 0, 0});
    child.SetParent(&parent, false);
    // With false the local values stay and the world place changes. Local (1, 0, 0) is scaled to
    // (2, 0, 0), turned by 90 degrees about y to (0, 0, -2) and moved by (10, 0, 5), which gives
    // (10, 0, 3).
    ExpectNear(child.Position(), {10, 0, 3});
    LogCapture log;
    // Child already lies below parent, so this would close a circle. It is refused with one error,
    // and parent stays a root.
    parent.SetParent(&child);
    EXPECT_EQ(parent.Parent(), nullptr);
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
}

TEST(Tree, SiblingsKeepTheirOrder) {
    Stage stage;
    SceneObject& parent = stage.Create("Parent");
    std::vector<SceneObject*> children;
    // The vector keeps the order of creation whatever happens to the tree, so children[3] is "d"
    // throughout.
    for (const char* name : {"a", "b", "c", "d", "e"}) children.push_back(&stage.Create(name, &parent));
    const auto order = [&] {
        std::string names;
        for (const SceneObject* child : parent.Children()) {
            // Checks on each call that an index and its child lead to each other, also after moves
            // and removals.
            EXPECT_EQ(parent.Child(child->SiblingIndex()), child);
            names += child->Name();
        }
        return names;
    };
    children[3]->SetSiblingIndex(0);
    EXPECT_EQ(order(), "dabce");
    // An index past the end puts the child last.
    children[3]->SetSiblingIndex(99);
    EXPECT_EQ(order(), "abced");
    Destroy(children[0]);
    Destroy(children[2]);
    // Placed between Destroy and EndFrame, so a path must still be found while two siblings wait
    // to be removed.
    stage.Create("f", children[1]);
    EXPECT_EQ(parent.FindChild("b/f"), children[1]->Child(0));
    stage.EndFrame();
    EXPECT_EQ(order(), "bed");
    children[4]->SetParent(nullptr);
    EXPECT_EQ(order(), "bd");
    EXPECT_EQ(parent.Child(2), nullptr);
}

TEST(Tree, LookupsByTypeAndInterface) {
    Stage stage;
    SceneObject& car = stage.Create("Car");
    SceneObject& door = stage.Create("Door", &car);
    SceneObject& hidden = stage.Create("Hidden", &car);
    SceneObject& handle = stage.Create("Handle", &hidden);
    // Makes Handle inactive too, as it lies below, so lookups without true must pass over its
    // Horn.
    hidden.SetActive(false);
    door.Add<Recorder>();
    Whistle& onDoor = door.Add<Whistle>();
    Horn& onHandle = handle.Add<Horn>();
    Horn& onCar = car.Add<Horn>();
    onCar.Sound = 7;

    EXPECT_EQ(car.Get<IHonk>()->Honk(), 7);
    EXPECT_EQ(car.Get<Whistle>(), nullptr);
    EXPECT_EQ(door.Get<Horn>(), &onDoor);
    EXPECT_THAT(car.GetAllInChildren<Horn>(), ElementsAre(&onCar, &onDoor));
    EXPECT_THAT(car.GetAllInChildren<IHonk>(true), ElementsAre(&onCar, &onDoor, &onHandle));
    EXPECT_EQ(car.GetInChildren<Whistle>(), &onDoor);
    // The search begins at the object itself. Without true it skips the inactive Handle and Hidden
    // and ends at the car; with true it stops at once at Handle's own Horn.
    EXPECT_EQ(handle.GetInParents<Horn>(), &onCar);
    EXPECT_EQ(handle.GetInParents<Horn>(true), &onHandle);
    // The Recorder and Whistle on the door and the Horn on the car; the one on Handle is inactive.
    EXPECT_THAT(stage.FindAll<Component>(), testing::SizeIs(3));
    EXPECT_EQ(stage.FindFirst<IHonk>(), &onCar);
    // A few among many are found in another way.
    for (int i = 0; i < 100; ++i) stage.Create("Other").Add<Recorder>();
    // With 100 more objects in the stage the results must still come in tree order.
    EXPECT_THAT(stage.FindAll<IHonk>(), ElementsAre(&onCar, &onDoor));
    EXPECT_THAT(stage.FindAll<Horn>(true), ElementsAre(&onCar, &onDoor, &onHandle));
    EXPECT_EQ(stage.FindFirst<Whistle>(), &onDoor);
    car.SetTag("Player");
    EXPECT_EQ(stage.FindWithTag("Player"), &car);
    EXPECT_EQ(stage.Find("Hidden"), nullptr);
}

TEST(Tree, FindsFewAmongMany) {
    Stage stage;
    SceneObject& city = stage.Create("City");
    SceneObject& street = stage.Create("Street", &city);
    // Created after Street and beside it, so a search from Street must leave it out and one from
    // City must list it last.
    Horn& elsewhere = stage.Create("Car", &city).Add<Horn>();
    std::vector<Horn*> horns;
    for (int i = 0; i < 10'000; ++i) {
        SceneObject& house = stage.Create("House", &street);
        house.Add<Recorder>();
        // True for i = 0, 4000 and 8000, which gives three horns among 10,000 houses.
        if (i % 4000 == 0) horns.push_back(&stage.Create("Car", &house).Add<Horn>());
    }
    horns[1]->Owner().SetActive(false);
    EXPECT_THAT(street.GetAllInChildren<Horn>(), ElementsAre(horns[0], horns[2]));
    EXPECT_THAT(street.GetAllInChildren<Horn>(true), testing::ElementsAreArray(horns));
    EXPECT_THAT(city.GetAllInChildren<Horn>(), ElementsAre(horns[0], horns[2], &elsewhere));
}

TEST(Copies, PointIntoThemselvesAndLive) {
    Recorder::Calls.clear();
    Stage stage;
    SceneObject& outside = stage.Create("Outside");
    SceneObject& original = stage.CreateTemplate("Car");
    SceneObject& wheel = stage.Create("Wheel", &original);
    original.SetPosition({1, 2, 3});
    original.SetLayer(4);
    original.SetTag("Traffic");
    Recorder& body = original.Add<Recorder>();
    Recorder& spin = wheel.Add<Recorder>();
    // A disabled component is created but not enabled, hence no "enable Wheel" among the calls of
    // the copy.
    spin.SetEnabled(false);
    spin.Number = 9;
    body.Friend = spin;
    body.Place = outside;
    spin.Place = original;
    // Parts of a template do not wake, so nothing has been recorded yet.
    EXPECT_TRUE(Recorder::TakeCalls().empty());

    // Copying a component copies its whole object with the children and returns the matching
    // component of the copy.
    Recorder& copy = stage.Copy(body);
    EXPECT_THAT(Recorder::TakeCalls(), ElementsAre("create Car", "enable Car", "create Wheel"));
    SceneObject& car = copy.Owner();
    EXPECT_FALSE(car.IsTemplate());
    EXPECT_EQ(car.Name(), "Car");
    EXPECT_EQ(car.Tag(), "Traffic");
    EXPECT_EQ(car.Layer(), 4);
    EXPECT_EQ(car.Position(), Vec3(1, 2, 3));
    Recorder& copiedSpin = *car.Child(0)->Get<Recorder>();
    EXPECT_EQ(copiedSpin.Number, 9);
    // References to something inside the original now lead to its counterpart in the copy; the one
    // to Outside stays as it was.
    EXPECT_EQ(copy.Friend, &copiedSpin);
    EXPECT_EQ(copy.Place, &outside);
    EXPECT_EQ(copiedSpin.Place, &car);

    // Without a parent a copy lies where its original is in the world; with one, it lies in it as the original did.
    outside.SetPosition({10, 0, 0});
    wheel.SetLocalPosition({0, 0, 1});
    // The car stands at (1, 2, 3) and the wheel at (0, 0, 1) in it, so the loose copy lies at (1,
    // 2, 4). Below Outside, at (10, 0, 0), the same local place gives (10, 0, 1).
    EXPECT_EQ(stage.Copy(wheel).Position(), Vec3(1, 2, 4));
    EXPECT_EQ(stage.Copy(wheel, &outside).Position(), Vec3(10, 0, 1));
    EXPECT_TRUE(stage.Copy(wheel, &original).IsTemplate());
}

TEST(Copies, ThatCopyThemselvesComeToAnEnd) {
    Stage stage;
    LogCapture log;
    SceneObject& original = stage.CreateTemplate("Nest");
    // The egg is the object itself, so each copy would wake a Nest that copies again. The stage
    // has to break this off and log it.
    original.Add<Nest>().egg = original;
    stage.Copy(original);
    EXPECT_TRUE(log.Contains("'Nest' would be copied without end"));
    log.Clear();
    // An Egg has no Nest, so copying ends after the two children, without a line in the log.
    original.Get<Nest>()->egg = stage.CreateTemplate("Egg");
    EXPECT_EQ(stage.Copy(original).ChildCount(), 2);
    EXPECT_TRUE(log.Lines().empty());
}

TEST(References, ReadAsNoneOnceTheirTargetIsGone) {
    Stage stage;
    SceneObject& object = stage.Create("Object");
    const Ref<SceneObject> reference = object;
    const Ref<IHonk> horn(&object.Add<Horn>());
    const int id = object.InstanceId();
    Destroy(&object);
    // Destroy only marks the object; the reference holds until EndFrame.
    EXPECT_EQ(reference, &object);
    stage.EndFrame();
    EXPECT_EQ(reference, nullptr);
    EXPECT_FALSE(horn);
    // Notes of an id must not soon mean another object.
    for (int i = 0; i < 100; ++i) EXPECT_NE(stage.Create("Other").InstanceId(), id);
    EXPECT_EQ(reference, nullptr);
}

}  // namespace
}  // namespace engine
