#include "city/core/Groups.h"
#include "city/player/Components.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/player/cars/NearestCar.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// From its outline, seen from above; 0 within it. A car on a bridge is far from whoever stands below.
static float DistanceFrom(const CarHashEntityComponent& car, const Vec3& position) {
    constexpr float Storey = 3;  // metres
    const Vec3 beside = Conjugate(car.Rotation) * (position - car.Position), half = car.BoundsSize / 2.0f;
    if (std::abs(beside.y) > Storey) return INFINITY;
    return std::hypot(std::max(0.0f, std::abs(beside.x) - half.x), std::max(0.0f, std::abs(beside.z) - half.z));
}

Entity FindNearestCar(const CarGrid& cars, const Vec3& position,
                      const std::function<bool(const CarHashEntityComponent&)>& isWanted) {
    constexpr float SizeMultiplier = 1.5f;  // of a car's width: how near one must be, also to its bonnet
    constexpr float Reach = 8;              // no car is so long that it could be taken from farther away
    Entity nearest;
    float best = std::numeric_limits<float>::max();
    cars.Near(position, Reach, [&](const CarHashEntityComponent& car) {
        const float distance = DistanceFrom(car, position);
        if (distance < best && distance < SizeMultiplier * car.BoundsSize.x && car.Health != 0 && isWanted(car)) {
            best = distance;
            nearest = car.Entity;
        }
        return false;
    });
    return nearest;
}

// Looks for a car that the player on foot could take.
struct PlayerGetAvailableCarForEnterSystem : System {
    Singleton<CarHashMap> cars_;
    Setting<PlayerCarCollectionReference> models_;
    Query<PlayerNpcComponent, const LocalToWorld, Maybe<const AliveTag>> players_{Required};

    void OnUpdate() override {
        players_.Each([&](PlayerNpcComponent& player, const LocalToWorld& at, const AliveTag* isAlive) {
            const auto find = [&](auto&& isWanted) {
                return isAlive ? FindNearestCar(*cars_->Cars, at.Position, isWanted) : Entity();
            };
            player.AvailableCarEntity = find([&](const CarHashEntityComponent& car) {
                return CanBeDriven(car) && !Entities().Has<CarFuseComponent>(car.Entity);
            });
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
