#include "engine/baking/Baking.h"
#include "engine/baking/OnlyOne.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {

struct BakeryLamp : Component {
    float watts = 60;
    Ref<BakeryLamp> next;
    Ref<SceneObject> bulb;  // a template
    int section = 0;
};
struct MainSwitch : Component {};
COMPONENT(MainSwitch) {}
ONLY_ONE(MainSwitch);
COMPONENT(BakeryLamp) {
    field("watts", &BakeryLamp::watts);
    field("next", &BakeryLamp::next);
    field("bulb", &BakeryLamp::bulb);
    field("section", &BakeryLamp::section);
}

namespace {

struct Lamp {
    float Watts = 0;
    Entity Next;
    Entity Bulb;
};
struct LampName : BuildTime {
    std::string Value;
};
struct Bright {};
struct SectionNote {
    int Lamps = 0;
};

}  // namespace

BAKER(BakeryLamp) {
    if (authoring.watts < 0) throw std::runtime_error("its light is negative");
    const Entity self = baker.Self();
    baker.Add(self, Lamp{.Watts = authoring.watts, .Next = baker.Of(authoring.next), .Bulb = baker.Of(authoring.bulb)});
    baker.Add(self, LampName{.Value = authoring.Name()});
    if (authoring.section) baker.Add(self, SceneSection{.Section = authoring.section});
}

struct BrightLampBakingSystem : System {
    Query<const Lamp, const LampName, IncludeTemplates> lamps_;
    void OnUpdate() override {
        for (const Entity lamp : lamps_.Snapshot())
            if (Entities().Get<LampName>(lamp).Value == "bright") Entities().Add<Bright>(lamp);
        Entities().Create(SectionCarrier{.Section = 2}, SectionNote{.Lamps = 7});
    }
};
SYSTEM(BrightLampBakingSystem).In<BakingGroup>().WithWorld();

namespace {

struct Street {
    Stage stage{StageMode::Editing};
    EntityManager world;

    BakeryLamp& Lamp(const char* name, SceneObject* parent = nullptr, Vec3 position = Zero) {
        SceneObject& object = stage.Create(name, parent);
        object.SetPosition(position);
        return object.Add<BakeryLamp>();
    }
    std::shared_ptr<const BakedScene> Bake() { return engine::Bake(stage.ActiveScene().Roots()); }
    int Count() {
        Query<const engine::Lamp> lamps(world);
        return lamps.Count();
    }
};

TEST(Baking, BuildTimeComponentsServeBakingSystemsAndVanish) {
    Street street;
    street.Lamp("bright");
    street.Lamp("dim");
    street.Lamp("broken").watts = -1;
    LogCapture log;
    LoadBaked(street.world, street.Bake());
    EXPECT_TRUE(log.Contains("broken: BakeryLamp cannot be baked: its light is negative"));
    UpdateSections(street.world);
    Query<const Lamp, On<Bright>> bright(street.world);
    EXPECT_EQ(bright.Count(), 1);
    EXPECT_EQ(street.Count(), 2);
    Query<On<LampName>, IncludeTemplates> names(street.world);
    EXPECT_TRUE(names.IsEmpty());
}

TEST(Baking, EntitiesLieAndReferAsTheirObjectsDo) {
    Street street;
    BakeryLamp& post = street.Lamp("post", nullptr, {10, 0, 0});
    post.Owner().SetRotation(AngleAxis(90, Up));
    BakeryLamp& arm = street.Lamp("arm", &post.Owner(), {10, 3, 1});
    post.next = &arm;
    arm.next = &post;
    street.Lamp("off").Owner().SetActive(false);
    arm.bulb = &street.stage.CreateTemplate("bulb");
    arm.bulb->Add<BakeryLamp>().watts = 5;
    street.stage.Create("glass", arm.bulb.Get()).Add<BakeryLamp>();

    LoadBaked(street.world, street.Bake());
    UpdateSections(street.world);
    ASSERT_EQ(street.Count(), 2);

    Query<const Lamp, On<Parent>> arms(street.world);
    const Entity armEntity = arms.Single();
    const Entity postEntity = street.world.Get<Parent>(armEntity).Value;
    EXPECT_EQ(street.world.Get<Lamp>(armEntity).Next, postEntity);
    EXPECT_EQ(street.world.Get<Lamp>(postEntity).Next, armEntity);
    EXPECT_LT(Distance(street.world.Get<LocalToWorld>(armEntity).Position, Vec3(10, 3, 1)), 1e-5f);
    EXPECT_LT(Distance(street.world.Get<LocalTransform>(armEntity).Position, Vec3(-1, 3, 0)), 1e-5f);

    const Entity bulb = street.world.Copy(street.world.Get<Lamp>(armEntity).Bulb);
    EXPECT_EQ(street.world.Get<Lamp>(bulb).Watts, 5);
    EXPECT_EQ(street.Count(), 4) << "the bulb and its glass";
    street.world.Destroy(bulb);
    street.world.Destroy(postEntity);
    EXPECT_EQ(street.Count(), 0) << "who moves along goes along";
}

TEST(OnlyOne, TheFirstOfASceneCountsAndTheOthersAreNamed) {
    Stage stage(StageMode::Editing);
    Scene& scene = stage.CreateScene("Bakery");
    MainSwitch& first = stage.Create("Hall").Add<MainSwitch>();
    const Ref<MainSwitch> second = stage.Create("Copy of the hall").Add<MainSwitch>();
    stage.Create("Cellar").Add<MainSwitch>().Owner().SetActive(false);
    const LogCapture log;
    RemoveDoubles(scene);
    EXPECT_FALSE(second);
    EXPECT_EQ(stage.FindAll<MainSwitch>(), std::vector{&first});
    ASSERT_EQ(log.Lines().size(), 1u);
    EXPECT_TRUE(log.Contains("'Copy of the hall' has a second MainSwitch, beside the MainSwitch of 'Hall'"));
}

TEST(Baking, SectionsComeAndGoAThousandTimes) {
    Street street;
    BakeryLamp& main = street.Lamp("main");
    BakeryLamp& near = street.Lamp("near", nullptr, {1, 0, 0});
    BakeryLamp& far = street.Lamp("far", nullptr, {9, 2, 0});
    near.section = 1;
    far.section = 2;
    near.next = &main;
    far.next = &near;
    const int scene = LoadBaked(street.world, street.Bake());
    UpdateSections(street.world);
    const int loaded = street.world.Count();

    Query<const Lamp, const SceneSection> lamps(street.world);
    const auto lampOf = [&](int section) {
        Entity found;
        lamps.Each([&](Entity lamp, const Lamp&, const SceneSection& in) {
            if (in == SceneSection{.Scene = scene, .Section = section}) found = lamp;
        });
        return found;
    };
    EXPECT_EQ(street.world.Get<Lamp>(lampOf(1)).Next, lampOf(0));
    EXPECT_FALSE(street.world.Get<Lamp>(lampOf(2)).Next) << "other sections may not be there";

    Query<const SceneSectionData, Present<SectionRequest>> sections(street.world);
    Entity farSection;
    for (const Entity section : sections.Snapshot())
        if (street.world.Get<SceneSectionData>(section).Section == 2) farSection = section;
    EXPECT_EQ(street.world.Get<SectionNote>(farSection).Lamps, 7);
    EXPECT_TRUE(street.world.Get<SceneSectionData>(farSection).Box.Contains({9, 2, 0}));
    Entity before;
    for (int round = 0; round < 1000; ++round) {
        const Entity lamp = lampOf(2);
        EXPECT_NE(lamp, before);
        before = lamp;
        street.world.Switch<SectionRequest>(farSection, false);
        UpdateSections(street.world);
        ASSERT_FALSE(street.world.Exists(lamp));
        ASSERT_FALSE(street.world.IsOn<SectionLoaded>(farSection));
        street.world.Switch<SectionRequest>(farSection, true);
        UpdateSections(street.world);
    }
    EXPECT_EQ(street.world.Count(), loaded);
    // Section 0 stays whatever is requested: the others refer to it.
    for (const Entity section : sections.Snapshot()) street.world.Switch<SectionRequest>(section, section == farSection);
    UpdateSections(street.world);
    EXPECT_TRUE(lampOf(0));
    EXPECT_FALSE(lampOf(1));
    UnloadBaked(street.world, scene);
    EXPECT_EQ(street.world.Count(), 0);
}

}  // namespace
}  // namespace engine
