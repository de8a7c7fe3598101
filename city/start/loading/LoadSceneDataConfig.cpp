/*
 * Declares the fields of a scene's menu entry and of an injection order to the engine, and finds
 * the settings asset behind one of the entry's tabs.
 */
#include "city/start/LoadSceneDataConfig.h"

#include "engine/scene/Describe.h"

namespace city {

ASSET(ConfigInjectorData) {
    field("ConfigPC", &ConfigInjectorData::ConfigPC);
    field("ConfigMobile", &ConfigInjectorData::ConfigMobile);
    field("TargetScript", &ConfigInjectorData::TargetScript).Help("The type of the component that receives the settings");
}

ASSET(LoadSceneDataConfig) {
    field("sceneName", &LoadSceneDataConfig::sceneName).Help("As in Scenes.asset. An entry without one is not listed");
    field("group", &LoadSceneDataConfig::group).Help("The list's heading for it and its neighbours of the same group");
    field("title", &LoadSceneDataConfig::title).Help("In the list. None: the scene's name in words");
    field("description", &LoadSceneDataConfig::description).Help("One line that says what the scene is");
    field("configDataDictionary", &LoadSceneDataConfig::configDataDictionary).Help("The tabs: settings or injection orders");
}

SettingsAsset* LoadSceneDataConfig::TryToGetConfig(int index, bool isMobile) const {
    // With three tabs, 0 to 2 pass, while -1 and 3 give null.
    if (index < 0 || index >= configDataDictionary.Count()) return nullptr;
    SettingsAsset* config = configDataDictionary.Values()[index].Get();
    // An order is not returned itself: the asset it gives for the platform takes its place. For
    // plain settings isMobile has no effect.
    if (const auto* order = dynamic_cast<ConfigInjectorData*>(config)) config = order->GetConfig(isMobile);
    // Edits are saved under the path, so an asset without one counts as no settings.
    return config && !config->Path().empty() ? config : nullptr;
}

}  // namespace city
