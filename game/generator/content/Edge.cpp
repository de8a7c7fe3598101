/*
 * Writes the templates that close the city off: walls, corners, steps around shifted columns,
 * river pieces and beaches. WriteEdge calls one EdgeWriter for piece after piece, and each piece
 * is started, filled with meshes, barriers, walkable ground and trees, and then saved. Walls and
 * beaches have the outside towards -x, while the river runs along z and leaves towards +z. All
 * pieces draw from the same random generator, so their order decides how the trees stand. The
 * banks and the river are free functions, because the bridge block needs them too.
 */
#include "engine/navigation/NavMeshSurface.h"
#include "engine/physics/Colliders.h"
#include "engine/render/Rgb.h"
#include "engine/scene/Layers.h"
#include "game/generator/CityEdge.h"
#include "game/generator/CityGate.h"
#include "game/generator/StreetMeasures.h"
#include "game/generator/content/CityParts.h"

#include <optional>

namespace game {

namespace {

using E = CityEdge;

// Higher than what one sees of it: nobody climbs over.
void AddBarrier(SceneObject& object, Vec2 from, Vec2 to) {
    // The box spans both points and is a wall's thickness larger on both axes, so it reaches half
    // a thickness past each end and neighbours close at corners. From and to may be swapped, but
    // they have to share x or z: between diagonal points the box would fill the whole rectangle.
    constexpr float Height = 6;
    const Vec2 middle = (from + to) / 2.0f, size = glm::abs(to - from) + E::WallThickness;
    BoxCollider& barrier = object.Add<BoxCollider>();
    barrier.SetCenter({middle.x, Height / 2, middle.y});
    barrier.SetSize({size.x, Height, size.y});
}

// It lies along z, and the outside is towards -x.
struct GatePlan {
    // The defaults suit a gate in a wall along z. A Yaw of 90 turns its outside from -x to +z, as
    // the ends of the river need it.
    Vec3 Position{0, 0, 0};
    float Yaw = 0, Half = E::HalfGate;
    Vec3 OpensBy{0, 0, 0};
};

void AddGate(TemplateWriter& writer, SceneObject& root, const GatePlan& plan) {
    constexpr float Height = 6, OpensFrom = 5;  // metres
    SceneObject& object = writer.Child(root, "Gate", plan.Position, plan.Yaw);
    SceneObject& leaf = writer.Child(object, "Leaf");
    leaf.SetLayer(Layers::IndexOf("Barrier"));
    // The mesh is made for an opening of HalfGate to each side, so a narrower gate squeezes it
    // along z. The collider below isn't scaled with it, and gets the real width.
    writer.Show(leaf, "IronGate").SetLocalScale({1, 1, plan.Half / E::HalfGate});
    // The barrier belongs to the leaf rather than to the gate, so that it moves along with the
    // leaf and leaves the way free.
    BoxCollider& barrier = leaf.Add<BoxCollider>();
    barrier.SetCenter({0, Height / 2, 0});
    barrier.SetSize({E::WallThickness, Height, 2 * plan.Half});
    CityGate& gate = object.Add<CityGate>();
    gate.leaf = leaf;
    gate.opensBy = plan.OpensBy;
    // OpensFrom counts to both sides of the wall, which makes 10 metres across it. Along the wall
    // it is as wide as the leaf.
    gate.size = {2 * OpensFrom, 2, 2 * plan.Half};
}

class EdgeWriter {
public:
    EdgeWriter(TemplateWriter& writer, const StreetThings& things) : writer_(writer), things_(things) {}

    // Its root has the wall, which the generator switches off in an open city. The path leads along it, with the city on its
    // right.
    Ref<SceneObject> WriteWall(const char* name, const char* ground, const char* wall, const std::vector<Vec2>& path,
                               bool hasGate = false) {
        SceneObject& root = writer_.Start(name);
        root.Add<MeshRenderer>().mesh = wall;
        for (size_t i = 1; i < path.size(); ++i) {
            // With a gate, a barrier over the whole length would block the opening, so the two
            // parts beside it are added below.
            if (!hasGate) AddBarrier(root, path[i - 1], path[i]);
            AddStreetside(root, path[i - 1], path[i]);
        }
        // This expects a straight path at -Wall that runs from low to high z. The barriers end at
        // -HalfGate and HalfGate, and the leaf between them slides along z by the full width of
        // the opening.
        if (hasGate) {
            AddBarrier(root, path.front(), {-E::Wall, -E::HalfGate});
            AddBarrier(root, {-E::Wall, E::HalfGate}, path.back());
            AddGate(writer_, root, {.Position = {-E::Wall, 0, 0}, .OpensBy = {0, 0, 2 * E::HalfGate}});
        }
        // The ground is an object of its own, so it doesn't vanish with the wall on the root.
        writer_.Show(root, ground);
        AddWood(root, path);
        return writer_.Save(root, "Edge/");
    }

    // An end of the river has a wall across it, as long as its mesh, with a gate on each bank.
    Ref<SceneObject> WriteRiver(const char* name, std::optional<float> wall = {}, float half = 0) {
        SceneObject& root = writer_.Start(name);
        root.Add<MeshRenderer>().mesh = name;
        const float end = wall.value_or(E::HalfBlock);
        AddBanks(writer_, root, -E::HalfBlock, end);
        AddRiver(writer_, root, -E::HalfBlock, end);
        if (wall) {
            SceneObject& outside = writer_.Child(root, "Outside");
            outside.Add<NavMeshModifier>().ignore = true;  // the mesh is as large as what it looks at
            AddRiver(writer_, outside, end, end + E::Far);
            // Near and Far are the two sides of a gate's opening. With a RiverGate of 20 and a
            // HalfRiverGate of 2, one barrier would cross the river from -18 to 18, the gates
            // would fill 18 to 22, and the outer barriers would go on from 22 to half.
            constexpr float Near = E::RiverGate - E::HalfRiverGate, Far = E::RiverGate + E::HalfRiverGate;
            AddBarrier(root, {-Near, end}, {Near, end});
            for (const float side : {-1.0f, 1.0f}) {
                AddBarrier(root, {side * Far, end}, {side * half, end});
                // The sign of side mirrors the two gates: along the gate's own z, which Yaw turns
                // to the piece's x, both leaves slide away from the river.
                AddGate(writer_, root,
                        {.Position = {side * E::RiverGate, 0, end},
                         .Yaw = 90,
                         .Half = E::HalfRiverGate,
                         .OpensBy = {0, 0, side * 2 * E::HalfRiverGate}});
            }
        }
        for (const float side : {-1.0f, 1.0f}) {
            // The trees start at -30, 15 apart, and end 3 before the wall, or before the block's
            // border if the wall lies beyond it.
            for (float z = -30; z < std::min(end, E::HalfBlock) - 3; z += 15) Plant(root, things_.Linden, {side * 28.5f, z});
        }
        return writer_.Save(root, "Edge/");
    }

    Ref<SceneObject> WriteBeach(const char* name, const char* mesh, float half, bool hasPier = false) {
        constexpr float Line = -E::Shore - 1.5f;  // where the water gets deep
        SceneObject& root = writer_.Start(name);
        root.Add<MeshRenderer>().mesh = mesh;
        AddStreetside(root, {-E::Wall, -half}, {-E::Wall, half});
        // People can walk from the wall down to Line, where addSea puts a rail along the water.
        writer_.AddGround(root, NavArea::Pedestrians, {Line, -half}, {-E::Wall, half});
        const auto addSea = [&](float from, float to) {
            writer_.AddWater(root, {-E::Far, from}, {Line, to});
            writer_.AddRail(root, {Line, from}, {Line, to});
        };
        // The pier interrupts the rail along the shore, so it needs rails of its own on both sides
        // and at its end; otherwise one could walk off the deck. The water is left out below the
        // deck and goes on behind its end.
        if (hasPier) {
            writer_.Show(root, "PierDeck");
            writer_.AddGround(root, NavArea::Pedestrians, {-E::PierEnd, -E::HalfPier}, {Line, E::HalfPier});
            addSea(-half, -E::HalfPier);
            addSea(E::HalfPier, half);
            writer_.AddWater(root, {-E::Far, -E::HalfPier}, {-E::PierEnd, E::HalfPier});
            for (const float side : {-E::HalfPier, E::HalfPier}) writer_.AddRail(root, {Line, side}, {-E::PierEnd, side});
            writer_.AddRail(root, {-E::PierEnd, -E::HalfPier}, {-E::PierEnd, E::HalfPier});
        } else {
            addSea(-half, half);
        }
        // The short filler gets no parasols, and the middle stays free for a pier. The remainder
        // scatters them between -20 and -29 without a random draw: at z = 10 it is 70 mod 9 = 7,
        // so x is -27.
        for (float z = -half + 6; half > E::HalfGap && z < half; z += 12) {
            if (std::abs(z) < E::HalfPier + 2) continue;
            writer_.Show(root, "Parasol", {-20 - std::fmod(std::abs(z) * 7, 9.0f), 0, z});
        }
        return writer_.Save(root, "Edge/");
    }

    Ref<SceneObject> WriteBeachEnd() {
        SceneObject& root = writer_.Start("BeachEdgeEnd");
        root.Add<MeshRenderer>().mesh = "BeachMole";
        root.Add<NavMeshModifier>().ignore = true;
        writer_.AddRail(root, {-E::Wall, E::HalfGap}, {-E::Far, E::HalfGap}, E::MoleHeight);
        return writer_.Save(root, "Edge/");
    }

private:
    // Half a street and its pavement, to the right of the way along the wall.
    void AddStreetside(SceneObject& root, Vec2 from, Vec2 to) {
        // For a way towards +z, (0, 1), right is (1, 0), which is towards the city. Two equal
        // points in a row would have no direction.
        const Vec2 way = glm::normalize(to - from), right(way.y, -way.x);
        writer_.AddGround(root, NavArea::Pedestrians, from, to + right * StreetMeasures::PavementWidth);
        // The road reaches as far from the wall as the wall is from the middle of the street: at a
        // wall along x = -Wall it ends at 0.
        writer_.AddGround(root, NavArea::Road, from + right * StreetMeasures::PavementWidth, to + right * E::Wall);
    }
    void Plant(SceneObject& root, const Ref<SceneObject>& tree, Vec2 at) {
        SceneObject& copy = root.GetStage().Copy(*tree, &root);
        copy.SetLocalPosition({at.x, 0, at.y});
        copy.SetLocalRotation(AngleAxis(static_cast<float>(random_.NextInt(0, 360)), Up));
    }
    // Close to the wall they leave room for a column beside it that reaches out of the city. Gaps have none: a river may flow
    // beside them.
    void AddWood(SceneObject& root, const std::vector<Vec2>& wall) {
        constexpr float Nearest = E::Wall + E::GroveRadius + 2, BehindColumns = Nearest + E::HalfBlock, Farthest = 800;
        // Only the corner's path ends further out than it starts. Straight and stepped paths
        // return to their first x, and their first z tells how long they are.
        const bool isCorner = wall.back().x < wall.front().x;
        const float half = isCorner ? 0 : std::abs(wall.front().y);
        const int count = isCorner ? 16 : half > E::HalfGap ? static_cast<int>(half / 4) : 0;
        for (int i = 0; i < count; ++i) {
            // Squaring the share crowds the groves near the wall: halfway through the count they
            // are just a quarter of the way to Farthest.
            const float share = static_cast<float>(i) / static_cast<float>(count), out = Lerp(Nearest, Farthest, share * share);
            // At a corner both coordinates are negative, so the groves stay outside both walls.
            // Elsewhere the near ones keep to the middle 40 percent of the length.
            const float along = isCorner ? -random_.NextFloat(Nearest, Farthest / 2)
                                         : random_.NextFloat(-half, half) * (out < BehindColumns ? 0.4f : 1.0f);
            Plant(root, things_.Grove, {-out, along});
        }
    }

    TemplateWriter& writer_;
    const StreetThings& things_;
    // It starts from the same index on every run. Each tree draws from it, so another piece or
    // tree also changes those written after it.
    RandomGenerator random_ = RandomGenerator::FromIndex(1);
};

// Around the end of a column that is shifted by half a block.
std::vector<Vec2> StepPath(bool reachesOut) {
    // With a HalfBlock of 50 and a Wall of 10, a column that reaches out has its neighbours' wall
    // at x = 40 and its own sides at z = -60 and 60. For one that stays back these are -60 and -40
    // to 40. In both cases the end lies at -Wall, and the city stays on the right.
    const float shift = reachesOut ? E::HalfBlock : -E::HalfBlock, edge = E::HalfBlock + E::HalfGap;
    const float side = E::HalfBlock + (reachesOut ? E::Wall : -E::Wall), neighbours = shift - E::Wall;
    return {{neighbours, -edge}, {neighbours, -side}, {-E::Wall, -side},
            {-E::Wall, side},    {neighbours, side},  {neighbours, edge}};
}

}  // namespace

// From the water outwards, each side has pavement up to the kerb and then half a street up to the
// block's border.
void AddBanks(TemplateWriter& writer, SceneObject& root, float from, float to) {
    constexpr float Kerb = E::HalfBlock - StreetMeasures::HalfWidth;
    for (const float side : {-1.0f, 1.0f}) {
        writer.AddGround(root, NavArea::Pedestrians, {side * E::HalfRiver, from}, {side * Kerb, to});
        writer.AddGround(root, NavArea::Road, {side * Kerb, from}, {side * E::HalfBlock, to});
    }
}

void AddRiver(TemplateWriter& writer, SceneObject& root, float from, float to) {
    // The rails stand half a wall's thickness outside the water, on the banks.
    constexpr float Rail = E::HalfRiver + E::WallThickness / 2;
    writer.AddWater(root, {-E::HalfRiver, from}, {E::HalfRiver, to});
    for (const float side : {-Rail, Rail}) writer.AddRail(root, {side, from}, {side, to}, E::ParapetHeight);
}

CityGen::CityPerimeterPrefabs WriteEdge(TemplateWriter& writer, const StreetThings& things) {
    EdgeWriter edge(writer, things);
    const auto straight = [](float half) { return std::vector<Vec2>{{-E::Wall, -half}, {-E::Wall, half}}; };
    CityGen::CityPerimeterPrefabs pieces;
    pieces.prefabEdge = edge.WriteWall("Edge", "CityEdgeGround", "CityEdgeWall", straight(E::HalfEdge));
    pieces.prefabEdgeGap = {edge.WriteWall("EdgeGap", "CityGapGround", "CityGapWall", straight(E::HalfGap)),
                            edge.WriteWall("EdgeGate", "CityGapGround", "CityGapGate", straight(E::HalfGap), /*hasGate=*/true)};
    pieces.prefabCorner = edge.WriteWall("Corner", "CityCornerGround", "CityCornerWall",
                                         {{E::HalfGap, -E::Wall}, {-E::Wall, -E::Wall}, {-E::Wall, E::HalfGap}});
    pieces.PrefabEdgeOuter = edge.WriteWall("EdgeOuter", "CityOuterGround", "CityOuterWall", StepPath(true));
    pieces.PrefabEdgeInner = edge.WriteWall("EdgeInner", "CityInnerGround", "CityInnerWall", StepPath(false));

    pieces.Rivermiddle = {edge.WriteRiver("RiverMiddle")};
    // The three walls lie half a block apart, to fit an even edge and columns that are shifted
    // either way. The last two are as wide as a StepPath, the first as a plain edge.
    pieces.RiverEnd = edge.WriteRiver("RiverEnd", E::HalfBlock + E::Wall, E::HalfEdge);
    pieces.RiverEndOuter = edge.WriteRiver("RiverEndOuter", E::Wall, E::HalfBlock + E::HalfGap);
    pieces.RiverEndInner = edge.WriteRiver("RiverEndInner", 2 * E::HalfBlock + E::Wall, E::HalfBlock + E::HalfGap);

    pieces.BeachEdge = edge.WriteBeach("BeachEdge", "BeachGround", E::HalfEdge);
    pieces.Pier = edge.WriteBeach("Pier", "BeachGround", E::HalfEdge, /*hasPier=*/true);
    pieces.BeachFiller = edge.WriteBeach("BeachFiller", "BeachFillerGround", E::HalfGap);
    pieces.BeachEdgeEnd = edge.WriteBeachEnd();
    return pieces;
}

}  // namespace game
