// The meshes that simple things are put together from.
#include "engine/render/Mesh.h"

namespace engine {

namespace {

constexpr float Half = 0.5f;

// One upright square for each of the turns, as far from the middle as `depth` says.
Mesh Sides(std::initializer_list<Vec3> turns, float depth) {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Cloth);  // the sun would dazzle in a wide, flat face
    for (const Vec3& turn : turns) {
        build.SetPlace(Zero, FromEuler(turn));
        build.TexturedQuad({-Half, -Half, -depth}, {-Half, Half, -depth}, {Half, Half, -depth}, {Half, -Half, -depth});
    }
    return build.Take();
}

// A point of an outline that is turned about y: x is its distance from the axis.
struct Rib {
    Vec2 At, Normal;
};

// The outline goes from the top down. A texture is wrapped around it once.
Mesh Lathe(const std::vector<Rib>& ribs) {
    constexpr uint32_t Around = 24;
    const float top = ribs.front().At.y, height = top - ribs.back().At.y;
    Mesh mesh;
    for (const Rib& rib : ribs) {
        for (uint32_t i = 0; i <= Around; ++i) {
            const float share = static_cast<float>(i) / Around;
            const Vec3 out(-std::sin(2 * Pi * share), 0, std::cos(2 * Pi * share));
            mesh.Vertices.push_back({.Position = out * rib.At.x + Up * rib.At.y,
                                     .Normal = PackNormal(out * rib.Normal.x + Up * rib.Normal.y),
                                     .Surface = Surface::Paint,
                                     .Color = {255, 255, 255, 255},
                                     .Detail = Zero});
            mesh.TexturePoints.emplace_back(share, (top - rib.At.y) / height);
        }
    }
    for (uint32_t rib = 0; rib + 1 < ribs.size(); ++rib) {
        for (uint32_t i = 0; i < Around; ++i) {
            const uint32_t a = rib * (Around + 1) + i, below = a + Around + 1;
            mesh.Triangles.insert(mesh.Triangles.end(), {a, a + 1, below, below, a + 1, below + 1});
        }
    }
    return mesh;
}

// Two half balls whose middles are `apart`.
Mesh Pill(float apart) {
    constexpr int Rows = 12;
    std::vector<Rib> ribs;
    for (int row = 0; row <= Rows; ++row) {
        const float angle = Pi * static_cast<float>(row) / Rows;
        const Vec2 normal(std::sin(angle), std::cos(angle));
        if (row <= Rows / 2) ribs.push_back({normal * Half + Vec2(0, apart / 2), normal});
        if (row > Rows / 2 || (row == Rows / 2 && apart > 0)) ribs.push_back({normal * Half - Vec2(0, apart / 2), normal});
    }
    return Lathe(ribs);
}

Mesh Box() { return Sides({{0, 0, 0}, {0, 90, 0}, {0, 180, 0}, {0, 270, 0}, {90, 0, 0}, {270, 0, 0}}, Half); }
Mesh Square() { return Sides({{0, 0, 0}, {0, 180, 0}}, 0); }
Mesh Sphere() { return Pill(0); }
Mesh Capsule() { return Pill(1); }
Mesh Cylinder() {
    constexpr Vec2 Above{0, 1}, Outwards{1, 0}, Below{0, -1};
    return Lathe({{{0, 1}, Above},
                  {{Half, 1}, Above},
                  {{Half, 1}, Outwards},
                  {{Half, -1}, Outwards},
                  {{Half, -1}, Below},
                  {{0, -1}, Below}});
}

MESH("Box", Box);
MESH("Square", Square);
MESH("Sphere", Sphere);
MESH("Capsule", Capsule);
MESH("Cylinder", Cylinder);

}  // namespace

}  // namespace engine
