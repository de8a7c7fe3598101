/*
 * For each car model, a line is drawn sideways through the place of a head, and the triangles it
 * meets are gathered by surface. It has to meet exactly two, one pane on either side, and no
 * bodywork.
 */
#include "city/City.h"
#include "engine/render/Mesh.h"

#include <gtest/gtest.h>

namespace city {
namespace {

// Seen from the side.
bool Covers(const Mesh& mesh, size_t firstCorner, const Vec3& point) {
    const auto at = [&](size_t i) { return mesh.Vertices[mesh.Triangles[firstCorner + i % 3]].Position - point; };
    // Only y and z matter here. Equal signs mean that the point is inside, whichever way the
    // triangle winds; a zero, on an edge, counts as outside.
    const float a = Cross(at(0), at(1)).x, b = Cross(at(1), at(2)).x, c = Cross(at(2), at(3)).x;
    return std::min({a, b, c}) > 0 || std::max({a, b, c}) < 0;
}

TEST(CarModels, HaveOnlyPanesBesideThoseWhoSitInThem) {
    const std::pair<const char*, Vec3> heads[] = {
        {"Saloon", {0, 1.2f, 0}},    {"Taxi", {0, 1.2f, 0}},      {"Estate", {0, 1.2f, 0}},
        {"Hatchback", {0, 1.2f, 0}}, {"Pickup", {0, 1.5f, 0.3f}}, {"Van", {0, 1.7f, 1.3f}},
        {"Lorry", {0, 2.1f, 3.1f}},  {"Bus", {0, 1.9f, 4.5f}},    {"Bus", {0, 1.9f, -2.8f}}};
    for (const auto& [model, head] : heads) {
        const Mesh& mesh = Meshes::Find(MeshNamed(model))->Shape;
        std::vector<Surface> met;
        for (size_t corner = 0; corner < mesh.Triangles.size(); corner += 3) {
            if (Covers(mesh, corner, head)) met.push_back(mesh.Vertices[mesh.Triangles[corner]].Surface);
        }
        EXPECT_EQ(met, std::vector(2, Surface::Pane)) << model;
    }
}

}  // namespace
}  // namespace city
