#pragma once

#include "city/traffic/Components.h"
#include "city/vehicles/CarEntityAuthoringBase.h"

namespace city {

// Makes its object a car that drives in traffic.
class TrafficCarEntityAuthoring : public CarEntityAuthoringBase {
public:
    TrafficCarEntityAuthoring() {
        carType = CarType::Traffic;
        factionType = FactionType::City;
    }
    TrafficGroupType trafficGroup = TrafficGroupType::Default;  // lanes may be closed to it
    float baseOffset = 0;                                       // height of its origin above the road

    void Bake(Baker& baker) override;
};

// Gives it navigation distances of its own. Long vehicles want them.
class TrafficCarNavigationOverride : public Component, public TrafficDestinationSharedConfig {};

// Gives it a type of its own, whatever the rest of traffic has.
class VehicleOverrideTypeAuthoring : public Component, public VehicleOverrideTypeComponent {};

}  // namespace city
