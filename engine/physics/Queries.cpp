/*
 * Answers casts and overlaps in two stages: the tree yields colliders whose bounds the query may
 * touch, then an exact test against the placed shape decides. Rays, spheres and capsules are all a
 * Probe, a segment with a radius, so the casts share one path through Cast(). Fetching the tree
 * first places all colliders that changed since the last query. The tree's order depends on how it
 * was built, so results are put in order by distance, or by the colliders' numbers where that
 * doesn't decide.
 */
#include "engine/physics/Queries.h"

#include "engine/physics/ColliderWorld.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/SceneObject.h"

#include <glm/common.hpp>

#include <algorithm>

namespace engine {

namespace {

// Activity is looked up at query time, since the tree may still hold colliders that are switched
// off.
bool Answers(const PlacedCollider& collider, const QueryFilter& filter) {
    return (filter.Triggers || !collider.IsTrigger) && collider.Owner->IsActiveAndEnabled() &&
           !collider.Owner->Owner().IsTemplate();
}

// A point on its way through bounds.
struct Ray {
    Vec3 Origin;
    Vec3 Inverse;  // of the direction

    Ray(const Vec3& origin, const Vec3& direction) : Origin(origin) {
        // Huge instead of endless, which would give no number where the ray runs along a side.
        for (int i = 0; i < 3; ++i) Inverse[i] = std::abs(direction[i]) > 1e-20f ? 1 / direction[i] : 1e20f;
    }
    // Each axis gives the stretch of way between its two sides; the ray is inside from the latest
    // entry to the earliest exit. From 0 along x, bounds with x from 2 to 4 and y from -1 to 1
    // give x 2 to 4 and y -1e20 to 1e20, so it enters at 2. An origin inside gives 0.
    bool Enters(const SolidBounds& bounds, float& distance) const {
        const Vec3 a = (bounds.Min - Origin) * Inverse, b = (bounds.Max - Origin) * Inverse;
        // Along a negative direction the far side comes first, so the two are sorted.
        const Vec3 in = glm::min(a, b), out = glm::max(a, b);
        distance = std::max({in.x, in.y, in.z, 0.0f});
        return distance <= std::min({out.x, out.y, out.z});
    }
};

// Calls `found(touch, collider)` for what the probe touches, near bounds first. `length` may shrink meanwhile.
template <typename Found>
void Cast(const Probe& probe, const Vec3& direction, const float& length, const QueryFilter& filter, Found&& found) {
    // With unit length, the distances of the bounds can be compared with `length`. Without a
    // direction nothing is found, not even what the probe touches already.
    const Vec3 way = NormalizedSafe(direction);
    if (way == Zero) return;
    const Ray ray((probe.End1 + probe.End2) * 0.5f, way);
    // Bounds grown by the probe's own extents let its centre stand for all of it. Ends 2 apart
    // along y with radius 0.5 give (0.5, 1.5, 0.5). This may let through too much, never too
    // little; Sweep() sorts that out.
    const Vec3 room = glm::abs(probe.End1 - probe.End2) * 0.5f + probe.Radius;
    ColliderWorld::Get().Tree().Walk(
        filter.Layers, length,
        [&](const SolidBounds& bounds, float& distance) {
            return ray.Enters({bounds.Min - room, bounds.Max + room}, distance);
        },
        [&](const PlacedCollider& collider) {
            // `length` is read anew for each collider, so a hit that shortened it narrows the
            // later sweeps too.
            const auto touch = Sweep(collider.Shape, probe, direction, length);
            if (touch && Answers(collider, filter)) found(*touch, collider);
        });
}

Hit MakeHit(const Contact& touch, const PlacedCollider& collider) {
    return {collider.Owner, &collider.Owner->Owner(), touch.Point, touch.Normal, touch.Distance};
}

enum class AtStart { Counts, Skipped };

std::vector<Hit> CastAll(const Probe& probe, const Vec3& direction, float length, const QueryFilter& filter, AtStart atStart) {
    std::vector<std::pair<Contact, const PlacedCollider*>> found;
    Cast(probe, direction, length, filter, [&](const Contact& touch, const PlacedCollider& collider) {
        if (atStart == AtStart::Counts || touch.Distance > 0) found.emplace_back(touch, &collider);
    });
    // Near bounds first doesn't mean near touches first, as a shape may lie deep inside its
    // bounds. Equal distances go by number, which keeps the result independent of the tree's
    // layout.
    std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) {
        return std::pair(a.first.Distance, a.second->Order) < std::pair(b.first.Distance, b.second->Order);
    });
    std::vector<Hit> hits;
    for (const auto& [touch, collider] : found) hits.push_back(MakeHit(touch, *collider));
    return hits;
}

}  // namespace

// Each hit shortens `length`, which the walk reads by reference: after one at 5, bounds entered at
// 7 are passed over. Colliders touched at distance 0 are skipped, so a ray doesn't hit what it
// starts in.
std::optional<Hit> CastRay(const Vec3& origin, const Vec3& direction, float length, const QueryFilter& filter) {
    Contact nearest;
    const PlacedCollider* first = nullptr;
    Cast({origin, origin, 0}, direction, length, filter, [&](const Contact& touch, const PlacedCollider& collider) {
        // Of two at the same distance, the lower number wins, whichever the walk meets first.
        if (touch.Distance <= 0 || (first && touch.Distance == length && first->Order < collider.Order)) return;
        nearest = touch;
        first = &collider;
        length = touch.Distance;  // nothing farther matters from now on
    });
    if (!first) return std::nullopt;
    return MakeHit(nearest, *first);
}

std::vector<Hit> CastRayAll(const Vec3& origin, const Vec3& direction, float length, const QueryFilter& filter) {
    return CastAll({origin, origin, 0}, direction, length, filter, AtStart::Skipped);
}

std::vector<Hit> CastSphereAll(const Vec3& origin, float radius, const Vec3& direction, float length,
                               const QueryFilter& filter) {
    // Unlike a ray, a sphere or capsule also reports what it touches before it moves, at distance
    // 0.
    return CastAll({origin, origin, radius}, direction, length, filter, AtStart::Counts);
}

std::vector<Hit> CastCapsuleAll(const Vec3& end1, const Vec3& end2, float radius, const Vec3& direction, float length,
                                const QueryFilter& filter) {
    return CastAll({end1, end2, radius}, direction, length, filter, AtStart::Counts);
}

std::vector<Collider*> OverlapSphere(const Vec3& center, float radius, const QueryFilter& filter) {
    std::vector<const PlacedCollider*> found;
    const Probe probe{center, center, radius};
    const SolidBounds bounds{center - radius, center + radius};
    ColliderWorld::Get().Tree().Walk(
        filter.Layers, Endless, [&](const SolidBounds& other, float&) { return bounds.Touches(other); },
        [&](const PlacedCollider& collider) {
            if (Overlap(collider.Shape, probe) && Answers(collider, filter)) found.push_back(&collider);
        });
    std::sort(found.begin(), found.end(), [](auto* a, auto* b) { return a->Order < b->Order; });
    std::vector<Collider*> colliders;
    for (const PlacedCollider* collider : found) colliders.push_back(collider->Owner);
    return colliders;
}

}  // namespace engine
