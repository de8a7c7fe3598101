// What a picture does without, unseen.
#include "engine/base/Peer.h"
#include "engine/render/DrawingQuality.h"
#include "engine/render/MeshList.h"
#include "engine/render/Simplify.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

Mesh Post() {
    MeshBuilder build;
    build.Box({0, 1, 0}, {1, 2, 1});
    return build.Take();
}
MESH("Post", Post);

// A wall of houses across the view, 20 m away and 10 m high, with a gap on the right.
struct Street {
    MeshList List;

    // Returns 1 if the post is drawn and 0 if the houses hide it. The houses get a Finish of their
    // own before the post is added, and the list gets its Finish last.
    size_t CountSeen(const Viewpoint& from, const Vec3& post) {
        List.Begin(from);
        for (float x = -60; x < 60; x += 12) {
            // Leaves out the house from x 0 to 12. Whole steps of 12 are exact in a float, so the
            // comparison holds.
            if (x == 0) continue;
            List.Houses().Add(std::array{Vec2(x, 20), Vec2(x, 32), Vec2(x + 12, 32), Vec2(x + 12, 20)}, /*top=*/10);
        }
        List.Houses().Finish();
        List.Add(MeshNamed("Post"), {.Position = post});
        List.Finish();
        return List.Count(MeshList::Eye);
    }
};

TEST(Houses, HideWhatIsBehindThemAndLower) {
    Street street;
    const Camera eyes{.Position = {0, 1.7f, 0}, .FieldOfView = 90};
    // From an eye at 1.7 m, the upper edge of the wall 20 m away hides what is below 1.7 + 8.3 *
    // 60 / 20 = 26.6 m at a depth of 60 m: the post on the ground is gone, the one at 28 m is
    // seen. The line to the post at x 8, z 40 passes the houses at x 4 to 6.4, inside the gap.
    const struct {
        const char* What;
        Vec3 Post;
        Viewpoint From;
        size_t Seen;
    } table[] = {{"behind", {-30, 0, 60}, {eyes}, 0},
                 {"before", {0, 0, 15}, {eyes}, 1},
                 {"in the gap", {8, 0, 40}, {eyes}, 1},
                 {"on a hill", {-30, 28, 60}, {eyes}, 1},
                 {"seen over the roofs", {-30, 0, 60}, {{.Position = {0, 50, 0}, .Rotation = FromEuler({40, 0, 0})}}, 1},
                 {"past a corner that is too near to be drawn", {-30, 0, 60}, {{.Position = {-30, 1.7f, 19.7f}}}, 1},
                 {"through a wall that is cut open",
                  {-30, 0, 60},
                  {.Eyes = eyes, .OpensFor = PlayerInView{{-20, 0, 40}, /*Opening=*/6}},
                  1}};
    for (const auto& [what, post, from, seen] : table) EXPECT_EQ(street.CountSeen(from, post), seen) << what;
}

Mesh Mast() {
    MeshBuilder build;
    build.Box({0, 1.5f, 0}, {0.15f, 3, 0.15f});
    return build.Take();
}
MESH("Mast", Mast);
// The same shape as a mesh of its own, so that its pointer shows which look was chosen.
Mesh TinyMast() { return Mast(); }
MESH("Mast/tiny", TinyMast);

// Like the bonnet, the bus and the coach below, it has a part with Surface::Wheel, which the wall,
// the tree and the signal lack.
Mesh Van() {
    MeshBuilder build;
    build.Box({0, 1.2f, 0}, {2, 2, 5});
    build.SetColor(Rgb(0), Surface::Wheel);
    build.Box({0, 0.3f, 0}, {2, 0.6f, 0.6f});
    return build.Take();
}
MESH("Van", Van);
Mesh Wall() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Wall);
    build.Box({0, 3, 0}, {4, 6, 0.3f});
    return build.Take();
}
MESH("Wall", Wall);

// Begins half a metre above the ground and is 3 m wide, so at z 7.5 it reaches from z 6 to 9.
Mesh Tree() {
    MeshBuilder build;
    build.SetColor(Rgb(0x00FF00), Surface::Leaves);
    build.Box({0, 4, 0}, {3, 7, 3});
    return build.Take();
}
MESH("Tree", Tree);

Mesh Signal() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Lamp);
    build.Box(Zero, {0.2f, 0.2f, 0.05f});
    return build.Take();
}
MESH("Signal", Signal);

// The player is 10 m ahead of the eye.
TEST(ViewOfThePlayer, OpensWhatHidesHimAndNothingElse) {
    const PlayerInView player{.Feet = {0, 0, 10}, .Opening = 3};
    PlayerInView inCar = player;
    // On foot and in the car he is at the same place; only the size differs.
    inCar.Size = {2.4f, 1.3f, 4.8f};
    // The van at z 4 ends at 6.5, before the player, and the one at z 16 begins at 13.5, past him.
    // The van at x -3 keeps between x -4 and -2, so it does not come before him.
    const struct {
        const char* What;
        PlayerInView Player;
        const char* Mesh;
        Vec3 At;
        bool IsOpened;
    } table[] = {{"a van before his car", inCar, "Van", {0.5f, 0, 4}, true},
                 {"a van that passes on the next lane", inCar, "Van", {-3, 0, 8}, false},
                 {"a van ahead of him", inCar, "Van", {0, 0, 16}, false},
                 {"a tree against which his car stands", inCar, "Tree", {0, 0, 7.5f}, true},
                 {"a tree that hangs over his car", inCar, "Tree", {2, 0, 9.8f}, true},
                 {"a tree behind his car", inCar, "Tree", {0, 0, 13}, false},
                 {"a post before him", player, "Mast", {0, 0, 6}, true},
                 {"a post beside him", player, "Mast", {2, 0, 8}, false},
                 {"a wall before him", player, "Wall", {0, 0, 7}, true},
                 {"a wall far from him", player, "Wall", {12, 0, 7}, false},
                 {"the lowest lamp of a post before him", player, "Signal", {0, 2, 6}, true}};
    MeshList list;
    for (const auto& [what, seen, mesh, at, isOpened] : table) {
        list.Begin({.Eyes = {.Position = {0, 3, 0}, .FieldOfView = 90}, .OpensFor = seen});
        list.Add(MeshNamed(mesh), {.Position = at});
        list.Finish();
        // Opened or not, the mesh stays in the list; opening is a flag of its state.
        ASSERT_EQ(list.Count(MeshList::Eye), 1u) << what;
        EXPECT_EQ(list.Read(MeshList::Eye)[0].State->IsOpened, isOpened) << what;
    }
    const Vec3 eye(0, 3, 0);
    // Drawn on to the player's depth, the line through this point is at 3 - 10 / 7 = 1.57 m, the
    // height of a person. The next point, 3 m aside at z 7, is 4.3 m aside at that depth.
    EXPECT_EQ(player.ShareLeftOut({0, 2, 7}, eye), 1);
    EXPECT_EQ(player.ShareLeftOut({3, 2, 7}, eye), 0) << "beside the hole";
    EXPECT_EQ(player.ShareLeftOut({0, 0.1f, 9}, eye), 0) << "its outline on the ground";
    EXPECT_EQ(player.ShareLeftOut({0, 1, 11}, eye), 0) << "behind him";
}

// Else it would blink while he runs past.
TEST(ViewOfThePlayer, APostThinsOutByAndBy) {
    MeshList list;
    // Eye and player move aside together, while the mast stays at x 0, halfway between them in
    // depth. One list serves all calls, because it has to remember from picture to picture how
    // thin the mast was; Time tells it how much has passed.
    const auto thinnessAt = [&](double time, float aside) {
        list.Begin({.Eyes = {.Position = {aside, 1.5f, 0}}, .OpensFor = PlayerInView{.Feet = {aside, 0, 6}}, .Time = time});
        list.Add(MeshNamed("Mast"), {.Position = {0, 0, 3}});
        list.Finish();
        // The division drops the lower bits of Style and leaves the steps of thinness.
        return list.Read(MeshList::Eye)[0].Drawn->Style / DrawnInstance::FirstThinnessBit;
    };
    EXPECT_EQ(thinnessAt(5, 0.5f), 0);
    // These run from left to right, so time goes on: at 5.02 the mast has begun to thin, at 5.3 it
    // is thinner, and at 5.32, when it no longer hides him, it is on its way back but not yet
    // whole.
    const int first = thinnessAt(5.02, 0), later = thinnessAt(5.3, 0), after = thinnessAt(5.32, 0.5f);
    EXPECT_GT(first, 0);
    EXPECT_GT(later, first);
    EXPECT_GT(after, 0);
    EXPECT_LT(after, later);
}

Mesh Bonnet() {
    MeshBuilder build;
    build.Box({0, 0.4f, 0}, {1.8f, 0.7f, 4});
    build.SetColor(Rgb(0), Surface::Wheel);
    build.Box({0, 0.3f, 0}, {1.8f, 0.6f, 0.6f});
    return build.Take();
}
MESH("Bonnet", Bonnet);

TEST(ViewOfThePlayer, OpensHousesButNoHills) {
    MeshList list;
    // The same block twice, 4 m high and in front of the player; only the surface differs.
    for (const Surface surface : {Surface::Wall, Surface::Grass}) {
        MeshBuilder build;
        build.SetColor(Rgb(0xFFFFFF), surface);
        build.Box({0, 2, 6}, {40, 4, 2});
        const Scenery scenery(build.Take());
        list.Begin({.Eyes = {.Position = {0, 3, 0}}, .OpensFor = PlayerInView{{0, 0, 10}, /*Opening=*/3}});
        list.Add(scenery);
        list.Finish();
        ASSERT_EQ(list.Count(MeshList::Eye), 1u);
        EXPECT_EQ(list.Read(MeshList::Eye)[0].State->IsOpened, surface == Surface::Wall);
    }
}

TEST(ViewOfThePlayer, IsNotOpenedForHisShins) {
    MeshList list;
    // The far upper edge of the bonnet is at z 9.4 and 0.75 m high. The line from the eye over it
    // meets the player at 6 - 5.25 * 10 / 9.4 = 0.4 m, so only his lower legs are covered.
    list.Begin({.Eyes = {.Position = {0, 6, 0}, .Rotation = FromEuler({27, 0, 0})}, .OpensFor = PlayerInView{{0, 0, 10}}});
    list.Add(MeshNamed("Bonnet"), {.Position = {0, 0, 7.4f}});
    list.Finish();
    ASSERT_EQ(list.Count(MeshList::Eye), 1u);
    EXPECT_FALSE(list.Read(MeshList::Eye)[0].State->IsOpened);
}

// Its roof is lower than the eye, and ends beside his car.
Mesh LongBus() {
    MeshBuilder build;
    build.Box({0, 1.6f, 0}, {2.5f, 2.8f, 11});
    build.SetColor(Rgb(0), Surface::Wheel);
    build.Box({0, 0.3f, 0}, {2, 0.6f, 0.6f});
    return build.Take();
}
MESH("LongBus", LongBus);

TEST(ViewOfThePlayer, IsNotFilledByABusThatHidesNobody) {
    const Viewpoint from{.Eyes = {.Position = {0, 5, 0}, .Rotation = FromEuler({17, 0, 0}), .FieldOfView = 55},
                         .OpensFor = PlayerInView{.Feet = {0, 0, 10}, .Size = {1.8f, 1.3f, 4.8f}}};
    MeshList list;
    // The bus reaches from z -4.5 to 6.5 and is 2.5 m wide. With its middle at x 1.6 its side is
    // at 0.35, close to the line to the player; with its middle at 6 the side is at 4.75.
    for (const auto& [aside, isOpened] : {std::pair(1.6f, true), {6, false}}) {
        list.Begin(from);
        list.Add(MeshNamed("LongBus"), {.Position = {aside, 0, 1}});
        list.Finish();
        ASSERT_EQ(list.Count(MeshList::Eye), 1u);
        EXPECT_EQ(list.Read(MeshList::Eye)[0].State->IsOpened, isOpened) << aside;
    }
    Viewpoint besideFire = from;
    // This point lies within the bus, which covers x 0.35 to 2.85, y 0.2 to 3 and z -4.5 to 6.5.
    // So the bus stays closed, though the same one was opened above.
    besideFire.Fires = {{1.6f, 2, 4}};
    list.Begin(besideFire);
    list.Add(MeshNamed("LongBus"), {.Position = {1.6f, 0, 1}});
    list.Finish();
    EXPECT_FALSE(list.Read(MeshList::Eye)[0].State->IsOpened) << "it burns";
    list.Begin(from);
    // Raised by 1.8 m, it has its roof at 4.8, just below the eye at 5. It is left out of both
    // views, so it throws no shadow either.
    list.Add(MeshNamed("LongBus"), {.Position = {0, 1.8f, 0}});
    list.Finish();
    EXPECT_EQ(list.Count(MeshList::Eye) + list.Count(MeshList::FirstShadow), 0u) << "around the eye";
}

// It has many triangles, and from afar no corners.
Mesh Coach() {
    MeshBuilder build;
    // 66 slices of a sixth of a metre make 11 m, the length of LongBus.
    for (int slice = 0; slice < 66; ++slice) build.Box({0, 1.6f, static_cast<float>(slice) / 6 - 5.5f}, {2.5f, 2.8f, 1 / 6.0f});
    build.SetColor(Rgb(0), Surface::Wheel);
    build.Box({0, 0.3f, 0}, {2, 0.6f, 0.6f});
    return build.Take();
}
// Narrows from 2.5 by 11 m at the bottom to 2 by 9 m at the top, so measuring with this look would
// miss the upper corners.
Mesh FarCoach() {
    MeshBuilder build;
    build.Hood({0, 0.3f, 0}, {2.5f, 11}, {0, 3, 0}, {2, 9});
    return build.Take();
}
MESH("Coach", Coach);
MESH("Coach/far", FarCoach);

TEST(ViewOfThePlayer, OpensBehindTheCornerOfACoach) {
    const Vec3 eye(0, 6.5f, 0);
    const PlayerInView player{.Feet = {-6.7f, 0, -5.3f}};
    MeshList list;
    list.Begin({.Eyes = {.Position = eye, .Rotation = LookRotation(player.Chest() - eye)}, .OpensFor = player});
    // Turned by 90 degrees, the coach lies along x from -15.8 to -4.8, and from z -4.35 to -1.85.
    // Seen from above, the line from the eye to the player enters its end at z -3.8 and leaves its
    // side at x -5.5. It cuts off just the corner, yet the coach must thin out by more than half.
    list.Add(MeshNamed("Coach"), {.Position = {-10.3f, 0, -3.1f}, .Rotation = FromEuler({0, 90, 0})});
    list.Finish();
    ASSERT_EQ(list.Count(MeshList::Eye), 1u);
    EXPECT_GT(list.Read(MeshList::Eye)[0].Drawn->Style / DrawnInstance::FirstThinnessBit, DrawnInstance::ThinnessSteps / 2);
}

TEST(ViewOfThePlayer, ThinsOutTheShapeThatStoodThereBefore) {
    const PlayerInView player{.Feet = {0, 0, 20}};
    const auto shapeSeen = [&](std::optional<PlayerInView> opensFor) {
        // A new list for each call, so that nothing is remembered from the one before.
        MeshList list;
        list.Begin({.Eyes = {.Position = {0, 1.5f, 0}}, .Coarseness = 4, .OpensFor = opensFor});
        list.Add(MeshNamed("Capsule"), {.Position = {0, 1, 17}});
        list.Finish();
        const std::vector<MeshList::Listed> seen = list.Read(MeshList::Eye);
        EXPECT_EQ(seen.at(0).State->IsOpened, opensFor.has_value());
        return seen.at(0).State->Mesh;
    };
    // First makes sure that Coarseness 4 picks another shape than the mesh's own; otherwise the
    // comparison below would prove nothing.
    EXPECT_NE(shapeSeen({}), Meshes::Find(MeshNamed("Capsule")));
    EXPECT_EQ(shapeSeen(player), shapeSeen({}));
}

// Its one bone tells it from the vehicle by State->Bones. Each draft of it below passes one
// placement for that bone.
Mesh Rider() {
    MeshBuilder build;
    build.Box({0, 0.9f, 0}, {0.4f, 1.8f, 0.3f});
    Mesh mesh = build.Take();
    mesh.Bones.push_back({"Hips"});
    return mesh;
}
MESH("Rider", Rider);

TEST(ViewOfThePlayer, WhoSitsInAVehicleThinsOutWithIt) {
    MeshList list;
    list.Begin({.Eyes = {.Position = {0, 3, 0}, .FieldOfView = 90},
                .OpensFor = PlayerInView{.Feet = {0, 0, 10}, .Size = {2.4f, 1.3f, 4.8f}}});
    const std::array bones{Placement()};
    // The van reaches to x 1.5: the first rider, from 1.2 to 1.6, overlaps it, and the second,
    // from 2 to 2.4, does not.
    for (const Vec3& place : {Vec3(1.4f, 0.4f, 5), Vec3(2.2f, 0, 5)})  // on the sill of its window, and beside it
        InstanceDraft(list, MeshNamed("Rider")).AddAt(Placement::Of(place), bones);
    // Comes after the riders, so what they take over from the van cannot be settled when they are
    // added.
    list.Add(MeshNamed("Van"), {.Position = {0.5f, 0, 5}});
    list.Finish();
    int thinned = 0, whole = 0;
    for (const MeshList::Listed& listed : list.Read(MeshList::Eye)) {
        if (listed.State->Bones > 0) ++(listed.State->IsOpened ? thinned : whole);
    }
    EXPECT_EQ(thinned, 1);
    EXPECT_EQ(whole, 1);
}

TEST(ViewOfThePlayer, ATrainThinsOutAsOneWhicheverOfItsCarsHidesHim) {
    MeshList list;
    // The cars are 12 m apart and 11 m long. At 0 the first covers x 0, in front of the player; at
    // 10 it is the second, from -7.5 to 3.5; at 20 it is the third, from -9.5 to 1.5.
    for (const float along : {0.0f, 10.0f, 20.0f}) {
        list.Begin({.Eyes = {.Position = {0, 2, 0}, .FieldOfView = 90}, .OpensFor = PlayerInView{.Feet = {0, 0, 12}}});
        for (int car = 0; car < 3; ++car) {
            InstanceDraft draft(list, MeshNamed("LongBus"));
            // The same number for each car makes them one whole, with one thinness.
            draft.SetWhole(1);
            draft.AddAt(Placement::Of({along - 12 * static_cast<float>(car), 0, 9}, FromEuler({0, 90, 0})));
        }
        list.Finish();
        const std::vector<MeshList::Listed> seen = list.Read(MeshList::Eye);
        ASSERT_GT(seen.size(), 1u);
        for (const MeshList::Listed& each : seen) {
            EXPECT_GT(each.Drawn->Style, 0) << along;
            EXPECT_EQ(each.Drawn->Style, seen[0].Drawn->Style) << along;
        }
    }
}

TEST(ViewOfThePlayer, SomebodyWhoShiftsHisWeightDoesNotFlicker) {
    MeshList list;
    double time = 5;
    // Plays 30 pictures of 0.02 s, 0.6 s in all, so that the thinness has settled before it is
    // read. The time is kept outside and runs on from call to call.
    const auto thinnessAt = [&](float aside) {
        const std::array bones{Placement()};
        for (int picture = 0; picture < 30; ++picture) {
            list.Begin({.Eyes = {.Position = {0, 1.5f, 0}}, .OpensFor = PlayerInView{.Feet = {0, 0, 4}}, .Time = time += 0.02});
            InstanceDraft(list, MeshNamed("Rider")).AddAt(Placement::Of({aside, 0, 2}), bones);
            list.Finish();
        }
        return list.Read(MeshList::Eye)[0].Drawn->Style / DrawnInstance::FirstThinnessBit;
    };
    // At 0.29 m the rider stays what he was: whole at first, but thin once he has been at 0.19.
    // Only well aside, at 0.6, does he become whole again. With a single limit between the two he
    // would flicker.
    EXPECT_EQ(thinnessAt(0.29f), 0);
    const int thin = thinnessAt(0.19f);
    EXPECT_GT(thin, DrawnInstance::ThinnessSteps / 2);
    EXPECT_EQ(thinnessAt(0.29f), thin);
    EXPECT_EQ(thinnessAt(0.19f), thin);
    EXPECT_EQ(thinnessAt(0.6f), 0) << "he has gone";
}

TEST(ViewOfThePlayer, WhateverLooksLikeItsNeighbourDoesNotThinOutWithIt) {
    MeshList list;
    const std::array bones{Placement()};
    for (const double time : {5.0, 5.1, 5.2, 5.3}) {
        list.Begin({.Eyes = {.Position = {0, 1.5f, 0}}, .OpensFor = PlayerInView{.Feet = {0, 0, 4}}, .Time = time});
        // Two riders and two masts, each pair with the same mesh; only those at x 0 stand before
        // the player. Remembering thinness by the mesh alone would pass it on to the neighbour.
        for (const float aside : {0.0f, 0.9f}) {
            InstanceDraft(list, MeshNamed("Rider")).AddAt(Placement::Of({aside, 0, 2}), bones);
            list.Add(MeshNamed("Mast"), {.Position = {aside, 0, 2}});
        }
        list.Finish();
        for (const MeshList::Listed& each : list.Read(MeshList::Eye))
            EXPECT_EQ(each.State->IsOpened, each.Drawn->Place.Position.x == 0) << time << ", bones: " << each.State->Bones;
    }
}

TEST(SmallThings, AreDrawnMorePlainlyAndGoOnceNobodySeesThem) {
    const Meshes::Looks looks = Meshes::LooksOf(MeshNamed("Mast"));
    MeshList list;
    // The null pointer stands for an empty list: at 400 m the mast, 0.15 m thin, is not drawn at
    // all.
    for (const auto& [distance, look] : {std::pair(20.0f, looks.Near), {300, looks.Tiny}, {400, nullptr}}) {
        list.Begin(Camera{.Position = {0, 2, 0}, .FieldOfView = 60});
        list.Add(MeshNamed("Mast"), {.Position = {0, 0, distance}});
        list.Finish();
        const std::vector<MeshList::Listed> seen = list.Read(MeshList::Eye);
        EXPECT_EQ(seen.empty() ? nullptr : seen[0].State->Mesh, look) << distance;
    }
}

TEST(Scenery, IsSimplerFromAfarAndThrowsTheSimplerShadow) {
    const auto tower = [](float width) {
        MeshBuilder build;
        build.Box({0, 10, 0}, {width, 20, width});
        return build.Take();
    };
    // The simpler tower is (4 - 3) / 2 = 0.5 m off on each side, which is the error given.
    const Scenery house(tower(4), tower(3), /*error=*/0.5f);
    // The house stays at the origin and the eye steps back. The width, 4 or 3, tells which of the
    // two shapes a view took.
    const auto widthsIn = [&](MeshList::View view, float distance) {
        MeshList list;
        list.Begin({.Eyes = Camera{.Position = {0, 2, -distance}, .FieldOfView = 60}});
        list.Add(house);
        list.Finish();
        std::vector<float> widths;
        for (const MeshList::Listed& listed : list.Read(view)) widths.push_back(listed.State->Mesh->Bounds.Size.x);
        return widths;
    };
    EXPECT_EQ(widthsIn(MeshList::Eye, 30), std::vector{4.0f});
    EXPECT_EQ(widthsIn(MeshList::FirstShadow, 30), std::vector{3.0f});
    EXPECT_EQ(widthsIn(MeshList::Eye, 1000), std::vector{3.0f});
}

TEST(SimplerMeshes, KeepShapesAndColoursAndLoseSpecks) {
    MeshBuilder build;
    build.SetColor(Rgb(0x808080));
    build.Ball({0, 5, 0}, Vec3(1));
    // Far smaller than the error, and 3 m off to the side, so it would show in the bounds if it
    // were kept.
    build.Box({3, 0, 0}, Vec3(0.02f));
    const Mesh ball = build.Take(), simple = Simplified(ball, /*error=*/0.5f);
    EXPECT_LT(simple.Triangles.size(), ball.Triangles.size() * 2 / 3);
    const MeshBounds bounds = BoundsOf(simple);
    EXPECT_NEAR(bounds.Center.y, 5, 0.3f);
    EXPECT_GT(bounds.Size.y, 1.4f);
    EXPECT_LT(bounds.Center.x + bounds.Size.x / 2, 2) << "the speck";

    for (const uint32_t color : {0x808080u, 0xFF0000u, 0x808080u}) {  // a stripe on a floor
        // Take has left the builder empty, so the first stripe is put at x -1, the red one at 0
        // and, as there is something in it by then, the last at 1.
        const float x = color == 0xFF0000 ? 0.0f : static_cast<float>(build.IsEmpty() ? -1 : 1);
        build.SetColor(Rgb(color));
        for (float z = 0; z < 5; ++z) build.Quad({x, 0, z}, {x, 0, z + 1}, {x + 1, 0, z + 1}, {x + 1, 0, z});
    }
    const Mesh floor = Simplified(build.Take(), 0.1f);
    // Each stripe of five quads melts into two triangles. The stripes may not melt into each
    // other, as the red would be lost.
    EXPECT_EQ(floor.Triangles.size() / 3, 6u);
    EXPECT_EQ(BoundsOf(floor).Size, Vec3(3, 0, 5));
}

TEST(SimplerMeshes, KeepPostsThatOneCanSee) {
    MeshBuilder build;
    // The post is 0.12 m across: a little more than the first error, which must leave it standing,
    // and far less than the second, at which it disappears.
    build.Cylinder(Zero, Up * 6.0f, /*radius=*/0.06f, 8);
    const Mesh post = build.Take();
    const MeshBounds bounds = BoundsOf(Simplified(post, /*error=*/0.1f));
    EXPECT_EQ(bounds.Size.y, 6);
    EXPECT_GT(std::min(bounds.Size.x, bounds.Size.z), 0.08f);
    EXPECT_TRUE(Simplified(post, /*error=*/1).Triangles.empty());
}

TEST(SimplerMeshes, KeepThePlatesOfASignBeforeIt) {
    MeshBuilder build;
    // The plate is 0.01 m thick, half the error, and still it must keep all its triangles.
    build.Box(Zero, {0.3f, 0.6f, 0.01f});
    const Mesh letter = build.Take();
    EXPECT_EQ(Simplified(letter, /*error=*/0.02f).Triangles.size(), letter.Triangles.size()) << "a corner would go to the back";
}

TEST(DrawingPace, RaisesTheLevelAgainOnceThatWouldHold) {
    Peer peer("player");
    const Peer::Scope as(peer);
    DrawingPace pace;
    // By its level: how long pictures take.
    const auto play = [&](std::array<double, 3> frames, double seconds) {
        int changes = 0;
        while (seconds > 0) {
            const int before = DrawingQuality::Level();
            const double frame = frames[static_cast<size_t>(before)];
            pace.Add(frame);
            seconds -= frame;
            changes += DrawingQuality::Level() != before;
        }
        return changes;
    };
    DrawingQuality::SuggestLevel(2);
    play({0.03, 0.05, 0.1}, 60);
    EXPECT_EQ(DrawingQuality::Level(), 0) << "a fight; a higher level would be too slow again";
    play({0.005, 0.01, 0.02}, 60);
    EXPECT_EQ(DrawingQuality::Level(), 2) << "a quiet street, but no more than at first";
    EXPECT_EQ(play({0.005, 0.01, 0.02}, 600), 0);
    // Level 1 is fast and level 2 far too slow, which tempts it up again and again. Fewer than 20
    // changes in an hour mean that a climb that failed is not soon repeated.
    EXPECT_LT(play({0.005, 0.01, 0.1}, 3600), 20) << "to and fro";
}

TEST(DrawingPace, LowersTheLevelOfASlowMachineUnlessThePlayerHasChosen) {
    Peer peer("player");
    const Peer::Scope as(peer);
    // Each call starts with a new DrawingPace and counts how often Add says that it lowered the
    // level.
    const auto play = [](double frame, int seconds) {
        DrawingPace pace;
        int lowered = 0;
        for (int i = 0; i < seconds / frame; ++i) lowered += pace.Add(frame);
        return lowered;
    };
    DrawingQuality::SuggestLevel(2);
    EXPECT_EQ(play(/*frame=*/0.02, /*seconds=*/60), 0);
    // Neither 50 slow frames within 5 s nor, below, four frames of 5 s each may count as a slow
    // machine; it takes a longer spell of slow frames.
    EXPECT_EQ(play(0.1, 5), 0) << "another program";
    EXPECT_EQ(play(/*frame=*/5, /*seconds=*/20), 0) << "a scene that loads";
    EXPECT_EQ(play(0.1, 60), 2);
    EXPECT_EQ(DrawingQuality::Level(), 0);
    // SetLevel is the player's choice, unlike SuggestLevel above: the same slow minute no longer
    // moves the level.
    DrawingQuality::SetLevel(3);
    EXPECT_EQ(play(0.1, 60), 0);
    EXPECT_EQ(DrawingQuality::Level(), 3);
}

TEST(DrawingPace, BeginsWhereTheLastRunEndedAndRisesOnAFasterMachine) {
    Peer peer("player");
    const Peer::Scope as(peer);
    DrawingQuality::SuggestLevel(2);
    // Goes one level below the suggested 2 at once, so the suggestion has to come first.
    DrawingPace pace(/*lowered=*/1);
    EXPECT_EQ(DrawingQuality::Level(), 1);
    // 6000 frames of 0.01 s are one minute, after which the lost level is back and Lowered has
    // returned to 0.
    for (int frame = 0; frame < 60 * 100; ++frame) pace.Add(0.01);
    EXPECT_EQ(DrawingQuality::Level(), 2);
    EXPECT_EQ(pace.Lowered(), 0);
}

}  // namespace
}  // namespace engine
