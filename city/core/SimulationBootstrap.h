#pragma once

#include "city/core/SceneBootstrap.h"

namespace city {

// Brings a city to life once its systems exist, by the commands that rooms add: see StartupCommands.h.
class SimulationBootstrap : public CityBootstrapBase {
protected:
    void InitCommands() override;
    // Appends the commands that place the player: after the templates are composed, before all that depends on its place.
    virtual void RegisterPlayerSpawn() {}
};

}  // namespace city
