#pragma once

#include "city/core/RuntimeConfig.h"
#include "city/vehicles/Components.h"

#include <span>
#include <string>

// The settings of what a hit does to a car: it shudders, its engine smokes, it explodes.
namespace city {

class VFXFactory;

constexpr float BurningSeconds = 10;      // of a wreck
constexpr float ExplosionFrightens = 45;  // metres: also whoever waits across a crossing
constexpr float BlastReach = 6;           // metres from the middle line of a car that bursts, beyond which nobody is hurt
// How far one should be from a car that is about to burst: people go there by themselves, and the player is told to.
constexpr float ClearOfBlast = BlastReach + 3;

// A car that bursts hurts people and cars some metres away. Beside it everybody dies but the player.
void HurtByBlast(EntityManager& entities, const Vec3& blast, Entity burst);
// How far from somebody a car would burst. It does so all along.
float DistanceToBlast(const EntityManager& entities, Entity car, const Vec3& place);
// A wreck whose fire is out goes when nobody looks at it, and at the latest after a while.
bool MayWreckGo(const Vec3& place, double secondsBurntOut);
// Of a car that still drives. Nothing burns or smokes where the settings show no damage.
bool IsEngineBurning(const EntityManager& entities, Entity car);
bool StandsInFlames(const EntityManager& entities, Entity car);  // its engine burns, and no wind keeps the fire off who drives
bool IsEngineAboutToBurn(const EntityManager& entities, Entity car);  // it smokes
bool WillBurst(const EntityManager& entities, Entity car);            // it burns, with or without a fuse
// Of a car that was shot to pieces: it burns for a few seconds, and then bursts. The player's does once he has left it.
void LightFuse(EntityManager& entities, Entity car, double now);

struct CarHitReactionConfig {
    std::string HitReactionMaterial;  // reads "_Deviation" and "_LerpValue"; none: cars keep their shape
    int PoolSize = 3;                 // cars of one model that shudder at a time
    float EffectDuration = 0.2f;
    float LerpSpeed = 10;
    float MaxLerp = 1;
    float DivHorizontalRate = 0.05f;
    float DivVerticalRate = 0.0125f;
};
struct CarHitReactionConfigReference {
    RecordRef<CarHitReactionConfig> Config;
};
class CarHitReactConfigAuthoring : public RecordConfig<CarHitReactionConfigReference, CarHitReactionConfig> {};

// On the scene object of a car: what a hit and its end look like.
struct IHitReaction {
    virtual void HandleHitReaction(const Vec3& hitPosition, const Vec3& hitDirection) = 0;
    virtual void ActivateDeathVFX() = 0;

protected:
    ~IHitReaction() = default;
};

// A band of the share of its health that a car has lost.
struct EngineStateData {
    float MinHp = 0, MaxHp = 0;
    Ref<SceneObject> Prefab;  // the template of an effect; may be none
};
struct EngineStateSettings {
    bool EngineDamageEnabled = true;
    std::vector<EngineStateData> Settings{{0.05f, 0.2f}, {0.2f, 0.6f}, {0.6f, 1}};
};
struct EngineStateSettingsHolder {
    RecordRef<EngineStateSettings> SettingsReference;
};
class CarEngineDamageSystemSettings : public RecordConfig<EngineStateSettingsHolder, EngineStateSettings> {};

// On a car: its engine shows damage.
class CarDamageEngineAuthoring : public Component, public EngineDamageData {};

// The impulses, in N s and N m s, are those for a car of SourceMass. They grow with the mass, so all cars fly alike.
struct CarExplodeConfig {
    float InitialYForce = 20000;
    float InitialForwardForce = 1000;
    float VelocityMultiplier = 10;
    float ApplyForceOffset = -1.6f;
    float SourceMass = 2200;
    bool ApplyAngularForce = true;
    float ConstantAngularForce = 150;  // in each step
    float InitialAngularForce = 20000;
    float ApplyAngularForceTime = 1;
};
struct CarExplodeConfigReference {
    RecordRef<CarExplodeConfig> Config;
};
class CarExplodeConfigAuthoring : public RecordConfig<CarExplodeConfigReference, CarExplodeConfig> {};

namespace EngineDamageUtils {
int GetDamagedState(float damagedPercent, std::span<const EngineStateData> bands);  // the first that holds it, or -1
// Of a car with EngineDamageData that has lost this share of its health. Not from within a loop.
void ProcessCarEngineDamage(EntityManager& entities, Entity car, float lost);
}  // namespace EngineDamageUtils

namespace BulletHitReactionUtils {
// Sparks that fly back from a hit. Without a factory there are none.
void CreateBulletVfx(VFXFactory* factory, const Vec3& hitPosition, const Vec3& hitDirection);
// How far the sheet metal is bent, so many seconds later: a sawtooth.
float Shudder(HitReactionMaterialDataComponent& phase, const CarHitReactionConfig& config, float seconds);
}  // namespace BulletHitReactionUtils

}  // namespace city
