#include "city/vehicles/VehicleDataCollection.h"

#include "engine/scene/Describe.h"

namespace city {

ASSET(VehicleDataCollection) {
    field("vehicles", &VehicleDataCollection::vehicles)
        .Help("Ids of all models. Add new ones at the end: others are known by their place");
}

int VehicleDataCollection::GetCarModelIndexByID(std::string_view id) const {
    const auto found = std::ranges::find(vehicles, id);
    return found == vehicles.end() ? -1 : static_cast<int>(found - vehicles.begin());
}

}  // namespace city
