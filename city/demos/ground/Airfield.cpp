// The ground of the scenes for tests: a disused airfield, which is flat as far as anybody can drive.
#include "city/City.h"
#include "city/ground/CityLayout.h"
#include "city/run/StandingBodies.h"
#include "engine/base/Random.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/SceneBuilder.h"
#include "engine/scene/Stage.h"

namespace city {

namespace {

// A rectangle on the ground in metres: Left to Right along x, Back to Front along z. The second
// number of each corner in Outline is therefore z.
struct Area {
    float Left, Right, Back, Front;

    std::array<Vec2, 4> Outline() const { return {{{Left, Back}, {Right, Back}, {Right, Front}, {Left, Front}}}; }
};
// 550 m wide and 400 m long. FinishLine and Ramp have the 550 written out, so a change of the
// width must reach them too.
constexpr Area Apron{-70, 480, -120, 280};
constexpr float SlabSide = 10;

Mesh AirfieldGrass() {
    MeshBuilder build;
    build.SetColor(Rgb(0x6E8B4E), Surface::Grass);
    build.Floor(Area{-2500, 2500, -3000, 2000}.Outline(), 0);
    return build.Take();
}
MESH("AirfieldGrass", AirfieldGrass);

Mesh AirfieldApron() {
    MeshBuilder build;
    build.SetColor(Rgb(0x8C8D88), Surface::Asphalt);
    build.Floor(Apron.Outline(), 0);
    // All these floors lie at height 0, so height does not tell which is on top. The number here
    // rises instead: none for the grass, 1 for the apron, 2 for the joints and 3 for the lines.
    return build.Take(1);
}
MESH("AirfieldApron", AirfieldApron);

// Between the slabs of concrete.
Mesh AirfieldJoints() {
    constexpr float Half = 0.03f;
    MeshBuilder build;
    build.SetColor(Rgb(0x5E5F5B));
    // Begins one slab inside the edge and stops before the opposite one, as the border needs no
    // joint: x runs from -60 to 470, and z below from -110 to 270.
    for (float x = Apron.Left + SlabSide; x < Apron.Right; x += SlabSide)
        build.Floor(Area{x - Half, x + Half, Apron.Back, Apron.Front}.Outline(), 0);
    for (float z = Apron.Back + SlabSide; z < Apron.Front; z += SlabSide)
        build.Floor(Area{Apron.Left, Apron.Right, z - Half, z + Half}.Outline(), 0);
    return build.Take(2);
}
MESH("AirfieldJoints", AirfieldJoints);

// Two rows of squares across the whole apron, whose first edge is the line.
Mesh FinishLine() {
    constexpr float Side = 1;
    MeshBuilder build;
    for (int row = 0; row < 3; ++row) {
        // 550 squares of 1 m reach from the left edge at -70 to the right one at 480.
        for (int column = 0; column < 550; ++column) {
            const float x = Apron.Left + Side * static_cast<float>(column), z = Side * static_cast<float>(row);
            // The sum of row and column makes the colours alternate both ways: 0 + 0 is dark, its
            // neighbours 0 + 1 and 1 + 0 are light.
            build.SetColor((row + column) % 2 ? Rgb(0xF2F2EE) : Rgb(0x1C1D1F));
            build.Floor(Area{x, x + Side, z, z + Side}.Outline(), 0);
        }
    }
    return build.Take(3);
}
MESH("FinishLine", FinishLine);

Mesh StartLine() {
    MeshBuilder build;
    build.SetColor(Rgb(0xF2F2EE));
    build.Floor(Area{Apron.Left, Apron.Right, 0, 0.5f}.Outline(), 0);
    return build.Take(3);
}
MESH("StartLine", StartLine);

// As wide as the apron, and 20 cm high.
Mesh Ramp() {
    constexpr float Width = 550, Stripe = 2, Half = 1.5f, Height = 0.21f;
    MeshBuilder build;
    // 275 stripes of 2 m, from -275 to 275 around the mesh's own middle. The lines are built from
    // the apron's edge instead, so an object with this mesh has to stand at x = 205 to cover the
    // apron.
    for (int i = 0; i < Width / Stripe; ++i) {
        const float left = Stripe * static_cast<float>(i) - Width / 2, right = left + Stripe;
        build.SetColor(i % 2 ? Rgb(0xE7B416) : Rgb(0x2A2B2E));
        // The slope, which rises along z over 3 m. The second quad is the upright face at its high
        // end, with its corners the other way round so that it looks forward. The ends have no
        // faces.
        build.Quad({left, 0, -Half}, {left, Height, Half}, {right, Height, Half}, {right, 0, -Half});
        build.Quad({right, 0, Half}, {right, Height, Half}, {left, Height, Half}, {left, 0, Half});
    }
    return build.Take();
}
MESH("Ramp", Ramp);

// A way along z with white edges, for one obstacle after the other.
Mesh TrackLane() {
    constexpr float Half = 6, Length = 240, Line = 0.2f;
    MeshBuilder build;
    build.SetColor(Rgb(0x55585C), Surface::Asphalt);
    build.Floor(Area{-Half, Half, 0, Length}.Outline(), 0);
    build.SetColor(Rgb(0xF2F2EE));
    // x is the left side of each strip, so the right one begins at 5.8 to end with the lane at 6.
    for (const float x : {-Half, Half - Line}) build.Floor(Area{x, x + Line, 0, Length}.Outline(), 0);
    // The lines across lie at 2 to 2.6 m and at 238 to 238.6 m.
    for (const float z : {2.0f, Length - 2}) build.Floor(Area{-Half, Half, z, z + 0.6f}.Outline(), 0);
    return build.Take(3);
}
MESH("TrackLane", TrackLane);

}  // namespace

// Trees in a rectangle around its object, with trunks that stop a car.
struct ScatteredTrees : SceneBuilder {
    Vec2 size{100, 100};  // along x and z
    // Must stay above 0, as it is the step of both loops in BuildScene.
    float distance = 12;  // between two of them, about

    void BuildScene() override {
        constexpr std::pair<ThingKind, const char*> Kinds[] = {
            {ThingKind::Linden, "Linden"}, {ThingKind::Birch, "Birch"}, {ThingKind::Fir, "Fir"}};
        // The fixed index gives the same wood at each build. Another draw in between would change
        // all the trees after it.
        RandomGenerator random = RandomGenerator::FromIndex(1);
        BlockLayout woods;
        // One tree for each cell of a grid. With 100 and 12, x takes the 9 values from -50 to 46,
        // which makes 81 trees. Each is then moved by up to 12 both ways, so the last may stand as
        // far out as 58.
        for (float x = -size.x / 2; x < size.x / 2; x += distance) {
            for (float z = -size.y / 2; z < size.y / 2; z += distance) {
                const auto& [kind, mesh] = Kinds[random.NextInt(0, 3)];
                const Vec2 aside(random.NextFloat(0, distance), random.NextFloat(0, distance));
                SceneObject& tree = GetStage().Create(mesh, &Owner());
                tree.SetLocalPosition({x + aside.x, 0, z + aside.y});
                tree.SetLocalRotation(AngleAxis(random.NextFloat(0, 360), Up));
                const float scale = random.NextFloat(0.8f, 1.4f);
                tree.SetLocalScale(Vec3(scale));
                tree.Add<MeshRenderer>().mesh = mesh;
                // The place is local, because the trunks become one shape on the owner. Kind and
                // scale are those of the visible tree, so that the trunk fits it.
                woods.Things.push_back({.Kind = kind, .Position = tree.LocalPosition(), .Scale = scale});
            }
        }
        const PhysicsShape trunks = PhysicsShape::Solids(TrunksOf(woods));
        AddBakedShape(Owner(), trunks);
        Owner().SetLayer(Layers::IndexOf("Post"));  // they hide nobody
        AddCollider(Owner(), trunks);
    }
};
COMPONENT(ScatteredTrees) {
    field("size", &ScatteredTrees::size).Range(0, 1000).Unit("m").Help("Along x and z");
    field("distance", &ScatteredTrees::distance).Range(4, 100).Unit("m").Help("Between two of them, about");
}

}  // namespace city
