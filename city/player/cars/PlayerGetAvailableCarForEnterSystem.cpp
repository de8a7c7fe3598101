#include "city/core/Groups.h"
#include "city/player/Components.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/player/cars/NearestCar.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// From its outline, seen from above; 0 within it. A car on a bridge is far from whoever stands below.
static Vec2 WayFrom(const CarHashEntityComponent& car, const Vec3& position) {
    constexpr float Storey = 3;  // metres
    const Vec3 beside = Conjugate(car.Rotation) * (position - car.Position), half = car.BoundsSize / 2.0f;
    if (std::abs(beside.y) > Storey) return Vec2(INFINITY);
    return {std::max(0.0f, std::abs(beside.x) - half.x), std::max(0.0f, std::abs(beside.z) - half.z)};
}

// A driver stops some three metres before somebody who stands in the way. Such a car must be in reach, too.
static bool IsInReach(const CarHashEntityComponent& car, Vec2 way) {
    constexpr float SizeMultiplier = 1.5f, BeforeBonnet = 1;  // of a car's width; metres
    return std::hypot(way.x, std::max(0.0f, way.y - BeforeBonnet)) < SizeMultiplier * car.BoundsSize.x;
}

Entity FindNearestCar(const CarGrid& cars, const Vec3& position,
                      const std::function<bool(const CarHashEntityComponent&)>& isWanted) {
    constexpr float Reach = 9;  // no car is so long that it could be taken from farther away
    Entity nearest;
    float best = std::numeric_limits<float>::max();
    cars.Near(position, Reach, [&](const CarHashEntityComponent& car) {
        const Vec2 way = WayFrom(car, position);
        const float distance = std::hypot(way.x, way.y);
        if (distance < best && IsInReach(car, way) && car.Health != 0 && isWanted(car)) {
            best = distance;
            nearest = car.Entity;
        }
        return false;
    });
    return nearest;
}

bool IsBesideFuse(const EntityManager& entities, CarsWithFuse& cars, const Vec3& place) {
    bool isNear = false;
    cars.Each([&](Entity car) { isNear |= DistanceToBlast(entities, car, place) < ClearOfBlast; });
    return isNear;
}

// Looks for a car that the player on foot could take. Beside one that is about to burst he is told to run, and offered none.
struct PlayerGetAvailableCarForEnterSystem : System {
    Singleton<CarHashMap> cars_;
    Setting<PlayerCarCollectionReference> models_;
    Query<PlayerNpcComponent, const LocalToWorld, Maybe<const AliveTag>> players_{Required};
    CarsWithFuse fuses_;

    void OnUpdate() override {
        players_.Each([&](PlayerNpcComponent& player, const LocalToWorld& at, const AliveTag* isAlive) {
            const bool canStay = isAlive && !IsBesideFuse(Entities(), fuses_, at.Position);
            const auto find = [&](auto&& isWanted) {
                return canStay ? FindNearestCar(*cars_->Cars, at.Position, isWanted) : Entity();
            };
            player.AvailableCarEntity = find([&](const CarHashEntityComponent& car) { return CanBeDriven(car); });
            player.IsAtLockedCar = !player.AvailableCarEntity && find([&](const CarHashEntityComponent& car) {
                return car.CarModel >= 0 && !CanBeDriven(car);
            });
        });
    }
    bool CanBeDriven(const CarHashEntityComponent& car) const {
        return std::ranges::count(models_->AvailableIds, car.CarModel) > 0;
    }
};
SYSTEM(PlayerGetAvailableCarForEnterSystem).In<HashMapGroup>();

}  // namespace city
