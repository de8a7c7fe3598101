// Weapons as they lie in a grid: they are only seen from the side, with the muzzle along z.
#include "engine/render/Mesh.h"
#include "game/Game.h"

namespace game {

namespace {

// Colours shared by the models here. Gun sets them part by part, and a colour holds for whatever
// is built after it until the next SetColor.
constexpr Color Steel = Rgb(0x4A515A), DarkSteel = Rgb(0x2C3037), Wood = Rgb(0x8A5A35), Olive = Rgb(0x5F6B48);

// The defaults describe a plain rifle, and an entry of Items names only what differs. Designated
// initializers must keep the order of these fields, so moving a field means reordering the entries
// that name it. A Magazine, Scope, Stock or ForeEnd of 0 leaves that part out.
struct GunShape {
    float Body = 0.3f, Height = 0.07f;  // m
    float Barrel = 0.3f, Bore = 0.012f;
    float Stock = 0.25f;
    float Magazine = 0.14f, Lean = 12;  // how far it reaches down, and degrees
    float Scope = 0;
    float ForeEnd = 0.15f;
    Color Furniture = Wood;
    bool HasDrum = false, HasTwoLegs = false, HasWarhead = false;
};

// Puts a gun together from simple solids. The origin lies in the middle of the body's rear face:
// body and barrel run forward along z from there, the stock runs backward, and grip and magazine
// hang below.
Mesh Gun(const GunShape& gun) {
    MeshBuilder build;
    build.SetColor(Steel);
    build.Box({0, 0, gun.Body / 2}, {0.05f, gun.Height, gun.Body});
    // The z of the barrel's tip, 0.3 + 0.3 = 0.6 by default. Front sight, legs and warhead are
    // placed from it, so they follow when Body or Barrel changes.
    const float muzzle = gun.Body + gun.Barrel;
    build.SetColor(DarkSteel);
    // The barrel starts 1 cm inside the body, which leaves no gap at the joint. Bore is its
    // radius.
    build.Cylinder({0, gun.Height * 0.15f, gun.Body - 0.01f}, {0, gun.Height * 0.15f, muzzle}, gun.Bore, 10);
    // The front sight is 0.028 high and centred 0.012 above the barrel's surface, so its foot
    // sinks 2 mm into the barrel.
    build.Box({0, gun.Height * 0.15f + gun.Bore + 0.012f, muzzle - 0.02f}, {0.008f, 0.028f, 0.012f});
    build.Box({0, gun.Height / 2 + 0.01f, 0.05f}, {0.02f, 0.022f, 0.03f});
    if (gun.Magazine > 0) {
        // The place is the hinge, 1 cm inside the body's underside, and the box hangs from it. So
        // the lean swings the lower end forward while the top stays put. With Magazine 0.2 and
        // Lean 20 the lower end comes about 0.19 below the hinge and 0.07 ahead of it.
        build.SetPlace({0, -gun.Height / 2 + 0.01f, gun.Body * 0.7f}, AngleAxis(-gun.Lean, Right));
        build.Box({0, -gun.Magazine / 2, 0}, {0.03f, gun.Magazine, 0.055f});
        // Back to the gun's own axes, or the next parts would be built leaning too.
        build.SetPlace(Zero);
    }
    if (gun.HasDrum) {
        // The drum lies across the gun. Its axis is 5 cm below the body and its radius 7.5 cm, so
        // the top 2.5 cm reach into the body.
        build.Cylinder({-0.04f, -gun.Height / 2 - 0.05f, gun.Body * 0.7f}, {0.04f, -gun.Height / 2 - 0.05f, gun.Body * 0.7f},
                       0.075f, 18);
    }
    if (gun.Scope > 0) {
        // The tube begins at a fifth of the body, and its last 5 cm are wider. For the carbine,
        // with Scope 0.12, it runs from z 0.06 to 0.18 and widens at 0.13.
        const float y = gun.Height / 2 + 0.045f, from = gun.Body * 0.2f;
        build.Cylinder({0, y, from}, {0, y, from + gun.Scope}, 0.017f, 12);
        build.Cylinder({0, y, from + gun.Scope - 0.05f}, {0, y, from + gun.Scope}, 0.026f, 12);
        for (const float z : {0.25f, 0.7f}) build.Box({0, y - 0.025f, from + gun.Scope * z}, {0.012f, 0.035f, 0.018f});
    }
    if (gun.HasTwoLegs) {
        // Both legs turn about the same crosswise axis, one backward and one forward, so that they
        // show as two in a side view.
        for (const float lean : {-25.0f, 20.0f}) {
            build.SetPlace({0, 0, muzzle - 0.1f}, AngleAxis(lean, Right));
            build.Cylinder(Zero, Up * -0.2f, 0.007f, 6);
        }
        build.SetPlace(Zero);
    }
    build.SetColor(gun.Furniture);
    build.SetPlace({0, -gun.Height / 2 + 0.012f, 0.03f}, AngleAxis(18, Right));
    build.Block({0, -0.11f, 0}, {0.035f, 0.055f}, Zero, {0.035f, 0.042f});
    // The stock is built upward from its thin end and then turned by a little more than a quarter,
    // so it runs backward and slightly down. A Stock of 0.25 ends about 0.24 behind the origin and
    // 0.04 below it.
    build.SetPlace({0, 0, 0.005f}, AngleAxis(-97, Right));
    if (gun.Stock > 0) build.Block({0, gun.Stock, -0.01f}, {0.04f, 0.12f}, Zero, {0.04f, gun.Height * 0.8f});
    build.SetPlace(Zero);
    if (gun.ForeEnd > 0)
        build.Box({0, -gun.Height * 0.05f, gun.Body + gun.ForeEnd / 2}, {0.045f, gun.Height * 0.6f, gun.ForeEnd});
    if (gun.HasWarhead) {
        build.SetColor(Olive);
        // Two cones that meet at radius 0.055, 8 cm ahead of the muzzle. The last argument is the
        // radius at the far end. For the entry with a warhead the muzzle is at 0.7, so the tip
        // lies at 0.96.
        build.Cylinder({0, 0.01f, muzzle}, {0, 0.01f, muzzle + 0.08f}, 0.03f, 14, 0.055f);
        build.Cylinder({0, 0.01f, muzzle + 0.08f}, {0, 0.01f, muzzle + 0.26f}, 0.055f, 14, 0.01f);
    }
    return build.Take();
}

Mesh Knife() {
    MeshBuilder build;
    build.SetColor(Rgb(0xC6CCD2));
    // Both edges of the blade start at the guard, at z 0, but the lower one runs to 0.15 and the
    // upper one only to 0.11. That slopes the front into a point.
    build.Block({0, -0.004f, 0.075f}, {0.006f, 0.15f}, {0, 0.026f, 0.055f}, {0.003f, 0.11f});
    build.SetColor(DarkSteel);
    build.Box({0, 0.01f, -0.005f}, {0.016f, 0.05f, 0.012f});
    build.SetColor(Wood);
    build.Box({0, 0.01f, -0.065f}, {0.022f, 0.03f, 0.11f});
    return build.Take();
}

Mesh Chest() {
    MeshBuilder build;
    build.SetColor(Wood);
    build.Box({0, 0.2f, 0}, {0.5f, 0.4f, 0.8f});
    build.Block({0, 0.41f, 0}, {0.52f, 0.82f}, {0, 0.56f, 0}, {0.3f, 0.78f});
    build.SetColor(Rgb(0xC9A13B));
    // The bands stand 1 cm out from the walls and the lid, as faces in one plane would flicker.
    for (const float z : {-0.3f, 0.3f}) {
        build.Box({0, 0.2f, z}, {0.52f, 0.41f, 0.06f});
        build.Block({0, 0.41f, z}, {0.54f, 0.06f}, {0, 0.57f, z}, {0.32f, 0.06f});
    }
    for (const float x : {-0.27f, 0.27f}) build.Box({x, 0.36f, 0}, {0.02f, 0.14f, 0.1f});
    return build.Take();
}

// SampleScene refers to these models by name, so a name that changes here must change there as
// well.
const Meshes::Named Items[] = {
    {"Grid/Chest", Chest},
    {"Grid/Knife", Knife},
    {"Grid/GrenadeLauncher",
     [] { return Gun({.Body = 0.28f, .Barrel = 0.26f, .Bore = 0.034f, .Magazine = 0, .ForeEnd = 0, .HasDrum = true}); }},
    {"Grid/MachineGun",
     [] { return Gun({.Body = 0.4f, .Barrel = 0.42f, .Magazine = 0.12f, .Lean = 0, .Furniture = Olive, .HasTwoLegs = true}); }},
    {"Grid/Pistol",
     [] {
         return Gun({.Body = 0.15f,
                     .Height = 0.045f,
                     .Barrel = 0.02f,
                     .Stock = 0,
                     .Magazine = 0,
                     .ForeEnd = 0,
                     .Furniture = DarkSteel});
     }},
    {"Grid/Revolver",
     [] { return Gun({.Body = 0.09f, .Height = 0.06f, .Barrel = 0.12f, .Stock = 0, .Magazine = 0, .ForeEnd = 0}); }},
    {"Grid/AssaultRifle", [] { return Gun({.Magazine = 0.2f, .Lean = 20}); }},
    {"Grid/Carbine",
     [] { return Gun({.Barrel = 0.22f, .Magazine = 0.17f, .Lean = 5, .Scope = 0.12f, .Furniture = DarkSteel}); }},
    {"Grid/BattleRifle", [] { return Gun({.Body = 0.34f, .Barrel = 0.36f, .Magazine = 0.13f, .Lean = 0, .ForeEnd = 0.24f}); }},
    {"Grid/RocketLauncher",
     [] {
         // A Bore of 0.045 is half the Height, which makes the tube as thick as the body is high.
         return Gun({.Body = 0.5f,
                     .Height = 0.09f,
                     .Barrel = 0.5f,
                     .Bore = 0.045f,
                     .Stock = 0,
                     .Magazine = 0,
                     .Scope = 0.14f,
                     .ForeEnd = 0,
                     .Furniture = Olive});
     }},
    {"Grid/Rpg",
     [] { return Gun({.Body = 0.35f, .Height = 0.06f, .Barrel = 0.35f, .Bore = 0.024f, .Magazine = 0, .HasWarhead = true}); }},
    {"Grid/Shotgun", [] { return Gun({.Body = 0.25f, .Barrel = 0.48f, .Bore = 0.017f, .Magazine = 0, .ForeEnd = 0.2f}); }},
    {"Grid/Sniper",
     [] { return Gun({.Barrel = 0.55f, .Stock = 0.32f, .Magazine = 0.07f, .Lean = 0, .Scope = 0.26f, .ForeEnd = 0.2f}); }},
    {"Grid/HeavySniper",
     [] {
         // The longest of the guns: its muzzle is at 0.42 + 0.75 = 1.17, with a stock of 0.34
         // behind the origin.
         return Gun({.Body = 0.42f,
                     .Height = 0.08f,
                     .Barrel = 0.75f,
                     .Bore = 0.017f,
                     .Stock = 0.34f,
                     .Magazine = 0.12f,
                     .Lean = 0,
                     .Scope = 0.32f,
                     .ForeEnd = 0.1f,
                     .Furniture = Olive,
                     .HasTwoLegs = true});
     }},
    {"Grid/MilitarySniper",
     [] {
         return Gun({.Body = 0.36f,
                     .Barrel = 0.5f,
                     .Stock = 0.3f,
                     .Magazine = 0.12f,
                     .Lean = 6,
                     .Scope = 0.28f,
                     .ForeEnd = 0.22f,
                     .Furniture = DarkSteel});
     }},
    {"Grid/SubmachineGun",
     [] {
         // The magazine is as long as the body and hangs straight down, so this gun is unusually
         // tall for its length.
         return Gun({.Body = 0.24f,
                     .Barrel = 0.1f,
                     .Stock = 0.12f,
                     .Magazine = 0.24f,
                     .Lean = 0,
                     .ForeEnd = 0.05f,
                     .Furniture = DarkSteel});
     }},
};

}  // namespace

}  // namespace game
