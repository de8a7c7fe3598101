// What characters hold. The origin lies in the palm, z leads along the barrel and y to the sights.
#include "engine/render/Material.h"
#include "engine/render/Mesh.h"

namespace engine {

namespace {

const Color Steel = Rgb(0x2A2E35), BrightSteel = Rgb(0x5B626B), Walnut = Rgb(0x5E3A22), DarkWalnut = Rgb(0x452A19);

// A bar whose ends may differ, from z to z; x, y and size are those of its section.
void Bar(MeshBuilder& build, float from, Vec2 fromSize, float to, Vec2 toSize, float height) {
    build.SetPlace({0, height, 0}, AngleAxis(90, Right));  // the block's up is now forward
    build.Block({0, from, 0}, fromSize, {0, to, 0}, toSize);
    build.SetPlace(Zero);
}

// A grip that the hand closes on, leaning back below the frame.
void PistolGrip(MeshBuilder& build, const Vec3& top, float length, float lean, Vec2 size) {
    build.SetPlace(top, AngleAxis(lean, Right));
    build.Block({0, -length, 0}, size * Vec2(1.1f, 1.25f), {0, -length * 0.45f, 0}, size);
    build.Block({0, -length * 0.45f, 0}, size, {0, 0, 0}, size * Vec2(0.85f, 1.05f));
    build.SetPlace(Zero);
}

// Half a ring below the frame, which the trigger hangs in.
void TriggerGuard(MeshBuilder& build, const Vec3& middle, float radius) {
    constexpr int Pieces = 6;
    const auto at = [&](int piece) {
        const float angle = Pi * static_cast<float>(piece) / Pieces;
        return middle + Vec3(0, -std::sin(angle), std::cos(angle)) * radius;
    };
    for (int piece = 0; piece < Pieces; ++piece) build.Cylinder(at(piece), at(piece + 1), 0.0028f, 4);
    build.Box(middle + Vec3(0, -radius * 0.4f, -radius * 0.1f), {0.004f, radius * 0.8f, 0.005f});
}

constexpr float BoreHeight = 0.062f;  // above the palm

Mesh Revolver() {
    MeshBuilder build;
    build.SetColor(Steel, Surface::Paint);
    const auto bore = [](float z, float up = 0) { return Vec3(0, BoreHeight + up, z); };
    build.Cylinder(bore(0.074f), bore(0.19f), 0.0085f, 10, 0.0078f);
    Bar(build, 0.074f, {0.009f, 0.014f}, 0.185f, {0.007f, 0.008f}, BoreHeight - 0.012f);  // the rod's shroud
    Bar(build, 0.07f, {0.006f, 0.004f}, 0.19f, {0.004f, 0.003f}, BoreHeight + 0.0095f);   // the rib
    build.Block(bore(0.182f, 0.01f), {0.003f, 0.012f}, bore(0.184f, 0.0195f), {0.003f, 0.006f});
    // The frame around the cylinder, and the hammer.
    Bar(build, 0.012f, {0.016f, 0.007f}, 0.08f, {0.016f, 0.007f}, BoreHeight + 0.0175f);
    Bar(build, 0.0f, {0.017f, 0.012f}, 0.08f, {0.016f, 0.012f}, BoreHeight - 0.023f);
    build.Box(bore(0.075f, -0.003f), {0.016f, 0.046f, 0.012f});
    build.Block(bore(0.004f, -0.034f), {0.018f, 0.034f}, bore(0.014f, 0.02f), {0.016f, 0.012f});
    build.SetPlace(bore(-0.004f, 0.016f), AngleAxis(-35, Right));
    build.Block({0, -0.012f, 0}, {0.007f, 0.01f}, {0, 0.014f, 0}, {0.008f, 0.006f});
    build.SetPlace(Zero);
    TriggerGuard(build, bore(0.042f, -0.03f), 0.02f);
    build.SetColor(BrightSteel, Surface::Paint);
    build.Cylinder(bore(0.021f, -0.002f), bore(0.067f, -0.002f), 0.0185f, 12, 0.0178f);
    build.SetColor(Rgb(0x14161A));
    for (int chamber = 0; chamber < 6; ++chamber) {
        const Vec3 around = AngleAxis(60.0f * static_cast<float>(chamber) + 30, Forward) * Up * 0.0187f;
        build.Cylinder(bore(0.034f, -0.002f) + around, bore(0.0675f, -0.002f) + around, 0.0028f, 5);  // flutes
    }
    build.Cylinder(bore(0.1895f), bore(0.1908f), 0.0052f, 8);  // the muzzle's mouth
    build.SetColor(Walnut, Surface::Plain);
    PistolGrip(build, {0, 0.042f, 0.0f}, 0.098f, 17, {0.026f, 0.034f});
    return build.Take();
}

// Flat, with a slide over the barrel.
Mesh Pistol() {
    MeshBuilder build;
    build.SetColor(Steel, Surface::Paint);
    const auto bore = [](float z, float up = 0) { return Vec3(0, BoreHeight + up, z); };
    Bar(build, -0.025f, {0.026f, 0.03f}, 0.165f, {0.024f, 0.028f}, BoreHeight);
    Bar(build, -0.01f, {0.022f, 0.016f}, 0.15f, {0.02f, 0.014f}, BoreHeight - 0.022f);
    build.Box(bore(0.157f, 0.017f), {0.004f, 0.006f, 0.008f});
    build.Box(bore(-0.015f, 0.017f), {0.014f, 0.006f, 0.01f});
    TriggerGuard(build, bore(0.042f, -0.029f), 0.02f);
    build.SetColor(BrightSteel, Surface::Paint);
    build.Box(bore(0.07f, 0.004f) + Right * 0.0115f, {0.004f, 0.014f, 0.04f});  // where shells leave
    build.SetColor(Rgb(0x14161A));
    for (int groove = 0; groove < 5; ++groove)
        build.Box(bore(-0.018f + 0.007f * static_cast<float>(groove)), {0.0268f, 0.022f, 0.0025f});
    build.Cylinder(bore(0.164f), bore(0.1662f), 0.0075f, 8);
    build.SetColor(DarkWalnut, Surface::Plain);
    PistolGrip(build, {0, 0.045f, 0}, 0.11f, 13, {0.028f, 0.04f});
    return build.Take();
}

// A drum below, a ribbed barrel and a slotted brake at its end. The left hand holds the wood below the barrel.
Mesh TommyGun() {
    MeshBuilder build;
    build.SetColor(Steel, Surface::Paint);
    const auto bore = [](float z, float up = 0) { return Vec3(0, BoreHeight + up, z); };
    Bar(build, -0.075f, {0.036f, 0.05f}, 0.2f, {0.038f, 0.052f}, BoreHeight - 0.002f);
    Bar(build, -0.07f, {0.026f, 0.022f}, 0.1f, {0.03f, 0.024f}, BoreHeight - 0.036f);  // the trigger's frame
    build.Cylinder(bore(0.2f), bore(0.5f), 0.0095f, 10, 0.0085f);
    build.Cylinder(bore(0.49f), bore(0.54f), 0.0135f, 10);
    for (int rib = 0; rib < 11; ++rib) {
        const float z = 0.21f + 0.0125f * static_cast<float>(rib);
        build.Cylinder(bore(z), bore(z + 0.0055f), 0.0165f - 0.0002f * static_cast<float>(rib), 10);
    }
    build.Block(bore(0.528f, 0.012f), {0.003f, 0.016f}, bore(0.53f, 0.026f), {0.003f, 0.006f});
    build.Box(bore(-0.045f, 0.032f), {0.014f, 0.018f, 0.02f});  // rear sight
    TriggerGuard(build, {0, BoreHeight - 0.046f, 0.052f}, 0.023f);
    // The drum: rounds lie in it along the barrel.
    build.Cylinder({0, -0.018f, 0.112f}, {0, -0.018f, 0.166f}, 0.076f, 20);
    build.SetColor(BrightSteel, Surface::Paint);
    build.Cylinder(bore(0.06f, 0.024f), bore(0.06f, 0.037f), 0.007f, 8);  // the bolt's knob
    build.Cylinder({0, -0.018f, 0.166f}, {0, -0.018f, 0.17f}, 0.06f, 20, 0.055f);
    build.Cylinder({0, -0.018f, 0.168f}, {0, -0.018f, 0.176f}, 0.012f, 8);
    build.SetColor(Rgb(0x14161A));
    build.Cylinder(bore(0.5395f), bore(0.5412f), 0.0075f, 8);
    for (const float z : {0.5f, 0.51f, 0.52f}) build.Box(bore(z, 0.0115f), {0.018f, 0.0055f, 0.004f});  // the brake's slots
    build.Box(bore(0.1f, 0.004f) + Right * 0.0185f, {0.003f, 0.016f, 0.05f});                           // where shells leave
    build.SetColor(Walnut, Surface::Plain);
    PistolGrip(build, {0, 0.03f, -0.004f}, 0.09f, 15, {0.03f, 0.036f});
    Bar(build, 0.2f, {0.036f, 0.026f}, 0.37f, {0.03f, 0.022f}, BoreHeight - 0.028f);  // the fore-end
    build.SetColor(DarkWalnut, Surface::Plain);
    build.SetPlace(bore(-0.07f, -0.012f), AngleAxis(-98, Right));  // the stock drops towards the shoulder
    build.Block({0, 0.165f, 0}, {0.036f, 0.1f}, {0, 0, 0}, {0.03f, 0.044f});
    return build.Take();
}

// A long barrel in wood, and a curved magazine. Hands hold it as they hold the tommy gun.
Mesh Rifle() {
    MeshBuilder build;
    build.SetColor(Steel, Surface::Paint);
    const auto bore = [](float z, float up = 0) { return Vec3(0, BoreHeight + up, z); };
    Bar(build, -0.08f, {0.03f, 0.042f}, 0.2f, {0.03f, 0.046f}, BoreHeight - 0.004f);
    Bar(build, -0.05f, {0.022f, 0.02f}, 0.07f, {0.024f, 0.02f}, BoreHeight - 0.032f);  // the trigger's frame
    build.Cylinder(bore(0.2f), bore(0.66f), 0.0088f, 10, 0.0076f);
    build.Cylinder(bore(0.2f, 0.02f), bore(0.44f, 0.02f), 0.0065f, 8);  // the gas tube
    build.Cylinder(bore(0.63f), bore(0.69f), 0.011f, 10);               // the flash hider
    build.Block(bore(0.6f, 0.008f), {0.004f, 0.014f}, bore(0.602f, 0.036f), {0.003f, 0.005f});
    build.Box(bore(0.17f, 0.028f), {0.016f, 0.014f, 0.03f});  // rear sight
    TriggerGuard(build, {0, BoreHeight - 0.042f, 0.045f}, 0.021f);
    build.SetPlace({0, 0.04f, 0.135f}, AngleAxis(-8, Right));
    build.Block({0, -0.08f, 0}, {0.02f, 0.05f}, {0, 0, 0}, {0.021f, 0.052f});
    build.SetPlace({0, -0.038f, 0.146f}, AngleAxis(-22, Right));
    build.Block({0, -0.085f, 0}, {0.02f, 0.046f}, {0, 0.004f, 0}, {0.02f, 0.05f});
    build.SetPlace(Zero);
    build.SetColor(BrightSteel, Surface::Paint);
    build.Cylinder(bore(0.06f, 0.006f) + Right * 0.014f, bore(0.06f, 0.006f) + Right * 0.04f, 0.0045f, 8);  // the bolt's handle
    build.SetColor(Rgb(0x14161A));
    build.Cylinder(bore(0.6895f), bore(0.6912f), 0.006f, 8);
    build.Box(bore(0.1f, 0.006f) + Right * 0.0152f, {0.002f, 0.014f, 0.055f});  // where shells leave
    build.SetColor(Walnut, Surface::Plain);
    PistolGrip(build, {0, 0.032f, -0.004f}, 0.092f, 15, {0.028f, 0.035f});
    Bar(build, 0.2f, {0.036f, 0.034f}, 0.43f, {0.03f, 0.026f}, BoreHeight - 0.016f);  // the fore-end
    build.SetColor(DarkWalnut, Surface::Plain);
    build.SetPlace(bore(-0.07f, -0.01f), AngleAxis(-96, Right));
    build.Block({0, 0.2f, 0}, {0.034f, 0.115f}, {0, 0, 0}, {0.028f, 0.042f});
    build.SetPlace(Zero);
    return build.Take();
}

// A tube that rests on the shoulder, with a cone where the rocket leaves and a funnel behind.
Mesh RocketLauncher() {
    MeshBuilder build;
    build.SetColor(Rgb(0x46503A), Surface::Plain);
    const auto bore = [](float z, float up = 0) { return Vec3(0, BoreHeight + 0.03f + up, z); };
    build.Cylinder(bore(-0.42f), bore(0.5f), 0.042f, 14);
    build.Cylinder(bore(-0.5f), bore(-0.42f), 0.07f, 14, 0.042f);
    build.Cylinder(bore(0.5f), bore(0.53f), 0.048f, 14);
    build.SetColor(Steel, Surface::Paint);
    for (const float z : {-0.25f, 0.12f, 0.36f}) build.Cylinder(bore(z), bore(z + 0.025f), 0.045f, 14);
    build.Box(bore(0.2f, 0.065f), {0.01f, 0.05f, 0.014f});  // the sights
    build.Box(bore(0.44f, 0.06f), {0.006f, 0.04f, 0.008f});
    TriggerGuard(build, {0, BoreHeight - 0.022f, 0.045f}, 0.022f);
    build.SetColor(Rgb(0x14161A));
    build.Cylinder(bore(0.529f), bore(0.5312f), 0.036f, 12);
    build.Cylinder(bore(-0.5012f), bore(-0.499f), 0.06f, 12);
    build.SetColor(Walnut, Surface::Plain);
    PistolGrip(build, {0, 0.05f, 0}, 0.1f, 12, {0.028f, 0.036f});
    PistolGrip(build, {0, 0.05f, 0.3f}, 0.09f, 0, {0.028f, 0.034f});
    return build.Take();
}

// Some paces away a few boxes do.
Mesh FarRevolver() {
    MeshBuilder build;
    build.SetColor(Steel);
    build.Box({0, BoreHeight, 0.095f}, {0.018f, 0.03f, 0.19f});
    build.SetColor(Walnut);
    build.Box({0, 0, -0.012f}, {0.024f, 0.09f, 0.035f});
    return build.Take();
}
Mesh FarTommyGun() {
    MeshBuilder build;
    build.SetColor(Steel);
    build.Box({0, BoreHeight, 0.06f}, {0.036f, 0.05f, 0.28f});
    build.Box({0, BoreHeight, 0.37f}, {0.02f, 0.024f, 0.34f});
    build.Box({0, -0.018f, 0.14f}, {0.13f, 0.14f, 0.055f});
    build.SetColor(Walnut);
    build.Box({0, 0.03f, -0.15f}, {0.034f, 0.08f, 0.17f});
    build.Box({0, 0.03f, 0.28f}, {0.034f, 0.026f, 0.17f});
    return build.Take();
}

Mesh FarRifle() {
    MeshBuilder build;
    build.SetColor(Steel);
    build.Box({0, BoreHeight, 0.06f}, {0.03f, 0.044f, 0.28f});
    build.Box({0, BoreHeight, 0.44f}, {0.017f, 0.02f, 0.48f});
    build.Box({0, -0.03f, 0.15f}, {0.02f, 0.15f, 0.05f});
    build.SetColor(Walnut);
    build.Box({0, 0.035f, -0.17f}, {0.032f, 0.08f, 0.2f});
    build.Box({0, BoreHeight - 0.016f, 0.31f}, {0.034f, 0.03f, 0.23f});
    return build.Take();
}

// A bullet that is an entity, seen by its tracer.
Mesh Tracer() {
    MeshBuilder build;
    build.Cylinder({0, 0, -1.1f}, {0, 0, 0.1f}, 0.003f, 5, 0.014f);
    return build.Take();
}
MATERIAL("Tracer", {.Tint = Rgb(0xFFC850), .Glow = 1, .Blending = Blend::SeeThrough});  // so it throws no shadow

MESH("Tracer", Tracer);
MESH("Revolver", Revolver);
MESH("Revolver/far", FarRevolver);
MESH("Pistol", Pistol);
MESH("TommyGun", TommyGun);
MESH("TommyGun/far", FarTommyGun);
MESH("Rifle", Rifle);
MESH("Rifle/far", FarRifle);
MESH("RocketLauncher", RocketLauncher);

}  // namespace

}  // namespace engine
