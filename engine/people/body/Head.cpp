// Neck, skull and face.
#include "engine/people/body/Tailor.h"

namespace engine::body {

namespace {

using enum Bone;

constexpr float HeadFullness = 2.3f;
constexpr float Eyes = 1.637f;

// Rows rise by height, and the last has no width: AddSkull makes no ring of it but closes the
// skull with a single point at Crown. The row at Eyes gives the near look a ring at the height
// from which the eyes and glasses are measured.
constexpr Section Skull[] = {
    {1.604f, .071f, .094f, .084f},
    {Eyes, .074f, .089f, .095f, true},
    {1.662f, .075f, .094f, .099f},
    {1.695f, .071f, .087f, .094f, true},
    {1.72f, .058f, .069f, .077f},
    {1.736f, .034f, .040f, .048f, true},
    {Crown, 0, 0, 0},
};

// The rings below the cheeks hang lower in front, along the jaw.
struct JawRow {
    Section Cut;
    float Drop;
    float OnHead;  // the share that follows the head, not the neck
};
// From below upwards, as measured at the back. In front the drops change the spacing: for a man
// the second row falls to 1.553 - 0.034 = 1.519 and the third to 1.566 - 0.048 = 1.518, so between
// them the surface runs almost level from the throat out to the chin.
constexpr JawRow Jaw[] = {
    {{1.525f, .049f, .040f, .058f, true}, .022f, 0.1f}, {{1.553f, .050f, .046f, .059f}, .034f, 0.55f},
    {{1.566f, .059f, .088f, .063f}, .048f, 1},          {{1.576f, .064f, .096f, .069f, true}, .040f, 1},
    {{1.588f, .068f, .096f, .076f}, .016f, 1},
};

// A head sits forward by the stoop.
Vec3 Placed(const Tailor& tailor, Vec3 at) {
    // AddEar adds the stoop by itself, because the x it takes from OnSkull has been widened here
    // already.
    at.x *= 1.05f;
    return at + Forward * tailor.Stoop;
}

Vec3 OnJaw(const Tailor& tailor, const JawRow& row, float degrees) {
    // The front share is 1 at 0 degrees, 0.5 at 90 and 0 at 180, so for a man a drop of 0.048
    // lowers the side by 0.024 and the back not at all.
    const float front = 0.5f + 0.5f * std::cos(degrees * DegreesToRadians), isMan = tailor.Look.Sex == Sex::Man ? 1 : 0;
    const float flesh = 0.009f * tailor.Heavy - 0.005f * (1 - isMan);
    Section cut = row.Cut;
    cut.Side += flesh;
    // Weight swells the neck rows more in front than at the sides, while the rows wholly on the
    // head keep their front whatever the weight.
    cut.Front += row.OnHead < 1 ? flesh * 1.5f : -0.003f * (1 - isMan);
    cut.Y -= (row.Drop - 0.004f * (1 - isMan)) * front;
    return Placed(tailor, OnCut(cut, degrees, Lerp(1.85f, 2.1f, isMan)));
}

// The scalp has the hair's colour, so that none of it shows between the faces of the hair, and from far.
Paint PaintOf(const Tailor& tailor, float degrees, float bottom, float top, bool isJaw) {
    // The lower edge decides, so a face that straddles the hairline stays skin.
    if (tailor.Look.Hair != HairStyle::Bald && tailor.Look.Hair != HairStyle::Receding &&
        bottom >= HairlineAt(tailor.Look, degrees))
        return tailor.Hair;
    // Near the front only low faces count, which keeps the beard off the cheeks; between 65 and 92
    // degrees it may climb higher. The band up to the first skull ring, whose top is at 1.604, is
    // therefore bearded only at the sides.
    const bool isBeard = isJaw && degrees < 92 && (degrees > 65 || top < 1.59f);
    return tailor.Look.FacialHair == FacialHair::Beard && isBeard ? tailor.Hair : tailor.Skin;
}

void AddNose(Tailor& tailor) {
    Hull& hull = tailor.Hull;
    const float size = tailor.Look.Sex == Sex::Man ? 1 : 0.82f;
    const auto add = [&](float x, float y, float z) {
        // Only what stands out beyond 0.09 shrinks with the size: the tip lies at 0.118 for a man
        // and at 0.09 + 0.028 * 0.82 = 0.113 otherwise. Heights stay the same.
        return hull.Add({Placed(tailor, {x * size, y, 0.09f + z * size}), {Head}});
    };
    const PointId bridge = add(0, 1.652f, 0.002f), tip = add(0, 1.603f, 0.028f), left = add(-0.019f, 1.596f, 0),
                  right = add(0.019f, 1.596f, 0);
    if (tailor.IsNear) {
        const PointId upperLeft = add(-0.009f, 1.636f, -0.002f), upperRight = add(0.009f, 1.636f, -0.002f);
        hull.Quad(tip, right, upperRight, bridge, tailor.Skin);
        hull.Quad(tip, bridge, upperLeft, left, tailor.Skin);
    } else {
        hull.Triangle(tip, right, bridge, tailor.Skin);
        hull.Triangle(tip, bridge, left, tailor.Skin);
    }
    hull.Triangle(left, right, tip, tailor.Skin.Shaded(0.8f));
}

void AddEar(Tailor& tailor) {
    constexpr Vec3 Rim[] = {{-.003f, 1.648f, .004f},
                            {.011f, 1.652f, -.014f},
                            {.011f, 1.625f, -.022f},
                            {.001f, 1.594f, -.006f},
                            {-.004f, 1.604f, .008f}};
    // The rim is given as offsets from the side of the skull, so the ear follows when the skull's
    // width changes.
    const float side = OnSkull(tailor, 90, 1.62f).x;
    const auto at = [&](const Vec3& from) { return Point{from + Vec3(side, 0, tailor.Stoop), {Head}}; };
    const Ring rim = tailor.Hull.AddRing(tailor.IsNear ? 5 : 4, [&](size_t i) { return at(Rim[i]); });
    tailor.Hull.CloseBelow(rim, at({0.005f, 1.625f, -0.004f}), tailor.Skin);
    // The two fans share the rim and face opposite ways. Near, a second set of rim points keeps
    // their shading apart, which gives a hard edge.
    tailor.Hull.CloseAbove(tailor.IsNear ? tailor.Hull.Crease(rim) : rim, at({-0.008f, 1.625f, -0.016f}), tailor.Skin);
}

void AddEye(Tailor& tailor) {
    constexpr Paint Dark{Rgb(0x1C1614)}, White{Rgb(0x8F877E)};
    const float brow = tailor.Look.Sex == Sex::Man ? 0.0065f : 0.004f, y = Eyes;
    const Paint brows = tailor.Hair.Shaded(0.7f);
    if (!tailor.IsNear) {
        tailor.Patch({{.023f, y - .005f}, {.041f, y - .005f}, {.041f, y + .005f}, {.023f, y + .005f}}, Dark, 0.003f);
        tailor.Patch({{.015f, y + .015f}, {.052f, y + .015f}, {.02f, y + .017f + brow}}, brows, 0.003f);
        return;
    }
    tailor.Patch({{.032f, y - .005f}, {.046f, y}, {.04f, y + .0045f}, {.024f, y + .0045f}, {.018f, y - .001f}}, White, 0.0012f);
    tailor.Patch({{.0275f, y - .0055f}, {.0365f, y - .0055f}, {.039f, y + .005f}, {.025f, y + .005f}}, Dark, 0.001f);
    tailor.Patch({{.018f, y + .003f}, {.047f, y + .002f}, {.04f, y + .0068f}, {.024f, y + .0068f}}, Dark, 0.0004f);
    tailor.Patch({{.014f, y + .014f}, {.038f, y + .017f}, {.038f, y + .017f + brow}, {.014f, y + .014f + brow}}, brows,
                 0.0015f);
    // Continues the brow from its outer edge at x 0.038, tapering to a point at 0.053.
    tailor.Patch({{.038f, y + .017f}, {.053f, y + .013f}, {.038f, y + .017f + brow}}, brows, 0.0015f);
}

void AddHalfOfMouth(Tailor& tailor) {
    const Color& skin = tailor.Look.Skin;
    const bool isMan = tailor.Look.Sex == Sex::Man;
    // Mixed from the skin, so that lips darken along with it; blue and green lose more than red.
    const Paint lips{{skin.R * (isMan ? 0.78f : 0.85f), skin.G * (isMan ? 0.66f : 0.6f), skin.B * 0.64f, 1}};
    const float full = isMan ? 0.003f : 0.0052f;
    tailor.Patch({{0, 1.569f - full}, {.012f, 1.5695f - full}, {.023f, 1.572f}, {.008f, 1.57f + full}, {0, 1.5695f + full}},
                 lips, 0.002f);
    // Any facial hair brings a moustache; the rest of a beard is painted onto the jaw by PaintOf.
    if (tailor.Look.FacialHair != FacialHair::None)
        tailor.Patch({{0, 1.578f}, {.03f, 1.57f}, {.021f, 1.588f}, {0, 1.591f}}, tailor.Hair, 0.003f);
}

void AddHalfOfGlasses(Tailor& tailor) {
    constexpr Paint Frame{Rgb(0x201D1C)};
    constexpr Vec2 Rim[] = {{.009f, .011f}, {.013f, -.013f}, {.05f, -.014f}, {.057f, .012f}}, Middle{0.032f, 0};
    Hull& hull = tailor.Hull;
    const auto at = [&](Vec2 point) {
        // The frame bends back with its distance from the nose: z is 0.105 at x 0.009 and 0.096 at
        // x 0.057, before the stoop.
        return Point{Placed(tailor, {point.x, Eyes + point.y, 0.107f - 0.2f * point.x}), {Head}};
    };
    const Ring outer = hull.AddRing(4, [&](size_t i) { return at(Rim[i]); });
    hull.Band(outer, hull.AddRing(4, [&](size_t i) { return at(Middle + (Rim[i] - Middle) * Vec2(0.84f, 0.72f)); }), Frame);
    // Half of the bridge. It begins at x -0.004, beyond the middle, so that it overlaps its mirror
    // image and leaves no gap.
    hull.Triangle(hull.Add(at({-0.004f, 0.007f})), hull.Add(at({0.011f, 0.004f})), outer[0], Frame);
    const PointId hinge = hull.Add({OnSkull(tailor, 55, Eyes + 0.01f, 0.01f), {Head}});
    const PointId below = hull.Add({OnSkull(tailor, 55, Eyes + 0.004f, 0.01f), {Head}});
    hull.Triangle(outer[3], below, hinge, Frame);
    hull.Triangle(hinge, below, hull.Add({OnSkull(tailor, 95, Eyes + 0.012f, 0.005f), {Head}}), Frame);
}

// Its rings from the neck upwards.
std::vector<Ring> AddSkull(Tailor& tailor, const Ring& neck) {
    Hull& hull = tailor.Hull;
    std::vector<Ring> rings{neck};
    const auto grow = [&](bool isJaw, const Binding& bound, const std::function<Vec3(float degrees)>& at) {
        // A copy, since the next emplace_back may move the rings. Band pairs points by index, so
        // the neck must have as many points as Columns() gives.
        const Ring lower = rings.back();
        const Ring& upper = rings.emplace_back(hull.AddRing(tailor.Columns(), [&](size_t column) {
            return Point{at(Tailor::AngleIn(tailor.Angles, column)), bound};
        }));
        hull.Band(lower, upper, [&](size_t column) {
            const float here = Tailor::AngleIn(tailor.Angles, column),
                        next = Tailor::AngleIn(tailor.Angles, (column + 1) % lower.size());
            // Absolute angles make both halves alike, and edges at 170 and -170 degrees average to
            // 170 instead of 0.
            const float degrees = (std::abs(here) + std::abs(next)) / 2;
            return PaintOf(tailor, degrees, hull.At(lower[column]).Position.y, hull.At(upper[column]).Position.y, isJaw);
        });
    };
    for (const JawRow& row : Jaw) {
        if (tailor.IsNear || !row.Cut.IsNearOnly)
            grow(row.OnHead == 1, {Neck, Head, row.OnHead}, [&](float degrees) { return OnJaw(tailor, row, degrees); });
    }

    // The address test marks the first ring as jaw, and holds only while the loop refers to the
    // rows of Skull itself. That ring is in both looks and joins the cheeks to the skull.
    for (const Section& cut : std::span(Skull).first(std::size(Skull) - 1)) {
        if (tailor.IsNear || !cut.IsNearOnly)
            grow(&cut == Skull, {Head}, [&](float degrees) { return OnSkull(tailor, degrees, cut.Y); });
    }
    // Painted as at the back of the head, since one tip serves all directions.
    hull.CloseAbove(rings.back(), {OnSkull(tailor, 0, Crown), {Head}}, PaintOf(tailor, 180, Crown, Crown, /*isJaw=*/false));
    return rings;
}

// From far the head is a block from the collar to where hair or hat begin, and they are another around its top.
void AddFarHead(Tailor& tailor, std::span<const Ring> skull) {
    // Copies only to get the right size: the loop fills just the far columns, and FarTube reads no
    // others.
    Ring brow = skull.front(), edge = brow, top = brow;
    for (const size_t column : tailor.FarColumns()) {
        const float degrees = Tailor::AngleIn(tailor.Angles, column);
        const float hairline = std::clamp(HairlineAt(tailor.Look, std::abs(degrees)), 1.56f, 1.67f);
        // Aiming 0.035 outside the skull lets Nearest pick a point of the hair or hat where there
        // is one, so both must be in the hull by now.
        edge[column] = tailor.Hull.Nearest(OnSkull(tailor, degrees, hairline, 0.035f));
        const float covered = std::max(hairline, tailor.Hull.At(edge[column]).Position.y);
        const auto isCovered = [&](const Ring& ring) { return tailor.Hull.At(ring[column]).Position.y >= covered; };
        // If no ring reaches that height, find_if stops at the last ring, which is still a valid
        // one to use.
        brow[column] = (*std::find_if(skull.begin() + 1, skull.end() - 1, isCovered))[column];
        top[column] = tailor.Hull.Nearest(OnSkull(tailor, degrees, 1.73f, 0.035f));
    }
    tailor.Hull.FarTube(std::array{skull.front(), brow}, tailor.FarColumns());
    tailor.Hull.FarTube(std::array{edge, top}, tailor.FarColumns(), /*closed=*/true);
}

}  // namespace

Vec3 OnSkull(const Tailor& tailor, float degrees, float y, float ease) {
    const Section cut = SectionAt(Skull, y);
    // Over the dome the ease turns from outwards to upwards, keeping its length. With an ease of
    // 0.035 and a dome of 0.6, the point moves out by 0.035 * 0.8 = 0.028 and up by 0.021, so
    // above 1.68 the result is higher than the y asked for.
    const float dome = std::clamp((y - 1.68f) / (Crown - 1.68f), 0.0f, 1.0f), wider = ease * std::sqrt(1 - dome * dome);
    return Placed(tailor,
                  OnCut({y + ease * dome, cut.Side + wider, cut.Front + wider, cut.Back + wider}, degrees, HeadFullness));
}

void AddHead(Tailor& tailor, const Ring& neck) {
    const std::vector<Ring> skull = AddSkull(tailor, neck);
    for (const BodySide half : BothSides) {
        tailor.Hull.SetSide(half);
        AddEye(tailor);
        AddHalfOfMouth(tailor);
        if (tailor.Look.Glasses) AddHalfOfGlasses(tailor);
        // An ear is left out when hair at the side comes down to its middle, at 1.62, or a hood
        // covers it.
        if (HairlineAt(tailor.Look, 90) > 1.62f && tailor.Look.Headwear != Headwear::Hood) AddEar(tailor);
    }
    AddNose(tailor);
    AddHair(tailor);
    AddHeadwear(tailor);
    AddFarHead(tailor, skull);
}

}  // namespace engine::body
