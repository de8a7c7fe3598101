#include "city/core/DamageEvents.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/npc/Components.h"
#include "city/npc/Steering.h"
#include "city/pedestrians/Components.h"
#include "city/sound/Components.h"
#include "city/vehicles/CarFootprint.h"
#include "city/vehicles/CarHashMap.h"
#include "city/vehicles/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

bool RunsOver(const CarHashEntityComponent& car, const Vec3& place) {
    return RunsPeopleOver(car) && IsLevelWith(car, place) && ObstacleSquare(car).Contains(place);
}

}  // namespace

struct BurstingCarSystem;

// A car that drives over an officer, or one of the band, kills him as it does a passer-by. The player is a body in its way.
// Each of them dents the car, or a fight against officers would be won by driving alone.
struct RunOverSystem : System {
    Query<const LocalTransform, RagdollComponent, On<NpcTag, AliveTag, HealthComponent>, Absent<PlayerTag>> people_{Required};
    Singleton<CarHashMap> cars_;
    Singleton<DamageEvents> damage_;
    Singleton<SoundEventQueue> sounds_;
    MaybeSetting<CarSoundCommonConfigReference> soundIds_;
    std::vector<DamageHitData> dents_;

    void OnUpdate() override {
        constexpr int Dent = 4;  // of the 20 points that a saloon has
        if (!IsAnybodyHurt(Entities())) return;
        const auto hits = damage_->CreateConsumerWriter();
        people_.Each([&](Entity person, const LocalTransform& at, RagdollComponent& body) {
            cars_->Cars->Near(at.Position, CarReach, [&](const CarHashEntityComponent& car) {
                if (!RunsOver(car, at.Position)) return false;
                hits.Write({.DamagedEntity = person,
                            .Damage = DeadlyDamage,
                            .HitDirection = Normalized(Flat(car.Velocity)),
                            .HitPosition = at.Position,
                            .ForceMultiplier = 1});
                // From above, as whoever falls onto a bonnet: a player is not attacked from ahead.
                dents_.push_back(
                    {.DamagedEntity = car.Entity, .Damage = Dent, .HitDirection = -Up, .HitPosition = at.Position + Up});
                body.Car = {car.Velocity, car.BoundsSize, at.Position - car.Position};
                if (soundIds_) sounds_->PlayOneShot(soundIds_->NpcHitSoundId, at.Position);
                return true;
            });
        });
        // Not in the loop above: a car whose hull keeps its health may burst at once, which changes entities.
        for (const DamageHitData& dent : std::exchange(dents_, {})) {
            if (auto* hull = ObjectThatIsHit(Entities(), dent.DamagedEntity))
                hull->TakeDamage(dent.Damage, dent.HitPosition, dent.HitDirection);
            else hits.Write(dent);
        }
    }
};
SYSTEM(RunOverSystem).In<SimulationGroup>().After<BurstingCarSystem>();

}  // namespace city
