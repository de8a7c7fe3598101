#pragma once

#include "city/utility/VectorExtensions.h"
#include "city/vehicles/Components.h"
#include "city/vehicles/ObstacleLayout.h"

namespace city {

// Metres from the middle of the longest vehicle to where it can touch somebody: how far to look for cars.
inline constexpr float CarReach = 11;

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
