#include "city/core/CullPhysics.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/Trackers.h"
#include "city/core/VFXFactory.h"
#include "city/npc/Components.h"
#include "city/pedestrians/Components.h"
#include "city/vehicles/CarDamage.h"
#include "city/vehicles/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"

// The end of a car: it dies → its explosion is asked for → it is thrown → flash, smoke and bang → the fire goes out →
// the wreck is cleared away.
namespace city {

struct CameraShakeEventSystem;
struct NavMeshObstacleLoader;

namespace {

// False when it has begun before.
bool Begin(CarStartExplodeComponent& explosion, float now) {
    if (explosion.ExplodeIsEnabled) return false;
    explosion = {.ExplodeIsEnabled = true, .EnableTimeStamp = now, .IsPooled = true};
    return true;
}

struct Body {
    BodyVelocity& Velocity;
    const BodyMass& Mass;
    const LocalTransform& At;

    float Scale(const CarExplodeConfig& config) const {
        return Mass.InverseMass > 0 ? 1 / (config.SourceMass * Mass.InverseMass) : 0;
    }
};

void Spin(const Body& car, const CarExplodeConfig& config, float impulse) {
    if (config.ApplyAngularForce) ApplyAngularImpulse(car.Velocity, car.Mass, Right * (car.Scale(config) * impulse));
}

void Throw(const Body& car, const CarExplodeConfig& config, const Vec3& velocity) {
    const Vec3 forward = car.At.Forward();
    const auto push = [&](const Vec3& impulse, float ahead) {
        ApplyImpulse(car.Velocity, car.Mass, car.At, impulse * car.Scale(config), car.At.Position + forward * ahead);
    };
    push(Up * config.InitialYForce, config.ApplyForceOffset);
    push(forward * config.InitialForwardForce + velocity * config.VelocityMultiplier, 0);
    Spin(car, config, config.InitialAngularForce);
}

}  // namespace

struct CarHealthSystem : System {
    Query<const LocalTransform, Maybe<const InViewOfCameraTag>, Maybe<const CarStartExplodeComponent>, Touch<PooledEventTag>,
          On<CarTag, HealthComponent>, NotOn<AliveTag>, Off<PooledEventTag>, Absent<CarExplodeRequestedTag>, Absent<PlayerTag>>
        dead_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        const bool isFelt = GetWorld().FindSystem<CameraShakeEventSystem>();  // which also clears the events away
        dead_.Each([&](Entity car, const LocalTransform& at, const InViewOfCameraTag* isSeen,
                       const CarStartExplodeComponent* explodes, Touch<PooledEventTag> pooled) {
            if (isSeen && isFelt) commands.Create(CameraShakeEventData{at.Position});
            if (explodes) commands.Add<CarExplodeRequestedTag>(car);
            else pooled.Switch(true);
        });
    }
};
SYSTEM(CarHealthSystem).In<StructuralSystemGroup>();

struct CarImpulseExplodeSystem : System {
    LiveBodies<CarStartExplodeComponent, BodyVelocity, const BodyMass, const LocalTransform, const VelocityComponent,
               On<CarExplodeRequestedTag>>
        cars_{Required};
    Setting<CarExplodeConfigReference> config_;

    void OnUpdate() override {
        const float now = static_cast<float>(Time().Elapsed);
        cars_.Each([&](CarStartExplodeComponent& explosion, BodyVelocity& body, const BodyMass& mass, const LocalTransform& at,
                       const VelocityComponent& velocity) {
            if (Begin(explosion, now)) Throw({body, mass, at}, *config_, velocity.Value);
            else if (now - explosion.EnableTimeStamp < config_->ApplyAngularForceTime)
                Spin({body, mass, at}, *config_, config_->ConstantAngularForce);
        });
    }
};
SYSTEM(CarImpulseExplodeSystem).In<PhysicsSimGroup>();

// Whatever was not thrown, because it has no body or a parked one, explodes where it stands.
struct CarImpulseExplodeNoPhysicsSystem : System {
    Query<CarStartExplodeComponent, On<CarExplodeRequestedTag>> cars_{Required};

    void OnUpdate() override {
        cars_.Each([&](CarStartExplodeComponent& explosion) { Begin(explosion, static_cast<float>(Time().Elapsed)); });
    }
};
SYSTEM(CarImpulseExplodeNoPhysicsSystem).In<PhysicsSimGroup>().After<CarImpulseExplodeSystem>();

struct CarVfxExplodeSystem : System {
    Query<On<CarExplodeRequestedTag, CarStartExplodeComponent, LocalTransform>, Absent<CarExplodeVfxProcessedTag>> cars_{
        Required};
    Singleton<SoundEventQueue> sounds_;
    MaybeSetting<CarSoundCommonConfigReference> soundIds_;

    void OnUpdate() override {
        EntityManager& entities = Entities();
        for (const Entity car : cars_.Snapshot()) {
            if (!entities.Get<CarStartExplodeComponent>(car).ExplodeIsEnabled) continue;
            entities.Add<CarExplodeVfxProcessedTag>(car);
            const Vec3 position = entities.Get<LocalTransform>(car).Position;
            if (soundIds_) sounds_->PlayOneShot(soundIds_->CarExplodeSoundId, position);
            if (VFXFactory* effects = VFXFactory::InstanceIfExist()) Show(*effects, car, position);
            HurtByBlast(entities, position, car);
            // It frightens for as long as it burns.
            entities.Add(
                car, TriggerComponent{position, ExplosionFrightens * ExplosionFrightens, TriggerAreaType::FearPointTrigger});
        }
    }

    static void Show(VFXFactory& effects, Entity car, const Vec3& position) {
        constexpr float SmokeHeight = 2;
        if (VFXBehaviour* flash = effects.GetVFX(VFXType::DefaultCarExplosion)) flash->Play(position);
        if (VFXBehaviour* smoke = effects.GetVFX(VFXType::DefaultCarSmoke)) smoke->PlayAbove(car, BurningSeconds, SmokeHeight);
    }
};
SYSTEM(CarVfxExplodeSystem).In<StructuralSystemGroup>().After<CarHealthSystem>();

struct TrafficPoolSystem : System {
    Query<On<CarTag, CarStartExplodeComponent, LocalTransform, CarExplodeRequestedTag>, Off<PooledEventTag>> wrecks_{Required};

    void OnUpdate() override {
        EntityManager& entities = Entities();
        for (const Entity wreck : wrecks_.Snapshot()) {
            const CarStartExplodeComponent explosion = entities.Get<CarStartExplodeComponent>(wreck);
            if (!explosion.IsPooled) continue;
            const float burntOut = static_cast<float>(Time().Elapsed) - explosion.EnableTimeStamp - BurningSeconds;
            if (burntOut < 0) continue;
            if (entities.Has<TriggerComponent>(wreck)) entities.Remove<TriggerComponent>(wreck);
            if (MayWreckGo(entities.Get<LocalTransform>(wreck).Position, burntOut))
                entities.Switch<PooledEventTag>(wreck, true);
        }
    }
};
SYSTEM(TrafficPoolSystem).In<MainThreadInitGroup>().After<NavMeshObstacleLoader>();

}  // namespace city
