/*
 * Draws small scenes without a visible window and judges them by the pixels. Most tests are about
 * camera.opensFor: they measure the red of a thing while it is null, set the player, and measure
 * again, to see whether what hides him thins out and everything else stays exactly as it was. Each
 * measuring helper draws a new picture first, so changes to the stage count at once. The meshes,
 * materials and shader pieces registered at the top are the props.
 */
#include "engine/base/Log.h"
#include "engine/base/Screen.h"
#include "engine/render/Effects.h"
#include "engine/render/Marks.h"
#include "engine/render/Portrait.h"
#include "engine/render/Skinning.h"
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"
#include "tests/engine/render/Looking.h"

#include <malloc.h>

namespace engine {
namespace {

// Moves each vertex by _Shift times the first texel of _Factor, before the scale of the object
// applies.
SHADER_PIECE(Shifted, {.Values = {{"_Shift", 3}},
                       .Textures = {"_Factor"},
                       .Reach = 10,
                       .Text = "position += _Shift * texelFetch(_Factor, ivec2(0), 0).x;"});
MATERIAL("Shifted", {.Shader = "Shifted"});
SHADER_PIECE(Broken, {.Text = "no shader text"});
// Red, so that one can still see the thing when its shader piece is left out.
MATERIAL("Broken", {.Tint = Rgb(0xFF0000), .Shader = "Broken"});

Mesh Stranger() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFF0000));
    build.Box({0, 0.9f, 0}, {0.5f, 1.8f, 0.3f});
    Mesh mesh = build.Take();
    // The bone is found as an object of this name, so who wears this mesh gets a child called
    // "Hips".
    mesh.Bones = {{"Hips"}};
    return mesh;
}
MESH("Stranger", Stranger);

Mesh SlimPost() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFF0000));
    build.Cylinder(Zero, {0, 4, 0}, 0.05f, 6);
    return build.Take();
}
MESH("SlimPost", SlimPost);
Mesh RoadLine() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFF0000));
    build.Floor(std::array{Vec2(-5, 0), Vec2(0, 0.1f), Vec2(5, 0), Vec2(5, -0.2f), Vec2(0, -0.1f), Vec2(-5, -0.2f)}, 0);
    build.SetColor(Rgb(0x000000));  // it may be a small part of its street
    for (float x = -5; x < 5; ++x) build.Floor(std::array{Vec2(x, 1), Vec2(x + 1, 1), Vec2(x + 1, 2), Vec2(x, 2)}, 0);
    return build.Take(/*decal=*/1);
}
MESH("RoadLine", RoadLine);
Mesh DoorFrame() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFF0000));
    // A single flat face, 0.1 wide and without any depth.
    build.Panel({-0.05f, 0, 0}, {-0.05f, 4, 0}, {0.05f, 4, 0}, {0.05f, 0, 0});
    return build.Take();
}
MESH("DoorFrame", DoorFrame);
Mesh RedMark() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFF0000));
    build.Floor(std::array{Vec2(-1, -1), Vec2(1, -1), Vec2(1, 1), Vec2(-1, 1)}, 0);
    return build.Take(MarkDecal);
}
MESH("RedMark", RedMark);
Mesh WideRoad() {
    MeshBuilder build;
    build.SetColor(Rgb(0x404040));
    build.Floor(std::array{Vec2(-20, 0), Vec2(20, 0), Vec2(20, 200), Vec2(-20, 200)}, 0);
    return build.Take(/*decal=*/1);
}
MESH("WideRoad", WideRoad);
Mesh Leg() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFF0000));
    // Four times as thick as SlimPost, until the material "Baked" narrows it to a quarter.
    build.Cylinder(Zero, {0, 4, 0}, 0.2f, 6);
    return build.Take();
}
MESH("Leg", Leg);
Mesh RedSlab(Surface surface) {
    MeshBuilder build;
    build.SetColor(Rgb(0xFF0000), surface);
    build.Box({0, 2, 0}, {1, 4, 1});
    return build.Take();
}
Mesh RedWall() {
    MeshBuilder door;
    door.Copy(RedSlab(Surface::Wall), Zero, Identity, 1);
    door.SetColor(Rgb(0xFF0000));
    // The door lies 0.01 before the front of the slab, which is at -0.5, so that the two don't
    // share a plane.
    door.Panel({-0.1f, 0, -0.51f}, {-0.1f, 1.2f, -0.51f}, {0.25f, 1.2f, -0.51f}, {0.25f, 0, -0.51f});
    return door.Take();
}
MESH("RedWall", RedWall);
Mesh RedBonnet() { return RedSlab(Surface::Paint); }
MESH("RedBonnet", RedBonnet);

constexpr Int2 Size{96, 96};

// The strictly strongest of the three. Black and grey count as 'b', so tests that look for red or
// green can't mistake them.
char Hue(const Color& color) { return color.R > color.G && color.R > color.B ? 'r' : color.G > color.B ? 'g' : 'b'; }

class ScenePictures : public Looking {
protected:
    ScenePictures() { camera.aspect = 1; }

    // Of a new picture.
    Color ColorAt(const Vec3& point) {
        renderer.Draw(stage, Size);
        // The viewport counts y from below and the picture counts rows from the top, hence 1 - y.
        // What is read is whatever one sees at that pixel, which may be something nearer than the
        // point.
        const Vec3 seen = camera.ToViewport(point);
        return renderer.Read().At(static_cast<int>(seen.x * Size.x), static_cast<int>((1 - seen.y) * Size.y));
    }
    // Adds up brightness, so it notices a thing that is only fainter. CountRed() takes a pixel as
    // red or not, and misses that as long as red stays the strongest.
    float SumOfRed() {
        renderer.Draw(stage, Size);
        const Picture picture = renderer.Read();
        float red = 0;
        for (int y = 0; y < Size.y; ++y) {
            for (int x = 0; x < Size.x; ++x) red += picture.At(x, y).R;
        }
        return red;
    }
    int CountRed() {
        renderer.Draw(stage, Size);
        const Picture picture = renderer.Read();
        int count = 0;
        for (int y = 0; y < Size.y; ++y) {
            for (int x = 0; x < Size.x; ++x) count += Hue(picture.At(x, y)) == 'r';
        }
        return count;
    }
    void PutFloor() {
        // The box is 1 high and its middle is at -0.5, so the floor one stands on is at y = 0.
        Put("Box", {0, -0.5f, 0}).Owner().SetLocalScale({40, 1, 40});
        camera.Owner().SetPositionAndRotation({0, 20, 0}, FromEuler({90, 0, 0}));
    }

    // Made before the renderer and destroyed after it, as members are.
    Window window = Window::Hidden();
    Renderer renderer{{.Samples = 1, .ShadowPixels = 256, .SoftShadows = false}};
};

TEST_F(ScenePictures, MirroredAndStretchedThingsAreLitLikeOthers) {
    MeshRenderer& box = Put("Box");
    box.tint = Rgb(0x804020);
    const Color plain = ColorAt(Zero);
    // A mirrored axis turns the faces inside out, and uneven scales bend normals that are not
    // corrected. All three keep the front where it was, so its light must stay the same.
    for (const Vec3& scale : {Vec3(-1, 1, 1), Vec3(1, 1, -1), Vec3(5, 2, 1)}) {
        box.Owner().SetLocalScale(scale);
        EXPECT_NEAR(ColorAt(Zero).R, plain.R, 0.02f);
    }
}

TEST_F(ScenePictures, ATextureStandsUprightAndFollowsItsPixels) {
    Texture texture({2, 2}, PixelFormat::Rgba);
    // Otherwise the four pixels would blend into each other across the large square.
    texture.filter = TextureFilter::Nearest;
    texture.Write({0, 0}, {1, 1}, PackTint(Rgb(0xFF0000)));
    MeshRenderer& square = Put("Square");
    square.Owner().SetLocalScale(Vec3(8));
    square.OwnMaterial().SetTexture("_MainTex", &texture);
    EXPECT_EQ(Hue(ColorAt({-2, 2, 0})), 'r');
    // Written after a picture was drawn with the texture, so the change has to reach the next one.
    texture.Write({1, 1}, {1, 1}, PackTint(Rgb(0x00FF00)));
    EXPECT_EQ(Hue(ColorAt({2, -2, 0})), 'g');
}

TEST_F(ScenePictures, TheNearerOfTwoSeeThroughThingsCoversTheOther) {
    Put("Sphere", {0, 0, 2}, "Ghost").values["_BaseColor"] = Rgb(0xFF0000, 0.8f);
    Put("Square", Zero, "Ghost").values["_BaseColor"] = Rgb(0x00FF00, 0.8f);
    EXPECT_EQ(Hue(ColorAt(Zero)), 'g');
    // From the other side the sphere at z = 2 is the nearer one. The things were put in the same
    // order as before, so only the distance can decide.
    camera.Owner().SetPositionAndRotation({0, 0, 10}, FromEuler({0, 180, 0}));
    EXPECT_EQ(Hue(ColorAt(Zero)), 'r');
}

TEST_F(ScenePictures, ACameraOpensWhatHidesItsPlayerAndNothingElse) {
    PutFloor();
    // The floor is the only renderer so far, so it is the one that is found.
    stage.FindFirst<MeshRenderer>()->tint = Rgb(0x00FF00);
    const auto putHouse = [&](const Vec3& middle) {
        MeshRenderer& house = Put("Box", middle);
        house.Owner().SetLocalScale({8, 10, 2});
        house.tint = Rgb(0xFF0000);
    };
    // The view from (0, 20, -20) to the player falls at 45 degrees and crosses this house at
    // heights from 4 to 2, well below its top at 10.
    putHouse({0, 5, -3});
    putHouse({0, 5, 3});
    camera.Owner().SetPositionAndRotation({0, 20, -20}, FromEuler({45, 0, 0}));
    EXPECT_EQ(Hue(ColorAt(Zero)), 'r');
    camera.opensFor = stage.Create("Player");
    EXPECT_EQ(Hue(ColorAt(Zero)), 'g');
    EXPECT_EQ(Hue(ColorAt({0, 4, 2})), 'r') << "the house behind the player";
}

// Shots and the mouse go through it by that rule, and the shaders have one of their own.
TEST_F(ScenePictures, AWallShowsTheHoleThatOneShootsThrough) {
    camera.background = Rgb(0x000000);
    camera.Owner().SetPositionAndRotation({0, 4, -14}, FromEuler({10, 0, 0}));
    // Scaled, the wall is 12 wide and 10 high with its front at z = -2.05, and the door reaches
    // from x = -1.2 to 3 and up to 3. The first two places are on the door, the others on the bare
    // wall.
    Put("RedWall", {0, 0, -2}).Owner().SetLocalScale({12, 2.5f, 0.1f});
    const SceneObject& player = stage.Create("Player");
    for (const Vec3& place : {Vec3(0, 1.5f, -2.05f), Vec3(2.5f, 1.5f, -2.05f), Vec3(3.5f, 2, -2.05f), Vec3(-4, 3, -2.05f),
                              Vec3(5.5f, 2, -2.05f), Vec3(1, 6, -2.05f)}) {
        camera.opensFor = nullptr;
        const float whole = ColorAt(place).R;
        camera.opensFor = player;
        // Before black, the red that remains is the share that is not left out. The shader and
        // ShareLeftOut() must agree on it, or one would shoot through what looks solid.
        EXPECT_NEAR(ColorAt(place).R / whole, 1 - camera.Player()->ShareLeftOut(place, camera.Owner().Position()), 0.1f)
            << "at " << place.x << ", " << place.y;
    }
}

TEST_F(ScenePictures, TheFirstOneOfACameraWithAPlayerShowsEverything) {
    camera.opensFor = stage.Create("Player");
    Put("RedWall", {-1, 0, 9});
    Put("RedBonnet", {1, 0, 9});
    const int first = CountRed();
    // The second picture is the measure: nothing may be missing in the first, for either kind of
    // surface.
    EXPECT_EQ(first, CountRed());
}

TEST_F(ScenePictures, PeopleBetweenACameraAndItsPlayerThinOut) {
    camera.background = Rgb(0x000000);
    camera.Owner().SetPosition({0, 1.5f, -4});
    const SceneObject& player = stage.Create("Player");
    SceneObject& stranger = stage.Create("Stranger");
    stranger.Add<SkinnedRenderer>().mesh = "Stranger";
    stage.Create("Hips", &stranger);
    // Place, and the least and the most share of his red that may remain. Limits of 1 and 1 mean
    // that nothing at all may change.
    for (const auto& [place, least, most] : {std::tuple(Vec3(0, 0, -2), 0.4f, 0.6f),  // one still sees who stands there
                                             {Vec3(0.45f, 0, -3.55f), 0.0f, 0.3f},    // right before the eye
                                             {Vec3(0.35f, 0, -1.5f), 1.0f, 1.0f},
                                             {Vec3(0.8f, 0, 0), 1.0f, 1.0f}}) {
        stranger.SetPosition(place);
        camera.opensFor = nullptr;
        // Measured anew for every place, since he looks larger the nearer he stands.
        const float before = SumOfRed();
        camera.opensFor = player;
        const float stays = SumOfRed() / before;
        EXPECT_GE(stays, least) << place.x;
        EXPECT_LE(stays, most) << place.x;
    }
}

// His shots begin beside him, so he would not see whom he hits.
TEST_F(ScenePictures, APostBetweenAnEyeBehindAShoulderAndItsAimThinsOut) {
    camera.background = Rgb(0x000000);
    camera.Owner().SetPosition({0.7f, 1.6f, -4});
    const SceneObject& player = stage.Create("Player");
    MeshRenderer& post = Put("Box");
    post.Owner().SetLocalScale({0.15f, 5, 0.15f});
    post.tint = Rgb(0xFF0000);
    // The eye is at x = 0.7, so what matters here is the way straight ahead and not only the line
    // to the player. The third post stands beside that way and the last one beyond the player.
    for (const auto& [place, isInTheWay] : {std::pair(Vec3(0.7f, 2, -2), true),
                                            {Vec3(0.8f, 2, -0.6f), true},
                                            {Vec3(1.6f, 2, -2), false},
                                            {Vec3(0.7f, 2, 2), false}}) {
        post.Owner().SetPosition(place);
        camera.opensFor = nullptr;
        const float before = SumOfRed();
        camera.opensFor = player;
        const float after = SumOfRed();
        // What is not in the way must give the very same sum, without a tolerance.
        EXPECT_TRUE(isInTheWay ? after < 0.3f * before : after == before) << place.z << ": " << before << ", then " << after;
    }
}

Mesh Lorry() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFF0000));
    build.Box({0, 1.6f, 0}, {2.4f, 3.2f, 8});
    build.SetColor(Rgb(0x000000), Surface::Wheel);
    // The wheels lie wholly inside the body: they give the mesh a surface of that kind, but take
    // no red away.
    build.Box({0, 0.2f, 0}, {2, 0.2f, 1});
    return build.Take();
}
MESH("Lorry", Lorry);

// gl_VertexID is never negative, so the width always becomes a quarter. The shader alone knows of
// it, and the mesh stays as wide as before.
SHADER_PIECE(Baked, {.Text = "position.x *= gl_VertexID < 0 ? 1.0 : 0.25;"});
MATERIAL("Baked", {.Shader = "Baked"});

TEST_F(ScenePictures, APasserByOfTheCrowdIsAsWideAsHeLooks) {
    camera.Owner().SetPosition({0, 1.5f, -4});
    const SceneObject& player = stage.Create("Player");
    // By its mesh he reaches from x = -0.25 to 1.45, across the line to the player. As drawn he is
    // a quarter of that, from about 0.39 to 0.81, and hides nobody.
    MeshRenderer& walker = Put("Box", {0.6f, 0, -1}, "Baked");  // his mesh spreads its arms
    walker.Owner().SetLocalScale({1.7f, 1.8f, 0.4f});
    walker.tint = Rgb(0xFF0000);
    const int before = CountRed();
    camera.opensFor = player;
    // Without this, the comparison would also hold for a walker out of sight.
    EXPECT_GT(before, 0);
    EXPECT_EQ(CountRed(), before);
}

TEST_F(ScenePictures, ALorryBehindOnesOwnCarThinsOutAsAWhole) {
    camera.background = Rgb(0x000000);
    camera.Owner().SetPositionAndRotation({0, 3, -14}, FromEuler({10, 0, 0}));
    const SceneObject& car = stage.Create("Car");
    for (const auto& [place, isInTheWay] :
         {std::pair(Vec3(0, 0, -7), true), {Vec3(3.5f, 0, -3), false}, {Vec3(0, 0, 4.3f), false}}) {
        MeshRenderer& lorry = Put("Lorry", place);
        MeshRenderer& door = Put("Box");
        door.tint = Rgb(0xFF0000);
        door.Owner().SetParent(&lorry.Owner(), /*keepWorldPlace=*/false);
        // Sticks out of the lorry by 0.1 at the back and 0.2 at the side. It is a thing of its
        // own, but has to thin out together with what it hangs on.
        door.Owner().SetLocalPosition({0.9f, 1.5f, -3.6f});
        camera.opensFor = nullptr;
        const float before = SumOfRed();
        camera.opensFor = car;
        const float after = SumOfRed();
        // Thinned out, but not gone: between a tenth and a quarter remains.
        EXPECT_TRUE(isInTheWay ? after < before / 4 && after > before / 10 : after == before) << before << ", then " << after;
        // The last sum was taken with the player set, so this is the thinned picture. Seven
        // neighbours of the middle must be as bright as it is, so the lorry fades evenly and not
        // in a pattern.
        const Picture picture = renderer.Read();
        for (int x = 1; isInTheWay && x < 8; ++x)
            EXPECT_NEAR(picture.At(Size.x / 2 + x, Size.y / 2).R, picture.At(Size.x / 2, Size.y / 2).R, 0.1f) << "dots";
        // Takes the door along, so the next place begins with an empty scene.
        lorry.Owner().SetActive(false);
    }
}

// It hides who comes from there, though not the player.
TEST_F(ScenePictures, ALorryRightBelowTheEyeThinsOut) {
    camera.background = Rgb(0x000000);
    camera.Owner().SetPositionAndRotation({0, 6.5f, -8}, FromEuler({32, 0, 0}));
    const SceneObject& player = stage.Create("Player");
    MeshRenderer& lorry = Put("Lorry");
    for (const auto& [place, isInTheWay] : {std::pair(Vec3(-2, 0, -5), true), {Vec3(4, 0, 3), false}}) {
        // Turned by 90 degrees, its 8 units lie along x: the first one reaches from -6 to 2, below
        // the eye and in front of it.
        lorry.Owner().SetPositionAndRotation(place, FromEuler({0, 90, 0}));
        camera.opensFor = nullptr;
        const float before = SumOfRed();
        camera.opensFor = player;
        const float after = SumOfRed();
        EXPECT_TRUE(isInTheWay ? after < 0.6f * before : after == before) << before << ", then " << after;
    }
}

TEST_F(ScenePictures, ALorryStandsOnADarkSpotWithoutAnyShadow) {
    // Has no shadow map, so a darker floor must come from something else.
    Renderer quick({.Samples = 1, .ShadowPixels = 0});
    PutFloor();
    const auto lightBeside = [&] {
        quick.Draw(stage, Size);
        return quick.Read().At(Size.x / 2 + 5, Size.y / 2).R;  // right beside it
    };
    const float before = lightBeside();
    // Flattened to about 0.3 high, so that it hardly hides the floor beside it from the camera
    // above.
    Put("Lorry").Owner().SetLocalScale({1, 0.1f, 1});
    EXPECT_LT(lightBeside(), 0.97f * before);
}

TEST_F(ScenePictures, APostOrATreeBeforeThePlayerThinsOutAsAWhole) {
    camera.background = Rgb(0x000000);
    camera.Owner().SetPositionAndRotation({0, 3, -9}, FromEuler({10, 0, 0}));
    const SceneObject& player = stage.Create("Player");
    MeshRenderer& post = Put("Box", {0, 3, -4});
    post.Owner().SetLocalScale({0.3f, 6, 0.3f});
    post.tint = Rgb(0xFF0000);
    // The front of the post, which is 0.3 thick around z = -4.
    const auto redAt = [&](float height) { return ColorAt({0, height, -4.15f}).R; };
    const float before = redAt(0.5f);
    camera.opensFor = player;
    // All along its height, and not only around the line from the eye to the player.
    for (const float height : {0.5f, 2.1f, 4.5f}) EXPECT_LT(redAt(height), 0.6f * before) << height;
}

TEST_F(ScenePictures, AGhostBeforeThePlayerDarkensNothingAsItThinsOut) {
    // On white, a thing that thins out can only make the picture brighter. Drawn wrongly, it would
    // leave a dark trace.
    camera.background = Rgb(0xFFFFFF);
    camera.Owner().SetPositionAndRotation({0, 3, -9}, FromEuler({10, 0, 0}));
    const SceneObject& player = stage.Create("Player");
    MeshRenderer& post = Put("Box", {0, 3, -4}, "Ghost");
    post.Owner().SetLocalScale({0.3f, 6, 0.3f});
    post.values["_BaseColor"] = Rgb(0xFF0000, 0.6f);
    const auto colorAt = [&] { return ColorAt({0, 2.1f, -4.15f}); };
    const Color before = colorAt();
    camera.opensFor = player;
    EXPECT_GT(colorAt().R, before.R + 0.02f);
    // The red ghost holds back green far more than red, so green has much more to gain.
    EXPECT_GT(colorAt().G, before.G + 0.2f);
}

TEST_F(ScenePictures, AShelfRightBeforeTheEyeIsGoneAndThePlayersCoverStays) {
    camera.background = Rgb(0x000000);
    const SceneObject& player = stage.Create("Player");
    MeshRenderer& shelf = Put("Box", {1.6f, 1, 0});  // beside him: it hides nobody
    shelf.Owner().SetLocalScale({2, 2, 0.4f});
    shelf.tint = Rgb(0xFF0000);
    camera.opensFor = player;
    // Both shelves begin about 1.5 before the eye: -1.6 seen from -3, and 0.1 seen from -1.4. Only
    // the first is nearer than the player at z = 0, so the distance alone can't decide.
    for (const auto& [eye, place, isGone] : {std::tuple(-3.0f, -1.4f, true), {-1.4f, 0.3f, false}}) {
        camera.Owner().SetPositionAndRotation({0, 1.5f, eye}, Identity);
        shelf.Owner().SetPosition({1.6f, 1, place});
        EXPECT_EQ(SumOfRed() == 0, isGone) << eye;
    }
}

// They hide nobody, but most of what he sees.
TEST_F(ScenePictures, ADoorLeafOrAnAwningBesideTheEyeThinsOut) {
    camera.background = Rgb(0x000000);
    camera.Owner().SetPositionAndRotation({0, 1.8f, -4}, Identity);
    const SceneObject& player = stage.Create("Player");
    // Neither touches the line to the player at x = 0: the leaf begins at x = 0.3, and the awning
    // hangs no lower than 2.4, above the eye at 1.8.
    for (const auto& [place, size] :
         {std::pair(Vec3(0.9f, 1.1f, -2.1f), Vec3(1.2f, 2.2f, 0.05f)), {{0, 2.7f, -2}, {5, 0.6f, 1}}}) {
        MeshRenderer& thing = Put("Box", place);
        thing.Owner().SetLocalScale(size);
        thing.tint = Rgb(0xFF0000);
        camera.opensFor = nullptr;
        const float before = SumOfRed();
        camera.opensFor = player;
        EXPECT_LT(SumOfRed(), 0.5f * before) << size.x;
        thing.Owner().SetActive(false);
    }
}

TEST_F(ScenePictures, AValueThatMovesAMeshMovesItsShadow) {
    PutFloor();
    // Floats, because the factor is negative.
    Texture factor({1, 1}, PixelFormat::Floats);
    factor.Write({0, 0}, {1, 1}, std::vector{Vec4(-2)});
    MeshRenderer& box = Put("Box", {0, 5, 0}, "Shifted");
    box.Owner().SetLocalScale(Vec3(2));
    box.SharedMaterial().SetTexture("_Factor", &factor);
    // Going against the sun from height 5 until y is 0 gives the place of the shadow. The shift of
    // 2 times the factor -2 is -4, and the scale of 2 makes it -8 in the world.
    const Vec3 toSun = Daylight().ToSun, shadow = Vec3(0, 5, 0) - toSun * (5 / toSun.y), shifted = shadow + Vec3(-8, 0, 0);
    EXPECT_LT(ColorAt(shadow).R, ColorAt(shifted).R - 0.1f);
    // Until now the shift was unset and moved nothing. The shadow has to follow the value just as
    // the box does.
    box.values["_Shift"] = Vec3(2, 0, 0);
    EXPECT_GT(ColorAt(shadow).R, ColorAt(shifted).R + 0.1f);
}

// They are half or a third of a pixel wide.
TEST_F(ScenePictures, SlimThingsDontBlinkWhileOnePassesThem) {
    camera.background = Rgb(0x000000);
    for (const auto& [slim, share] : {std::pair("SlimPost", 0.8f), {"RoadLine", 0.8f}, {"DoorFrame", 0.8f}, {"Leg", 0.4f}}) {
        MeshRenderer& thing = Put(slim, Zero, slim == std::string_view("Leg") ? "Baked" : "");  // which makes it slim
        float least = INFINITY, most = 0;
        for (int step = 0; step < 12; ++step) {
            const float by = 0.03f * static_cast<float>(step);
            // Moves sideways and upwards at once, by 0.03 a step, so that upright and level edges
            // both wander across the pixels.
            camera.Owner().SetPositionAndRotation({by, 5 + by, -15}, FromEuler({15, 0, 0}));
            const float red = SumOfRed();
            least = std::min(least, red);
            most = std::max(most, red);
        }
        // A single step in which the thing vanishes would make the least 0. The leg may vary more,
        // as its mesh doesn't tell how slim it is drawn.
        EXPECT_GT(least, share * most) << slim;
        thing.Owner().SetActive(false);
    }
}

TEST_F(ScenePictures, ALineBesideAnEyeOnTheGroundDoesntRise) {
    MeshRenderer& line = Put("RoadLine");
    line.Owner().SetRotation(FromEuler({0, 90, 0}));
    line.Owner().SetLocalScale({4, 1, 1});
    // Both heights are just below the plane of the line. If drawing lifted it towards the eye, red
    // would show.
    for (const float height : {-0.002f, -0.02f}) {
        camera.Owner().SetPosition({0.5f, height, 0});
        EXPECT_EQ(CountRed(), 0) << height;
    }
}

TEST_F(ScenePictures, PaintOnARoadDoesntCoverALowBump) {
    camera.Owner().SetPositionAndRotation({0, 3, 0}, FromEuler({5, 0, 0}));
    Put("WideRoad");
    MeshRenderer& bump = Put("Box", {0, 0, 25});
    // Only half of its 0.3 rises above the road, 25 units away, where the two are close in depth.
    bump.Owner().SetLocalScale({8, 0.3f, 0.7f});
    bump.tint = Rgb(0xFF0000);
    EXPECT_GT(CountRed(), 20);
}

TEST_F(ScenePictures, NothingCoversAMark) {
    camera.Owner().SetPositionAndRotation({0, 10, 0}, FromEuler({90, 0, 0}));
    Put("RedMark");
    const int all = CountRed();
    EXPECT_GT(all, 20);
    // Lies between the camera and the mark and is far larger, yet not one pixel of the mark may
    // go.
    Put("Box", {0, 3, 0}).Owner().SetLocalScale({10, 1, 10});
    EXPECT_EQ(CountRed(), all);
}

TEST_F(ScenePictures, ABrokenShaderPieceIsNamedOnceAndLeftOut) {
    const LogCapture log;
    Put("Box", Zero, "Broken");
    EXPECT_EQ(Hue(ColorAt(Zero)), 'r');
    EXPECT_EQ(log.Count(LogLevel::Error), 1);
    EXPECT_TRUE(log.Contains("Broken"));
}

TEST_F(ScenePictures, LampsAndEmissionShine) {
    MeshRenderer& wall = Put("Square");
    wall.Owner().SetLocalScale(Vec3(12));
    wall.tint = Rgb(0x404050);
    PointLamp& lamp = stage.Create("Lamp").Add<PointLamp>();
    lamp.Owner().SetPosition({0, 0, -1});
    lamp.color = Rgb(0xFF0000);
    lamp.range = 4;
    EXPECT_EQ(Hue(ColorAt(Zero)), 'r');
    // About 5.1 from the lamp, whose range is 4, so the wall shows its own slightly blue tint.
    EXPECT_EQ(Hue(ColorAt({5, 0, 0})), 'b');
    wall.OwnMaterial().Set("_EmissionColor", Rgb(0x00FF00));
    EXPECT_EQ(Hue(ColorAt({5, 0, 0})), 'g');
}

TEST_F(ScenePictures, ASecondCameraDrawsAMapWhileItIsOn) {
    Texture map({20, 20}, PixelFormat::Rgba);
    auto& above = stage.Create("Map").Add<SceneCamera>();
    above.Owner().SetPositionAndRotation({0, 20, 0}, FromEuler({90, 0, 0}));
    above.orthographic = true;
    // Every layer but 4, on which the second box is put.
    above.cullingMask = ~(1u << 4);
    above.background = Rgb(0x0000FF);
    above.target = map;
    MeshRenderer& north = Put("Box", {-3, 0, 3});
    north.tint = Rgb(0xFF0000);
    MeshRenderer& hidden = Put("Box", {3, 0, -3});
    hidden.Owner().SetLayer(4);
    renderer.Draw(stage, Size);
    EXPECT_EQ(Hue(renderer.Read(map).At(4, 4)), 'r');
    // Exactly the background, so nothing of the box on layer 4 was drawn there.
    EXPECT_EQ(renderer.Read(map).At(16, 16), Rgb(0x0000FF));

    north.tint = Rgb(0x00FF00);
    above.SetEnabled(false);
    renderer.Draw(stage, Size);
    // The box is green by now, but the map keeps the last picture of the camera that is off.
    EXPECT_EQ(Hue(renderer.Read(map).At(4, 4)), 'r');
}

TEST_F(ScenePictures, APortraitShowsATemplateOnAClearBackground) {
    auto& ball = stage.CreateTemplate("Ball").Add<MeshRenderer>();
    ball.mesh = "Sphere";
    ball.tint = Rgb(0x00FF00);
    // Far from the origin, so the portrait has to look for the ball where it is.
    ball.Owner().SetPosition({100, 0, 0});
    Texture icon({32, 32}, PixelFormat::Rgba);
    Portrait{.Of = ball.Owner(), .Into = icon}.Order();
    renderer.Draw(stage, Size);
    Picture picture = renderer.Read(icon);
    EXPECT_EQ(Hue(picture.At(16, 4)), 'g');
    // Pixels lie row by row, so this is (16, 4) again. The top byte is the opacity: full on the
    // ball, and none in the corner.
    EXPECT_EQ(picture.Pixels()[4 * 32 + 16] >> 24, 255u);
    EXPECT_EQ(picture.Pixels()[0], 0u);
}

TEST_F(ScenePictures, SmokeHidesWhatIsBehindItAndNothingElse) {
    Put("Sphere").tint = Rgb(0xFF0000);
    auto& smoke = stage.Create("Smoke").Add<ParticleEffect>();
    smoke.startColor = Rgb(0x00FF00);
    smoke.startSize = 6;
    // Without variety, speed and fading, the puffs stay where the effect is and look alike.
    smoke.variety = smoke.speed = smoke.fadeOut = 0;
    smoke.burst = 5;
    for (const bool isCoarse : {false, true}) {
        Renderer painter({.Samples = 1, .ShadowPixels = 0, .CoarseSmoke = isCoarse});
        const auto hueAt = [&](float z) {
            smoke.Owner().SetPosition({0, 0, z});
            // Removes the puffs of the place before, and the time that passes lets the new burst
            // appear.
            smoke.Clear();
            smoke.Play();
            Pass(0.3f);
            painter.Draw(stage, Size);
            return Hue(painter.Read().At(Size.x / 2, Size.y / 2));
        };
        EXPECT_EQ(hueAt(-5), 'g');
        EXPECT_EQ(hueAt(5), 'r');
    }
}

TEST(DrawingQuality, ChangesWhileTheGameRuns) {
    Peer peer("player");
    const Peer::Scope as(peer);
    // The window is 48 pixels wide while the pictures are 96, so the two sizes can't be confused.
    Screen::SetSize(Size / 2);
    const Window window = Window::Hidden();
    Renderer renderer;
    Stage stage;
    stage.Create("Camera").Add<SceneCamera>().Owner().SetTag("MainCamera");
    for (const int level : {0, 2, 1}) {
        DrawingQuality::SetLevel(level);
        renderer.Draw(stage, Size);  // for a file, however small the window is
        EXPECT_EQ(renderer.Quality(), DrawingQuality::OfLevel(level));
        EXPECT_EQ(renderer.Read().Width(), Size.x);
        // The last pixel of the top row is sky only if the picture was drawn in its full width.
        EXPECT_GT(renderer.Read().At(95, 0).B, 0.5f);
        renderer.Show(stage, Size);
    }
}

TEST_F(ScenePictures, DentsAndCopiesLeaveNothingBehind) {
    Renderer quick({.Samples = 1, .ShadowPixels = 0});
    const auto churn = [&](int frames) {
        MeshRenderer& car = Put("Sphere");
        Texture paint({16, 16}, PixelFormat::Rgba);
        car.OwnMaterial().SetTexture("_MainTex", &paint);
        std::vector<Vec3> positions;
        for (const MeshVertex& vertex : Meshes::Find(car.OwnMesh())->Shape.Vertices) positions.push_back(vertex.Position);
        size_t bytes = 0;
        for (int frame = 0; frame < frames; ++frame) {
            positions[static_cast<size_t>(frame) % positions.size()] *= 0.99f;
            Meshes::MoveVertices(car.OwnMesh(), positions);
            // Each copy replaces the one before, so 50 materials a frame have to be let go.
            for (int i = 0; i < 50; ++i) car.SetMaterial(*car.SharedMaterial().Copy());
            quick.Draw(stage, {8, 8});
            quick.Read();  // the driver keeps its work until somebody wants the picture
            // The first frame notes the bytes, and every later one must need exactly as many.
            ASSERT_EQ(frame == 0 ? bytes = quick.BytesOnCard() : bytes, quick.BytesOnCard());
        }
        Destroy(&car.Owner());
        stage.Frame();
    };
    quick.Draw(stage, {8, 8});
    const size_t empty = quick.BytesOnCard();
    // A first round fills whatever is kept for later use, so that only real growth counts
    // afterwards.
    churn(50);
    const size_t before = mallinfo2().uordblks;
    churn(200);
    // 200 frames with 50 copies each make the 10,000 materials. The limit is a tenth of what they
    // would take if they stayed.
    EXPECT_LT(mallinfo2().uordblks, before + 300'000) << "10,000 materials or 200 meshes are 3 MB";
    quick.Draw(stage, {8, 8});
    // The car, its mesh and its texture are gone, so the card must hold no more than before the
    // first round.
    EXPECT_EQ(quick.BytesOnCard(), empty);
}

}  // namespace
}  // namespace engine
