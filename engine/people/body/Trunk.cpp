// From the hem of a skirt, or from where the legs part, up to the collar.
#include "engine/people/body/Tailor.h"

namespace engine::body {

namespace {

using enum Bone;

constexpr float TrunkFullness = 2.35f;
constexpr float SkirtHem = 0.57f, Seat = 0.89f, Armpit = 1.315f, ShoulderTop = 1.44f, NeckBase = 1.492f;

struct TrunkRow {
    Section Man, Woman;
    Vec3 Heavy;  // what the heaviest have more at the side, the front and the back
};
// Heights must rise from row to row: AddTrunk finds rows by binary search, and Sections takes the
// first as the seat. The rows at Armpit, 1.385 and ShoulderTop have to stay neighbours, because
// Armhole takes its points from three successive rings that start at the armpit.
constexpr TrunkRow Rows[] = {
    {{Seat, .170f, .088f, .110f}, {Seat, .178f, .086f, .118f}, {.032f, .030f, .028f}},
    {{0.97f, .164f, .094f, .110f}, {0.97f, .170f, .088f, .118f}, {.038f, .055f, .028f}},
    {{1.04f, .151f, .097f, .090f, true}, {1.04f, .143f, .083f, .090f, true}, {.046f, .082f, .025f}},
    {{1.11f, .145f, .099f, .080f}, {1.11f, .120f, .077f, .070f}, {.050f, .092f, .025f}},
    {{1.19f, .149f, .106f, .087f, true}, {1.19f, .127f, .086f, .075f, true}, {.042f, .072f, .025f}},
    {{1.26f, .153f, .114f, .098f, true}, {1.26f, .135f, .126f, .084f, true}, {.030f, .046f, .022f}},
    {{Armpit, .153f, .115f, .106f}, {Armpit, .134f, .122f, .090f}, {.024f, .036f, .020f}},
    {{1.385f, .160f, .098f, .106f}, {1.385f, .141f, .086f, .090f}, {.024f, .020f, .020f}},
    {{ShoulderTop, .168f, .064f, .088f}, {ShoulderTop, .147f, .053f, .075f}, {.024f, .012f, .015f}},
    {{1.472f, .100f, .046f, .076f, true}, {1.472f, .082f, .038f, .066f, true}, {.016f, .010f, .012f}},
    {{NeckBase, .057f, .040f, .066f}, {NeckBase, .049f, .034f, .059f}, {.010f, .010f, .008f}},
};

constexpr ChainJoint Backbone[] = {{Hips, Spine, 1.06f, 0.08f}, {Spine, Chest, 1.22f, 0.08f}, {Chest, Neck, 1.5f, 0.04f}};

// Builds the cuts from the bottom up. A positive Heavy adds the row's extra in full, a negative
// one takes off half as much: at 1.11 a value of 1 puts 0.092 on the front, and -1 takes off
// 0.046. Stoop sets in at 1.3 and has reached 0.64 of its value at NeckBase.
std::vector<Section> Sections(const Tailor& tailor) {
    std::vector<Section> sections;
    for (const TrunkRow& row : Rows) {
        const Section& cut = tailor.Look.Sex == Sex::Man ? row.Man : row.Woman;
        const Vec3 more = row.Heavy * (tailor.Heavy < 0 ? tailor.Heavy * 0.5f : tailor.Heavy);
        const float stoop = tailor.Stoop * std::clamp((cut.Y - 1.3f) / 0.3f, 0.0f, 1.0f);
        sections.push_back(
            {cut.Y, cut.Side + more.x, cut.Front + more.y + stoop, cut.Back + more.z - stoop / 2, cut.IsNearOnly});
    }
    if (!HasSkirt(tailor.Look)) return sections;
    const Section seat = sections.front();
    // The skirt rows go before the seat, so heights still rise and the first ring becomes the hem.
    // `seat` is a copy because the insertion moves the elements, and a reference to the first
    // would no longer hold.
    sections.insert(sections.begin(), {{SkirtHem, seat.Side + 0.022f, seat.Front + 0.012f, seat.Back - 0.016f},
                                       {0.76f, seat.Side + 0.016f, seat.Front + 0.014f, seat.Back - 0.004f}});
    return sections;
}

bool IsTuckedIn(const PersonLook& look) { return look.Top == TopGarment::Shirt || look.Top == TopGarment::Uniform; }

// Layers are listed from the bottom up, each with the height where it starts. The top has to come
// last, since AddTrunk takes the start of the last layer as the hem. With ribbing that is the
// upper edge of the ribbing, 0.975 for a hem of 0.94.
std::vector<Layer> Layers(const Tailor& tailor) {
    const PersonLook& look = tailor.Look;
    const float ease = EaseOfTop(look);
    if (look.Top == TopGarment::Coat) return {{0, tailor.Top, ease}};
    const Layer legs{0, tailor.Legs, look.Legs == LegGarment::Leggings ? -0.003f : 0.002f};
    if (IsTuckedIn(look)) return {legs, {1.005f, {Rgb(0x1E1B19)}, 0.004f}, {1.04f, tailor.Top, ease}};
    const bool isShort = look.Sex == Sex::Woman && look.Top != TopGarment::Suit && look.Top != TopGarment::Hoodie;
    const float hem = isShort ? 0.99f : look.Top == TopGarment::Suit ? 0.908f : 0.94f;
    if (!tailor.HasRibbing()) return {legs, {hem, tailor.Top, ease + 0.003f}};
    return {legs, {hem, tailor.Top.Shaded(0.8f), ease}, {hem + 0.035f, tailor.Top, ease + 0.003f}};
}

// The first points of a ring, to both sides of the front, lie on the edges of what the top leaves open.
struct Opening {
    float HalfWidth;
    std::optional<Paint> Shows;  // none: the top is closed here
};

Opening OpeningAt(const Tailor& tailor, float y) {
    const PersonLook& look = tailor.Look;
    const Paint under{look.UnderColor};
    // Below `from` the vee keeps its least half width of 0.003 and shows `below`, which leaves a
    // thin, darker line down the front.
    const auto vee = [&](float from, const Paint& shows, const std::optional<Paint>& below) {
        return Opening{HalfWidthOfVee(from, y), y >= from ? shows : below};
    };
    if (y < Seat + 0.01f) return {0.012f};
    switch (look.Top) {
        case TopGarment::Jacket:
            return {0.036f, under};
        case TopGarment::Suit:
            return vee(tailor.IsNear ? 1.19f : 1.11f, under, tailor.Top.Shaded(0.6f));
        case TopGarment::Coat:
            return vee(tailor.IsNear ? 1.26f : Armpit, under, tailor.Top.Shaded(0.6f));
        case TopGarment::TShirt:
            if (look.Sex == Sex::Woman && y > 1.38f) return {y < ShoulderTop ? 0.002f : 0.04f, tailor.Skin};
            return {0.03f};
        default:
            return {0.03f};
    }
}

// Below the waist a point goes with its thigh more and more, sooner in front than over the seat. The hem goes with it wholly,
// so that no leg comes through a skirt.
Binding BindingOf(const Vec3& at, float degrees) {
    const BodySide side = degrees < 0 ? BodySide::Left : BodySide::Right;
    if (at.y < 0.98f) {
        // `front` is 1 at the front and -1 at the back, so the divisor runs from 0.17 to 0.25. At
        // the seat, 0.89, a front point goes 0.53 with the thigh and a back point 0.36. The thigh
        // has it wholly from 0.81 down in front and from 0.73 down at the back.
        const float front = std::cos(degrees * DegreesToRadians);
        return {Hips, OnSide(side, RightThigh), std::clamp((0.98f - at.y) / (0.21f - 0.04f * front), 0.0f, 1.0f)};
    }
    // Of the table's rows this takes in 1.385 and ShoulderTop; the armpit row stays with the
    // backbone. The 1.4 below tells the two apart, so that the shoulder follows the arm more.
    const bool isAtArmhole = at.y > Armpit + 0.01f && at.y < ShoulderTop + 0.01f && std::abs(std::abs(degrees) - 90) < 35;
    return isAtArmhole ? Binding{Chest, OnSide(side, RightUpperArm), at.y > 1.4f ? 0.35f : 0.18f} : BindingAt(Backbone, at.y);
}

Ring AddRing(Tailor& tailor, Section cut) {
    // A top lies close at the shoulders, however loose it is below.
    const float snug = EaseOfTop(tailor.Look) * std::clamp((cut.Y - 1.2f) / 0.2f, 0.0f, 0.6f);
    cut = {cut.Y, cut.Side - snug, cut.Front - snug, cut.Back - snug};
    return tailor.Hull.AddRing(tailor.Columns(), [&](size_t column) {
        const float degrees = Tailor::AngleIn(tailor.Angles, column);
        Vec3 at = OnCut(cut, degrees, TrunkFullness);
        // The two points beside the front move out to the edges of the opening. The limit of 0.42
        // keeps a wide opening from taking up a narrow neck: a side of 0.049 allows 0.0206. The
        // comparison is exact, so AngleIn has to give back the values of Angles unaltered.
        if (std::abs(degrees) == tailor.Angles.front())
            at.x = std::copysign(std::min(OpeningAt(tailor, cut.Y).HalfWidth, cut.Side * 0.42f), degrees);
        if (cut.Y < Seat && std::abs(degrees) == tailor.Angles.back()) at.x = std::copysign(0.015f, degrees);
        if (cut.Y == ShoulderTop) at.y -= 0.007f * std::abs(at.x) / cut.Side;
        // The collar dips in front: at NeckBase by 0.052 * 0.42, about 0.022, straight ahead, and
        // by nothing at the sides and the back.
        if (cut.Y > ShoulderTop) at.y -= (cut.Y - ShoulderTop) * 0.42f * std::max(std::cos(degrees * DegreesToRadians), 0.0f);
        return Point{at, BindingOf(at, degrees)};
    });
}

Ring HalfOf(const Tailor& tailor, const Ring& ring, BodySide side) {
    Ring half;
    for (size_t column = 0; column < tailor.Angles.size(); ++column) half.push_back(ring[tailor.Mirror(side, column)]);
    return half;
}

// One point between the legs, shared equally by both thighs, joins the halves of the seat ring
// with a triangle in front and one behind. It then ends each half, which makes two closed rings to
// hang the legs on.
std::array<Ring, 2> PartLegs(Tailor& tailor, const Ring& seat) {
    const PointId crotch = tailor.Hull.Add({{0, 0.825f, -0.005f}, {LeftThigh, RightThigh, 0.5f}});
    std::array holes{HalfOf(tailor, seat, BodySide::Left), HalfOf(tailor, seat, BodySide::Right)};
    tailor.Hull.Triangle(crotch, holes[1].front(), holes[0].front(), tailor.Legs);
    tailor.Hull.Triangle(crotch, holes[0].back(), holes[1].back(), tailor.Legs);
    // This has to come after the triangles, which take back() as the rearmost point of the seat.
    for (Ring& hole : holes) hole.push_back(crotch);
    return holes;
}

// The lining runs from the hem up into both thighs.
void LineSkirt(Tailor& tailor, const Ring& hem, const Paint& lining) {
    Hull& hull = tailor.Hull;
    const Ring edge = hull.Crease(hem);
    const PointId left = hull.Add({{-0.09f, SkirtHem + 0.05f, 0}, {LeftThigh}}),
                  right = hull.Add({{0.09f, SkirtHem + 0.05f, 0}, {RightThigh}});
    // Each edge of the hem makes a triangle with the point in the thigh of its side. In a ring of
    // eight, edges 0 to 3 go to the right and 4 to 7 to the left. The two fans meet at points 4
    // and 0, where the last two triangles close the gap between them.
    const size_t half = edge.size() / 2;
    for (size_t i = 0; i < edge.size(); ++i)
        hull.Triangle(edge[(i + 1) % edge.size()], edge[i], i < half ? right : left, lining);
    hull.Triangle(edge[half], right, left, lining);
    hull.Triangle(edge[0], left, right, lining);
}

// From the front over the top of the shoulder to the back, and through the armpit.
Ring Armhole(const Tailor& tailor, std::span<const Ring> rings, BodySide side) {
    // These eight points are the rim of the gap, two rows by two columns, that AddTrunk leaves in
    // the bands. The point rings[1][middle] lies inside the gap and is left out.
    const size_t front = tailor.Mirror(side, tailor.SideColumn - 1), middle = tailor.Mirror(side, tailor.SideColumn),
                 back = tailor.Mirror(side, tailor.SideColumn + 1);
    return {rings[1][front], rings[2][front], rings[2][middle], rings[2][back],
            rings[1][back],  rings[0][back],  rings[0][middle], rings[0][front]};
}

}  // namespace

bool HasSkirt(const PersonLook& look) { return look.Legs == LegGarment::Skirt || look.Top == TopGarment::Coat; }

float HalfWidthOfVee(float from, float y) { return Lerp(0.003f, 0.044f, std::clamp((y - from) / (1.45f - from), 0.0f, 1.0f)); }

float EaseOfTop(const PersonLook& look) {
    using enum TopGarment;
    if (look.Top == TShirt || look.Top == Shirt || look.Top == Uniform) return 0.005f;
    return look.Top == Sweater || look.Top == Suit ? 0.009f : 0.014f;
}

Trunk AddTrunk(Tailor& tailor) {
    const std::vector<Layer> layers = Layers(tailor);
    const std::vector<Station> stations = tailor.Dress(Sections(tailor), layers);
    const auto rowAt = [&](float y) {
        return static_cast<size_t>(std::ranges::lower_bound(stations, y, {}, [](const Station& at) { return at.Cut.Y; }) -
                                   stations.begin());
    };
    const size_t armpit = rowAt(Armpit), hem = rowAt(layers.back().From), side = tailor.SideColumn,
                 front = tailor.Columns() - 1;
    std::vector<Ring> rings;
    for (const Station& station : stations) rings.push_back(AddRing(tailor, station.Cut));
    for (size_t row = 0; row + 1 < rings.size(); ++row) {
        tailor.Hull.Band(rings[row], rings[row + 1], [&](size_t column) -> std::optional<Paint> {
            // Counts a left column as its mirror image on the right: with 16 columns `front` is
            // 15, so 14 counts as 0 and 12 as 2. For the front column itself the subtraction wraps
            // round, but that column returns before the value is used.
            const size_t onRight = std::min(column, front - 1 - column);
            if (column == front) {
                return row >= hem ? OpeningAt(tailor, stations[row].Cut.Y).Shows.value_or(stations[row].Painted)
                                  : stations[row].Painted;
            }
            if ((row == armpit || row == armpit + 1) && (onRight == side - 1 || onRight == side)) return std::nullopt;
            const bool isYoke = tailor.Look.Top == TopGarment::Jacket && row > armpit && onRight > side;
            return stations[row].Painted.Shaded(isYoke ? 0.84f : 1);
        });
    }

    // A coat's only layer starts at 0, so its hem is row 0, the bottom of the skirt; its waist is
    // taken at the seat instead.
    Trunk trunk{.Neck = rings.back(), .Waist = rings[hem > 0 ? hem : rowAt(Seat)]};
    for (const BodySide arm : BothSides)
        trunk.Armholes[static_cast<size_t>(arm)] = Armhole(tailor, std::span(rings).subspan(armpit), arm);
    if (HasSkirt(tailor.Look)) LineSkirt(tailor, rings.front(), stations.front().Painted.Shaded(0.6f));
    else trunk.LegHoles = PartLegs(tailor, rings.front());

    const std::array far{rings.front(), trunk.Waist, rings[armpit + 2], trunk.Neck};
    tailor.Hull.FarTube(far, tailor.FarColumns());
    return trunk;
}

}  // namespace engine::body
