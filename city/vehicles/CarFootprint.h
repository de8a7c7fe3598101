#pragma once

#include "city/utility/VectorExtensions.h"
#include "city/vehicles/CarHashMap.h"
#include "city/vehicles/ObstacleLayout.h"

namespace city {

// Metres from the middle of the longest vehicle to where it can touch somebody: how far to look for cars.
inline constexpr float CarReach = 11;

// Calls visit(car) for all cars that stand on this ground, or reach into it, until it returns true. Gives whether it did.
template <typename F>
bool VisitCarsOn(const CarGrid& cars, const ObstacleLayout& ground, F&& visit) {
    const Vec4& limits = ground.Limits;
    const Vec3 middle((limits.x + limits.y) / 2, 0, (limits.z + limits.w) / 2);
    const float reach = (std::max(limits.y - limits.x, limits.w - limits.z) + LongestCar) / 2;
    return cars.Near(middle, reach, [&](const CarHashEntityComponent& car) {
        return ground.Intersects({car.Position, car.Rotation, car.BoundsSize * 0.5f}) && visit(car);
    });
}

// Whether a car can touch somebody with his feet there: not from a bridge above him, nor from below his own.
inline bool IsLevelWith(const CarHashEntityComponent& car, const Vec3& feet) {
    constexpr float PedestrianHeight = 2;  // metres
    return std::abs(car.Position.y - feet.y) < PedestrianHeight;
}

// The ground that a car covers, seen from above.
class ObstacleSquare {
public:
    ObstacleSquare(const CarHashEntityComponent& car, const Vec3& extents, float offset = 0) {
        const ObstacleLayout corners(car.Position, car.Rotation, extents, offset);
        square_ = {{corners.LeftBottomPoint, corners.LeftTopPoint}, {corners.RightBottomPoint, corners.RightTopPoint}};
    }
    // Of its whole size, and `offset` metres wider on every side.
    explicit ObstacleSquare(const CarHashEntityComponent& car, float offset = 0)
        : ObstacleSquare(car, car.BoundsSize * 0.5f, offset) {}

    bool Contains(const Vec3& point) const { return VectorExtensions::PointInRectangle3D(square_, point); }
    // Where a straight way meets its outline, at height 0.
    std::optional<Vec3> FindCrossing(const Vec3& from, const Vec3& to) const {
        return VectorExtensions::FindCrossing({from, to}, square_, /*isFullCheck=*/true);
    }

private:
    VectorExtensions::Square square_;
};

}  // namespace city
