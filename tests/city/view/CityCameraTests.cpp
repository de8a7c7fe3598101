/*
 * A camera is driven frame by frame with simulated keys at 60 frames a second and then asked where
 * it is, what it follows and in which mode. Viewer holds the entities, the input and the camera
 * that each frame brings together.
 */
#include "city/view/CityCamera.h"

#include "city/vehicles/Components.h"
#include "engine/entities/EntityManager.h"
#include "engine/entities/Transforms.h"
#include "engine/input/Input.h"

#include <gtest/gtest.h>

namespace city {
namespace {

struct Viewer {
    EntityManager Entities;
    Input Hands;
    CityCamera Eyes;

    void Frames(int count) {
        for (int i = 0; i < count; ++i) {
            Eyes.Update(Hands, 1 / 60.0f, Entities, {});
            // Ending the input's frame after each update keeps a key press from counting as new in
            // the next one.
            Hands.EndFrame();
        }
    }
    void Press(Key key) {
        Hands.Press(key);
        Frames(1);
        Hands.Release(key);
    }
};

TEST(CityCamera, FliesWhereItLooks) {
    Viewer viewer;
    viewer.Eyes.LookFrom({0, 10, 0}, 90, 0);  // towards x
    viewer.Hands.Press(Key::W);
    viewer.Frames(60);
    const Vec3 there = viewer.Eyes.View(1).Position;
    EXPECT_GT(there.x, 5);
    EXPECT_NEAR(there.z, 0, 0.01f);
    EXPECT_EQ(there.y, 10);

    viewer.Hands.Press(Key::Q);
    // W is still held, so the camera flies on while it sinks for ten seconds.
    viewer.Frames(600);
    EXPECT_GT(viewer.Eyes.View(1).Position.y, 0) << "never into the ground";
}

TEST(CityCamera, FollowsACarUntilItIsGone) {
    Viewer viewer;
    viewer.Eyes.LookFrom({0, 10, -30}, 0, 15);
    // The car to the side is created first, so picking merely the first one would fail.
    viewer.Entities.Create(CarTag(), LocalToWorld{.Position = {25, 0, 0}});
    const Entity car = viewer.Entities.Create(CarTag(), LocalToWorld());
    viewer.Press(Key::F);
    ASSERT_EQ(viewer.Eyes.Followed(), car) << "the one in the middle of the view";
    for (int i = 0; i < 300; ++i) {
        // That is 15 m/s for 5 seconds, which takes the car to z = 75.
        viewer.Entities.Edit<LocalToWorld>(car).Position.z += 0.25f;
        viewer.Frames(1);
    }
    const Vec3 way = viewer.Entities.Get<LocalToWorld>(car).Position - viewer.Eyes.View(1).Position;
    EXPECT_GT(way.z, 5) << "from behind";
    EXPECT_LT(Length(way), 20);

    viewer.Entities.Destroy(car);
    viewer.Frames(1);
    EXPECT_EQ(viewer.Eyes.CurrentMode(), CityCamera::Mode::Fly);
    // The camera was less than 20 behind the car at 75, so it stays beyond 50 if it does not jump
    // back.
    EXPECT_GT(viewer.Eyes.View(1).Position.z, 50) << "and stays where it was";
}

TEST(CityCamera, FollowsCarsByItselfUntilThePersonLetsGo) {
    Viewer viewer;
    viewer.Eyes.FollowCars();
    viewer.Frames(1);  // there is none yet
    const Entity far = viewer.Entities.Create(CarTag(), LocalToWorld{.Position = {0, 0, 200}});
    const Entity behind = viewer.Entities.Create(CarTag(), LocalToWorld{.Position = {0, 0, -20}});
    viewer.Frames(1);
    // The nearer car is chosen although it was created later and stands behind.
    EXPECT_EQ(viewer.Eyes.Followed(), behind);
    viewer.Entities.Destroy(behind);
    viewer.Frames(1);
    EXPECT_EQ(viewer.Eyes.Followed(), far);
    viewer.Press(Key::G);
    // One more frame makes sure that the remaining car is not picked up again by itself.
    viewer.Frames(1);
    EXPECT_EQ(viewer.Eyes.CurrentMode(), CityCamera::Mode::Fly);
}

}  // namespace
}  // namespace city
