#include "city/core/FeatureInitializers.h"

#include "city/core/EntityBinding.h"
#include "city/core/Groups.h"
#include "city/core/SystemTable.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

struct EntityBindingCleanupSystem;
struct EntityBindingSystem;
struct PoolHybridEntitySystem;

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
};

constexpr SystemRow<CityChoice> citySystems[] = {
    SystemRow<CityChoice>::When<PoolHybridEntitySystem>([](auto& on) { return on.HybridEntities; }),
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
