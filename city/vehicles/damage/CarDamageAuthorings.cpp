#include "city/vehicles/CarDamage.h"
#include "engine/scene/Describe.h"
#include "engine/scene/SceneObject.h"

namespace city {

COMPONENT(CarHitReactConfigAuthoring) {
    using T = CarHitReactionConfig;
    field("hitReactionMaterial", &T::HitReactionMaterial).Help("Bends a hull that was hit; none: cars keep their shape");
    field("poolSize", &T::PoolSize).Range(1, 100).Help("How many cars of one model shudder at a time");
    field("effectDuration", &T::EffectDuration).Range(0, 5).Unit("s").Help("After the last hit");
    field("lerpSpeed", &T::LerpSpeed).Range(1, 100).Help("Shudders in a second");
    field("maxLerp", &T::MaxLerp).Range(0, 2);
    field("divHorizontalRate", &T::DivHorizontalRate).Range(0, 0.5).Unit("m");
    field("divVerticalRate", &T::DivVerticalRate).Range(0, 0.5).Unit("m");
}

RECORD(EngineStateData) {
    field("MinHp", &EngineStateData::MinHp).Range(0, 1).Help("From this share of lost health ...");
    field("MaxHp", &EngineStateData::MaxHp).Range(0, 1).Help("... to just below this");
    field("Prefab", &EngineStateData::Prefab).Help("The template of an effect that loops");
}
COMPONENT(CarEngineDamageSystemSettings) {
    field("engineDamageEnabled", &EngineStateSettings::EngineDamageEnabled);
    field("damagedStates", &EngineStateSettings::Settings).ShowIf("engineDamageEnabled");
}

COMPONENT(CarDamageEngineAuthoring) {
    field("engineDamageVfxOffset", &EngineDamageData::SpawnOffset).Unit("m").Help("Where the smoke rises, from its origin");
}
BAKER(CarDamageEngineAuthoring) { baker.Add<EngineDamageData>(baker.Self(), authoring); }

COMPONENT(CarExplodeConfigAuthoring) {
    using T = CarExplodeConfig;
    field("initialYForce", &T::InitialYForce).Range(0.1, 100000).Unit("N s");
    field("initialForwardForce", &T::InitialForwardForce).Range(0.1, 100000).Unit("N s");
    field("velocityMultiplier", &T::VelocityMultiplier).Range(0, 100).Help("Adds so much for each m/s of the car");
    field("applyForceOffset", &T::ApplyForceOffset).Range(-5, 5).Unit("m").Help("Where it is lifted, ahead of its origin");
    field("sourceMass", &T::SourceMass).Range(0.1, 5000).Unit("kg").Help("Of the car that these values are meant for");
    field("applyAngularForce", &T::ApplyAngularForce).Help("It turns head over heels");
    field("initialAngularForce", &T::InitialAngularForce).Range(0.1, 100000).ShowIf("applyAngularForce");
    field("constantAngularForce", &T::ConstantAngularForce).Range(0.1, 10000).ShowIf("applyAngularForce").Help("In each step");
    field("applyAngularForceTime", &T::ApplyAngularForceTime).Range(0, 25).Unit("s").ShowIf("applyAngularForce");
}

}  // namespace city
