#pragma once

#include "city/core/SceneBootstrap.h"

namespace city {

// Brings a city to life once its systems exist.
class SimulationBootstrap : public CityBootstrapBase {
protected:
    void InitCommands() override;
    // Steps that place the player belong before anything that depends on where it is.
    virtual void RegisterPlayerSpawn() {}
};

}  // namespace city
