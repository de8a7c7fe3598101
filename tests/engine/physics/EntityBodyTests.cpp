/*
 * Runs physics on plain entities in a world and checks the records it writes back: poses, speeds,
 * contacts, trigger events and answers to casts. Yard creates the entities and advances the world
 * by steps of 0.02 s, and the fixture adds the worker count, which the tests share. What an entity
 * is follows from its records: with a BodyVelocity it moves, without one it stands. Tests change
 * records between steps, and the next step starts from what they wrote.
 */
#include "engine/baking/Baking.h"
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/physics/PhysicsStep.h"
#include "engine/physics/PhysicsWorld.h"
#include "tests/engine/physics/TestYard.h"

#include <malloc.h>

#include <map>

namespace engine {

// Keeps what it saw between the solver and the results.
struct OldPoseSystem : System {
    // Height ends up as that of the last body visited, so it is meaningful only in a world with
    // one moving body.
    Query<const LocalTransform, Present<BodyVelocity>> bodies_;
    float Height = 0;
    void OnUpdate() override {
        bodies_.Each([&](const LocalTransform& place) { Height = place.Position.y; });
    }
};
SYSTEM(OldPoseSystem).In<BeforeBodyExportPhase>();

namespace {

using testing::MatchesRegex;

struct Yard {
    // Must stay the first member, because the two references below are initialised from it in this
    // order.
    World world;
    EntityManager& entities = world.Entities();
    const PhysicsWorld& physics = PhysicsWorld::Of(world);

    // Has a LocalToWorld but neither velocity nor mass, which makes it a static body.
    Entity Standing(const Vec3& position, const BodyCollider& collider) {
        return entities.Create(LocalToWorld{position}, collider, PhysicsWorldIndex{});
    }
    Entity Ground() { return Standing(Zero, {PhysicsShape::Plane()}); }
    Entity Moving(const Vec3& position, const BodyCollider& collider, float mass = 1) {
        return entities.Create(LocalTransform{position}, collider, PhysicsWorldIndex{}, BodyVelocity{},
                               MassOf(collider.Shape, mass));
    }
    Entity Crate(const Vec3& position) { return Moving(position, {PhysicsShape::Box(Vec3(1))}); }
    Vec3 PositionOf(Entity entity) const { return entities.Get<LocalTransform>(entity).Position; }
    // A parked body keeps its records but takes no part in the simulation and isn't found by casts
    // until it is set back.
    void Park(Entity entity, bool parks = true) {
        entities.Set(entity, PhysicsWorldIndex{.Value = parks ? PhysicsWorldIndex::Parked : PhysicsWorldIndex::Simulated});
    }
    void Steps(int count) {
        for (int i = 0; i < count; ++i) world.Frame(0.02f);
    }

    // Fills layers of 14 by 14 bodies, 1.1 m apart, from the bottom up: number 200 gets column 4,
    // row 0 and layer 1. The fixed seed makes two heaps of one size identical, on which the
    // comparison between thread counts depends.
    void Heap(int count) {
        RandomGenerator random(4);
        const PhysicsShape shapes[] = {PhysicsShape::Box({0.9f, 0.6f, 0.8f}), PhysicsShape::Sphere(0.4f),
                                       PhysicsShape::Capsule(0.25f, 1), PhysicsShape::Cylinder(0.4f, 0.6f)};
        Ground();
        for (int i = 0; i < count; ++i) {
            const Entity body = Moving(Vec3(i % 14, i / 196 + 0.6f, i / 14 % 14) * 1.1f, {shapes[random.NextInt(0, 4)]});
            entities.Edit<LocalTransform>(body).Rotation = FromEuler(Vec3(random.NextFloat(0, 360)));
        }
    }
};

struct EntityBodies : testing::Test, Yard {
    // The workers are shared by the whole process, so a count set by one test would otherwise stay
    // for the tests after it.
    const int threads = Workers::Shared().Count();
    ~EntityBodies() override { Workers::Shared().SetCount(threads); }
};

// The shapes are sized or turned so that each rests with its origin 0.5 m above the ground: the
// wide cylinder stands and is 1 m high, the long one and the capsule lie on their sides with a
// radius of 0.5.
TEST_F(EntityBodies, OfEveryShapeFallAndComeToRest) {
    Standing(-Up, {PhysicsShape::Box({100, 2, 100})});
    std::vector<Entity> bodies;
    for (const PhysicsShape& shape :
         {PhysicsShape::Box(Vec3(1)), PhysicsShape::Sphere(0.5f), PhysicsShape::Cylinder(0.7f, 1),
          PhysicsShape::Cylinder(0.5f, 2, {Zero, AngleAxis(90, Right)}),
          PhysicsShape::Capsule(0.5f, 2, {Zero, AngleAxis(90, Right)}), PhysicsShape::Mesh(CubeMesh(1)),
          PhysicsShape::Solids({{.Half = Vec3(0.5f)}, {.Center = {0.5f, 0, 1}, .Half = Vec3(0.5f)}})})
        bodies.push_back(Moving({3 * bodies.size(), 10.5f, 0}, {shape}));
    Steps(50);
    for (const Entity body : bodies) EXPECT_NEAR(10.5f - PositionOf(body).y, 4.9f, 4.9f * 0.03f);
    Steps(150);
    for (size_t i = 0; i < bodies.size(); ++i) {
        EXPECT_THAT(PositionOf(bodies[i]), IsNear(Vec3(3 * i, 0.5f, 0), 0.03f)) << i;
        // Exactly zero, not merely small: a body at rest has to fall asleep.
        EXPECT_EQ(entities.Get<BodyVelocity>(bodies[i]), BodyVelocity{}) << i;
    }
}

// The ball moves 4 m a step towards a wall 0.1 m thick and has to stop at 20 - 0.05 - 0.1 = 19.85.
// The stack then stands for a minute.
TEST_F(EntityBodies, StackAndStopAtWalls) {
    Ground();
    Entity top;
    for (int i = 0; i < 10; ++i) top = Crate({0, 0.5f + i, 0});
    Standing({10, 0, 20}, {PhysicsShape::Box({5, 20, 0.1f})});
    const Entity ball = Moving({10, 5, 1}, {PhysicsShape::Sphere(0.1f)});
    entities.Edit<BodyVelocity>(ball).Linear = Forward * 200.0f;
    Steps(10);
    EXPECT_NEAR(PositionOf(ball).z, 19.85f, 0.01f);
    Steps(3000);
    EXPECT_THAT(PositionOf(top), IsNear(Vec3(0, 9.5f, 0), 0.03f));
}

// Without velocity a body hangs still at 5 m. Without mass it keeps its 2 m/s, feels no gravity
// and goes through the ground, from 1 to -1. Without a collider it falls freely, 5 m in a second.
// The fourth has no gravity, and damping of 1 reduces its way from 2 m to 2 * (1 - 1/e) = 1.26 m.
TEST_F(EntityBodies, MayLackAnyRecord) {
    Ground();
    const Entity noVelocity = Crate({0, 5, 0}), noMass = Crate({3, 1, 0}), noCollider = Crate({6, 1, 0}),
                 floating = Crate({9, 5, 0});
    entities.Remove<BodyVelocity>(noVelocity);
    entities.Remove<BodyMass>(noMass);
    entities.Remove<BodyCollider>(noCollider);
    entities.Add(floating, BodyGravityFactor{0});
    entities.Add(floating, BodyDamping{.Linear = 1});
    for (const Entity body : {noMass, floating}) entities.Set(body, BodyVelocity{-Up * 2.0f});
    Steps(50);
    EXPECT_EQ(PositionOf(noVelocity).y, 5);
    EXPECT_NEAR(PositionOf(noMass).y, -1, 1e-3f);
    EXPECT_NEAR(PositionOf(noCollider).y, -4, 0.01f);
    EXPECT_NEAR(PositionOf(floating).y, 5 - 2 * (1 - std::exp(-1.0f)), 0.02f);

    entities.Add<BodyVelocity>(noVelocity);
    // The broken pose must not disturb the other bodies, and the broken speed of the next line
    // must not reach that body's own position.
    entities.Edit<LocalTransform>(floating).Position.x = NAN;
    entities.Edit<BodyVelocity>(noCollider).Linear.x = NAN;
    Steps(100);
    EXPECT_NEAR(PositionOf(noVelocity).y, 0.5f, 0.01f);
    EXPECT_EQ(PositionOf(noCollider).x, 6);
}

// Speed and rotation are set anew before each step, as a system that drives a car would do. 500
// steps at 16.667 m/s make 166.67 m, and the buffer holds the pose one step, or 0.333 m, behind.
TEST_F(EntityBodies, StartFromWhatSystemsWroteAndKeepTheOldPose) {
    Ground();
    const Entity car = Moving(Up * 0.5f, {.Shape = PhysicsShape::Box({2, 1, 4}), .Friction = 0}, 1500);
    entities.Add<BodyInterpolationBuffer>(car);
    for (int step = 0; step < 500; ++step) {
        entities.Edit<BodyVelocity>(car).Linear.z = 16.667f;
        entities.Edit<LocalTransform>(car).Rotation = Identity;
        Steps(1);
    }
    EXPECT_THAT(PositionOf(car), IsNear(Vec3(0, 0.5f, 166.67f), 0.02f));
    EXPECT_NEAR(entities.Get<BodyInterpolationBuffer>(car).PreviousTransform.Position.z, 166.67f - 0.333f, 0.02f);
    EXPECT_NEAR(physics.StepTime(), 10, 1e-4);
    EXPECT_EQ(physics.StepLength(), 0.02f);

    const OldPoseSystem& watcher = *world.CreateSystem<OldPoseSystem>();
    // The watcher runs after the solver but before its results are written, so it must see this 9,
    // while the pose read after the step is already lower.
    entities.Edit<LocalTransform>(car).Position.y = 9;
    Steps(1);
    EXPECT_EQ(watcher.Height, 9);
    const float height = PositionOf(car).y;
    EXPECT_LT(height, 9);
    // With this record in the world the frames go on, but the bodies have to stay where they are.
    entities.Create(PhysicsStep{.Simulation = PhysicsStep::Kind::None});
    Steps(5);
    EXPECT_EQ(PositionOf(car).y, height);
}

// The box is shifted and turned inside its body, so the body's origin swings around the mass
// centre at (1, 0, 0). The step must agree with the free functions on that, not just add speed
// times time to the position.
TEST_F(EntityBodies, TurnAsTheFunctionsOfTheirRecordsSay) {
    entities.Create(PhysicsStep{.Gravity = Zero});
    const Entity body = Moving(Zero, {PhysicsShape::Box({1, 2, 3}, {{1, 0, 0}, FromEuler({10, 20, 30})})}, 5);
    LocalTransform& place = entities.Edit<LocalTransform>(body);
    place.Rotation = AngleAxis(70, Up);
    const BodyMass mass = entities.Get<BodyMass>(body);
    EXPECT_THAT(mass.Frame.Position, IsNear(Vec3(1, 0, 0), 1e-5f));
    BodyVelocity velocity;
    const Vec3 point(0, 1, 2);
    ApplyImpulse(velocity, mass, place, Right * 5.0f, point);
    // 5 on 5 kg gives 1 m/s at the mass centre; what the point has beyond that comes from the
    // spin.
    EXPECT_GT(VelocityAt(velocity, mass, place, point).x, 1.5f);
    entities.Set(body, velocity);
    const RigidTransform expected = Integrated({place.Position, place.Rotation}, velocity, mass, 0.02f);
    Steps(1);
    EXPECT_THAT(PositionOf(body), IsNear(expected.Position, 1e-4f));
    EXPECT_THAT(entities.Get<LocalTransform>(body).Forward(), IsNear(expected.Rotation * Forward, 1e-4f));
}

TEST_F(EntityBodies, DoNotTipOverAboutLockedAxes) {
    Ground();
    const Entity person = Moving(Up * 0.9f, {PhysicsShape::Capsule(0.3f, 1.8f)}, 80);
    // Keeps only the y part. An inverse inertia of zero means that no torque can turn the body
    // about that axis, so friction at the feet can't tip it over.
    entities.Edit<BodyMass>(person).InverseInertia *= Up;
    entities.Edit<BodyVelocity>(person).Linear = Right * 5.0f;
    Steps(100);
    EXPECT_THAT(entities.Get<LocalTransform>(person).Up(), IsNear(Up, 1e-4f));
}

// The crate asks and the ground doesn't, yet one asking side is enough; the other crate's contact
// isn't listed. Each step the ground holds up 1500 kg, an impulse of 1500 * 9.81 * 0.02 = 294. It
// is reported as one point in the middle of the face, and also while the crate sleeps.
TEST_F(EntityBodies, RaiseContactsIfOneColliderAsks) {
    const Entity ground = Ground();
    Crate({5, 0.5f, 0});
    const Entity crate =
        Moving({0, 0.5f, 2}, {.Shape = PhysicsShape::Box(Vec3(1)), .Response = CollisionResponse::RaisesContacts}, 1500);
    for (const int steps : {10, 100}) {  // awake, and asleep
        Steps(steps);
        ASSERT_EQ(physics.Contacts().size(), 1u);
        const BodyContact& contact = physics.Contacts()[0];
        EXPECT_EQ(std::pair(contact.A, contact.B), std::pair(crate, ground));
        EXPECT_NEAR(contact.Impulse, 294, 294 * 0.05f);
        EXPECT_THAT(contact.Normal, IsNear(Up, 1e-4f));
        EXPECT_THAT(contact.Point, IsNear(Vec3(0, 0, 2), 0.01f));
    }
}

// The letters spell what each listener was told, step by step: e for enter, s for stay, x for
// exit. The events name the other entity, so what the trigger hears of the crossing crate is filed
// under the crate, and what the crate hears under the trigger.
TEST_F(EntityBodies, TriggersListWhoComesStaysAndGoes) {
    entities.Create(PhysicsStep{.Gravity = Zero});
    const Entity trigger = Standing(Zero, {PhysicsShape::Box(Vec3(1)), {.CollidesWith = 1}, 0, CollisionResponse::Trigger});
    const Entity crossing = Crate({-1.55f, 0, 0}), doomed = Crate({0, 0.9f, 0}), parked = Crate({0, -0.9f, 0});
    // Lies inside the trigger all the time, but its category 2 isn't in the trigger's mask of 1.
    const Entity stranger = Moving(Zero, {PhysicsShape::Sphere(0.1f), {.BelongsTo = 2, .CollidesWith = 1 << 5}});
    // The crates belong to 1 and collide with 2 only, so they pass through one another.
    for (const Entity body : {crossing, doomed, parked}) entities.Edit<BodyCollider>(body).Filter = {1, 2};
    for (const Entity listener : {trigger, crossing}) entities.Add<StatefulTriggerEvent>(listener);
    // 0.1 m a step from -1.55: the boxes overlap while the distance is below 1 m, from -0.95 to
    // 0.95. That makes 20 steps, one e and 19 s.
    entities.Edit<BodyVelocity>(crossing).Linear = Right * 5.0f;

    std::map<Entity, std::string> letters;
    for (int step = 0; step < 50; ++step) {
        // Three steps have run by then, giving e, s, s. Neither destroying nor parking a body may
        // swallow its x.
        if (step == 3) entities.Destroy(doomed);
        if (step == 40) Park(parked);
        Steps(1);
        for (const Entity listener : {trigger, crossing}) {
            for (const StatefulTriggerEvent& event : entities.Get<StatefulTriggerEvent>(listener))
                letters[event.Other] += "esx"[static_cast<int>(event.State)];
        }
    }
    EXPECT_THAT(letters[crossing], MatchesRegex("es{19}x"));
    EXPECT_EQ(letters[trigger], letters[crossing]);
    EXPECT_EQ(letters[doomed], "essx");
    EXPECT_THAT(letters[parked], MatchesRegex("es{39}x"));
    EXPECT_EQ(letters[stranger], "");
}

// The casts go from 5 m down to -5 m, so a fraction is a tenth of the way in metres. The sphere's
// top at 3.5 gives 0.15, and the lying cylinder stops 0.4 m above the ground, at 0.46.
TEST_F(EntityBodies, AreFoundByCategoryUnlessParked) {
    const Entity ground = Standing(Zero, {PhysicsShape::Plane(), {.BelongsTo = 1}});
    const Entity car = Moving(Up * 0.5f, {PhysicsShape::Box(Vec3(1)), {.BelongsTo = 1 << 14}});
    Standing(Up * 3.0f, {.Shape = PhysicsShape::Sphere(0.5f), .Response = CollisionResponse::Trigger});
    Steps(5);
    const Vec3 above(0, 5, 0), below(0, -5, 0);
    EXPECT_EQ(physics.CastRay(above, below)->Body, car);
    EXPECT_EQ(physics.CastRay(above, below, {{1, 1}})->Body, ground);
    EXPECT_NEAR(physics.CastRay(above, below, {.Triggers = true})->Fraction, 0.15f, 1e-4f);
    const auto wheel = physics.CastShape(PhysicsShape::Cylinder(0.4f, 0.2f), AngleAxis(90, Forward), above, below, {{1, 1}});
    EXPECT_NEAR(wheel->Fraction, 0.46f, 1e-4f);
    EXPECT_THAT(wheel->Normal, IsNear(Up, 1e-4f));
    // Begins inside the car: the box reaches down to 0.7, the car up to 1. Such a cast has to
    // report a hit at its very start.
    EXPECT_EQ(physics.CastShape(PhysicsShape::Box(Vec3(1)), Identity, Up * 1.2f, above)->Fraction, 0);

    Park(car);
    entities.Edit<LocalTransform>(car).Position.y = 2;
    Steps(10);
    EXPECT_EQ(physics.CastRay(above, below)->Body, ground);
    EXPECT_EQ(PositionOf(car).y, 2);
    Park(car, false);
    Steps(50);
    EXPECT_NEAR(physics.CastRay(above, below)->Point.y, 1, 0.01f);
}

// Each count gets a world of its own with the same heap. Equal hashes mean that no result depends
// on which thread finished first.
TEST_F(EntityBodies, AHeapIsTheSameWithAnyNumberOfThreads) {
    std::vector<uint64_t> hashes;
    for (const int count : {1, 3, 8}) {
        Workers::Shared().SetCount(count);
        Yard yard;
        yard.Heap(400);
        yard.Steps(30);
        hashes.push_back(WorldHash::Of(yard.entities).Total);
    }
    EXPECT_THAT(hashes, testing::Each(hashes[0]));
}

TEST_F(EntityBodies, CastsFromAllCoresGiveWhatOneGives) {
    Heap(200);
    std::vector<Solid> posts;
    for (int i = 0; i < 100; ++i) posts.push_back({.Center = Vec3(i % 10, 2, i / 10) * 1.5f, .Half = Vec3(0.2f)});
    Standing(Zero, {PhysicsShape::Solids(posts)});
    Steps(1);
    constexpr int Parts = 100, Each = 200;
    const auto castAll = [&](int count) {
        Workers::Shared().SetCount(count);
        std::vector<std::pair<Entity, float>> found(Parts * Each);
        Workers::Shared().Run(Parts, [&](int part) {
            for (int i = 0; i < Each; ++i) {
                // The way ends at y = -1, below the ground plane, so there is a hit for each cast
                // and it can be read without a check.
                const Vec3 from(part * 0.15f, 6, i * 0.07f), to = from + Vec3(1, -7, 2);
                const auto hit =
                    i % 4 ? physics.CastRay(from, to) : physics.CastShape(PhysicsShape::Box(Vec3(0.3f)), Identity, from, to);
                // Each part writes to its own 200 places only, so the threads need no lock.
                found[part * Each + i] = {hit->Body, hit->Fraction};
            }
        });
        return found;
    };
    const auto together = castAll(8);
    EXPECT_TRUE(together == castAll(1));
}

// The first round isn't counted, since it may allocate storage that is kept for later. After the
// second come ten more with 1000 crates each, so the allowance of 50,000 bytes is 5 bytes per
// crate: even one small block lost for each would exceed it.
TEST_F(EntityBodies, LeaveNoMemoryBehind) {
    Workers::Shared().SetCount(1);
    Ground();
    const auto comeAndGo = [&] {
        std::vector<Entity> crates;
        for (int i = 0; i < 1000; ++i) crates.push_back(Crate(Vec3(i % 40 * 1.01f, 0.5f, i / 40 * 2)));
        Steps(2);
        entities.Destroy(crates);
        // One more step after the crates are gone, so that physics can let go of them before the
        // memory is read.
        Steps(1);
        return mallinfo2().uordblks;
    };
    comeAndGo();
    const size_t before = comeAndGo();
    for (int round = 0; round < 9; ++round) comeAndGo();
    EXPECT_LT(comeAndGo(), before + 50'000);
}

// The cart's scale of 2 doubles its parts and their offsets: boxes of 2 m, centred at 2 m to
// either side and 1 m below. Their undersides are 2 m below the cart, so it rests at y = 2. Both
// parts must become one body, or Single would not fit.
TEST_F(EntityBodies, AreBakedAndComeAndGoWithTheirScene) {
    Stage stage(StageMode::Editing);
    stage.Create("ground").Add<PhysicsShapeAuthoring>().type = ShapeType::Plane;
    SceneObject& cart = stage.Create("cart");
    cart.SetPosition({0, 5, 0});
    cart.SetLocalScale(Vec3(2));
    cart.Add<PhysicsBodyAuthoring>().mass = 10;
    for (const float x : {-1.0f, 1.0f}) {
        SceneObject& part = stage.Create("part", &cart);
        part.SetLocalPosition({x, -0.5f, 0});
        part.Add<PhysicsShapeAuthoring>();
    }
    const auto scene = LoadBaked(entities, Bake(stage.ActiveScene().Roots()));
    UpdateSections(entities);
    Steps(100);
    const Entity body = Query<Present<BodyVelocity>>(entities).Single();
    EXPECT_THAT(PositionOf(body), IsNear(Vec3(0, 2, 0), 0.01f));
    EXPECT_THAT(entities.Get<BodyMass>(body).Frame.Position, IsNear(Vec3(0, -1, 0), 1e-4f));
    EXPECT_EQ(physics.CastRay({2, 9, 0}, {2, -1, 0})->Body, body);
    // At x = 0 the ray passes through the gap between the parts, which reaches from -1 to 1, and
    // hits the ground.
    EXPECT_EQ(physics.CastRay({0, 9, 0}, {0, -1, 0})->Body, Query<Present<StaticBodyTag>>(entities).Single());

    UnloadBaked(entities, scene);
    UpdateSections(entities);
    Steps(1);
    // The ground came from the same baked scene, so nothing at all may be left to hit.
    EXPECT_FALSE(physics.CastRay({2, 9, 0}, {2, -1, 0}));
}

}  // namespace
}  // namespace engine
