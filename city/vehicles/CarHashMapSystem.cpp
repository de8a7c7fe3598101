#include "city/core/Groups.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// Files every car, driven, parked or wrecked.
struct CarHashMapSystem : System {
    Query<On<CarTag>, const BoundsComponent, const LocalToWorld, Maybe<const CarModelComponent>, Maybe<const VelocityComponent>,
          Maybe<const HealthComponent>, Maybe<const FactionTypeComponent>>
        cars_;
    std::vector<CarHashEntityComponent> found_;
    CarGrid grid_;

    void OnCreate() override { Entities().Add(Self(), CarHashMap{.Cars = &grid_}); }

    void OnUpdate() override {
        found_.resize(cars_.Count());
        cars_.Parallel([&](Step at, const BoundsComponent& bounds, const LocalToWorld& place, const CarModelComponent* model,
                           const VelocityComponent* velocity, const HealthComponent* health,
                           const FactionTypeComponent* faction) {
            CarHashEntityComponent& car = found_[at.Index];
            car = {.Entity = at.Self, .Position = place.Position, .Rotation = place.Rotation, .BoundsSize = bounds.Size};
            if (model) car.CarModel = model->Value;
            if (velocity) car.Velocity = velocity->Value;
            if (health) car.Health = health->Value;
            if (faction) car.FactionType = faction->Value;
        });
        grid_.File(found_);
    }
};
SYSTEM(CarHashMapSystem).In<HashMapGroup>().First().WithWorld();

}  // namespace city
