/*
 * Checks ray casts and capsule sweeps against boxes, spheres and capsules, then against meshes and
 * planes. Expected hits come from a table worked out by hand, and from random solids whose gap to
 * the probe is computed apart from the engine. Colliders go on the stage of the base fixture and
 * are queried with no frame in between, so a change has to show in the very next query. The table
 * and the random test share one collider at the origin and replace its solids case by case.
 */
#include "engine/base/Random.h"
#include "engine/physics/Queries.h"
#include "tests/engine/physics/TestYard.h"

#include <glm/common.hpp>

namespace engine {
namespace {

// The points around a line (a capsule), around a point (a sphere), or a point.
struct Probe {
    // Equal ends make a ball. With a radius of 0 only End1 counts, as Sweep then casts a ray from
    // it.
    Vec3 End1, End2;
    float Radius;
};

struct Solids : TestYard {
    // Its object is at the origin, so centers given to SetSolids are also places in the world.
    SolidsCollider& list = Put<SolidsCollider>(Zero);

    static std::optional<Hit> Sweep(const Probe& probe, const Vec3& direction, float length) {
        if (probe.Radius == 0) return CastRay(probe.End1, direction, length);
        const std::vector<Hit> hits = CastCapsuleAll(probe.End1, probe.End2, probe.Radius, direction, length);
        // Taking the first hit is enough because the tests that sweep keep a single solid in the
        // list.
        return hits.empty() ? std::nullopt : std::optional(hits[0]);
    }
};

TEST_F(Solids, StandWhereTheirObjectIsAfterAChange) {
    auto& standing = Put<StandingShapeCollider>({10, 0, 0});
    standing.SetShape(PhysicsShape::Solids({{.Center = {0, 0, 5}, .Half = {1, 1, 1}}}));
    // The change comes after the shape is set. If it put the solids back without the object's
    // position, the box would lie around x = 0 and not be hit at 10 - 1 = 9.
    standing.SetFriction(0.1f);
    const std::optional<Hit> hit = CastRay({0, 0, 5}, Right, 20);
    ASSERT_TRUE(hit);
    EXPECT_NEAR(hit->Distance, 9, 1e-4);
}

TEST_F(Solids, AreMadeWhenSomethingComesNear) {
    int made = 0;
    Put<StandingShapeCollider>({10, 0, 0}).SetShape(PhysicsShape::SolidsWhenNeeded([&made] {
        ++made;
        return std::vector<Solid>{{.Center = {0, 0, 5}, .Half = {1, 1, 1}}};
    }));
    // The box ends at z = 6 and this ray runs at z = 50, so the bounds are enough to rule it out,
    // and they cost one call of the maker.
    EXPECT_FALSE(CastRay({0, 0, 50}, Right, 20));
    EXPECT_EQ(made, 1) << "for its bounds";
    // The first of these rays gets within the bounds and has the solids made again. The second
    // finds them kept, so the total is 2 and not 3.
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(CastRay({0, 0, 5}, Right, 20));
    EXPECT_EQ(made, 2);
}

TEST_F(Solids, AreTouchedWhereTheyShouldBe) {
    const Solid box{.Center = {10, 0, 0}, .Half = {1, 2, 3}};
    // A quarter turn about Up swaps the half sizes along x and z, so the near face is at 10 - 3 =
    // 7 instead of 9.
    const Solid turned{.Center = {10, 0, 0}, .Rotation = AngleAxis(90, Up), .Half = {1, 2, 3}};
    const Solid sphere{.Center = {10, 0, 0}, .Radius = 2};
    // A solid is a box grown by its radius. With one half size above 0 it becomes a capsule along
    // that axis, here reaching 1 + 0.5 = 1.5 up from its center.
    const Solid capsule{.Center = {10, 0, 0}, .Half = {0, 1, 0}, .Radius = 0.5f};
    const auto point = [](const Vec3& at) { return Probe{at, at, 0}; };
    const struct {
        const char* What;
        Solid Target;
        Probe Moving;
        // Needn't have length 1: along {5, 0, 0} the box is still 9 away. A zero direction has to
        // miss.
        Vec3 Direction;
        float Distance;  // below 0: a miss
        // Not read for a miss. For a probe that overlaps at the start, the normal is the direction
        // reversed.
        Vec3 Point, Normal;
    } cases[] = {
        {"ray, box", box, point({0, 0, 0}), {5, 0, 0}, 9, {9, 0, 0}, {-1, 0, 0}},
        {"ray, box from the far side", box, point({10, 1, 9}), {0, 0, -1}, 6, {10, 1, 3}, {0, 0, 1}},
        {"ray, turned box", turned, point({0, 0, 0}), {1, 0, 0}, 7, {7, 0, 0}, {-1, 0, 0}},
        {"ray past a box", box, point({0, 0, 3.01f}), {1, 0, 0}, -1, {}, {}},
        {"ray away from a box", box, point({0, 0, 0}), {-1, 0, 0}, -1, {}, {}},
        {"ray to an edge, askew", box, point({8, 0, -4}), {1, 0, 1}, std::sqrt(2.0f), {9, 0, -3}, {-0.70711f, 0, -0.70711f}},
        {"ray, sphere", sphere, point({0, 0, 0}), {1, 0, 0}, 8, {8, 0, 0}, {-1, 0, 0}},
        {"ray, capsule's round end", capsule, point({10, 9, 0}), {0, -1, 0}, 7.5f, {10, 1.5f, 0}, {0, 1, 0}},
        {"ray, capsule's side", capsule, point({0, 1, 0}), {1, 0, 0}, 9.5f, {9.5f, 1, 0}, {-1, 0, 0}},
        {"ball, box", box, {{0, 0, 0}, {0, 0, 0}, 1}, {1, 0, 0}, 8, {9, 0, 0}, {-1, 0, 0}},
        {"ball past a box's edge", box, {{0, 0, 4.01f}, {0, 0, 4.01f}, 1}, {1, 0, 0}, -1, {}, {}},
        {"ball that touches already", sphere, {{8, 0, 0}, {8, 0, 0}, 1}, {0, 0, 1}, 0, {8, 0, 0}, {0, 0, -1}},
        {"lying capsule, box", box, {{0, 0, -9}, {0, 0, 9}, 0.5f}, {1, 0, 0}, 8.5f, {9, 0, 0}, {-1, 0, 0}},
        {"upright capsule lands on a box", box, {{10, 9, 0}, {10, 11, 0}, 0.5f}, {0, -1, 0}, 6.5f, {10, 2, 0}, {0, 1, 0}},
        {"crossed capsules", capsule, {{0, 0, -1}, {0, 0, 1}, 0.5f}, {1, 0, 0}, 9, {9.5f, 0, 0}, {-1, 0, 0}},
        {"no direction", box, point({0, 0, 0}), {0, 0, 0}, -1, {}, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.What);
        list.SetSolids({c.Target});
        const auto hit = Sweep(c.Moving, c.Direction, Endless);
        ASSERT_EQ(hit.has_value(), c.Distance >= 0);
        if (!hit) continue;
        EXPECT_NEAR(hit->Distance, c.Distance, 1e-4f);
        // Where a whole line touches, any point of it will do.
        if (c.Moving.End1 == c.Moving.End2 || c.Target.Half.x == 0) {
            // This leaves out the lying and the upright capsule against the box. The crossed
            // capsules meet in one point and are checked.
            EXPECT_THAT(hit->Point, IsNear(c.Point, 1e-3f));
        }
        EXPECT_THAT(hit->Normal, IsNear(c.Normal, 1e-4f));
        // The length is inclusive, so a distance taken from a hit can be used as the length of
        // another sweep.
        EXPECT_TRUE(Sweep(c.Moving, c.Direction, hit->Distance)) << "just as far";
        // Cut 0.001 short, the sweep must miss. Where the probe touches at the start, the length
        // is held at 0 and the hit stays.
        EXPECT_EQ(Sweep(c.Moving, c.Direction, std::max(0.0f, c.Distance - 0.001f)).has_value(), c.Distance == 0);
    }
}

// Walks each way in small steps, and compares with the distances that plain geometry gives.
TEST_F(Solids, SweepsAgreeWithGeometry) {
    // The fixed seed gives the same cases in each run, so the index in a failure message leads
    // back to the same solid and probe.
    RandomGenerator random(7);
    const auto vector = [&](float reach) {
        // Two draws come first because the order of arguments in one call is up to the compiler,
        // and the same seed could then give other vectors.
        const float x = random.NextFloat(-reach, reach), y = random.NextFloat(-reach, reach);
        return Vec3(x, y, random.NextFloat(-reach, reach));
    };
    int touched = 0;
    for (int i = 0; i < 3000; ++i) {
        // i = 1 gives a rounded box, 2 a sharp one, 3 a sphere and 6 a bare point.
        const Solid solid{.Center = vector(3),
                          .Rotation = FromEuler(vector(180)),
                          .Half = i % 3 ? glm::abs(vector(2)) : Zero,
                          .Radius = i % 2 ? random.NextFloat(0.1f, 1) : 0};
        const Vec3 start = vector(8);
        // i = 1 gives a capsule, 4 a ball and 5 a ray. Both conditions contain i % 5, so a ray has
        // equal ends.
        const Probe probe{start, i % 4 && i % 5 ? start + vector(2) : start, i % 5 ? random.NextFloat(0.1f, 1) : 0};
        // The pull back to the origin, where the solids are, makes hits frequent.
        const Vec3 way = Normalized(vector(1) - start * 0.2f);
        // Each of 33 points on the probe's line is turned into the solid's own frame and clamped
        // to the box, which gives the nearest point of the box. Both radii come off that distance,
        // and the smallest result is the gap. Steps of 1/32 are exact in binary, so the far end is
        // included. For equal ends the step of 2 stops after one point.
        const auto gapAfter = [&](float went) {
            float gap = Endless;
            for (float along = 0; along <= 1; along += probe.End1 == probe.End2 ? 2 : 1 / 32.0f) {
                const Vec3 local =
                    Conjugate(solid.Rotation) * (Lerp(probe.End1, probe.End2, along) + way * went - solid.Center);
                gap = std::min(gap, Distance(local, glm::clamp(local, -solid.Half, solid.Half)) - solid.Radius - probe.Radius);
            }
            return gap;
        };
        list.SetSolids({solid});
        const auto hit = Sweep(probe, way, 20);
        if (gapAfter(0) <= 0) {
            // A ray that starts inside a solid doesn't hit it, while a ball or capsule reports a
            // hit at distance 0.
            ASSERT_TRUE(probe.Radius == 0 ? !hit : hit && hit->Distance == 0) << i;
            continue;
        }
        // There must be a gap all the way to the hit, or over the full 20 without one. This
        // catches both late hits and missed ones.
        for (float went = 0; went < (hit ? hit->Distance - 0.001f : 20); went += 0.25f)
            ASSERT_GT(gapAfter(went), 0) << i << " at " << went;
        if (!hit) continue;
        ++touched;
        // A long probe gets more room, since its true nearest point may lie between two of the
        // sampled ones.
        ASSERT_NEAR(gapAfter(hit->Distance), 0, probe.End1 == probe.End2 ? 1e-4f : 0.02f) << i;
    }
    // Without this the test could pass on misses alone.
    EXPECT_GT(touched, 400);
}

TEST_F(Solids, MeshesAndPlanesAnswerToo) {
    auto& mesh = Put<MeshCollider>({0, 1, 0});
    mesh.SetMesh(FloorMesh(10, 5));
    // The surface now follows y = 1 + x, so the ray down at x = 1 meets it at y = 2.
    mesh.Owner().SetRotation(AngleAxis(45, Forward));
    auto& plane = Put<PlaneCollider>({0, -10, 0});
    EXPECT_THAT(CastRay({1, 9, 1}, -Up)->Point, IsNear(Vec3(1, 2, 1), 1e-3f));
    EXPECT_THAT(CastRay({0, 9, 1}, -Up)->Normal, IsNear(Normalized(Vec3(-1, 1, 0)), 1e-4f));
    // From below, the same triangles answer with the opposite normal.
    EXPECT_THAT(CastRay({1, -9, 1}, Up)->Normal, IsNear(Normalized(Vec3(1, -1, 0)), 1e-4f));
    EXPECT_THAT(mesh.NearestPoint({0, 1, 30}), IsNear(Vec3(0, 1, 5), 1e-3f));
    EXPECT_THAT(CastRay({9000, 0, 0}, {1, -1, 0})->Point, IsNear(Vec3(9010, -10, 0), 1e-3f));
    EXPECT_FALSE(CastRay({0, -11, 0}, -Up));
    EXPECT_EQ(plane.NearestPoint({3, 0, 4}), Vec3(3, -10, 4));

    CollisionMesh broken = CubeMesh(2);
    // Adds a triangle with a vertex beyond the cube's 8, one without area, and a lone index that
    // completes no triangle. The sound triangles must go on working.
    broken.Triangles.insert(broken.Triangles.end(), {0, 1, 99, 2, 2, 2, 5});
    mesh.SetMesh(broken);
    // The object is still turned by 45 degrees, so the cube stands on an edge and reaches the
    // square root of 2 above its middle at y = 1.
    EXPECT_NEAR(CastRay({0, 9, 0}, -Up)->Point.y, 1 + std::sqrt(2.0f), 1e-3f);
    EXPECT_THAT(mesh.Bounds().Max, IsNear(Vec3(std::sqrt(2.0f), 1 + std::sqrt(2.0f), 1), 1e-3f));
    // An empty mesh leaves nothing to hit, and the ray goes on to the plane.
    mesh.SetMesh({});
    EXPECT_EQ(CastRay({0, 9, 0}, -Up)->Collider, &plane);
}

}  // namespace
}  // namespace engine
