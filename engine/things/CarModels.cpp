// The cars that drive about. They stand on y = 0 and look along z; their middle is the origin.
#include "engine/things/CarParts.h"

namespace engine {

using namespace car_parts;

namespace {

const Color Load = Rgb(0xE9E6DC);  // of a lorry

// A body, and windows below a roof: enough for some pixels.
struct FarCar {
    // Width and Length are whole, about the origin. Low and Belt are heights: the underside, and
    // the edge where the windows begin.
    float Width, Length, Low, Belt;
    // The first two are the z of the windows' foot; the roof is shorter. Roof is a height.
    float CabinBack, CabinFront, Roof;
};

// `back` should lie a little behind the body, or the lights vanish in it. For the saloon it is
// -2.3 where the body ends at -2.28; the lights are then centred at x = 0.63 on either side and go
// from y = 0.63 to 0.81.
void AddFarTailLights(MeshBuilder& build, float width, float back, float belt) {
    build.SetColor(TailLight, Surface::TailLight);
    const float low = belt * 0.7f, high = belt * 0.9f;
    for (const float x : {-0.35f, 0.35f}) {
        build.Quad({width * x - 0.2f, low, back}, {width * x - 0.2f, high, back}, {width * x + 0.2f, high, back},
                   {width * x + 0.2f, low, back});
    }
}

// Each wheel is one upright square, as high as a tyre. The two sides list their corners in
// opposite orders so that both face outwards. The axles lie evenly about the middle: the saloon's
// 4.56 * 0.3 gives 1.37, close to the -1.36 and 1.38 of the detailed one.
void AddFarWheels(MeshBuilder& build, float side, float axle) {
    constexpr float Radius = 0.32f;
    build.SetColor(Tyre);
    for (const float middle : {-axle, axle}) {
        const float back = middle - Radius, front = middle + Radius, top = 2 * Radius;
        build.Quad({side, 0, back}, {side, top, back}, {side, top, front}, {side, 0, front});
        build.Quad({-side, 0, front}, {-side, top, front}, {-side, top, back}, {-side, 0, back});
    }
}

Mesh FarMeshOf(const FarCar& car) {
    MeshBuilder build;
    build.SetColor(Paint, Surface::Paint);
    build.Block({0, car.Low, 0}, {car.Width, car.Length}, {0, car.Belt, 0}, {car.Width * 0.92f, car.Length * 0.96f});
    const float middle = (car.CabinBack + car.CabinFront) / 2, length = car.CabinFront - car.CabinBack;
    build.SetColor(Window, Surface::Glass);
    build.Hood({0, car.Belt, middle}, {car.Width * 0.9f, length}, {0, car.Roof, middle}, {car.Width * 0.72f, length * 0.66f});
    build.SetColor(Paint, Surface::Paint);
    // The painted roof is a little larger than the top of the windows and 0.05 above it, so that
    // it covers the glass. For the saloon, `length` is 2.75: the roof reaches 0.935 to the front
    // and back of the cabin's middle, the glass 0.9075.
    const float half = length * 0.34f, side = car.Width * 0.37f, top = car.Roof + 0.05f;
    build.Quad({-side, top, middle - half}, {-side, top, middle + half}, {side, top, middle + half},
               {side, top, middle - half});
    AddFarTailLights(build, car.Width, -car.Length / 2 - 0.02f, car.Belt);
    AddFarWheels(build, car.Width / 2 + 0.02f, car.Length * 0.3f);
    return build.Take();
}
// These three serve both the far and the tiny meshes, so a change here shows at both distances.
// They repeat the outer measures of the detailed cars below and have to follow them by hand.
constexpr FarCar SaloonFromAfar{1.8f, 4.56f, 0.2f, 0.9f, -1.7f, 1.05f, 1.4f};
constexpr FarCar EstateFromAfar{1.8f, 4.76f, 0.2f, 0.94f, -2.25f, 1.1f, 1.43f};
constexpr FarCar HatchbackFromAfar{1.72f, 3.86f, 0.2f, 0.96f, -1.85f, 1, 1.45f};
Mesh FarSaloon() { return FarMeshOf(SaloonFromAfar); }
// The detailed taxi and police car are saloons with additions, and from afar the additions are
// left out.
Mesh FarTaxi() { return FarSaloon(); }
Mesh FarPoliceCar() { return FarSaloon(); }
Mesh FarEstate() { return FarMeshOf(EstateFromAfar); }
Mesh FarHatchback() { return FarMeshOf(HatchbackFromAfar); }
// The body is one block up to the belt, so the bed appears filled.
Mesh FarPickup() { return FarMeshOf({1.88f, 5.16f, 0.3f, 1.08f, -0.42f, 1.3f, 1.72f}); }
Mesh FarBus() { return FarMeshOf({2.48f, 11.46f, 0.3f, 1.5f, -5.7f, 5.7f, 3}); }

// Only its driver has windows.
Mesh FarVan() {
    MeshBuilder build;
    build.SetColor(Paint, Surface::Paint);
    build.Block({0, 0.3f, 0}, {1.94f, 5.5f}, {0, 1.15f, 0}, {1.9f, 5.1f});
    // The closed back begins at the belt and is wider than the body there, so it hides the joint.
    build.Hood({0, 1.15f, -0.85f}, {1.98f, 3.8f}, {0, 2.38f, -0.85f}, {1.74f, 3.7f});
    build.SetColor(Window, Surface::Glass);
    // The windows start at z = 0.95, within the back part, which ends at 1.05 there, so nothing is
    // open between the two.
    build.Hood({0, 1.15f, 1.5f}, {1.84f, 1.1f}, {0, 2.3f, 1.1f}, {1.66f, 0.2f});
    AddFarTailLights(build, 1.96f, -2.8f, 1.1f);
    // 1.75 is half the distance between the detailed van's axles at -1.65 and 1.85.
    AddFarWheels(build, 1, 1.75f);
    return build.Take();
}

// A box, and a roof that hovers over dark windows: they are seen from above. From the side they would be a pixel high.
Mesh TinyMeshOf(const FarCar& car) {
    MeshBuilder build;
    // With neither wheels nor sides to the windows, the body goes 0.15 above the belt: to 1.05 for
    // the saloon.
    const float middle = (car.CabinBack + car.CabinFront) / 2, length = car.CabinFront - car.CabinBack, top = car.Belt + 0.15f;
    // A level sheet that faces up, in the colour set last. The roof takes 0.74 of the width and
    // 0.68 of the cabin's length, the dark sheet below it 0.9 and the whole length, so from above
    // a dark border of windows surrounds the paint.
    const auto lid = [&](float height, float width, float share) {
        const Vec3 at(0, height, middle), x = Right * (car.Width * width / 2), z = Forward * (length * share / 2);
        build.Quad(at - x - z, at - x + z, at + x + z, at + x - z);
    };
    build.SetColor(Paint, Surface::Paint);
    build.Hood({0, car.Low, 0}, {car.Width, car.Length}, {0, top, 0}, {car.Width * 0.92f, car.Length * 0.96f});
    lid(car.Roof, 0.74f, 0.68f);
    build.SetColor(Window, Surface::Glass);
    lid(top + 0.1f, 0.9f, 1);
    return build.Take();
}
Mesh TinySaloon() { return TinyMeshOf(SaloonFromAfar); }
Mesh TinyTaxi() { return TinySaloon(); }
Mesh TinyPoliceCar() { return TinySaloon(); }
Mesh TinyEstate() { return TinyMeshOf(EstateFromAfar); }
Mesh TinyHatchback() { return TinyMeshOf(HatchbackFromAfar); }
MESH("Saloon/tiny", TinySaloon);
MESH("Taxi/tiny", TinyTaxi);
MESH("PoliceCar/tiny", TinyPoliceCar);
MESH("Estate/tiny", TinyEstate);
MESH("Hatchback/tiny", TinyHatchback);

// Its load is white in any paint.
Mesh FarLorry() {
    MeshBuilder build;
    build.SetColor(Paint, Surface::Paint);
    build.Block({0, 0.48f, 3.1f}, {2.3f, 2.16f}, {0, 2.6f, 2.9f}, {2.1f, 1.7f});
    build.SetColor(Window, Surface::Glass);
    // The windscreen leans with the front of the cab and stays about 0.1 ahead of it, so the paint
    // does not cover it.
    build.Quad({1, 1.6f, 4.08f}, {0.9f, 2.4f, 3.88f}, {-0.9f, 2.4f, 3.88f}, {-1, 1.6f, 4.08f});
    build.SetColor(Load);
    // Its top is at 3.1 like that of the detailed load, but it goes down to 0.5 instead of 0.9 and
    // so also fills the place of the chassis.
    build.Box({0, 1.8f, -1.08f}, {2.38f, 2.6f, 6.2f});
    AddFarTailLights(build, 2.36f, -4.2f, 1);
    return build.Take();
}
MESH("Saloon/far", FarSaloon);
MESH("Taxi/far", FarTaxi);
MESH("Estate/far", FarEstate);
MESH("Hatchback/far", FarHatchback);
MESH("Pickup/far", FarPickup);
MESH("Van/far", FarVan);
MESH("Bus/far", FarBus);
MESH("Lorry/far", FarLorry);

// The whole saloon, on which the taxi and the police car put their own parts. Those parts use
// fixed positions on its roof and sides, so a change of shape here has to be followed there.
void AddSaloon(MeshBuilder& build) {
    build.SetColor(Paint, Surface::Paint);
    AddHull(build, {{-2.28f, 1.62f, 0.34f, 0.86f},
                    {-2.1f, 1.74f, 0.26f, 0.95f},
                    {-1.3f, 1.8f, 0.24f, 0.97f},
                    {0.9f, 1.8f, 0.24f, 0.93f},
                    {1.9f, 1.74f, 0.26f, 0.78f},
                    {2.28f, 1.56f, 0.32f, 0.64f}});
    // The foot of the windows goes from z = -1.72 to 1.05, the roof from -0.95 to 0.25. The one
    // post at -0.3 divides front and rear side windows.
    AddCabin(build, {-1.72f, -0.95f, 0.25f, 1.05f, 0.93f, 1.4f, 1.62f, 1.22f}, {-0.3f});
    AddEnds(build, -2.28f, 2.26f, 1.7f, 0.58f);
    AddWheels(build, 0.33f, 1.82f, {-1.36f, 1.38f});
}

Mesh Saloon() {
    MeshBuilder build;
    AddSaloon(build);
    return build.Take();
}
MESH("Saloon", Saloon);

Mesh Taxi() {
    MeshBuilder build;
    AddSaloon(build);
    build.SetColor(Rgb(0xFFF6C8), Surface::Lamp);
    // The roof's top is at 1.4 + 0.05 = 1.45, and the sign begins at 1.445, so it sits on the roof
    // without a gap.
    build.Box({0, 1.52f, -0.3f}, {0.62f, 0.15f, 0.2f});
    build.SetColor(Trim);
    for (const float side : {-1.0f, 1.0f}) {  // a band of squares
        for (int i = 0; i < 9; ++i) {
            // Each piece is 0.24 long and starts where the last one ends, from a middle of -1 to
            // one of 0.92. Odd ones are raised by their own height of 0.06, so neighbours touch at
            // the corners.
            const float z = -1 + 0.24f * static_cast<float>(i);
            build.Box({side * 0.865f, 0.74f + 0.06f * static_cast<float>(i % 2), z}, {0.03f, 0.06f, 0.24f});
        }
    }
    return build.Take();
}
MESH("Taxi", Taxi);

// The doors stay white in any paint. What flashes are meshes of their own.
Mesh PoliceCar() {
    constexpr float Wider = 0.012f, RoofMiddle = -0.3f;
    MeshBuilder build;
    AddSaloon(build);
    build.SetColor(Rgb(0xC9CDD2));
    // A short second hull around the first, 0.006 further out at its widest on either side. Its
    // top at 0.9 stays below the body's, which is at least 0.93 here, so it does not come out
    // above.
    AddHull(build, {{-0.98f, 1.8f + Wider, 0.3f, 0.9f}, {0.88f, 1.8f + Wider, 0.3f, 0.9f}});
    build.SetColor(Trim);
    build.Box({0, 1.46f, RoofMiddle}, {1.16f, 0.05f, 0.2f});
    build.Box({0, 1.51f, RoofMiddle}, {0.16f, 0.1f, 0.2f});
    // Dark glass for the lamps while they are off. A beacon below is 0.02 larger in each
    // direction, so one with the same middle encloses this glass.
    build.SetColor(Rgb(0x5A1216), Surface::Glass);
    build.Box({-0.32f, 1.52f, RoofMiddle}, {0.46f, 0.09f, 0.17f});
    build.SetColor(Rgb(0x122A66), Surface::Glass);
    build.Box({0.32f, 1.52f, RoofMiddle}, {0.46f, 0.09f, 0.17f});
    return build.Take();
}
MESH("PoliceCar", PoliceCar);
MESH("PoliceCar/far", FarPoliceCar);

Mesh Beacon(Color color) {
    MeshBuilder build;
    build.SetColor(color, Surface::Lamp);
    build.Box(Zero, {0.48f, 0.11f, 0.19f});
    return build.Take();
}
Mesh RedBeacon() { return Beacon(Rgb(0xFF3226)); }
Mesh BlueBeacon() { return Beacon(Rgb(0x1F4DFF)); }
MESH("RedBeacon", RedBeacon);
MESH("BlueBeacon", BlueBeacon);

Mesh Estate() {
    MeshBuilder build;
    build.SetColor(Paint, Surface::Paint);
    AddHull(build, {{-2.38f, 1.62f, 0.34f, 0.92f},
                    {-2.2f, 1.76f, 0.26f, 0.98f},
                    {0.95f, 1.8f, 0.24f, 0.94f},
                    {2, 1.74f, 0.26f, 0.8f},
                    {2.38f, 1.56f, 0.32f, 0.66f}});
    // The roof reaches back to -1.95, so a second post at -1.3 divides the longer side windows.
    AddCabin(build, {-2.28f, -1.95f, 0.3f, 1.12f, 0.94f, 1.43f, 1.62f, 1.26f}, {-0.3f, -1.3f});
    AddEnds(build, -2.38f, 2.36f, 1.7f, 0.6f);
    AddWheels(build, 0.33f, 1.82f, {-1.4f, 1.42f});
    return build.Take();
}
MESH("Estate", Estate);

Mesh Hatchback() {
    MeshBuilder build;
    build.SetColor(Paint, Surface::Paint);
    AddHull(build, {{-1.93f, 1.6f, 0.34f, 0.94f},
                    {-1.78f, 1.7f, 0.27f, 1},
                    {0.75f, 1.72f, 0.25f, 0.96f},
                    {1.6f, 1.68f, 0.27f, 0.82f},
                    {1.93f, 1.5f, 0.33f, 0.66f}});
    AddCabin(build, {-1.86f, -1.45f, 0.2f, 0.98f, 0.96f, 1.45f, 1.56f, 1.22f}, {-0.45f});
    AddEnds(build, -1.93f, 1.91f, 1.64f, 0.6f);
    AddWheels(build, 0.31f, 1.74f, {-1.22f, 1.22f});
    return build.Take();
}
MESH("Hatchback", Hatchback);

Mesh Pickup() {
    MeshBuilder build;
    build.SetColor(Paint, Surface::Paint);
    // The hull is only the front half. The bed behind is made of boxes, so that it is open at the
    // top; its floor ends at z = -0.43 and so overlaps the hull, which starts at -0.45.
    AddHull(
        build,
        {{-0.45f, 1.88f, 0.4f, 1.12f}, {1.1f, 1.88f, 0.4f, 1.12f}, {2.3f, 1.84f, 0.42f, 1.02f}, {2.58f, 1.7f, 0.46f, 0.86f}});
    build.Box({0, 0.66f, -1.5f}, {1.84f, 0.3f, 2.14f});
    for (const float side : {-1.0f, 1.0f}) build.Box({side * 0.88f, 0.9f, -1.5f}, {0.1f, 0.44f, 2.14f});
    build.Box({0, 0.9f, -2.54f}, {1.84f, 0.44f, 0.08f});
    for (const float side : {-1.0f, 1.0f})
        build.Box({side * 0.76f, 0.92f, -1.5f}, {0.16f, 0.24f, 0.9f});  // room for the wheels
    AddCabin(build, {-0.42f, -0.3f, 0.65f, 1.3f, 1.1f, 1.72f, 1.7f, 1.4f}, {});
    AddEnds(build, -2.58f, 2.56f, 1.76f, 0.76f);
    AddWheels(build, 0.38f, 1.9f, {-1.5f, 1.62f});
    return build.Take();
}
MESH("Pickup", Pickup);

Mesh Van() {
    MeshBuilder build;
    build.SetColor(Paint, Surface::Paint);
    // The top falls from 2.38 to 1.25 within 0.1: that is the front of the closed back. The last
    // three ribs make the bonnet, and the cabin stands in the corner between.
    AddHull(build, {{-2.78f, 1.92f, 0.38f, 2.28f, 1.7f},
                    {-2.66f, 1.98f, 0.34f, 2.38f, 1.74f},
                    {1.0f, 1.98f, 0.32f, 2.38f, 1.74f},
                    {1.1f, 1.98f, 0.32f, 1.25f},
                    {2.4f, 1.92f, 0.34f, 1.06f},
                    {2.78f, 1.7f, 0.38f, 0.82f}});
    AddCabin(build, {1.0f, 0.95f, 1.15f, 2.05f, 1.15f, 2.32f, 1.84f, 1.66f}, {});
    AddEnds(build, -2.78f, 2.76f, 1.88f, 0.74f);
    build.SetColor(Trim);
    AddPanel(build, {0, 1.3f, -2.8f}, {0.03f, 1.7f});  // between the doors
    AddWheels(build, 0.35f, 2, {-1.65f, 1.85f});
    return build.Take();
}
MESH("Van", Van);

// BusEnd is half the length. The wall's thickness goes inwards from BusEnd and from half of
// BusWidth, so these stay the outer measures.
constexpr float BusEnd = 5.73f, BusWidth = 2.48f, BusFloor = 0.62f, BusCeiling = 2.6f, BusWall = 0.06f;

// A piece of the bus's wall from floor to ceiling, with a window. Its middle is at `foot`, and `out` points to the street.
void AddBusPanel(MeshBuilder& build, const Vec3& foot, const Vec3& out, float width, Vec2 window, float sill) {
    // What the window leaves of the width is shared by two posts: a bay of 1.62 with a window of
    // 1.46 leaves 0.08 for each.
    const float post = (width - window.x) / 2, top = sill + window.y;
    // Local z points into the bus, so the sheets take their thickness inwards from `foot`, and x
    // runs along the wall.
    build.SetPlace(foot, LookRotation(-out));
    build.SetColor(Paint, Surface::Paint);
    const auto sheet = [&](float x, float across, float low, float high) {
        // Skips pieces of no size. A door has its sill at the floor and so no wall below; the
        // front window reaches the ceiling and has none above.
        if (across > 0 && high > low) build.Box({x, (low + high) / 2, BusWall / 2}, {across, high - low, BusWall});
    };
    sheet(0, window.x, BusFloor, sill);
    sheet(0, window.x, top, BusCeiling);
    for (const float side : {-1.0f, 1.0f}) sheet(side * (width - post) / 2, post, BusFloor, BusCeiling);
    build.SetColor(Window, Surface::Pane);
    const float half = window.x / 2, inset = 0.01f;
    // Set 0.01 behind the outer face of the wall, and facing the street.
    build.Quad({-half, sill, inset}, {-half, top, inset}, {half, top, inset}, {half, sill, inset});
    build.SetPlace(Zero);
}

// Seven bays to a side, each with two rows of seats or a door. The driver sits in the last.
void AddBusBays(MeshBuilder& build) {
    constexpr int Bays = 7;
    // The bays share the length between the end walls: 2 * (5.73 - 0.06) / 7 = 1.62. Bay 3 is at z
    // = 0, and the last one at 4.86.
    constexpr float Bay = 2 * (BusEnd - BusWall) / Bays;
    for (const float side : {-1.0f, 1.0f}) {
        for (int i = 0; i < Bays; ++i) {
            const float z = Bay * static_cast<float>(i - Bays / 2);
            // Doors are on the right side only: one in the middle bay and one in the front bay.
            const bool isFront = i == Bays - 1, isDoor = side > 0 && (i == Bays / 2 || isFront);
            const Vec3 foot(side * BusWidth / 2, 0, z);
            // Doors and windows both end at a height of 2.42, so their upper edges make one line.
            if (isDoor) AddBusPanel(build, foot, Right * side, Bay, {1.25f, 2.42f - BusFloor}, BusFloor);
            else AddBusPanel(build, foot, Right * side, Bay, {1.46f, 0.95f}, 1.47f);
            if (isDoor) continue;
            build.SetColor(Rgb(0x35507A));
            for (int row = 0; row < (isFront ? 1 : 2); ++row) {
                // Rows lie a quarter of a bay behind and ahead of its middle, 0.405, so the
                // distance between rows is 0.81 from one bay to the next as well. The last bay of
                // the left side keeps only the rear row.
                const Vec3 seat(side * 0.72f, BusFloor, z + Bay * (static_cast<float>(row) - 0.5f) / 2);
                build.Box(seat + Up * 0.22f, {0.88f, 0.44f, 0.42f});
                build.Box(seat + Vec3(0, 0.72f, -0.24f), {0.88f, 0.6f, 0.06f});
            }
        }
    }
}

// It is hollow, so that people are seen in it.
Mesh Bus() {
    MeshBuilder build;
    constexpr float Back = -BusEnd, Front = BusEnd, Width = BusWidth;
    build.SetColor(Paint, Surface::Paint);
    // The top width is given, so the sides stay upright and meet the panels. Left out, AddHull
    // would draw the top in by 0.08 on either side.
    AddHull(build, {{Back, Width, 0.32f, BusFloor, Width}, {Front, Width, 0.32f, BusFloor, Width}});
    build.Block({0, BusCeiling, 0}, {Width, 2 * BusEnd}, {0, 2.94f, 0}, {Width - 0.06f, 2 * BusEnd});
    build.Block({0, 2.94f, 0}, {Width - 0.06f, 2 * BusEnd}, {0, 3.06f, 0}, {Width - 0.24f, 2 * BusEnd - 0.4f});
    AddBusBays(build);
    AddBusPanel(build, {0, 0, Front}, Forward, Width, {2.2f, 1.5f}, 1.1f);
    AddBusPanel(build, {0, 0, Back}, -Forward, Width, {1.9f, 0.8f}, 1.7f);
    build.SetColor(Trim);
    // It rises 0.01 above the hull's top, so the floor inside shows the trim and not the paint.
    build.Box({0, BusFloor, 0}, {Width - 2 * BusWall, 0.02f, 2 * (BusEnd - BusWall)});
    build.SetColor(Rgb(0xFFC860), Surface::Lamp);
    build.Box({0, 2.78f, Front - 0.02f}, {1.5f, 0.22f, 0.1f});  // where it goes
    AddEnds(build, Back, Front, Width - 0.1f, 0.75f);
    AddWheels(build, 0.48f, Width, {-2.9f, 3.1f});
    return build.Take();
}
MESH("Bus", Bus);

Mesh Lorry() {
    MeshBuilder build;
    build.SetColor(Chassis);
    build.Box({0, 0.7f, -0.3f}, {1, 0.25f, 7.7f});
    build.SetColor(Paint, Surface::Paint);
    // The cab is tall behind and low in front. The windows and roof of AddCabin fill the space
    // above the low part, and their back at z = 2.6 is hidden in the tall one.
    AddHull(build, {{2.15f, 2.3f, 0.5f, 2.6f, 2.1f}, {2.65f, 2.3f, 0.48f, 2.6f, 2.1f}});
    AddHull(build, {{2.65f, 2.3f, 0.48f, 1.55f, 2.2f}, {3.7f, 2.3f, 0.45f, 1.55f, 2.2f}, {4.18f, 2.2f, 0.5f, 1.55f, 2.1f}});
    AddCabin(build, {2.6f, 2.6f, 3.72f, 4.13f, 1.55f, 2.55f, 2.08f, 2.02f}, {});
    build.SetColor(Load);
    build.Box({0, 2, -1.08f}, {2.38f, 2.2f, 6.2f});
    build.SetColor(Trim);
    build.Box({0, 2, -4.19f}, {0.04f, 2.1f, 0.04f});
    AddEnds(build, -4.18f, 4.18f, 2.2f, 0.8f);
    // Two axles at the back; only the last in the list, at 2.9, is steered.
    AddWheels(build, 0.48f, 2.38f, {-2.8f, -1.7f, 2.9f});
    return build.Take();
}
MESH("Lorry", Lorry);

}  // namespace

}  // namespace engine
