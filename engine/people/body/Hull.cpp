/*
 * Collects points and coloured triangles in real coordinates, while callers describe either side
 * of the body as if it were the right one. The current side is shared state: it decides how points
 * are mirrored on the way in and out, and how faces are wound, so it must be set before a part is
 * built. Points are only ever appended, which keeps ids valid, and searches see just what has been
 * added so far. At the end faces are split into vertices by colour, and the simpler looks become
 * index lists over the same vertices; adding faces between those steps would break the match.
 */
#include "engine/people/body/Hull.h"

namespace engine::body {

namespace {

// Twice the signed area. Probe divides one such area by another, so the factor and the sign of the
// winding cancel out.
float Area(Vec2 a, Vec2 b, Vec2 c) { return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x); }

// The two bones that weigh most in a mix of three points.
Binding Mix(const std::array<Binding, 3>& bindings, const Vec3& shares) {
    PerBone<float> weights{};
    for (int i = 0; i < 3; ++i) {
        // A binding with the same bone twice adds up to its full share here. For example, half of
        // {Neck, Head, 0.1} and half of {Neck, Head, 0.55} give Neck 0.675 and Head 0.325, hence a
        // share of 0.325.
        weights[bindings[i].First] += shares[i] * (1 - bindings[i].Share);
        weights[bindings[i].Second] += shares[i] * bindings[i].Share;
    }
    PerBone<Bone> order = AllBones;
    std::ranges::partial_sort(order, order.begin() + 2, std::greater(), [&](Bone bone) { return weights[bone]; });
    // The weights of the other bones are dropped and these two scaled to add up to one. The
    // heavier comes first, so the share of the second is at most about half.
    return {order[0], order[1], weights[order[1]] / (weights[order[0]] + weights[order[1]])};
}

}  // namespace

// Its own inverse, which is why Add and At can both use it. At gives a point back as it was given
// only while the side is the one it was added on.
Point Hull::Mirrored(Point point) const {
    point.Position.x *= SignOf(side_);
    point.Bound = {OnSide(side_, point.Bound.First), OnSide(side_, point.Bound.Second), point.Bound.Share};
    return point;
}

PointId Hull::Add(Point point) {
    points_.push_back(Mirrored(point));
    return static_cast<PointId>(points_.size() - 1);
}

Point Hull::At(PointId id) const { return Mirrored(points_[id]); }

Ring Hull::AddRing(size_t count, const std::function<Point(size_t)>& point) {
    Ring ring(count);
    for (size_t i = 0; i < count; ++i) ring[i] = Add(point(i));
    return ring;
}

Ring Hull::Crease(const Ring& ring) {
    // At undoes the mirroring that Add then applies again, so the copies land in the same place.
    // Their new ids keep the normals of the two surfaces from mixing.
    return AddRing(ring.size(), [&](size_t i) { return At(ring[i]); });
}

std::array<PointId, 3> Hull::Wound(PointId a, PointId b, PointId c) const {
    // Mirroring turns a triangle inside out; swapping two corners turns it back.
    return side_ == BodySide::Right ? std::array{a, b, c} : std::array{a, c, b};
}

void Hull::Triangle(PointId a, PointId b, PointId c, const Paint& paint) { faces_.push_back({Wound(a, b, c), paint}); }

void Hull::Quad(PointId a, PointId b, PointId c, PointId d, const Paint& paint) {
    Triangle(a, b, c, paint);
    Triangle(a, c, d, paint);
}

// The diagonals of the two halves of a ring mirror each other, or a face would be lit lopsidedly.
void Hull::Band(const Ring& lower, const Ring& upper, const std::function<std::optional<Paint>(size_t)>& paint) {
    for (size_t i = 0; i < lower.size(); ++i) {
        const size_t next = (i + 1) % lower.size();
        const std::optional<Paint> painted = paint(i);
        if (!painted) continue;
        // Quad splits from its first corner to its third. In a ring of 8, column 0 is cut from
        // lower 0 to upper 1, and its mirror image, column 7, from lower 0 to upper 7.
        if (i < lower.size() / 2) Quad(lower[i], lower[next], upper[next], upper[i], *painted);
        else Quad(lower[next], upper[next], upper[i], lower[i], *painted);
    }
}

void Hull::Band(const Ring& lower, const Ring& upper, const Paint& paint) {
    Band(lower, upper, [&](size_t) { return paint; });
}

PointId Hull::CloseAbove(const Ring& ring, const Point& tip, const Paint& paint) {
    const PointId middle = Add(tip);
    for (size_t i = 0; i < ring.size(); ++i) Triangle(ring[i], ring[(i + 1) % ring.size()], middle, paint);
    return middle;
}

PointId Hull::CloseBelow(const Ring& ring, const Point& tip, const Paint& paint) {
    // Walking the ring backwards reverses the winding, so the same fan faces down.
    return CloseAbove(Ring(ring.rbegin(), ring.rend()), tip, paint);
}

std::optional<Point> Hull::Probe(Vec2 at, bool fromBehind) const {
    at.x *= SignOf(side_);
    std::optional<Point> found;
    for (const Face& face : faces_) {
        const Point &a = points_[face.Corners[0]], &b = points_[face.Corners[1]], &c = points_[face.Corners[2]];
        if (at.y < std::min({a.Position.y, b.Position.y, c.Position.y})) continue;
        if (at.y > std::max({a.Position.y, b.Position.y, c.Position.y})) continue;
        const Vec2 p(a.Position), q(b.Position), r(c.Position);
        const Vec3 shares = Vec3(Area(at, q, r), Area(p, at, r), Area(p, q, at)) / Area(p, q, r);
        // A face seen edge-on has no area here, and its shares may be NaN. The negated test drops
        // those, where a plain "less than" would let them through. The small tolerance keeps a
        // point on a shared edge from slipping between two faces.
        if (!(shares.x >= -1e-4f && shares.y >= -1e-4f && shares.z >= -1e-4f)) continue;
        const float z = Dot(shares, Vec3(a.Position.z, b.Position.z, c.Position.z));
        // A larger z is further forward. At equal depth the later face wins from the front and the
        // earlier one from behind.
        if (!found || (z < found->Position.z) == fromBehind) found = Point{{at, z}, Mix({a.Bound, b.Bound, c.Bound}, shares)};
    }
    return found ? std::optional(Mirrored(*found)) : std::nullopt;
}

// Compares real positions and ignores the current side. There must be at least one point, or the
// id returned refers to nothing.
PointId Hull::Nearest(const Vec3& to) const {
    const auto distance = [&](const Point& point) { return DistanceSquared(point.Position, to); };
    return static_cast<PointId>(std::ranges::min_element(points_, {}, distance) - points_.begin());
}

void Hull::FarTube(std::span<const Ring> upwards, std::span<const size_t> columns, bool closed) {
    for (size_t row = 1; row < upwards.size(); ++row) {
        const Ring &lower = upwards[row - 1], &upper = upwards[row];
        for (size_t i = 0; i < columns.size(); ++i) {
            const size_t here = columns[i], next = columns[(i + 1) % columns.size()];
            // A ring may repeat a single point, as the tips of limbs do; the triangle along it
            // would be flat, so only the other is made and the row becomes a fan.
            if (lower[here] != lower[next]) farFaces_.push_back(Wound(lower[here], lower[next], upper[next]));
            farFaces_.push_back(Wound(lower[here], upper[next], upper[here]));
        }
    }
    const Ring& top = upwards.back();
    // A fan from the first column: four columns give two triangles, and fewer than three give
    // none.
    for (size_t i = 2; closed && i < columns.size(); ++i)
        farFaces_.push_back(Wound(top[columns[0]], top[columns[i - 1]], top[columns[i]]));
}

void Hull::TinyQuad(PointId a, PointId b, PointId c, PointId d) {
    TinyTriangle(a, b, c);
    TinyTriangle(a, c, d);
}

std::vector<Hull::Corner> Hull::Vertices(std::vector<uint32_t>& triangles) const {
    constexpr uint32_t None = ~0u;
    std::vector<Corner> vertices;
    std::vector<uint32_t> latest(points_.size(), None), earlier;  // a linked list of the vertices of each point
    for (const Face& face : faces_) {
        for (const PointId id : face.Corners) {
            uint32_t vertex = latest[id];
            while (vertex != None && vertices[vertex].Painted != face.Painted) vertex = earlier[vertex];
            if (vertex == None) {
                vertex = static_cast<uint32_t>(vertices.size());
                // The new vertex becomes the head of its point's list and links to the previous
                // one. If a point gets vertex 5 and later 9, latest holds 9, earlier[9] is 5 and
                // earlier[5] is None.
                earlier.push_back(std::exchange(latest[id], vertex));
                vertices.push_back({id, face.Painted});
            }
            triangles.push_back(vertex);
        }
    }
    return vertices;
}

Mesh Hull::ToMesh() const {
    std::vector<Vec3> normals(points_.size(), Zero);
    for (const auto& [corners, paint] : faces_) {
        const Vec3& a = points_[corners[0]].Position;
        // Left at its full length, so that large faces weigh more in the normal than small ones.
        const Vec3 area = Cross(points_[corners[1]].Position - a, points_[corners[2]].Position - a);
        for (const PointId id : corners) normals[id] += area;
    }
    Mesh mesh;
    for (const auto& [id, paint] : Vertices(mesh.Triangles)) {
        const auto& [position, bound] = points_[id];
        mesh.Vertices.push_back({position, PackNormal(NormalizedSafe(normals[id])),
                                 paint.TakesTint ? Surface::Cloth : Surface::Plain, PackTint(paint.Color),
                                 Vec3(static_cast<int>(bound.First), static_cast<int>(bound.Second), bound.Share)});
    }
    return mesh;
}

// Where a point has several colours, a simple face takes that of the near face which lies most in its direction.
std::vector<uint32_t> Hull::TrianglesOf(std::span<const std::array<PointId, 3>> simpleFaces) const {
    std::vector<uint32_t> near, simple;
    // Repeats the numbering of ToMesh, which depends only on the order of the faces. Each face has
    // three entries, so entry 7 is corner 1 of face 2.
    Vertices(near);
    std::vector<std::vector<size_t>> usesOf(points_.size());  // indexes into `near`
    for (size_t use = 0; use < near.size(); ++use) usesOf[faces_[use / 3].Corners[use % 3]].push_back(use);
    const auto middle = [&](const std::array<PointId, 3>& corners) {
        return (points_[corners[0]].Position + points_[corners[1]].Position + points_[corners[2]].Position) / 3.0f;
    };
    for (const std::array<PointId, 3>& face : simpleFaces) {
        for (const PointId id : face) {
            const Vec3& from = points_[id].Position;
            const auto likeness = [&](size_t use) {
                // The second direction needs no normalizing, as it is the same for all candidates.
                return Dot(Normalized(middle(faces_[use / 3].Corners) - from), middle(face) - from);
            };
            // Each point of a simple face must also belong to a near face, since max needs at
            // least one candidate.
            simple.push_back(near[std::ranges::max(usesOf[id], {}, likeness)]);
        }
    }
    return simple;
}

}  // namespace engine::body
