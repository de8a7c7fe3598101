/*
 * Gathers a scene's objects and a separate entity world into one wireframe, then checks the counts
 * and the lines of the trigger box. Both worlds need frames before the drawing.
 */
#include "engine/entities/EntityManager.h"
#include "engine/entities/World.h"
#include "engine/physics/Components.h"
#include "engine/physics/Joint.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/physics/Wireframe.h"
#include "tests/engine/physics/TestYard.h"

namespace engine {
namespace {

struct Wireframes : TestYard {};

TEST_F(Wireframes, ShowWhatIsNearOfBothKinds) {
    Put<PlaneCollider>(Zero);
    Crate({0, 0.5f, 0});
    // Far outside the 50 around Up, so it must not be counted.
    Crate({500, 0.5f, 0});
    Ball({3, 3, 0}, 0.5f).Owner().Add<Joint>();
    Steps(3);
    World world;
    world.Entities().Create(LocalToWorld{{0, 9, 0}}, PhysicsWorldIndex{},
                            BodyCollider{.Shape = PhysicsShape::Box(Vec3(2)), .Response = CollisionResponse::Trigger});
    world.Frame(StepSeconds);

    Wireframe frame(Up, 50);
    frame.AddSceneObjects();
    frame.AddEntities(PhysicsWorld::Of(world));
    // The plane, crate, ball and trigger make 4 colliders, and the crate's corners 4 contacts.
    EXPECT_EQ(std::tuple(frame.Colliders, frame.Awake, frame.Contacts, frame.Joints), std::tuple(4, 2, 4, 1));
    for (const Wireframe::Line& line : frame.Lines) {
        if (line.What != Wireframe::Kind::Trigger) continue;
        // Each edge starts at a corner, the square root of 3 from the middle for half sizes of 1.
        EXPECT_NEAR(Distance(line.From, {0, 9, 0}), std::sqrt(3.0f), 1e-4f);
    }
    EXPECT_EQ(std::ranges::count(frame.Lines, Wireframe::Kind::Trigger, &Wireframe::Line::What), 12);
}

}  // namespace
}  // namespace engine
