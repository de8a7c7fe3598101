#include "city/core/CullConfig.h"
#include "city/core/CullPhysics.h"
#include "city/core/GeneralSettings.h"
#include "city/graph/Components.h"
#include "city/props/Components.h"
#include "city/props/PropsAuthoring.h"
#include "city/road/PedestrianNodeSettings.h"
#include "city/run/CityRun.h"
#include "engine/base/Log.h"
#include "engine/entities/World.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/render/MeshComponents.h"

#include <gtest/gtest.h>

#include <set>

namespace city {
namespace {

// All of it is in view from the middle. From `Away` all of it is culled, but its roads stay loaded.
struct StreetProps : testing::Test {
    static constexpr Vec3 Away{0, 600, 0};
    CityRun city{{.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0, .VisibleDistance = 300}};
    EntityManager& entities = city.Entities();

    template <typename... Kind>
    std::vector<Entity> All() {
        return Query<On<CullStateComponent>, Present<MeshReference>, Kind...>(entities).Snapshot();
    }
    std::vector<Entity> Posts() { return All<On<LightPropTag>>(); }
    std::vector<Entity> Hydrants() { return All<On<HydrantTag>>(); }
    std::vector<Entity> Bins() {
        std::vector<Entity> bins = All<>();
        std::erase_if(bins, [&](Entity prop) { return entities.Get<MeshReference>(prop).Mesh != MeshNamed("LitterBin"); });
        return bins;
    }
    LocalTransform Place(Entity prop) const { return entities.Get<LocalTransform>(prop); }
    bool IsDamaged(Entity prop) const { return entities.IsOn<PropsDamagedTag>(prop); }

    std::vector<Entity> LampsOf(Entity post) {
        std::vector<Entity> lamps;
        for (const auto& frame : entities.Buffer<LightFrameEntityHolderElement>(post)) {
            const LightFrameData& data = entities.Get<LightFrameData>(frame.FrameEntity);
            for (const Entity lamp : {data.RedEntity, data.YellowEntity, data.GreenEntity})
                if (lamp) lamps.push_back(lamp);
        }
        return lamps;
    }
    Entity LitLamp(Entity post) {
        for (const Entity lamp : LampsOf(post))
            if (entities.IsOn<MeshReference>(lamp)) return lamp;
        return {};
    }
    std::vector<VFXBehaviour*> Waters() { return city.Stage().FindAll<VFXBehaviour>(); }
    bool IsSolid(Entity prop) {
        const Vec3 middle = Place(prop).Position + Up * 0.5f;
        const auto hit = PhysicsWorld::Of(World::Default()).CastRay(middle + Right * 0.6f, middle);
        return hit && hit->Body == prop;
    }

    // Something of a car's size and weight slides into it at 30 km/h.
    void Ram(Entity prop, const Vec3& direction) {
        const BodyCollider hull{PhysicsShape::Box({1.8f, 1.2f, 1.8f}, {{0, 0.6f, 0}}), {CollisionCategories::Cars}, 0.3f};
        const Entity car = entities.Create(LocalTransform{Place(prop).Position - direction * 1.4f, LookRotation(direction)},
                                           PhysicsWorldIndex{}, hull, BodyVelocity{direction * 8.0f}, MassOf(hull.Shape, 1500));
        city.Run(0.3);
        entities.Destroy(car);
    }
    void DriveOver(std::initializer_list<Entity> props) {
        const BodyCollider hull{PhysicsShape::Box({1.8f, 1.2f, 4.5f}, {{0, 0.8f, 0}}), {CollisionCategories::Cars}, 0.3f};
        for (const Entity prop : props) {
            const Vec3 foot = Place(prop).Position;
            const Entity car =
                entities.Create(LocalTransform{foot - Forward * 4.0f}, PhysicsWorldIndex{}, hull,
                                BodyVelocity{Forward * 10.0f});  // without a mass it goes on, whatever is in the way
            city.Run(3);
            EXPECT_GT(Distance(Place(car).Position, foot), 20);
            EXPECT_GT(Distance(Place(car).Position, Place(prop).Position), 8);
            EXPECT_LT(std::abs(Place(prop).Up().y), 0.3f) << "it has not fallen";
            entities.Destroy(car);
        }
    }
    void Shift(Entity prop) { entities.Edit<LocalTransform>(prop).Position += Up * 0.5f; }
    void Visit(const Vec3& place) {
        city.SetCullPoint(place);
        city.Run(0.1, 0.02f);
    }
};

TEST_F(StreetProps, StandAsleepUntilSomethingTouchesThem) {
    ASSERT_TRUE(city.Start());
    city.Run(2);
    for (const auto& kind : {Posts(), Hydrants(), Bins()}) {
        EXPECT_GT(kind.size(), 5u);
        for (const Entity prop : kind) {
            ASSERT_EQ(Place(prop).Position, entities.Get<PropsComponent>(prop).InitialPosition);
            ASSERT_TRUE(IsSolid(prop));
        }
    }
    // Woken, they stand by themselves.
    for (const Entity prop : All<>()) entities.Set(prop, BodyVelocity{.Linear = Right * 0.02f});
    city.Run(3);
    EXPECT_EQ(All<On<PropsDamagedTag>>().size(), 0u);
}

TEST_F(StreetProps, APostFallsWithItsLampsAndStandsWhenOneComesBack) {
    ASSERT_TRUE(city.Start());
    city.Run(0.2);
    const Entity post = Posts().front(), other = Posts().back();
    const LocalTransform placed = Place(post);
    const Vec3 lamp = entities.Get<LocalToWorld>(LampsOf(post)[0]).Position;
    ASSERT_TRUE(LitLamp(post));

    Ram(post, placed.Forward());
    std::set<Entity> litOnOther;
    for (int second = 0; second < 46; ++second) {
        city.Run(1, 0.1f);
        ASSERT_FALSE(LitLamp(post));
        litOnOther.insert(LitLamp(other));
    }
    EXPECT_GE(litOnOther.size(), 2u);
    for (const Entity fallen : LampsOf(post)) EXPECT_LT(entities.Get<LocalToWorld>(fallen).Position.y, 0.5f);

    Visit(Away);
    Visit(Zero);
    city.Run(1);
    EXPECT_FALSE(IsDamaged(post));
    EXPECT_EQ(Place(post).Position, placed.Position);
    EXPECT_LT(Distance(entities.Get<LocalToWorld>(LampsOf(post)[0]).Position, lamp), 0.001f);
    EXPECT_TRUE(IsSolid(post));
    EXPECT_TRUE(LitLamp(post));
}

TEST_F(StreetProps, StayBehindTheCarThatRamsThem) {
    SceneObject& bench = city.Stage().Copy(*Assets::LoadTemplate("Props/Bench"), &city.SubScene());
    bench.SetPosition({0, 0, 40});  // both stand in a street, which is clear ahead
    MakeProp(*bench.GetInChildren<PedestrianNodeSeatSettings>());
    const Vec3 stop(0, 0, -80);
    city.Stage().Copy(*Assets::LoadTemplate("Props/Shelter"), &city.SubScene()).SetPositionAndRotation(stop, AngleAxis(90, Up));
    ASSERT_TRUE(city.Start());
    city.Run(0.2);
    const std::vector<Entity> all = All<>();
    const auto shelter = std::ranges::find_if(all, [&](Entity prop) { return Distance(Place(prop).Position, stop) < 0.1f; });
    ASSERT_NE(shelter, all.end());
    DriveOver({Posts().front(), Hydrants().front(), Bins().front(), All<On<PropSeatsComponent>>().front(), *shelter});
    const Entity post = Posts().front();
    Visit(Away);
    Visit(Zero);
    EXPECT_TRUE(IsSolid(post));
}

TEST_F(StreetProps, AreDamagedBeyond32CentimetresOr5Degrees) {
    struct Case {
        float Metres, Degrees;
        Vec3 Axis;
        bool IsDamage;
    };
    const Case cases[] = {{0.31f, 0, Up, false}, {0.32f, 0, Up, true},   {0, 4.9f, Up, false},
                          {0, 5.1f, Up, true},   {0, 5.1f, Right, true}, {0, 5.1f, Forward, true}};
    ASSERT_TRUE(city.Start());
    city.Run(0.2);
    const std::vector<Entity> bins = Bins();
    for (size_t i = 0; i < std::size(cases); ++i) {
        LocalTransform& at = entities.Edit<LocalTransform>(bins[i]);
        at.Position.x += cases[i].Metres;
        at.Rotation = at.Rotation * AngleAxis(cases[i].Degrees, cases[i].Axis);
    }
    for (int frame = 0; frame < 2; ++frame) city.Frame(1e-5f);  // too short for a step of physics
    for (size_t i = 0; i < std::size(cases); ++i) EXPECT_EQ(IsDamaged(bins[i]), cases[i].IsDamage) << i;

    Visit(Away);
    EXPECT_FALSE(IsDamaged(bins[1])) << "a plain prop is put back, too";
    EXPECT_EQ(Place(bins[1]).Position, entities.Get<PropsComponent>(bins[1]).InitialPosition);
}

TEST_F(StreetProps, HydrantsSprayWhereTheyStoodUntilTheyArePutBack) {
    ASSERT_TRUE(city.Start());
    city.Run(0.2);
    const Entity pair[] = {Hydrants()[0], Hydrants()[1]};
    const Vec3 pipes[] = {Place(pair[0]).Position, Place(pair[1]).Position};
    const auto count = [&] {
        return std::pair(Query<>(entities).Count(), city.Stage().FindAll<ParticleEffect>(/*includeInactive=*/true).size());
    };
    const auto before = count();
    for (int round = 0; round < 1000; ++round) {
        for (const Entity hydrant : pair) Shift(hydrant);
        city.Run(0.04, 0.02f);
        ASSERT_EQ(Waters().size(), 2u) << round;
        for (const Vec3& pipe : pipes) {
            ASSERT_TRUE(std::ranges::any_of(Waters(), [&](auto* water) {
                return water->Owner().Position() == pipe && water->Owner().template Get<ParticleEffect>()->IsEmitting();
            }));
        }
        Visit(Away);
        ASSERT_TRUE(Waters().empty()) << round;
        Visit(Zero);
    }
    EXPECT_EQ(count(), before);
}

TEST_F(StreetProps, WaterGoesWithItsSection) {
    city.Culling().hasCull = false;  // so it is not put back first
    ASSERT_TRUE(city.Start());
    Ram(Hydrants()[0], Forward);
    ASSERT_EQ(Waters().size(), 1u);
    Visit({5000, 0, 0});
    EXPECT_TRUE(Hydrants().empty());
    EXPECT_TRUE(Waters().empty());
    EXPECT_TRUE(Query<On<PropsVFXSource>>(entities).IsEmpty());
}

TEST_F(StreetProps, AHydrantWithoutItsEffectBreaksDry) {
    city.Stage().FindFirst<VFXFactory>()->vfxPrefabData.Remove(VFXType::HydrantWater);
    ASSERT_TRUE(city.Start());
    city.Run(0.2);
    LogCapture log;
    const Entity hydrant = Hydrants()[0];
    Shift(hydrant);
    city.Run(0.1);
    EXPECT_TRUE(IsDamaged(hydrant));
    EXPECT_TRUE(log.Contains("there is no template for HydrantWater"));
    Visit(Away);
    EXPECT_FALSE(IsDamaged(hydrant));
}

TEST_F(StreetProps, WithoutDamageTheyStillFallAndArePutBack) {
    city.Settings().propsDamageSystemSupport = false;
    ASSERT_TRUE(city.Start());
    Visit(Away);
    Visit(Zero);
    const Entity post = Posts().front(), hydrant = Hydrants().front();
    const LocalTransform placed = Place(post);
    DriveOver({post, hydrant, Bins().front()});
    ASSERT_TRUE(LitLamp(post));
    EXPECT_LT(entities.Get<LocalToWorld>(LitLamp(post)).Position.y, 0.5f);
    EXPECT_TRUE(Waters().empty());
    Visit(Away);
    Visit(Zero);
    EXPECT_EQ(Place(post).Position, placed.Position);
    EXPECT_TRUE(IsSolid(post) && IsSolid(hydrant));
}

TEST_F(StreetProps, WithoutPhysicsTheyHaveNoBody) {
    city.Settings().propsPhysics = false;
    ASSERT_TRUE(city.Start());
    city.Run(0.2);
    EXPECT_FALSE(IsSolid(Posts().front()));
    EXPECT_TRUE(LitLamp(Posts().front()));
}

TEST(PropsAuthoring, SnapsToWhatIsBelowButNotToItself) {
    Stage stage(StageMode::Editing);
    SceneObject& bin = stage.Create("Bin");
    bin.SetPosition({3, 1.5f, 0});
    stage.Create("Lid", &bin).Add<BoxCollider>();
    auto& prop = bin.Add<PropsAuthoring>();
    prop.SnapToSurface();
    EXPECT_EQ(bin.Position().y, 1.5f);
    stage.Create("Ground").Add<PlaneCollider>();
    prop.SnapToSurface();
    EXPECT_NEAR(Distance(bin.Position(), {3, 0, 0}), 0, 1e-4f);
}

}  // namespace
}  // namespace city
