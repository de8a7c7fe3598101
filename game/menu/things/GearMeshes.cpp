// What the loadout offers besides the weapons of engine/things, for its pictures. All lie along z, with y up.
#include "engine/render/Mesh.h"
#include "game/Game.h"

namespace game {

namespace {

const Color Steel = Rgb(0x2A2E35), BrightSteel = Rgb(0x7C848E), Walnut = Rgb(0x6B4226), Leather = Rgb(0x3B2A20);

// A bar from z to z around a height.
void Bar(MeshBuilder& build, float from, float to, float height, Vec2 size) {
    // Needs from below to: the Shotgun's -0.09 to 0.14 gives a middle of 0.025 and a length of
    // 0.23.
    build.Box({0, height, (from + to) / 2}, {size.x, size.y, to - from});
}

// Hangs from its top, 15% larger at the lower end. A positive lean swings that end to the back:
// 0.1 m at 14 degrees ends 24 mm behind the top. It keeps the caller's colour, while Stock and
// Trigger set their own, so callers must set a colour again after those two.
void Grip(MeshBuilder& build, const Vec3& top, float length, float lean, Vec2 size) {
    build.SetPlace(top, AngleAxis(lean, Right));
    build.Block({0, -length, 0}, size * 1.15f, {0, 0, 0}, size);
    build.SetPlace(Zero);
}

// A stock that drops towards the shoulder.
void Stock(MeshBuilder& build, float from, float length, float height) {
    build.SetColor(Walnut);
    // Turning y by -90 degrees about Right points it backwards, and the other 7 lower the far end:
    // the Shotgun's 0.3 m drop by 0.3 * sin(7) = 37 mm. The first end of the block is thus the one
    // at the shoulder, the larger one.
    build.SetPlace({0, height, from}, AngleAxis(-97, Right));
    build.Block({0, length, 0}, {0.04f, 0.12f}, {0, 0, 0}, {0.034f, 0.045f});
    build.SetPlace(Zero);
}

// The front post ends about at the given height, and the bar of the guard lies 35 mm below it.
// Callers choose a height inside the body, 6 to 17.5 mm above its underside, so that no gap shows
// at the top.
void Trigger(MeshBuilder& build, float z, float height) {
    build.SetColor(Steel, Surface::Paint);
    build.Box({0, height - 0.035f, z}, {0.006f, 0.006f, 0.07f});
    build.Box({0, height - 0.018f, z + 0.033f}, {0.006f, 0.035f, 0.006f});
    build.Box({0, height - 0.016f, z}, {0.005f, 0.026f, 0.006f});
}

Mesh Shotgun() {
    MeshBuilder build;
    Stock(build, -0.08f, 0.3f, 0.04f);
    Trigger(build, 0, 0.03f);
    build.SetColor(Steel, Surface::Paint);
    Bar(build, -0.09f, 0.14f, 0.045f, {0.04f, 0.065f});
    for (const float x : {-0.014f, 0.014f}) build.Cylinder({x, 0.06f, 0.13f}, {x, 0.06f, 0.78f}, 0.0135f, 12);
    build.SetColor(Walnut);
    Bar(build, 0.14f, 0.4f, 0.032f, {0.05f, 0.032f});
    build.SetColor(BrightSteel, Surface::Paint);
    build.Ball({0, 0.08f, 0.76f}, Vec3(0.005f));
    return build.Take();
}

Mesh HuntingRifle() {
    MeshBuilder build;
    Stock(build, -0.1f, 0.32f, 0.035f);
    Trigger(build, 0, 0.02f);
    build.SetColor(Walnut);
    Bar(build, -0.12f, 0.42f, 0.03f, {0.042f, 0.045f});
    build.SetColor(Steel, Surface::Paint);
    build.Cylinder({0, 0.06f, -0.08f}, {0, 0.06f, 0.2f}, 0.018f, 12);
    // The last number is the radius at the second end; without it a cylinder keeps its first one.
    build.Cylinder({0, 0.06f, 0.18f}, {0, 0.06f, 0.9f}, 0.0115f, 12, 0.0085f);
    build.Cylinder({0.018f, 0.055f, 0.01f}, {0.06f, 0.035f, -0.005f}, 0.006f, 8);
    build.Cylinder({0, 0.115f, -0.06f}, {0, 0.115f, 0.24f}, 0.017f, 14);
    build.Cylinder({0, 0.115f, 0.2f}, {0, 0.115f, 0.28f}, 0.019f, 14, 0.026f);
    build.Cylinder({0, 0.115f, -0.1f}, {0, 0.115f, -0.05f}, 0.023f, 14);
    // From 0.07 to 0.11 in height, so each mount is sunk into the receiver, whose top is at 0.078,
    // and into the tube, whose underside is at 0.098.
    for (const float z : {0.0f, 0.15f}) build.Box({0, 0.09f, z}, {0.02f, 0.04f, 0.02f});
    return build.Take();
}

Mesh Crossbow() {
    MeshBuilder build;
    Stock(build, -0.08f, 0.24f, 0.03f);
    Trigger(build, 0, 0.015f);
    build.SetColor(Walnut);
    Bar(build, -0.1f, 0.5f, 0.03f, {0.045f, 0.05f});
    build.SetColor(Steel, Surface::Paint);
    for (const float side : {-1.0f, 1.0f}) {
        build.Cylinder({0, 0.04f, 0.48f}, {side * 0.2f, 0.04f, 0.45f}, 0.014f, 8);
        build.Cylinder({side * 0.2f, 0.04f, 0.45f}, {side * 0.34f, 0.04f, 0.36f}, 0.012f, 8, 0.007f);
        // The string is drawn: both halves meet at z = 0.1, where the bolt begins. Move one and
        // the other has to follow.
        build.Cylinder({side * 0.34f, 0.045f, 0.36f}, {0, 0.06f, 0.1f}, 0.003f, 5);
    }
    build.SetColor(BrightSteel, Surface::Paint);
    build.Cylinder({0, 0.062f, 0.1f}, {0, 0.062f, 0.52f}, 0.005f, 6);
    build.Cylinder({0, 0.062f, 0.52f}, {0, 0.062f, 0.57f}, 0.011f, 6, 0.001f);
    return build.Take();
}

Mesh ServicePistol() {
    MeshBuilder build;
    build.SetColor(Steel, Surface::Paint);
    Bar(build, -0.03f, 0.16f, 0.06f, {0.026f, 0.032f});
    Bar(build, -0.015f, 0.13f, 0.036f, {0.024f, 0.018f});
    build.Cylinder({0, 0.062f, 0.15f}, {0, 0.062f, 0.165f}, 0.008f, 10);
    Trigger(build, 0.045f, 0.033f);
    build.SetColor(BrightSteel, Surface::Paint);
    // 1.5 mm wider than the slide, so it shows on both sides of it.
    Bar(build, 0.04f, 0.08f, 0.068f, {0.0275f, 0.012f});
    build.SetColor(Leather);
    Grip(build, {0, 0.032f, 0.0f}, 0.1f, 14, {0.027f, 0.042f});
    return build.Take();
}

Mesh Knife() {
    MeshBuilder build;
    build.SetColor(BrightSteel, Surface::Paint);
    // This turns y to z and z to down, so the blocks below give the length as y, and the z of
    // -0.012 at the tip lifts it by 12 mm.
    build.SetPlace({0, 0, 0}, AngleAxis(90, Right));
    build.Block({0, 0.02f, 0}, {0.004f, 0.034f}, {0, 0.14f, 0.002f}, {0.004f, 0.032f});
    build.Block({0, 0.14f, 0.002f}, {0.004f, 0.032f}, {0, 0.21f, -0.012f}, {0.001f, 0.002f});
    build.SetPlace(Zero);
    build.SetColor(Steel, Surface::Paint);
    build.Box({0, 0, 0.016f}, {0.012f, 0.056f, 0.01f});
    build.SetColor(Leather);
    build.Cylinder({0, 0, 0.012f}, {0, 0.003f, -0.1f}, 0.0135f, 10, 0.015f);
    return build.Take();
}

Mesh BaseballBat() {
    MeshBuilder build;
    build.SetColor(Rgb(0xC79A5B));
    build.Cylinder({0, 0, 0}, {0, 0, 0.35f}, 0.013f, 14, 0.017f);
    build.Cylinder({0, 0, 0.35f}, {0, 0, 0.6f}, 0.017f, 14, 0.032f);
    build.Cylinder({0, 0, 0.6f}, {0, 0, 0.82f}, 0.032f, 14);
    build.Ball({0, 0, 0.82f}, {0.032f, 0.032f, 0.014f});
    build.Ball({0, 0, 0}, {0.02f, 0.02f, 0.012f});
    build.SetColor(Rgb(0x8C2B2B));
    // Thicker than the wood below it all the way, by 2.3 mm at the start and 1.2 mm at the end,
    // else the wood would show through.
    build.Cylinder({0, 0, 0.02f}, {0, 0, 0.2f}, 0.0155f, 14, 0.0165f);
    return build.Take();
}

Mesh FirstAidKit() {
    MeshBuilder build;
    build.SetColor(Rgb(0xD8DCE0));
    build.Box({0, 0.11f, 0}, {0.34f, 0.22f, 0.12f});
    build.SetColor(Rgb(0xC23A33));
    // Deeper than the case by 6 mm, so that one box puts a bar of the cross on the front and the
    // back at once.
    for (const Vec3 size : {Vec3(0.12f, 0.04f, 0.126f), Vec3(0.04f, 0.12f, 0.126f)}) build.Box({0, 0.11f, 0}, size);
    build.Box({0, 0.235f, 0}, {0.1f, 0.015f, 0.02f});
    for (const float x : {-0.045f, 0.045f}) build.Box({x, 0.225f, 0}, {0.012f, 0.02f, 0.02f});
    return build.Take();
}

Mesh ArmourVest() {
    MeshBuilder build;
    build.SetColor(Rgb(0x38424D));
    build.Block({0, 0, 0}, {0.36f, 0.2f}, {0, 0.34f, 0}, {0.4f, 0.22f});
    // The two leave 14 cm for the neck: 0.13 - 0.06 = 0.07 on each side. The factor 0.85 moves
    // their upper ends inwards.
    for (const float x : {-0.13f, 0.13f}) build.Block({x, 0.34f, 0}, {0.12f, 0.22f}, {x * 0.85f, 0.48f, 0}, {0.08f, 0.14f});
    build.SetColor(Rgb(0x2A323B));
    for (const float x : {-0.1f, 0.0f, 0.1f}) build.Box({x, 0.1f, 0.115f}, {0.085f, 0.12f, 0.035f});
    build.Box({0, 0.25f, 0.115f}, {0.28f, 0.07f, 0.015f});
    return build.Take();
}

Mesh HandGrenade() {
    MeshBuilder build;
    build.SetColor(Rgb(0x4B5A36));
    build.Ball({0, 0.05f, 0}, {0.035f, 0.048f, 0.035f});
    build.SetColor(Rgb(0x3D4A2C));
    for (const float height : {0.03f, 0.05f, 0.07f}) build.Cylinder({0, height, 0}, {0, height + 0.004f, 0}, 0.0355f, 20);
    build.SetColor(BrightSteel, Surface::Paint);
    build.Cylinder({0, 0.09f, 0}, {0, 0.112f, 0}, 0.012f, 12);
    // Swings the lower end of the lever outwards. No reset follows, as the mesh is taken next; a
    // part added below would need SetPlace(Zero).
    build.SetPlace({0.014f, 0.112f, 0}, AngleAxis(14, Forward));
    build.Box({0, -0.03f, 0}, {0.004f, 0.075f, 0.014f});
    return build.Take();
}

Mesh SmokeCan() {
    MeshBuilder build;
    build.SetColor(Rgb(0x5E6770), Surface::Paint);
    build.Cylinder({0, 0, 0}, {0, 0.13f, 0}, 0.03f, 24);
    build.SetColor(Rgb(0xD98E2B));
    build.Cylinder({0, 0.075f, 0}, {0, 0.1f, 0}, 0.0305f, 24);
    build.SetColor(BrightSteel, Surface::Paint);
    build.Cylinder({0, 0.13f, 0}, {0, 0.155f, 0}, 0.012f, 12);
    build.Box({0.026f, 0.12f, 0}, {0.004f, 0.08f, 0.014f});
    return build.Take();
}

Mesh Toolbox() {
    MeshBuilder build;
    build.SetColor(Rgb(0xB5382E), Surface::Paint);
    build.Box({0, 0.08f, 0}, {0.4f, 0.16f, 0.18f});
    build.Block({0, 0.16f, 0}, {0.4f, 0.18f}, {0, 0.2f, 0}, {0.36f, 0.1f});
    build.SetColor(BrightSteel, Surface::Paint);
    for (const float x : {-0.12f, 0.12f}) {
        // Lies across the seam at 0.16, from 0.13 to 0.17, and so joins case and lid.
        build.Box({x, 0.15f, 0.092f}, {0.03f, 0.04f, 0.008f});
        build.Box({x * 0.7f, 0.225f, 0}, {0.014f, 0.05f, 0.014f});
    }
    build.Cylinder({-0.1f, 0.25f, 0}, {0.1f, 0.25f, 0}, 0.011f, 12);
    return build.Take();
}

MESH("Gear/Shotgun", Shotgun);
MESH("Gear/HuntingRifle", HuntingRifle);
MESH("Gear/Crossbow", Crossbow);
MESH("Gear/ServicePistol", ServicePistol);
MESH("Gear/Knife", Knife);
MESH("Gear/BaseballBat", BaseballBat);
MESH("Gear/FirstAidKit", FirstAidKit);
MESH("Gear/ArmourVest", ArmourVest);
MESH("Gear/HandGrenade", HandGrenade);
MESH("Gear/SmokeCan", SmokeCan);
MESH("Gear/Toolbox", Toolbox);

}  // namespace

}  // namespace game
