/*
 * Tells from the navigation areas whether a place is on or beside a road, and moves such a place
 * onto the pavement.
 */
#include "city/player/band/AwayFromRoad.h"

#include "engine/navigation/Navigation.h"

namespace city {

static constexpr NavFilter OffTheRoad{.Areas = AllNavAreas & ~MaskOf(NavArea::Road)};
static constexpr NavFilter OnTheRoad{.Areas = MaskOf(NavArea::Road)};

bool IsOnRoad(const Vec3& place) {
    constexpr float Edge = 0.1f;  // metres
    // At the seam both areas may be within reach, and then the place counts as off the road.
    return !Navigation::NearestPoint(place, Edge, OffTheRoad) && Navigation::NearestPoint(place, Edge, OnTheRoad);
}

bool IsInWayOfCars(const Vec3& place) {
    constexpr float FromKerb = 0.7f;  // metres
    return IsOnRoad(place) || Navigation::NearestPoint(place, FromKerb, OnTheRoad);
}

Vec3 AwayFromRoad(const Vec3& place) {
    constexpr float FromKerb = 1.5f, Farthest = 20;  // metres: to the middle of the widest crossing
    const std::optional<Vec3> road = Navigation::NearestPoint(place, FromKerb, OnTheRoad);
    const std::optional<Vec3> pavement = Navigation::NearestPoint(place, Farthest, OffTheRoad);
    if (!road || !pavement) return place;
    // The kerb is the nearest point of whichever area the place is not in. From 0.5 m beside the
    // road one ends up 1.5 m from it; from 2 m one stays put.
    const Vec3 kerb = IsOnRoad(place) ? *pavement : *road;
    return kerb + NormalizedSafe(Flat(*pavement - *road)) * FromKerb;
}

}  // namespace city
