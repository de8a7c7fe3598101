#include "city/core/Groups.h"
#include "city/player/Components.h"
#include "city/player/PlayerCarSpawner.h"
#include "city/player/cars/NearestCar.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// From its outline, seen from above; 0 within it.
static float DistanceFrom(const CarHashEntityComponent& car, const Vec3& position) {
    const Vec3 beside = Conjugate(car.Rotation) * (position - car.Position), half = car.BoundsSize / 2.0f;
    return std::hypot(std::max(0.0f, std::abs(beside.x) - half.x), std::max(0.0f, std::abs(beside.z) - half.z));
}

static Entity FindNearestCar(const CarGrid& cars, const Vec3& position, const std::function<bool(int)>& isWanted) {
    constexpr float SizeMultiplier = 1.5f;  // of a car's width: how near one must be, also to its bonnet
    constexpr float Reach = 8;              // no car is so long that it could be taken from farther away
    Entity nearest;
    float best = std::numeric_limits<float>::max();
    cars.Near(position, Reach, [&](const CarHashEntityComponent& car) {
        const float distance = DistanceFrom(car, position);
        if (distance < best && distance < SizeMultiplier * car.BoundsSize.x && car.Health != 0 && isWanted(car.CarModel)) {
            best = distance;
            nearest = car.Entity;
        }
        return false;
    });
    return nearest;
}

Entity FindNearestCar(const CarGrid& cars, const Vec3& position, std::span<const int> models) {
    return FindNearestCar(cars, position, [&](int model) { return std::ranges::count(models, model) > 0; });
}

// Looks for a car that the player on foot could take.
struct PlayerGetAvailableCarForEnterSystem : System {
    Singleton<CarHashMap> cars_;
    Setting<PlayerCarCollectionReference> models_;
    Query<PlayerNpcComponent, const LocalToWorld, Maybe<const AliveTag>> players_{Required};

    void OnUpdate() override {
        players_.Each([&](PlayerNpcComponent& player, const LocalToWorld& at, const AliveTag* isAlive) {
            const Entity nearest = isAlive ? FindNearestCar(*cars_->Cars, at.Position, models_->AvailableIds) : Entity();
            player.AvailableCarEntity = Entities().Has<CarFuseComponent>(nearest) ? Entity() : nearest;
            player.IsAtLockedCar =
                isAlive && !nearest && FindNearestCar(*cars_->Cars, at.Position, [](int model) { return model >= 0; });
        });
    }
};
SYSTEM(PlayerGetAvailableCarForEnterSystem).In<HashMapGroup>();

}  // namespace city
