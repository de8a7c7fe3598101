// Cars that people get into: hollow, with doors that open, and fine enough to be dented.
#include "engine/things/CarParts.h"

namespace engine {

using namespace car_parts;

namespace {

// Builds the meshes of a saloon with real openings for its doors, and of what belongs to it: a
// police version, doors, a steering wheel, a wreck and a loose wheel. AddOpenSaloon puts hull,
// cabin, inside, ends and wheels into one builder for both cars, and Fine then cuts the finished
// mesh small enough to bend. Body, doors and wreck take their lengths from the same z constants,
// so openings and doors move together.
constexpr Color Leather = Rgb(0x8C6B4A), Lining = Rgb(0x4A4D52);
constexpr float Floor = 0.26f, DoorSill = 0.94f;                       // y
// The front door comes out 0.93 + 0.24 = 1.17 m long, the rear one 1.2 - 0.24 = 0.96 m.
constexpr float FrontDoor = 0.93f, Middle = -0.24f, RearDoor = -1.2f;  // z, from door to door

// Cuts long edges in half until none is left. Both sides of an edge do the same, so no gaps open in a dent.
Mesh Fine(const Mesh& coarse) {
    constexpr float Longest = 0.42f;  // metres
    Mesh fine = coarse;
    // The old vertices stay where they are and new ones are added behind them, so the indices in
    // the open list remain valid. The list is a stack of whole triples; its size has to be a
    // multiple of three.
    std::vector<uint32_t> open = std::exchange(fine.Triangles, {});
    fine.Panels = 0;  // a dent bends them, too
    while (!open.empty()) {
        const size_t first = open.size() - 3;
        std::array<uint32_t, 3> corner{open[first], open[first + 1], open[first + 2]};
        open.resize(first);
        const auto length = [&](size_t edge) {
            return Distance(fine.Vertices[corner[edge]].Position, fine.Vertices[corner[(edge + 1) % 3]].Position);
        };
        // Wheels aside, a triangle is kept only when its longest edge is short enough. So whatever
        // the order, an edge that two triangles share ends up cut at the same places: 1.7 m goes
        // to 0.85, to 0.425 and, still above 0.42, to 0.2125 m.
        const size_t edge = std::ranges::max(std::array<size_t, 3>{0, 1, 2}, {}, length);
        const uint32_t a = corner[edge], b = corner[(edge + 1) % 3], c = corner[(edge + 2) % 3];
        const Surface surface = fine.Vertices[a].Surface;
        if (length(edge) <= Longest || surface == Surface::Wheel || surface == Surface::SteeredWheel) {
            fine.Triangles.insert(fine.Triangles.end(), corner.begin(), corner.end());
            continue;
        }
        const auto middle = static_cast<uint32_t>(fine.Vertices.size());
        // A copy, since push_back may move the vertices. All but the position comes from one end,
        // and each neighbour adds a middle of its own, so a dent has to move vertices at the same
        // place alike.
        MeshVertex between = fine.Vertices[a];
        between.Position = (between.Position + fine.Vertices[b].Position) * 0.5f;  // the same from both ends
        fine.Vertices.push_back(between);
        open.insert(open.end(), {a, middle, c, middle, b, c});
    }
    return fine;
}

void AddSeat(MeshBuilder& build, const Vec3& hips, float width) {
    build.SetColor(Leather, Surface::Cloth);
    build.Box(hips + Vec3(0, -0.13f, 0.1f), {width, 0.14f, 0.5f});
    build.Block(hips + Vec3(0, -0.1f, -0.19f), {width, 0.14f}, hips + Vec3(0, 0.55f, -0.32f), {width * 0.85f, 0.1f});
}

// Leaves the builder on the leather of the seats, so what is added next must not count on the
// colour.
void AddInside(MeshBuilder& build) {
    constexpr float Hips = Floor + 0.19f;
    build.SetColor(Lining);
    build.Box({0, 0.8f, 0.72f}, {1.6f, 0.26f, 0.4f});  // the dashboard
    build.Box({0, Floor + 0.03f, (FrontDoor + RearDoor) / 2}, {1.5f, 0.02f, FrontDoor - RearDoor});
    for (const float side : {-0.38f, 0.38f}) AddSeat(build, {side, Hips, -0.05f}, 0.5f);
    AddSeat(build, {0, Hips, -0.9f}, 1.4f);
}

void AddOpenSaloon(MeshBuilder& build) {
    build.SetColor(Paint, Surface::Paint);
    AddHull(build, {{-2.28f, 1.62f, 0.34f, 0.86f}, {-2.1f, 1.74f, 0.26f, 0.95f}, {RearDoor, 1.8f, 0.24f, 0.97f}});
    AddHull(build, {{FrontDoor, 1.8f, 0.24f, 0.93f}, {1.9f, 1.74f, 0.26f, 0.78f}, {2.28f, 1.56f, 0.32f, 0.64f}});
    // Between the doors the hull is just this strip, 6 cm high; above it the sides stay open.
    AddHull(build, {{RearDoor, 1.8f, 0.22f, Floor + 0.02f}, {FrontDoor, 1.8f, 0.22f, Floor + 0.02f}});
    for (const float side : {-0.86f, 0.86f}) build.Box({side, 0.6f, Middle}, {0.06f, 0.68f, 0.07f});
    AddCabin(build, {-1.8f, -1.2f, 0.2f, 1.05f, 0.93f, 1.45f, 1.62f, 1.24f, /*HasSideWindows=*/false}, {Middle});
    AddInside(build);
    AddEnds(build, -2.28f, 2.26f, 1.7f, 0.58f);
    AddWheels(build, 0.33f, 1.82f, {-1.36f, 1.38f});
}

Mesh OpenSaloon() {
    MeshBuilder build;
    AddOpenSaloon(build);
    return Fine(build.Take());
}
MESH("OpenSaloon", OpenSaloon);

// What flashes are meshes of their own.
Mesh OpenPoliceCar() {
    constexpr float Roof = 1.5f, Bar = -0.5f;
    MeshBuilder build;
    AddOpenSaloon(build);
    build.SetColor(Trim);
    build.Box({0, Roof + 0.01f, Bar}, {1.16f, 0.05f, 0.2f});
    build.Box({0, Roof + 0.06f, Bar}, {0.16f, 0.1f, 0.2f});
    build.SetColor(Rgb(0x5A1216), Surface::Glass);
    build.Box({-0.32f, Roof + 0.07f, Bar}, {0.46f, 0.09f, 0.17f});
    build.SetColor(Rgb(0x122A66), Surface::Glass);
    build.Box({0.32f, Roof + 0.07f, Bar}, {0.46f, 0.09f, 0.17f});
    return Fine(build.Take());
}
MESH("OpenPoliceCar", OpenPoliceCar);

// It lies behind its hinge, and fits both sides.
Mesh Door(float length) {
    constexpr float Low = Floor + 0.02f, Thick = 0.05f, Gap = 0.012f;
    MeshBuilder build;
    build.SetColor(Paint, Surface::Paint);
    // The hinge is at z = 0 but the heights are those of the car, so a door is placed at y = 0.
    // Gap leaves 6 mm free at each end.
    build.Box({0, (Low + DoorSill) / 2, -length / 2}, {Thick, DoorSill - Low, length - Gap});
    build.SetColor(Rim);
    for (const float side : {-1.0f, 1.0f}) build.Box({side * Thick * 0.6f, 0.78f, 0.14f - length}, {0.02f, 0.03f, 0.14f});
    return Fine(build.Take());
}
Mesh FrontDoorOfSaloon() { return Door(FrontDoor - Middle); }
Mesh RearDoorOfSaloon() { return Door(Middle - RearDoor); }
MESH("SaloonDoor/front", FrontDoorOfSaloon);
MESH("SaloonDoor/rear", RearDoorOfSaloon);

// Its axle is the z axis.
Mesh SteeringWheel() {
    // Has to be even: only then does the spoke from at(0) to at(Pieces / 2) cross the middle.
    constexpr int Pieces = 14;
    constexpr float Radius = 0.19f;
    MeshBuilder build;
    build.SetColor(Rgb(0x17181A));
    const auto at = [](int piece) {
        const float angle = 2 * Pi * static_cast<float>(piece) / Pieces;
        return Vec3(std::cos(angle), std::sin(angle), 0) * Radius;
    };
    for (int i = 0; i < Pieces; ++i) build.Cylinder(at(i), at(i + 1), 0.015f, 5);
    build.Cylinder(at(0), at(Pieces / 2), 0.014f, 4);
    build.Cylinder({0, 0, 0}, {0, -Radius, 0}, 0.014f, 4);
    build.Cylinder({0, 0, -0.02f}, {0, 0, 0.3f}, 0.035f, 6);
    return build.Take();
}
MESH("SteeringWheel", SteeringWheel);

// Burnt out, without wheels and doors.
Mesh SaloonWreck() {
    constexpr Color Soot = Rgb(0x1B1917), Rust = Rgb(0x3A261C);
    MeshBuilder build;
    build.SetColor(Soot);
    // Without wheels the body lies lower: the rib at the rear door begins at 0.08 m instead of
    // 0.24.
    AddHull(build, {{-2.2f, 1.6f, 0.16f, 0.7f}, {-2.0f, 1.72f, 0.1f, 0.82f}, {RearDoor, 1.78f, 0.08f, 0.84f}});
    AddHull(build, {{FrontDoor, 1.78f, 0.08f, 0.78f}, {1.8f, 1.6f, 0.1f, 0.52f}, {2.1f, 1.4f, 0.16f, 0.44f}});
    build.Box({0, 0.12f, (FrontDoor + RearDoor) / 2}, {1.7f, 0.08f, FrontDoor - RearDoor});
    build.SetColor(Rust);
    for (const float side : {-1.0f, 1.0f}) {
        build.Cylinder({side * 0.78f, 0.78f, 1}, {side * 0.6f, 1.2f, 0.25f}, 0.04f, 4);
        build.Cylinder({side * 0.78f, 0.84f, -1.7f}, {side * 0.6f, 1.26f, -1.1f}, 0.05f, 4);
        build.Cylinder({side * 0.8f, 0.12f, Middle}, {side * 0.6f, 1.22f, Middle}, 0.04f, 4);
    }
    // The underside of the roof reaches from z = -1.2 to 0.3, far enough to take in the upper ends
    // of all the posts.
    build.Block({0, 1.2f, -0.45f}, {1.24f, 1.5f}, {0, 1.25f, -0.5f}, {1.1f, 1.36f});
    for (const float seat : {-0.38f, 0.38f}) build.Block({seat, 0.2f, -0.1f}, {0.5f, 0.5f}, {seat, 0.8f, -0.35f}, {0.4f, 0.1f});
    return Fine(build.Take());
}
MESH("SaloonWreck", SaloonWreck);

// Its axle is the x axis.
Mesh LooseWheel() {
    MeshBuilder build;
    build.SetColor(Tyre);
    build.Cylinder({-0.12f, 0, 0}, {0.12f, 0, 0}, 0.33f, 12);
    build.SetColor(Rim);
    // 5 mm longer than the tyre at each end, or the faces of the rim would lie in those of the
    // tyre.
    build.Cylinder({-0.125f, 0, 0}, {0.125f, 0, 0}, 0.18f, 8);
    return build.Take();
}
MESH("LooseWheel", LooseWheel);

}  // namespace

}  // namespace engine
