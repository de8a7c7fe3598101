#include "game/property/FurnitureSpot.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "game/property/PlaceableObject.h"
#include "game/property/PropertyArea.h"
#include "game/property/Support.h"

#include <glm/geometric.hpp>

namespace game {

std::vector<Vec2> PlacesBeside(Vec2 from, std::span<const Rectangle> taken, std::span<const Rectangle> edges, float reach) {
    std::vector<float> xs{from.x}, zs{from.y};
    for (const std::span<const Rectangle> each : {taken, edges}) {
        for (const Rectangle& one : each) {
            xs.insert(xs.end(), {one.Low.x, one.High.x});
            zs.insert(zs.end(), {one.Low.y, one.High.y});
        }
    }
    std::vector<Vec2> places;
    for (const float x : xs) {
        for (const float z : zs) {
            const auto holdsIt = [&](const Rectangle& one) {
                return x > one.Low.x && x < one.High.x && z > one.Low.y && z < one.High.y;
            };
            if (glm::distance(from, {x, z}) <= reach && std::ranges::none_of(taken, holdsIt)) places.emplace_back(x, z);
        }
    }
    std::ranges::stable_sort(places, {}, [&](Vec2 place) { return glm::distance(from, place); });
    return places;
}

namespace {

bool IsFurniture(const SceneObject& object) {
    const PlaceableObject* building = object.GetInParents<PlaceableObject>();
    return building && building->placeableSO && building->placeableSO->type == PlaceableSO::Type::Object;
}

// Where the middle of a thing must not be, so that it doesn't touch what is there; or else where it must be to lie inside.
Rectangle Around(const SolidBounds& bounds, Vec2 half) {
    return {Vec2(bounds.Min.x, bounds.Min.z) - half, Vec2(bounds.Max.x, bounds.Max.z) + half};
}

// One thing that looks for its spot. All that is built lies along the axes of the world.
struct Seeker {
    Vec3 Half;
    const PropertyArea& Ground;
    QueryFilter Floors{.Layers = Layers::MaskOf({"Ground", "PlaceableFloor"}), .Triggers = false, .WorldOf = &Ground.Owner()};

    // On a floor that ends below it, it would hang in the air.
    bool StandsFirmly(const Vec3& middle) const {
        return std::ranges::all_of(FeetOf({middle - Half, middle + Half}), [&](const Vec3& foot) {
            return Ground.Contains(foot) && CastRay(foot + Up * Unevenness, -Up, 2 * Unevenness, Floors);
        });
    }

    std::optional<Vec3> Beside(const Vec3& from, std::span<const Rectangle> taken, std::span<const Rectangle> edges,
                               float reach) const {
        for (const Vec2 place : PlacesBeside({from.x, from.z}, taken, edges, reach)) {
            const Vec3 middle{place.x, from.y, place.y};
            if (StandsFirmly(middle) && !FurnitureSpot::IsWallBetween(from, middle, Ground.Owner())) return middle;
        }
        return std::nullopt;
    }
};

}  // namespace

bool FurnitureSpot::IsWallBetween(const Vec3& from, const Vec3& to, const SceneObject& inWorld, const SceneObject* replaced) {
    const QueryFilter built{.Layers = Layers::MaskOf({"Placeable", "PlaceableFloor"}), .Triggers = false, .WorldOf = &inWorld};
    const std::vector<Hit> met = CastRayAll(from, to - from, glm::distance(from, to), built);
    return std::ranges::any_of(
        met, [&](const Hit& hit) { return !IsFurniture(*hit.Object) && !(replaced && hit.Object->IsBelow(*replaced)); });
}

FurnitureSpot FurnitureSpot::For(const PlaceableSO& kind, const Quat& rotation, const Hit& aim, const PropertyArea& ground) {
    constexpr float OffWall = 0.05f, Deepest = 30;  // m
    const Seeker seeker{.Half = glm::abs(rotation * kind.GetSize()) / 2.0f, .Ground = ground};
    const Vec3 half = seeker.Half;
    const Vec2 sides{half.x, half.z};
    const std::optional<Hit> floor = CastRay(aim.Point + aim.Normal * OffWall, -Up, Deepest, seeker.Floors);
    const Vec3 wanted = (floor ? floor->Point : aim.Point) + Up * half.y;
    if (!floor) return {wanted};

    const float reach = glm::length(sides) + OffWall;
    std::vector<Rectangle> solid, all;
    const QueryBox region{.Center = wanted, .Half = half + Vec3(reach, -PlaceableSO::Play / 2, reach)};
    for (const Collider* each : OverlapBox(region, PlaceableSO::Obstacles(ground.Owner()))) {
        all.push_back(Around(each->Bounds(), sides));
        if (!IsFurniture(each->Owner())) solid.push_back(all.back());
    }
    const Rectangle edges[] = {Around(floor->Collider->Bounds(), -sides), Around(ground.Bounds(), -sides)};
    const std::optional<Vec3> offWalls = seeker.Beside(wanted, solid, edges, reach);
    if (!offWalls) return {wanted};
    // Other furniture pushes it aside by much less than its own size. So a second click, at what the first one has bought or at
    // the wall behind it, buys no second one.
    const float aside = IsFurniture(*aim.Object) ? 0 : std::min(half.x, half.z) / 2;
    const std::optional<Vec3> spot = seeker.Beside(*offWalls, all, edges, aside);
    return {spot.value_or(*offWalls), spot.has_value()};
}

}  // namespace game
