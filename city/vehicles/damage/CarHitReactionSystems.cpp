#include "city/core/DamageEvents.h"
#include "city/core/Groups.h"
#include "city/core/VFXFactory.h"
#include "city/vehicles/CarDamage.h"
#include "city/vehicles/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/render/MeshComponents.h"

// What is seen and heard of a hit that a car survives. Few cars are hit at once, so these systems walk a snapshot.
namespace city {

struct CarVfxExplodeSystem;

void BulletHitReactionUtils::CreateBulletVfx(VFXFactory* factory, const Vec3& hitPosition, const Vec3& hitDirection) {
    VFXBehaviour* sparks = factory ? factory->GetVFX(VFXType::DefaultBulletSparks) : nullptr;
    if (!sparks) return;
    sparks->Owner().SetRotation(LookRotation(-hitDirection));
    sparks->PlayOneShot(hitPosition);
}

// The phase runs to and fro, and the value climbs both ways.
float BulletHitReactionUtils::Shudder(HitReactionMaterialDataComponent& phase, const CarHitReactionConfig& config,
                                      float seconds) {
    const bool wasForth = phase.IsForth;
    phase.TValue += (wasForth ? seconds : -seconds) * config.LerpSpeed;
    phase.IsForth = wasForth ? phase.TValue < 1 : phase.TValue <= 0;
    return config.MaxLerp * (wasForth ? phase.TValue : 1 - phase.TValue);
}

struct BulletHitReactionSystem : System {
    Query<On<ProcessHitReactionTag, CarTag, HealthComponent, LocalTransform>> cars_{Required};
    Query<const HitReactionStateComponent> shuddering_;
    Singleton<SoundEventQueue> sounds_;
    MaybeSetting<CarSoundCommonConfigReference> soundIds_;
    MaybeSetting<CarHitReactionConfigReference> config_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        for (const Entity car : cars_.Snapshot()) {
            entities.Switch<ProcessHitReactionTag>(car, false);
            if (config_ && !config_->HitReactionMaterial.empty()) Bend(car);
            if (soundIds_) sounds_->PlayOneShot(soundIds_->BulletHitSoundId, entities.Get<LocalTransform>(car).Position);
            const HealthComponent health = entities.Get<HealthComponent>(car);
            BulletHitReactionUtils::CreateBulletVfx(VFXFactory::InstanceIfExist(), health.HitPosition, health.HitDirection);
        }
    }

    // The hull is drawn with the bending material for a moment. A further hit only makes that last longer.
    void Bend(Entity car) {
        EntityManager& entities = Entities();
        const auto* shown = entities.TryGet<CarRelatedHullComponent>(car);
        const Entity hull = shown ? shown->HullEntity : Entity();
        const float until = static_cast<float>(Time().Elapsed) + config_->EffectDuration;
        if (auto* state = entities.TryEdit<HitReactionStateComponent>(hull)) {
            state->ActivateTime = until;
            return;
        }
        const int model = entities.Get<CarModelComponent>(car).Value;
        if (!entities.Has<MeshReference>(hull) || CountShuddering(model) >= config_->PoolSize) return;

        const MaterialId own =
            std::exchange(entities.Edit<MeshReference>(hull).Material, MaterialNamed(config_->HitReactionMaterial));
        entities.Add(hull, HitReactionStateComponent{until, model, static_cast<uint32_t>(own)});
        entities.Add(
            hull, CarShaderDeviationData{{config_->DivHorizontalRate, config_->DivVerticalRate, config_->DivHorizontalRate}});
        entities.Add(hull, ComponentSet::Of<HitReactionMaterialDataComponent, CarShaderLerpData>());
    }

    int CountShuddering(int model) {
        int count = 0;
        shuddering_.Each([&](const HitReactionStateComponent& state) { count += state.CarModel == model; });
        return count;
    }
};
SYSTEM(BulletHitReactionSystem).In<StructuralSystemGroup>().After<CarVfxExplodeSystem>();

struct CarAnimateHitReactionSystem : System {
    Query<On<HitReactionStateComponent, HitReactionMaterialDataComponent, CarShaderLerpData, MeshReference>> hulls_{Required};
    Setting<CarHitReactionConfigReference> config_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        for (const Entity hull : hulls_.Snapshot()) {
            const HitReactionStateComponent state = entities.Get<HitReactionStateComponent>(hull);
            if (state.ActivateTime < static_cast<float>(Time().Elapsed)) Straighten(hull, MaterialId{state.OwnMaterial});
            else {
                entities.Edit<CarShaderLerpData>(hull).Value = BulletHitReactionUtils::Shudder(
                    entities.Edit<HitReactionMaterialDataComponent>(hull), *config_, Time().Delta);
            }
        }
    }

    void Straighten(Entity hull, MaterialId own) const {
        EntityManager& entities = Entities();
        entities.Edit<MeshReference>(hull).Material = own;
        entities.Remove<HitReactionStateComponent>(hull);
        entities.Remove<HitReactionMaterialDataComponent>(hull);
        entities.Remove<CarShaderDeviationData>(hull);
        entities.Remove<CarShaderLerpData>(hull);
    }
};
SYSTEM(CarAnimateHitReactionSystem).In<StructuralSystemGroup>().After<BulletHitReactionSystem>();

}  // namespace city
