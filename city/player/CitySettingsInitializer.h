#pragma once

#include "city/core/CitySettingsInitializer.h"
#include "city/core/ConfigInject.h"
#include "city/player/GeneralSettingData.h"
#include "city/player/InputServices.h"

namespace city {

class CityBuilder;

// Holds the settings of a city with a player, and creates the systems of health and bullets. The start menu may replace them.
class CitySettingsInitializer : public CitySettingsInitializerBase<GeneralSettingData>, public IConfigInject, public Installer {
public:
    Ref<InputSettingsProvider> inputSettingsProvider;

    // For a CITY_PART of what only a player needs. It adds all that any settings might want, since those may yet be replaced.
    static bool HasPlayer(const CityBuilder& city);

    const IInputSettings& InputSettings() const { return inputSettingsProvider->GetInputSettings(); }
    void Initialize() override;
    void InjectConfig(SettingsAsset& config) override;
    void InstallBindings(Services& services) override;
};

}  // namespace city
