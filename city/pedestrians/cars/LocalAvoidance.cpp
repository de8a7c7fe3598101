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

bool StandsBetween(const CarHashEntityComponent& car, const Vec3& from, const Vec3& to, float radius) {
    const ObstacleSquare kept(car, radius);
    if (!kept.Contains(from)) return kept.FindCrossing(from, to).has_value();
    const ObstacleSquare body(car);
    return !body.Contains(from) && body.FindCrossing(from, to);
}

// A faster one will be elsewhere.
static bool Bars(const CarHashEntityComponent& car, const NavAgentConfig& config, const Vec3& from, const Vec3& to,
                 float radius) {
    return std::abs(car.Position.y - from.y) <= config.MaxHeightDiff &&
           LengthSquared(car.Velocity) <= config.MaxObstacleSpeed * config.MaxObstacleSpeed &&
           StandsBetween(car, from, to, radius);
}

const CarHashEntityComponent* FindBlockingCar(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from,
                                              const Vec3& to, float radius) {
    const CarHashEntityComponent* nearest = nullptr;
    float nearestSQ = config.MaxDistanceToObstacleSQ;
    cars.Near(from, std::sqrt(nearestSQ), [&](const CarHashEntityComponent& car) {
        const float distanceSQ = LengthSquared(Flat(car.Position - from));
        if (distanceSQ < nearestSQ && Bars(car, config, from, to, radius)) nearest = &car, nearestSQ = distanceSQ;
        return false;
    });
    return nearest;
}

bool MeetsCar(const CarGrid& cars, const NavAgentConfig& config, const Vec3& from, const std::vector<Vec3>& way, float radius) {
    Vec3 at = from;
    return std::ranges::any_of(way, [&](const Vec3& next) {
        const Vec3 start = std::exchange(at, next);
        return cars.Near((start + next) * 0.5f, Distance(start, next) / 2 + CarReach,
                         [&](const CarHashEntityComponent& car) { return Bars(car, config, start, next, radius); });
    });
}

bool LeadsIntoVehicle(const EntityManager& entities, const DestinationComponent& destination) {
    const auto* node = entities.TryGet<const NodeSettingsComponent>(destination.DestinationNode);
    return node && node->NodeType == PedestrianNodeType::TrafficPublicEntry;
}

LastLeg LastLegTo(const EntityManager& entities, const DestinationComponent& destination, const Vec3& from, float radius) {
    if (!LeadsIntoVehicle(entities, destination)) return {destination.Value, radius};
    const Vec3 way = destination.Value - from;
    return {destination.Value - NormalizedSafe(way) * std::min(destination.CustomAchieveDistance, Length(way)), 0};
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

float LengthOfWay(const Vec3& from, const std::vector<Vec3>& corners, const Vec3& to) {
    Vec3 at = from;
    float length = 0;
    for (const Vec3& corner : corners) length += Distance(std::exchange(at, corner), corner);
    return length + Distance(at, to);
}

std::vector<std::vector<Vec3>> WaysPast(const ObstacleLayout& outline, const Vec3& from, const Vec3& to) {
    // In the order in which one would walk round it.
    std::array corners{outline.LeftBottomPoint, outline.LeftTopPoint, outline.RightTopPoint, outline.RightBottomPoint};
    for (Vec3& corner : corners) corner.y = from.y;

    std::vector<std::vector<Vec3>> ways{{}};
    for (size_t first = 0; first < corners.size(); ++first) {
        ways.push_back({corners[first]});
        for (const size_t step : {1, 3}) {
            const Vec3 second = corners[(first + step) % 4], third = corners[(first + 2) % 4];
            ways.push_back({corners[first], second});
            ways.push_back({corners[first], second, third});
        }
    }
    std::ranges::stable_sort(ways, {}, [&](const std::vector<Vec3>& way) { return LengthOfWay(from, way, to); });
    return ways;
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
