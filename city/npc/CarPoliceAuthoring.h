#pragma once

#include "city/vehicles/CarEntityAuthoringBase.h"

namespace city {

struct CarPoliceTag {};

// Makes its object a police car. It is on no path, so traffic looks for it with casts.
class CarPoliceEntityAuthoring : public CarEntityAuthoringBase {
public:
    CarPoliceEntityAuthoring() {
        carType = CarType::Police;
        factionType = FactionType::City;
    }
    void Bake(Baker& baker) override;
};

}  // namespace city
