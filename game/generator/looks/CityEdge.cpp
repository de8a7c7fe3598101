// What closes the city: walls, the river and the beach. Pieces of the edge lie around a point in the middle of the outermost
// street, with the country towards -x, and those of the river around the middle of their cell, with its mouth towards z. Beside
// each other they cover the ground as far as one can see, without gaps.
#include "game/generator/CityEdge.h"
#include "engine/base/Random.h"
#include "engine/render/Mesh.h"
#include "game/Game.h"

namespace game {

// Area grows with the square of the radius, so the square root keeps the trees equally dense from
// the middle to the rim. The added half keeps tree 0 off the middle and the last one within
// GroveRadius. Nothing but the index and constants goes in, so a tree has the same place, size and
// kind each time it is asked for.
CityEdge::Tree CityEdge::TreeInGrove(int index) {
    constexpr float Step = 2.4f;  // radians: about the golden angle, which spreads them evenly
    const float radius = GroveRadius * std::sqrt((static_cast<float>(index) + 0.5f) / TreesInGrove);
    return {.Position = AngleAxis(Step * RadiansToDegrees * static_cast<float>(index), Up) * Forward * radius,
            .Scale = RandomGenerator::FromIndex(static_cast<uint32_t>(index)).NextFloat(1, 1.7f),
            .IsLinden = index % 3 == 0};
}

namespace {

using Path = std::vector<Vec2>;
// Water lies 0.1 m below the ground, so -Water is the height of the step down to it.
constexpr float Far = CityEdge::Far, Water = -0.1f;
constexpr Color Pavement = Rgb(0xA8A298), Country = Rgb(0x6E8B4E), Stone = Rgb(0xB4AC9B), Sand = Rgb(0xD9C79A),
                Sea = Rgb(0x3E7C94);

// The ground between two paths.
void AddGround(MeshBuilder& build, const Path& near, const Path& far, float height = 0) {
    // The far path is added backwards, so that the outline goes round the strip and does not cross
    // itself. Both paths must therefore run the same way.
    Path outline = near;
    outline.insert(outline.end(), far.rbegin(), far.rend());
    build.Floor(outline, height);
}

void AddRectangle(MeshBuilder& build, Vec2 least, Vec2 most, float height = 0) {
    build.Floor(std::array{least, Vec2(most.x, least.y), most, Vec2(least.x, most.y)}, height);
}

// Both strips have `wall` as an edge, so pavement and country meet there without a gap. The paths
// may differ in their number of points: StepGround gives six, six and two.
Mesh EdgeGround(const Path& street, const Path& wall, const Path& horizon) {
    MeshBuilder build;
    build.SetColor(Pavement, Surface::Asphalt);
    AddGround(build, street, wall);
    build.SetColor(Country, Surface::Grass);
    AddGround(build, wall, horizon);
    return build.Take();
}

// Plastered, with a coping of stone and a pillar every ten metres.
Mesh Wall(const Path& path) {
    constexpr float Height = CityEdge::WallHeight, Thickness = CityEdge::WallThickness, PillarStep = 10;
    MeshBuilder build;
    // Each stretch is built around its own middle with z along it, so the boxes need only its
    // length. The y of a path is z on the ground. Fewer than two points make no wall.
    for (size_t i = 1; i < path.size(); ++i) {
        const Vec3 from(path[i - 1].x, 0, path[i - 1].y), to(path[i].x, 0, path[i].y);
        const float length = Distance(from, to);
        build.SetPlace((from + to) / 2.0f, LookRotation(to - from));
        build.SetColor(Rgb(0xCFC4AE), Surface::Asphalt);
        build.Box({0, Height / 2, 0}, {Thickness, Height, length});
        build.SetColor(Stone, Surface::Asphalt);
        build.Box({0, Height + 0.08f, 0}, {Thickness + 0.2f, 0.16f, length});
        build.Box({0, 0.2f, 0}, {Thickness + 0.12f, 0.4f, length});
        // The step is fitted to whole intervals, at least one: 34 m gives 3 intervals of 11.33 m,
        // and so 4 pillars.
        const float pillars = std::max(1.0f, std::round(length / PillarStep));
        // Both ends get a pillar, which stands on the joint where two stretches meet.
        for (float pillar = 0; pillar <= pillars; ++pillar) {
            const float z = length * (pillar / pillars - 0.5f);
            build.Box({0, Height / 2 + 0.15f, z}, {Thickness + 0.3f, Height + 0.3f, 0.7f});
        }
    }
    return build.Take();
}

// Runs from low z to high z, as Step does, while Corner starts at high z. So paths for one piece
// of ground should come from the same kind.
Path Straight(float outward, float half) { return {{-outward, -half}, {-outward, half}}; }
// Comes in along z, turns at (-outward, -outward) and leaves along x. With 0 it goes from (0,
// HalfGap) through the origin to (HalfGap, 0).
Path Corner(float outward) { return {{-outward, CityEdge::HalfGap}, {-outward, -outward}, {CityEdge::HalfGap, -outward}}; }
// Around the end of a column that is shifted by so much: the ends of its neighbours lie at `outward`.
Path Step(float outward, float shift) {
    const float edge = CityEdge::HalfBlock + CityEdge::HalfGap;
    // The sides move with `outward`, so that the path keeps its distance from the street all
    // round. A column that reaches out is passed on its outside, at HalfBlock + outward. One that
    // falls short leaves a notch, whose sides close in to HalfBlock - outward.
    const float side = CityEdge::HalfBlock + (shift > 0 ? outward : -outward), end = shift + outward;
    return {{-outward, -edge}, {-outward, -side}, {-end, -side}, {-end, side}, {-outward, side}, {-outward, edge}};
}
// The piece of such a column lies around its own end.
Path Shifted(Path path, float shift) {
    // A Step has its end at x = -shift - outward, so adding the shift brings it to -outward, as in
    // Straight. `path` is a copy.
    for (Vec2& point : path) point.x += shift;
    return path;
}

template <bool ReachesOut>
Mesh StepGround() {
    constexpr float Shift = ReachesOut ? CityEdge::HalfBlock : -CityEdge::HalfBlock;
    const float edge = CityEdge::HalfBlock + CityEdge::HalfGap;
    // The horizon is a plain line at -Far before the shift, where the ground of the neighbours
    // ends too. It has to be shifted with the other two paths, or it would be off by half a block.
    return EdgeGround(Shifted(Step(0, Shift), Shift), Shifted(Step(CityEdge::Wall, Shift), Shift),
                      Shifted({{-Far, -edge}, {-Far, edge}}, Shift));
}
template <bool ReachesOut>
Mesh StepWall() {
    // The same path as the seam in StepGround, so the wall stands where the pavement ends.
    constexpr float Shift = ReachesOut ? CityEdge::HalfBlock : -CityEdge::HalfBlock;
    return Wall(Shifted(Step(CityEdge::Wall, Shift), Shift));
}

// With room for a gate.
Mesh GapWithGate() {
    MeshBuilder build;
    for (const float side : {-1.0f, 1.0f}) {
        // What is left beside the gate, as a middle and half a length. If HalfGap were 10 and
        // HalfGate 4, these would be 7 and 3, so the wall would run from 4 to 10.
        const float middle = side * (CityEdge::HalfGap + CityEdge::HalfGate) / 2;
        const float half = (CityEdge::HalfGap - CityEdge::HalfGate) / 2;
        build.Copy(Wall({{-CityEdge::Wall, middle - half}, {-CityEdge::Wall, middle + half}}), Zero, Identity, 1);
    }
    return build.Take();
}

// As wide as a street's gate. It slides aside into the wall.
Mesh IronGate() {
    constexpr float Half = CityEdge::HalfGate, Step = 0.2f, Height = 2.5f;
    MeshBuilder build;
    build.SetColor(Rgb(0x2B3033));
    for (const float rail : {0.25f, Height - 0.25f}) build.Box({0, rail, 0}, {0.06f, 0.08f, 2 * Half});
    // The bars are 2.5 m long around a height of 1.3 m, which leaves 5 cm free above the ground.
    for (float z = -Half + Step; z < Half; z += Step) build.Box({0, Height / 2 + 0.05f, z}, {0.035f, Height, 0.035f});
    return build.Take();
}
MESH("IronGate", IronGate);

// Plainer than those in the city: there are thousands, and few are seen from nearby.
Mesh WoodLinden() {
    MeshBuilder build;
    build.SetColor(Rgb(0x6B4F3A));
    build.Cylinder({0, -0.2f, 0}, {0, 3.5f, 0}, 0.22f, 4, 0.14f);
    build.SetColor(Rgb(0x5E8A3A), Surface::Leaves);
    build.Ball({0, 4.7f, 0}, {2.4f, 2.3f, 2.4f}, 0.12f, 1);
    return build.Take();
}
Mesh WoodFir() {
    MeshBuilder build;
    build.SetColor(Rgb(0x5C4433));
    build.Cylinder({0, -0.2f, 0}, {0, 1.2f, 0}, 0.2f, 4);
    build.SetColor(Rgb(0x3F6B45), Surface::Leaves);
    // At 3.6 m this cone has narrowed to a radius of 0.8. The next one starts there with 1.4, and
    // so stands out as a second tier.
    build.Cylinder({0, 0.9f, 0}, {0, 5.4f, 0}, 2, 6, 0);
    build.Cylinder({0, 3.6f, 0}, {0, 8, 0}, 1.4f, 6, 0);
    return build.Take();
}

// One linden and one fir are copied for the whole grove. Their places come from TreeInGrove, so
// the trees of the three versions stand alike, and none moves when one version replaces another.
Mesh GroveOf(const Mesh& linden, const Mesh& fir) {
    MeshBuilder build;
    for (int i = 0; i < CityEdge::TreesInGrove; ++i) {
        const CityEdge::Tree tree = CityEdge::TreeInGrove(i);
        build.Copy(tree.IsLinden ? linden : fir, tree.Position, Identity, tree.Scale);
    }
    return build.Take();
}
// The result of Find is used as it is, so both names must be registered by the time this is
// called.
Mesh GroveOf(const char* linden, const char* fir) {
    return GroveOf(Meshes::Find(MeshNamed(linden))->Shape, Meshes::Find(MeshNamed(fir))->Shape);
}
Mesh Grove() { return GroveOf(WoodLinden(), WoodFir()); }
Mesh FarGrove() { return GroveOf("Linden/far", "Fir/far"); }
Mesh TinyGrove() { return GroveOf("Linden/tiny", "Fir/tiny"); }
MESH("Grove", Grove);
MESH("Grove/far", FarGrove);
MESH("Grove/tiny", TinyGrove);

// The ground and the wall of one kind of place share their path at CityEdge::Wall, so change them
// together. CityGapGate is as long as CityGapWall and can stand in its place.
const Meshes::Named Walls[] = {
    {"CityEdgeGround",
     [] {
         return EdgeGround(Straight(0, CityEdge::HalfEdge), Straight(CityEdge::Wall, CityEdge::HalfEdge),
                           Straight(Far, CityEdge::HalfEdge));
     }},
    {"CityEdgeWall", [] { return Wall(Straight(CityEdge::Wall, CityEdge::HalfEdge)); }},
    {"CityGapGround",
     [] {
         return EdgeGround(Straight(0, CityEdge::HalfGap), Straight(CityEdge::Wall, CityEdge::HalfGap),
                           Straight(Far, CityEdge::HalfGap));
     }},
    {"CityGapWall", [] { return Wall(Straight(CityEdge::Wall, CityEdge::HalfGap)); }},
    {"CityGapGate", GapWithGate},
    {"CityCornerGround", [] { return EdgeGround(Corner(0), Corner(CityEdge::Wall), Corner(Far)); }},
    {"CityCornerWall", [] { return Wall(Corner(CityEdge::Wall)); }},
    {"CityOuterGround", StepGround<true>},
    {"CityOuterWall", StepWall<true>},
    {"CityInnerGround", StepGround<false>},
    {"CityInnerWall", StepWall<false>},
};

// From z to z. Between quays with a parapet, behind a strip of grass.
void AddRiver(MeshBuilder& build, float from, float to) {
    constexpr float Quay = CityEdge::HalfRiver, Parapet = CityEdge::ParapetHeight, Thickness = 0.4f;
    build.SetColor(Sea, Surface::Water);
    AddRectangle(build, {-Quay, from}, {Quay, to}, Water);
    for (const float side : {-1.0f, 1.0f}) {
        // The quay of side -1 is the same one turned half round, so that both face the water. The
        // turn flips z too, so the range is negated and swapped: from -40 to -5 becomes 5 to 40.
        build.SetPlace(Zero, AngleAxis(side > 0 ? 0 : 180, Up));
        const float low = side > 0 ? from : -to, high = side > 0 ? to : -from;
        build.SetColor(Stone, Surface::Asphalt);
        build.Quad({Quay, Water, high}, {Quay, 0, high}, {Quay, 0, low}, {Quay, Water, low});
        build.Box({Quay + Thickness / 2, Parapet / 2, (low + high) / 2}, {Thickness, Parapet, high - low});
    }
    // Callers go on building in the same mesh, and Bridge calls this twice. Without the reset,
    // what follows would come out turned round.
    build.SetPlace(Zero);
}

// Grass reaches from the quay to Lawn, and pavement from there to `half`. If `half` lies within
// Lawn, the grass stops at it and the pavement is left out, as it would lie beyond `half`.
void AddBanks(MeshBuilder& build, float from, float to, float half) {
    constexpr float Lawn = CityEdge::HalfBlock - CityEdge::Wall;
    for (const float side : {-1.0f, 1.0f}) {
        const auto strip = [&](float near, float far) {
            // On side -1 near and far change places, which min and max put right: 5 and 30 give
            // -30 to -5.
            AddRectangle(build, {std::min(side * near, side * far), from}, {std::max(side * near, side * far), to});
        };
        build.SetColor(Country, Surface::Grass);
        strip(CityEdge::HalfRiver, std::min(Lawn, half));
        build.SetColor(Pavement, Surface::Asphalt);
        if (half > Lawn) strip(Lawn, half);
    }
}

Mesh RiverMiddle() {
    MeshBuilder build;
    AddRiver(build, -CityEdge::HalfBlock, CityEdge::HalfBlock);
    AddBanks(build, -CityEdge::HalfBlock, CityEdge::HalfBlock, CityEdge::HalfBlock);
    return build.Take();
}

// It runs on through the wall, which lies so far beyond the ends of the columns beside it. Shifted columns have no gaps beside
// them, so the end of a shifted river is wider.
template <int Shift>
Mesh RiverEnd() {
    // End is where the columns beside the river end, measured from the middle of its cell. A Shift
    // of 40 brings it 40 m nearer and -40 moves it 40 m away, and Gate and Horizon go with it.
    constexpr float End = CityEdge::HalfBlock - static_cast<float>(Shift), Gate = End + CityEdge::Wall;
    constexpr float Horizon = End + Far;  // as beside it
    constexpr float Half = Shift == 0 ? CityEdge::HalfEdge : CityEdge::HalfBlock + CityEdge::HalfGap;
    MeshBuilder build;
    // The water runs on to the horizon, but the banks stop at the gate: as wide as a block up to
    // End, then as wide as the whole piece.
    AddRiver(build, -CityEdge::HalfBlock, Horizon);
    AddBanks(build, -CityEdge::HalfBlock, End, CityEdge::HalfBlock);
    AddBanks(build, End, Gate, Half);
    build.SetColor(Country, Surface::Grass);
    AddRectangle(build, {-Half, Gate}, {-CityEdge::HalfRiver, Horizon});
    AddRectangle(build, {CityEdge::HalfRiver, Gate}, {Half, Horizon});
    // The wall has two openings, around RiverGate on both sides of the middle. The middle stretch
    // ends at Near and the outer ones begin at Beyond, which leaves 2 * HalfRiverGate between
    // them.
    constexpr float Near = CityEdge::RiverGate - CityEdge::HalfRiverGate,
                    Beyond = CityEdge::RiverGate + CityEdge::HalfRiverGate;
    build.Copy(Wall({{-Near, Gate}, {Near, Gate}}), Zero, Identity, 1);
    for (const float side : {-1.0f, 1.0f}) build.Copy(Wall({{side * Beyond, Gate}, {side * Half, Gate}}), Zero, Identity, 1);
    // The water flows through a grating.
    build.SetColor(Rgb(0x2B3033));
    // The wall stands on the ground at 0, so this closes the 0.1 m from there down to the water.
    build.Box({0, Water / 2, Gate}, {2 * CityEdge::HalfRiver, -Water, 0.1f});
    return build.Take();
}

// A deck across the river.
Mesh Bridge() {
    constexpr float Half = CityEdge::HalfBridge, Parapet = CityEdge::ParapetHeight, Thickness = 0.4f;
    MeshBuilder build;
    // The river is left out where the deck lies, because its parapets would close off both ends of
    // the deck.
    AddRiver(build, -CityEdge::HalfBlock, -Half);
    AddRiver(build, Half, CityEdge::HalfBlock);
    build.SetColor(Stone, Surface::Asphalt);
    for (const float side : {-1.0f, 1.0f}) {
        build.Box({0, Parapet / 2, side * (Half - Thickness / 2)}, {2 * CityEdge::HalfRiver, Parapet, Thickness});
        // The face below the deck's edge. It is 0.3 m high around -0.05, so it reaches from 0.1 m
        // below the water up into the parapet.
        build.Box({0, Water / 2, side * (Half - 0.1f)}, {2 * CityEdge::HalfRiver, -Water + 0.2f, 0.2f});
    }
    AddBanks(build, -CityEdge::HalfBlock, CityEdge::HalfBlock, CityEdge::HalfBlock);
    build.SetColor(Pavement, Surface::Asphalt);
    AddRectangle(build, {-CityEdge::HalfRiver, -Half}, {CityEdge::HalfRiver, Half});
    return build.Take();
}

const Meshes::Named River[] = {
    {"RiverMiddle", RiverMiddle},     {"RiverEnd", RiverEnd<0>}, {"RiverEndOuter", RiverEnd<40>},
    {"RiverEndInner", RiverEnd<-40>}, {"Bridge", Bridge},
};

// A promenade, sand, and the sea.
Mesh BeachGround(float half) {
    // The strips go outwards from the street, each from where the last one ended: to Wall, to
    // Shore, 1.6 m of wet sand, 0.7 m of pale water, and the sea to Far. The last two lie at
    // Water, the others at 0.
    MeshBuilder build;
    build.SetColor(Pavement, Surface::Asphalt);
    AddGround(build, Straight(0, half), Straight(CityEdge::Wall, half));
    build.SetColor(Sand, Surface::Asphalt);
    AddGround(build, Straight(CityEdge::Wall, half), Straight(CityEdge::Shore, half));
    build.SetColor(Rgb(0xB8A47C), Surface::Asphalt);  // wet sand, and a small step into the water
    constexpr float Wet = 1.6f;
    AddGround(build, Straight(CityEdge::Shore, half), Straight(CityEdge::Shore + Wet, half));
    const auto at = [](float outward, float height, float z) { return Vec3(-outward, height, z); };
    // The upright side of the step, facing the sea. Without it there would be a slit between the
    // sand at 0 and the water at -0.1.
    build.Quad(at(CityEdge::Shore + Wet, Water, -half), at(CityEdge::Shore + Wet, Water, half),
               at(CityEdge::Shore + Wet, 0, half), at(CityEdge::Shore + Wet, 0, -half));
    build.SetColor(Rgb(0xDCE8EA));
    AddGround(build, Straight(CityEdge::Shore + Wet, half), Straight(CityEdge::Shore + Wet + 0.7f, half), Water);
    build.SetColor(Sea, Surface::Water);
    AddGround(build, Straight(CityEdge::Shore + Wet + 0.7f, half), Straight(Far, half), Water);
    build.SetColor(Stone, Surface::Asphalt);
    build.Box({-CityEdge::Wall, 0.02f, 0}, {0.5f, 0.06f, 2 * half});
    return build.Take();
}

// Planks on piles, with a rail on both sides and at the end.
Mesh PierDeck() {
    // x counts outwards here and is negated where a part is placed. The deck begins 6 m before the
    // shore, over the sand.
    constexpr float Half = CityEdge::HalfPier, From = CityEdge::Shore - 6, To = CityEdge::PierEnd, Rail = 1.1f;
    MeshBuilder build;
    for (float x = From; x < To; x += 0.5f) {
        // x * 2 grows by one from plank to plank, so each third one is darker.
        build.SetColor(static_cast<int>(x * 2) % 3 == 0 ? Rgb(0x8A6A4A) : Rgb(0x94734F));
        // A plank fills 0.46 m of its half metre, which leaves gaps of 4 cm. Its top is at 0.01,
        // just clear of the sand.
        build.Box({-x - 0.25f, -0.03f, 0}, {0.46f, 0.08f, 2 * Half});
    }
    build.SetColor(Rgb(0x6B5138));
    // The piles go on above the deck, up to 1.2 m, and serve as posts for the rails.
    for (float x = CityEdge::Shore; x <= To; x += 4) {
        for (const float side : {-Half, Half}) build.Cylinder({-x, -1.5f, side}, {-x, Rail + 0.1f, side}, 0.13f, 6);
    }
    // The rails begin at the shore and only the sea end is closed across, so the deck can be
    // entered from the sand.
    for (const float height : {0.55f, Rail}) {
        for (const float side : {-Half, Half})
            build.Box({-(CityEdge::Shore + To) / 2, height, side}, {To - CityEdge::Shore, 0.07f, 0.07f});
        build.Box({-To, height, 0}, {0.07f, 0.07f, 2 * Half});
    }
    return build.Take();
}

// A mole between the beach, towards z, and the land of the city's corner.
Mesh Mole() {
    // Half is a mean, as the sides slope: the mole is 4.2 m wide at its foot, 1 m below the
    // ground, and 2.2 m at the top. At its mean width it ends at z = HalfGap, where
    // BeachFillerGround ends too.
    constexpr float Half = 1.6f, Height = CityEdge::MoleHeight, Z = CityEdge::HalfGap - Half;
    MeshBuilder build;
    build.SetColor(Stone, Surface::Asphalt);
    build.Block({-(CityEdge::Wall + Far) / 2, -1, Z}, {Far - CityEdge::Wall, 2 * Half + 1},
                {-(CityEdge::Wall + Far) / 2, Height, Z}, {Far - CityEdge::Wall, 2 * Half - 1});
    return build.Take();
}

const Meshes::Named Beach[] = {
    {"BeachGround", [] { return BeachGround(CityEdge::HalfEdge); }},
    {"BeachFillerGround", [] { return BeachGround(CityEdge::HalfGap); }},
    {"PierDeck", PierDeck},
    {"BeachMole", Mole},
};

}  // namespace

}  // namespace game
