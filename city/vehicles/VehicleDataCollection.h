#pragma once

#include "city/City.h"
#include "engine/scene/Assets.h"

#include <vector>

namespace city {

// Which models of cars there are. A model's place in this list is its number wherever cars are told apart.
class VehicleDataCollection : public SettingsAsset {
public:
    std::vector<std::string> vehicles;  // their ids

    int GetCarModelIndexByID(std::string_view id) const;  // -1: there is none
};

}  // namespace city
