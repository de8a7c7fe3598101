#pragma once

#include "city/City.h"
#include "engine/scene/Assets.h"

namespace city {

// What a player sets once, for every scene. It lies in the preferences, where mouse and sound look for it, and where dialogs
// in the middle of a game change it, too.
class PersonalSettings : public SettingsAsset {
public:
    float volume = 100;  // percent, as the next
    float mouseSpeed = 100, stickSpeed = 100;
    bool invertLook = false;

    void Load();
    void Save();
};

}  // namespace city
