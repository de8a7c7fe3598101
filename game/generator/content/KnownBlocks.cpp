/*
 * Writes the three blocks that get fixed cells: a square, plots to build on and a bridge over the
 * river. Each one starts a template, gives its _block the people, lays ground, places things, adds
 * the points that walkers follow, and is saved under Blocks/. PathPoints adds its points to the
 * root, so it has to be done before Save. The helpers place everything relative to the block's
 * middle.
 */
#include "engine/physics/Colliders.h"
#include "engine/scene/Layers.h"
#include "game/generator/Block.h"
#include "game/generator/CityEdge.h"
#include "game/generator/PopulationControl.h"
#include "game/generator/StreetMeasures.h"
#include "game/generator/StreetPost.h"
#include "game/generator/content/CityParts.h"
#include "game/generator/content/PathPoints.h"

namespace game {

namespace {

constexpr float HalfLand = 33;  // up to the pavement around the block

// With half a street on every side.
void AddPavement(TemplateWriter& writer, SceneObject& root) {
    // The two squares overlap. The inner one is smaller by HalfWidth on every side, which leaves a
    // ring of that width as road alone.
    constexpr float Border = StreetMeasures::PointDistance, Kerb = Border - StreetMeasures::HalfWidth;
    writer.AddGround(root, NavArea::Road, Vec2(-Border), Vec2(Border));
    writer.AddGround(root, NavArea::Pedestrians, Vec2(-Kerb), Vec2(Kerb));
    writer.Show(root, "CityPavement");
}

// Tells AddAroundBlock that no side has a street within the block, so the pavement just runs on
// along all four sides.
bool HasNoStreet(Side) { return false; }

SceneObject& AddThing(SceneObject& root, const Ref<SceneObject>& thing, const Vec3& position, float yaw = 0) {
    SceneObject& copy = root.GetStage().Copy(*thing, &root);
    copy.SetLocalPosition(position);
    copy.SetLocalRotation(AngleAxis(yaw, Up));
    return copy;
}

void AddGround(TemplateWriter& writer, SceneObject& root, const char* mesh, const Vec3& middle, Vec2 size) {
    writer.Show(root, mesh, middle).SetLocalScale({size.x, 1, size.y});
}

void AddLamp(TemplateWriter& writer, SceneObject& root, const Vec3& position, float yaw) {
    SceneObject& lamp = writer.Show(root, "StreetLamp", position, yaw);
    lamp.SetLayer(Layers::IndexOf("Post"));
    // A rounded post: the core reaches from 0.1 to 2.9 metres, and the radius adds 0.1 at both
    // ends, so it stands on the ground and is 3 metres high.
    lamp.Add<SolidsCollider>().SetSolids({{.Center = {0, 1.5f, 0}, .Half = {0, 1.4f, 0}, .Radius = 0.1f}});
    lamp.Add<StreetPost>();
}

// Flagstones between four lawns, a fountain, and a row of stalls.
Ref<SceneObject> WriteSquare(TemplateWriter& writer, const StreetThings& things, const Ref<PopulationControl>& people) {
    SceneObject& root = writer.Start("Square");
    root.Add<_block>().chosenMap = people;
    AddPavement(writer, root);
    writer.Show(root, "Flagstones");
    // One quarter is described and then turned four times. Positions go through at, while whatever
    // has a direction adds turn to its own yaw.
    for (const float turn : {0, 90, 180, 270}) {
        const Quat rotation = AngleAxis(turn, Up);
        const auto at = [&](float x, float z) { return rotation * Vec3(x, 0, z); };
        // 16 wide around 22, each lawn reaches from 14 to 30. The benches, bins and lamps stand
        // just outside it.
        AddGround(writer, root, "Lawn", at(22, 22), Vec2(16));
        // Lindens stand on the diagonal and birches on the other two corners. The yaw varies with
        // x: 40 * 17 = 680 is the same as 320 degrees, and 40 * 27 = 1080 the same as 0.
        for (const Vec2 tree : {Vec2(17, 17), Vec2(27, 17), Vec2(17, 27), Vec2(27, 27)})
            AddThing(root, tree.x == tree.y ? things.Linden : things.Birch, at(tree.x, tree.y), 40 * tree.x);
        AddThing(root, things.Bench, at(20, 13), turn + 180);
        AddThing(root, things.Bench, at(13, 24), turn + 270);
        AddThing(root, things.LitterBin, at(13.2f, 13.2f));
        AddLamp(writer, root, at(12.5f, 29), turn + 270);
    }
    SceneObject& fountain = writer.Show(root, "Fountain", {0, 0, 20});
    fountain.Add<SolidsCollider>().SetSolids(FountainBody());
    constexpr Color Roofs[] = {Rgb(0xC2452D), Rgb(0x3F6B8A), Rgb(0x4C7338), Rgb(0xD09A2C)};
    // The stalls stand at x = -6, -2, 2 and 6, one for each roof colour, and so between the lanes
    // at -9 and 9.
    for (int i = 0; const Color& roof : Roofs) {
        AddThing(root, things.Stall, {-6.0f + 4 * static_cast<float>(i++), 0, -24}).Get<MeshRenderer>()->tint = roof;
    }

    PathPoints paths(writer, root);
    // This has to come before the lanes, because it registers the kerbs, and a point learns
    // whether it is one only when it is made.
    paths.AddAroundBlock(HasNoStreet);
    constexpr float Lane = 9, Pavement = PathPoints::Pavement, Crossing = PathPoints::Crossing;
    for (const float x : {-1.0f, 1.0f}) {
        for (const float z : {-1.0f, 1.0f}) {
            const Vec2 corner(x * Lane, z * Lane);
            // Two ways lead from the pavement to each corner of the inner ring, one along each
            // axis. They meet in a single point, since a place that is named again gives the point
            // that is already there.
            paths.Join({{x * Crossing, z * Pavement}, {x * Lane, z * Pavement}, corner});
            paths.Join({{x * Pavement, z * Crossing}, {x * Pavement, z * Lane}, corner});
        }
        // For -1 and 1 together these are the four sides of the ring.
        paths.Join({{x * Lane, Lane}, {x * Lane, -Lane}});
        paths.Join({{Lane, x * Lane}, {-Lane, x * Lane}});
    }
    return writer.Save(root, "Blocks/");
}

// Lawns to build on, in two rows on each side of a lane. The inner rows lie at the lane, the outer ones at the street, with a
// hedge between them. content/World/Instance.template has the plots.
Ref<SceneObject> WritePlots(TemplateWriter& writer, const Ref<PopulationControl>& people) {
    SceneObject& root = writer.Start("Plots");
    root.Add<_block>().chosenMap = people;
    AddPavement(writer, root);
    // Size is 33 - 1.7 = 31.3 and Middle 1.7 + 15.65 = 17.35, so each lawn fills the land from the
    // lane to the pavement.
    constexpr float HalfLane = 1.7f, Size = HalfLand - HalfLane, Middle = HalfLane + Size / 2, Thick = 0.5f;
    for (const float z : {-1.0f, 1.0f}) {
        AddGround(writer, root, "Lawn", {0, 0, z * Middle}, {2 * HalfLand, Size});
        writer.AddHedge(root, {0, z * Middle}, {2 * HalfLand, Thick});
        // Moved in by half their thickness, the hedges at the ends finish exactly at the edge of
        // the lawn. The sides towards the lane and the street stay open.
        for (const float x : {-1.0f, 1.0f}) writer.AddHedge(root, {x * (HalfLand - Thick / 2), z * Middle}, {Thick, Size});
    }
    PathPoints(writer, root).AddAroundBlock(HasNoStreet);
    return writer.Save(root, "Blocks/");
}

Ref<SceneObject> WriteBridge(TemplateWriter& writer, const StreetThings& things, const Ref<PopulationControl>& people) {
    SceneObject& root = writer.Start("Bridge");
    root.Add<_block>().chosenMap = people;
    writer.Show(root, "Bridge");
    AddBanks(writer, root, -CityEdge::HalfBlock, CityEdge::HalfBlock);
    // The river comes in two parts, because AddRiver puts rails along both banks, and these would
    // bar the way onto the deck.
    AddRiver(writer, root, -CityEdge::HalfBlock, -CityEdge::HalfBridge);
    AddRiver(writer, root, CityEdge::HalfBridge, CityEdge::HalfBlock);
    writer.AddGround(root, NavArea::Pedestrians, {-CityEdge::HalfRiver, -CityEdge::HalfBridge},
                     {CityEdge::HalfRiver, CityEdge::HalfBridge});
    for (const float side : {-1.0f, 1.0f}) {
        // The parapets stand half a wall's thickness inside the edge of the deck.
        const float parapet = side * (CityEdge::HalfBridge - CityEdge::WallThickness / 2);
        writer.AddRail(root, {-CityEdge::HalfRiver, parapet}, {CityEdge::HalfRiver, parapet}, CityEdge::ParapetHeight);
        constexpr float Lawn = CityEdge::HalfBlock - CityEdge::Wall - CityEdge::HalfRiver;  // a way across it
        AddGround(writer, root, "Paving", {side * (CityEdge::HalfRiver + Lawn / 2), 0, 0}, {Lawn, 2 * CityEdge::HalfBridge});
        // The yaw comes to -74, -26, 26 and 74, so that no two birches look the same.
        for (const float z : {-24.0f, 24.0f}) AddThing(root, things.Birch, {side * 28.5f, 0, z}, 50 * side + z);
        AddThing(root, things.Bench, {side * 26, 0, 14}, side * 90);
        for (const float x : {-15.0f, 15.0f})  // over the deck
            AddLamp(writer, root, {x, 0, side * (CityEdge::HalfBridge - 0.8f)}, side > 0 ? 180 : 0);
    }
    PathPoints paths(writer, root);
    constexpr float Pavement = PathPoints::Pavement, Crossing = PathPoints::Crossing;
    for (const float x : {-Pavement, Pavement}) {
        // The kerbs must be known before Join makes their points. AddAroundBlock isn't used here,
        // as the river crosses two of the sides.
        for (const float z : {-Crossing, Crossing}) paths.AddKerb({x, z});
        paths.Join({{x, Crossing}, {x, 0}, {x, -Crossing}});
    }
    // Both ends are the middle points of the two lines above, so this links the banks over the
    // deck.
    paths.Join({{-Pavement, 0}, {Pavement, 0}});
    return writer.Save(root, "Blocks/");
}

}  // namespace

KnownBlocks WriteKnownBlocks(TemplateWriter& writer, const StreetThings& things, const Ref<PopulationControl>& people) {
    // The members are initialised in this order, so each block is saved before the next one is
    // started.
    return {.Square = WriteSquare(writer, things, people),
            .Plots = WritePlots(writer, people),
            .Bridge = WriteBridge(writer, things, people)};
}

}  // namespace game
