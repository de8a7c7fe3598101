/*
 * Chooses which prop systems are created. Construct keeps the injected settings, and Initialize
 * passes them with the table to CreateSystems, where a row names a system and, if it has one, its
 * condition.
 */
#include "city/core/GeneralSettings.h"
#include "city/core/SystemTable.h"
#include "city/props/PropsAuthoring.h"
#include "engine/scene/Describe.h"

namespace city {

struct HydrantPropDamageSystem;
struct HydrantPropResetSystem;
struct HydrantWaterCleanupSystem;
struct LightPropDamageSystem;
struct LightPropResetSystem;
struct PlainPropDamageSystem;
struct PropsCullSystem;
struct PropsDamageSystem;
struct PropsResetSystem;
struct RevertCulledPropsPhysicsSystem;

COMPONENT(PropsInitializer) { field.Inject<&PropsInitializer::Construct>(); }

namespace {

bool Breaks(const GeneralSettingDataSimulation& settings) { return settings.propsDamageSystemSupport; }

using Row = SystemRow<GeneralSettingDataSimulation>;
// PlainPropDamageSystem is needed even where nothing breaks: it turns PropsProcessDamageTag into
// PropsDamagedTag, without which PropsCullSystem would not ask for a reset.
constexpr Row propsSystems[] = {
    Row::When<RevertCulledPropsPhysicsSystem>(
        [](auto& on) { return on.PellowPhysics() && on.CullPhysics() && on.propsPhysics; }),
    Row::When<LightPropDamageSystem>(Breaks),
    Row::When<LightPropResetSystem>(Breaks),
    Row::When<HydrantPropDamageSystem>(Breaks),
    Row::When<HydrantPropResetSystem>(Breaks),
    Row::When<HydrantWaterCleanupSystem>(Breaks),
    Row::Always<PlainPropDamageSystem>(),
    Row::Always<PropsResetSystem>(),
    Row::Always<PropsDamageSystem>(),
    Row::Always<PropsCullSystem>(),
};

}  // namespace

void PropsInitializer::Construct(GeneralSettingDataSimulation& settings) { settings_ = settings; }

// Construct has to come first; without settings no system is created, not even those that need no
// condition.
void PropsInitializer::Initialize() {
    if (settings_) CreateSystems(propsSystems, *settings_);
}

}  // namespace city
