// What players own for its own sake, what they wear, and what they gamble with.
#include "engine/render/Mesh.h"

namespace engine {

namespace {

// Builds small things to own or carry, and a dress form, from simple shapes that sink into each
// other. Each function fills its own builder and hands the mesh over with Take; colour, surface
// and place hold until they are set again. The dress form is split into stand, top and legs, three
// meshes around one origin whose heights have to fit each other.
const Color Gold = Rgb(0xC9962B), Black = Rgb(0x1D2024), Silver = Rgb(0x9CA3AB);

Mesh GoldBar() {
    MeshBuilder build;
    build.SetColor(Gold, Surface::Paint);
    build.Block({0, 0, 0}, {0.2f, 0.09f}, {0, 0.055f, 0}, {0.17f, 0.065f});
    build.Block({0, 0.055f, 0}, {0.12f, 0.04f}, {0, 0.058f, 0}, {0.115f, 0.035f});
    return build.Take();
}

Mesh Football() {
    MeshBuilder build;
    constexpr float Radius = 0.12f;
    build.SetColor(Rgb(0xE8E6E0));
    build.Ball({0, Radius, 0}, Vec3(Radius));
    build.SetColor(Black);
    // The corners of an icosahedron.
    for (int i = 0; i < 12; ++i) {
        // One corner at each pole and a ring of five on either side of the equator, at 26.57
        // degrees, the arc tangent of a half.
        const float pitch = i == 0 ? 90 : i == 11 ? -90 : i < 6 ? 26.57f : -26.57f;
        // The rings are turned by half a step against each other: i = 1 stands at 72 degrees, i =
        // 6 at 432 + 36, which is 108.
        const float yaw = 72 * static_cast<float>(i) + (i < 6 ? 0 : 36);
        const Vec3 way = FromEuler({pitch, yaw, 0}) * Forward;
        // The black fields are flat, so they begin inside the ball: 0.114 out and 0.036 aside puts
        // their inner corners 0.1195 from the middle, just below the 0.12 of the ball. Begun
        // further out, their edges would float.
        build.Cylinder(Up * Radius + way * (Radius * 0.95f), Up * Radius + way * (Radius * 1.008f), 0.036f, 5);
    }
    return build.Take();
}

Mesh TeddyBear() {
    MeshBuilder build;
    build.SetColor(Rgb(0x8A5A34));
    build.Ball({0, 0.13f, 0}, {0.09f, 0.11f, 0.08f});
    build.Ball({0, 0.29f, 0}, {0.078f, 0.072f, 0.07f});
    for (const float side : {-1.0f, 1.0f}) {
        build.Ball({0.06f * side, 0.35f, 0}, {0.03f, 0.03f, 0.016f});
        build.Ball({0.1f * side, 0.17f, 0.035f}, {0.032f, 0.065f, 0.035f});
        build.Ball({0.065f * side, 0.045f, 0.085f}, {0.04f, 0.042f, 0.07f});
    }
    build.SetColor(Rgb(0xD2AE80));
    build.Ball({0, 0.13f, 0.03f}, {0.06f, 0.08f, 0.056f});
    build.Ball({0, 0.275f, 0.056f}, {0.034f, 0.027f, 0.027f});
    build.SetColor(Black);
    build.Ball({0, 0.284f, 0.082f}, {0.011f, 0.008f, 0.006f});
    for (const float side : {-1.0f, 1.0f}) build.Ball({0.03f * side, 0.31f, 0.06f}, Vec3(0.009f));
    return build.Take();
}

Mesh PhotoCamera() {
    MeshBuilder build;
    build.SetColor(Black);
    build.Box({0, 0.06f, 0}, {0.2f, 0.09f, 0.07f});
    build.SetColor(Silver, Surface::Paint);
    build.Box({0, 0.112f, 0}, {0.2f, 0.022f, 0.07f});
    build.Block({0, 0.123f, 0}, {0.07f, 0.06f}, {0, 0.15f, 0}, {0.045f, 0.045f});
    build.Cylinder({0.07f, 0.12f, 0}, {0.07f, 0.135f, 0}, 0.014f, 10);
    build.SetColor(Black);
    build.Cylinder({0, 0.065f, 0.03f}, {0, 0.065f, 0.095f}, 0.046f, 18, 0.043f);
    build.SetColor(Silver, Surface::Paint);
    // Has to be wider than the barrel to show, which has narrowed to about 0.044 here.
    build.Cylinder({0, 0.065f, 0.075f}, {0, 0.065f, 0.08f}, 0.0465f, 18);
    build.SetColor(Rgb(0x2F4A6B), Surface::Glass);
    build.Cylinder({0, 0.065f, 0.095f}, {0, 0.065f, 0.097f}, 0.034f, 18);
    return build.Take();
}

// An open box, and what is in it.
Mesh Rounds() {
    MeshBuilder build;
    build.SetColor(Rgb(0x5E6B3A));
    build.Box({0, 0.035f, 0}, {0.18f, 0.07f, 0.12f});
    build.SetColor(Rgb(0xC9B98A));
    build.Box({0, 0.04f, 0.061f}, {0.1f, 0.035f, 0.002f});
    for (int i = 0; i < 15; ++i) {
        // Five columns by three rows. The division of whole numbers gives the row, so i = 7 is
        // column 2 of row 1, right in the middle. The box is solid, and the rounds stand on its
        // top at 0.07.
        const Vec3 place(-0.068f + 0.034f * static_cast<float>(i % 5), 0.07f, -0.035f + 0.035f * static_cast<float>(i / 5));
        build.SetColor(Gold, Surface::Paint);
        build.Cylinder(place, place + Up * 0.035f, 0.0135f, 8);
        build.SetColor(Rgb(0x9A5A34), Surface::Paint);
        build.Cylinder(place + Up * 0.035f, place + Up * 0.058f, 0.012f, 8, 0.003f);
    }
    return build.Take();
}

Mesh Rocket() {
    MeshBuilder build;
    const auto at = [](float along) { return Vec3(0, 0.055f, along); };
    build.SetColor(Rgb(0x4E5A38));
    build.Cylinder(at(-0.06f), at(0.1f), 0.045f, 14);
    build.Cylinder(at(0.1f), at(0.2f), 0.045f, 14, 0.012f);
    build.Cylinder(at(-0.2f), at(-0.06f), 0.02f, 10);
    build.SetColor(Rgb(0xC2A02C));
    build.Cylinder(at(0.06f), at(0.08f), 0.0455f, 14);
    build.SetColor(Black);
    // Each board passes through the tube and shows on both sides, so two of them make four fins.
    for (const float turn : {45.0f, 135.0f}) {
        build.SetPlace(at(-0.17f), AngleAxis(turn, Forward));
        build.Box(Zero, {0.12f, 0.004f, 0.06f});
    }
    return build.Take();
}

// From the beach: ribs that spread from the hinge.
Mesh Shell() {
    MeshBuilder build;
    // An odd number puts the middle rib straight ahead: 17 * (4 - 4) = 0 degrees.
    constexpr int Ribs = 9;
    for (int rib = 0; rib < Ribs; ++rib) {
        const float angle = 17 * (static_cast<float>(rib) - (Ribs - 1) / 2.0f), length = 0.13f - 0.00012f * angle * angle / 4;
        build.SetColor(rib % 2 ? Rgb(0xD89A7E) : Rgb(0xE9C7AC));
        // The turn on the right is applied first: each rib is raised by 14 degrees, then swung
        // around the hinge. The other way round, the whole fan would be tilted as one flat sheet.
        build.SetPlace({0, 0.012f, -0.05f}, AngleAxis(angle, Up) * AngleAxis(-14, Right));
        build.Cylinder(Zero, {0, 0, length}, 0.006f, 7, 0.019f);
        build.Ball({0, 0, length}, Vec3(0.019f));
    }
    // Back to the axes of the mesh, or the hinge would be moved and turned with the last rib.
    build.SetPlace(Zero);
    build.Ball({0, 0.012f, -0.055f}, {0.034f, 0.014f, 0.016f});
    return build.Take();
}

// Clothes on a stand. Both parts take the tint, so each is a renderer of its own.
Mesh DressFormTop() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Cloth);
    // Each block begins with the size that the one below ended with, such as 0.34 by 0.19 at 0.84
    // m, so the seams close.
    build.Block({0, 0.62f, 0}, {0.3f, 0.17f}, {0, 0.84f, 0}, {0.34f, 0.19f});
    build.Block({0, 0.84f, 0}, {0.34f, 0.19f}, {0, 1.06f, 0}, {0.42f, 0.18f});
    build.Block({0, 1.06f, 0}, {0.42f, 0.18f}, {0, 1.13f, 0}, {0.2f, 0.13f});
    for (const float side : {-1.0f, 1.0f}) {
        build.Cylinder({0.18f * side, 1.05f, 0}, {0.29f * side, 0.86f, 0.02f}, 0.068f, 10, 0.06f);
        build.Cylinder({0.29f * side, 0.86f, 0.02f}, {0.3f * side, 0.64f, 0.07f}, 0.06f, 10, 0.05f);
    }
    return build.Take();
}
Mesh DressFormLegs() {
    MeshBuilder build;
    build.SetColor(Rgb(0xFFFFFF), Surface::Cloth);
    // Reaches up to 0.63, 1 cm into the top, so no gap shows between the two meshes at the waist.
    build.Block({0, 0.48f, 0}, {0.31f, 0.18f}, {0, 0.63f, 0}, {0.29f, 0.165f});
    for (const float side : {-1.0f, 1.0f})
        build.Block({0.085f * side, 0.08f, 0}, {0.12f, 0.13f}, {0.078f * side, 0.5f, 0}, {0.15f, 0.175f});
    return build.Take();
}
Mesh DressForm() {
    MeshBuilder build;
    build.SetColor(Rgb(0x6B4A2E));
    build.Cylinder({0, 0, 0}, {0, 0.025f, 0}, 0.15f, 16);
    // Ends at 0.5, inside the hips that begin at 0.48, so the clothes hide its end.
    build.Cylinder({0, 0, 0}, {0, 0.5f, 0}, 0.014f, 6);
    build.Ball({0, 1.17f, 0}, {0.05f, 0.06f, 0.05f});
    return build.Take();
}

MESH("GoldBar", GoldBar);
MESH("Football", Football);
MESH("TeddyBear", TeddyBear);
MESH("PhotoCamera", PhotoCamera);
MESH("Rounds", Rounds);
MESH("Rocket", Rocket);
MESH("Shell", Shell);
MESH("DressForm", DressForm);
MESH("DressForm/top", DressFormTop);
MESH("DressForm/legs", DressFormLegs);

}  // namespace

}  // namespace engine
