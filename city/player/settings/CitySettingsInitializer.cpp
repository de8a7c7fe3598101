#include "city/player/CitySettingsInitializer.h"

#include "city/core/SystemTable.h"
#include "city/run/CityBuilder.h"
#include "city/run/HybridWorld.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

struct CarHealthSystem;
struct CarImpulseExplodeNoPhysicsSystem;
struct CarImpulseExplodeSystem;

COMPONENT(CitySettingsInitializer) {
    field("inputSettingsProvider", &CitySettingsInitializer::inputSettingsProvider);
    field("settings", &CitySettingsInitializer::settings);
}
BAKER(CitySettingsInitializer) {
    if (authoring.settings) CitySettingsInitializerRoot::BakeSimulation(baker, *authoring.settings);
}

namespace {

using Row = SystemRow<GeneralSettingData>;

// Those of bullets join here.
constexpr Row combatSystems[] = {
    Row::When<CarHealthSystem>([](auto& on) { return on.healthSystemSupport; }, /*ignoreDuplicate=*/true),
    Row::When<CarImpulseExplodeSystem>([](auto& on) { return on.healthSystemSupport && on.PellowSimulation(); },
                                       /*ignoreDuplicate=*/true),
    Row::When<CarImpulseExplodeNoPhysicsSystem>([](auto& on) { return on.healthSystemSupport && on.PellowSimulation(); },
                                                /*ignoreDuplicate=*/true),
};

}  // namespace

bool CitySettingsInitializer::HasPlayer(const CityBuilder& city) { return city.Find<CitySettingsInitializer>() != nullptr; }

void CitySettingsInitializer::Initialize() {
    if (!settings) {
        Log::Error("CitySettingsInitializer {}. No settings are assigned", Name());
        return;
    }
    ApplySimulation(*settings);
    Publish(PlayerTargetSettingsReference{MakeRecord(settings->GetPlayerTargetSettings(InputSettings()))});
    CreateSystems(combatSystems, *settings);
}

void CitySettingsInitializer::InjectConfig(SettingsAsset& config) {
    SetSettings(&config);
    if (settings && GetStage().FindFirst<HybridWorld>()) SetSettings(&HybridWorld::SettingsFrom(*settings));
}

void CitySettingsInitializer::InstallBindings(Services& services) {
    services.Bind<CitySettingsInitializer>(*this);
    services.Bind<GeneralSettingData>(settings);
    services.Bind<GeneralSettingDataSimulation>(settings);
    services.Bind<IInputSettings>(inputSettingsProvider->GetInputSettings());
}

}  // namespace city
