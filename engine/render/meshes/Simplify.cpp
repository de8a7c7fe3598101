// Edge collapse with quadric error metrics (Garland and Heckbert). A point always moves onto a neighbour, so that corners stay.
#include "engine/render/Simplify.h"

#include "engine/render/meshes/Slim.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <optional>
#include <queue>
#include <unordered_map>

namespace engine {

namespace {

// The sum of the squared distances to some planes.
struct Quadric {
    // These are the upper triangle of a symmetric 4x4 matrix; the lower half would repeat it,
    // which is why At doubles the mixed terms. Sums of planes are plain sums of these numbers, so
    // two quadrics add up without keeping a list of planes.
    double XX = 0, XY = 0, XZ = 0, XW = 0, YY = 0, YZ = 0, YW = 0, ZZ = 0, ZW = 0, WW = 0;

    // `normal` has to have length 1, or the distance is scaled by its length. For the plane y = 2
    // with normal (0, 1, 0), w is -2, so YY = 1, YW = -2 and WW = 4. At (0, 5, 0) then yields 5 *
    // (5 - 4) + 4 = 9, the square of the distance 3.
    void AddPlane(const Vec3& normal, const Vec3& through) {
        const double x = normal.x, y = normal.y, z = normal.z, w = -Dot(normal, through);
        XX += x * x, XY += x * y, XZ += x * z, XW += x * w, YY += y * y;
        YZ += y * z, YW += y * w, ZZ += z * z, ZW += z * w, WW += w * w;
    }
    void Add(const Quadric& o) {
        XX += o.XX, XY += o.XY, XZ += o.XZ, XW += o.XW, YY += o.YY;
        YZ += o.YZ, YW += o.YW, ZZ += o.ZZ, ZW += o.ZW, WW += o.WW;
    }
    double At(const Vec3& p) const {
        const double x = p.x, y = p.y, z = p.z;
        return x * (XX * x + 2 * (XY * y + XZ * z + XW)) + y * (YY * y + 2 * (YZ * z + YW)) + z * (ZZ * z + 2 * ZW) + WW;
    }
};

// Weld builds the points and triangles that everything else works on. MeasurePieces sets how far
// each point may move and drops small pieces, MeasureEdges fills the quadrics, and the offers come
// last because Offer and Neighbours read all of that. Run then takes the cheapest offer again and
// again, and each Merge adds new ones.
class Simplifier {
public:
    Simplifier(const Mesh& mesh, float error) : mesh_(mesh), error_(error) {
        Weld();
        MeasurePieces();
        MeasureEdges();
        // An edge is met from both of its ends, so both directions are offered; their costs
        // differ, since each uses the quadric of the point that moves.
        for (uint32_t point = 0; point < points_.size(); ++point)
            for (const uint32_t other : Neighbours(point)) Offer(point, other);
    }

    Mesh Run() {
        while (!offers_.empty()) {
            const Collapse next = offers_.top();
            offers_.pop();
            // Outdated offers stay in the queue and are dropped here. Ages only grow, so an equal
            // sum means that neither point has changed. TurnsOver has to wait until now, because
            // merges nearby reshape the triangles around a point without changing its age. An
            // offer it refuses is lost until a merge into one of its two points offers the pair
            // anew.
            if (next.Age == points_[next.From].Age + points_[next.To].Age && !TurnsOver(next)) Merge(next);
        }
        return Take();
    }

private:
    using Corners = std::array<uint32_t, 3>;  // vertices
    // `At` stays the same after Weld: a collapse hands triangles to another point instead of
    // moving this one. `Triangles` may still name triangles that are gone, so readers check
    // isGone_. `Vertices` has at least one entry, which VertexAt relies on.
    struct Point {
        Vec3 At;
        Quadric Planes;
        std::vector<uint32_t> Triangles, Vertices;
        float MostError = 0;  // by which it may move
        uint32_t Age = 0;     // offers from before a change no longer count
    };
    struct Collapse {
        double Cost;
        uint32_t From, To, Age;
        // The comparison is reversed because a priority_queue hands out its largest element, and
        // here the cheapest must come first. Equal costs go by the lower From, then the lower To.
        bool operator<(const Collapse& other) const {
            return std::tie(Cost, From, To) > std::tie(other.Cost, other.From, other.To);
        }
    };

    // Vertices in the same place are one point, whatever they look like.
    void Weld() {
        // The key is just a hash, so each entry lists all points that share it. The comparison of
        // positions below decides, and a collision cannot weld two different places.
        std::unordered_map<uint64_t, std::vector<uint32_t>> known;
        for (uint32_t i = 0; i < mesh_.Vertices.size(); ++i) {
            const Vec3 at = mesh_.Vertices[i].Position;
            uint64_t hash = 0;
            // Adding 0.0f turns -0 into +0. The two compare as equal but differ in their bits, so
            // without it they could get different hashes and stay apart.
            for (const float part : {at.x, at.y, at.z})
                hash = (hash ^ std::bit_cast<uint32_t>(part + 0.0f)) * 0x9E3779B97F4A7C15;
            std::vector<uint32_t>& same = known[hash];
            const auto found = std::ranges::find_if(same, [&](uint32_t point) { return points_[point].At == at; });
            if (found != same.end()) pointOf_.push_back(*found);
            else {
                // The index is taken before the point is pushed, so it is the one that the new
                // point gets. It goes into the bucket and into pointOf_ alike.
                pointOf_.push_back(same.emplace_back(static_cast<uint32_t>(points_.size())));
                points_.push_back({.At = at});
            }
            points_[pointOf_[i]].Vertices.push_back(i);
        }
        for (size_t i = 0; i < mesh_.Triangles.size(); i += 3) {
            const Corners corners{mesh_.Triangles[i], mesh_.Triangles[i + 1], mesh_.Triangles[i + 2]};
            const uint32_t a = pointOf_[corners[0]], b = pointOf_[corners[1]], c = pointOf_[corners[2]];
            // `Panels` counts corners at the end of the list, not triangles. This has to come
            // before the `continue`, or a first panel triangle without area would leave the mark
            // unset. The mark counts in triangles_, where the dropped ones are missing. Without
            // panels `i` does not reach the size, and it stays at SIZE_MAX.
            if (i == mesh_.Triangles.size() - mesh_.Panels) firstPanel_ = triangles_.size();
            // Two corners in one place leave no area and no normal. Later code also relies on the
            // three points of a triangle being different.
            if (a == b || b == c || c == a) continue;
            for (const uint32_t point : {a, b, c}) points_[point].Triangles.push_back(static_cast<uint32_t>(triangles_.size()));
            triangles_.push_back(corners);
        }
        isGone_.resize(triangles_.size());
    }

    const Vec3& PlaceOf(uint32_t vertex) const { return points_[pointOf_[vertex]].At; }
    // The result points along the normal and is twice as long as the area, so callers halve it or
    // normalize it.
    Vec3 AreaOf(const Corners& corners) const {
        return Cross(PlaceOf(corners[1]) - PlaceOf(corners[0]), PlaceOf(corners[2]) - PlaceOf(corners[0]));
    }

    // Of what hangs together, what is smaller than the error goes. A post keeps its width, or it would shrink to a line and
    // vanish while one still sees it. A plate keeps its thickness, or it would sink into what it lies on.
    void MeasurePieces() {
        constexpr float Thin = 0.1f;     // a post is no wider than this share of its length
        constexpr float Flat = 0.1f;     // a plate is no thicker than this share of its width
        constexpr float OfWidth = 0.2f;  // what either may lose
        constexpr float Speck = 2;       // nobody sees what becomes of a plate that is only so many errors wide
        constexpr float Hair = 0.3f;     // nobody sees one that is no wider than this share of the error
        std::vector<uint32_t> piece(points_.size());
        std::iota(piece.begin(), piece.end(), 0u);
        // Finds the point that stands for a whole piece. On the way each visited point is linked
        // to its grandparent, which keeps later searches short.
        const auto root = [&](uint32_t point) {
            while (piece[point] != point) point = piece[point] = piece[piece[point]];
            return point;
        };
        for (const Corners& corners : triangles_) {
            for (const uint32_t other : {corners[1], corners[2]}) piece[root(pointOf_[other])] = root(pointOf_[corners[0]]);
        }
        struct Extent {
            Vec3 Low = Vec3(INFINITY), High = Vec3(-INFINITY);
            float Area = 0, Volume = 0;
        };
        // Only the entries at roots are filled; the others keep their inverted box and are not
        // read.
        std::vector<Extent> extents(points_.size());
        for (uint32_t point = 0; point < points_.size(); ++point) {
            Extent& extent = extents[root(point)];
            extent.Low = glm::min(extent.Low, points_[point].At);
            extent.High = glm::max(extent.High, points_[point].At);
        }
        // This needs a pass of its own, because the volume is measured around the middle of the
        // finished box. Each triangle adds the signed volume of the tetrahedron to that middle.
        // For a closed surface any other reference point would give the same sum.
        for (const Corners& corners : triangles_) {
            Extent& extent = extents[root(pointOf_[corners[0]])];
            const Vec3 area = AreaOf(corners) / 2.0f;
            extent.Area += Length(area);
            extent.Volume += Dot(area, PlaceOf(corners[0]) - (extent.Low + extent.High) / 2.0f) / 3;
        }
        for (uint32_t point = 0; point < points_.size(); ++point) {
            const Extent& extent = extents[root(point)];
            const float length = Distance(extent.Low, extent.High);
            // A round post has an area of about pi * width * length, hence the 3. A square post of
            // 0.1 x 0.1 x 3 has area 1.22 and a diagonal of about 3.0, which gives 0.135. That is
            // below 0.3, so it is a post and may lose 0.027.
            const float width = extent.Area / std::max(3 * length, 1e-9f);  // of a post, whichever way it leans
            const bool isPost = width < Thin * length, isSeen = length >= error_ && !(isPost && width < Hair * error_);
            // Two faces of area A hold the volume A * thickness, so twice the volume over the
            // whole area gives the thickness. A 2 x 2 x 0.1 plate has area 8.8 and volume 0.4,
            // hence 0.091. Its side comes out as 2.1, and 0.091 is below a tenth of that.
            const float thickness = 2 * std::abs(extent.Volume) / std::max(extent.Area, 1e-9f);  // none: an open sheet
            const float side = std::sqrt(extent.Area / 2);
            const bool isPlate = thickness > 1e-4f && thickness < Flat * side && side > Speck * error_;
            // A piece that passes as both counts as a post. One that is neither gets infinity
            // here, so that `error_` alone limits it.
            points_[point].MostError = std::min(error_, OfWidth * (isPost ? width : isPlate ? thickness : INFINITY));
            if (isSeen) continue;
            for (const uint32_t triangle : points_[point].Triangles) isGone_[triangle] = true;
        }
        // The corners of a panel know how large it is, so it stays as it is.
        for (size_t triangle = firstPanel_; triangle < triangles_.size(); ++triangle)
            for (const uint32_t corner : triangles_[triangle]) points_[pointOf_[corner]].MostError = 0;
    }

    // Borders, and edges between colours, stay where they are as surfaces do. So do those of a sheet with two sides.
    void MeasureEdges() {
        // Normals more than about 154 degrees apart count as the two sides of a thin sheet.
        // Without walls its rim could move inwards at no cost, as both planes are the same.
        constexpr float Fold = -0.9f;
        struct Side {
            uint32_t Triangle, From;
        };
        std::unordered_map<uint64_t, std::vector<Side>> edges;
        for (uint32_t triangle = 0; triangle < triangles_.size(); ++triangle) {
            const Corners& corners = triangles_[triangle];
            const Vec3 normal = NormalizedSafe(AreaOf(corners));
            for (int i = 0; i < 3; ++i) {
                const uint32_t from = pointOf_[corners[i]], to = pointOf_[corners[(i + 1) % 3]];
                points_[from].Planes.AddPlane(normal, points_[from].At);
                // The smaller point goes into the upper half, so triangles that run along the edge
                // in opposite directions meet in one entry.
                edges[uint64_t{std::min(from, to)} << 32 | std::max(from, to)].push_back({triangle, static_cast<uint32_t>(i)});
            }
        }
        for (const auto& [key, sides] : edges) {
            // The first corner speaks for the whole triangle.
            const auto lookOf = [&](const Side& side) {
                const MeshVertex& vertex = mesh_.Vertices[triangles_[side.Triangle][0]];
                return std::pair(vertex.Surface, vertex.Color);
            };
            const auto normalOf = [&](const Side& side) { return NormalizedSafe(AreaOf(triangles_[side.Triangle])); };
            // Only an edge between exactly two triangles of the same look that are not folded back
            // is free. One triangle means a border, and three or more a junction; both get walls.
            if (sides.size() == 2 && lookOf(sides[0]) == lookOf(sides[1]) && Dot(normalOf(sides[0]), normalOf(sides[1])) > Fold)
                continue;
            for (const Side& side : sides) {
                const Corners& corners = triangles_[side.Triangle];
                Point &from = points_[pointOf_[corners[side.From]]], &to = points_[pointOf_[corners[(side.From + 1) % 3]]];
                // The wall stands on the edge, at right angles to the triangle. Moving along the
                // edge costs nothing, while moving 0.5 sideways adds 0.25 for each wall. Both ends
                // lie on it, so `from.At` serves for both.
                const Vec3 wall = NormalizedSafe(Cross(AreaOf(corners), to.At - from.At));
                from.Planes.AddPlane(wall, from.At);
                to.Planes.AddPlane(wall, from.At);
            }
        }
    }

    // Only the point that moves is asked, as the other one stays. The cost is a sum of squares, so
    // when it is below the square of MostError, so is the distance to each single plane. With a
    // MostError of 0 even a move that costs exactly 0 is refused.
    void Offer(uint32_t from, uint32_t to) {
        const Collapse offer{points_[from].Planes.At(points_[to].At), from, to, points_[from].Age + points_[to].Age};
        const double most = points_[from].MostError;
        if (offer.Cost < most * most) offers_.push(offer);
    }
    std::vector<uint32_t> Neighbours(uint32_t point) const {
        std::vector<uint32_t> around;
        for (const uint32_t triangle : points_[point].Triangles) {
            if (isGone_[triangle]) continue;
            for (const uint32_t vertex : triangles_[triangle])
                if (pointOf_[vertex] != point) around.push_back(pointOf_[vertex]);
        }
        // Two triangles that share an edge both report its far end, so duplicates have to go.
        std::ranges::sort(around);
        around.erase(std::ranges::unique(around).begin(), around.end());
        return around;
    }

    // Tries the move without changing anything. Triangles that hold both points are skipped, since
    // Merge removes them. A move is refused if it would tilt another triangle by more than about
    // 73 degrees, where the cosine falls below 0.3.
    bool TurnsOver(const Collapse& collapse) const {
        const Vec3& to = points_[collapse.To].At;
        return std::ranges::any_of(points_[collapse.From].Triangles, [&](uint32_t triangle) {
            if (isGone_[triangle]) return false;
            const Corners& corners = triangles_[triangle];
            Vec3 at[3];
            for (int i = 0; i < 3; ++i) {
                const uint32_t point = pointOf_[corners[i]];
                if (point == collapse.To) return false;  // it goes
                at[i] = point == collapse.From ? to : points_[point].At;
            }
            const Vec3 before = AreaOf(corners), after = Cross(at[1] - at[0], at[2] - at[0]);
            return Dot(before, after) < 0.3f * Length(before) * Length(after);
        });
    }

    // What a corner looks like after its point has moved: as its neighbour on the same surface, or as before.
    uint32_t VertexAt(uint32_t point, uint32_t vertex, const std::unordered_map<uint32_t, uint32_t>& neighbours) {
        // A triangle that vanished joined these two vertices, so the far one continues the same
        // stretch of surface.
        if (const auto known = neighbours.find(vertex); known != neighbours.end()) return known->second;
        const MeshVertex& before = mesh_.Vertices[vertex];
        for (const uint32_t other : points_[point].Vertices) {
            const MeshVertex& there = mesh_.Vertices[other];
            // This also finds the copy made below for an earlier triangle, so triangles that
            // shared a vertex go on sharing one.
            if (there.Surface == before.Surface && there.Color == before.Color && there.Normal == before.Normal) return other;
        }
        MeshVertex moved = before;
        const MeshVertex& there = mesh_.Vertices[points_[point].Vertices[0]];
        moved.Position = there.Position;
        // On a slim mesh Detail is the distance off the middle, which belongs to the place and not
        // to the look. It is taken over only where both surfaces use it that way, or where there
        // are bones.
        if (!mesh_.Bones.empty() || (CanBeSlim(before.Surface) && CanBeSlim(there.Surface))) moved.Detail = there.Detail;
        // The push may move the array, so `before` and `there` must not be used after it.
        // TexturePoints and pointOf_ are indexed by vertex and have to grow along with it.
        mesh_.Vertices.push_back(moved);
        if (!mesh_.TexturePoints.empty()) mesh_.TexturePoints.push_back(Vec2(mesh_.TexturePoints[vertex]));
        pointOf_.push_back(point);
        const auto added = static_cast<uint32_t>(mesh_.Vertices.size() - 1);
        points_[point].Vertices.push_back(added);
        return added;
    }

    void Merge(const Collapse& collapse) {
        // These references hold throughout, because points_ does not grow after Weld.
        Point &from = points_[collapse.From], &to = points_[collapse.To];
        std::unordered_map<uint32_t, uint32_t> neighbours;  // from vertices here to vertices there
        for (const uint32_t triangle : from.Triangles) {
            if (isGone_[triangle]) continue;
            std::optional<uint32_t> here, there;
            for (const uint32_t vertex : triangles_[triangle]) {
                if (pointOf_[vertex] == collapse.From) here = vertex;
                if (pointOf_[vertex] == collapse.To) there = vertex;
            }
            if (!there) continue;
            // When a vertex turns up in two vanishing triangles, the first pair stays.
            neighbours.emplace(*here, *there);
            isGone_[triangle] = true;
        }
        // This waits until the first loop is done, because VertexAt needs all pairs. A triangle
        // handed over here was not in the other list yet, as those that held both points are gone.
        for (const uint32_t triangle : from.Triangles) {
            if (isGone_[triangle]) continue;
            for (uint32_t& vertex : triangles_[triangle])
                if (pointOf_[vertex] == collapse.From) vertex = VertexAt(collapse.To, vertex, neighbours);
            to.Triangles.push_back(triangle);
        }
        std::erase_if(to.Triangles, [&](uint32_t triangle) { return isGone_[triangle]; });
        // The remaining point takes on the planes of the one that left, so errors add up over a
        // chain of collapses instead of starting anew.
        to.Planes.Add(from.Planes);
        from.Triangles.clear();
        ++from.Age;
        ++to.Age;
        // The new age has voided every offer that involves this point, so all its edges are
        // offered again, in both directions.
        for (const uint32_t point : Neighbours(collapse.To)) {
            Offer(point, collapse.To);
            Offer(collapse.To, point);
        }
    }

    // Without the vertices that nothing needs any more.
    Mesh Take() {
        Mesh simple{.Decal = mesh_.Decal, .Bones = mesh_.Bones};
        std::vector<uint32_t> places(mesh_.Vertices.size(), ~0u);
        for (uint32_t triangle = 0; triangle < triangles_.size(); ++triangle) {
            if (isGone_[triangle]) continue;
            // Counted anew, since panel triangles may have been dropped with a small piece. The
            // order of triangles is kept, so panels still come last.
            if (triangle >= firstPanel_) simple.Panels += 3;
            for (const uint32_t vertex : triangles_[triangle]) {
                // Vertices are numbered in the order of their first use, and ~0u marks those
                // without a place so far.
                if (places[vertex] == ~0u) {
                    places[vertex] = static_cast<uint32_t>(simple.Vertices.size());
                    simple.Vertices.push_back(mesh_.Vertices[vertex]);
                    if (!mesh_.TexturePoints.empty()) simple.TexturePoints.push_back(mesh_.TexturePoints[vertex]);
                }
                simple.Triangles.push_back(places[vertex]);
            }
        }
        return simple;
    }

    // A copy, because VertexAt appends vertices to it.
    Mesh mesh_;
    float error_;
    std::vector<uint32_t> pointOf_;  // by vertex
    std::vector<Point> points_;
    std::vector<Corners> triangles_;
    size_t firstPanel_ = SIZE_MAX;  // of these triangles
    std::vector<bool> isGone_;
    std::priority_queue<Collapse> offers_;
};

}  // namespace

Mesh Simplified(const Mesh& mesh, float error) { return Simplifier(mesh, error).Run(); }

}  // namespace engine
