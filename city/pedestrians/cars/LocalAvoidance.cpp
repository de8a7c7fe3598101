#include "city/pedestrians/LocalAvoidance.h"

#include "city/ground/Outline.h"
#include "city/vehicles/CarFootprint.h"

namespace city::LocalAvoidance {

namespace {

// The rectangle along the world's axes around a car.
Extent GetRotatedBound(const CarHashEntityComponent& car) {
    const Vec4 limits = ObstacleLayout(car.Position, car.Rotation, car.BoundsSize * 0.5f).Limits;
    return {{limits.x, limits.z}, {limits.y, limits.w}};
}

// Around a car and those between which one could not keep the offset. None when it stands alone.
std::optional<Extent> GetOverlappedBounds(const CarGrid& cars, const CarHashEntityComponent& car, float offset) {
    constexpr float Reach = 15;
    Extent group = GetRotatedBound(car);
    bool hasNeighbour = false;
    cars.Near(car.Position, Reach, [&](const CarHashEntityComponent& other) {
        const Extent bound = GetRotatedBound(other);
        if (other.Entity == car.Entity || std::abs(other.Position.y - car.Position.y) > car.BoundsSize.y ||
            !group.Grown(2 * offset).Touches(bound))
            return false;
        group.Include(bound);
        hasNeighbour = true;
        return false;
    });
    return hasNeighbour ? std::optional(group) : std::nullopt;
}

}  // namespace

const CarHashEntityComponent* FindBlockingCar(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from,
                                              const Vec3& to, float radius) {
    constexpr float Margin = 0.01f;
    const Vec3 way = Flat(to - from);
    const CarHashEntityComponent* nearest = nullptr;
    float nearestSQ = config.MaxDistanceToObstacleSQ;
    cars.Near(from, std::sqrt(nearestSQ), [&](const CarHashEntityComponent& car) {
        const Vec3 toCar = Flat(car.Position - from);
        if (LengthSquared(toCar) >= nearestSQ || Dot(way, toCar) < 0 ||
            std::abs(car.Position.y - from.y) > config.MaxHeightDiff ||
            LengthSquared(car.Velocity) > config.MaxObstacleSpeed * config.MaxObstacleSpeed)
            return false;
        if (ObstacleSquare(car, radius + Margin).FindCrossing(from, to)) nearest = &car, nearestSQ = LengthSquared(toCar);
        return false;
    });
    return nearest;
}

ObstacleLayout Outline(const CarGrid& cars, const CarHashEntityComponent& car, float radius,
                       const ObstacleAvoidanceSettingsData& settings) {
    const float offset = settings.ObstacleAvoidanceOffset;
    if (settings.ObstacleAvoidanceMethod == ObstacleAvoidanceMethod::FindNeighbors) {
        if (const std::optional<Extent> group = GetOverlappedBounds(cars, car, offset))
            return {AtHeight(group->Middle()), Identity, AtHeight(group->High - group->Middle()), offset};
    }
    return {car.Position, car.Rotation, car.BoundsSize * 0.5f, radius + offset};
}

std::vector<Vec3> CornersToPass(const ObstacleLayout& outline, const Vec3& from, const Vec3& to, float achieveDistanceSQ) {
    constexpr float SamePointDirection = -0.4f;  // the cosine at which two directions count as opposite
    std::array corners{outline.LeftBottomPoint, outline.LeftTopPoint, outline.RightTopPoint, outline.RightBottomPoint};
    for (Vec3& corner : corners) corner.y = from.y;

    // The corner at which one stands has been passed.
    const auto distanceTo = [&](const Vec3& corner) {
        const float distance = DistanceSquared(corner, from);
        return distance > achieveDistanceSQ ? distance : INFINITY;
    };
    const auto nearest = std::ranges::min_element(corners, {}, distanceTo) - corners.begin();
    const Vec3 first = corners[nearest], previous = corners[(nearest + 3) % 4], next = corners[(nearest + 1) % 4];
    if (distanceTo(first) == INFINITY) return {first};
    const Vec3 second = DistanceSquared(previous, to) < DistanceSquared(next, to) ? previous : next;

    const Vec3 along = NormalizedSafe(second - first);
    if (Dot(along, NormalizedSafe(Flat(to - from))) <= SamePointDirection) return {first};
    if (Dot(along, NormalizedSafe(first - from)) <= SamePointDirection) return {second};
    return {first, second};
}

}  // namespace city::LocalAvoidance
