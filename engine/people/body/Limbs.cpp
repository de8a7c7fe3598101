// The arm and the leg of the right side.
#include "engine/people/body/Tailor.h"

namespace engine::body {

namespace {

using enum Bone;

// Heights with the arm hanging straight down, so each joint lies one bone's length below the last.
constexpr float Elbow = skeleton::ShoulderHeight - skeleton::UpperArm, Wrist = Elbow - skeleton::Forearm;
constexpr float Knee = skeleton::AnkleHeight + skeleton::Shin;

// The hand is flat across x: its palm faces the thigh, and its thumb the front.
constexpr Section ArmSections[] = {
    {0.705f, .007f, .022f, .020f},       {0.74f, .011f, .036f, .034f, true}, {0.785f, .015f, .041f, .039f},
    {0.835f, .018f, .037f, .034f, true}, {Wrist, .020f, .026f, .026f},       {0.96f, .029f, .032f, .032f, true},
    {1.06f, .038f, .041f, .040f},        {Elbow, .037f, .036f, .040f},       {1.17f, .040f, .043f, .043f, true},
    {1.24f, .044f, .050f, .049f, true},  {1.3f, .048f, .053f, .054f},        {1.368f, .054f, .056f, .058f},
};
// Listed from the hand upwards, in the same direction as the sections.
constexpr ChainJoint ArmJoints[] = {
    {RightHand, RightForearm, Wrist, 0.03f}, {RightForearm, RightUpperArm, Elbow, 0.055f}, {RightUpperArm, Chest, 1.4f, 0.13f}};

constexpr Section LegSections[] = {
    {0.062f, .029f, .036f, .038f}, {0.115f, .028f, .031f, .034f, true}, {0.22f, .036f, .035f, .043f, true},
    {0.36f, .051f, .046f, .064f},  {0.44f, .050f, .050f, .056f, true},  {Knee, .051f, .057f, .049f},
    {0.565f, .057f, .062f, .055f}, {0.68f, .072f, .077f, .074f, true},  {0.80f, .081f, .085f, .092f},
};
constexpr ChainJoint LegJoints[] = {
    {RightFoot, RightShin, 0.09f, 0.04f}, {RightShin, RightThigh, Knee, 0.065f}, {RightThigh, Hips, 0.9f, 0.12f}};

// Flesh grows the more the nearer it is to the trunk.
std::vector<Section> Fleshed(std::span<const Section> sections, float atEnd, float atTrunk) {
    std::vector<Section> fleshed;
    for (const Section& cut : sections) {
        // Heights are not scaled, so a heavier limb gets thicker but no longer. For a man with a
        // Heavy of 1 the arm's factor runs from 1 to 1.2; at 1.06 it is about 1.107, which widens
        // the side from 0.038 to 0.042. The first and last height must differ.
        const float factor = Lerp(atEnd, atTrunk, (cut.Y - sections.front().Y) / (sections.back().Y - sections.front().Y));
        fleshed.push_back({cut.Y, cut.Side * factor, cut.Front * factor, cut.Back * factor, cut.IsNearOnly});
    }
    return fleshed;
}

std::vector<Ring> AddTube(Tailor& tailor, std::span<const Station> stations, size_t sides,
                          const std::function<Point(const Section&, size_t column)>& point) {
    std::vector<Ring> rings;
    for (size_t row = 0; row < stations.size(); ++row) {
        rings.push_back(tailor.Hull.AddRing(sides, [&](size_t column) { return point(stations[row].Cut, column); }));
        // The colour of a station covers the band above it, so the colour of the last station is
        // not used here.
        if (row > 0) tailor.Hull.Band(rings[row - 1], rings[row], stations[row - 1].Painted);
    }
    return rings;
}

const Ring& RingNearest(std::span<const Ring> rings, std::span<const Station> stations, float y) {
    // Rings and stations must match one to one, as they do from AddTube. Searching by height keeps
    // callers independent of how many stations Dress returns.
    return rings[std::ranges::min_element(stations, {}, [&](const Station& at) { return std::abs(at.Cut.Y - y); }) -
                 stations.begin()];
}

std::vector<Layer> Sleeve(const Tailor& tailor) {
    const TopGarment top = tailor.Look.Top;
    const Layer bare{0, tailor.Skin};
    if (top == TopGarment::TShirt) return {bare, {1.235f, tailor.Top, 0.005f}};
    if (top == TopGarment::Shirt) return {bare, {1.03f, tailor.Top, 0.005f}};  // rolled up
    const float ease = EaseOfTop(tailor.Look) * 0.6f;
    if (!tailor.HasRibbing()) return {bare, {Wrist + 0.004f, tailor.Top, ease, 0.033f}};
    // The ribbed cuff is a darker, tighter layer of its own, 0.036 high, and the looser sleeve
    // begins above it.
    return {bare, {Wrist + 0.004f, tailor.Top.Shaded(0.8f), 0.002f}, {Wrist + 0.04f, tailor.Top, ease, 0.033f}};
}

// Towards the shoulder the rings tip over, from level round the arm to upright in the armhole. The fingers curl inwards.
Vec3 OnArm(const Section& cut, float degrees) {
    // Level up to 1.24 and 44 degrees at 1.368, the top section. The power delays the turn:
    // halfway, at 1.304, it is only about 15 degrees.
    const float tilt = 44 * std::pow(std::clamp((cut.Y - 1.24f) / 0.128f, 0.0f, 1.0f), 1.6f);
    // Zero from 0.8 upwards and 1 at the lowest section, 0.705. At 0.74 it is about 0.4, which
    // turns the ring by 22 degrees.
    const float curl = std::pow(std::max(0.8f - cut.Y, 0.0f) / 0.095f, 2.0f);
    const Vec3 around = OnCut({0, cut.Side, cut.Front, cut.Back}, degrees);
    // Measured against 0.054, the unscaled side of the top section. Scaled by 1.2 and tipped by 44
    // degrees, that section sinks by 0.0108 * 0.69 = 0.0075; a thinner arm is raised instead.
    const float sunk = (cut.Side - 0.054f) * std::sin(tilt * DegreesToRadians);  // a thick arm rises no higher
    return Vec3(-0.036f * curl, cut.Y + 0.016f * curl - sunk, 0) + AngleAxis(tilt - 55 * curl, Forward) * around;
}

void AddThumb(Tailor& tailor, const Vec3& axis, float size) {
    const size_t sides = tailor.IsNear ? 5 : 3;
    const auto ring = [&](const Vec3& middle, float radius) {
        return tailor.Hull.AddRing(sides, [&](size_t i) {
            const Vec3 around = OnCut({0, radius, radius, radius}, 360.0f * static_cast<float>(i) / static_cast<float>(sides));
            // Size leaves the height of the middle alone, as in the sections of the arm, so that
            // the thumb stays level with the hand.
            return Point{axis + middle * Vec3(size, 1, size) + AngleAxis(-28, Right) * around * size, {RightHand}};
        });
    };
    const Ring root = ring({-0.004f, 0.85f, 0.018f}, 0.016f), knuckle = ring({-0.014f, 0.81f, 0.044f}, 0.0125f);
    // From far there is no third ring: the knuckle doubles as the end, and the tip closes it
    // directly. The root stays open, with its middle inside the hand.
    const Ring end = tailor.IsNear ? ring({-0.021f, 0.778f, 0.05f}, 0.009f) : knuckle;
    tailor.Hull.Band(knuckle, root, tailor.Skin);
    if (tailor.IsNear) tailor.Hull.Band(end, knuckle, tailor.Skin);
    tailor.Hull.CloseBelow(end, {axis + Vec3(-0.023f * size, 0.768f, 0.052f * size), {RightHand}}, tailor.Skin);
}

std::vector<Layer> Legwear(const Tailor& tailor) {
    using enum LegGarment;
    const PersonLook& look = tailor.Look;
    const Paint bare = look.Tights ? Paint{*look.Tights} : tailor.Skin;
    std::vector<Layer> layers{{0, look.Legs == Trousers || look.Legs == Leggings ? tailor.Legs : bare}};
    // Trousers replace the base layer, while shorts are added above it, so the leg below them
    // keeps its skin or tights.
    if (look.Legs == Trousers) layers[0] = {0, tailor.Legs, 0.005f, look.Sex == Sex::Man ? 0.05f : 0.043f};
    if (look.Legs == Shorts) layers.push_back({look.Sex == Sex::Man ? 0.57f : 0.68f, tailor.Legs, 0.007f, 0.07f});
    if (look.Shoes == Footwear::Boots && look.Legs != Trousers) {
        // The base layer must be moved up before the boot goes in front of it, because the
        // insertion shifts the indexes. The layers then still rise: for a man the boot from 0, the
        // leg from 0.2 and shorts from 0.57. Trousers hide the boot's shaft, so they need no such
        // layer.
        layers[0].From = look.Sex == Sex::Man ? 0.2f : 0.36f;
        layers.insert(layers.begin(), {0, {look.ShoeColor}, 0.006f});
    }
    return layers;
}

// A cut across a shoe, at a z along the sole.
struct ShoeRib {
    float Z, HalfWidth, Bottom, Top;
    bool IsNearOnly = false;
};
// From heel to toe, since AddShoe joins each rib to the one before it. The far look keeps four of
// them.
constexpr ShoeRib ShoeRibs[] = {
    {skeleton::Heel - 0.004f, .026f, 0, .068f},
    {-0.04f, .039f, 0, .088f, true},
    {0.035f, .041f, 0, .092f},
    {0.085f, .046f, 0, .064f, true},
    {skeleton::Ball, .047f, 0, .05f},
    {0.175f, .039f, .002f, .042f, true},
    {skeleton::ToeTip - 0.005f, .024f, .006f, .032f},
};

// Returns a point at its tip.
PointId AddShoe(Tailor& tailor, float x) {
    const PersonLook& look = tailor.Look;
    const Paint upper{look.ShoeColor}, sole = look.Shoes == Footwear::Trainers ? Paint{Rgb(0xC9C7C0)} : upper.Shaded(0.55f);
    const float width = (look.Sex == Sex::Man ? 1 : 0.86f) * (look.Shoes == Footwear::Shoes ? 0.95f : 1.04f);
    const size_t half = tailor.IsNear ? 4 : 2;
    const auto bound = [](float z) {
        // The exact comparison works because the rib at the ball takes its Z from the same
        // constant. That rib follows foot and toes equally, which makes the bend.
        return Binding{RightFoot, RightToes, z < skeleton::Ball ? 0 : z == skeleton::Ball ? 0.5f : 1};
    };
    Ring last;
    for (const ShoeRib& rib : ShoeRibs) {
        if (rib.IsNearOnly && !tailor.IsNear) continue;
        const float welt = rib.Bottom + 0.016f;
        const Vec2 near[] = {{0.95f, rib.Bottom}, {1, welt}, {0.9f, Lerp(welt, rib.Top, 0.65f)}, {0.42f, rib.Top}};
        const Vec2 crowd[] = {{1.05f, rib.Bottom}, {0.7f, rib.Top}};
        const Ring ring = tailor.Hull.AddRing(2 * half, [&](size_t i) {
            // The first half climbs one side and the second half comes down the other with the
            // same profile: of 8 points, number 5 mirrors number 2. The column from the last point
            // back to the first is the underside.
            const Vec2 at = (tailor.IsNear ? near : crowd)[i < half ? i : 2 * half - 1 - i];
            return Point{{x + at.x * rib.HalfWidth * width * (i < half ? 1 : -1), at.y, rib.Z}, bound(rib.Z)};
        });
        // The ribs are stacked along z as other rings are along the height, so "below" closes the
        // heel and "above" the toe.
        if (last.empty()) tailor.Hull.CloseBelow(ring, {{x, 0.03f, rib.Z - 0.008f}, {RightFoot}}, upper);
        else {
            tailor.Hull.Band(last, ring,
                             [&](size_t column) { return tailor.IsNear && (column == 0 || column >= 6) ? sole : upper; });
        }
        last = ring;
    }
    tailor.Hull.CloseAbove(last, {{x, 0.017f, skeleton::ToeTip + 0.003f}, {RightToes}}, upper);
    return last.front();
}

}  // namespace

void AddArm(Tailor& tailor, const Ring& armhole) {
    const float size = tailor.Look.Sex == Sex::Man ? 1 : 0.86f;
    const std::vector<Station> stations = tailor.Dress(Fleshed(ArmSections, size, size + 0.2f * tailor.Heavy), Sleeve(tailor));
    const Vec3 axis = Flat(skeleton::PositionOf(RightUpperArm, ShoulderOf(tailor.Look)));
    const std::vector<Ring> rings = AddTube(tailor, stations, armhole.size(), [&](const Section& cut, size_t column) {
        // The 45 degrees for each column, and the far columns below, need an armhole of 8 points.
        // OnArm already gives the full height, so the axis only moves the arm to its place beside
        // the trunk.
        return Point{axis + OnArm(cut, 45.0f * static_cast<float>(column)), BindingAt(ArmJoints, cut.Y)};
    });
    tailor.Hull.Band(rings.back(), armhole, tailor.Top);
    const PointId tip = tailor.Hull.CloseBelow(rings.front(), {axis + OnArm({0.699f, 0, 0, 0}, 0), {RightHand}}, tailor.Skin);
    AddThumb(tailor, axis, size);
    // The tip repeated as a whole ring lets FarTube draw the hand as a cone down from the wrist.
    // The thumb is left out.
    const std::array far{Ring(armhole.size(), tip), RingNearest(rings, stations, Wrist), RingNearest(rings, stations, Elbow),
                         rings.back()};
    // These columns lie at 90, 225 and 315 degrees, which makes the far arm a three-sided tube.
    tailor.Hull.FarTube(far, std::array<size_t, 3>{2, 5, 7});
}

void AddLeg(Tailor& tailor, const Ring& hole) {
    const bool isMan = tailor.Look.Sex == Sex::Man;
    std::vector<Station> stations =
        tailor.Dress(Fleshed(LegSections, isMan ? 1 : 0.88f, 1 + 0.18f * tailor.Heavy), Legwear(tailor));
    if (hole.empty()) {  // it ends inside the skirt
        // Removing the upper stations and repeating the last at 0.66 continues the leg straight up
        // with the same width, so the wide thigh does not come through the skirt.
        std::erase_if(stations, [](const Station& at) { return at.Cut.Y > 0.6f; });
        stations.push_back(stations.back());
        stations.back().Cut.Y = 0.66f;
    }
    // The last point of a ring faces the other leg, as the crotch does in the hole.
    const size_t sides = tailor.Angles.size() + 1;
    const Vec3 axis = Flat(skeleton::PositionOf(RightThigh));
    const std::vector<Ring> rings = AddTube(tailor, stations, sides, [&](const Section& cut, size_t column) {
        // With 8 sides, column 0 is at -45 degrees, column 1 at the front and column 7 at 270,
        // which faces inwards.
        const Vec3 around = OnCut(cut, -90 + 360.0f * static_cast<float>(column + 1) / static_cast<float>(sides));
        // Keeps the inner side 0.006 from the middle of the body. If the axis were at 0.09 and the
        // side 0.1 wide, the ring would move out by 0.016.
        const float outwards = std::max(cut.Side - axis.x + 0.006f, 0.0f);  // thick thighs do not grow into each other
        return Point{axis + around + Right * outwards, BindingAt(LegJoints, cut.Y)};
    });
    // The hole must have as many points as the leg's rings and start at the same angle, since Band
    // joins them by index.
    if (!hole.empty()) tailor.Hull.Band(rings.back(), hole, tailor.Legs);
    if (tailor.IsNear)
        tailor.Hull.CloseBelow(tailor.Hull.Crease(rings.front()), {axis + Up * 0.07f, {RightFoot}}, stations[0].Painted);
    const PointId toe = AddShoe(tailor, axis.x);
    const std::array far{Ring(sides, toe), rings.front(), RingNearest(rings, stations, Knee + 0.07f),
                         hole.empty() ? rings.back() : hole};
    // With 8 sides these are columns 0, 3 and 6, at -45, 90 and 225 degrees. The hole is read with
    // the same columns, and the toe stands in for the whole shoe.
    tailor.Hull.FarTube(far, std::array<size_t, 3>{0, sides / 2 - 1, sides - 2});
}

}  // namespace engine::body
