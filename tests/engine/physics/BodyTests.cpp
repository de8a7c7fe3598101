/*
 * Drops, throws, stacks and pushes rigid bodies in a test stage, then checks where they end up,
 * how fast they move and whether they sleep. The helpers of TestYard put colliders and bodies into
 * the stage; Run then lets seconds pass and Steps lets single physics steps pass. A step lasts
 * 0.02 s, and many expected numbers rest on that: at 200 m/s a body covers 4 m in one step. Tests
 * that use one spot for several cases destroy what they made before the next case, so that
 * leftovers can't touch the new bodies.
 */
#include "engine/base/Random.h"
#include "engine/physics/Joint.h"
#include "engine/physics/Queries.h"
#include "engine/physics/ScenePhysics.h"
#include "engine/physics/WheelCollider.h"
#include "tests/engine/physics/TestYard.h"
#include "tests/engine/scene/TestContent.h"

namespace engine {
namespace {

struct Bodies : TestYard {};

// From 10.5 m a body falls 4.9 m in the first second and lands after about 1.43 s, so the 3.5 s in
// all leave two seconds to settle and fall asleep. The four shapes differ, but the centre of each
// comes to rest 0.5 m above the ground.
TEST_F(Bodies, FallAndComeToRestOnEveryKindOfGround) {
    // Functions rather than colliders, so that a ground comes into being only when its turn comes
    // and the one before it is gone.
    const std::function<Collider&()> grounds[] = {
        [&]() -> Collider& { return Ground(); }, [&]() -> Collider& { return Put<PlaneCollider>(Zero); },
        [&]() -> Collider& {
            auto& mesh = Put<MeshCollider>(Zero);
            mesh.SetMesh(FloorMesh(20, 10));
            return mesh;
        },
        [&]() -> Collider& {
            auto& list = Put<SolidsCollider>(Zero);
            // The two solids meet at x = 0, right under the crate, which must rest on the seam.
            // Their tops lie at -1 + 1 = 0, level with the other grounds.
            list.SetSolids({{.Center = {-5, -1, 0}, .Half = {5, 1, 9}}, {.Center = {5, -1, 0}, .Half = {5, 1, 9}}});
            return list;
        }};
    for (const auto& makeGround : grounds) {
        Collider& ground = makeGround();
        SCOPED_TRACE(ground.Type().Name);
        auto& hull = Put<MeshCollider>({3, 10.5f, 3});
        hull.SetMesh(CubeMesh(1));
        auto& capsule = Put<CapsuleCollider>({-3, 10.5f, 0});
        capsule.SetHeight(2);
        // Laid on its side, since a standing capsule 2 m high would rest with its centre at 1 m.
        capsule.Owner().SetRotation(AngleAxis(90, Right));
        RigidBody* const bodies[] = {&Crate({0, 10.5f, 0}), &Ball({3, 10.5f, 0}, 0.5f), &hull.Owner().Add<RigidBody>(),
                                     &capsule.Owner().Add<RigidBody>()};
        Run(1);
        // Adding up fifty steps of growing speed gives about 5.0 m instead of the exact 4.905 m,
        // hence the 3 %.
        for (const RigidBody* body : bodies) EXPECT_NEAR(10.5f - body->Owner().Position().y, 4.9f, 4.9f * 0.03f);
        Run(2.5f);
        EXPECT_THAT(bodies[0]->Owner().Position(), IsNear(Vec3(0, 0.5f, 0), 0.02f));
        for (RigidBody* body : bodies) {
            EXPECT_NEAR(body->Owner().Position().y, 0.5f, 0.005f) << body->Name();
            EXPECT_TRUE(body->IsSleeping()) << body->Name();
        }
        // The bodies sleep by now, so losing the ground has to wake them. Half a second of free
        // fall is 1.2 m, more than the 0.5 m they need to get below zero.
        DestroyNow(&ground.Owner());
        Run(0.5f);
        for (RigidBody* body : bodies) {
            EXPECT_LT(body->Owner().Position().y, 0) << "wakes when the ground goes";
            DestroyNow(&body->Owner());
        }
    }
}

// Waking the top box once a second for 20 s keeps sleep from hiding a slow drift of the stack; the
// other 40 s let it fall asleep. Ten boxes of 1 m put the centre of the top one at 9.5 m.
TEST_F(Bodies, TenStackedBoxesStandForAMinuteEvenAwake) {
    Ground();
    RigidBody* top = nullptr;
    for (int i = 0; i < 10; ++i) top = &Crate({0, 0.5f + i, 0});
    for (int second = 0; second < 60; ++second) {
        if (second < 20) top->WakeUp();
        Run(1);
    }
    EXPECT_THAT(top->Owner().Position(), IsNear(Vec3(0, 9.5f, 0), 0.03f));
    EXPECT_TRUE(top->IsSleeping());
}

// The upper crate weighs a hundred times as much as the lower one and stands 0.1 m off its centre.
// If the contacts gave way under such a ratio, it would sink or slide by more than the 2 cm
// allowed.
TEST_F(Bodies, ALightOneCarriesAHeavyOne) {
    Ground();
    Crate({0, 0.5f, 0});
    RigidBody& heavy = Crate({0.1f, 1.5f, 0});
    heavy.SetMass(100);
    Run(5);
    EXPECT_THAT(heavy.Position(), IsNear(Vec3(0.1f, 1.5f, 0), 0.02f));
    EXPECT_TRUE(heavy.IsSleeping());
}

// At 4 m a step a body could be before the wall in one step and behind it in the next without ever
// touching it. Odd rounds shoot at a block 0.1 m thick, even ones at a sheet of triangles that has
// no thickness at all.
TEST_F(Bodies, NeverPassAWall) {
    Block({0, 0, 20}, {200, 200, 0.1f});
    auto& sheet = Put<MeshCollider>({0, 0, -20});
    sheet.SetMesh(FloorMesh(200, 3));
    sheet.Owner().SetRotation(AngleAxis(90, Right));
    // The fixed seed gives the same shots in each run, so a failing round can be repeated by its
    // number.
    RandomGenerator random(1);
    for (int i = 0; i < 60; ++i) {
        const float size = random.NextFloat(0.02f, 0.5f), side = i % 2 ? 1 : -1;
        const Vec3 start(0, 0, random.NextFloat(-4, 4));
        RigidBody& body = i % 3 ? Ball(start, size) : Crate(start, Vec3(size));
        body.SetRotation(FromEuler(Vec3(i * 7, i * 11, 0)));
        body.SetUsesGravity(false);
        // The first 30 shots go straight ahead, the later ones up to 40 degrees aside. Even then
        // twelve steps cover some 36 m towards the wall, more than the 24 m of the longest way.
        body.SetVelocity(AngleAxis(i < 30 ? 0 : random.NextFloat(-40, 40), Up) * Forward * (200 * side));
        Steps(12);
        // The centre may pass the surface by 1 cm at most: the block's face is at 20 - 0.05 =
        // 19.95, while the sheet is at 20, which adds the 0.05 for the negative side.
        EXPECT_LT(body.Position().z * side, 19.96f + (side < 0) * 0.05f) << i;
        // Only balls shot straight have a known resting place, one radius before the surface. A
        // crate arrives turned, so its distance depends on the corner that hits first.
        if (i < 30 && i % 3) {
            EXPECT_THAT(body.Position(), IsNear(Vec3(0, 0, side > 0 ? 19.95f - size : size - 20), 0.01f)) << i;
        }
        DestroyNow(&body.Owner());
    }
}

// The room is the inside of a static cube mesh with walls at 5 m, and the bodies start in its
// middle. Up to 150 m/s along an axis is 3 m a step, a hundred times the thickness of the plate,
// and bouncing off the walls sets the things spinning.
TEST_F(Bodies, ThatAreThinAndSpinStayInARoomOfTriangles) {
    Put<MeshCollider>(Zero).SetMesh(CubeMesh(10));
    RandomGenerator random(3);
    const auto within = [&](float most) {
        return Vec3{random.NextFloat(-most, most), random.NextFloat(-most, most), random.NextFloat(-most, most)};
    };
    for (int i = 0; i < 60; ++i) {
        SceneObject& thing = stage.Create("thing");
        if (i % 3 == 0) thing.Add<BoxCollider>().SetSize({0.03f, 0.6f, 0.3f});
        if (i % 3 == 1) thing.Add<CapsuleCollider>().SetRadius(0.04f);
        if (i % 3 == 2) thing.Add<MeshCollider>().SetMesh(CubeMesh(0.2f));
        thing.SetRotation(FromEuler(within(180)));
        thing.Add<RigidBody>().SetVelocity(within(150));
        Steps(30);
        const Vec3 place = thing.Position();
        EXPECT_LT(std::max({std::abs(place.x), std::abs(place.y), std::abs(place.z)}), 5) << i;
        DestroyNow(&thing);
    }
}

// Hit and wall fall into one step: the heavy ball needs less than 2 m to reach the light one,
// which has only 0.35 m left to the wall. Stopping the heavy ball alone isn't enough, as the speed
// it hands on must be held back by the wall too.
TEST_F(Bodies, AreNotKnockedThroughAWallNorStoppedByWhatTheyPass) {
    Block({0, 0, 1.5f}, {10, 10, 0.1f});
    // The third ball flies past the edge of the wall, which ends at x = 5: 5.15 - 0.1 leaves a gap
    // of 0.05 m. Its speed is compared exactly, so even a slight brush would show.
    RigidBody &light = Ball({0, 0, 1}, 0.1f), &heavy = Ball({0, 0, -1}, 0.1f), &passing = Ball({5.15f, 0, -1}, 0.1f);
    heavy.SetMass(3);
    ScenePhysics::SetGravity(Zero);
    for (RigidBody* body : {&heavy, &passing}) body->SetVelocity(Forward * 200.0f);
    Steps(10);
    EXPECT_LT(light.Position().z, 1.45f);
    EXPECT_EQ(passing.Velocity(), Forward * 200.0f);
}

// Without friction a crate at 5 m/s gets 20 m far in 4 s. Catching on an inner edge between two
// blocks or two triangles would slow it, turn it or lift it, and it would miss that place.
TEST_F(Bodies, SlideOverTheSeamsOfAFloor) {
    for (int i = 0; i < 12; ++i) Block({0, -0.5f, i * 2}, {2, 1, 2}).SetFriction(0);
    auto& mesh = Put<MeshCollider>({30, 0, 10});
    mesh.SetMesh(FloorMesh(30, 15));
    mesh.SetFriction(0);
    for (const float x : {0.0f, 30.0f}) {
        RigidBody& crate = Crate({x, 0.5f, 0});
        Run(0.3f);
        crate.SetVelocity(Forward * 5.0f);
        Run(4);
        EXPECT_THAT(crate.Position(), IsNear(Vec3(x, 0.5f, 20), 0.1f));
    }
}

// The bus is 2.6 m wide around x = -1, so its right side reaches x = 0.3, just over the fold at x
// = 0 where the road begins to drop. Touching the fold and the corners ahead must not push it
// aside or hold it up.
TEST_F(Bodies, SlideAlongARoadWhoseSideFallsAway) {
    CollisionMesh road = FloorMesh(60, 20);  // its cells are 3 m wide
    for (Vec3& corner : road.Vertices) corner.y = -0.03f * std::max(corner.x, 0.0f);
    auto& mesh = Put<MeshCollider>(Zero);
    mesh.SetMesh(road);
    mesh.SetFriction(0);
    RigidBody& bus = Crate({-1, 1.5f, -5.8f}, {2.6f, 3, 11.5f});  // its nose is just before a row of corners
    Run(0.3f);
    for (int i = 0; i < 100; ++i) {  // its driver creeps on, whatever holds him up, and the nose dives a little
        // The vertical speed is passed on unchanged so that gravity and the road still decide it.
        // A hundred steps at 0.1 m/s make 0.2 m, from -5.8 to -5.6.
        bus.SetVelocity(Forward * 0.1f + Up * bus.Velocity().y);
        bus.SetAngularVelocity(Right * 0.03f);
        Steps(1);
    }
    EXPECT_THAT(bus.Position(), IsNear(Vec3(-1, 1.5f, -5.6f), 0.01f));
}

// As a car does whose springs give way there: its bumper digs into the ground.
TEST_F(Bodies, GoStraightOnAtTheFootOfASlope) {
    for (const float tile : {-30.0f, 30.0f}) {  // the slope begins 6 m before the second one
        CollisionMesh hill = FloorMesh(60, 20);
        // Adding the tile's own position turns the corner into a place in the world, so both
        // meshes describe one slope that starts at z = -6. At their common edge, z = 0, both give
        // 0.23 * 6 = 1.38 m.
        for (Vec3& corner : hill.Vertices) corner.y = 0.23f * std::max(corner.z + tile + 6, 0.0f);
        auto& mesh = Put<MeshCollider>({0, 0, tile});
        mesh.SetMesh(hill);
        mesh.SetFriction(0);
    }
    for (const float speed : {16.0f, 25.0f, 33.0f}) {
        SCOPED_TRACE(speed);
        RigidBody& car = Crate({0.4f, 0.8f, -16}, {1.8f, 1.2f, 4.6f});
        car.SetVelocity(Forward * speed);
        // Time for 24 m at full speed, which would end at z = 8. The limits below leave room for
        // what the climb and the kink cost, but not for a car that gets stuck or is thrown
        // sideways.
        Run(24 / speed);
        EXPECT_GT(car.Position().z, 5);
        EXPECT_NEAR(car.Position().x, 0.4f, 0.1f);
        EXPECT_GT(Length(car.Velocity()), speed * 0.75f);
        DestroyNow(&car.Owner());
    }
}

// Two steps run after a single call, so a Force that lasted longer than one step would show up as
// double speed. For 10 N on 4 kg the step gives 10 / 4 * 0.02 = 0.05 m/s, and an Impulse of 10
// gives 2.5 m/s.
TEST_F(Bodies, AnswerForcesByTheirMass) {
    ScenePhysics::SetGravity(Zero);
    const struct {
        ForceMode Mode;
        float Speed;
    } cases[] = {{ForceMode::Force, 0.05f},
                 {ForceMode::Impulse, 2.5f},
                 {ForceMode::Acceleration, 0.2f},
                 {ForceMode::VelocityChange, 10}};
    for (const auto& [mode, speed] : cases) {
        RigidBody& crate = Crate(Zero);
        crate.SetMass(4);
        crate.SetAngularDrag(0);
        crate.AddForce(Right * 10.0f, mode);
        crate.AddTorque(Up, mode);
        Steps(2);
        EXPECT_THAT(crate.Velocity(), IsNear(Right * speed, 1e-4f));
        const bool weighs = mode == ForceMode::Force || mode == ForceMode::Impulse;
        // The torque is a tenth of the force, hence the division. The inertia of a cube of 1 m is
        // a sixth of its mass, hence the 6, but only for the two modes in which mass counts: an
        // impulse of 1 on 4 kg gives 6 / 4 = 1.5 rad/s.
        EXPECT_THAT(crate.AngularVelocity(), IsNear(Up * (speed / 10 * (weighs ? 6 : 1)), 1e-4f));
        DestroyNow(&crate.Owner());
    }

    RigidBody& crate = Crate(Zero);
    crate.AddForceAt(Forward, Right * 0.5f, ForceMode::Impulse);
    // The push adds 1 m/s to the whole crate and 0.5 * 6 = 3 rad/s of spin, which is another 1.5
    // m/s at half a metre from the centre.
    EXPECT_THAT(crate.VelocityAt(Right * 0.5f), IsNear(Forward * 2.5f, 1e-4f));
    // Must be ignored as a whole, or the speed checked below would be NaN.
    crate.AddForce({NAN, 0, 0});
    // Freezing also has to take away the forward speed and the spin just given. No step ran in
    // between, which is why the rotation can be compared exactly.
    crate.Freeze(Axes::Z, Axes::All);
    crate.AddForce(Right, ForceMode::Impulse);
    crate.SetDrag(1);
    Run(1);
    EXPECT_THAT(crate.Velocity(), IsNear(Right * std::exp(-1.0f), 0.01f));
    EXPECT_EQ(crate.Rotation(), Identity);
}

// Strength fades with the distance to the nearest point of the collider: 3 - 0.5 = 2.5 m is half
// of the radius 5, leaving 5 of 10. The far ball begins at 5.5 m and gets nothing. No step runs,
// so gravity has no part in the speeds.
TEST_F(Bodies, AnExplosionFadesWithDistanceAndLifts) {
    RigidBody &near = Ball({3, 0, 0}, 0.5f), &far = Ball({0, 0, 6}, 0.5f), &lifted = Ball({-3, 0, 0}, 0.5f);
    for (RigidBody* body : {&near, &far}) body->AddExplosionForce(10, Zero, 5, 0, ForceMode::Impulse);
    lifted.AddExplosionForce(10, Zero, 5, 4, ForceMode::Impulse);
    EXPECT_THAT(near.Velocity(), IsNear(Vec3(5, 0, 0), 1e-3f));
    EXPECT_EQ(far.Velocity(), Zero);
    // Lifting by 4 moves the origin of the push to (0, -4, 0), so it points along (-3, 4, 0) / 5.
    // The strength stays 5, since the fading still counts from the real centre.
    EXPECT_THAT(lifted.Velocity(), IsNear(Vec3(-3, 4, 0), 1e-3f));
}

// The body has no collider of its own, so its mass centre is the middle between its two legs: (2,
// 1, 0) in the world, or (2, -1, 0) seen from the body at height 2.
TEST_F(Bodies, ConsistOfTheCollidersBelowThem) {
    Ground();
    RigidBody& table = Put<RigidBody>({0, 2, 0});
    std::vector<BoxCollider*> legs;
    for (const float x : {1.0f, 3.0f}) {
        legs.push_back(&Block({x, 1, 0}, Vec3(1)));
        legs.back()->Owner().SetParent(&table.Owner());
    }
    EXPECT_THAT(table.CenterOfMass(), IsNear(Vec3(2, -1, 0), 1e-4f));
    Run(2);
    // The legs end 0.5 m above the ground at first, so the whole table sinks by just that.
    EXPECT_THAT(table.Owner().Position(), IsNear(Vec3(0, 1.5f, 0), 0.01f));
    EXPECT_EQ(CastRay({3, 5, 0}, -Up)->Collider->AttachedBody(), &table);

    // Destroys the collider alone. The mass centre has to move to the leg that is left without
    // waiting for a step.
    DestroyNow(legs[1]);
    EXPECT_THAT(table.CenterOfMass(), IsNear(Vec3(1, -1, 0), 1e-4f));
    table.SetDetectsCollisions(false);
    EXPECT_EQ(CastRay({1, 5, 0}, -Up)->Object->Name(), "ground");
    // Only the RigidBody goes, while its object and the leg stay. The leg must also forget that
    // collisions were switched off, a setting of the body it belonged to.
    DestroyNow(&table);
    EXPECT_EQ(CastRay({1, 5, 0}, -Up)->Collider, legs[0]) << "it stands by itself now";
}

// Writing to the body reaches queries at once but the object only with the next step, whereas
// writing to the object is seen by the body straight away.
TEST_F(Bodies, HaveAPoseOfTheirOwnAndFollowTheirObject) {
    ScenePhysics::SetGravity(Zero);
    RigidBody& crate = Crate(Zero);
    crate.SetPosition({5, 0, 0});
    EXPECT_EQ(crate.Owner().Position(), Zero);
    EXPECT_TRUE(SphereTouches({5, 0, 0}, 0.1f));
    Steps(1);
    EXPECT_EQ(crate.Owner().Position(), Vec3(5, 0, 0));
    crate.Owner().SetPosition({0, 7, 0});
    EXPECT_EQ(crate.Position(), Vec3(0, 7, 0));

    ScenePhysics::SetStepping(false);
    crate.SetVelocity(Right);
    Steps(5);
    EXPECT_EQ(crate.Position(), Vec3(0, 7, 0));
}

// MovePosition sets a target for the next step, so before that step the platform is still at the
// previous target. The speed follows from the way: 0.02 m in 0.02 s is 1 m/s. The crate sleeps at
// first and must be woken by the moving platform.
TEST_F(Bodies, AKinematicOneMovesWithTheNextStepAndCarriesOthers) {
    RigidBody &platform = Crate(Zero, {4, 1, 4}), &crate = Crate({0, 1, 0});
    platform.SetKinematic(true);
    Run(1.5f);
    ASSERT_TRUE(crate.IsSleeping());
    for (int i = 1; i <= 100; ++i) {
        platform.MovePosition(Vec3(0.02f, 0.01f, 0) * static_cast<float>(i));
        EXPECT_NEAR(platform.Position().x, 0.02f * (i - 1), 1e-5f);
        Steps(1);
    }
    EXPECT_THAT(platform.Velocity(), IsNear(Vec3(1, 0.5f, 0), 1e-3f));
    EXPECT_THAT(crate.Position(), IsNear(Vec3(2, 2, 0), 0.1f));
    // Without new targets the platform has to stay, although its last step left it with a speed.
    Run(1);
    EXPECT_THAT(platform.Owner().Position(), IsNear(Vec3(2, 1, 0), 1e-5f));
}

// One step is enough to reach the target, and the other four must not add to it. Disabling the
// door in between shifts the mass centre from x = 0.5 to 0, which must not be taken for a movement
// of the body.
TEST_F(Bodies, AKinematicOneStandsWhenNobodyMovesIt) {
    RigidBody& lift = Crate(Zero);
    lift.SetKinematic(true);
    BoxCollider& door = Block(Right, Vec3(1));
    door.Owner().SetParent(&lift.Owner());
    lift.MovePosition(Up);
    Steps(1);
    lift.MovePosition(Up * 2.0f);
    door.SetEnabled(false);  // which shifts the centre of mass
    Steps(5);
    EXPECT_THAT(lift.Position(), IsNear(Up * 2.0f, 1e-4f));

    lift.SetKinematic(false);
    lift.SetVelocity(Right);
    // Becoming kinematic has to drop the speed set a line before, as five steps at 1 m/s would
    // carry the lift 0.1 m away.
    lift.SetKinematic(true);
    Steps(5);
    EXPECT_THAT(lift.Position(), IsNear(Up * 2.0f, 1e-4f));
}

// Both crates sleep when the change comes, and the check is on the upper one, which doesn't touch
// the table. So waking must pass from crate to crate. The smallest change lowers the table by 3
// cm, to a height of 1.97 m, hence the limit of 1.98.
TEST_F(Bodies, WakeWhateverHappensToTheirSupport) {
    const std::function<void(BoxCollider&)> changes[] = {
        [](BoxCollider& table) { DestroyNow(&table.Owner()); },
        [](BoxCollider& table) { table.SetEnabled(false); },
        [](BoxCollider& table) { table.Owner().SetActive(false); },
        [](BoxCollider& table) { table.SetTrigger(true); },
        [](BoxCollider& table) {
            // Lowers the top from 0.5 to 0.25 m while the table itself stays in place.
            table.SetSize({4, 0.5f, 4});
        },
        [](BoxCollider& table) { table.SetSize(Vec3(NAN)); },
        [](BoxCollider& table) { table.Owner().SetLocalScale(Zero); },
        [](BoxCollider& table) { table.Owner().SetPosition(Right * 50.0f); },
        [](BoxCollider& table) { table.Owner().SetPosition(Up * -0.03f); },
        [](BoxCollider& table) { table.Owner().SetRotation(AngleAxis(-30, Forward)); },
        [&](BoxCollider& table) { table.Ignore(*stage.Find("crate")->Get<Collider>()); }};
    enum class Table { Standing, Kinematic, Frozen };
    for (const Table kind : {Table::Standing, Table::Kinematic, Table::Frozen}) {
        for (size_t i = 0; i < std::size(changes); ++i) {
            BoxCollider& table = Block(Zero, {4, 1, 4});
            // A Ref, because the first change destroys the object before the clean-up below asks
            // for it.
            const Ref<SceneObject> object = table.Owner();
            if (kind != Table::Standing) object->Add<RigidBody>().Freeze(Axes::All, Axes::All);
            if (kind == Table::Kinematic) object->Get<RigidBody>()->SetKinematic(true);
            RigidBody &below = Crate({1.4f, 1, 0}), &above = Crate({1.4f, 2, 0});
            Run(1);
            ASSERT_TRUE(above.IsSleeping());
            changes[i](table);
            Run(0.2f);
            EXPECT_LT(above.Position().y, 1.98f) << "table " << static_cast<int>(kind) << ", change " << i;
            for (SceneObject* made : {object.Get(), &below.Owner(), &above.Owner()}) DestroyNow(made);
        }
    }
}

// The second crate stands on the abused one from the start, so a bad number could spread to it
// through their contact.
TEST_F(Bodies, SurviveNumbersThatMakeNoSense) {
    Ground();
    const std::function<void(RigidBody&, float)> abuses[] = {
        [](RigidBody& body, float bad) { body.SetMass(bad); },
        [](RigidBody& body, float bad) { body.SetDrag(bad), body.SetAngularDrag(bad); },
        [](RigidBody& body, float bad) { body.SetCenterOfMass(Vec3(bad)); },
        [](RigidBody& body, float bad) { body.SetVelocity(Vec3(bad)), body.SetAngularVelocity(Vec3(bad)); },
        [](RigidBody& body, float bad) { body.SetPosition(Vec3(bad)), body.MoveRotation(Quat(bad, 0, 0, 0)); },
        [](RigidBody& body, float bad) { body.AddExplosionForce(bad, body.Position(), bad, bad); },
        [](RigidBody& body, float bad) { body.Owner().Get<BoxCollider>()->SetSize(Vec3(bad)); },
        [](RigidBody& body, float bad) {
            body.Owner().Get<BoxCollider>()->SetSize({1, bad, 1});
        },
        [](RigidBody& body, float bad) { body.Owner().Get<BoxCollider>()->SetFriction(bad); },
        [](RigidBody& body, float bad) { body.Owner().Add<Joint>().SetAnchor(Vec3(bad)); },
        [](RigidBody& body, float bad) { body.Owner().Add<Joint>().SetLimits(Vec3(bad), Vec3(bad)); },
        [](RigidBody& body, float bad) { body.Owner().Add<Joint>().SetFriction(bad); },
        [](RigidBody& body, float bad) { body.Owner().Add<WheelCollider>().SetSuspension(1, bad, bad); },
        [](RigidBody& body, float bad) { body.Owner().Add<WheelCollider>().SetSuspension(bad, 18, 2); },
        [](RigidBody& body, float bad) { body.Owner().Add<WheelCollider>().SetRadius(bad); },
        [](RigidBody& body, float bad) { body.Owner().Add<WheelCollider>().SetGrip(bad); }};
    // Zero matters as much as NaN: it makes masses, sizes and radii by which one can't divide, and
    // a quaternion without length.
    for (const float bad : {NAN, INFINITY, 0.0f, -1.0f}) {
        for (size_t i = 0; i < std::size(abuses); ++i) {
            RigidBody &abused = Crate({0, 0.5f, 0}), &neighbour = Crate({0, 1.5f, 0});
            Steps(2);
            abuses[i](abused, bad);
            Steps(10);
            for (RigidBody* body : {&abused, &neighbour}) {
                // A comparison with NaN is false, so this also fails for a position that is no
                // number.
                EXPECT_LT(Length(body->Owner().Position()), 100) << bad << ", case " << i;
                DestroyNow(&body->Owner());
            }
        }
    }
}

// Frames of 7 ms don't fit steps of 20 ms, so some frames run no step at all. The object must
// still move evenly by 10 * 0.007 = 0.07 m a frame.
TEST_F(Bodies, AreDrawnBetweenTwoSteps) {
    ScenePhysics::SetGravity(Zero);
    RigidBody& crate = Crate(Zero);
    crate.SetInterpolates(true);
    crate.SetVelocity(Right * 10.0f);
    Steps(2);
    for (int frame = 0; frame < 30; ++frame) {
        const float before = crate.Owner().Position().x;
        crate.Owner().SetRotation(AngleAxis(frame, Up));  // which must not pull it back
        stage.Frame(0.007f);
        EXPECT_NEAR(crate.Owner().Position().x - before, 0.07f, 1e-3f) << frame;
    }
}

// Two scenes lie at the same place and would push each other's crates if they met. The third is
// far away, where floats are 1/256 m apart, yet its crate must tumble just as the others do, which
// needs a world that counts from its own origin.
TEST_F(Bodies, OfScenesWithOwnWorldsNeverMeet) {
    const Vec3 origins[] = {Zero, Zero, {0, 0, 46'500}};
    std::vector<RigidBody*> crates;
    for (const Vec3& origin : origins) {
        Scene& scene = stage.CreateScene("instance");
        stage.SetActiveScene(scene);
        Block(origin - Up, {20, 2, 20});
        crates.push_back(&Crate(origin + Up * 3.0f));
        crates.back()->Owner().SetRotation(FromEuler({20, 30, 40}));
        // Called after the scene was filled, so bodies that exist already have to move into the
        // new world.
        ScenePhysics::GiveOwnWorld(scene, origin);
    }
    for (int step = 0; step < 150; ++step) {
        Steps(1);
        ASSERT_EQ(crates[0]->Position(), crates[1]->Position());
        // Only the height is compared, since z is rounded coarsely so far out.
        ASSERT_EQ(crates[0]->Position().y, crates[2]->Position().y);
    }
    for (RigidBody* crate : crates) {
        // The ray ends in the centre of the crate and so can't reach the block below. A second hit
        // could only be the crate of another world.
        const auto hits = CastRayAll(crate->Position() + Up * 5.0f, -Up, 5, {.WorldOf = &crate->Owner()});
        ASSERT_EQ(hits.size(), 1u);
        EXPECT_EQ(hits[0].Object, &crate->Owner());
    }
    EXPECT_FALSE(CastRay(Up * 5.0f, -Up));

    Scene& ending = *crates[0]->Owner().GetScene();
    // Taken out of its scene before that one is unloaded, the crate must survive its world and go
    // on in the stage's.
    stage.Keep(crates[0]->Owner());
    stage.UnloadScene(ending);
    stage.EndFrame();
    Run(1);
    EXPECT_LT(crates[0]->Position().y, -3) << "the stage's world has no ground";
}

struct BodiesOfContent : TestContent {
    BodiesOfContent() : TestContent(StageMode::Playing) {}
};

// The solid's top is at 1 + 1 = 2 m, so a crate of 1 m comes to rest at 2.5.
TEST_F(BodiesOfContent, FallOntoIt) {
    Write("Yard.scene", R"(object "houses"
  SolidsCollider
    Solids
      - Center 0 1 0
        Half 2 1 2
object "crate"
  position 0 4 0
  BoxCollider
  RigidBody
    Mass 20
    FrozenRotation All
)");
    ASSERT_TRUE(stage->LoadScene("Yard"));
    for (int frame = 0; frame < 100; ++frame) stage->Frame();
    EXPECT_THAT(stage->Find("crate")->Position(), IsNear(Vec3(0, 2.5f, 0), 0.01f));
}

}  // namespace
}  // namespace engine
