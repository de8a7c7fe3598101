// Hair and headwear: shells over the skull, from an edge up to the crown.
#include "engine/people/body/Tailor.h"

namespace engine::body {

namespace {

using enum Bone;

// Heights above the ground, at the skeleton's 1.75 m. A shell whose edge at the ear is below
// Cheeks counts as hanging.
constexpr float Cheeks = 1.604f, HatLine = 1.682f;
// Two lie close together at the temple, where long hair falls past the face.
constexpr std::array<float, 8> NearHair{9, 30, 50, 60, 86, 112, 140, 167};
// Degrees from the front, for one half of the head. AddRing makes twice as many columns, so 10
// here and 16 for the near mesh.
constexpr std::array<float, 5> CrowdHair{18, 50, 62, 105, 155};

// The height of an edge at the forehead, the temple, the ear and the nape.
struct Edge {
    float Forehead, Temple, Ear, Nape;

    // Both sides are alike, hence the absolute angle. A Section's first number is an angle here
    // and its Side the edge's height. For short hair the edge is at 1.691 at 50 degrees and
    // already at 1.655 at 60, which makes the corner at the temple.
    float At(float degrees) const {
        const Section heights[] = {{0, Forehead}, {50, Forehead - 0.006f},       {60, Temple},
                                   {86, Ear},     {112, Lerp(Ear, Nape, 0.65f)}, {150, Nape}};
        return SectionAt(heights, std::abs(degrees)).Side;
    }
};

struct Shell {
    Edge From;
    float Thickness;
    float To = Crown;  // below the crown it is an open wreath
    float Lift = 0;    // more on top
};

Shell HairOf(const PersonLook& look) {
    using enum HairStyle;
    switch (look.Hair) {
        case Bald:
            // AddHair makes no shell for the bald; this edge serves HairlineAt, which then answers
            // with the crown.
            return {{Crown, Crown, Crown, Crown}, 0};
        case Receding:
            // The forehead's edge lies above the shell's upper end of 1.695, so AddShell sinks the
            // hair there into the skull and only the sides and the back show.
            return {{1.7f, 1.66f, 1.645f, 1.59f}, 0.006f, 1.695f};
        case Cropped:
            return {{1.703f, 1.665f, 1.65f, 1.59f}, 0.005f};
        case Short:
            return {{1.697f, 1.655f, 1.646f, 1.578f}, 0.011f, Crown, 0.006f};
        case Curly:
            return {{1.695f, 1.655f, 1.635f, 1.585f}, 0.028f};
        case Bob:
            return {{1.678f, 1.555f, 1.545f, 1.545f}, 0.016f};
        case Long:
            return {{1.699f, 1.53f, 1.495f, 1.385f}, 0.019f};
        default:
            return {{1.7f, 1.668f, 1.648f, 1.59f}, 0.011f};  // tied back
    }
}

// Below the cheeks, what is short closes in on the nape, and what is long hangs, clear of the back.
Point OnShell(const Tailor& tailor, float degrees, float y, float ease, bool hangs) {
    // What hangs keeps the width that the skull has at 1.64, and gets its own height back below.
    Vec3 at = OnSkull(tailor, degrees, hangs ? std::max(y, 1.64f) : y, ease);
    const float below = std::max(Cheeks - y, 0.0f), behind = std::max(-std::cos(degrees * DegreesToRadians), 0.0f);
    if (y < 1.64f) at.y = y;
    at.z += behind * below * (hangs ? -0.13f - 0.08f * tailor.Heavy : 0.55f);
    // The lower it hangs, the more it follows the chest instead of the head: the tips of a bob,
    // 0.059 below the cheeks, do so by 0.35. The head keeps at least a tenth.
    return {at, {Head, Chest, hangs ? std::min(below / 0.17f, 0.9f) : 0}};
}

std::span<const float> AnglesOf(const Tailor& tailor) { return tailor.IsNear ? std::span<const float>(NearHair) : CrowdHair; }

// All rings of one person have the same columns, so that Band can join any two of them.
Ring AddRing(Tailor& tailor, const std::function<Point(float degrees)>& point) {
    return tailor.Hull.AddRing(AnglesOf(tailor).size() * 2,
                               [&](size_t column) { return point(Tailor::AngleIn(AnglesOf(tailor), column)); });
}

// Its first ring lies inside the head, so that the edge has a thickness and nobody sees in.
void AddShell(Tailor& tailor, const Shell& shell, const Paint& paint) {
    const bool hangs = shell.From.Ear < Cheeks, isWreath = shell.To < Crown;
    std::vector<float> levels{0, 1.64f, 1.675f, 1.703f, 1.722f, 1.736f};
    if (!tailor.IsNear) levels = {0, 1.67f, 1.72f};
    // The 0 stays, as it puts the first row right on the edge. Other levels go if they are above
    // the shell's end or less than 1 cm over the nape's edge: short hair under a hat keeps 1.64
    // and 1.675.
    std::erase_if(levels, [&](float y) { return y > 0 && (y > shell.To || y < shell.From.Nape + 0.01f); });

    Ring last = AddRing(tailor, [&](float degrees) {
        // For hair that hangs, this ring stays at 1.57 or higher, so the first band leads from
        // inside the head down to the tips.
        return Point{
            OnSkull(tailor, degrees, std::max(shell.From.At(degrees) - 0.003f, hangs ? 1.57f : 0), hangs ? -0.025f : -0.014f),
            {Head}};
    });
    const auto grow = [&](const std::function<Point(float degrees)>& point) {
        const Ring ring = AddRing(tailor, point);
        tailor.Hull.Band(std::exchange(last, ring), ring, paint);
    };
    for (size_t row = 0; row < levels.size(); ++row) {
        grow([&](float degrees) {
            // Each row stays at least 4 mm per step above the edge, or rows would fall together
            // where the edge is high. With an edge at 1.697, the levels 1.64, 1.675 and 1.703
            // become 1.701, 1.705 and 1.709.
            const float edge = shell.From.At(degrees), y = std::max(levels[row], edge + 0.004f * static_cast<float>(row));
            const float ease =
                shell.Thickness * (row == 0 ? 0.6f : 1) + (y > 1.7f && row > 0 ? shell.Lift : 0) + (tailor.IsNear ? 0 : 0.003f);
            // Where the edge reaches the shell's upper end there is no hair to show, so the column
            // runs 1 cm below the skin.
            return OnShell(tailor, degrees, y, edge > shell.To - 0.003f ? -0.01f : ease, hangs);
        });
    }
    // A wreath turns into the skull just above its end, which hides the open rim; any other shell
    // closes in one point at the crown.
    if (isWreath) grow([&](float degrees) { return Point{OnSkull(tailor, degrees, shell.To + 0.004f, -0.005f), {Head}}; });
    else tailor.Hull.CloseAbove(last, {OnSkull(tailor, 0, Crown, shell.Thickness + shell.Lift), {Head}}, paint);
}

// A hat is turned like a pot: each ring lies so far off the skull at the hat's line, and so far above that.
struct HatRing {
    float Off, Above;
    bool IsDark = false;  // the band that leads up to it
    bool IsCrease = false;
};

// A positive rake lifts the front and lowers the back: at 0.06, a point 10 cm ahead of the middle
// rises by 6 mm. The top lies in the middle and needs none.
void AddHat(Tailor& tailor, std::span<const HatRing> upwards, float top, float rake) {
    Ring last;
    for (const HatRing& row : upwards) {
        const Ring ring = AddRing(tailor, [&](float degrees) {
            const Vec3 at = OnSkull(tailor, degrees, 1.675f, row.Off);
            return Point{{at.x, HatLine + row.Above + rake * (at.z - tailor.Stoop), at.z}, {Head}};
        });
        // The first ring has nothing below it to be joined to.
        if (!last.empty()) tailor.Hull.Band(last, ring, row.IsDark && tailor.IsNear ? tailor.Hat.Shaded(0.45f) : tailor.Hat);
        last = row.IsCrease && tailor.IsNear ? tailor.Hull.Crease(ring) : ring;
    }
    tailor.Hull.CloseAbove(last, {{0, HatLine + top, tailor.Stoop}, {Head}}, tailor.Hat);
}

void AddPeak(Tailor& tailor, float length, float droop, const Paint& paint) {
    const int steps = tailor.IsNear ? 6 : 2;
    for (const bool isUnderside : {false, true}) {
        Ring inner, outer;
        for (int i = 0; i <= steps; ++i) {
            // From -1 to 1 across the peak. Its length shrinks by a fifth towards the ends, from 7
            // cm to 5.6 for a cap, and it droops 12 mm more there.
            const float across = 2.0f * static_cast<float>(i) / static_cast<float>(steps) - 1;
            const Vec3 root = OnSkull(tailor, 58 * across, HatLine + 0.006f, 0.006f);
            const Vec3 tip(root.x * 0.95f, root.y - droop - 0.012f * across * across,
                           root.z + length * (1 - 0.2f * across * across));
            inner.push_back(tailor.Hull.Add({root - Up * (isUnderside ? 0.008f : 0), {Head}}));
            outer.push_back(tailor.Hull.Add({tip, {Head}}));
        }
        // The swap turns the quads round, so that the underside faces down.
        if (isUnderside) std::swap(inner, outer);
        for (int i = 0; i < steps; ++i) tailor.Hull.Quad(outer[i], outer[i + 1], inner[i + 1], inner[i], paint);
    }
}

}  // namespace

float HairlineAt(const PersonLook& look, float degrees) { return HairOf(look).From.At(degrees); }

void AddHair(Tailor& tailor) {
    constexpr Section Ponytail[] = {
        {1.47f, .008f, .008f, .008f}, {1.56f, .024f, .018f, .026f}, {1.645f, .028f, .024f, .028f}, {1.68f, .016f, .04f, .004f}};
    constexpr Section Bun[] = {
        {1.665f, .022f, .022f, .022f}, {1.688f, .04f, .04f, .04f}, {1.718f, .038f, .038f, .038f}, {1.736f, .02f, .02f, .02f}};
    const PersonLook& look = tailor.Look;
    // A hood covers the whole head, so no hair is made below it.
    if (look.Hair == HairStyle::Bald || look.Headwear == Headwear::Hood) return;
    Shell shell = HairOf(look);
    // Below a hat the hair ends at the hat's line, is at most 9 mm thick and loses its lift, so
    // curls of 28 mm don't come through the cloth.
    if (look.Headwear != Headwear::None) shell = {shell.From, std::min(shell.Thickness, 0.009f), HatLine};
    AddShell(tailor, shell, tailor.Hair);
    // A ponytail ends at 1.68, just under the hat's line, and stays with a hat on; a bun reaches
    // up to 1.736 and has to go.
    if (look.Hair == HairStyle::Ponytail) tailor.Lump(Ponytail, {0, tailor.Stoop - 0.128f}, {Head}, tailor.Hair);
    if (look.Hair == HairStyle::Bun && look.Headwear == Headwear::None)
        tailor.Lump(Bun, {0, tailor.Stoop - 0.112f}, {Head}, tailor.Hair);
}

void AddHeadwear(Tailor& tailor) {
    // It begins 5 mm inside the head, goes out to the brim's rim and back, then up. The dark band
    // lies between 8 and 30 mm above the line.
    constexpr HatRing Brimmed[] = {
        {-.005f, 0},    {.058f, -.006f, false, true}, {.013f, .008f, false, true}, {.011f, .03f, true}, {.001f, .082f},
        {-.022f, .094f}};
    constexpr HatRing Peaked[] = {
        {-.005f, -.002f}, {.012f, -.002f, true}, {.012f, .032f, true, true}, {.034f, .066f, false, true}};
    const Edge line{HatLine + 0.004f, HatLine - 0.004f, 1.662f, 1.645f};
    switch (tailor.Look.Headwear) {
        case Headwear::None:
            return;
        case Headwear::Cap:
            AddShell(tailor, {line, 0.018f}, tailor.Hat);
            // The peak's root is 6 mm off the skull and the cap's edge 10.8, so the root is hidden
            // in the cloth.
            return AddPeak(tailor, 0.07f, 0.006f, tailor.Hat.Shaded(0.85f));
        case Headwear::Beanie:
            return AddShell(tailor, {{1.678f, 1.662f, 1.64f, 1.615f}, 0.02f, Crown, 0.006f}, tailor.Hat);
        case Headwear::Hat:
            return AddHat(tailor, Brimmed, 0.086f, 0.06f);
        case Headwear::PeakedCap:
            AddHat(tailor, Peaked, 0.08f, 0.09f);
            return AddPeak(tailor, 0.05f, 0.014f, {Rgb(0x151515)});
        case Headwear::Hood:
            // Its edge at the ear is below the cheeks, so it hangs like long hair and partly
            // follows the chest.
            return AddShell(tailor, {{1.695f, 1.5f, 1.465f, 1.44f}, 0.027f}, tailor.Top);
    }
}

}  // namespace engine::body
