// The map "Dock": a quay with hills of sand, a basin that one can wade through, and a mole in it.
#include "engine/render/Mesh.h"
#include "game/Game.h"

namespace game {

namespace {

// The quay measures 100 by 60 m. North is towards positive z.
constexpr float West = -56, East = 44, South = -30, North = 30;  // of the quay, whose top lies at height 0
// Between WaterHeight and Floor there are 1.3 m of water, and the slipway and the steps both end
// at Floor.
constexpr float WaterHeight = -1, Floor = -2.3f, Horizon = 740;
constexpr Color Concrete = Rgb(0xB5B0A4), Steel = Rgb(0x5A6268), SafetyYellow = Rgb(0xE0A92E);

// The y of a Vec2 is the z of the world here, as in the outlines below.
void Patch(MeshBuilder& build, Vec2 least, Vec2 most, float height) {
    build.Floor(std::array{least, Vec2(most.x, least.y), most, Vec2(least.x, most.y)}, height);
}

// A slipway leads out of the water.
constexpr Vec2 SlipwayLeast{30, 18}, SlipwayMost{38, North};

// The outline runs once round the quay and has a notch between x 30 and 38, from z 18 to 30. So
// the top is open where the slipway goes, and the notch gets side walls like any other edge.
Mesh DockQuay() {
    constexpr float Kerbstone = 0.6f, Depth = -3;
    const Vec2 outline[] = {
        {West, South}, {East, South},           {East, North}, {SlipwayMost.x, North}, {SlipwayMost.x, SlipwayLeast.y},
        SlipwayLeast,  {SlipwayLeast.x, North}, {West, North}};
    MeshBuilder build;
    build.SetColor(Rgb(0x7C7F80), Surface::Asphalt);
    build.Floor(outline, 0);
    build.SetColor(Concrete);
    // Each edge of the outline gets a wall down to -3, which is 0.7 m below Floor, so no gap shows
    // under it. The modulo joins the last corner to the first.
    for (size_t i = 0; i < std::size(outline); ++i) {
        const Vec2 from = outline[i], to = outline[(i + 1) % std::size(outline)];
        build.Quad({from.x, Depth, from.y}, {from.x, 0, from.y}, {to.x, 0, to.y}, {to.x, Depth, to.y});
    }
    build.SetColor(Rgb(0x9A958A), Surface::Asphalt);
    // It falls 2.3 m over a length of 12 m, about 11 degrees, from the top of the quay to Floor.
    build.Quad({SlipwayLeast.x, 0, SlipwayLeast.y}, {SlipwayLeast.x, Floor, North}, {SlipwayMost.x, Floor, North},
               {SlipwayMost.x, 0, SlipwayLeast.y});
    build.SetColor(Concrete);  // the edge to the water
    // The kerb leaves out the mouth of the slipway: one part runs from x -56 to 30, the other from
    // 38 to 44. It lies 12 mm above the asphalt, since faces at the same height would flicker.
    for (const Vec2 part : {Vec2(West, SlipwayLeast.x), Vec2(SlipwayMost.x, East)})
        Patch(build, {part.x, North - Kerbstone}, {part.y, North}, 0.012f);
    return build.Take();
}
MESH("DockQuay", DockQuay);

// Out of the water beside a wall, from either side. The wall is at z 0, and the landing in the middle.
Mesh DockSteps() {
    constexpr float Landing = 1, End = 7.5f, Width = 1.6f, Tread = 0.5f, Depth = -3;
    // Height 0 within 1 m of the middle, then an even fall to Floor at 7.5 m on both sides. At x
    // 4.25 half the way is done: -2.3 * 3.25 / 6.5 = -1.15.
    const auto heightAt = [](float x) { return Floor * std::max(std::abs(x) - Landing, 0.0f) / (End - Landing); };
    MeshBuilder build;
    build.SetColor(Concrete);
    // The bends of the profile: a ramp up, the level landing, a ramp down. Each pair of neighbours
    // makes one top and one front face; the side at z 0 gets none because the wall covers it.
    const float stops[] = {-End, -Landing, Landing, End};
    for (size_t i = 0; i + 1 < std::size(stops); ++i) {
        const float from = stops[i], to = stops[i + 1], begin = heightAt(from), end = heightAt(to);
        build.Quad({from, begin, 0}, {from, begin, Width}, {to, end, Width}, {to, end, 0});
        build.Quad({from, Depth, Width}, {to, Depth, Width}, {to, end, Width}, {from, begin, Width});
    }
    for (const float side : {-1.0f, 1.0f}) {
        build.SetColor(SafetyYellow);
        // The surface stays a smooth ramp, and these strips only mark the steps on it: 13 a side,
        // from x 1 to x 7.
        for (float x = Landing; x < End; x += Tread)
            build.Box({side * x, heightAt(x) + 0.005f, Width / 2}, {0.08f, 0.03f, Width - 0.1f});
        const Vec3 post(side * Landing, 0, Width - 0.06f);
        build.Cylinder(post, post + Up * 2.2f, 0.07f, 6);
        build.SetColor(Rgb(0xD8432E));  // a topmark, which is seen from far out and along the wall
        build.Ball(post + Up * 2.5f, {0.36f, 0.36f, 0.36f});
    }
    return build.Take();
}
MESH("DockSteps", DockSteps);

Mesh DockMarkings() {
    constexpr float Height = 0.004f, Half = 0.08f;
    MeshBuilder build;
    build.SetColor(SafetyYellow);
    // It ends a metre before the slipway. All the markings float 4 mm above the asphalt, lower
    // than the kerb.
    Patch(build, {-12, 27.6f}, {SlipwayLeast.x - 1, 27.8f}, Height);  // nobody stands behind it while ships make fast
    build.SetColor(Rgb(0xE4E1D8));
    // Nine lines, which bound eight places of 4 m by 6. The patch after the loop closes them off
    // at z -12.
    for (float x = -8; x <= 24; x += 4) Patch(build, {x - Half, -12}, {x + Half, -6}, Height);  // places for lorries
    Patch(build, {-8, -12 - Half}, {24, -12 + Half}, Height);
    return build.Take(/*decal=*/1);
}
MESH("DockMarkings", DockMarkings);

// Land to the south, water everywhere else.
Mesh DockSurroundings() {
    MeshBuilder build;
    build.SetColor(Rgb(0x3E6675), Surface::Water);
    // The water also runs beneath the quay, where the quay's top and walls hide it.
    Patch(build, {-Horizon, South}, {Horizon, Horizon}, WaterHeight);
    build.SetColor(Rgb(0x6E8B4E), Surface::Grass);
    Patch(build, {-Horizon, -Horizon}, {Horizon, South - 26}, 0);
    build.SetColor(Rgb(0x6A6E72), Surface::Asphalt);
    // The street fills the 26 m between grass and quay. It lies 1 cm lower than both, so their
    // edges stay on top.
    Patch(build, {-Horizon, South - 26}, {Horizon, South}, -0.01f);
    build.SetColor(Concrete);
    // Walls along the shore to the left and right of the quay, which has its own. The corners run
    // from east to west, as on the quay's north side, so that the faces look towards the water.
    for (const Vec2 shore : {Vec2(-Horizon, West), Vec2(East, Horizon)})
        build.Quad({shore.y, -3, South}, {shore.y, 0, South}, {shore.x, 0, South}, {shore.x, -3, South});
    return build.Take();
}
MESH("DockSurroundings", DockSurroundings);

Mesh DockMole() {
    MeshBuilder build;
    build.SetColor(Concrete);
    // The foot is 2 m longer and wider than the top, so the sides slope outwards below the water.
    build.Block({0, -3, 0}, {26, 9}, {0, 0, 0}, {24, 7});
    build.SetColor(Rgb(0xE9E6DD));
    build.Cylinder({8, 0, 0}, {8, 6.4f, 0}, 1.3f, 14, 0.95f);
    build.SetColor(Rgb(0xB23A2E));
    // The band must stay wider than the tapering tower. That one has a radius of 1.18 at height
    // 2.2 and of 1.09 at 3.9, against 1.2 and 1.1 here, so a change to the tower calls for new
    // radii.
    build.Cylinder({8, 2.2f, 0}, {8, 3.9f, 0}, 1.2f, 14, 1.1f);
    build.Cylinder({8, 7.5f, 0}, {8, 8.3f, 0}, 1.05f, 14, 0.1f);
    build.SetColor(Steel);
    build.Cylinder({8, 6.4f, 0}, {8, 6.55f, 0}, 1.35f, 14);
    build.SetColor(Rgb(0xFFF0B8), Surface::Lamp);
    build.Cylinder({8, 6.55f, 0}, {8, 7.5f, 0}, 0.7f, 10);
    return build.Take();
}
MESH("DockMole", DockMole);

// Hills of sand that run out towards the edge and around level places. Nowhere steeper than one can walk.
constexpr float SandHalfWidth = 20, SandHalfLength = 26;

// The hills are scaled by a share that is 0 at the rim and in the clearings, and 1 in the open. At
// (0, 0) the second clearing is 8.25 m away, which gives a share of 0.65, smoothed to 0.72; the
// hills are 1.5 m there, so the result is about 1.08 m.
float SandHeight(float x, float z) {
    // Negative outside the field, which the clamp turns into 0. The slope takes up the outer 6 m.
    const float nearEdge = std::min(SandHalfWidth - std::abs(x), SandHalfLength - std::abs(z));
    float share = std::clamp(nearEdge / 6, 0.0f, 1.0f);
    // Level up to 5 m from the centre of a clearing, and at full height again from 10 m.
    for (const Vec2 clearing : {Vec2(-11, 0), Vec2(8, -2)})  // where teams have their places
        share = std::min(share, std::clamp((glm::distance(clearing, Vec2(x, z)) - 5) / 5, 0.0f, 1.0f));
    const float hills = 1.1f + 0.7f * std::sin(0.42f * x + 0.6f) * std::cos(0.36f * z) + 0.22f * std::sin(1.1f * x - 0.8f * z);
    // The smoothing is flat at both ends, so neither the rim nor a clearing has a crease. The sum
    // of waves stays between 0.18 and 2.02, so the sand never dips below the quay, and the last
    // centimetre keeps level sand from coinciding with the asphalt.
    return share * share * (3 - 2 * share) * hills + 0.01f;
}

Mesh DockSand() {
    constexpr float Step = 1;
    MeshBuilder build;
    const auto at = [](float x, float z) { return Vec3(x, SandHeight(x, z), z); };
    // 40 by 52 squares. Neighbours compute their shared corners from the same x and z, so the
    // surface has no cracks.
    for (float x = -SandHalfWidth; x < SandHalfWidth; x += Step) {
        for (float z = -SandHalfLength; z < SandHalfLength; z += Step) {
            // One shade for each square, taken from the height at its middle: 0.94 in the hollows,
            // up to about 1.04 on the crests.
            const float shade = 0.94f + 0.1f * SandHeight(x + Step / 2, z + Step / 2) / 2;
            const Color sand = Rgb(0xA8977A);
            build.SetColor({sand.R * shade, sand.G * shade, sand.B * shade}, Surface::Asphalt);
            build.Quad(at(x, z), at(x, z + Step), at(x + Step, z + Step), at(x + Step, z));
        }
    }
    return build.Take();
}
MESH("DockSand", DockSand);

// 6.1 m along x.
Mesh Container() {
    constexpr Vec3 Size{6.1f, 2.6f, 2.44f};
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Paint);
    // The core is 5 cm smaller on each side than the full size, which leaves room for the ribs and
    // the frame to stand out.
    build.Box({0, Size.y / 2, 0}, Size - Vec3(0.1f, 0.1f, 0.1f));
    // A rib is modelled for the side of negative z and turned by half a circle for the other. Its
    // flanks reach in to 1.16 m from the middle, 1 cm inside the core at 1.17, so no slit shows.
    const auto addRib = [&](float x, float side) {
        constexpr float Half = 0.1f, Bottom = 0.15f, Top = Size.y - Bottom, Depth = 0.06f, Out = Size.z / 2;
        build.SetPlace({x, 0, 0}, side < 0 ? Identity : AngleAxis(180, Up));
        build.Quad({-Half, Bottom, -Out}, {-Half, Top, -Out}, {Half, Top, -Out}, {Half, Bottom, -Out});
        build.Panel({-Half, Bottom, Depth - Out}, {-Half, Top, Depth - Out}, {-Half, Top, -Out}, {-Half, Bottom, -Out});
        build.Panel({Half, Bottom, -Out}, {Half, Top, -Out}, {Half, Top, Depth - Out}, {Half, Bottom, Depth - Out});
        // Everything after a rib is given in the container's own coordinates again.
        build.SetPlace(Zero);
    };
    for (const float side : {-1.0f, 1.0f}) {
        // 13 ribs from -2.7 to 2.7. The limit is a little higher, so that rounding in the sum
        // can't drop the last one.
        for (float x = -2.7f; x < 2.8f; x += 0.45f) addRib(x, side);
        // Of the upper ones one would see the underside as a line of dashes.
        for (const float y : {0.0f, Size.y - 0.16f}) {
            const auto addRail = [&](const Vec3& bottom, Vec2 size) { build.Hood(bottom, size, bottom + Up * 0.16f, size); };
            // Here side picks a long wall, and in the next line an end of the container. After
            // both passes all four edges have their rails, flush with the full size.
            addRail({0, y, side * (Size.z / 2 - 0.06f)}, {Size.x, 0.12f});
            addRail({side * (Size.x / 2 - 0.06f), y, 0}, {0.12f, Size.z});
        }
        for (const float end : {-1.0f, 1.0f})
            build.Box({end * (Size.x / 2 - 0.06f), Size.y / 2, side * (Size.z / 2 - 0.06f)}, {0.12f, Size.y, 0.12f});
    }
    build.SetColor(Rgb(0xC8CCCE));
    // Four bars at the end towards positive x only. They reach out to 3.065, just past the frame
    // at 3.05.
    for (const float z : {-0.7f, -0.25f, 0.25f, 0.7f}) build.Cylinder({3.04f, 0.2f, z}, {3.04f, 2.4f, z}, 0.025f, 5);
    return build.Take();
}
// A single box with the same outer size and colour as Container, so that the outline agrees when
// one replaces the other.
Mesh FarContainer() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Paint);
    build.Box({0, 1.3f, 0}, {6.1f, 2.6f, 2.44f});
    return build.Take();
}
MESH("Container", Container);
MESH("Container/far", FarContainer);

// It stands on four legs, 10 m by 8, and reaches out over the water, along z.
Mesh HarbourCrane() {
    constexpr float Height = 14;
    MeshBuilder build;
    build.SetColor(Rgb(0x2F6A8F), Surface::Paint);
    for (const float x : {-5.0f, 5.0f}) {
        // The legs lean inwards: from x 5 and z 4 on the ground to 4 and 3.2 at the top.
        for (const float z : {-4.0f, 4.0f}) build.Block({x, 0, z}, {0.9f, 0.9f}, {x * 0.8f, Height, z * 0.8f}, {0.6f, 0.6f});
        // At height 5 the legs stand about 4.64 from the middle in x and 3.71 in z, so the ends of
        // this beam, at z 3.5, are inside them.
        build.Box({x * 0.9f, 5, 0}, {0.5f, 0.6f, 7});
    }
    build.Box({0, Height + 0.4f, 0}, {9.4f, 0.8f, 7.6f});
    build.Block({0, Height + 0.8f, -1}, {4.4f, 5}, {0, Height + 4, -1}, {3.8f, 4.4f});
    build.SetColor(Steel);
    for (const float x : {-0.9f, 0.9f}) build.Cylinder({x, Height + 3.4f, 1}, {x * 0.3f, Height + 13, 21}, 0.22f, 5, 0.12f);
    // Nine rungs between the two beams of the jib. The end value 0.27 is 0.9 * 0.3, the same taper
    // as the beams have, so each rung just meets both. The fifth is 0.585 to either side, at
    // height 22.2 and z 11.
    for (int rung = 1; rung < 10; ++rung) {
        const float share = static_cast<float>(rung) / 10;
        const float half = glm::mix(0.9f, 0.27f, share);
        const Vec3 middle = glm::mix(Vec3(0, Height + 3.4f, 1), Vec3(0, Height + 13, 21), share);
        build.Cylinder(middle - Right * half, middle + Right * half, 0.07f, 4);
    }
    build.Cylinder({0, Height + 13, 21}, {0, 7, 21}, 0.04f, 4);
    build.SetColor(SafetyYellow);
    build.Block({0, 6.2f, 21}, {0.5f, 0.4f}, {0, 7, 21}, {0.7f, 0.5f});
    build.SetColor(Rgb(0x9FC3D8), Surface::Glass);
    build.Box({0, Height + 2.6f, 1.55f}, {3, 1.2f, 0.1f});
    return build.Take();
}
MESH("HarbourCrane", HarbourCrane);

// Made fast to: 0.5 m high.
Mesh Bollard() {
    MeshBuilder build;
    build.SetColor(Rgb(0x2C3034));
    build.Cylinder({0, 0, 0}, {0, 0.06f, 0}, 0.28f, 10);
    build.Cylinder({0, 0.06f, 0}, {0, 0.4f, 0}, 0.16f, 10, 0.13f);
    // The head is wider than the neck, 0.24 against 0.13, which keeps a rope from slipping off.
    build.Cylinder({0, 0.4f, 0}, {0, 0.5f, 0}, 0.24f, 10, 0.2f);
    return build.Take();
}
MESH("Bollard", Bollard);

// A deck for people and crates. Its top lies at height 0. The hull below it is pointed at both ends, so that it pushes swimmers
// aside and not against the quay.
Mesh DockFerry() {
    constexpr float HalfWidth = 3, HalfLength = 2.5f, Plank = 0.5f, Bow = 2.4f, Keel = -1.4f;
    MeshBuilder build;
    build.SetColor(Rgb(0x37424A));
    build.Box({0, -0.16f, 0}, {2 * HalfWidth, 0.16f, 2 * HalfLength});
    build.SetColor(Rgb(0xC9CED1), Surface::Paint);
    // A diamond with its corners 2.4 m from the middle, so it stays beneath the deck of 6 by 5 m
    // on all sides.
    const Vec2 hull[] = {{0, -Bow}, {Bow, 0}, {0, Bow}, {-Bow, 0}};
    for (size_t i = 0; i < std::size(hull); ++i) {
        const Vec2 from = hull[i], to = hull[(i + 1) % std::size(hull)];
        build.Quad({from.x, Keel, from.y}, {from.x, 0, from.y}, {to.x, 0, to.y}, {to.x, Keel, to.y});
    }
    for (float x = -HalfWidth; x < HalfWidth; x += Plank) {
        const bool isDark = static_cast<int>(std::lround((x + HalfWidth) / Plank)) % 2 == 1;
        build.SetColor(isDark ? Rgb(0x8C6B48) : Rgb(0x9A7851));
        // Gaps of 2 cm between the planks show the dark box, whose top is at -0.08, right under
        // them.
        build.Box({x + Plank / 2, -0.04f, 0}, {Plank - 0.02f, 0.08f, 2 * HalfLength});
    }
    build.SetColor(SafetyYellow);
    // Railings stand along the two sides in x only; the ends towards z stay open.
    for (const float x : {-HalfWidth + 0.06f, HalfWidth - 0.06f}) {
        for (const float z : {-HalfLength + 0.06f, 0.0f, HalfLength - 0.06f})
            build.Cylinder({x, 0, z}, {x, 1.05f, z}, 0.035f, 6);
        for (const float y : {0.55f, 1.05f}) build.Cylinder({x, y, -HalfLength + 0.06f}, {x, y, HalfLength - 0.06f}, 0.03f, 6);
    }
    return build.Take();
}
MESH("DockFerry", DockFerry);

// 30 m along x, with gates towards z.
Mesh Warehouse() {
    constexpr float Width = 30, Depth = 16, Eaves = 6.5f, Ridge = 9;
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Cloth);
    build.Box({0, Eaves / 2, 0}, {Width, Eaves, Depth});
    for (const float x : {-Width / 2, Width / 2}) {
        const Vec3 front(x, Eaves, Depth / 2), back(x, Eaves, -Depth / 2), top(x, Ridge, 0);
        // The two gables look in opposite directions, so the order of their corners is reversed to
        // keep both faces outwards.
        if (x > 0) build.Triangle(front, top, back);
        else build.Triangle(back, top, front);
    }
    build.SetColor(Rgb(0x7D5A4C));
    for (const float side : {-1.0f, 1.0f}) {
        // Side turns x and z together, which is half a turn and no mirroring, so both slopes keep
        // their faces upwards. Above the wall the roof is at 6.51, just clear of the eaves at 6.5.
        const float low = Eaves - 0.15f, out = side * (Depth / 2 + 0.5f), end = side * (Width / 2 + 0.4f);
        build.Quad({end, low, out}, {-end, low, out}, {-end, Ridge + 0.1f, 0}, {end, Ridge + 0.1f, 0});
    }
    for (const float x : {-9.0f, 0.0f, 9.0f}) {
        build.SetColor(Rgb(0x4F6B5C));
        build.Box({x, 2.1f, Depth / 2 + 0.05f}, {4.6f, 4.2f, 0.12f});
        build.SetColor(Rgb(0x3D5447));
        for (float y = 0.5f; y < 4.2f; y += 0.6f) build.Box({x, y, Depth / 2 + 0.12f}, {4.5f, 0.06f, 0.04f});
    }
    build.SetColor(Rgb(0x9FC3D8), Surface::Glass);
    for (float x = -12; x <= 12; x += 3) build.Box({x, 5.4f, Depth / 2 + 0.03f}, {2, 0.7f, 0.08f});
    return build.Take();
}
MESH("Warehouse", Warehouse);

// A wall that keeps the street out.
Mesh DockWall() {
    MeshBuilder build;
    build.SetColor(Rgb(0xA2694F));
    build.Box({0, 1.2f, 0}, {100, 2.4f, 0.4f});
    build.SetColor(Concrete);
    build.Box({0, 2.46f, 0}, {100, 0.12f, 0.6f});
    // 21 pillars. They are thicker than the wall and end at 2.5, inside the coping, which reaches
    // from 2.4 to 2.52.
    for (float x = -50; x <= 50; x += 5) build.Box({x, 1.25f, 0}, {0.5f, 2.5f, 0.6f});
    return build.Take();
}
MESH("DockWall", DockWall);

Mesh Buoy() {
    MeshBuilder build;
    build.SetColor(Rgb(0xD8432E));
    build.Ball({0, 0.1f, 0}, {0.45f, 0.4f, 0.45f});
    build.SetColor(Rgb(0xF0EDE4));
    build.Cylinder({0, 0.4f, 0}, {0, 1.1f, 0}, 0.08f, 6);
    return build.Take();
}
MESH("Buoy", Buoy);

}  // namespace

}  // namespace game
