#include "city/core/Groups.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/base/Workers.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

void CarGrid::Fill(std::span<const CarHashEntityComponent> cars) {
    starts_.assign(Side * Side + 1, 0);
    places_.resize(cars.size());
    for (size_t i = 0; i < cars.size(); ++i) ++starts_[places_[i] = BucketOf(cars[i].Position)];
    // Each start is moved to its bucket's end, and back again by the cars that come in, last one first.
    uint32_t end = 0;
    for (uint32_t& start : starts_) start = end += start;
    for (size_t i = cars.size(); i-- > 0;) places_[i] = --starts_[places_[i]];

    cars_.resize(cars.size());
    constexpr size_t PartSize = 1024;
    Workers::Shared().Run(static_cast<int>((cars.size() + PartSize - 1) / PartSize), [&](int part) {
        const size_t begin = part * PartSize;
        for (size_t i = begin; i < std::min(begin + PartSize, cars.size()); ++i) cars_[places_[i]] = cars[i];
    });
}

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
        grid_.Fill(found_);
    }
};
SYSTEM(CarHashMapSystem).In<HashMapGroup>().First().WithWorld();

}  // namespace city
