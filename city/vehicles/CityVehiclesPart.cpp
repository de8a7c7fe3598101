#include "city/run/CityBuilder.h"
#include "city/vehicles/CarDamage.h"
#include "city/vehicles/CarSoundAuthorings.h"

namespace city {

CITY_PART(Vehicles, 16) {
    auto& common = city.Add<CarCommonSoundConfigAuthoring>(city.Stage().Create("Vehicles", &city.Root()), [](auto& added) {
        added.collisionSound = Assets::Load<SoundData>("City/Sounds/Crash");
        added.carExplodeSound = Assets::Load<SoundData>("City/Sounds/Explosion");
        added.bulletHitSound = Assets::Load<SoundData>("City/Sounds/BulletOnMetal");
        added.npcHitSound = Assets::Load<SoundData>("City/Sounds/BodyHit");
    });
    if (!common.soundLevelConfigHolder) common.soundLevelConfigHolder = city.Find<SoundLevelConfigHolder>();
    city.AddConfig<CarIgnitionConfigAuthoring>();
    city.AddConfig<CarStoppingEngineConfigAuthoring>();

    city.AddConfig<CarHitReactConfigAuthoring>([](auto& hit) { hit.HitReactionMaterial = "HitCar"; });
    city.AddConfig<CarEngineDamageSystemSettings>([](auto& engine) {
        auto band = engine.Settings.begin();
        for (const char* effect : {"Effects/EngineSteam", "Effects/EngineSmoke", "Effects/EngineFire"})
            band++->Prefab = Assets::LoadTemplate(effect);
    });
    // With more spin, a car's nose strikes the road, and it vaults twice as high or stays standing on its nose.
    city.AddConfig<CarExplodeConfigAuthoring>([](auto& explosion) {
        explosion.InitialYForce = 11000;  // a hop, no higher than a man
        explosion.ApplyForceOffset = -0.1f;
        explosion.InitialAngularForce = 1000;
        explosion.ConstantAngularForce = 20;
    });
}

}  // namespace city
