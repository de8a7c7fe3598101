// What burns before it is a wreck: an engine, and a car that is about to burst.
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/core/VFXFactory.h"
#include "city/pedestrians/Components.h"
#include "city/traffic/Components.h"
#include "city/vehicles/CarDamage.h"
#include "city/vehicles/damage/Harm.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

struct CarHealthSystem;

// How many bands of damage are still to come; none without damage.
static std::optional<int64_t> BandsToFire(const EntityManager& entities, Entity car) {
    const auto* engine = entities.TryGet<EngineDamageData>(car);
    const auto* bands = entities.TrySingle<EngineStateSettingsHolder>();
    if (!engine || !bands || engine->CurrentState < 0) return std::nullopt;
    return std::ssize(bands->SettingsReference->Settings) - 1 - engine->CurrentState;
}

bool IsEngineBurning(const EntityManager& entities, Entity car) { return BandsToFire(entities, car) == 0; }
bool IsEngineAboutToBurn(const EntityManager& entities, Entity car) { return BandsToFire(entities, car) == 1; }

bool WillBurst(const EntityManager& entities, Entity car) {
    return entities.Has<CarFuseComponent>(car) || IsEngineBurning(entities, car);
}

bool StandsInFlames(const EntityManager& entities, Entity car) {
    constexpr float Standing = 1;  // m/s
    return IsEngineBurning(entities, car) && std::abs(entities.Get<SpeedComponent>(car).Value) < Standing;
}

void LightFuse(EntityManager& entities, Entity car, double now) {
    constexpr float SecondsToGetAway = 3, Frightens = 25;  // metres: more than half of a shot's, or nobody who heard one minds
    entities.Add(car, CarFuseComponent{now + SecondsToGetAway});
    entities.Create(
        TriggerComponent{entities.Get<LocalToWorld>(car).Position, Frightens * Frightens, TriggerAreaType::FearPointTrigger},
        LifeTimeComponent{static_cast<float>(now) + SecondsToGetAway});
    VFXFactory* effects = VFXFactory::InstanceIfExist();
    if (VFXBehaviour* fire = effects ? effects->GetVFX(VFXType::DefaultCarSmoke) : nullptr)
        fire->PlayAbove(car, SecondsToGetAway, /*height=*/1.5f);
}

// Whoever stands beside a car sees it burn before it bursts, however many shoot at it. One whose engine burns bursts as well
// once nobody sits in it: nobody would put it out. A police car whose crew is dead keeps its health in its hull.
struct CarBurnSystem : System {
    Query<Maybe<const HealthComponent>, On<CarTag>, Absent<CarFuseComponent>, Absent<PlayerTag>,
          Changed<HealthComponent, EngineDamageData>>
        cars_{Required};

    void OnUpdate() override {
        for (const Entity car : cars_.Snapshot()) {
            const auto* health = Entities().TryGet<HealthComponent>(car);
            const bool isWreck = health && !health->IsAlive(), isShotToPieces = health && health->Overkill > 0;
            if (!isWreck && (isShotToPieces || IsLeftBurning(car))) LightFuse(Entities(), car, Time().Elapsed);
        }
    }
    bool IsLeftBurning(Entity car) {
        return IsEngineBurning(Entities(), car) && !Entities().Has<HasDriverTag>(car) && !Entities().Has<TrainTag>(car);
    }
};
SYSTEM(CarBurnSystem).In<StructuralSystemGroup>().Before<CarHealthSystem>().WithWorld();

struct CarFuseSystem : System {
    Query<const CarFuseComponent, const LocalToWorld> cars_{Required};

    void OnUpdate() override {
        for (const Entity car : cars_.Snapshot()) {
            if (Time().Elapsed < Entities().Get<CarFuseComponent>(car).BurstsAt) continue;
            Entities().Remove<CarFuseComponent>(car);
            Hurt(Entities(),
                 {.DamagedEntity = car,
                  .Damage = DeadlyDamage,
                  .HitDirection = Up,
                  .HitPosition = Entities().Get<LocalToWorld>(car).Position},
                 DamageCause::Blast);
        }
    }
};
SYSTEM(CarFuseSystem).In<StructuralSystemGroup>().After<CarBurnSystem>().Before<CarHealthSystem>().WithWorld();

}  // namespace city
