// An aeroplane for two with its propeller behind them, so that the nose is free for a gun. It stands on y = 0 and looks along
// z. What moves are meshes of their own, each around its hinge.
#include "engine/things/CarParts.h"

namespace engine {

using namespace car_parts;

namespace {

constexpr Color Metal = Rgb(0x8D9399), Dark = Rgb(0x24272B), Tip = Rgb(0xE9E6DC);
// The booms, the fins on them and both ends of the tailplane use it, so they stay joined when it
// changes. The propeller has to fit between: a boom is at most 0.3 wide, so its inner side is at
// 1.4 or more, and the blades reach about 1.1.
constexpr float Boom = 1.55f;  // x of the two that carry the tail
constexpr float Sill = 1.5f;   // y of the cockpit's edge

// A wing across its way: from its leading edge backwards.
struct Section {
    Vec3 Front;
    // Thickness is the whole of it: six tenths lie on the side of `up` and four tenths on the
    // other.
    float Length, Thickness;
};

// From one section to the next. `up` is the way in which it is thick.
void AddWing(MeshBuilder& build, const Section& from, const Section& to, const Vec3& up) {
    // Four corners: leading edge, thickest place on the side of `up`, trailing edge, thickest
    // place on the other side. A Length of 1.7 and a Thickness of 0.2 put the thickest place 0.51
    // behind the leading edge, 0.12 above it and 0.08 below.
    const auto outline = [&](const Section& at) {
        const Vec3 thickest = at.Front - Forward * (at.Length * 0.3f);
        return std::array{at.Front, thickest + up * (at.Thickness * 0.6f), at.Front - Forward * at.Length,
                          thickest - up * (at.Thickness * 0.4f)};
    };
    const auto a = outline(from), b = outline(to);
    // A point within the wing, from which a face can tell which way is out.
    const Vec3 middle = (a[1] + a[3] + b[1] + b[3]) / 4.0f;
    // Reverses the corners where their normal would point towards the middle. So the same code
    // serves left and right wings, fins that are thick along x, and both end faces, whose corners
    // come in opposite orders.
    const auto face = [&](const Vec3& p, const Vec3& q, const Vec3& r, const Vec3& s) {
        const bool looksOut = Dot(Cross(q - p, r - p), (p + q + r + s) / 4.0f - middle) > 0;
        looksOut ? build.Quad(p, q, r, s) : build.Quad(s, r, q, p);
    };
    for (size_t i = 0; i < a.size(); ++i) face(a[i], a[(i + 1) % 4], b[(i + 1) % 4], b[i]);
    face(a[0], a[1], a[2], a[3]);
    face(b[0], b[1], b[2], b[3]);
}

// Body and booms without wings, shared with the wreck. The colour stays set for what the caller
// adds next, but the place goes back to zero.
void AddBody(MeshBuilder& build, const Color& color, Surface surface) {
    build.SetColor(color, surface);
    // Two ribs only 0.08 apart drop the top from 1.9 to the sill: that is the wall behind the
    // cockpit. From there the top stays level up to z = 2.1, then slopes down to the nose.
    AddHull(build, {{-1.7f, 0.66f, 1.16f, 1.84f, 0.4f},
                    {-1.2f, 1.04f, 0.98f, 2.05f, 0.6f},
                    {-0.5f, 1.16f, 0.88f, 1.9f, 0.66f},
                    {-0.42f, 1.16f, 0.88f, Sill},
                    {2.1f, 1.08f, 0.86f, Sill, 0.9f},
                    {3.1f, 0.8f, 0.9f, 1.36f, 0.5f},
                    {3.8f, 0.44f, 0.98f, 1.18f, 0.26f}});
    for (const float side : {-1.0f, 1.0f}) {
        build.SetPlace({side * Boom, 0, 0});
        AddHull(build, {{-4.9f, 0.12f, 1.02f, 1.16f},
                        {-4, 0.18f, 0.98f, 1.18f},
                        {-0.9f, 0.3f, 0.88f, 1.22f},
                        {0.6f, 0.3f, 0.88f, 1.2f},
                        {1.15f, 0.1f, 1, 1.1f}});
    }
    build.SetPlace(Zero);
}

// The inner piece takes the colour that the caller has set, and the tip leaves its own behind, so
// the caller has to set the paint again. Both pieces share the section `outer` and so meet without
// a gap.
void AddWings(MeshBuilder& build, float side) {
    constexpr float Outer = 3.7f;
    // The root is at x = 0.45, inside the body, whose half width there is about 0.56, so no gap
    // opens between them.
    const Section root{{side * 0.45f, 1, 0.8f}, 1.7f, 0.2f}, outer{{side * Outer, 1.14f, 0.56f}, 1.24f, 0.14f};
    const Section tip{{side * 4.35f, 1.17f, 0.36f}, 0.9f, 0.08f};
    AddWing(build, root, outer, Up);
    build.SetColor(Tip);
    AddWing(build, outer, tip, Up);
}

Mesh Aeroplane() {
    MeshBuilder build;
    AddBody(build, Paint, Surface::Paint);
    for (const float side : {-1.0f, 1.0f}) {
        build.SetColor(Paint, Surface::Paint);
        AddWings(build, side);
        build.SetColor(Paint, Surface::Paint);
        // A fin. 3.95 + 1 and 4.35 + 0.6 both give 4.95, so its trailing edge stands upright while
        // the leading edge slopes back.
        AddWing(build, {{side * Boom, 1.05f, -3.95f}, 1, 0.1f}, {{side * Boom, 2.3f, -4.35f}, 0.6f, 0.06f}, Right);
        build.SetColor(Dark);  // what holds the rockets, and the exhausts
        build.Box({side * 2.6f, 0.94f, 0}, {0.07f, 0.2f, 0.6f});
        build.Cylinder({side * 0.5f, 1.6f, -1.2f}, {side * 0.62f, 1.62f, -1.55f}, 0.07f, 6);
    }
    build.SetColor(Paint, Surface::Paint);
    // The tailplane, from boom to boom, 0.1 below the tops of the fins.
    AddWing(build, {{-Boom, 2.2f, -4.25f}, 0.65f, 0.07f}, {{Boom, 2.2f, -4.25f}, 0.65f, 0.07f}, Up);
    build.SetColor(Dark);
    build.Cylinder({0, 1.08f, 3.5f}, {0, 1.08f, 3.9f}, 0.13f, 8);                        // the gun's mount
    build.Block({0, Sill, 2.2f}, {0.7f, 0.3f}, {0, Sill + 0.16f, 2.12f}, {0.6f, 0.1f});  // instruments
    build.SetColor(Rgb(0x3A3F36), Surface::Cloth);
    for (const float seat : {0.02f, 1.12f})
        build.Block({0, Sill, seat - 0.12f}, {0.5f, 0.1f}, {0, 2.02f, seat - 0.2f}, {0.4f, 0.08f});
    return build.Take();
}
MESH("Aeroplane", Aeroplane);

// It opens about its right edge.
Mesh AeroplaneCanopy() {
    constexpr float Half = 0.45f;
    MeshBuilder build;
    // Moves the hull by half its width: x runs from -0.9 to 0, and the right edge lies at the
    // hinge.
    build.SetPlace({-Half, 0, 0});
    build.SetColor(Window, Surface::Pane);
    AddHull(build, {{-0.46f, 0.8f, 0, 0.38f, 0.4f},
                    {0.1f, 2 * Half, 0, 0.68f, 0.46f},
                    {1.5f, 2 * Half, 0, 0.68f, 0.46f},
                    {2.3f, 0.66f, 0, 0.1f, 0.4f}});
    build.SetColor(Paint, Surface::Paint);
    // Hoops where the hull keeps one cross-section, so the same corners fit at each z. Their tops
    // are at 0.69, just above the pane's 0.68.
    for (const float z : {0.1f, 0.8f, 1.5f}) {
        build.Cylinder({-Half, 0.1f, z}, {-0.23f, 0.69f, z}, 0.022f, 4);
        build.Cylinder({Half, 0.1f, z}, {0.23f, 0.69f, z}, 0.022f, 4);
        build.Cylinder({-0.23f, 0.69f, z}, {0.23f, 0.69f, z}, 0.022f, 4);
    }
    return build.Take();
}
MESH("AeroplaneCanopy", AeroplaneCanopy);

// Ailerons, elevators and brakes are a metre wide, and a rudder is a metre high; scale them.
Mesh AeroplaneFlap() {
    MeshBuilder build;
    build.SetColor(Paint, Surface::Paint);
    // Its width is spread evenly about x = 0, so scaling it keeps the middle in place. The leading
    // edge is 0.02 ahead of the hinge.
    AddWing(build, {{-0.5f, 0, 0.02f}, 0.36f, 0.05f}, {{0.5f, 0, 0.02f}, 0.36f, 0.05f}, Up);
    return build.Take();
}
MESH("AeroplaneFlap", AeroplaneFlap);
Mesh AeroplaneRudder() {
    MeshBuilder build;
    build.SetColor(Paint, Surface::Paint);
    // It starts at y = 0, so a scaled rudder grows upwards from its foot.
    AddWing(build, {{0, 0, 0.04f}, 0.44f, 0.06f}, {{0, 1, 0.04f}, 0.34f, 0.04f}, Right);
    return build.Take();
}
MESH("AeroplaneRudder", AeroplaneRudder);

// It turns about the y axis.
Mesh AeroplanePropeller() {
    constexpr int Blades = 4;
    constexpr float Radius = 1.1f;
    MeshBuilder build;
    for (int i = 0; i < Blades; ++i) {
        build.SetPlace(Zero, AngleAxis(360.0f / Blades * static_cast<float>(i), Up));
        build.SetColor(Dark);
        // The lower face lies 0.06 further along z than the upper one, which gives the blade its
        // slant.
        build.Block({Radius / 2, -0.03f, 0.03f}, {Radius * 0.9f, 0.12f}, {Radius / 2, 0.03f, -0.03f}, {Radius * 0.9f, 0.12f});
        build.SetColor(Rgb(0xE2B33A));
        // The coloured end is centred at 1.045 and is 0.1 long, so it ends at 1.095, just within
        // Radius.
        build.Box({Radius * 0.95f, 0, 0}, {0.1f, 0.05f, 0.13f});
    }
    build.SetPlace(Zero);
    build.SetColor(Metal);
    build.Cylinder({0, -0.14f, 0}, {0, 0.3f, 0}, 0.17f, 10, 0.03f);
    return build.Take();
}
MESH("AeroplanePropeller", AeroplanePropeller);
// The same while one can't follow it.
Mesh AeroplanePropellerBlur() {
    MeshBuilder build;
    build.SetColor(Rgb(0x9BA1A6), Surface::Pane);
    // A thin disc slightly wider than the blades. The hub after it has the same measures as
    // theirs, so it doesn't jump when one mesh replaces the other.
    build.Cylinder({0, -0.01f, 0}, {0, 0.01f, 0}, 1.12f, 28);
    build.SetColor(Metal);
    build.Cylinder({0, -0.14f, 0}, {0, 0.3f, 0}, 0.17f, 10, 0.03f);
    return build.Take();
}
MESH("AeroplanePropellerBlur", AeroplanePropellerBlur);

// Hangs from its hinge, down to the ground.
Mesh AeroplaneLeg() {
    // The hinge has to be Length + Radius = 0.95 above the ground for the wheel to touch it.
    constexpr float Length = 0.71f, Radius = 0.24f;
    MeshBuilder build;
    build.SetColor(Metal);
    build.Cylinder({0, 0.1f, 0}, {0, -Length, 0}, 0.045f, 6);
    build.SetColor(Tyre);
    build.Cylinder({-0.09f, -Length, 0}, {0.09f, -Length, 0}, Radius, 12);
    build.SetColor(Rim);
    // It stands out of the tyre by 0.005 on either side; otherwise it would be hidden inside.
    build.Cylinder({-0.095f, -Length, 0}, {0.095f, -Length, 0}, Radius / 2, 8);
    return build.Take();
}
MESH("AeroplaneLeg", AeroplaneLeg);

// Six barrels that turn about the z axis.
Mesh RotaryGun() {
    constexpr int Barrels = 6;
    constexpr float Length = 0.85f, Radius = 0.07f;
    MeshBuilder build;
    build.SetColor(Dark);
    for (int i = 0; i < Barrels; ++i) {
        const Vec3 side = AngleAxis(360.0f / Barrels * static_cast<float>(i), Forward) * Vec3(Radius, 0, 0);
        build.Cylinder(side, side + Forward * Length, 0.024f, 5);
    }
    build.SetColor(Metal);
    // Rings around the bundle: their radius is about 0.102, and the barrels reach 0.07 + 0.024 =
    // 0.094.
    for (const float z : {0.3f, 0.78f}) build.Cylinder(Forward * z, Forward * (z + 0.04f), Radius * 1.45f, 8);
    return build.Take();
}
MESH("RotaryGun", RotaryGun);

Mesh AeroplaneRocket() {
    MeshBuilder build;
    build.SetColor(Rgb(0x4A5138));
    build.Cylinder({0, 0, -0.6f}, {0, 0, 0.45f}, 0.08f, 8);
    // Two plates that pass through the body, a quarter turn apart, make four fins.
    for (const float turn : {45.0f, 135.0f}) {
        build.SetPlace(Zero, AngleAxis(turn, Forward));
        build.Box({0, 0, -0.5f}, {0.36f, 0.015f, 0.2f});
    }
    build.SetPlace(Zero);
    build.SetColor(Rgb(0xB5262B));
    build.Cylinder({0, 0, 0.45f}, {0, 0, 0.7f}, 0.08f, 8, 0.01f);
    return build.Take();
}
MESH("AeroplaneRocket", AeroplaneRocket);

// Burnt out, on its belly, with one wing.
Mesh AeroplaneWreck() {
    constexpr Color Soot = Rgb(0x1B1917), Rust = Rgb(0x3A261C);
    MeshBuilder build;
    // The wings and the fin below set no colour of their own: they take the soot from here.
    AddBody(build, Soot, Surface::Plain);
    AddWing(build, {{-0.45f, 1, 0.8f}, 1.7f, 0.2f}, {{-3.7f, 0.7f, 0.5f}, 1.2f, 0.12f}, Up);
    // The right wing is a stump that ends at x = 1.9, while the left one reaches 3.7 and sags from
    // 1 to 0.7.
    AddWing(build, {{0.45f, 1, 0.8f}, 1.7f, 0.2f}, {{1.9f, 1.05f, 0.3f}, 1, 0.16f}, Up);
    AddWing(build, {{Boom, 1.05f, -3.95f}, 1, 0.1f}, {{Boom, 1.9f, -4.3f}, 0.6f, 0.06f}, Right);
    build.SetColor(Rust);
    for (const float z : {-0.3f, 0.7f, 1.8f}) build.Cylinder({0.45f, Sill, z}, {0.1f, Sill + 0.5f, z - 0.1f}, 0.03f, 4);
    return build.Take();
}
MESH("AeroplaneWreck", AeroplaneWreck);
Mesh AeroplaneWreckWing() {
    MeshBuilder build;
    build.SetColor(Rgb(0x1B1917));
    AddWing(build, {{-1.1f, 0, 0.5f}, 1.3f, 0.16f}, {{1.1f, 0, 0.3f}, 0.9f, 0.08f}, Up);
    return build.Take();
}
MESH("AeroplaneWreckWing", AeroplaneWreckWing);

}  // namespace

}  // namespace engine
