// Trams, trains, and what stands at their stops. Vehicles stand on y = 0 and look along z; their middle is the origin.
#include "city/City.h"
#include "engine/render/Mesh.h"

namespace city {

namespace {

constexpr Color Paint = Rgb(0xFFFFFF), Window = Rgb(0x1E2A33), Chassis = Rgb(0x202224), Steel = Rgb(0x5A6268),
                Roof = Rgb(0x9DA2A6), Cream = Rgb(0xECE6D6), HeadLight = Rgb(0xF4F6F0), TailLight = Rgb(0xB01818),
                Paving = Rgb(0xB5AFA3);

// A body in three bands: the lower wall, the windows, the roof. Above the sill its ends lean back.
struct Coach {
    float Width, Length;
    float Floor, Sill, Lintel, Top;
    // How far each end has moved inwards at the height of the lintel; 0 keeps it upright.
    float FrontLean = 0, BackLean = 0;

    float Side() const { return Width / 2; }
    float End() const { return Length / 2; }
};
constexpr Coach TramBody{2.4f, 10, 0.3f, 1.35f, 2.55f, 3.05f, 0.35f, 0.35f};
constexpr Coach WagonBody{2.8f, 12, 0.85f, 2, 3, 3.75f};
constexpr Coach LocomotiveBody{2.8f, 12, 0.85f, 2, 3, 3.75f, 0.9f};

// The bands share their edges, so each one has to begin with the lean that the one below ends
// with: 0 at the sill, 1 at the lintel, 1.4 at the eaves, 2.4 at the top.
void AddBands(MeshBuilder& build, const Coach& body) {
    const auto band = [&](float low, float high, float leanBelow, float leanAbove, float narrower) {
        const auto level = [&](float height, float lean) {
            // Moves the middle by half the difference, so that an end without lean stays put. The
            // locomotive at lean 1 has its middle at -0.45 and a length of 11.1, so it reaches
            // from -6 to 5.1.
            return Vec3(0, height, (body.BackLean - body.FrontLean) * lean / 2);
        };
        const auto length = [&](float lean) { return body.Length - (body.BackLean + body.FrontLean) * lean; };
        build.Block(level(low, leanBelow), {body.Width, length(leanBelow)}, level(high, leanAbove),
                    {body.Width - narrower, length(leanAbove)});
    };
    const float eaves = Lerp(body.Lintel, body.Top, 0.5f);
    build.SetColor(Paint, Surface::Paint);
    band(body.Floor, body.Sill, 0, 0, 0);
    band(body.Lintel, eaves, 1, 1.4f, 0);
    build.SetColor(Window, Surface::Glass);
    band(body.Sill, body.Lintel, 0, 1, 0);
    build.SetColor(Roof);
    band(eaves, body.Top, 1.4f, 2.4f, 0.7f);
}

// A sheet before both side walls. It has no thickness, or simpler versions would sink some of its corners into the wall.
void AddToSides(MeshBuilder& build, const Coach& body, float z, float width, float low, float high, float thickness = 0.02f) {
    for (const float side : {-1.0f, 1.0f}) {
        // Half the thickness is the distance from the wall, and thereby decides which sheet covers
        // which: 0.02 lies under 0.04, and that under 0.06. Left and right swap with the side, so
        // that both sheets face outwards.
        const float x = side * (body.Side() + thickness / 2), left = z + side * width / 2, right = z - side * width / 2;
        build.Quad({x, low, right}, {x, high, right}, {x, high, left}, {x, low, left});
    }
}

void AddPosts(MeshBuilder& build, const Coach& body, std::initializer_list<float> places, float width) {
    build.SetColor(Paint, Surface::Paint);
    // Posts must end before the leaning front does at the lintel: the tram's outermost reaches
    // 4.6, its glass there 4.65.
    for (const float z : places) AddToSides(build, body, z, width, body.Sill, body.Lintel);
    build.SetColor(Cream);
    // The stripe can run the whole length because it stays below the sill, where the ends are
    // upright.
    AddToSides(build, body, 0, body.Length, body.Sill - 0.3f, body.Sill - 0.12f);
}

void AddDoor(MeshBuilder& build, const Coach& body, float z) {
    build.SetColor(Cream);
    // Thicker than the posts and the stripe, so that the door covers the stripe where they cross.
    AddToSides(build, body, z, 1.4f, body.Floor + 0.05f, body.Lintel + 0.05f, 0.04f);
    build.SetColor(Window, Surface::Glass);
    // Each pane is 0.5 wide, from 0.08 to 0.58 off the door's middle, which leaves a frame around
    // both.
    for (const float leaf : {-0.33f, 0.33f})
        AddToSides(build, body, z + leaf, 0.5f, body.Floor + 0.7f, body.Lintel - 0.1f, 0.06f);
}

void AddBogies(MeshBuilder& build, float z, float radius, float railHeight) {
    // Puts the lowest point of the wheels at the height of the rail.
    const float axle = railHeight + radius;
    for (const float end : {-z, z}) {
        build.SetColor(Chassis);
        build.Box({0, axle + 0.1f, end}, {1.9f, 0.3f, 2.8f});
        build.SetColor(Steel, Surface::Wheel);
        for (const float along : {-0.9f, 0.9f}) {
            // Both wheels of an axle carry its middle as their detail. It is set back to zero
            // below, or the parts built next would carry it too.
            build.SetDetail({0, axle, end + along});
            for (const float side : {-1.0f, 1.0f})
                build.Cylinder({side * 0.66f, axle, end + along}, {side * 0.8f, axle, end + along}, radius, 12);
        }
        build.SetDetail(Zero);
    }
}

void AddLamps(MeshBuilder& build, const Coach& body, float end, const Color& color) {
    build.SetColor(color, Surface::Glass);
    // Half of each lamp sticks out of the end. Being below the sill, it fits leaning ends as well.
    for (const float side : {-1.0f, 1.0f})
        build.Box({side * (body.Side() - 0.4f), body.Sill - 0.5f, end * body.End()}, {0.3f, 0.18f, 0.06f});
}

Mesh Tram() {
    MeshBuilder build;
    const Coach& body = TramBody;
    AddBands(build, body);
    AddPosts(build, body, {-4.5f, -3.8f, -1.3f, 0, 1.3f, 3.8f, 4.5f}, 0.2f);
    for (const float z : {-2.8f, 2.8f}) AddDoor(build, body, z);
    AddBogies(build, 2.8f, 0.3f, 0);
    AddLamps(build, body, 1, HeadLight);
    AddLamps(build, body, -1, TailLight);
    build.SetColor(Rgb(0xFFC860), Surface::Lamp);
    // At this height the front has leaned back by about 0.42, so the box sits halfway in the
    // slope.
    build.Box({0, 2.67f, body.End() - 0.42f}, {1.3f, 0.18f, 0.1f});  // where it goes
    build.SetColor(Chassis);
    for (const float end : {-1.0f, 1.0f}) build.Box({0, 0.42f, end * (body.End() - 0.04f)}, {2.2f, 0.2f, 0.16f});
    build.SetColor(Steel);
    for (const float z : {-2.4f, 0.0f, 2.4f}) build.Box({0, body.Top + 0.08f, z}, {1.3f, 0.16f, 2});  // its batteries
    return build.Take();
}
MESH("Tram", Tram);

void AddRailwayCar(MeshBuilder& build, const Coach& body) {
    constexpr float RailHeight = 0.14f;
    AddBands(build, body);
    AddBogies(build, 3.9f, 0.42f, RailHeight);
    build.SetColor(Chassis);
    // Fills the space between the bogies, which begin 2.5 from the middle, and touches the floor
    // at 0.85.
    build.Box({0, 0.65f, 0}, {2.3f, 0.4f, 4.2f});
}

void AddEndWall(MeshBuilder& build, const Coach& body, float end) {
    build.SetColor(Paint, Surface::Paint);
    // Stands out by 0.01 to cover the glass at the end and around its corners. The box is upright,
    // so it suits only an end without lean; the locomotive's front gets none.
    build.Box({0, (body.Sill + body.Lintel) / 2, end * (body.End() - 0.3f)},
              {body.Width + 0.02f, body.Lintel - body.Sill, 0.62f});
}

// Of the last car one sees the door; from the others a gangway hides it.
void AddBack(MeshBuilder& build, const Coach& body) {
    AddEndWall(build, body, -1);
    build.SetColor(Cream);
    // Stands out further than the end wall, and the window below further than the door, so that
    // each stays visible.
    build.Box({0, 2, -body.End()}, {1, 2.1f, 0.06f});
    build.SetColor(Window, Surface::Glass);
    build.Box({0, 2.45f, -body.End()}, {0.64f, 0.9f, 0.1f});
    AddLamps(build, body, -1, TailLight);
}

// It reaches into the car ahead, so that no gap opens in a bend.
void AddGangway(MeshBuilder& build, const Coach& body) {
    constexpr float Reach = 1;
    build.SetColor(Chassis);
    // Wider and higher than the door in the back of the car ahead, which it hides. The space
    // between two cars has to stay below the reach.
    build.Box({0, 2.2f, body.End() + Reach / 2}, {2.1f, 2.6f, Reach});
}

Mesh Wagon() {
    MeshBuilder build;
    AddRailwayCar(build, WagonBody);
    AddEndWall(build, WagonBody, 1);
    AddGangway(build, WagonBody);
    AddBack(build, WagonBody);
    AddPosts(build, WagonBody, {-4.45f, -2.75f, -1.4f, 0, 1.4f, 2.75f, 4.45f}, 0.3f);
    // A door spans 2.9 to 4.3, exactly between the posts at 2.75 and 4.45; move them together.
    for (const float z : {-3.6f, 3.6f}) AddDoor(build, WagonBody, z);
    return build.Take();
}
MESH("Wagon", Wagon);

Mesh Locomotive() {
    MeshBuilder build;
    const Coach& body = LocomotiveBody;
    AddRailwayCar(build, body);
    AddBack(build, body);
    AddPosts(build, body, {-4.45f, -2.75f, -1.4f, 4.9f}, 0.3f);
    AddDoor(build, body, -3.6f);
    AddLamps(build, body, 1, HeadLight);
    build.SetColor(Paint, Surface::Paint);
    // Covers the windows from 0 to 3.8, which is why no posts stand there.
    AddToSides(build, body, 1.9f, 3.8f, body.Sill, body.Lintel);  // the engine room
    build.SetColor(Chassis);
    // The greater thickness keeps these in front of the painted sheet.
    for (const float z : {0.8f, 1.9f, 3.0f}) AddToSides(build, body, z, 0.8f, 2.2f, 2.8f, 0.04f);
    build.Block({0, 0.25f, 5.7f}, {2.2f, 0.6f}, {0, body.Floor, 5.6f}, {2.7f, 0.7f});
    build.SetColor(Steel);
    for (const float z : {0.8f, 2.4f}) build.Cylinder({0, body.Top, z}, {0, body.Top + 0.06f, z}, 0.6f, 12);
    return build.Take();
}
MESH("Locomotive", Locomotive);

// Only the bands, from the same measures as the near model, so that a changed body keeps its
// outline at both distances.
Mesh FarCoach(const Coach& body) {
    MeshBuilder build;
    AddBands(build, body);
    return build.Take();
}
Mesh FarTram() { return FarCoach(TramBody); }
Mesh FarWagon() { return FarCoach(WagonBody); }
Mesh FarLocomotive() { return FarCoach(LocomotiveBody); }
MESH("Tram/far", FarTram);
MESH("Wagon/far", FarWagon);
MESH("Locomotive/far", FarLocomotive);

// A letter of strokes on both faces of a square plate, which stands on a post and looks along z.
void AddSign(MeshBuilder& build, const Color& plate, const Color& letter,
             std::initializer_list<std::pair<Vec2, Vec2>> strokes) {
    constexpr float Height = 2.7f;
    build.SetColor(Steel);
    // Begins below the ground, so that no gap shows on uneven ground, and ends at the lower edge
    // of the plate.
    build.Cylinder({0, -0.1f, 0}, {0, Height - 0.4f, 0}, 0.04f, 6);
    build.SetColor(plate);
    build.Box({0, Height, 0}, {0.8f, 0.8f, 0.04f});
    build.SetColor(letter);
    for (const auto& [middle, size] : strokes) {
        // The x is negated on one face, or the letter would be mirrored there: a stroke at -0.14
        // lies at 0.14 on the face towards z.
        for (const float face : {-1.0f, 1.0f})
            build.Box({-face * middle.x, Height + middle.y, face * 0.02f}, {size.x, size.y, 0.01f});
    }
}

Mesh CarParkSign() {
    MeshBuilder build;
    AddSign(build, Rgb(0x1F56A8), Cream,
            {{{-0.14f, 0}, {0.1f, 0.58f}},
             {{0, 0.24f}, {0.3f, 0.1f}},
             {{0, -0.03f}, {0.3f, 0.1f}},
             {{0.15f, 0.105f}, {0.1f, 0.29f}}});
    build.SetColor(Rgb(0xE0B020));
    build.Box({0, 0.6f, -1.6f}, {0.35f, 1.2f, 0.45f});  // gives out the tickets
    build.SetColor(Window, Surface::Glass);
    build.Box({-0.17f, 0.95f, -1.6f}, {0.03f, 0.25f, 0.3f});
    return build.Take();
}
MESH("CarParkSign", CarParkSign);

// Open to the road, which lies along z, and to the pavement behind it.
Mesh Shelter() {
    MeshBuilder build;
    constexpr float Half = 2.6f, Height = 2.5f;
    build.SetColor(Rgb(0x2E5E50));
    // The roof narrows upwards, from 5.5 by 1.6 to 5.2 by 1.3.
    build.Block({0, Height, 0.2f}, {2 * Half + 0.3f, 1.6f}, {0, Height + 0.12f, 0.2f}, {2 * Half, 1.3f});
    for (const float side : {-Half, Half}) {
        build.SetColor(Steel);
        for (const float z : {-0.25f, 0.65f}) build.Cylinder({side, -0.1f, z}, {side, Height, z}, 0.04f, 6);
        build.SetColor(side > 0 ? Cream : Rgb(0x7FA6B0), Surface::Glass);
        build.Box({side, 1.35f, 0.2f}, {0.04f, 1.7f, 0.85f});
    }
    // Applies to all that is built afterwards, so the sign comes last. The turn makes it face
    // along x, and at -3.3 it stays clear of the roof, which ends at -2.75 and would otherwise cut
    // its plate.
    build.SetPlace({-Half - 0.7f, 0, 0.5f}, AngleAxis(90, Up));
    AddSign(build, Rgb(0xF2C230), Rgb(0x1E7A46),
            {{{-0.15f, 0}, {0.1f, 0.56f}}, {{0.15f, 0}, {0.1f, 0.56f}}, {{0, 0}, {0.3f, 0.1f}}});
    return build.Take();
}
MESH("Shelter", Shelter);

// Its origin lies on the track, where the head of a train stands. The platform is level with the ground that people walk on.
Mesh Station() {
    MeshBuilder build;
    constexpr float Thick = 0.03f, Middle = -18.75f, Length = 56, Canopy = 3.9f;
    build.SetColor(Paving, Surface::Asphalt);
    // Centred on the ground, so only the upper half shows, 0.03 high. It spans x from 1.9 to 7.5,
    // where the next slab begins.
    build.Box({4.7f, 0, Middle}, {5.6f, 2 * Thick, Length});
    build.Box({11.3f, 0, Middle}, {7.6f, 2 * Thick, 9});  // to the pavement
    build.SetColor(Cream);
    build.Box({2.3f, Thick, Middle}, {0.3f, 0.02f, Length});
    build.SetColor(Rgb(0x6E3B2E));
    build.Block({5, Canopy, Middle}, {5.4f, 36}, {5, Canopy + 0.7f, Middle}, {0.3f, 34});
    // Six pairs, at 3, 9 and 15 to either side of the middle. The bound lies 1 beyond the last
    // pair, so that rounding can't drop it.
    for (float z = Middle - 15; z < Middle + 16; z += 6) {
        build.SetColor(Steel);
        for (const float x : {3.3f, 7.2f}) build.Cylinder({x, 0, z}, {x, Canopy, z}, 0.09f, 6);
    }
    build.SetColor(Rgb(0x8A6A44));
    for (const float z : {Middle - 12, Middle + 12}) {
        // Twelve from the middle, a bench fits between the posts at 9 and 15, which stand in the
        // same row.
        build.Box({7.2f, 0.42f, z}, {0.45f, 0.08f, 2.4f});
        // The back is on the side away from the track and reaches down to the ground, so it also
        // carries the seat.
        build.Box({7.42f, 0.45f, z}, {0.06f, 0.9f, 2.4f});
    }
    return build.Take();
}
MESH("Station", Station);

}  // namespace

}  // namespace city
