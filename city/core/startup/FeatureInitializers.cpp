#include "city/core/FeatureInitializers.h"

#include "city/core/EntityBinding.h"
#include "city/core/Groups.h"
#include "city/core/SystemTable.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

struct CleanStaticPhysicsSystem;
struct CullPhysicsSystem;
struct CullStaticPhysicsSystem;
struct EntityBindingCleanupSystem;
struct EntityBindingSystem;
struct PoolHybridEntitySystem;
struct RevertCulledPhysicsSystem;

COMPONENT(CitySimulationInitializer) {
    field.Inject<&CitySimulationInitializer::Construct>();
    field("forceNoHybridEntities", &CitySimulationInitializer::forceNoHybridEntities);
}
COMPONENT(CoreSimulationSystemsInitializer) {
    field("entityBindingConfigAuthoring", &CoreSimulationSystemsInitializer::entityBindingConfigAuthoring);
}

namespace {

struct CityChoice {
    const GeneralSettingDataSimulation& Settings;
    bool HybridEntities;

    bool ParksBodies() const { return Settings.PellowPhysics() && Settings.CullPhysics(); }
};

constexpr SystemRow<CityChoice> citySystems[] = {
    SystemRow<CityChoice>::When<PoolHybridEntitySystem>([](auto& on) { return on.HybridEntities; }),
    SystemRow<CityChoice>::When<CullPhysicsSystem>([](auto& on) { return on.ParksBodies(); }),
    SystemRow<CityChoice>::When<RevertCulledPhysicsSystem>([](auto& on) { return on.ParksBodies(); }),
    SystemRow<CityChoice>::When<CullStaticPhysicsSystem>(
        [](auto& on) { return on.ParksBodies() && on.Settings.CullStaticPhysics(); }),
    SystemRow<CityChoice>::When<CleanStaticPhysicsSystem>(
        [](auto& on) { return on.ParksBodies() && !on.Settings.CullStaticPhysics(); }),
};

}  // namespace

void CitySimulationInitializer::Initialize() {
    if (generalSettings_) CreateSystems(citySystems, {*generalSettings_, !forceNoHybridEntities});
}

void CoreSimulationSystemsInitializer::Initialize() {
    if (!entityBindingConfigAuthoring) entityBindingConfigAuthoring = GetStage().FindFirst<EntityBindingConfigAuthoring>();
    if (entityBindingConfigAuthoring && entityBindingConfigAuthoring->bindingAvailable && EntityBindingService::Instance()) {
        DefaultWorldUtils::CreateAndAddSystemUnmanaged<EntityBindingSystem>();
        DefaultWorldUtils::CreateAndAddSystemUnmanaged<EntityBindingCleanupSystem>();
    }
    DefaultWorldUtils::DefaultWorld().SetFixedStep<BeforeObjectPhysicsFixedStepGroup>(GetStage().Time.FixedStep);
}

}  // namespace city
