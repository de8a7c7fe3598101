// What the road pieces look like. They lie unturned around the origin, on the plane of the city's ground; each is one decal,
// in which later shapes cover earlier ones. The kerb is only drawn.
#include "engine/render/Mesh.h"
#include "game/Game.h"
#include "game/generator/Side.h"
#include "game/generator/StreetMeasures.h"

namespace game {

namespace {

using Line = std::vector<Vec2>;  // x and z

constexpr float Half = StreetMeasures::HalfWidth, Reach = StreetMeasures::PieceReach;
constexpr float Height = 0.004f;
constexpr Color Asphalt = Rgb(0x5F646B), Gutter = Rgb(0x4E5258), Kerbstone = Rgb(0xC4BFB3), Paint = Rgb(0xF2F2F2);

// With x to the right and z up this is counterclockwise: (Half, -reach) becomes (reach, Half), so
// the south end comes to lie in the east.
Vec2 TurnedLeft(Vec2 point, int quarterTurns) {
    for (int i = 0; i < quarterTurns; ++i) point = {-point.y, point.x};
    return point;
}

// Both ends are included, so this adds eleven points. Angles count from x towards z: 180 to 90
// runs clockwise.
void AddArc(Line& line, Vec2 center, float radius, float fromAngle, float toAngle) {
    constexpr int Parts = 10;
    for (int i = 0; i <= Parts; ++i) {
        const float angle = DegreesToRadians * Lerp(fromAngle, toAngle, static_cast<float>(i) / Parts);
        line.push_back(center + Vec2(std::cos(angle), std::sin(angle)) * radius);
    }
}

// From the road that comes from the south to the next one to its right, which is so many quarter turns away.
Line KerbFromSouth(int quarterTurns, float reach) {
    constexpr float Corner = Half + StreetMeasures::KerbRadius;
    Line line{{Half, -reach}};
    // The arc starts at (Corner - KerbRadius, -Corner), which is (Half, -Corner), and so carries
    // on from the straight kerb without a kink.
    if (quarterTurns == 1) AddArc(line, {Corner, -Corner}, StreetMeasures::KerbRadius, 180, 90);
    // The center lies across the road, so the radius takes in the whole width: -Corner +
    // KerbRadius + 2 * Half is Half again.
    if (quarterTurns == 3) AddArc(line, {-Corner, -Corner}, StreetMeasures::KerbRadius + 2 * Half, 0, 90);
    line.push_back(quarterTurns == 1 ? Vec2(reach, -Half) : quarterTurns == 2 ? Vec2(Half, reach) : Vec2(-reach, Half));
    return line;
}

// Each has the road to its left. Together they go once around the piece.
std::vector<Line> KerbsOf(std::initializer_list<Side> roads, float reach) {
    std::vector<Line> kerbs;
    // South, east, north, west. With roads south and north, next is 2 both times: one kerb from
    // (Half, -reach) to (Half, reach), then the same turned by a half.
    for (int road = 0; road < 4; ++road) {
        const auto hasRoad = [&](int turns) { return std::ranges::find(roads, Turned(Side::South, -turns)) != roads.end(); };
        if (!hasRoad(road)) continue;
        int next = 1;
        while (!hasRoad(road + next)) ++next;
        Line& kerb = kerbs.emplace_back(KerbFromSouth(next, reach));
        for (Vec2& point : kerb) point = TurnedLeft(point, road);
    }
    return kerbs;
}

Line MovedRight(const Line& line, float distance) {
    Line moved;
    for (size_t i = 0; i < line.size(); ++i) {
        // The direction between both neighbours. An end has only one, which keeps the strip square
        // there. A line of a single point would leave a zero vector to normalize.
        const Vec2 way = glm::normalize(line[std::min(i + 1, line.size() - 1)] - line[i > 0 ? i - 1 : 0]);
        moved.push_back(line[i] + Vec2(way.y, -way.x) * distance);
    }
    return moved;
}

// Distances count to the right of the line, negative ones to its left. If left were the greater
// one, the quads would be wound the other way round.
void AddStrip(MeshBuilder& build, const Line& line, float left, float right) {
    const Line from = MovedRight(line, left), to = MovedRight(line, right);
    const auto at = [](Vec2 point) { return Vec3(point.x, Height, point.y); };
    for (size_t i = 1; i < line.size(); ++i) build.Quad(at(from[i - 1]), at(from[i]), at(to[i]), at(to[i - 1]));
}

void AddBar(MeshBuilder& build, Vec2 middle, Vec2 size) {
    const Vec2 half = size / 2.0f;
    build.Floor(std::array{middle - half, middle + Vec2(half.x, -half.y), middle + half, middle + Vec2(-half.x, half.y)},
                Height);
}

// Each kerb ends at the open end of an arm, where the next begins across the road, so joined in
// order they outline the asphalt. Markings have to come after this: it would cover them, and it
// leaves Paint set for them.
void AddGround(MeshBuilder& build, std::span<const Line> kerbs) {
    constexpr float GutterWidth = 0.2f, KerbWidth = 0.25f;
    Line outline;
    for (const Line& kerb : kerbs) outline.insert(outline.end(), kerb.begin(), kerb.end());
    build.SetColor(Asphalt, Surface::Asphalt);
    build.Floor(outline, Height);
    for (const Line& kerb : kerbs) {
        build.SetColor(Gutter, Surface::Asphalt);
        AddStrip(build, kerb, -GutterWidth, 0);
        build.SetColor(Kerbstone);
        AddStrip(build, kerb, 0, KerbWidth);
    }
    build.SetColor(Paint);
}

void AddEdgeLine(MeshBuilder& build, const Line& kerb) { AddStrip(build, kerb, -0.55f, -0.43f); }

// Two metres of paint and two of asphalt, also from piece to piece.
constexpr float Dash = 2, DashWidth = 0.14f;
// Half a gap stays free at the start: 4 to 12 gives bars around 6 and 10, paint from 5 to 7 and 9
// to 11, and one metre free before 12. The end only comes out like this for multiples of four
// metres.
void AddDashes(MeshBuilder& build, float from, float to) {
    for (float z = from + Dash; z < to; z += 2 * Dash) AddBar(build, {0, z}, {DashWidth, Dash});
}

void AddZebra(MeshBuilder& build, float middle, float length) {
    for (float x = 0.5f - Half; x < Half; ++x) AddBar(build, {x, middle}, {0.5f, length});
}

// Two rows of studs in its middle show where walkers cross.
Mesh ConnectedStreet() {
    // Fills what is left between two points PointDistance apart when the piece at each reaches out
    // by Reach.
    constexpr float End = StreetMeasures::PointDistance / 2 - Reach, Crossing = 1.4f, Free = 4, Stud = 0.22f;
    const std::vector<Line> kerbs = KerbsOf({Side::South, Side::North}, End);
    MeshBuilder build;
    AddGround(build, kerbs);
    for (const Line& kerb : kerbs) AddEdgeLine(build, kerb);
    AddDashes(build, -End, -Free);
    AddDashes(build, Free, End);
    for (float x = 0.25f - Half; x < Half; x += 0.5f) {
        for (const float z : {-Crossing, Crossing}) AddBar(build, {x, z}, {Stud, Stud});
    }
    return build.Take(/*decal=*/1);
}
MESH("ConnectedStreet", ConnectedStreet);

// It has a crossing for walkers in its middle.
Mesh StraightStreet() {
    constexpr float Crossing = 3, Free = 4;
    const std::vector<Line> kerbs = KerbsOf({Side::South, Side::North}, Reach);
    MeshBuilder build;
    AddGround(build, kerbs);
    for (const float side : {-1.0f, 1.0f}) {
        // Since side flips z as well as x, the left line runs south and still has the road to its
        // left. Otherwise AddEdgeLine would paint beyond the kerb.
        AddEdgeLine(build, {{side * Half, -side * Reach}, {side * Half, -side * Free}});
        AddEdgeLine(build, {{side * Half, side * Free}, {side * Half, side * Reach}});
    }
    AddDashes(build, -Reach, -Free);
    AddDashes(build, Free, Reach);
    AddZebra(build, 0, Crossing);
    return build.Take(/*decal=*/1);
}
MESH("StraightStreet", StraightStreet);

Mesh StreetTurn() {
    const std::vector<Line> kerbs = KerbsOf({Side::South, Side::West}, Reach);
    MeshBuilder build;
    AddGround(build, kerbs);
    for (const Line& kerb : kerbs) AddEdgeLine(build, kerb);
    AddBar(build, {0, -Reach + Dash}, {DashWidth, Dash});
    AddBar(build, {-Reach + Dash, 0}, {Dash, DashWidth});
    for (const float part : {0.0f, 0.5f, 1.0f}) {
        // The angle of two metres along the middle line. A Corner of 10 would give about 11.5
        // degrees and dashes from 0, 39.3 and 78.5, the last ending at 90.
        constexpr float Corner = Half + StreetMeasures::KerbRadius, Degrees = Dash / Corner * RadiansToDegrees;
        const float from = part * (90 - Degrees);
        Line dash;
        AddArc(dash, {-Corner, -Corner}, Corner, from, from + Degrees);
        AddStrip(build, dash, -DashWidth / 2, DashWidth / 2);
    }
    return build.Take(/*decal=*/1);
}
MESH("StreetTurn", StreetTurn);

Mesh JunctionOf(std::initializer_list<Side> roads) {
    constexpr float Crossing = 8.5f, CrossingLength = 2.6f, StopLine = 11.3f, LineWidth = 0.35f;
    MeshBuilder build;
    AddGround(build, KerbsOf(roads, Reach));
    for (const Side road : roads) {
        // The markings are measured on the arm towards negative z and turned from there: a Side of
        // value 2 gives (2 + 2) & 3 = 0, no turn. The ground comes before this because its kerbs
        // are turned already.
        build.SetPlace(Zero, AngleAxis(90.0f * static_cast<float>((static_cast<int>(road) + 2) & 3), Up));
        AddZebra(build, -Crossing, CrossingLength);
        // Covers only the lane of those who drive in on the right, from 0.3 to Half - 0.3. The
        // zebra ends 9.8 from the middle, this begins at 11.125.
        AddBar(build, {Half / 2, -StopLine}, {Half - 0.6f, LineWidth});
    }
    return build.Take(/*decal=*/1);
}
Mesh StreetJunction3() { return JunctionOf({Side::South, Side::West, Side::North}); }
Mesh StreetJunction4() { return JunctionOf({Side::South, Side::West, Side::North, Side::East}); }
MESH("StreetJunction3", StreetJunction3);
MESH("StreetJunction4", StreetJunction4);

}  // namespace

}  // namespace game
