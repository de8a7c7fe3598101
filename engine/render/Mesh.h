#pragma once

#include "engine/render/MeshComponents.h"
#include "engine/render/Rgb.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace engine {

// What a piece of a mesh is made of. Shaders.h says what that looks like.
enum class Surface : uint8_t {
    Plain,
    Paint,      // takes the tint of the instance, and gleams
    Glass,      // mirrors the sky
    Lamp,       // shines by itself
    TailLight,  // shines while the instance brakes
    Wheel,      // turns about its axle. Detail: the axle's middle
    SteeredWheel,
    Wall,  // takes the tint, and has windows. Detail: how many from the wall's corner to here, floors up to here, and its
           // WallLook
    Asphalt,
    Grass,
    Leaves,
    Cloth,  // takes the tint, and is matt
    Pane,   // glass that an instance can make see-through
    Water,  // mirrors the sky on small waves
};

// Shops fill the ground floor, unless it says otherwise.
enum class WallLook : uint8_t { Windows, Bands, NarrowWindows, WithoutShops, Blank };

struct MeshVertex {
    Vec3 Position;
    std::array<int8_t, 3> Normal;  // 127 is 1
    engine::Surface Surface;
    std::array<uint8_t, 4> Color;
    Vec3 Detail;  // what its surface says, or else the way to here from the middle of a post or a line
};
static_assert(sizeof(MeshVertex) == 32);
std::array<int8_t, 3> PackNormal(const Vec3& normal);

// A bone of a skinned mesh, and where it lay in the mesh's own space when the vertices were made: its bind pose.
struct MeshBone {
    std::string Name;
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;
};

struct Mesh {
    std::vector<MeshVertex> Vertices;
    std::vector<uint32_t> Triangles;  // three indexes each, clockwise seen from the front
    size_t Panels = 0;                // so many of these, at the end, belong to panels: see MeshBuilder
    int Decal = 0;                    // above 0: lies flat on what is below, like paint on a road; higher ones cover lower ones
    std::vector<Vec2> TexturePoints;  // one for each vertex, or none; 0, 0 is a texture's upper left corner
    // Of a skinned mesh, parents first. A vertex's Detail then holds the indexes of two bones, and the share of the second.
    std::vector<MeshBone> Bones;
};

// Puts a mesh together from simple shapes. Everything that follows gets the colour that was set last.
//
//   MeshBuilder build;
//   build.SetColor(Rgb(0x303030));
//   build.Box({0, 1.5f, 0}, {0.12f, 3, 0.12f});
//   return build.Take();
class MeshBuilder {
public:
    void SetColor(const Color& color, Surface surface = Surface::Plain);
    void SetDetail(const Vec3& detail) { detail_ = detail; }
    // Shapes that follow are turned and then moved.
    void SetPlace(const Vec3& position, const Quat& rotation = Identity);

    void Triangle(const Vec3& a, const Vec3& b, const Vec3& c);
    // Corners in turn, clockwise seen from the front. `details` are those of the corners.
    void Quad(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d);
    void Quad(const std::array<Vec3, 4>& corners, const std::array<Vec3, 4>& details);
    // A quad that shows a whole texture, upright when it begins at the lower left corner.
    void TexturedQuad(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d);
    // An upright rectangle that is flush with a wall: a door, its frame. Such pieces are drawn last, one over the other, and
    // don't break into dashes where they are thin.
    void Panel(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& d);
    void Box(const Vec3& center, const Vec3& size);
    // From a lower rectangle to an upper one, both level; their sizes are along x and z.
    void Block(const Vec3& bottom, Vec2 bottomSize, const Vec3& top, Vec2 topSize);
    // The same without its underside.
    void Hood(const Vec3& bottom, Vec2 bottomSize, const Vec3& top, Vec2 topSize);
    // The area inside an outline of x and z, level, seen from above or from below.
    void Floor(std::span<const Vec2> outline, float height);
    void Ceiling(std::span<const Vec2> outline, float height);
    void Cylinder(const Vec3& from, const Vec3& to, float radius, int sides, float endRadius = -1);
    // A round lump with soft shading; `uneven` pushes its points in and out by that share.
    void Ball(const Vec3& center, const Vec3& radius, float uneven = 0, uint32_t seed = 1);
    // All of another mesh, in its own colours.
    void Copy(const Mesh& mesh, const Vec3& position, const Quat& rotation, float scale);

    bool IsEmpty() const { return mesh_.Triangles.empty() && panels_.empty(); }
    Mesh Take(int decal = 0);

private:
    uint32_t Vertex(const Vec3& position, const Vec3& normal, const Vec3& detail);
    void Level(std::span<const Vec2> outline, float height, bool fromAbove);

    Mesh mesh_;
    std::vector<uint32_t> panels_;  // their triangles
    std::array<uint8_t, 4> color_{255, 255, 255, 255};
    Surface surface_ = Surface::Plain;
    Vec3 detail_{0, 0, 0};
    Vec3 position_{0, 0, 0};
    Quat rotation_ = Identity;
};

// Where the size and the whereabouts of a mesh are known without its points: a box along the axes, and a ball.
struct MeshBounds {
    Vec3 Center{0, 0, 0};
    float Radius = 0;
    Vec3 Size{0, 0, 0};
};
MeshBounds BoundsOf(const Mesh& mesh);

// All meshes there are, by name. Any .cpp file may name some, which are made when first seen:
//
//   MESH("Lamp", MakeLamp);                                   // Mesh MakeLamp()
//   MESH("Lamp/far", MakeFarLamp);                            // where it is small
//   MESH("Lamp/tiny", MakeTinyLamp);                          // where it is only a few pixels large
//
// The engine names "Box" and "Sphere" (1 m), "Capsule" and "Cylinder" (2 m high, 1 m wide) and "Square" (1 m, upright, seen
// from both sides). They lie around their origin, take paint and have texture coordinates.
class Meshes {
public:
    // Copies share one, on the graphics card too, until their vertices are moved.
    struct Entry : std::enable_shared_from_this<Entry> {
        Mesh Shape;
        MeshBounds Bounds;
        uint64_t Version = 0;   // counts how often the vertices were moved
        uint32_t Surfaces = 0;  // a bit for each that it has
        bool IsSlim = false;    // posts or lines, which become thinner than a pixel

        // Simpler versions, for whoever is so far away that the error in metres is too small to be seen. Made when first drawn.
        static constexpr int Steps = 4;
        static constexpr float StepErrors[Steps] = {0.01f, 0.02f, 0.03f, 0.08f};  // as shares of the radius
        struct Simpler;
        std::shared_ptr<Simpler> Simple;

        bool Has(Surface surface) const { return Surfaces >> static_cast<int>(surface) & 1; }
        bool IsLamp() const { return Surfaces == 1u << static_cast<int>(Surface::Lamp); }  // and nothing around it
    };
    // Null, after one line in the log, when nobody has named it. Stays where it is until it is removed or changed.
    // While a list is being filled, any thread may ask.
    static const Entry* Find(MeshId id);
    struct Looks {
        const Entry *Near = nullptr, *Far = nullptr, *Tiny = nullptr;
        std::array<const Entry*, Entry::Steps> Between{};  // null where nothing would be simpler
    };
    static Looks LooksOf(MeshId id);  // without a word when there is none
    // From now on no frame waits until simpler versions are made. As long as a mesh has none, it is drawn in full.
    static void SimplifyAside();
    static bool Has(MeshId id);
    static void Add(MeshId id, Mesh mesh);  // in place of the one before
    static void Remove(MeshId id);
    static std::shared_ptr<const Entry> Unnamed(Mesh mesh);  // see Scenery
    // Gives every vertex a new position, and works out normals and bounds anew. Copies made before keep the old shape.
    // Throws std::invalid_argument when there is no such mesh or the count is wrong.
    static void MoveVertices(MeshId id, std::span<const Vec3> positions);

    struct Named {
        Named(std::string_view name, std::function<Mesh()> make);
    };
};

// A mesh with an id of its own, for as long as this lives. It costs next to nothing until its vertices are moved.
class MeshCopy {
public:
    explicit MeshCopy(MeshId original);
    MeshId Id() const { return id_; }
    MeshId Original() const { return original_; }

private:
    MeshId id_, original_;
    std::shared_ptr<void> registration_;
};

#define MESH(name, make) static const ::engine::Meshes::Named meshOf##make(name, make)

}  // namespace engine
