/*
 * Turns a game scene's settings into systems and switches on the default world. Traffic works by
 * subtraction: its groups are created if they are absent, then switched off where the settings do
 * not want them. The optional systems of the city come from a table of rows with conditions, and
 * one more initializer sets the step of a single group.
 */
#include "city/core/FeatureInitializers.h"

#include "city/core/Groups.h"
#include "city/core/SystemTable.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

struct PoolHybridEntitySystem;

COMPONENT(TrafficInitializer) { field.Inject<&TrafficInitializer::Construct>(); }
COMPONENT(CitySimulationInitializer) {
    field.Inject<&CitySimulationInitializer::Construct>();
    field("forceNoHybridEntities", &CitySimulationInitializer::forceNoHybridEntities);
}
COMPONENT(CoreSimulationSystemsInitializer) {}

void TrafficInitializer::Initialize() {
    if (!generalSettings_) return;
    // It only ever switches off, so a second Initialize() with other settings brings no group
    // back.
    const auto switchOff = []<typename... Groups>() { (DefaultWorldUtils::SwitchActiveManagedSystem<Groups>(false), ...); };
    if (!generalSettings_->hasTraffic)
        switchOff.
        operator()<TrafficProcessNodeGroup, TrafficFixedUpdateGroup, TrafficSimulationGroup, TrafficInputGroup,
                   TrafficAreaSimulationGroup, TrafficLateSimulationGroup, BeforeObjectPhysicsFixedStepGroup, SceneSyncGroup>();
    else {
        if (generalSettings_->PellowSimulation()) switchOff.operator()<SceneSyncGroup, BeforeObjectPhysicsFixedStepGroup>();
        if (!generalSettings_->trafficParkingSupport) switchOff.operator()<TrafficAreaSimulationGroup>();
    }
}

namespace {

// Settings is a reference, so a CityChoice must not outlive the asset that it was made from.
struct CityChoice {
    const GeneralSettingDataSimulation& Settings;
    bool HybridEntities;
};

constexpr SystemRow<CityChoice> citySystems[] = {
    Row<PoolHybridEntitySystem, DestroyGroup, CityChoice>([](const CityChoice& on) { return on.HybridEntities; }),
};

}  // namespace

void CitySimulationInitializer::Initialize() {
    if (generalSettings_) CreateSystems(citySystems, {*generalSettings_, !forceNoHybridEntities});
}

void CoreSimulationSystemsInitializer::Initialize() {
    // The group sits in InitializationPhase, outside FixedStepPhase, so it is given the stage's
    // step here.
    DefaultWorldUtils::DefaultWorld().SetFixedStep<BeforeObjectPhysicsFixedStepGroup>(GetStage().Time.FixedStep);
}

}  // namespace city
