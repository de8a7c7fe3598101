/*
 * Keeps the vertices and triangles of meshes on the card and draws many instances of one with a
 * single call. The first Draw of a mesh uploads a Copy, found again by the address of its entry;
 * later ones reuse it and send the vertices again when the version has changed. A Copy's vertex
 * array remembers where its attributes lie, including those in the shared instance buffer, so a
 * draw has little left to bind. Without the base instance extension the instance pointers are
 * moved before each draw instead.
 */
#include "engine/window/drawing/CardMeshes.h"

#include "engine/render/MeshList.h"

#include <cstddef>

namespace engine {

namespace {

// The locations are those of shaders::Attributes.
constexpr GLuint TexturePointLocation = 5, FirstInstanceLocation = 6, Locations = 14, AxisLocation = 14;

// OpenGL takes an offset into the bound buffer in the guise of a pointer; nothing is read through
// it here.
const void* At(size_t offset) { return reinterpret_cast<const void*>(offset); }

template <typename T>
GLsizeiptr BytesIn(const std::vector<T>& list) {
    return static_cast<GLsizeiptr>(list.size() * sizeof(T));
}

// The pointers are stored in the bound vertex array and refer to the buffer bound at that moment,
// so the caller binds both first. Normals arrive scaled, a byte of 127 as 1.0, while Surface goes
// through the integer call and stays a whole number.
void PointAtVertices() {
    constexpr GLsizei Stride = sizeof(MeshVertex);
    glVertexAttribPointer(0, 3, GL_FLOAT, GL_FALSE, Stride, At(offsetof(MeshVertex, Position)));
    glVertexAttribPointer(1, 3, GL_BYTE, GL_TRUE, Stride, At(offsetof(MeshVertex, Normal)));
    glVertexAttribIPointer(2, 1, GL_UNSIGNED_BYTE, Stride, At(offsetof(MeshVertex, Surface)));
    glVertexAttribPointer(3, 4, GL_UNSIGNED_BYTE, GL_TRUE, Stride, At(offsetof(MeshVertex, Color)));
    glVertexAttribPointer(4, 3, GL_FLOAT, GL_FALSE, Stride, At(offsetof(MeshVertex, Detail)));
}

// The four Vec3 columns have to lie at the start of DrawnInstance without gaps; they fill
// locations 6 to 9. With first = 100 the pointers start 100 instances into the buffer, so the
// draw's instance 0 reads element 100.
void PointAtInstances(size_t first) {
    constexpr GLsizei Stride = sizeof(DrawnInstance);
    const size_t start = first * sizeof(DrawnInstance);
    for (GLuint column = 0; column < 4; ++column)
        glVertexAttribPointer(FirstInstanceLocation + column, 3, GL_FLOAT, GL_FALSE, Stride, At(start + column * sizeof(Vec3)));
    glVertexAttribPointer(10, 4, GL_UNSIGNED_BYTE, GL_TRUE, Stride, At(start + offsetof(DrawnInstance, Tint)));
    glVertexAttribPointer(11, 4, GL_UNSIGNED_BYTE, GL_TRUE, Stride, At(start + offsetof(DrawnInstance, Emission)));
    glVertexAttribPointer(12, 4, GL_UNSIGNED_BYTE, GL_TRUE, Stride, At(start + offsetof(DrawnInstance, Glow)));
    glVertexAttribPointer(13, 2, GL_SHORT, GL_FALSE, Stride, At(start + offsetof(DrawnInstance, WheelTurn)));
}

// Of the post that each vertex belongs to. Along that its corners are equally far off the middle; a lid faces that way.
std::vector<Vec3> AxesOf(const Mesh& mesh) {
    std::vector<Vec3> axes;
    // The normal is the starting value and remains for vertices that no edge along the post
    // touches, which are those of the lids.
    for (const MeshVertex& vertex : mesh.Vertices) axes.emplace_back(vertex.Normal[0], vertex.Normal[1], vertex.Normal[2]);
    for (size_t i = 0; i < mesh.Triangles.size(); ++i) {
        // Walks the edges of each triangle: corner 3 leads to 4, 4 to 5, and 5, the last of its
        // three, back to 3.
        const uint32_t from = mesh.Triangles[i], to = mesh.Triangles[i % 3 == 2 ? i - 2 : i + 1];
        const Vec3 off = mesh.Vertices[from].Detail, there = mesh.Vertices[to].Detail;
        // Two Details within about 2.6 degrees of each other (cosine 0.999) mean an edge along the
        // post, and both ends take its direction. A Detail of zero length gives 0 > 0 and is
        // passed over.
        if (Dot(off, there) > 0.999f * Length(off) * Length(there))
            axes[from] = axes[to] = mesh.Vertices[to].Position - mesh.Vertices[from].Position;
    }
    for (Vec3& axis : axes) axis = NormalizedSafe(axis);
    return axes;
}

}  // namespace

CardMeshes::Copy::Copy(const Meshes::Entry& mesh, GLuint instances) : Of(mesh.weak_from_this()), Version(mesh.Version) {
    const auto upload = [this](GLenum kind, const auto& list) {
        GraphicsBuffer buffer = Make<GraphicsBuffer>(glGenBuffers);
        glBindBuffer(kind, buffer);
        glBufferData(kind, BytesIn(list), list.data(), GL_STATIC_DRAW);
        Bytes += static_cast<size_t>(BytesIn(list));
        return buffer;
    };
    // Bound before the uploads because the binding of the element buffer is part of the vertex
    // array's state.
    glBindVertexArray(Arrays);
    Triangles = upload(GL_ELEMENT_ARRAY_BUFFER, mesh.Shape.Triangles);
    Vertices = upload(GL_ARRAY_BUFFER, mesh.Shape.Vertices);
    PointAtVertices();
    // Location 5 stays off until a mesh turns out to have texture points. From 6 on a value
    // belongs to an instance, and the divisor of 1 makes it advance once per instance instead of
    // once per vertex.
    for (GLuint location = 0; location < Locations; ++location) {
        if (location != TexturePointLocation) glEnableVertexAttribArray(location);
        if (location >= FirstInstanceLocation) glVertexAttribDivisor(location, 1);
    }
    glBindBuffer(GL_ARRAY_BUFFER, instances);
    PointAtInstances(0);
    const auto add = [&](GLuint location, GLint numbers, const auto& list) {
        GraphicsBuffer buffer = upload(GL_ARRAY_BUFFER, list);
        glVertexAttribPointer(location, numbers, GL_FLOAT, GL_FALSE, 0, nullptr);
        glEnableVertexAttribArray(location);
        return buffer;
    };
    if (!mesh.Shape.TexturePoints.empty()) TexturePoints = add(TexturePointLocation, 2, mesh.Shape.TexturePoints);
    if (mesh.IsSlim && mesh.Shape.Decal <= 0) Axes = add(AxisLocation, 3, AxesOf(mesh.Shape));
}

void CardMeshes::Draw(const Meshes::Entry& mesh, GLuint instances, size_t first, size_t count, Part part) {
    // The arguments after the key build a Copy only when the mesh has none yet.
    Copy& copy = copies_.try_emplace(&mesh, mesh, instances).first->second;
    // A copy made just now already has this version and is not sent twice. The write below goes
    // into the existing store, which cannot grow, so a new version must not have more vertices
    // than the first.
    if (std::exchange(copy.Version, mesh.Version) != mesh.Version) {
        glBindBuffer(GL_ARRAY_BUFFER, copy.Vertices);
        glBufferSubData(GL_ARRAY_BUFFER, 0, BytesIn(mesh.Shape.Vertices), mesh.Shape.Vertices.data());
    }
    glBindVertexArray(copy.Arrays);
    // Panels counts indices at the end of the triangle list. With 36 indices, 6 of them for
    // panels, WithoutPanels draws 0 to 30, Panels 30 to 36 and All 0 to 36.
    const size_t panels = mesh.Shape.Triangles.size() - mesh.Shape.Panels;
    const size_t begin = part == Part::Panels ? panels : 0;
    const size_t end = part == Part::WithoutPanels ? panels : mesh.Shape.Triangles.size();
    const auto corners = static_cast<GLsizei>(end - begin), times = static_cast<GLsizei>(count);
    const void* triangles = At(begin * sizeof(uint32_t));
    // The base instance is added when the card fetches instance attributes, so the pointers set
    // for instance 0 in the constructor can stay.
    if (startsAnywhere_) {
        glDrawElementsInstancedBaseInstance(GL_TRIANGLES, corners, GL_UNSIGNED_INT, triangles, times,
                                            static_cast<GLuint>(first));
        return;
    }
    // Arrays that point elsewhere for each draw call are slower, and drivers may compile the shader anew for them.
    glBindBuffer(GL_ARRAY_BUFFER, instances);
    PointAtInstances(first);
    glDrawElementsInstanced(GL_TRIANGLES, corners, GL_UNSIGNED_INT, triangles, times);
}

void CardMeshes::ForgetTheDead() {
    std::erase_if(copies_, [](const auto& copy) { return copy.second.Of.expired(); });
}

// Sums what was noted at upload. Sending vertices again reuses their store and adds nothing.
size_t CardMeshes::Bytes() const {
    size_t bytes = 0;
    for (const auto& [mesh, copy] : copies_) bytes += copy.Bytes;
    return bytes;
}

}  // namespace engine
