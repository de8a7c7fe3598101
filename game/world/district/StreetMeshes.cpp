// The ground of the district in content/World: three by three blocks, the streets around them, and a hedge.
#include "engine/base/Random.h"
#include "engine/render/Mesh.h"
#include "game/Game.h"

namespace game {

namespace {

// Pitch is 58, from the middle of one block to that of the next, so the blocks lie at -58, 0 and
// 58.
constexpr float HalfBlock = 24, HalfStreet = 5, Pitch = 2 * (HalfBlock + HalfStreet);
// 1.5 * 58 = 87 is the middle of the outermost street, and half a street more makes 92.
constexpr float Edge = 1.5f * Pitch + HalfStreet;  // of the asphalt

// Each shape is drawn for one side, and turned to the other three.
template <typename Draw>
void AllAround(MeshBuilder& build, const Draw& draw) {
    for (const float turn : {0, 90, 180, 270}) {
        // Nothing sets the place back after the last turn, so shapes that are to lie unturned are
        // drawn before, as in DistrictGround.
        build.SetPlace(Zero, AngleAxis(turn, Up));
        draw();
    }
}

// The corners go round from x towards z, as those of Lawn and BlockOutline do. Keep new outlines
// the same way round.
void Patch(MeshBuilder& build, Vec2 least, Vec2 most, float height = 0) {
    build.Floor(std::array{least, Vec2(most.x, least.y), most, Vec2(least.x, most.y)}, height);
}

Mesh DistrictGround() {
    constexpr float Horizon = 740, Hedge = Edge + 4, HedgeHeight = 2.2f;
    MeshBuilder build;
    build.SetColor(Rgb(0x5F646B), Surface::Asphalt);
    Patch(build, Vec2(-Edge), Vec2(Edge));
    AllAround(build, [&] {
        build.SetColor(Rgb(0x6E8B4E), Surface::Grass);
        // Reaches from x = -92 to 740, so it takes in one corner and leaves the other to the next
        // turn. The four strips close around the asphalt without overlapping.
        Patch(build, {-Edge, Edge}, Vec2(Horizon));
        build.SetColor(Rgb(0x4C7338), Surface::Leaves);
        // With a length of 2 * 96 + 2 = 194 it ends at x = -97 and 97, the outer faces of the
        // hedges that it meets, so the corners are closed.
        build.Block({0, 0, Hedge}, {2 * Hedge + 2, 2}, {0, HedgeHeight, Hedge}, {2 * Hedge + 1.4f, 1.4f});
    });
    return build.Take();
}
MESH("DistrictGround", DistrictGround);

// Along one side of a block: a zebra crossing at each end, and a broken line between them.
void PaintStreet(MeshBuilder& build, Vec2 middle) {
    // The paint lies slightly above the asphalt, which is at 0, so that the two don't share a
    // plane.
    constexpr float Height = 0.004f, Crossing = HalfBlock - 4;
    const auto paint = [&](Vec2 at, Vec2 half) { Patch(build, middle + at - half, middle + at + half, Height); };
    // Six dashes, 3 long with gaps of 3. Whole numbers add up exactly in a float, so the last one
    // at 15 isn't missed.
    for (float along = -15; along <= 15; along += 6) paint({along, 0}, {1.5f, 0.07f});
    // Nine bars, 0.5 wide and 1 apart. They reach 4.25 from the middle of a street that is 5 to
    // each side.
    for (float across = -4; across <= 4; ++across) {
        for (const float end : {-Crossing, Crossing}) paint({end, across}, {1.5f, 0.25f});
    }
}

Mesh DistrictMarkings() {
    MeshBuilder build;
    build.SetColor(Rgb(0xE4E1D8));
    AllAround(build, [&] {
        for (const float x : {-Pitch, 0.0f, Pitch}) {
            // The streets at negative z come from the half turn, and those along z from the
            // quarter turns. That makes 6 * 4 = 24 stretches, none painted twice.
            for (const float z : {0.5f * Pitch, 1.5f * Pitch}) PaintStreet(build, {x, z});
        }
    });
    return build.Take(/*decal=*/1);
}
MESH("DistrictMarkings", DistrictMarkings);

// A block's outline with its round corners, so far inside the kerb.
std::vector<Vec2> BlockOutline(float inset) {
    constexpr float Radius = 2;
    constexpr int Steps = 5;
    std::vector<Vec2> outline;
    for (const Vec2 corner : {Vec2(1, 1), Vec2(-1, 1), Vec2(-1, -1), Vec2(1, -1)}) {
        // The arc starts 45 degrees before the corner's diagonal and ends 45 after it: for (1, 1)
        // it runs from 0 to 90 degrees.
        const float first = std::atan2(corner.y, corner.x) - Pi / 4;
        for (int step = 0; step <= Steps; ++step) {
            const float angle = first + Pi / 2 * static_cast<float>(step) / Steps;
            // The arc's centre stays at 22 whatever the inset, which shortens the radius alone:
            // 0.25 puts the sides at 23.75. The inset has to stay below Radius.
            outline.push_back(corner * (HalfBlock - Radius) + Vec2(std::cos(angle), std::sin(angle)) * (Radius - inset));
        }
    }
    return outline;
}

// Its top lies at height 0.
Mesh BlockPavement() {
    constexpr float Kerbstone = 0.25f, Depth = 0.2f;
    // Both outlines have 24 points in the same order, so outer[i] and inner[i] belong together in
    // the quads below.
    const std::vector<Vec2> outer = BlockOutline(0), inner = BlockOutline(Kerbstone);
    const auto at = [](Vec2 point, float height) { return Vec3(point.x, height, point.y); };
    MeshBuilder build;
    build.SetColor(Rgb(0xA8A298), Surface::Asphalt);
    build.Floor(inner, 0);
    build.SetColor(Rgb(0xB9B4A8));
    for (size_t i = 0; i < outer.size(); ++i) {
        // Wraps around, so that the last quad closes the ring.
        const size_t next = (i + 1) % outer.size();
        build.Quad(at(outer[i], -Depth), at(outer[i], 0), at(outer[next], 0), at(outer[next], -Depth));
        build.Quad(at(outer[i], 0), at(inner[i], 0), at(inner[next], 0), at(outer[next], 0));
    }
    return build.Take();
}
MESH("BlockPavement", BlockPavement);

// Four lawns around a square of flagstones, with paths between them.
Mesh ParkGround() {
    constexpr float Height = 0.004f, Joint = 0.015f;
    // An L around the corner of the square. The 3 left free beside each axis make paths 6 wide
    // once the turned lawns join in.
    constexpr Vec2 Lawn[] = {{3, 10}, {10, 10}, {10, 3}, {20, 3}, {20, 20}, {3, 20}};
    MeshBuilder build;
    build.SetColor(Rgb(0x6F8F4A), Surface::Grass);
    AllAround(build, [&] { build.Floor(Lawn, Height); });
    // A fixed index gives the same shades whenever the mesh is built.
    RandomGenerator random = RandomGenerator::FromIndex(1);
    AllAround(build, [&] {
        for (float x = 0; x < 20; ++x) {
            for (float z = 0; z < 20; ++z) {
                // Skips what Lawn covers: the stone at (10, 3) is left out, while (9, 9) in the
                // square and (10, 2) on a path are laid.
                if (std::max(x, z) >= 10 && std::min(x, z) >= 3) continue;
                const Color stone = Rgb(0x9C917F);
                const float shade = random.NextFloat(0.93f, 1.05f);
                build.SetColor({stone.R * shade, stone.G * shade, stone.B * shade}, Surface::Asphalt);
                Patch(build, Vec2(x, z) + Joint, Vec2(x + 1, z + 1) - Joint, Height);
            }
        }
    });
    return build.Take(/*decal=*/1);
}
MESH("ParkGround", ParkGround);

}  // namespace

}  // namespace game
