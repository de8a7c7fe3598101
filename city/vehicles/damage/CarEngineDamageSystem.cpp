#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/core/VFXFactory.h"
#include "city/vehicles/CarDamage.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/PoolManager.h"

namespace city {

struct BulletHitReactionSystem;

namespace EngineDamageUtils {

namespace {

// Effects are scene objects. This one follows an entity that follows the car, and returns to its pool when that goes.
Entity ShowEffect(EntityManager& entities, SceneObject& prefab, Entity car, const Vec3& offset) {
    SceneObject* effect = PoolManager::Instance().PoolForObject(prefab, 0).Pop();
    if (!effect) return {};
    const LocalToWorld at = entities.Get<LocalToWorld>(car);
    const Vec3 position = at.Position + at.Rotation * offset;
    const Entity tracker = entities.Create(LocalTransform{.Position = position}, LocalToWorld{.Position = position},
                                           EntityTrackerComponent{.LinkedEntity = car, .HasOffset = true, .Offset = offset});
    PoolEntityUtils::AddPoolComponents(entities, tracker);
    auto* behaviour = effect->Get<VFXBehaviour>();
    (behaviour ? *behaviour : effect->Add<VFXBehaviour>()).Play(tracker, std::numeric_limits<float>::infinity(), Zero);
    return tracker;
}

}  // namespace

int GetDamagedState(float damagedPercent, std::span<const EngineStateData> bands) {
    const auto band = std::ranges::find_if(
        bands, [=](const EngineStateData& band) { return band.MinHp <= damagedPercent && damagedPercent < band.MaxHp; });
    return band == bands.end() ? -1 : static_cast<int>(band - bands.begin());
}

void ProcessCarEngineDamage(EntityManager& entities, Entity car, float lost) {
    const auto* settings = entities.TrySingle<EngineStateSettingsHolder>();
    if (!settings || !settings->SettingsReference->EngineDamageEnabled) return;
    const std::span<const EngineStateData> bands = settings->SettingsReference->Settings;
    const EngineDamageData before = entities.Get<EngineDamageData>(car);
    const int state = GetDamagedState(lost, bands);
    if (state == before.CurrentState) return;
    if (entities.Exists(before.RelatedEntity)) PoolEntityUtils::DestroyEntity(entities, before.RelatedEntity);
    SceneObject* prefab = state < 0 ? nullptr : bands[static_cast<size_t>(state)].Prefab.Get();
    const Entity effect = prefab ? ShowEffect(entities, *prefab, car, before.SpawnOffset) : Entity();
    entities.Set(car, EngineDamageData{state, effect, before.SpawnOffset});
}

}  // namespace EngineDamageUtils

// Whatever has changed a car's health: a hit, or a new driver, whose car takes the place of the damaged one.
struct CarEngineDamageSystem : System {
    Query<const HealthComponent, On<EngineDamageData>, Changed<HealthComponent>> cars_{Required};

    void OnUpdate() override {
        for (const Entity car : cars_.Snapshot()) {
            const HealthComponent& health = Entities().Get<HealthComponent>(car);
            const int lost = health.MaxValue - health.Value;
            EngineDamageUtils::ProcessCarEngineDamage(Entities(), car,
                                                      static_cast<float>(lost) / static_cast<float>(health.MaxValue));
        }
    }
};
SYSTEM(CarEngineDamageSystem).In<StructuralSystemGroup>().After<BulletHitReactionSystem>();

}  // namespace city
