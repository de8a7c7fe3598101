/*
 * Plays building as the owner of a ground does and reads the outcome from what another peer sees,
 * from the money and from the notes on the screen. A test either drives BSystem, which has the
 * kind in hand, its position and canPlace, or gives orders to the server's PlacementModule. Cells
 * are 3.84 m wide, so their middles lie at 1.92 and 5.76 and their edges at 0 and 3.84; storeys
 * repeat every 4.16 m. Some tests pick buildings by their index in FindAll and so depend on the
 * order of the purchases before.
 */
#include "engine/physics/WalkingCapsule.h"
#include "engine/ui/OneFrame.h"
#include "game/property/BSystem.h"
#include "game/screens/WarningTextManager.h"
#include "game/screens/WorldLabel.h"
#include "game/world/Situation.h"
#include "game/world/WorldScreen.h"
#include "tests/game/property/BuildSite.h"

#include <gmock/gmock.h>

namespace game {
namespace {

using testing::ElementsAre;

// With a first tile, which lies at 192 8 192.
struct Building : testing::Test, BuildSite {
    // The floor stays in hand after the click, so a test that wants empty hands presses Escape
    // first. Of the 500 at the start, 8 are spent by now.
    Building() {
        Stand(me, 1, {1.9f, 0, -4});
        Stand(other, 2, {2.9f, 0, -4});
        Press(me, Key::Digit1);
        Look(me, {2, 0, 2});
        Press(me, MouseButton::Left);
    }
};

TEST_F(Building, SnapsFromTileToTileAndWallsOntoEdges) {
    // Just past the edge at 3.84, so the next cell is meant: its middle is 1.92 + 3.84 = 5.76.
    Look(me, {2, 0, 4});
    Press(me, MouseButton::Left);
    EXPECT_THAT(SeenBy(other), ElementsAre("Wooden floor at 192 8 192", "Wooden floor at 192 8 576"));
    // Stairs are only chosen here, never clicked: the note tells what they would replace, and
    // neither floor nor money may change.
    me.Do([] { Me().Owner().GetInChildren<BSystem>()->Choose(PlaceableSO::GetPlaceableSO("Stairs")); });
    Look(me, {2, 0, 3});
    EXPECT_THAT(me.Do([] { return ui::OneFrameTexts(); }), testing::Contains("Replaces Wooden floor. You get $6 back"));
    Look(me, {2, 0.16f, 7.2f});
    Press(me, Key::Digit2);
    // The second click meets an edge that is already filled and must buy nothing. The sum below
    // would show it: two floors at 8 and one wall at 10 leave 474.
    for (int i = 0; i < 2; ++i) Press(me, MouseButton::Left);
    EXPECT_THAT(SeenBy(other), testing::Contains("Wall at 192 216 768")) << "the edge at which he looks, behind two others";
    EXPECT_FALSE(me.Do([] { return Me().Owner().GetInChildren<BSystem>()->preview->IsActiveInHierarchy(); }))
        << "the new wall doesn't turn red";
    EXPECT_EQ(Funds(), 500 - 8 - 8 - 10);
    EXPECT_EQ(SeenBy(me), SeenBy(other));
}

TEST_F(Building, AClickBuysWhatTheLastPictureShowed) {
    Look(me, {2, 0, 4});
    // Look moves five pixels a degree, half of what it takes, so 300 pixels turn the view by about
    // 30 degrees.
    me.Do([] { Input::Current().MoveMouse({-300, 0}); });  // the view has turned when the next frame begins
    world.Frame();
    Press(me, MouseButton::Left);
    EXPECT_THAT(SeenBy(other), ElementsAre("Wooden floor at 192 8 192", "Wooden floor at 192 8 576"));
    // Without this check, the test would also pass if the mouse hadn't turned him at all.
    EXPECT_LT(me.Do([&] { return Me().Owner().GetInChildren<BSystem>()->position.x - ground.x; }), 0) << "he looks elsewhere";
}

TEST_F(Building, AnotherKindTakesThePlaceOfAFloorOrWall) {
    // Looks again after each choice, as the note depends on both kind and aim, and gives the peers
    // 60 frames to catch up.
    const auto choose = [&](const char* kind) {
        me.Do([&] { Me().Owner().GetInChildren<BSystem>()->Choose(PlaceableSO::GetPlaceableSO(kind)); });
        Look(me, {1.9f, 0.16f, 2});
    };
    const auto note = [&] { return me.Do([] { return ui::OneFrameTexts(); }); };
    // Takes the last entry of FindAll for the newest building, so it has to follow the order it
    // undoes with no other in between.
    const auto sellNewest = [&] {
        world.Server.Do([] { BuilderOf(1).CmdEditDelete(Stage::Current().FindAll<PlaceableObject>().back()->NetId()); });
        world.Run(0.2f);
    };
    Order("Table", {2.8f, 0.54f, 0.7f});
    choose("Stairs");
    EXPECT_THAT(note(), testing::Contains("Sell or move this first: Table")) << "the steps would lead through it";
    sellNewest();
    // The order counts: the wall holds up the ceiling at 4.24, and the ceiling bears the table.
    Order("Wall", {1.92f, 2.16f, 3.84f});
    Order("Wooden floor", {1.92f, 4.24f, 1.92f});
    Order("Table", {1.92f, 4.7f, 1.92f});
    choose("Stairs");
    EXPECT_THAT(note(), testing::Contains("Sell or move this first: Table above")) << "it stands on the ceiling";
    sellNewest();
    choose("Stairs");
    EXPECT_THAT(note(), testing::Contains("Replaces Wooden floor, Wooden floor above. You get $12 back"));
    // Read after the other purchases, so that only the click counts: 6 back for each of two
    // floors, 20 for the stairs, 8 less in all.
    const int funds = Funds();
    Press(me, MouseButton::Left);
    EXPECT_THAT(SeenBy(other), ElementsAre("Wall at 192 216 384", "Stairs at 192 8 192"));
    EXPECT_EQ(Funds(), funds + 12 - 20);
    // This ceiling covers z from 3.84 to 7.68 and so rests on the same wall from its other side.
    // The railing may not replace that wall, but a wall with a door may.
    Order("Wooden floor", {1.92f, 4.24f, 5.76f});
    Order("Railing", {1.92f, 2.16f, 3.84f});
    EXPECT_THAT(SeenBy(other), testing::Contains("Wall at 192 216 384")) << "a ceiling lies on it";
    Order("Wall with door", {1.92f, 2.16f, 3.84f});
    EXPECT_THAT(SeenBy(other), testing::Contains("Wall with door at 192 216 384"));
}

TEST_F(Building, StairsAboveStairsLeadBack) {
    Order("Stairs", {1.92f, 0.08f, 1.92f}, 90);
    Order("Wall", {1.92f, 2.16f, 3.84f});
    // Each of these needs something that is already there: the one at x 1.92 has the wall at z
    // 3.84, the next lies beside it, and those of the following line lie beside that one, at z
    // 1.92 and 9.6.
    for (const float x : {1.92f, 5.76f}) Order("Wooden floor", {x, 4.24f, 5.76f});
    for (const float z : {1.92f, 9.6f}) Order("Wooden floor", {5.76f, 4.24f, z});
    Stand(me, 1, {3, 4.4f, 6});
    const auto hands = [] { return Me().Owner().GetInChildren<BSystem>(); };
    me.Do([&] { hands()->Choose(PlaceableSO::GetPlaceableSO("Wooden floor")); });
    // Aims into the open shaft above the stairs, where the note names the stairs as the reason.
    Look(me, {1.9f, 4.2f, 2});
    EXPECT_THAT(me.Do([] { return ui::OneFrameTexts(); }),
                testing::Contains("The stairs end here. Beside them, a floor needs a wall below"));
    // Aims high into the air, away from the shaft, and so gets the general rule.
    Look(me, {3, 30, 20});
    EXPECT_THAT(me.Do([] { return ui::OneFrameTexts(); }),
                testing::Contains("Up here, a floor needs a wall below or a floor beside it"));
    me.Do([&] { hands()->Choose(PlaceableSO::GetPlaceableSO("Stairs")); });
    // The aims differ in height from 3 to 4.32 m, but all must lead to the one place for the next
    // flight: 0.08 + 4.16 = 4.24.
    for (const Vec3 aim : {Vec3(1.9f, 4.2f, 2), Vec3(1, 3, 0.5f), Vec3(3, 4.2f, 3), Vec3(3.4f, 4.32f, 3.3f)}) {
        Look(me, aim);
        EXPECT_TRUE(me.Do([&] { return hands()->canPlace; })) << aim.x << ' ' << aim.y << ' ' << aim.z;
        EXPECT_NEAR(me.Do([&] { return hands()->position.y - ground.y; }), 4.24f, 0.01f);
    }
    Press(me, MouseButton::Left);
    EXPECT_THAT(SeenBy(other), testing::IsSupersetOf({"Stairs at 192 8 192", "Upper stairs at 192 424 192"}));
    // Both orders name the same place, 4.16 above the second flight, and differ only in their
    // turn. 0 is refused and 90 accepted, which is the turn of the lowest flight.
    Order("Stairs", {1.92f, 8.4f, 1.92f});
    EXPECT_THAT(SeenBy(other), testing::Not(testing::Contains("Upper stairs at 192 840 192")))
        << "they would end in a wall of steps";
    Order("Stairs", {1.92f, 8.4f, 1.92f}, 90);
    EXPECT_THAT(SeenBy(other), testing::Contains("Upper stairs at 192 840 192"));
}

TEST_F(Building, AStairwellIsClimbedFromFlightToFlight) {
    for (const float storey : {0, 1, 2}) {
        const float height = storey * PlaceableSO::Storey;
        // Turns of 0, 180 and 360 degrees let each flight run against the one below, so that it
        // begins where that one ends.
        Order("Stairs", {1.92f, height + 0.08f, 1.92f}, 180 * storey);
        for (const float side : {0, 90, 180, 270}) {
            if (storey == 0 && side == 180) continue;  // the way in
            // Half a cell from the middle in the direction of side lies an edge: 0 gives z = 3.84,
            // 90 gives x = 3.84, 180 gives z = 0. The wall takes the same turn to run along it.
            Order("Wall", Vec3(1.92f, height + 2.16f, 1.92f) + AngleAxis(side, Up) * Forward * 1.92f, side);
        }
    }
    Press(me, Key::Escape);
    Stand(me, 1, {2.87f, 0.3f, 0.2f});
    const auto place = [&] { return me.Do([&] { return PlaceOf(1) - ground; }); };
    // Up at x 2.87, across at z 3.5, back up at x 0.95, across at z 0.35 and up once more: three
    // flights.
    for (const Vec2 corner :
         {Vec2(2.87f, 3.5f), Vec2(0.95f, 3.5f), Vec2(0.95f, 0.35f), Vec2(2.87f, 0.35f), Vec2(2.87f, 3.5f)}) {
        const auto way = [&] { return Vec3(corner.x, 0, corner.y) - Flat(place()); };
        // He stands while Look turns him, then walks for 0.2 s and aims anew. The limit of 20
        // steps a corner lets the test fail at the height below if he gets stuck, instead of
        // running forever.
        for (int i = 0; i < 20 && Length(way()) > 0.3f; ++i) {
            // A mark 20 m ahead keeps his course nearly straight, although the view starts at the
            // camera and not at his feet.
            Look(me, place() + Up + Normalized(way()) * 20.0f);
            me.Do([] { Input::Current().Press(Key::W); });
            world.Run(0.2f);
            me.Do([] { Input::Current().Release(Key::W); });
        }
    }
    EXPECT_GT(place().y, 3 * PlaceableSO::Storey);
}

TEST_F(Building, StairsLeadUpAndDownAtTheirEdges) {
    Order("Stairs", {1.92f, 0.08f, 1.92f});
    Order("Wall", {5.76f, 2.16f, 3.84f});
    for (const float x : {1.92f, 5.76f}) Order("Wooden floor", {x, 4.24f, 5.76f});
    for (const float x : {-1.92f, 5.76f}) Order("Wooden floor", {x, 4.24f, 1.92f});
    Press(me, Key::Escape);
    // Returns his height above the ground after a straight walk. The keys are let go at the end,
    // or he would walk on while the next call places and turns him.
    const auto heightAfter = [&](const Vec3& from, const Vec3& to, float seconds = 5) {
        Stand(me, 1, from);
        Look(me, to);
        me.Do([] { Input::Current().Press(Key::W); });
        world.Run(seconds);
        me.Do([] { Input::Current().ReleaseAll(); });
        return me.Do([&] { return PlaceOf(1).y - ground.y; });
    };
    EXPECT_GT(heightAfter({2.6f, 4.2f, 3.15f}, {-20, 4, 3.15f}, 2), PlaceableSO::Storey) << "he hangs at the landing";
    // Lanes across the right half of the stairs, the last only 15 cm from the edge at 3.84. That
    // one is tried upwards only; the others also downwards, where he must end less than 1 m up.
    for (const float x : {2.2f, 2.87f, 3.5f, 3.69f}) {
        EXPECT_GT(heightAfter({x, 0.3f, 0.4f}, {x, 20, 60}), PlaceableSO::Storey) << x << ": he hangs at a post or a ceiling";
        if (x > 3.6f) continue;
        EXPECT_LT(heightAfter({x, 4.5f, 3.5f}, {x, 0, -40}), 1) << x << ": he goes on along the edge of the ceiling";
    }
}

TEST_F(Building, ARailGuardsTheEndOfStairsUntilTheNextFlightBeginsThere) {
    Order("Stairs", {1.92f, 0.08f, 1.92f});
    // Starts on the landing and walks back towards lower z, over the open half of the shaft. If he
    // stays at the height of a storey, something stopped him; a fall would end lower and a climb
    // higher.
    const auto heightAfterWalkingOn = [&] {
        Stand(me, 1, {1, 4.4f, 3.5f});
        Look(me, {1, 5, -20});
        me.Do([] { Input::Current().Press(Key::W); });
        world.Run(1);
        me.Do([] { Input::Current().ReleaseAll(); });
        return me.Do([&] { return PlaceOf(1).y - ground.y; });
    };
    EXPECT_NEAR(heightAfterWalkingOn(), PlaceableSO::Storey, 0.2f);
    // Turned by 180, this flight has its foot on the landing and leads up the way he walks, so the
    // same second now takes him more than 1 m higher.
    Order("Stairs", {1.92f, 4.24f, 1.92f}, 180);
    EXPECT_GT(heightAfterWalkingOn(), PlaceableSO::Storey + 1);
    world.Server.Do([] {
        // Found by name, since a flight ordered as "Stairs" at this height stands there as "Upper
        // stairs".
        for (const PlaceableObject* each : Stage::Current().FindAll<PlaceableObject>())
            if (each->placeableSO->uniqueName == "Upper stairs") BuilderOf(1).CmdEditDelete(each->NetId());
    });
    world.Run(0.3f);
    EXPECT_NEAR(heightAfterWalkingOn(), PlaceableSO::Storey, 0.2f);
}

TEST_F(Building, FloorsAndWallsAreAimedPastFurnitureAndOntoRoofs) {
    // On the lawn, the table's middle is at 0.38; on a floor, whose top is at 0.16, it would be at
    // 0.54 as in the other tests.
    Order("Table", {5.5f, 0.38f, 1.92f});
    Look(me, {5.5f, 0.7f, 1.92f});
    EXPECT_EQ(me.Do([&] { return Me().Owner().GetInChildren<BSystem>()->position.y - ground.y; }), 0.08f) << "not on the table";
    Order("Roof", {1.92f, 4.24f, 1.92f});
    // These walls are one storey above the usual 2.16 and stand on two edges of the roof, z = 3.84
    // and x = 3.84. The second is turned to run along its edge.
    Order("Wall", {1.92f, 6.32f, 3.84f});
    Order("Wall", {3.84f, 6.32f, 1.92f}, 90);
    EXPECT_THAT(SeenBy(other), testing::IsSupersetOf({"Wall at 192 632 384", "Wall at 384 632 192"}));
}

TEST_F(Building, GoesBackIntoItsHoleWhenOneLooksAtTheWallBehind) {
    Order("Stairs", {1.92f, 0.08f, 1.92f});
    Order("Wall with window", {1.92f, 2.16f, 3.84f});
    Press(me, Key::Escape);
    Stand(me, 1, {1.9f, 0, -2});
    Look(me, {0.4f, 0.16f, 1.5f});
    // Picks up the stairs. From here on, position is where they would be put down.
    Press(me, Key::E);
    Look(me, {1, 1, 3.8f});
    const auto place = [&] { return me.Do([&] { return Me().Owner().GetInChildren<BSystem>()->position - ground; }); };
    EXPECT_LT(Length(place() - Vec3(1.92f, 0.08f, 1.92f)), 0.01f);
    EXPECT_TRUE(me.Do([] { return Me().Owner().GetInChildren<BSystem>()->canPlace; }));
    // The same wall, aimed at higher up: now the place is one storey above, at 4.24.
    Look(me, {1, 3.5f, 3.8f});
    EXPECT_NEAR(place().y, 4.24f, 0.01f) << "a ceiling";
}

TEST_F(Building, NothingIsLeftInTheAir) {
    Order("Table", {1.9f, 0.54f, 1.92f});
    Order("Wall", {1.92f, 2.16f, 3.84f});
    Press(me, Key::Escape);
    Look(me, {3.5f, 0.16f, 0.4f});
    Press(me, Key::E);
    EXPECT_FALSE(me.Do([] { return Me().Owner().GetInChildren<BSystem>()->IsEditing(); }));
    // Tells by the count that the other peer sees whether the sale went through. The numbers shift
    // with each success: at first 0 is the floor, 1 the table and 2 the wall.
    const auto sell = [&](size_t number) {
        const size_t before = SeenBy(other).size();
        world.Server.Do([&] { BuilderOf(1).CmdEditDelete(Stage::Current().FindAll<PlaceableObject>().at(number)->NetId()); });
        world.Run(0.2f);
        return SeenBy(other).size() < before;
    };
    EXPECT_FALSE(sell(0)) << "a table stands on the floor";
    EXPECT_TRUE(sell(1));
    // With the table gone, the floor may go, and the wall becomes number 0.
    EXPECT_TRUE(sell(0)) << "the wall stands on the lawn as well";
    Order("Stone floor", {1.92f, 4.24f, 1.92f});
    // The wall at z = 3.84 lies between these two ceilings and touches both. So it can't be sold,
    // but either ceiling can go without the other falling.
    Order("Stone floor", {1.92f, 4.24f, 5.76f});
    EXPECT_FALSE(sell(0)) << "ceilings lie on it";
    EXPECT_TRUE(sell(1)) << "the wall holds the other one, too";
}

// The wall upstairs stands on the ceiling that stairs would open. Its corner touches a wall downstairs.
TEST_F(Building, AWallDoesNotHangByItsCorner) {
    // The ceiling over this floor has no wall of its own and lies beside the one at x 1.92. The
    // upper wall spans x from 3.84 to 7.68, the lower one from 0 to 3.84: they meet only at 3.84.
    Order("Wooden floor", {5.76f, 0.08f, 1.92f});
    Order("Wall", {1.92f, 2.16f, 3.84f});
    Order("Wooden floor", {1.92f, 4.24f, 1.92f});
    Order("Wooden floor", {5.76f, 4.24f, 1.92f});
    Order("Wall", {5.76f, 6.32f, 3.84f});
    // Not a mere question: each call orders the stairs, so the one that returns true has also
    // built them.
    const auto hasStairs = [&] {
        Order("Stairs", {5.76f, 0.08f, 1.92f});
        const std::vector<std::string> all = SeenBy(other);
        return std::ranges::find(all, "Stairs at 576 8 192") != all.end();
    };
    EXPECT_FALSE(hasStairs());
    me.Do([] { Me().Owner().GetInChildren<BSystem>()->Choose(PlaceableSO::GetPlaceableSO("Stairs")); });
    Look(me, {5.6f, 0.16f, 1.9f});
    EXPECT_THAT(me.Do([] { return ui::OneFrameTexts(); }), testing::Contains("Sell or move this first: Wall above"));
    world.Server.Do([] { BuilderOf(1).CmdEditDelete(Stage::Current().FindAll<PlaceableObject>().back()->NetId()); });
    world.Run(0.2f);
    EXPECT_TRUE(hasStairs());
}

// After a pause of the line, several orders arrive in one frame.
TEST_F(Building, WhatHasJustBeenSoldHoldsNothingUp) {
    Order("Wall", {1.92f, 2.16f, 3.84f});
    Order("Wall", {1.92f, 2.16f, 0});
    Order("Stone floor", {1.92f, 4.24f, 1.92f});
    world.Server.Do([] {
        const auto all = Stage::Current().FindAll<PlaceableObject>();
        // 0 is the first floor, 1 the wall at z = 3.84 and 2 the one at z = 0. Either alone could
        // hold the ceiling, so the first sale succeeds, and the second must already count without
        // that wall.
        for (const size_t wall : {1, 2}) BuilderOf(1).CmdEditDelete(all.at(wall)->NetId());
    });
    world.Run(0.2f);
    EXPECT_THAT(SeenBy(other), ElementsAre("Wooden floor at 192 8 192", "Wall at 192 216 0", "Stone floor at 192 424 192"));
}

TEST_F(Building, IsMovedAndSoldByItsOwnerAlone) {
    Press(me, Key::Escape);  // nothing in hand
    // The stranger goes first, while the floor is still in its old place: his E and click must
    // change nothing. Then the same steps by the owner move it to z = 5.76.
    for (TestPeer* peer : {&other, &me}) {
        const float x = peer == &me ? 1.4f : 2.6f;
        Stand(*peer, peer == &me ? 1 : 2, {x, 0, -0.7f});
        EXPECT_THAT(peer->Do([] { return ui::OneFrameTexts(); }), testing::IsEmpty()) << "he looks over it";
        Look(*peer, {x, 0.16f, 0.3f});
        const auto note = peer->Do([] { return ui::OneFrameTexts(); });
        EXPECT_THAT(note, testing::Contains(testing::HasSubstr(peer == &me ? "E to move it" : "Wooden floor, built by ")));
        Press(*peer, Key::E);
        Look(*peer, {2, 0, 6});
        Press(*peer, MouseButton::Left);
        EXPECT_THAT(SeenBy(other), ElementsAre(peer == &me ? "Wooden floor at 192 8 576" : "Wooden floor at 192 8 192"));
    }
    Press(me, Key::E);
    const auto isMoving = [&] { return me.Do([] { return Me().Owner().GetInChildren<BSystem>()->IsEditing(); }); };
    EXPECT_TRUE(isMoving());
    // Each of these buttons must put the floor back unsold. The E at the end of the round picks it
    // up again, so he also holds it after the loop.
    for (const DeviceButton back : {DeviceButton(Key::Escape), DeviceButton(PadButton::Start), DeviceButton(PadButton::East)}) {
        Press(me, back);
        EXPECT_FALSE(isMoving()) << back.Index();
        EXPECT_THAT(SeenBy(me), ElementsAre("Wooden floor at 192 8 576")) << "it stays where it was";
        Press(me, Key::E);
    }
    Press(me, Key::Delete);
    EXPECT_TRUE(isMoving()) << "he must hold it";
    // Press lets go at once, which must not sell. Held down for 0.8 s, the key does, and 6 of the
    // price of 8 come back; moving has cost nothing.
    me.Do([] { Input::Current().Press(Key::Delete); });
    world.Run(0.8f);
    EXPECT_THAT(SeenBy(other), testing::IsEmpty());
    EXPECT_EQ(Funds(), 500 - 8 + 6);
}

TEST_F(Building, FurnitureFindsAPlaceWhereAllOfItStands) {
    world.Server.Do([&] { BuilderOf(1).CmdPlace("Wall", ground + Vec3(1.92f, 2.16f, 3.84f), Identity); });
    world.Run(0.2f);
    const auto hands = [] { return Me().Owner().GetInChildren<BSystem>(); };
    me.Do([&] { hands()->Choose(PlaceableSO::GetPlaceableSO("Sofa")); });  // 2 x 0.84 x 0.9 m
    // Heights are half the sofa's 84 cm, plus 16 on a floor: 42 or 58. Before the wall, 330 + 45 =
    // 375 stops just short of the aim at 376. In the corner, 293 + 100 = 393 may jut 9 cm over the
    // edge at 384. Beside the floor, -54 + 45 = -9 leaves a gap of that size.
    struct {
        const char* What;
        Vec3 Aim;
        Int3 Place;  // cm
    } const aims[] = {
        {"before a wall", {2, 1.5f, 3.76f}, {200, 58, 330}},
        {"in the corner of a floor, not half over the lawn", {3.8f, 0.16f, 0.1f}, {293, 58, 36}},
        {"on the lawn beside a floor", {1, 0, -0.3f}, {100, 42, -54}},
        {"on the ground's edge, not half over it", {7.6f, 0, 0}, {676, 42, 0}},
    };
    for (const auto& [what, aim, place] : aims) {
        Look(me, aim);
        const Vec3 spot = me.Do([&] { return (hands()->position - ground) * 100.0f; });
        EXPECT_LT(Length(spot - Vec3(place)), 3) << what << ": " << spot.x << ' ' << spot.y << ' ' << spot.z;
        EXPECT_TRUE(me.Do([&] { return hands()->canPlace; })) << what;
    }
    Look(me, aims[0].Aim);
    const int funds = Funds();
    // The first click buys the sofa for 18. The other two meet the one that now stands there.
    for (int i = 0; i < 3; ++i) Press(me, MouseButton::Left);
    EXPECT_EQ(Funds(), funds - 18) << "no second one stands on it, in it or beside it";
    EXPECT_TRUE(me.Do([&] { return hands()->preview->IsActiveInHierarchy(); })) << "it shows what is in the way";
    // Called on the server without a look by the hand, so the server itself has to find that the
    // place is taken.
    world.Server.Do([&] { BuilderOf(1).CmdPlace("Sofa", ground + Vec3(2.2f, 0.58f, 3.2f), Identity); });
    EXPECT_EQ(Funds(), funds - 18) << "an order that came late";
    world.Server.Do([&] {
        const PlaceableObject& sofa = *Stage::Current().FindAll<PlaceableObject>().back();
        // This move of 10 cm overlaps only the sofa's own old place and is accepted. The next
        // would push it into the wall at 3.84 and must leave it at 330.
        BuilderOf(1).CmdEdit(sofa.NetId(), ground + Vec3(1.9f, 0.58f, 3.3f), Identity);
        BuilderOf(1).CmdEdit(sofa.NetId(), ground + Vec3(1.9f, 0.58f, 3.8f), Identity);
    });
    world.Run(0.2f);
    EXPECT_THAT(SeenBy(other), testing::Contains("Sofa at 190 58 330")) << "it isn't in its own way, but a wall is";
    me.Do([&] { hands()->Choose(PlaceableSO::GetPlaceableSO("Wooden floor")); });
    Look(me, {0.5f, 0.16f, 3.5f});
    EXPECT_FALSE(me.Do([&] { return hands()->canPlace; })) << "behind the wall, at whose foot he looks from afar";
}

// With a shelf behind him, the camera is at his head, and the wall before him less than 2 m away.
TEST_F(Building, FurnitureStaysInTheRoomWhereOneSeesIt) {
    world.Server.Do([&] {
        const char* const walls[] = {"Wall", "Wall with window"};
        // Turns the offset to the edge by 90 degrees a round: z = 3.84, x = 3.84, z = 0, x = 0.
        // Plain walls thus face each other, and so do those with windows.
        for (int i = 0; i < 4; ++i) {
            const Quat turn = AngleAxis(90.0f * static_cast<float>(i), Up);
            BuilderOf(1).CmdPlace(walls[i % 2], ground + Vec3(1.92f, 2.16f, 1.92f) + turn * Vec3(0, 0, 1.92f), turn);
        }
        BuilderOf(1).CmdPlace("Stone floor", ground + Vec3(1.92f, 4.24f, 1.92f), Identity);
        BuilderOf(1).CmdPlace("Bookshelf", ground + Vec3(3.58f, 1.16f, 1.92f), AngleAxis(90, Up));
    });
    Stand(me, 1, {3, 0.2f, 2.7f});
    const auto hands = [] { return Me().Owner().GetInChildren<BSystem>(); };
    for (const char* kind : {"House plant", "Table", "Sofa"}) {
        me.Do([&] { hands()->Choose(PlaceableSO::GetPlaceableSO(kind)); });
        // Low, middle and high aims at the far wall. Wherever he looks, the place must be free and
        // its middle inside the room, between 0 and 3.8 on both axes.
        for (const Vec3 aim : {Vec3(1.9f, 0.9f, 3.8f), Vec3(0.1f, 1.7f, 3.8f), Vec3(2.5f, 0.2f, 3.8f)}) {
            Look(me, aim);
            const Vec3 spot = me.Do([&] { return hands()->position - ground; });
            EXPECT_TRUE(me.Do([&] { return hands()->canPlace; })) << kind << " at height " << aim.y;
            EXPECT_TRUE(spot.x > 0 && spot.x < 3.8f && spot.z > 0 && spot.z < 3.8f) << kind << ": " << spot.x << ' ' << spot.z;
        }
    }
    Look(me, {2.5f, 3.8f, 3.8f});
    EXPECT_FALSE(me.Do([&] { return hands()->canPlace; })) << "a sofa below the picture";
    me.Do([&] { hands()->Choose(PlaceableSO::GetPlaceableSO("Roof")); });
    Look(me, {1.9f, 0.3f, 3.8f});
    EXPECT_FALSE(me.Do([&] { return hands()->canPlace; })) << "a roof above it, on the wall";
    Look(me, {0.4f, 0.16f, 2.7f});
    EXPECT_FALSE(me.Do([&] { return hands()->canPlace; })) << "a floor behind the wall";
    // The return ends the search at the first match. With the ceiling gone, the roof has a free
    // place over the walls.
    world.Server.Do([&] {
        for (PlaceableObject* each : Stage::Current().FindAll<PlaceableObject>())
            if (each->Name() == "Stone floor") return BuilderOf(1).CmdEditDelete(each->NetId());
    });
    Look(me, {0.3f, 2.5f, 3.8f});
    EXPECT_TRUE(me.Do([&] { return hands()->canPlace; })) << "a roof of which he sees the edge";
    me.Do([&] { hands()->Choose(PlaceableSO::GetPlaceableSO("Stairs")); });
    Look(me, {0.3f, 2, 3.8f});
    EXPECT_FALSE(me.Do([&] { return hands()->canPlace; })) << "stairs of which he sees no more than that";
}

TEST_F(Building, BesideTheGroundASignAndTheKeysSayWhatToDo) {
    Press(me, Key::Escape);
    const auto isSignRead = [&] {
        return me.Do([] { return BuilderOf(1).propertyArea->sign->label->Owner().IsActiveInHierarchy(); });
    };
    EXPECT_FALSE(isSignRead()) << "it would hang before the walls of his house";
    // Beyond his ground, looking back at it: here the sign is shown, while the key for a floor
    // brings a warning and leaves his hand empty.
    Stand(me, 1, {1.9f, 0, 9});
    Look(me, {1.9f, 0, 5});
    EXPECT_TRUE(isSignRead());
    Press(me, Key::Digit1);
    EXPECT_TRUE(me.Do([] { return WarningTextManager::Instance().toast->IsShown(); }));
    EXPECT_FALSE(me.Do([] { return Me().Owner().GetInChildren<BSystem>()->currentPlaceableSO; }));
    Stand(me, 1, {1.9f, 0, 4.6f});
    Look(me, {1.9f, 0.16f, 3.6f});
    const auto notes = [&] { return me.Do([] { return ui::OneFrameTexts(); }); };
    // Goes frame by frame for as long as the warning exists, even while it fades, and checks in
    // each that no note is drawn with it.
    while (me.Do([] { return WarningTextManager::Instance().toast->Owner().IsActive(); })) {
        EXPECT_THAT(notes(), testing::IsEmpty()) << "both stand in the middle";
        world.Frame();
    }
    // One more frame, since the notes of the last one were still held back by the warning.
    world.Frame();
    EXPECT_THAT(notes(), testing::Contains(testing::HasSubstr("E to move it")));
}

TEST_F(Building, GroundsLieCloserTogetherThanAPlayerIsWide) {
    const auto isOnGround = [&] { return me.Do([] { return Me().Owner().Get<Situation>()->inPropertyArea; }); };
    Press(me, Key::Escape);
    EXPECT_TRUE(isOnGround());
    // Each peer works this out for the same player in its own instance, so the server and the
    // other client are asked as well.
    for (TestPeer* peer : {&world.Server, &other}) {
        peer->Do(
            [] { EXPECT_TRUE(PlayerNumber(1).Owner().Get<Situation>()->inPropertyArea) << "who shoots at him must know"; });
    }
    // Walks him backwards from z = -4 to beyond -9, off his own ground.
    me.Do([] { Input::Current().Press(Key::S); });
    world.Run(4);
    EXPECT_LT(me.Do([&] { return (PlaceOf(1) - ground).z; }), -9);
    EXPECT_TRUE(isOnGround()) << "of the neighbour";
    me.Do([] { Me().Owner().Get<WalkingCapsule>()->SetEnabled(false); });
    world.Run(0.1f);
    EXPECT_FALSE(isOnGround()) << "he has died, or got into a car";
}

TEST_F(Building, StandsWhenItsOwnerComesBack) {
    const auto myGround = [&] { return world.Server.Do([] { return BuilderOf(1).propertyArea->Owner().Position(); }); };
    me.Do([] { Manager().StopClient(); });
    world.Run(0.2f);
    // Joins while the owner is away: the newcomer sees the house, but must get different ground,
    // so that the owner finds his own free.
    TestPeer& late = world.Join(3);
    EXPECT_THAT(SeenBy(late), ElementsAre("Wooden floor at 192 8 192"));
    EXPECT_NE(world.Server.Do([] { return BuilderOf(3).propertyArea->Owner().Position(); }), ground);
    me.Do([] { Manager().StartClient(); });
    world.Run(0.3f);
    EXPECT_EQ(myGround(), ground);
    // Everyone has to leave before the newcomer with "Beta" joins; only then does the owner come
    // back to other ground.
    for (TestPeer* peer : {&me, &other, &late}) peer->Do([] { Manager().StopClient(); });
    world.Run(0.3f);
    world.Join(4, "Beta");  // lies where Alpha lay
    me.Do([] { Manager().StartClient(); });
    world.Run(0.3f);
    EXPECT_NE(myGround(), ground) << "of another world";
    // Places are measured from here, so without the new value SeenBy would give the tile other
    // numbers, although it lies in the same spot of his ground.
    ground = myGround();
    EXPECT_THAT(SeenBy(me), ElementsAre("Wooden floor at 192 8 192"));
    Stand(me, 1, {1.9f, 0, -4});
    Press(me, Key::Digit2);
    Look(me, {2, 0, 0});
    Press(me, MouseButton::Left);
    EXPECT_THAT(SeenBy(me), ElementsAre("Wooden floor at 192 8 192", "Wall at 192 216 0")) << "he builds on";
}

// Such a game has another manager, and its accounts end with it.
TEST_F(Building, EndsWithAGameThatAFriendHosts) {
    world.Server.Do([] { *CustomNetManager::Instance = nullptr; });
    for (TestPeer* peer : {&me, &other}) peer->Do([] { Manager().StopClient(); });
    world.Run(0.3f);
    me.Do([] { Manager().StartClient(); });
    world.Run(0.3f);
    EXPECT_THAT(SeenBy(me), testing::IsEmpty());
}

// Here the server is itself player 1, so his screen and orders are found in the server's instance.
TEST(BuildingAsHost, IsLostWithTheGameAloneAndTheHostIsToldSo) {
    TestWorld world(TestWorld::Over::Loopback, /*hostAccount=*/1);
    world.Run(0.5f);
    // Opens the menu with Escape, reads the warning and closes it with a second Escape, so that
    // the next call finds the same state. The five frames let each press take effect.
    const auto isWarned = [&] {
        return world.Server.Do([&] {
            const auto press = [&] {
                Input::Current().Press(Key::Escape), Input::Current().Release(Key::Escape);
                for (int i = 0; i < 5; ++i) Stage::Current().Frame(1 / 60.0f);
            };
            press();
            const bool isWarned = Stage::Current().FindFirst<WorldScreen>()->loss->Owner().IsActiveInHierarchy();
            press();
            return isWarned;
        });
    };
    world.Server.Do([] { BuilderOf(1).CmdPlace("Wall", BuilderOf(1).propertyArea->Owner().Position() + Up, Identity); });
    world.Run(0.2f);
    EXPECT_FALSE(isWarned()) << "the server keeps it";
    world.Server.Do([] { *CustomNetManager::Instance = nullptr; });
    EXPECT_TRUE(isWarned());
}

// Whoever plays gets ground, and the house of who has been away the longest makes room for him: until its owner is back.
TEST_F(Building, MakesRoomForWhoeverPlays) {
    me.Do([] { Manager().StopClient(); });
    world.Run(0.2f);
    world.Server.Do([] {
        auto& houses = LandRegister::Current().Of(*PlayerNumber(2).instance).Houses;
        // Gives each free ground to a made-up owner, numbered from 100, with a time far later than
        // that of player 1. No ground is left free then, and his house is the one longest unseen,
        // so player 3 must get it.
        for (int32_t absent = 100; PropertyArea * area : PropertyArea::properties(*PlayerNumber(2).Place())) {
            if (area->ownerId == 0) houses[area->ownerId = absent++].SeenAt = 1e12;
        }
    });
    world.Join(3);
    const auto groundOf = [&](int id) {
        return world.Server.Do([&] { return BuilderOf(id).propertyArea->Owner().Position(); });
    };
    EXPECT_EQ(groundOf(3), ground);
    EXPECT_THAT(SeenBy(other), testing::IsEmpty());
    me.Do([] { Manager().StartClient(); });
    world.Run(0.3f);
    EXPECT_NE(groundOf(1), ground);
    // Set before SeenBy, as his house now stands on other ground, with the same places relative to
    // its middle.
    ground = groundOf(1);
    EXPECT_THAT(SeenBy(other), ElementsAre("Wooden floor at 192 8 192"));
}

TEST_F(Building, HasStairsToTheNextStorey) {
    world.Server.Do([&] {
        BuilderOf(1).CmdPlace("Stairs", ground + Vec3(-1.92f, 0.08f, 1.92f), Identity);
        BuilderOf(1).CmdPlace("Stone floor", ground + Vec3(-1.92f, 4.24f, 5.76f), Identity);
    });
    // The climb must not depend on the length of a frame: 5 s are about 300 short frames or 50
    // long ones. Both must end at 4.32, the top of the floor whose middle is at 4.24.
    for (const float frame : {1 / 60.0f, 0.1f}) {  // s
        Stand(me, 1, {-0.97f, 0, -1});
        me.Do([] { Input::Current().Press(Key::W); });
        // Steps this peer alone, since the length of its frames is what is tested.
        for (float time = 0; time < 5; time += frame) me.Frame(frame);
        me.Do([] { Input::Current().ReleaseAll(); });
        EXPECT_NEAR(me.Do([] { return PlaceOf(1).y; }), 4.32f, 0.05f) << frame;
    }
}

TEST_F(Building, HasStairsThatBeginAndEndRightBeforeWalls) {
    Order("Stairs", {1.92f, 0.08f, 1.92f});
    Order("Wall with window", {1.92f, 2.16f, 0});
    for (const float height : {2.16f, 6.32f}) {
        Order("Wall", {1.92f, height, 3.84f});
        Order("Wall", {3.84f, height, 1.92f}, 90);
    }
    Order("Stone floor", {-1.92f, 4.24f, 1.92f});
    // Stairs, a window wall, four walls and the upper floor make seven: the stairs took the place
    // of the first tile, and no order was refused.
    EXPECT_EQ(SeenBy(me).size(), 7);
    Stand(me, 1, {0.9f, 0.2f, 1.5f});
    const auto walkTo = [&](const Vec3& place, float seconds) {
        Look(me, place);
        me.Do([] { Input::Current().Press(Key::W); });
        world.Run(seconds);
        me.Do([] { Input::Current().ReleaseAll(); });
    };
    // Walks round inside: to the front wall, right along it to the foot of the stairs, up beside
    // the wall at x = 3.84, then left across the landing. Being stopped on any leg would show in
    // the final height or x.
    walkTo({0.9f, 0.2f, -5}, 1);
    walkTo({9, 0.2f, 0.4f}, 1.5f);
    walkTo({3.5f, 2, 9}, 3);  // along the wall, and the one that stands on it
    walkTo({-9, 4, 3.4f}, 3);
    const Vec3 end = me.Do([&] { return PlaceOf(1) - ground; });
    EXPECT_NEAR(end.y, 4.32f, 0.05f);
    EXPECT_LT(end.x, -0.5f) << "on the floor to the left";
}

}  // namespace
}  // namespace game
