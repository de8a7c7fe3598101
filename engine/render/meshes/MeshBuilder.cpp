/*
 * Builds a mesh piece by piece: the shape methods work out corners in their own space, and Vertex
 * turns and moves them by the current place and stamps them with the current color and surface.
 * Indexes of panels are collected apart, because Take puts them behind all others and records how
 * many there are. Texture points are optional and are padded with zeros to keep step with the
 * vertices. Take hands over the mesh and leaves the builder empty, though color and place stay
 * set.
 */
#include "engine/base/Random.h"
#include "engine/render/Mesh.h"
#include "engine/render/Triangulate.h"
#include "engine/render/meshes/Slim.h"

namespace engine {

// Maps -1 to 1 onto -127 to 127, so 0.5 becomes 64. Without the clamp, a part slightly above 1
// could round to a number that does not fit the byte.
std::array<int8_t, 3> PackNormal(const Vec3& normal) {
    const auto byte = [](float part) { return static_cast<int8_t>(std::lround(std::clamp(part, -1.0f, 1.0f) * 127)); };
    return {byte(normal.x), byte(normal.y), byte(normal.z)};
}

void MeshBuilder::SetColor(const Color& color, Surface surface) {
    color_ = PackTint(color);
    surface_ = surface;
}

void MeshBuilder::SetPlace(const Vec3& position, const Quat& rotation) {
    position_ = position;
    rotation_ = rotation;
}

// Position and normal are given in the space of the current place, but the detail is stored as it
// comes: callers whose detail is a direction must turn it by rotation_ themselves.
uint32_t MeshBuilder::Vertex(const Vec3& position, const Vec3& normal, const Vec3& detail) {
    mesh_.Vertices.push_back({.Position = position_ + rotation_ * position,
                              .Normal = PackNormal(rotation_ * normal),
                              .Surface = surface_,
                              .Color = color_,
                              .Detail = detail});
    return static_cast<uint32_t>(mesh_.Vertices.size() - 1);
}

// The corners are not shared with other triangles, so each face keeps its own flat normal.
void MeshBuilder::Triangle(const Vec3& a, const Vec3& b, const Vec3& c) {
    const Vec3 normal = NormalizedSafe(Cross(b - a, c - a));
    for (const Vec3& corner : {a, b, c}) mesh_.Triangles.push_back(Vertex(corner, normal, detail_));
}

void MeshBuilder::Quad(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d) {
    Quad({a, b, c, d}, {detail_, detail_, detail_, detail_});
}

void MeshBuilder::Quad(const std::array<Vec3, 4>& corners, const std::array<Vec3, 4>& details) {
    // The diagonals give one normal for all four corners, even if the quad is slightly bent or two
    // neighbouring corners coincide.
    const Vec3 normal = NormalizedSafe(Cross(corners[2] - corners[0], corners[3] - corners[1]));
    const uint32_t first = Vertex(corners[0], normal, details[0]);
    for (int i = 1; i < 4; ++i) Vertex(corners[i], normal, details[i]);
    for (const uint32_t corner : {0, 1, 2, 0, 2, 3}) mesh_.Triangles.push_back(first + corner);
}

// Each corner's detail is its offset from the middle of the panel, already turned. The middle is
// that of the diagonal from a to c, so it is the true one only for a parallelogram.
void MeshBuilder::Panel(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d) {
    const Vec3 middle = (a + c) * 0.5f;
    const auto fromMiddle = [&](const Vec3& corner) { return rotation_ * (corner - middle); };
    const size_t first = mesh_.Triangles.size();
    Quad({a, b, c, d}, {fromMiddle(a), fromMiddle(b), fromMiddle(c), fromMiddle(d)});
    // Quad has just appended six indexes to the ordinary triangles. They are moved to panels_,
    // while the vertices stay where they are.
    panels_.insert(panels_.end(), mesh_.Triangles.begin() + static_cast<ptrdiff_t>(first), mesh_.Triangles.end());
    mesh_.Triangles.resize(first);
}

void MeshBuilder::TexturedQuad(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d) {
    // Vertices added earlier without a texture get zeros first, so that the four new points line
    // up with the four vertices that Quad adds next. The second coordinate runs downwards: a and d
    // get 1, b and c get 0.
    mesh_.TexturePoints.resize(mesh_.Vertices.size(), Vec2(0));
    mesh_.TexturePoints.insert(mesh_.TexturePoints.end(), {{0, 1}, {0, 0}, {1, 0}, {1, 1}});
    Quad(a, b, c, d);
}

void MeshBuilder::Box(const Vec3& center, const Vec3& size) {
    const Vec3 half = Up * (size.y / 2);
    const size_t first = mesh_.Vertices.size();
    Block(center - half, {size.x, size.z}, center + half, {size.x, size.z});

    constexpr float MostUneven = 2.5f;
    // The index of the longest axis; adding 1 and 2 modulo 3 gives the other two. A size of (0.2,
    // 3, 0.1) yields 1, and then wide is 0.2 and slim is 0.1.
    const int longest = size.x > size.y && size.x > size.z ? 0 : size.y > size.z ? 1 : 2;
    const float wide = std::max(size[(longest + 1) % 3], size[(longest + 2) % 3]);
    const float slim = std::min(size[(longest + 1) % 3], size[(longest + 2) % 3]);
    // Only a long box with a fairly even cross-section gets offsets as its detail. Sides of 0.1
    // and 0.2 are even enough, since 0.2 is below 2.5 * 0.1; sides of 0.1 and 0.3 are not.
    if (!CanBeSlim(surface_) || wide > SlimShare * size[longest] || wide > MostUneven * slim) return;
    for (size_t i = first; i < mesh_.Vertices.size(); ++i) {
        MeshVertex& corner = mesh_.Vertices[i];
        // Undoes the current place to measure along the box's own axes. Dropping the part along
        // the longest one leaves the offset from the centre line, which is then turned back.
        Vec3 off = Conjugate(rotation_) * (corner.Position - position_) - center;
        off[longest] = 0;
        corner.Detail = rotation_ * off;
    }
}

void MeshBuilder::Block(const Vec3& bottom, Vec2 bottomSize, const Vec3& top, Vec2 topSize) {
    Hood(bottom, bottomSize, top, topSize);
    const Vec3 x = Right * (bottomSize.x / 2), z = Forward * (bottomSize.y / 2);
    Quad(bottom + x - z, bottom + x + z, bottom - x + z, bottom - x - z);
}

void MeshBuilder::Hood(const Vec3& bottom, Vec2 bottomSize, const Vec3& top, Vec2 topSize) {
    // Clockwise from above.
    constexpr Vec2 Corners[] = {{-0.5f, -0.5f}, {-0.5f, 0.5f}, {0.5f, 0.5f}, {0.5f, -0.5f}};
    Vec3 low[4], high[4];
    for (int i = 0; i < 4; ++i) {
        low[i] = bottom + Vec3(Corners[i].x * bottomSize.x, 0, Corners[i].y * bottomSize.y);
        high[i] = top + Vec3(Corners[i].x * topSize.x, 0, Corners[i].y * topSize.y);
    }
    Quad(high[0], high[1], high[2], high[3]);
    for (int i = 0; i < 4; ++i) {
        const int next = (i + 1) % 4;
        // If the top shrinks to a point or a ridge, this still gets a normal, because it comes
        // from the diagonals and not from the top edge.
        Quad(low[next], high[next], high[i], low[i]);
    }
}

// There is one vertex for each point of the outline, in the same order, so the indexes from
// Triangulate only need `first` added. Seen from above, each triangle is listed backwards to face
// up. An outline that yields no triangles adds nothing.
void MeshBuilder::Level(std::span<const Vec2> outline, float height, bool fromAbove) {
    const std::vector<uint32_t> corners = Triangulate(outline);
    if (corners.empty()) return;
    const auto first = static_cast<uint32_t>(mesh_.Vertices.size());
    for (const Vec2 corner : outline) Vertex({corner.x, height, corner.y}, fromAbove ? Up : -Up, detail_);
    for (size_t i = 0; i < corners.size(); i += 3) {
        for (const size_t corner : {0, 1, 2}) mesh_.Triangles.push_back(first + corners[i + (fromAbove ? 2 - corner : corner)]);
    }
}

void MeshBuilder::Floor(std::span<const Vec2> outline, float height) { Level(outline, height, true); }
void MeshBuilder::Ceiling(std::span<const Vec2> outline, float height) { Level(outline, height, false); }

void MeshBuilder::Cylinder(const Vec3& from, const Vec3& to, float radius, int sides, float endRadius) {
    // A negative end radius means a straight cylinder. Zero makes a cone, which gets no lid at
    // `to`.
    if (endRadius < 0) endRadius = radius;
    const Vec3 way = Normalized(to - from);
    // The helper axis must not be parallel to the way, or the cross product would be zero: Up
    // serves until the way is nearly vertical, then Right.
    const Vec3 side = Normalized(Cross(std::abs(way.y) < 0.9f ? Up : Right, way)), other = Cross(way, side);
    const auto rim = [&](int i) {
        const float angle = 2 * Pi * static_cast<float>(i) / static_cast<float>(sides);
        return side * std::cos(angle) + other * std::sin(angle);
    };
    const bool isPost = CanBeSlim(surface_) && 2 * std::max(radius, endRadius) < SlimShare * Distance(from, to);
    const auto detail = [&](int i, float size) { return isPost ? rotation_ * rim(i) * size : detail_; };
    const uint32_t first = static_cast<uint32_t>(mesh_.Vertices.size());
    // The last pair repeats the place of the first, so that the strip closes without wrapping its
    // indexes. Eight sides give 18 vertices and 16 triangles.
    for (int i = 0; i <= sides; ++i) {  // round: neighbours share their normals
        Vertex(from + rim(i) * radius, rim(i), detail(i, radius));
        Vertex(to + rim(i) * endRadius, rim(i), detail(i, endRadius));
    }
    for (uint32_t i = first; i < first + 2 * static_cast<uint32_t>(sides); i += 2) {
        for (const uint32_t corner : {1, 0, 2, 1, 2, 3}) mesh_.Triangles.push_back(i + corner);
    }
    const auto addLid = [&](const Vec3& middle, float size, const Vec3& out) {
        const auto lid = static_cast<uint32_t>(mesh_.Vertices.size()), last = static_cast<uint32_t>(sides) - 1;
        for (int i = 0; i < sides; ++i) {
            // Lids have vertices of their own because their normals differ from the wall's. The
            // lid at `from` goes round the other way, so that its triangles face outwards too.
            const int corner = out == way ? i : -i;
            Vertex(middle + rim(corner) * size, out, detail(corner, size));
        }
        for (uint32_t i = 1; i < last; ++i) mesh_.Triangles.insert(mesh_.Triangles.end(), {lid, lid + i, lid + i + 1});
    };
    if (endRadius > 0) addLid(to, endRadius, way);
    addLid(from, radius, -way);
}

void MeshBuilder::Ball(const Vec3& center, const Vec3& radius, float uneven, uint32_t seed) {
    constexpr int Around = 8, Rows = 5;
    RandomGenerator random = RandomGenerator::FromIndex(seed);
    const uint32_t first = static_cast<uint32_t>(mesh_.Vertices.size());
    for (int row = 0; row <= Rows; ++row) {
        const float height = Pi * static_cast<float>(row) / Rows;
        float seam = 0;
        for (int i = 0; i <= Around; ++i) {
            // Every other row is turned by half a step, which staggers the corners.
            const float angle = 2 * Pi * (static_cast<float>(i) + 0.5f * static_cast<float>(row % 2)) / Around;
            const Vec3 out(std::sin(height) * std::cos(angle), std::cos(height), std::sin(height) * std::sin(angle));
            float push = 1 + random.NextFloat(-uneven, uneven);
            // The first vertex of a row sets the push for its last one, which lies at the same
            // place. In the top and bottom rows it holds for all of them. Otherwise the seam would
            // gape and the poles would split into several points.
            if (i == 0 || row == 0 || row == Rows) push = i == 0 ? (seam = push) : seam;
            if (i == Around) push = seam;
            // Dividing by the radius gives the normal of a stretched ball; multiplying would tilt
            // it the wrong way. The random push is not reflected in it.
            Vertex(center + out * radius * push, NormalizedSafe(out / radius), detail_);
        }
    }
    for (uint32_t row = 0; row < Rows; ++row) {
        for (uint32_t i = 0; i < Around; ++i) {
            const uint32_t a = first + row * (Around + 1) + i, below = a + Around + 1;
            for (const uint32_t corner : {a, a + 1, below, below, a + 1, below + 1}) mesh_.Triangles.push_back(corner);
        }
    }
}

// The place is relative to the mesh being built: SetPlace and SetColor have no effect on what is
// copied.
void MeshBuilder::Copy(const Mesh& mesh, const Vec3& position, const Quat& rotation, float scale) {
    const auto first = static_cast<uint32_t>(mesh_.Vertices.size());
    if (!mesh.TexturePoints.empty()) {
        mesh_.TexturePoints.resize(first, Vec2(0));
        mesh_.TexturePoints.insert(mesh_.TexturePoints.end(), mesh.TexturePoints.begin(), mesh.TexturePoints.end());
    }
    for (MeshVertex vertex : mesh.Vertices) {
        vertex.Position = position + rotation * (vertex.Position * scale);
        vertex.Normal = PackNormal(rotation * Vec3(vertex.Normal[0], vertex.Normal[1], vertex.Normal[2]) / 127.0f);
        // On these surfaces the detail may be an offset from a centre line, as Box and Cylinder
        // write it, so it turns and scales with the copy. On others it is kept unchanged.
        if (CanBeSlim(vertex.Surface)) vertex.Detail = rotation * vertex.Detail * scale;
        mesh_.Vertices.push_back(vertex);
    }
    // Panels counts indexes, not triangles, and they come last. They go to panels_ again, so that
    // they are still last after more shapes are added.
    const size_t panels = mesh.Triangles.size() - mesh.Panels;
    for (size_t i = 0; i < mesh.Triangles.size(); ++i)
        (i < panels ? mesh_.Triangles : panels_).push_back(first + mesh.Triangles[i]);
}

Mesh MeshBuilder::Take(int decal) {
    mesh_.Decal = decal;
    mesh_.Triangles.insert(mesh_.Triangles.end(), panels_.begin(), panels_.end());
    // Must be read before panels_ is cleared. A mesh with a positive decal counts no panels,
    // though their triangles remain.
    mesh_.Panels = decal > 0 ? 0 : panels_.size();
    panels_.clear();
    if (decal > 0) MeasureLines(mesh_);
    if (!mesh_.TexturePoints.empty()) mesh_.TexturePoints.resize(mesh_.Vertices.size(), Vec2(0));
    mesh_.Vertices.shrink_to_fit();  // the houses and trees of a large city take gigabytes
    mesh_.Triangles.shrink_to_fit();
    return std::exchange(mesh_, {});
}

}  // namespace engine
