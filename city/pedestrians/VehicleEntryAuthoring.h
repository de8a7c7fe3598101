#pragma once

#include "city/road/RoadTypes.h"
#include "engine/scene/Component.h"

namespace city {

// On an entry point of a vehicle, which people walk to as to a node. A point without it is a door like any other.
class VehicleEntryAuthoring : public Component {
public:
    PedestrianNodeType EntryType = PedestrianNodeType::TrafficPublicEntry;
};

}  // namespace city
