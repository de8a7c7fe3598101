/*
 * Builds the meshes of one person from a look. Sew runs twice, for near and for the crowd: it
 * makes the trunk first, because head, arms and legs grow from the rings that the trunk hands
 * back. One Tailor carries the look, the angles, the paints and the growing hull through all these
 * steps. MakeMeshes turns both hulls into meshes, then derives two coarser ones that keep the
 * crowd's points and swap only the triangles.
 */
#include "engine/people/body/Tailor.h"

namespace engine {

namespace body {

namespace {

// Degrees of the right half of a ring, from front to back; AngleIn mirrors them for the left. The
// middle entry must stay 90, because SideColumn is taken as half the size: 7 / 2 = 3 here, and 5 /
// 2 = 2 for the crowd.
constexpr std::array<float, 7> NearBody{10, 33, 62, 90, 118, 146, 170};
constexpr std::array<float, 5> CrowdBody{17, 58, 90, 122, 162};

// The clamp holds values outside the range at 0 or 1. The two ends must differ, or this divides by
// zero.
float Share(float value, float from, float to) { return std::clamp((value - from) / (to - from), 0.0f, 1.0f); }

Color Greyed(const PersonLook& look) {
    // Hair keeps its colour up to 45 and is fully grey from 75; at 60 the share is 0.5.
    const float grey = Share(look.Age, 45, 75);
    return {Lerp(look.HairColor.R, 0.62f, grey), Lerp(look.HairColor.G, 0.61f, grey), Lerp(look.HairColor.B, 0.59f, grey), 1};
}

Section Clothed(Section cut, const Layer& layer) {
    // Ease comes first, then the minimum: with an ease of 0.01 and a hanging of 0.08, a reach of
    // 0.05 becomes 0.08, and one of 0.1 becomes 0.11.
    for (float* reach : {&cut.Side, &cut.Front, &cut.Back}) *reach = std::max(*reach + layer.Ease, layer.Hanging);
    return cut;
}

}  // namespace

Section SectionAt(std::span<const Section> upwards, float y) {
    // Needs at least two sections, sorted upwards. The search skips the first and the last, so
    // there is a section on either side of the result even when y lies beyond the ends; the
    // reaches of the end section then hold.
    const auto above = std::ranges::upper_bound(upwards.begin() + 1, upwards.end() - 1, y, {}, &Section::Y);
    const Section& below = above[-1];
    const float t = Share(y, below.Y, above->Y);
    return {y, Lerp(below.Side, above->Side, t), Lerp(below.Front, above->Front, t), Lerp(below.Back, above->Back, t)};
}

Binding BindingAt(std::span<const ChainJoint> upwards, float y) {
    // Only the joint nearest in height counts. With Y at 1.0 and Blend at 0.05, the share is 0 at
    // 0.95, 0.5 at 1.0 and 1 at 1.05.
    const ChainJoint& joint =
        *std::ranges::min_element(upwards, {}, [&](const ChainJoint& one) { return std::abs(one.Y - y); });
    return {joint.Lower, joint.Upper, Share(y, joint.Y - joint.Blend, joint.Y + joint.Blend)};
}

Vec3 OnCut(const Section& cut, float degrees, float fullness) {
    const float x = std::sin(degrees * DegreesToRadians), z = std::cos(degrees * DegreesToRadians);
    // Scales the direction so that |x|^fullness + |z|^fullness is 1. For 2 that already holds. For
    // 4 at 45 degrees the sum is 0.5 and the reach 1.19, which pushes the corner outwards.
    const float reach =
        fullness == 2 ? 1 : std::pow(std::pow(std::abs(x), fullness) + std::pow(std::abs(z), fullness), -1 / fullness);
    return {x * reach * cut.Side, cut.Y, z * reach * (z > 0 ? cut.Front : cut.Back)};
}

// Look is kept as a reference, so it must outlive the tailor. Angles has to be declared before
// SideColumn, which reads its size.
Tailor::Tailor(const PersonLook& look, bool isNear)
    : Look(look),
      IsNear(isNear),
      Angles(isNear ? std::span<const float>(NearBody) : CrowdBody),
      SideColumn(Angles.size() / 2),
      Heavy((look.Build - 0.3f) / 0.7f),
      Stoop(0.03f * Share(look.Age, 50, 80)),
      Skin{look.Skin},
      Hair{Greyed(look)},
      Top{look.TopColor, look.Tinted == TintedGarment::Top},
      Legs{look.LegColor, look.Tinted == TintedGarment::Legs},
      Hat{look.HeadwearColor, look.Tinted == TintedGarment::Headwear} {}

bool Tailor::HasRibbing() const {
    return IsNear && (Look.Top == TopGarment::Sweater || Look.Top == TopGarment::Hoodie || Look.Top == TopGarment::Jacket);
}

float Tailor::AngleIn(std::span<const float> half, size_t column) {
    // Columns run from the front over the right to the back, and return on the left. With 7
    // angles, column 7 gives -170 and column 13 gives -10.
    return column < half.size() ? half[column] : -half[2 * half.size() - 1 - column];
}

// Layers must be sorted upwards. The first covers everything below the second, whatever its own
// From says, and the last has no upper end.
std::vector<Station> Tailor::Dress(std::span<const Section> upwards, std::span<const Layer> layers) const {
    constexpr float Step = 0.003f, Beside = 0.015f;
    std::vector<Station> stations;
    const auto add = [&](float y, const Layer& shape, const Layer& above) {
        stations.push_back({Clothed(SectionAt(upwards, y), shape), above.Painted});
    };
    for (size_t i = 0; i < layers.size(); ++i) {
        const Layer& layer = layers[i];
        const float end = i + 1 < layers.size() ? layers[i + 1].From : INFINITY;
        if (i > 0) {
            const Layer& below = layers[i - 1];
            const Section cut = SectionAt(upwards, layer.From);
            const float growth = Clothed(cut, layer).Side - Clothed(cut, below).Side;
            // A station's paint applies above it, so the narrow step between the two rings shows
            // the wider garment. Without a step, a single ring takes the wider shape.
            const Layer& outer = growth > 0 ? layer : below;
            const bool steps = IsNear && std::abs(growth) > Step;
            if (steps) add(layer.From - Step, below, outer);
            add(layer.From, steps ? layer : outer, layer);
        }
        for (const Section& cut : upwards) {
            // Cuts within 0.015 of a layer's edge are dropped, as the edge has its own ring: for
            // an edge at 1.0, a cut at 1.01 goes and one at 1.02 stays.
            const bool isInside = (i == 0 || cut.Y > layer.From + Beside) && cut.Y < end - Beside;
            if (isInside && (IsNear || !cut.IsNearOnly)) add(cut.Y, layer, layer);
        }
    }
    return stations;
}

void Tailor::Patch(std::initializer_list<Vec2> outline, const Paint& paint, float lift) {
    std::vector<Point> corners;
    for (const Vec2 at : outline) {
        const std::optional<Point> below = Hull.Probe(at, /*fromBehind=*/false);
        // One corner off the hull cancels the whole patch, before any point has been added.
        if (!below) return;
        corners.push_back(*below);
    }
    // It is flat between its corners, and must clear what bulges there.
    float bulge = 0;
    // Each pair of corners is sampled, diagonals included. If the hull stands 0.004 in front of a
    // line, the whole patch moves forward by that much plus the lift.
    for (size_t i = 1; i < corners.size(); ++i) {
        for (const Point& other : std::span(corners).first(i)) {
            for (const float share : {0.3f, 0.7f}) {
                const Vec3 at = Lerp(corners[i].Position, other.Position, share);
                if (const auto below = Hull.Probe(Vec2(at), /*fromBehind=*/false))
                    bulge = std::max(bulge, below->Position.z - at.z);
            }
        }
    }
    const Ring ring = Hull.AddRing(corners.size(), [&](size_t i) {
        return Point{corners[i].Position + Forward * (bulge + lift), corners[i].Bound};
    });
    for (size_t i = 2; i < ring.size(); ++i) Hull.Triangle(ring[0], ring[i - 1], ring[i], paint);
}

Ring Tailor::Strap(Vec2 from, Vec2 to, float width, const Paint& paint, bool onBack) {
    const float lift = IsNear ? 0.006f : 0.011f;
    // The line must rise, or there are no pieces to divide by. A height of 0.202 takes 5 pieces
    // from near and 2 in the crowd.
    const int pieces = static_cast<int>(std::ceil((to.y - from.y) / (IsNear ? 0.045f : 0.12f)));
    std::vector<Point> edges;
    for (int i = 0; i <= pieces; ++i) {
        const Vec2 middle = from + (to - from) * (static_cast<float>(i) / static_cast<float>(pieces)), half(width / 2, 0);
        // On the back the edges swap, so that the quads face outwards there too. A row with an
        // edge off the hull is left out, and its neighbours are joined directly.
        const std::optional<Point> left = Hull.Probe(middle - half, onBack), right = Hull.Probe(middle + half, onBack);
        if (left && right) edges.insert(edges.end(), {onBack ? *right : *left, onBack ? *left : *right});
    }
    const Ring ids = Hull.AddRing(edges.size(), [&](size_t i) {
        return Point{edges[i].Position + Forward * (onBack ? -lift : lift), edges[i].Bound};
    });
    for (size_t i = 3; i < ids.size(); i += 2) Hull.Quad(ids[i - 3], ids[i - 2], ids[i], ids[i - 1], paint);
    return ids.size() < 2 ? Ring() : Ring(ids.end() - 2, ids.end());
}

void Tailor::Lump(std::span<const Section> upwards, Vec2 axis, const Binding& bound, const Paint& paint, float fullness) {
    const size_t sides = IsNear ? 8 : 4;
    // The second value of the axis is a depth, not a height.
    const Vec3 origin(axis.x, 0, axis.y);
    Ring last;
    for (const Section& cut : upwards) {
        const Ring ring = Hull.AddRing(sides, [&](size_t i) {
            const float degrees = 45 + 360.0f * static_cast<float>(i) / static_cast<float>(sides);
            // Four sides have points only at the diagonals, so doubling the fullness pushes these
            // out to make up for some of the lost volume.
            return Point{origin + OnCut(cut, degrees, IsNear ? fullness : fullness * 2), bound};
        });
        if (last.empty()) Hull.CloseBelow(ring, {origin + Up * (cut.Y - 0.005f), bound}, paint);
        else Hull.Band(last, ring, paint);
        last = ring;
    }
    Hull.CloseAbove(last, {origin + Up * (upwards.back().Y + 0.005f), bound}, paint);
}

namespace {

// Whoever is only some pixels high: a head, a trunk without arms, and two legs.
void AddTinyLook(Tailor& tailor, const Ring& waist) {
    Hull& hull = tailor.Hull;
    struct Half {
        PointId Temple, Chest, Back, Belly, Loin, Heel, Toe;
    };
    const auto halfOf = [&](BodySide side) {
        // Picks points that the crowd's hull already has, so all parts must be sewn before this.
        const auto at = [&](float x, float y, float z) { return hull.Nearest({x * SignOf(side), y, z}); };
        return Half{.Temple = at(0.13f, 1.73f, 0),
                    .Chest = at(0.23f, 1.41f, 0.08f),
                    .Back = at(0.23f, 1.41f, -0.08f),
                    .Belly = waist[tailor.Mirror(side, tailor.SideColumn - 1)],
                    .Loin = waist[tailor.Mirror(side, tailor.SideColumn + 1)],
                    // Each foot is one line, turned outwards, so that a leg has a width from every side.
                    .Heel = at(0.04f, 0.065f, -0.07f),
                    .Toe = at(0.17f, 0.04f, 0.2f)};
    };
    const Half left = halfOf(BodySide::Left), right = halfOf(BodySide::Right);
    const PointId chin = hull.Nearest({0, 1.49f, 0.08f}), nape = hull.Nearest({0, 1.49f, -0.12f}), fork = waist.front();
    // These faces name both halves themselves. The side must be set anew, since the loop in Sew
    // left it at its last one.
    hull.SetSide(BodySide::Right);
    hull.TinyTriangle(chin, right.Temple, left.Temple);
    hull.TinyTriangle(nape, left.Temple, right.Temple);
    hull.TinyQuad(right.Chest, right.Back, left.Back, left.Chest);
    hull.TinyQuad(right.Belly, right.Chest, left.Chest, left.Belly);
    hull.TinyQuad(left.Loin, left.Back, right.Back, right.Loin);
    for (const BodySide side : BothSides) {
        const Half& half = side == BodySide::Left ? left : right;
        hull.SetSide(side);
        hull.TinyTriangle(nape, half.Temple, chin);
        hull.TinyQuad(half.Loin, half.Back, half.Chest, half.Belly);
        hull.TinyQuad(half.Heel, half.Loin, half.Belly, half.Toe);
        hull.TinyTriangle(half.Toe, half.Belly, fork);
        hull.TinyTriangle(half.Heel, fork, half.Loin);
        hull.TinyTriangle(half.Toe, fork, half.Heel);
    }
}

Hull Sew(const PersonLook& look, bool isNear) {
    Tailor tailor(look, isNear);
    const Trunk trunk = AddTrunk(tailor);
    AddTrimmings(tailor);
    AddHead(tailor, trunk.Neck);
    for (const BodySide side : BothSides) {
        tailor.Hull.SetSide(side);
        AddArm(tailor, trunk.Armholes[static_cast<size_t>(side)]);
        AddLeg(tailor, trunk.LegHoles[static_cast<size_t>(side)]);
    }
    if (!isNear) AddTinyLook(tailor, trunk.Waist);
    // A member is not moved implicitly on return; without the move the hull would be copied.
    return std::move(tailor.Hull);
}

}  // namespace

}  // namespace body

float ShoulderOf(const PersonLook& look) { return (look.Sex == Sex::Man ? 0.164f : 0.146f) + 0.034f * look.Build; }

PersonMeshes MakeMeshes(const PersonLook& look) {
    const body::Hull crowd = body::Sew(look, /*isNear=*/false);
    PersonMeshes meshes{.Near = body::Sew(look, /*isNear=*/true).ToMesh(), .Crowd = crowd.ToMesh()};
    for (const Bone bone : AllBones)
        meshes.Near.Bones.push_back({std::string(skeleton::NameOf(bone)), skeleton::PositionOf(bone, ShoulderOf(look))});
    // Bones must be in place before Far and Tiny are copied from the crowd, or those would have
    // none.
    meshes.Crowd.Bones = meshes.Near.Bones;
    meshes.Far = meshes.Crowd;
    meshes.Far.Triangles = crowd.FarTriangles();
    meshes.Tiny = meshes.Crowd;
    meshes.Tiny.Triangles = crowd.TinyTriangles();
    return meshes;
}

}  // namespace engine
