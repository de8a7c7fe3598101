#pragma once

#include "city/City.h"
#include "engine/scene/Assets.h"
#include "engine/scene/SerializableDictionary.h"

#include <string>

namespace city {

// An order to hand a settings asset to a component of the loaded scene: see IConfigInject.
class ConfigInjectorData : public SettingsAsset {
public:
    Ref<SettingsAsset> ConfigPC, ConfigMobile;
    std::string TargetScript;  // the type of a component on the receiver's object

    SettingsAsset* GetConfig(bool isMobile) const { return (isMobile ? ConfigMobile : ConfigPC).Get(); }
};

using LoadSceneDataConfigDictionary = SerializableObjectDictionary<std::string, SettingsAsset>;

// An entry of the start menu.
class LoadSceneDataConfig : public SettingsAsset {
public:
    std::string sceneName;
    std::string group;  // the heading that it stands under in the list
    std::string title;  // in the list; none: the scene's name in words
    std::string description;
    LoadSceneDataConfigDictionary configDataDictionary;  // from the text of a tab to plain settings or an injection order

    // The settings that the tab at this place of the dictionary edits. There are none outside of the dictionary, and for an
    // asset without a file, whose edits would have no name to be saved under.
    SettingsAsset* TryToGetConfig(int index, bool isMobile) const;
};

}  // namespace city
