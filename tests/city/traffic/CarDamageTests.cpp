/*
 * Tests what damage does to a car: shudder, sparks, engine effects, explosion and removal. Hit
 * writes an event into the stream of DamageEvents, and the car changes when the next frames run.
 * The tests then look at components, at effects that still emit and at playing sounds. Range sets
 * up the row of cars that they hit.
 */
#include "city/core/DamageEvents.h"
#include "city/core/VFXFactory.h"
#include "city/run/CityRun.h"
#include "city/vehicles/CarDamage.h"
#include "engine/render/MeshComponents.h"
#include "tests/city/sound/SoundScene.h"
#include "tests/city/traffic/TestBodies.h"

namespace city {
namespace {

void Hit(EntityManager& entities, Entity car, int damage) {
    entities.Single<DamageEvents>().CreateConsumerWriter().Write(
        {.DamagedEntity = car, .Damage = damage, .HitDirection = Right});
}

// A ring without lights, with saloons that stand in a row on one of its streets.
struct Range : CityRun {
    std::vector<Entity> cars;

    explicit Range(int count) : CityRun({.Roads = {.Columns = 2, .Rows = 2, .Lanes = 1, .StreetLength = 300}, .Cars = 0}) {
        Assets::Load<SoundLevelConfig>("City/SoundLevel")->crowdSound = false;
        Start();
        const PathGraph graph = Entities().Single<PathGraph>();
        int street = 0;
        while (graph.GetPathData(street).PathLength < 200) ++street;
        // The view is set before the cars are made, at the spot where the first will stand.
        SetCullPoint(graph.GetPositionOnRoad(street, 100).Position);
        Run(1);
        for (int i = 0; i < count; ++i) {
            // The first car stands at 100 m, the next at 80, 60 and 40, each behind the one
            // before. More than six would give a distance below zero.
            const float distance = 100 - 20 * static_cast<float>(i);
            cars.push_back(TrafficSpawnUtils::Spawn(
                Entities(), 0, TrafficSpawnUtils::OnPath(graph, Entities().Single<RuntimePathDataRef>(), street, distance)));
        }
        // The first car holds up the row.
        Entities().Edit<TrafficSettingsComponent>(cars[0]).MaxSpeed = 0;
        Run(1);
    }
    Vec3 Position(Entity car) const { return Entities().Get<LocalTransform>(car).Position; }
    // That still emit.
    std::vector<Vec3> Effects(std::string_view name) {
        std::vector<Vec3> places;
        for (const VFXBehaviour* effect : Stage().FindAll<VFXBehaviour>()) {
            // The beginning of a name will do: "Engine" finds steam, smoke and fire.
            if (effect->Name().starts_with(name) && effect->Owner().Get<ParticleEffect>()->IsEmitting())
                places.push_back(effect->Owner().Position());
        }
        return places;
    }
};

// Writers are read in the order of their making, keys rise within a writer, and equal keys keep
// the order of writing. So 4 comes last, although it was written first and with the lowest key.
TEST(Damage, HitsCountInTheOrderOfTheirWritersAndKeys) {
    EventStream<int> stream;
    const auto first = stream.CreateConsumerWriter(), second = stream.CreateConsumerWriter();
    second.Write(0, 4);
    first.Write(7, 2);
    first.Write(7, 3);
    first.Write(5, 1);
    std::vector<int> read;
    // The second pass must find nothing, or the numbers would stand twice.
    for (int i = 0; i < 2; ++i) stream.Consume([&](int event) { read.push_back(event); });
    EXPECT_EQ(read, (std::vector{1, 2, 3, 4}));
}

TEST(Damage, ADeadCarFliesUpBurnsAndIsClearedAwayWhileTrafficWaits) {
    Range city(2);
    EntityManager& entities = city.Entities();
    const Entity car = city.cars[0], behind = city.cars[1];
    BodyMass& mass = entities.Edit<BodyMass>(car);
    // Uses the old InverseMass, so it must come before the next line. The inertia grows with the
    // mass: from 1100 to 2200 kg InverseInertia is halved.
    mass.InverseInertia /= mass.InverseMass * 2200;
    mass.InverseMass = 1 / 2200.0f;
    Hit(entities, car, 100);  // at once: after lesser hits it burns for a while first
    // A hit on no entity must not disturb the others.
    Hit(entities, Entity(), 1);
    city.Frame(0.02f);
    EXPECT_FALSE(entities.IsOn<AliveTag>(car));
    city.Frame(0.02f);
    // Gravity takes 9.81 * 0.02, about 0.2 m/s, in one frame.
    EXPECT_NEAR(entities.Get<BodyVelocity>(car).Linear.y, 5.0f - 0.2f, 0.1f);  // after one step of falling
    EXPECT_GT(Length(entities.Get<BodyVelocity>(car).Angular), 0.2f);

    city.Run(0.5, 0.02f);
    EXPECT_GT(city.Position(car).y, 1);
    EXPECT_EQ(city.Effects("Explosion").size(), 1u);
    EXPECT_EQ(Playing("Explosion").size(), 1u);
    ASSERT_EQ(city.Effects("BurningWreck").size(), 1u);
    EXPECT_LT(Distance(city.Effects("BurningWreck")[0], city.Position(car) + Up * 2.0f), 0.01f);

    // Ends 9.94 s after the first frame began, with the car still there. The 0.2 s below bring it
    // to 10.14 s, and the car is gone.
    city.Run(9.4, 0.02f);
    EXPECT_GT(Distance(city.Position(car), city.Position(behind)), 6);
    ASSERT_TRUE(entities.Exists(car));
    EXPECT_GT(entities.Get<LocalTransform>(car).Up().y, 0.9f) << "on its wheels";
    EXPECT_FALSE(Query<On<TriggerComponent>>(entities).IsEmpty()) << "it frightens nobody";
    EXPECT_LT(entities.Get<SpeedComponent>(behind).Value, 0.1f);
    city.Run(0.2, 0.02f);
    EXPECT_FALSE(entities.Exists(car));
    EXPECT_TRUE(city.Effects("BurningWreck").empty());
    city.Run(2);
    EXPECT_GT(entities.Get<SpeedComponent>(behind).Value, 5);
}

TEST(Damage, ACarOutOfViewExplodesWhereItStands) {
    Range city(1);
    city.SetCullPoint(city.Position(city.cars[0]) + Right * 200.0f);
    city.Run(0.5);
    const Vec3 place = city.Position(city.cars[0]);
    Hit(city.Entities(), city.cars[0], 100);
    city.Run(9.9);
    // Out of view the wreck does not move at all, but it is cleared away after as long a time:
    // there at 9.9 s, gone at 10.2 s.
    EXPECT_EQ(city.Position(city.cars[0]), place);
    city.Run(0.3);
    EXPECT_FALSE(city.Entities().Exists(city.cars[0]));
}

TEST(Damage, AFewCarsOfAModelShudderAtATimeAndAllThrowSparks) {
    Range city(4);
    const auto bent = [&] {
        return std::ranges::count_if(city.cars, [&](Entity car) {
            return city.Entities().Get<MeshReference>(car).Material != MaterialId::None &&
                   city.Entities().Has<CarShaderLerpData>(car);
        });
    };
    for (const Entity car : city.cars) Hit(city.Entities(), car, 1);
    city.Run(0.1);
    // All four cars are of one model, of which three may shudder at once. Sparks and sounds have
    // no such limit.
    EXPECT_EQ(bent(), 3);
    EXPECT_EQ(city.Effects("Sparks").size(), 4u);
    EXPECT_EQ(Playing("BulletOnMetal").size(), 4u);
    // This hit comes at 0.1 s: at 0.28 s one car still shudders, at 0.38 s none.
    Hit(city.Entities(), city.cars[0], 1);
    city.Run(0.18);
    EXPECT_EQ(bent(), 1);
    city.Run(0.1);
    EXPECT_EQ(bent(), 0);
}

TEST(Damage, AnEngineShowsOneEffectForItsBand) {
    const EngineStateSettings settings;
    // A band begins at its lower bound, so 0.05 is in band 0. Too small a loss, a total loss and
    // NAN all give -1, no band.
    for (const auto& [lost, band] : {std::pair(0.04f, -1), {0.05f, 0}, {0.2f, 1}, {0.6f, 2}, {1.0f, -1}, {NAN, -1}})
        EXPECT_EQ(EngineDamageUtils::GetDamagedState(lost, settings.Settings), band);

    Range city(1);
    const Entity car = city.cars[0];
    // The hits add up to 1, 2, 4 and 9, so the second stays in the band of the first. Each new
    // effect must replace the old one.
    for (const auto& [damage, effect] :
         {std::pair(1, "EngineSteam"), {1, "EngineSteam"}, {2, "EngineSmoke"}, {5, "EngineFire"}}) {
        Hit(city.Entities(), car, damage);
        city.Run(0.1);
        EXPECT_EQ(city.Effects("Engine").size(), 1u);
        ASSERT_EQ(city.Effects(effect).size(), 1u);
        EXPECT_NEAR(Dot(city.Effects(effect)[0] - city.Position(car), city.Entities().Get<LocalTransform>(car).Forward()), 1.6f,
                    0.05f);
    }
    city.Entities().Destroy(car);
    city.Run(0.1);
    EXPECT_TRUE(city.Effects("Engine").empty());
}

}  // namespace
}  // namespace city
