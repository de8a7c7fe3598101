#include "city/core/Groups.h"
#include "city/core/Health.h"
#include "city/core/Trackers.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

#include <new>

namespace city {

// Files every car, driven, parked or wrecked.
struct CarHashMapSystem : System {
    Query<Any<CarTag, CrewedCarTag>, const BoundsComponent, const LocalToWorld, Maybe<const CarModelComponent>,
          Maybe<const VelocityComponent>, Maybe<const HealthComponent>, Maybe<const FactionTypeComponent>>
        cars_;
    std::vector<CarHashEntityComponent> found_;
    CarGrid grid_;

    void OnCreate() override { Entities().Add(Self(), CarHashMap{.Cars = &grid_}); }

    void OnUpdate() override {
        found_.resize(cars_.Count());
        cars_.Parallel([&](Step at, const BoundsComponent& bounds, const LocalToWorld& place, const CarModelComponent* model,
                           const VelocityComponent* velocity, const HealthComponent* health,
                           const FactionTypeComponent* faction) {
            // Built in place: a copy would be read in other pieces than it was written in, and has to wait for that.
            new (&found_[at.Index])
                CarHashEntityComponent{.Entity = at.Self,
                                       .CarModel = model ? model->Value : -1,
                                       .Position = place.Position,
                                       .Rotation = place.Rotation,
                                       .BoundsSize = bounds.Size,
                                       .Velocity = velocity ? velocity->Value : Zero,
                                       .Health = health ? health->Value : HealthOfHull(at.Self),
                                       .FactionType = faction ? SideOf(at.Self, *faction) : FactionType::All};
        });
        grid_.File(found_);
    }
    // The hull of a police car keeps its health, and takes the shots while it has a crew.
    int HealthOfHull(Entity car) const { return IsDead(Entities(), car) || Entities().Has<CrewedCarTag>(car) ? 0 : -1; }
    // A car that the player has left is anybody's: his bullets no longer pass through it.
    FactionType SideOf(Entity car, const FactionTypeComponent& faction) const {
        return faction.Value == FactionType::Player && !Entities().Has<PlayerTag>(car) ? FactionType::All : faction.Value;
    }
};
SYSTEM(CarHashMapSystem).In<HashMapGroup>().First().WithWorld();

}  // namespace city
