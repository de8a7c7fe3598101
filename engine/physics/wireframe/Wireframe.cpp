/*
 * Gathers line segments for the colliders, contacts, wheels and joints around Center, each with a
 * kind. AddSceneObjects and AddEntities both append to the same Lines and counters and clear
 * nothing, so Center and Reach must be set before either is called. Shapes are drawn in their own
 * space through a Pen, which scales, turns and moves each point into the world and tells what is
 * too far away to draw.
 */
#include "engine/physics/Wireframe.h"

#include "engine/physics/Joint.h"
#include "engine/physics/PhysicsWorld.h"
#include "engine/physics/WheelCollider.h"
#include "engine/physics/objects/StagePhysics.h"
#include "engine/scene/Stage.h"

namespace engine {

using namespace physics;

namespace {

using Kind = Wireframe::Kind;

// Draws in the space of something that lies somewhere.
struct Pen {
    Wireframe& Frame;
    Kind What;
    RigidTransform Place;
    float Scale = 1;

    Vec3 ToWorld(const Vec3& point) const { return Place.ToWorld(point * Scale); }
    bool IsNear(const Vec3& point, float size) const {
        // Treats the thing as a ball of the given size. Standing things show only up to half the
        // reach: with a reach of 40, one of size 3 at distance 22 is drawn, since 19 is less than
        // 20.
        return Distance(ToWorld(point), Frame.Center) - size * Scale < Frame.Reach * (What == Kind::Standing ? 0.5f : 1);
    }
    // The centre goes through ToWorld and is scaled there, so the new pen keeps the same scale for
    // the solid's own points.
    Pen In(const Solid& solid) const { return {Frame, What, {ToWorld(solid.Center), Place.Rotation * solid.Rotation}, Scale}; }
    void Line(const Vec3& from, const Vec3& to) const { Frame.Lines.push_back({ToWorld(from), ToWorld(to), What}); }
    // From `a` towards `b` and on, in quarter turns.
    void Arc(const Vec3& center, const Vec3& a, const Vec3& b, int quarters) const {
        constexpr int Steps = 4;
        // Step 4 is a quarter turn and lands on `b`. For a circle, `a` and `b` must be
        // perpendicular and equally long.
        const auto at = [&](int i) { return center + a * std::cos(i * Pi / 2 / Steps) + b * std::sin(i * Pi / 2 / Steps); };
        for (int i = 0; i < quarters * Steps; ++i) Line(at(i), at(i + 1));
    }
};

void DrawBox(const Pen& pen, const Vec3& half) {
    // Each bit of the index picks a side on one axis: corner 5 is (1, -1, 1) times the half size.
    // An edge sets one clear bit, so each of the twelve is drawn once.
    const auto corner = [&](int i) { return half * Vec3(i & 1 ? 1 : -1, i & 2 ? 1 : -1, i & 4 ? 1 : -1); };
    for (int i = 0; i < 8; ++i) {
        for (const int axis : {1, 2, 4})
            if (!(i & axis)) pen.Line(corner(i), corner(i | axis));
    }
}

void DrawCylinder(const Pen& pen, float radius, float half) {
    pen.Arc(Up * half, Right * radius, Forward * radius, 4);
    // With no height both ends are the same circle, as for a ball.
    if (half == 0) return;
    pen.Arc(-Up * half, Right * radius, Forward * radius, 4);
    for (const Vec3& side : {Right, -Right, Forward, -Forward}) pen.Line(side * radius - Up * half, side * radius + Up * half);
}

void DrawSolid(const Pen& outer, const Solid& solid) {
    if (!outer.IsNear(solid.Center, Length(solid.Half) + solid.Radius)) return;
    const Pen pen = outer.In(solid);
    // A rounded box is drawn with sharp corners, grown by its radius. What passes this line is a
    // ball or a capsule along y.
    if (solid.Radius == 0 || Flat(solid.Half) != Zero) return DrawBox(pen, solid.Half + solid.Radius);
    DrawCylinder(pen, solid.Radius, solid.Half.y);
    // Two crossing half circles close each end. On a ball, the halves of both ends join into full
    // circles.
    for (const Vec3& end : {Up, -Up})
        for (const Vec3& side : {Right, Forward}) pen.Arc(end * solid.Half.y, side * solid.Radius, end * solid.Radius, 2);
}

// A piece of grid below the viewer.
void DrawPlane(const Pen& pen) {
    constexpr float Cell = 5, Half = 4 * Cell;
    // The viewer's position in the plane's own space: the pen's move, turn and scale undone.
    const Vec3 seen = Conjugate(pen.Place.Rotation) * (pen.Frame.Center - pen.Place.Position) / pen.Scale;
    // Snapped to whole cells, so the grid stays put while the viewer moves: at x = 12 the middle
    // is 10.
    const Vec3 middle = Vec3(Round(seen.x / Cell), 0, Round(seen.z / Cell)) * Cell;
    for (float at = -Half; at <= Half; at += Cell) {
        pen.Line(middle + Vec3(at, 0, -Half), middle + Vec3(at, 0, Half));
        pen.Line(middle + Vec3(-Half, 0, at), middle + Vec3(Half, 0, at));
    }
}

void DrawMesh(const Pen& pen, const CollisionMesh& mesh) {
    // Leaves out an unfinished triangle at the end of the list.
    for (size_t i = 0; i < mesh.Triangles.size() / 3 * 3; ++i) {
        // Each corner is joined to the next and the third back to the first: index 5 goes to 3.
        const uint32_t from = mesh.Triangles[i], to = mesh.Triangles[i % 3 == 2 ? i - 2 : i + 1];
        if (std::max(from, to) >= mesh.Vertices.size()) continue;
        const Vec3 &a = mesh.Vertices[from], &b = mesh.Vertices[to];
        // A ball around `a` as large as the edge is long also reaches `b`, so an edge is not lost
        // when only its far end is near.
        if (pen.IsNear(a, Distance(a, b))) pen.Line(a, b);
    }
}

Kind KindOf(const Fixture& fixture) {
    // Being a trigger comes first, so a trigger on an awake body does not count as awake.
    if (fixture.Settings().IsTrigger) return Kind::Trigger;
    if (const Body* body = fixture.GetBody()) return body->IsAwake() ? Kind::Awake : Kind::Asleep;
    return fixture.Settings().Walks ? Kind::Awake : Kind::Standing;
}

void DrawSpace(Wireframe& frame, const Space& space) {
    // The query takes a box around the centre. The counters include each fixture it finds, even
    // one whose lines are then left out as too far.
    space.ForFixtures({frame.Center - frame.Reach, frame.Center + frame.Reach}, [&](const Fixture& fixture) {
        const PhysicsShape& shape = fixture.Settings().Shape;
        const Pen pen{frame, KindOf(fixture), fixture.PlaceInWorld(), fixture.Settings().Scale};
        ++frame.Colliders;
        frame.Awake += pen.What == Kind::Awake;
        for (const Solid& solid : shape.Solids()) DrawSolid(pen, solid);
        if (shape.Mesh()) DrawMesh(pen, *shape.Mesh());
        if (shape.What() == PhysicsShape::Kind::Plane) DrawPlane(pen.In(shape.Box()));
        if (shape.What() == PhysicsShape::Kind::Cylinder)
            DrawCylinder(pen.In(shape.Box()), shape.Box().Half.x, shape.Box().Half.y);
    });
    // Contact points are already in world space, so this pen has no place of its own.
    const Pen pen{frame, Kind::Contact};
    space.ForContactPoints([&](const TouchPoint& point) {
        if (!pen.IsNear(point.Position, 0)) return;
        ++frame.Contacts;
        pen.Line(point.Position, point.Position + point.Normal * 0.25f);
    });
}

}  // namespace

void Wireframe::AddSceneObjects() {
    for (const auto& space : StagePhysics::Current().Spaces()) DrawSpace(*this, *space);
    for (const WheelCollider* wheel : Stage::Current().FindAll<WheelCollider>()) {
        // The radius is the pen's scale, so the unit circle and spoke below come out at the
        // wheel's size.
        const Pen pen{*this, Kind::Awake, wheel->WorldPose(), wheel->Radius() * wheel->Owner().Scale().y};
        if (!wheel->Enabled() || !pen.IsNear(Zero, 0)) continue;
        pen.Arc(Zero, Up, Forward, 4);
        // A single spoke, so that a turn of the wheel's pose can be seen.
        pen.Line(Zero, Up);
    }
    for (const Joint* joint : Stage::Current().FindAll<Joint>()) {
        const Pen pen{*this, Kind::Joint, {joint->AnchorInWorld(), joint->Owner().Rotation() * joint->Frame()}, 0.08f};
        if (!joint->Enabled() || !pen.IsNear(Zero, 0)) continue;
        ++Joints;
        for (const Vec3& axis : {Right, Up, Forward}) pen.Line(-axis, axis);
        // Both anchors are in world space, so this line goes around the pen. It shows how far the
        // joint is pulled apart.
        Lines.push_back({joint->AnchorInWorld(), joint->ConnectedAnchorInWorld(), Kind::Joint});
    }
}

void Wireframe::AddEntities(const PhysicsWorld& world) { DrawSpace(*this, world.GetSpace()); }

}  // namespace engine
