#include "city/pedestrians/LocalAvoidance.h"

#include "city/ground/Outline.h"
#include "city/vehicles/CarFootprint.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/Queries.h"
#include "engine/scene/Layers.h"

#include <functional>

namespace city::LocalAvoidance {

namespace {

constexpr Vec3 Knee{0, 0.5f, 0};  // a low wall bars the way, a kerb does not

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
                                              const Vec3& to, float radius, Entity except) {
    constexpr float Margin = 0.01f;
    const Vec3 way = Flat(to - from);
    const CarHashEntityComponent* nearest = nullptr;
    float nearestSQ = config.MaxDistanceToObstacleSQ;
    cars.Near(from, std::sqrt(nearestSQ), [&](const CarHashEntityComponent& car) {
        const Vec3 toCar = Flat(car.Position - from);
        if (car.Entity == except || LengthSquared(toCar) >= nearestSQ || Dot(way, toCar) < 0 ||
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

// In the order in which one would walk round it.
static std::array<Vec3, 4> CornersOf(const ObstacleLayout& outline, float height) {
    std::array corners{outline.LeftBottomPoint, outline.LeftTopPoint, outline.RightTopPoint, outline.RightBottomPoint};
    for (Vec3& corner : corners) corner.y = height;
    return corners;
}

std::vector<Vec3> CornersToPass(const ObstacleLayout& outline, const Vec3& from, const Vec3& to, float achieveDistanceSQ) {
    constexpr float SamePointDirection = -0.4f;  // the cosine at which two directions count as opposite
    const std::array corners = CornersOf(outline, from.y);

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

std::vector<Vec3> CornersOfOtherWay(const ObstacleLayout& outline, const Vec3& from, const std::vector<Vec3>& corners) {
    std::array all = CornersOf(outline, from.y);
    std::ranges::rotate(all, std::ranges::find(all, corners.front()));
    // Now the first corner is all[0], and its neighbours are all[1] and all[3].
    const bool goesOnTo1 =
        corners.size() > 1 ? all[1] == corners[1] : DistanceSquared(all[3], from) < DistanceSquared(all[1], from);
    std::vector<Vec3> others(all.begin() + 1, all.end());
    if (goesOnTo1) std::ranges::reverse(others);
    if (corners.size() > 1) others.pop_back();
    return others;
}

namespace {

using IsBarred = std::function<bool(const Vec3& from, const Vec3& to)>;

bool Meets(const IsBarred& isBarred, const Vec3& from, const std::vector<Vec3>& way, float radius) {
    Vec3 at = from + Knee;
    return std::ranges::any_of(way, [&](const Vec3& corner) {
        const Vec3 next = corner + Knee, start = std::exchange(at, next), along = NormalizedSafe(Flat(next - start)) * radius;
        const Vec3 aside(along.z, 0, -along.x);
        return isBarred(start, next) ||
               (radius > 0 && (isBarred(next, next + aside) || isBarred(next, next - aside) || isBarred(next, next + along)));
    });
}

}  // namespace

bool MeetsBody(const PhysicsWorld& physics, const Vec3& from, const std::vector<Vec3>& way, float radius) {
    const auto isBarred = [&](const Vec3& start, const Vec3& end) {
        return physics.CastRay(start, end, {.Categories = {.CollidesWith = CollisionCategories::Ground}}).has_value();
    };
    return Meets(isBarred, from, way, radius);
}

bool MeetsWall(const PhysicsWorld& physics, const Vec3& from, const std::vector<Vec3>& way, float radius) {
    const auto isBarred = [houses = Layers::MaskOf("Default")](const Vec3& start, const Vec3& end) {
        return CastLine(start, end, {.Layers = houses, .Triggers = false}).has_value();
    };
    return MeetsBody(physics, from, way, radius) || Meets(isBarred, from, way, radius);
}

}  // namespace city::LocalAvoidance
