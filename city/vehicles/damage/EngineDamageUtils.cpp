/*
 * Turns the health a car has lost into a visible state of its engine. ProcessCarEngineDamage looks
 * up the band for the lost share and does nothing while its index stays the same; on a change it
 * destroys the old band's tracker and starts the new band's effect. State, tracker and offset are
 * kept together in the car's EngineDamageData, so the next call knows what to take away.
 */
#include "city/core/EntityPools.h"
#include "city/core/Trackers.h"
#include "city/core/VFXFactory.h"
#include "city/vehicles/CarDamage.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/PoolManager.h"

namespace city::EngineDamageUtils {

namespace {

// Effects are scene objects. This one follows an entity that follows the car, and returns to its pool when that goes.
Entity ShowEffect(EntityManager& entities, SceneObject& prefab, Entity car, const Vec3& offset) {
    SceneObject* effect = PoolManager::Instance().PoolForObject(prefab, 0).Pop();
    if (!effect) return {};
    const LocalTransform at = entities.Get<LocalTransform>(car);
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
    // A band owns its lower limit but not its upper one: with bands 0.3 to 0.6 and 0.6 to 0.9, a
    // loss of 0.6 gives index 1. Where bands overlap, the first one wins, and a loss outside them
    // gives -1.
    const auto band = std::ranges::find_if(
        bands, [=](const EngineStateData& band) { return band.MinHp <= damagedPercent && damagedPercent < band.MaxHp; });
    return band == bands.end() ? -1 : static_cast<int>(band - bands.begin());
}

void ProcessCarEngineDamage(EntityManager& entities, Entity car, const EngineStateSettings& settings) {
    const HealthComponent& health = entities.Get<HealthComponent>(car);
    const float lost = static_cast<float>(health.MaxValue - health.Value) / static_cast<float>(health.MaxValue);
    const int state = GetDamagedState(lost, settings.Settings);
    // A copy, because it is still read after entities have been destroyed and created below.
    const EngineDamageData before = entities.Get<EngineDamageData>(car);
    if (state == before.CurrentState) return;

    if (entities.Exists(before.RelatedEntity)) PoolEntityUtils::DestroyEntity(entities, before.RelatedEntity);
    SceneObject* prefab = state < 0 ? nullptr : settings.Settings[state].Prefab.Get();
    const Entity effect = prefab ? ShowEffect(entities, *prefab, car, before.SpawnOffset) : Entity();
    entities.Set(car, EngineDamageData{state, effect, before.SpawnOffset});
}

}  // namespace city::EngineDamageUtils
