/*
 * Answers questions about the colliders of the current stage: what a ray or a moving shape would
 * hit, and what a sphere or box overlaps. A call turns its arguments into a probe or cast, fetches
 * the settled space that the filter asks for, and translates the fixtures found back into
 * colliders and their objects. The variants that take a span run the same query and copy what
 * fits.
 */
#include "engine/physics/Queries.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/objects/StagePhysics.h"
#include "engine/physics/space/Batches.h"
#include "engine/scene/Stage.h"

#include <glm/gtc/quaternion.hpp>

#include <algorithm>

namespace engine {

using namespace physics;

// The point is narrowed to a Vec3 here, at the very end, after the search itself has worked with
// the exact positions.
Hit physics::HitOf(const Strike& strike) {
    Collider& collider = ColliderOf(*strike.Target);
    return {&collider, &collider.Owner(), Vec3(strike.Point), strike.Normal, strike.Distance};
}

namespace {

const Space& SpaceFor(const QueryFilter& filter) {
    // Without a stage the queries run against this empty space and find nothing, so callers need
    // no check of their own.
    static const Space nowhere;
    if (!Stage::FindCurrent()) return nowhere;
    StagePhysics& physics = StagePhysics::Current();
    // Colliders only note their changes, so the physics is settled before a space is handed out. A
    // query made right after a move would otherwise be answered from the old state.
    physics.Settle();
    return *physics.SpaceOf(filter.WorldOf);
}

Choice ChoiceOf(const QueryFilter& filter) { return {{.CollidesWith = filter.Layers}, filter.Triggers}; }

Probe SphereAt(const Vec3& center, float radius) { return {Exact(center), PhysicsShape::Sphere(radius)}; }
// A query box is given by its half size, while the shape takes the full one.
Probe BoxAt(const QueryBox& box) { return {Exact(box.Center), PhysicsShape::Box(box.Half * 2.0f), box.Rotation}; }

Probe CapsuleBetween(const Vec3& end1, const Vec3& end2, float radius) {
    const Vec3 axis = NormalizedSafe(end2 - end1);
    // The height includes the round ends: ends 2 m apart with radius 0.5 make 3 m. If both ends
    // are the same point there is no axis to turn to, so the capsule stays unturned and amounts to
    // a sphere.
    return {(Exact(end1) + Exact(end2)) * 0.5, PhysicsShape::Capsule(radius, Distance(end1, end2) + 2 * radius),
            axis == Zero ? Identity : Quat(Up, axis)};
}

// The space is passed in and not looked up here, so that CastBoxes can fetch all of its spaces
// beforehand.
std::optional<Hit> Nearest(const Space& space, const Cast& cast, const QueryFilter& filter) {
    const std::optional<Strike> strike = space.CastNearest(cast, ChoiceOf(filter));
    return strike ? std::optional(HitOf(*strike)) : std::nullopt;
}

std::vector<Hit> All(const Cast& cast, const QueryFilter& filter) {
    std::vector<Hit> hits;
    for (const Strike& strike : SpaceFor(filter).CastAll(cast, ChoiceOf(filter))) hits.push_back(HitOf(strike));
    return hits;
}

std::vector<Collider*> Overlapping(const Probe& probe, const QueryFilter& filter) {
    std::vector<Collider*> colliders;
    for (const Fixture* fixture : SpaceFor(filter).Overlap(probe, ChoiceOf(filter))) colliders.push_back(&ColliderOf(*fixture));
    return colliders;
}

template <typename T>
int Fill(std::span<T> buffer, const std::vector<T>& all) {
    // Copies no more than the buffer holds but returns how many were found. With 5 hits and room
    // for 3, it fills 3 and returns 5, so the caller must not loop up to the result without
    // comparing it with the buffer's size.
    std::copy_n(all.begin(), std::min(all.size(), buffer.size()), buffer.begin());
    return static_cast<int>(all.size());
}

}  // namespace

std::optional<Hit> CastRay(const Vec3& origin, const Vec3& direction, float length, const QueryFilter& filter) {
    return Nearest(SpaceFor(filter), {{Exact(origin)}, direction, length}, filter);
}

std::optional<Hit> CastLine(const Vec3& from, const Vec3& to, const QueryFilter& filter) {
    // The direction is passed on with its full length, and the reach is given beside it as the
    // distance between the points.
    return CastRay(from, to - from, Distance(from, to), filter);
}

std::vector<Hit> CastRayAll(const Vec3& origin, const Vec3& direction, float length, const QueryFilter& filter) {
    return All({{Exact(origin)}, direction, length}, filter);
}

int CastRayAll(std::span<Hit> hits, const Vec3& origin, const Vec3& direction, float length, const QueryFilter& filter) {
    return Fill(hits, CastRayAll(origin, direction, length, filter));
}

std::vector<Hit> CastSphereAll(const Vec3& origin, float radius, const Vec3& direction, float length,
                               const QueryFilter& filter) {
    // What the sphere already touches at its start is counted too. The ray and box casts do not
    // ask for this.
    return All({SphereAt(origin, radius), direction, length, AtStart::Counts}, filter);
}

int CastSphereAll(std::span<Hit> hits, const Vec3& origin, float radius, const Vec3& direction, float length,
                  const QueryFilter& filter) {
    return Fill(hits, CastSphereAll(origin, radius, direction, length, filter));
}

std::vector<Hit> CastCapsuleAll(const Vec3& end1, const Vec3& end2, float radius, const Vec3& direction, float length,
                                const QueryFilter& filter) {
    return All({CapsuleBetween(end1, end2, radius), direction, length, AtStart::Counts}, filter);
}

// There is one result for each cast, so the first one always exists.
std::optional<Hit> CastBox(const BoxCast& cast) { return CastBoxes({&cast, 1})[0]; }

std::vector<std::optional<Hit>> CastBoxes(std::span<const BoxCast> casts) {
    std::vector<const Space*> spaces;
    // Fetching a space may settle the physics, which changes it. Doing this for all casts before
    // the batches leaves only the casting itself to be done inside them.
    for (const BoxCast& cast : casts) spaces.push_back(&SpaceFor(cast.Filter));
    // Sized in advance, so that each cast writes to its own place and the results keep the order
    // of the casts, whichever is finished first.
    std::vector<std::optional<Hit>> hits(casts.size());
    InBatches(casts.size(), [&](size_t i, int) {
        hits[i] = Nearest(*spaces[i], {BoxAt(casts[i].Box), casts[i].Direction, casts[i].Length}, casts[i].Filter);
    });
    return hits;
}

std::vector<Collider*> OverlapSphere(const Vec3& center, float radius, const QueryFilter& filter) {
    return Overlapping(SphereAt(center, radius), filter);
}

int OverlapSphere(std::span<Collider*> colliders, const Vec3& center, float radius, const QueryFilter& filter) {
    // The whole list is made first, so the buffer limits what is copied and not the work of the
    // search.
    return Fill(colliders, OverlapSphere(center, radius, filter));
}

std::vector<Collider*> OverlapBox(const QueryBox& box, const QueryFilter& filter) { return Overlapping(BoxAt(box), filter); }

int OverlapBox(std::span<Collider*> colliders, const QueryBox& box, const QueryFilter& filter) {
    return Fill(colliders, OverlapBox(box, filter));
}

bool SphereTouches(const Vec3& center, float radius, const QueryFilter& filter) {
    // Collects all overlaps even though one would do, so it costs as much as OverlapSphere.
    return !OverlapSphere(center, radius, filter).empty();
}

bool BoxTouches(const QueryBox& box, const QueryFilter& filter) { return !OverlapBox(box, filter).empty(); }

}  // namespace engine
