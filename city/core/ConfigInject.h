#pragma once

#include "city/City.h"
#include "engine/scene/Assets.h"

namespace city {

// A component that takes a settings asset from the start menu, before its scene's installers bind. The scene's builders have
// run by then.
struct IConfigInject {
    virtual void InjectConfig(SettingsAsset& config) = 0;

protected:
    ~IConfigInject() = default;
};

}  // namespace city
