// What lies on the trunk: collars, ties, pockets and bags.
#include "engine/people/body/Tailor.h"

namespace engine::body {

namespace {

using enum Bone;

constexpr Paint Brass{Rgb(0xB8963C)};

// What is added is described once, for the right, and the hull's side setting mirrors it. The hull
// stays on the last side afterwards, so later calls inherit that.
void OnBothSides(Tailor& tailor, const std::function<void()>& add) {
    for (const BodySide side : BothSides) {
        tailor.Hull.SetSide(side);
        add();
    }
}

// `half` holds half the width and half the height: {0.017, 0.012} makes a plate of 0.034 by 0.024.
// The corners go counter-clockwise from the lower left, as Patch needs.
void Rectangle(Tailor& tailor, Vec2 middle, Vec2 half, const Paint& paint) {
    tailor.Patch({middle - half, middle + Vec2(half.x, -half.y), middle + half, middle + Vec2(-half.x, half.y)}, paint, 0.003f);
}

void AddButtons(Tailor& tailor, float x, std::initializer_list<float> heights, float radius, const Paint& paint) {
    // Each button is a diamond and a patch of its own, so one that misses the hull does not stop
    // the others.
    for (const float y : heights)
        tailor.Patch({{x, y - radius}, {x + radius, y}, {x, y + radius}, {x - radius, y}}, paint, 0.003f);
}

// It stands around the neck, and runs down to a point on each side of the throat.
void AddCollar(Tailor& tailor, const Paint& paint, float height) {
    const float girth = (tailor.Look.Sex == Sex::Man ? 0 : -0.008f) + 0.01f * tailor.Heavy + EaseOfTop(tailor.Look) * 0.5f;
    const std::span<const float> angles = tailor.Angles;
    const auto ring = [&](float y, float wider, float gap, float drop) {
        const Section cut{y, 0.058f + girth + wider, 0.048f + girth + wider, 0.068f + girth + wider * 0.7f};
        return tailor.Hull.AddRing(tailor.Columns(), [&](size_t column) {
            // Columns closer to the front than the gap are moved out to it, each on its own side:
            // with a gap of 14, the angles 10 and -10 become 14 and -14, which leaves the throat
            // open.
            const float given = Tailor::AngleIn(angles, column), degrees = std::copysign(std::max(std::abs(given), gap), given);
            // The drop fades with the cosine, from full at the front to half at 60 degrees and
            // none from the sides backwards.
            const float front = std::max(std::cos(degrees * DegreesToRadians), 0.0f);
            return Point{OnCut(cut, degrees) + Vec3(0, -drop * front, tailor.Stoop * 0.6f), {Chest, Neck, 0.25f}};
        });
    };
    const auto open = [&](size_t column) -> std::optional<Paint> {
        // The last column would join the first across the throat, so it gets no paint.
        if (column + 1 == tailor.Columns()) return std::nullopt;
        // Counts from whichever end is nearer, so both sides match. From near, with 14 columns,
        // this holds for 2 to 10: from 62 degrees on the right, around the back, to 62 on the
        // left.
        const bool isBehind = std::min(column, tailor.Columns() - 2 - column) + 1 >= tailor.SideColumn;
        return tailor.Look.Top == TopGarment::Suit && isBehind ? tailor.Top.Shaded(0.85f)
                                                               : paint;  // the jacket's covers the shirt's
    };
    // Both bands share this ring, so the outer side and the inner one, seen only from near, meet
    // at the fold without a gap.
    const Ring fold = ring(1.492f + height, 0, 14, 0.022f + height);
    tailor.Hull.Band(ring(1.474f, 0.02f, 30, 0.044f), fold, open);
    if (tailor.IsNear) tailor.Hull.Band(fold, ring(1.485f, -0.012f, 14, 0.022f), open);
}

// They run along the edges of the opening, in a piece for each band of the chest.
void AddLapels(Tailor& tailor, float from) {
    constexpr float Rows[] = {1.19f, 1.26f, 1.315f, 1.385f, 1.438f};
    const auto inner = [&](float y) { return Vec2(HalfWidthOfVee(from, y), y); };
    // The width grows from 0 at the opening's lower end to 0.05 at 1.385, then drops to 0.026 for
    // the top row. For a suit, open from 1.19, it is about 0.018 at 1.26.
    const auto outer = [&](float y) { return inner(y) + Vec2(y > 1.4f ? 0.026f : 0.05f * (y - from) / (1.385f - from), 0); };
    OnBothSides(tailor, [&] {
        for (size_t i = 1; i < std::size(Rows); ++i) {
            const float low = Rows[i - 1], high = Rows[i];
            // Bands that begin below the opening are skipped, so `from` should be one of the rows:
            // 1.19 gives four pieces a side, 1.26 gives three.
            if (low >= from) tailor.Patch({inner(high), inner(low), outer(low), outer(high)}, tailor.Top.Shaded(0.8f), 0.002f);
        }
    });
}

// A hood that is down lies on the shoulders.
void AddFallenHood(Tailor& tailor) {
    constexpr Section Hood[] = {
        {1.37f, .045f, .02f, .025f}, {1.43f, .098f, .05f, .052f}, {1.49f, .1f, .075f, .05f}, {1.525f, .07f, .05f, .02f}};
    tailor.Lump(Hood, {0, -0.092f - 0.014f * tailor.Heavy}, {Chest}, tailor.Top.Shaded(0.9f));
}

// What is too small for the crowd.
void AddDetails(Tailor& tailor) {
    using enum TopGarment;
    const Paint seam = tailor.Top.Shaded(0.72f);
    const TopGarment top = tailor.Look.Top;
    if (top == Shirt || top == Uniform) {
        AddButtons(tailor, 0, {1.09f, 1.16f, 1.23f, 1.3f, 1.37f}, 0.006f, top == Uniform ? Brass : seam);
        Rectangle(tailor, {0, 1.022f}, {0.017f, 0.012f}, {Rgb(0x8C8A84)});
    }
    if (top == Suit || top == Coat) AddLapels(tailor, top == Suit ? 1.19f : 1.26f);
    if (top == Coat) AddButtons(tailor, 0.022f, {1.0f, 1.1f, 1.2f}, 0.011f, tailor.Top.Shaded(0.45f));
    if (top == Hoodie) {
        OnBothSides(tailor, [&] {
            // This is half a pocket; its mirror image meets it at x = 0.
            tailor.Patch({{0, 1.0f}, {0.09f, 1.0f}, {0.06f, 1.11f}, {0, 1.11f}}, tailor.Top.Shaded(0.86f), 0.002f);
            tailor.Strap({0.032f, 1.34f}, {0.028f, 1.44f}, 0.006f, {tailor.Look.UnderColor});
        });
    }
    if (top == Jacket || top == Suit || top == Coat)
        OnBothSides(tailor, [&] { Rectangle(tailor, {0.098f, 1.025f}, {0.03f, 0.006f}, seam); });
    if (top == Uniform) {
        OnBothSides(tailor, [&] { Rectangle(tailor, {0.07f, 1.285f}, {0.034f, 0.026f}, seam); });
        // The lowest corner, at 1.322, clears the top of the pockets at 1.285 + 0.026 = 1.311.
        tailor.Patch({{-0.07f, 1.322f}, {-0.052f, 1.34f}, {-0.052f, 1.368f}, {-0.088f, 1.368f}, {-0.088f, 1.34f}}, Brass,
                     0.004f);
    }
}

// Up the front, over the shoulder at `x`, and down the back.
void AddShoulderStrap(Tailor& tailor, Vec2 front, float x, Vec2 back, const Paint& paint) {
    constexpr float Width = 0.03f, Top = 1.435f;
    const Ring before = tailor.Strap(front, {x, Top}, Width, paint),
               behind = tailor.Strap(back, {x, Top}, Width, paint, /*onBack=*/true);
    // Without both ends there is nothing to bridge; a strap already laid on one side stays.
    if (before.empty() || behind.empty()) return;
    const auto ridge = [&](float z) {
        return tailor.Hull.AddRing(2, [&](size_t i) {
            // The ridge falls by half of the distance from the neck. For a man of average build,
            // the edges at 0.085 and 0.115 lie at 1.4835 and 1.4685. The absolute value lets a
            // strap cross either shoulder.
            const float at = tailor.Hull.At(before[i]).Position.x, neck = tailor.Look.Sex == Sex::Man ? 0.1f : 0.082f;
            return Point{{at, 1.476f - 0.5f * (std::abs(at) - neck - 0.016f * tailor.Heavy), z}, {Chest}};
        });
    };
    // A strap on the back returns its edges in the opposite order, so they are swapped here to
    // keep the band from twisting.
    const Ring rows[] = {before, ridge(0.022f), ridge(-0.04f), {behind[1], behind[0]}};
    for (size_t i = 1; i < std::size(rows); ++i)
        tailor.Hull.Quad(rows[i - 1][0], rows[i - 1][1], rows[i][1], rows[i][0], paint);
}

void AddBag(Tailor& tailor) {
    const Paint paint{tailor.Look.BagColor}, strap = paint.Shaded(0.7f);
    // Moves the bag backwards as the body and its clothes get thicker, so that it does not sink
    // into the back.
    const float deeper = 0.022f * tailor.Heavy + EaseOfTop(tailor.Look) + (tailor.Look.Sex == Sex::Man ? 0.01f : 0);
    if (tailor.Look.Bag == Bag::Backpack) {
        constexpr Section Pack[] = {
            {1.05f, .105f, .06f, .05f}, {1.09f, .125f, .075f, .072f}, {1.3f, .118f, .06f, .06f}, {1.41f, .08f, .055f, .03f}};
        constexpr Section Pocket[] = {{1.09f, .078f, .02f, .022f}, {1.22f, .078f, .02f, .018f}};
        // The straps come before the pack, because their probes from behind could otherwise land
        // on it.
        OnBothSides(tailor, [&] { AddShoulderStrap(tailor, {0.122f, 1.21f}, 0.1f, {0.065f, 1.37f}, strap); });
        tailor.Lump(Pack, {0, -0.135f - deeper}, {Spine, Chest, 0.8f}, paint, 3);
        // The pocket is half buried: at a height of 1.09 the pack ends 0.207 behind the axis and
        // the pocket 0.227, before `deeper` is added, so 0.02 of it shows.
        if (tailor.IsNear) tailor.Lump(Pocket, {0, -0.205f - deeper}, {Spine, Chest, 0.8f}, strap, 4);
    } else if (tailor.Look.Bag == Bag::Satchel) {
        constexpr Section Satchel[] = {{0.9f, .1f, .03f, .035f}, {0.99f, .105f, .035f, .042f}, {1.07f, .098f, .045f, .015f}};
        // Runs from the right of the waist across to the left shoulder, and back down to the bag
        // on the right.
        AddShoulderStrap(tailor, {0.13f, 1.02f}, -0.098f, {0.112f, 1.04f}, strap);
        tailor.Lump(Satchel, {0.075f, -0.132f - deeper}, {Hips}, paint, 4);
    }
}

}  // namespace

void AddTrimmings(Tailor& tailor) {
    using enum TopGarment;
    const PersonLook& look = tailor.Look;
    if (tailor.IsNear) AddDetails(tailor);
    // The tie starts where the top opens, higher under a coat than under a suit. It goes on before
    // the collar, so that its probes meet the chest and not the collar.
    if (look.Tie)
        tailor.Strap({0, look.Top == Suit ? 1.26f : look.Top == Coat ? 1.35f : 1.1f}, {0, 1.462f}, 0.028f, {*look.Tie});
    AddBag(tailor);
    if (look.Top == Hoodie && look.Headwear != Headwear::Hood) AddFallenHood(tailor);
    // This is the shirt's collar; AddCollar itself paints the part behind in the jacket's colour.
    if (look.Top == Suit) AddCollar(tailor, {look.UnderColor}, 0.016f);
    if (look.Top == Shirt || look.Top == Uniform) AddCollar(tailor, tailor.Top, 0.016f);
    if (look.Top == Jacket || look.Top == Coat) AddCollar(tailor, tailor.Top.Shaded(0.85f), 0.03f);
}

}  // namespace engine::body
