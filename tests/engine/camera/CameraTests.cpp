#include "engine/camera/VirtualCamera.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

struct Cameras : testing::Test {
    Stage stage;
    SceneObject &target = stage.Create("Target"), &eye = stage.Create("Eye");
    CameraDirector& director = eye.Add<CameraDirector>();

    template <typename T = VirtualCamera>
    T& Follower(const Vec3& offset) {
        T& camera = stage.Create("Camera").Add<T>();
        camera.follow = target;
        camera.offset = offset;
        return camera;
    }
    void Run(float seconds, int framesASecond = 60) {
        for (long frame = std::lround(seconds * framesASecond); frame > 0; --frame) stage.Frame(1.0f / framesASecond);
    }
    float Off(const Vec3& place) const { return Distance(eye.Position(), place); }
};

TEST_F(Cameras, LagAlikeAtAnyFrameRateUntilTheyAreToldToCut) {
    VirtualCamera& camera = Follower({0, 10, 0});
    camera.lookAt = target;
    camera.damping = 1;
    for (const int rate : {20, 144}) {
        target.SetPosition(Zero);
        camera.Cut();
        stage.Frame();
        EXPECT_LT(Off({0, 10, 0}), 1e-4f);
        EXPECT_NEAR(eye.Forward().y, -1, 1e-4f);
        target.SetPosition({10, 0, 0});
        Run(0.5f, rate);
        EXPECT_LT(Off({9, 10, 0}), 0.01f) << rate;
    }
}

TEST_F(Cameras, BlendWithoutAJumpAlsoWhenInterrupted) {
    const SceneCamera& lens = eye.Add<SceneCamera>();
    Follower({0, 0, -4});
    stage.Frame();
    EXPECT_FALSE(director.IsBlending());
    VirtualCamera& aiming = Follower({0, 0, -2});
    aiming.fieldOfView = 30;
    Run(0.2f);
    EXPECT_LT(Off({0, 0, -3}), 0.01f);
    EXPECT_NEAR(lens.fieldOfView, 45, 0.1f);

    aiming.SetEnabled(false);
    stage.Frame();
    EXPECT_LT(Off({0, 0, -3}), 0.02f);
    Run(0.5f);
    EXPECT_LT(Off({0, 0, -4}), 1e-4f);

    aiming.SetEnabled(true);
    aiming.Cut();
    Follower({9, 9, 9}).priority = -1;
    stage.Frame();
    EXPECT_LT(Off({0, 0, -2}), 1e-4f);
}

TEST_F(Cameras, StayBeforeAWall) {
    VirtualCamera& camera = Follower({0, 0, -5});
    camera.turnsWithTarget = true;
    camera.obstacleLayers = 1;
    target.Add<SphereCollider>();
    SceneObject& wall = stage.Create("Wall");
    wall.SetPosition({0, 0, -3});
    wall.Add<BoxCollider>();
    stage.Frame();
    EXPECT_LT(Off({0, 0, -2.3f}), 0.02f);
    target.SetRotation(AngleAxis(90, Up));
    Run(2);
    EXPECT_LT(Off({-5, 0, 0}), 0.01f);
    EXPECT_NEAR(eye.Forward().x, 1, 1e-4f);

    SceneObject& car = stage.Create("Car");
    car.SetPosition({-3, 0, 0});
    car.SetLayer(1);
    car.Add<BoxCollider>();
    auto& body = car.Add<RigidBody>();
    body.SetKinematic(true);
    Run(1);
    EXPECT_LT(Off({-5, 0, 0}), 0.01f);
    car.SetLayer(0);
    Run(0.1f);
    EXPECT_LT(Off({-2.3f, 0, 0}), 0.02f) << "a ferry is scenery that moves";
}

TEST_F(Cameras, KeepTheirDistanceAlongAWall) {
    VirtualCamera& camera = Follower({0.7f, 0, -4});
    camera.turnsWithTarget = true;
    camera.obstacleLayers = 1;
    SceneObject& wall = stage.Create("Wall");
    wall.SetPosition({0.9f, 0, 0});
    wall.Add<BoxCollider>().SetSize({1, 5, 20});
    stage.Frame();
    EXPECT_LT(Off({-0.9f, 0, -4}), 0.25f) << "it looks over the other shoulder, and keeps off";
    SceneObject& second = stage.Create("Second wall");
    second.SetPosition({-0.9f, 0, 0});
    second.Add<BoxCollider>().SetSize({1, 5, 20});
    Run(2);
    EXPECT_LT(Off({0, 0.3f, -4}), 1.5f) << "it looks over the head";
    wall.SetPosition({2.9f, 0, 0});
    Run(10);
    EXPECT_LT(Off({0.7f, 0, -4}), 0.2f);
}

TEST_F(Cameras, DontHopWhenOneTurnsSlowlyAtTheCornerOfAHouse) {
    VirtualCamera& camera = Follower({0.7f, 0, -4});
    camera.turnsWithTarget = true;
    camera.obstacleLayers = 1;
    SceneObject& house = stage.Create("House");
    house.SetPosition({5, 0, 5});
    house.Add<BoxCollider>().SetSize({10, 20, 10});
    house.Add<MeshRenderer>();
    for (const Vec3& place : {Vec3(-1, 0, -0.1f), Vec3(-0.1f, 0, -0.4f), Vec3(0.5f, 0, -0.7f)}) {
        target.SetPosition(place);
        camera.Cut();
        Run(2);
        float farthest = 0;
        for (float heading = 0; heading < 360; heading += 0.5f) {
            target.SetRotation(AngleAxis(heading, Up));
            const Vec3 before = eye.Position();
            stage.Frame();
            farthest = std::max(farthest, Distance(before, eye.Position()));
        }
        EXPECT_LT(farthest, 0.25f) << place.x;
    }
}

TEST_F(Cameras, KeepAPlayerInThePictureWhoHasHisBackToAHouse) {
    const SceneCamera& lens = eye.Add<SceneCamera>();
    VirtualCamera& camera = Follower({0.7f, 0, -4});
    camera.turnsWithTarget = true;
    camera.obstacleLayers = 1;
    SceneObject& house = stage.Create("House");
    house.SetPosition({0, 0, -5.4f});
    house.Add<BoxCollider>().SetSize({20, 20, 10});
    Run(2);
    EXPECT_GT(eye.Position().z, -0.3f) << "what is drawn together with others can't be left out";
    EXPECT_TRUE(lens.leavesOut.empty());
    stage.Create("Storey", &house).Add<MeshRenderer>();
    for (const float degrees : {0.0f, -30.0f}) {  // also when he looks up
        target.SetRotation(FromEuler({degrees, 0, 0}));
        Run(2);
        const Vec3 seen = Conjugate(eye.Rotation()) * (target.Position() - eye.Position());
        EXPECT_LT(std::abs(seen.x), 0.6f * seen.z);
        EXPECT_TRUE(std::ranges::count(lens.leavesOut, &house, &Ref<const SceneObject>::Get));
    }
    target.SetPosition({0, 0, 9});
    Run(2);
    EXPECT_TRUE(lens.leavesOut.empty());
}

TEST_F(Cameras, LeaveOutNoWallBesideOrBeforeAPlayerWhoTurnsInASmallRoom) {
    const SceneCamera& lens = eye.Add<SceneCamera>();
    VirtualCamera& camera = Follower({0.7f, 0, -4});
    camera.turnsWithTarget = true;
    camera.obstacleLayers = 1;
    for (const float side : {0, 90, 180, 270}) {
        SceneObject& wall = stage.Create("Wall");
        wall.SetPositionAndRotation(AngleAxis(side, Up) * Forward * 1.92f, AngleAxis(side, Up));
        wall.Add<BoxCollider>().SetSize({4, 4, 0.16f});
        wall.Add<MeshRenderer>();
    }
    for (const Vec3& place : {Zero, Vec3(0.9f, 0, 0), Vec3(0.9f, 0, -0.9f)}) {
        target.SetPosition(place);
        camera.Cut();
        Run(2);
        for (int degrees = 0; degrees < 360; ++degrees) {
            const Vec3 before = eye.Position();
            target.SetRotation(AngleAxis(static_cast<float>(degrees), Up));
            stage.Frame(1 / 60.0f);
            EXPECT_LT(Distance(before, eye.Position()), 0.2f) << place.x << " " << place.z << ", " << degrees;
            EXPECT_GT(Off(place), 1.3f) << "he fills the picture, " << place.x << " " << place.z << ", " << degrees;
            for (const Ref<const SceneObject>& wall : lens.leavesOut)
                EXPECT_LT(Dot(wall->Forward(), eye.Forward()), -0.3f) << place.x << " " << place.z << ", " << degrees;
        }
    }
}

TEST_F(Cameras, DriveBehindACarAndStayAboveItBeforeAWall) {
    ChaseCamera& camera = Follower<ChaseCamera>({0, 6, -12});
    camera.lookAt = target;
    camera.obstacleLayers = 1;
    target.SetRotation(FromEuler({0, 90, 20}));
    stage.Frame();
    EXPECT_LT(Off({-12, 6, 0}), 0.01f) << "and the horizon stays level";
    target.SetRotation(Identity);
    Run(0.1f);
    EXPECT_GT(Off({0, 6, -12}), 5) << "it comes round smoothly";
    Run(2);
    EXPECT_LT(Off({0, 6, -12}), 0.1f);

    SceneObject& house = stage.Create("House");
    house.SetPosition({0, 5, -8});
    house.Add<BoxCollider>().SetSize({20, 10, 10});
    Run(2);
    EXPECT_NEAR(eye.Position().z, -2.8f, 0.1f);
    EXPECT_GT(eye.Position().y, 2) << "it looks over the roof";
    camera.SuitVehicle({2.4f, 3.5f, 4.6f});
    Run(2);
    EXPECT_GT(eye.Position().y, 4) << "also over that of a lorry";

    SceneObject& post = stage.Create("Gate post");
    post.SetPosition({-1.5f, 5, -3});
    post.Add<BoxCollider>().SetSize({1, 10, 1});
    Run(3);
    EXPECT_GT(eye.Position().x, 0.1f) << "it keeps aside";
    EXPECT_LT(eye.Position().x, 0.6f) << "but not so far that it loses the car";
}

TEST_F(Cameras, SeeACarThatStandsBeforeALorry) {
    constexpr Vec3 Lorry{2.4f, 3.3f, 8};
    constexpr float FromBumper = 3.5f, RoofOfCar = 1.4f;  // metres
    ChaseCamera& camera = Follower<ChaseCamera>({0, 5, -10});
    camera.lookAt = target;
    camera.lookOffset = {0, 1, 3};
    camera.SuitVehicle(Lorry);
    camera.Cut();
    stage.Frame();
    const Vec3 bumper = target.Position() + Forward * (Lorry.z / 2),
               way = bumper + Vec3(0, RoofOfCar, FromBumper) - eye.Position();
    const float overBumper = eye.Position().y + way.y * (bumper.z - eye.Position().z) / way.z;
    EXPECT_GT(overBumper, bumper.y + Lorry.y) << "one looks over its roof";
    EXPECT_GT(Dot(Normalized(target.Position() - Forward * (Lorry.z / 2) - eye.Position()), eye.Forward()), 0.88f)
        << "and sees its rear";
}

TEST_F(Cameras, FollowAWalkerAsIfOnALeash) {
    LeashCamera& camera = Follower<LeashCamera>({0, 6, -9});
    camera.lookAt = target;
    const auto walk = [&](const Vec3& way) {
        for (int frame = 0; frame < 60; ++frame) target.SetPosition(target.Position() + way / 60.0f), stage.Frame(1 / 60.0f);
    };
    walk({0, 0, 6});
    walk({0, 0, -6});
    EXPECT_LT(Off({0, 6, -9}), 0.01f) << "it only turns for who goes to the side";
    walk({6, 0, 0});
    EXPECT_NEAR(ToEuler(eye.Rotation()).y, 12, 3) << "nobody runs in a small circle";
}

// The eye of a LeashCamera behind a walker among houses.
struct BesideHouses : Cameras {
    LeashCamera& camera = Follower<LeashCamera>({0, 6.5f, -8.5f});
    float fastest = 0;  // m/s

    BesideHouses() {
        camera.lookAt = target;
        camera.lookOffset = {0, 1.2f, 1.5f};
        camera.nearest = {0.55f, 1.75f, 0};
        camera.obstacleLayers = 1;
    }
    void Build(const Vec3& middle, const Vec3& size) {
        SceneObject& house = stage.Create("House");
        house.SetPosition(middle);
        house.Add<BoxCollider>().SetSize(size);
    }
    void Walk(const Vec3& way, float degreesASecond = 0) {
        constexpr float Speed = 6, Frame = 1 / 60.0f;
        for (long frames = std::lround(std::max(Length(way) / Speed, 0.5f) / Frame), i = 0; i < frames; ++i) {
            const Vec3 before = eye.Position();
            target.SetPosition(target.Position() + way / static_cast<float>(frames));
            if (degreesASecond != 0) camera.TurnByHand({degreesASecond * Frame, 0});
            stage.Frame(Frame);
            fastest = std::max(fastest, Distance(before, eye.Position()) / Frame);
            ASSERT_FALSE(SphereTouches(eye.Position(), 0.1f))
                << "a wall, " << target.Position().x << " " << target.Position().z;
            ASSERT_FALSE(CastLine(target.Position() + Up * 1.75f, eye.Position())) << "he is behind a wall";
        }
    }
};

TEST_F(BesideHouses, TheEyeGlidesUpToTheShoulderOfWhoHasHisBackToAWall) {
    Build({0, 10, 6}, {60, 20, 10});
    target.SetPosition({0, 0, 0.75f});  // he touches it
    stage.Frame();
    camera.TurnByHand({180, 0});
    Run(2);
    EXPECT_LT(Off(target.Position() + Up * 1.75f), 0.8f);
    EXPECT_LT(eye.Forward().z, -0.95f) << "it looks along the street, and not at the pavement";
    Walk({0, 0, -9});
    EXPECT_GT(Off(target.Position()), 6) << "it backs out again";
    Run(2);
    EXPECT_NEAR(eye.Position().y, 6.5f, 0.2f);
}

TEST_F(BesideHouses, TheEyeStaysBehindWhoHasHisBackToAHouseThatCanBeLeftOut) {
    const SceneCamera& lens = eye.Add<SceneCamera>();
    SceneObject& street = stage.Create("Street");
    street.SetTag("Houses");
    street.Add<StandingShapeCollider>().SetShape(PhysicsShape::Solids({{.Center = {0, 10, 6}, .Half = {30, 10, 5}},
                                                                       {.Center = {20, 10, -14}, .Half = {5, 10, 15}},
                                                                       {.Center = {33, 10, -14}, .Half = {5, 10, 15}}}));
    for (const Vec3& place : {Vec3(0, 0, 0.5f), {14.5f, 0, 0.5f}, {26, 0, -15}}) {  // at a wall, in a corner, in an alley
        target.SetPosition(place);
        camera.Cut();
        Run(2);
        for (int frame = 0; frame < 720; ++frame) {
            const Vec3 before = eye.Position();
            camera.TurnByHand({0.5f, 0});
            stage.Frame(1 / 60.0f);
            const Vec3 seen = Conjugate(eye.Rotation()) * (target.Position() + Up - eye.Position());
            ASSERT_GT(seen.z, 5) << place.x << ", " << frame;
            ASSERT_LT(std::abs(seen.x), 0.5f * seen.z) << place.x << ", " << frame;
            ASSERT_LT(Distance(before, eye.Position()), 0.35f) << "it leaps, " << place.x << ", " << frame;
            ASSERT_TRUE(lens.seesPastHousesTo || !SphereTouches(eye.Position(), 0.1f))
                << "it is in a house that one sees, " << place.x << ", " << frame;
        }
    }
    Walk({0, 0, -40});
    Run(1);
    EXPECT_FALSE(lens.seesPastHousesTo) << "the street is free again";
}

TEST_F(BesideHouses, TheEyeNeverLeapsNorLooksThroughAWall) {
    Build({-6, 10, 20}, {10, 20, 30});
    Build({7, 10, 20}, {10, 20, 30});  // an alley of 3 m
    Build({0, 10, 50}, {60, 20, 10});
    stage.Frame();
    for (const Vec3& way :
         {Vec3(0.5f, 0, 3), {0, 0, 36}, {12, 0, 0}, {-24, 0, 0}, {0, 0, 5.7f}, {12, 0, 0}, {0, 0, -41}, {9, 0, -1}})
        Walk(way);
    EXPECT_LT(fastest, 20);
    for (const Vec3& way : {Vec3(-9, 0, 2), {0, 0, 19}, {0, 0, -6}, {0, 0, 23}}) Walk(way, 180);
    EXPECT_LT(fastest, 80) << "with the mouse it goes round as fast as 30 m/s anyway";
}

TEST_F(BesideHouses, TheEyeGoesBelowABridgeWithWhomItFollows) {
    constexpr float Underside = 5.5f;
    Build({0, Underside + 0.7f, 20}, {60, 1.4f, 10});
    stage.Frame();
    Walk({0, 0, 24});
    EXPECT_LT(eye.Position().y, Underside);
    EXPECT_GT(Off(target.Position()), 6) << "there is room for it below the bridge";
    Walk({0, 0, 30});
    EXPECT_LT(fastest, 20);
    EXPECT_NEAR(eye.Position().y, 6.5f, 0.2f);
}

TEST_F(Cameras, LookUpAndDownByHandAndStayAboveTheGround) {
    LeashCamera& camera = Follower<LeashCamera>({0, 6, -9});
    camera.lookAt = target;
    camera.lookOffset = {0, 1.2f, 1.5f};
    for (const auto& [degrees, lowest, highest, steepest] :
         {std::tuple(500.0f, 1.0f, 2.0f, 0.15f), std::tuple(-500.0f, 9.0f, 11.0f, -0.85f)}) {
        camera.TurnByHand({0, degrees});
        Run(1);
        EXPECT_GT(eye.Position().y, lowest);
        EXPECT_LT(eye.Position().y, highest);
        EXPECT_NEAR(eye.Forward().y, steepest, 0.05f);
    }
}

TEST_F(Cameras, OpenOnlyWallsThatHideThePlayer) {
    SceneCamera& lens = eye.Add<SceneCamera>();
    lens.opensFor = target;
    Follower({0, 10, -9}).lookAt = target;
    SceneObject& house = stage.Create("House");
    house.Add<BoxCollider>().SetSize({4, 10, 4});
    house.SetPosition({3, 5, -4});
    Run(1);
    EXPECT_LT(lens.player.Opening, 0.1f) << "it stands beside the player";
    house.SetPosition({0, 5, -4});
    Run(1);
    EXPECT_GT(lens.player.Opening, 5);
}

TEST_F(Cameras, LookThroughACrateAtAPlayersBack) {
    Follower({0, 0, -5}).obstacleLayers = 1;
    SceneObject& crate = stage.Create("Crate");
    crate.SetPosition({0, 0, -2});
    crate.Add<BoxCollider>();
    stage.Frame();
    EXPECT_LT(Off({0, 0, -1.3f}), 0.02f);
    eye.Add<SceneCamera>().opensFor = target;
    eye.SetTag("MainCamera");
    Run(5);
    EXPECT_LT(Off({0, 0, -5}), 0.02f);
}

TEST_F(Cameras, OrbitOnTheirRingsAndShakeOnlyWithAGain) {
    OrbitCamera& orbit = Follower<OrbitCamera>(Zero);
    CameraNoise& noise = orbit.Owner().Add<CameraNoise>();
    stage.Frame();
    EXPECT_LT(Off({0, 2.3f, -4.5f}), 1e-4f);
    orbit.horizontalAxis = 450, orbit.verticalAxis = 7;
    stage.Frame();
    EXPECT_LT(Off({-2, 6, 0}), 1e-4f);

    noise.amplitudeGain = 1;
    float widest = 0;
    for (int frame = 0; frame < 120; ++frame) stage.Frame(), widest = std::max(widest, Off({-2, 6, 0}));
    EXPECT_TRUE(widest > 0.01f && widest < 0.08f) << widest;
}

}  // namespace
}  // namespace engine
