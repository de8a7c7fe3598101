#pragma once

#include "city/road/RoadTypes.h"

namespace city {

// How a designer says who may use a path or waypoint.
struct TrafficGroupMask {
    enum class MaskType : int {
        Default,  // as the settings say
        Allowed,
        Forbidden,    // everybody else
        CustomGroup,  // a named one of the settings
    };

    MaskType TrafficMaskGroup = MaskType::Default;
    TrafficGroupType TrafficGroupAllowed = static_cast<TrafficGroupType>(-1);
    TrafficGroupType TrafficGroupForbidden = static_cast<TrafficGroupType>(0);
    int GroupIndex = 0;

    TrafficGroupType GetValue() const;
    TrafficGroupMask WithoutTrams() const;  // for a lane that has no rails any more
    static TrafficGroupMask OfCars();       // without buses, lorries and trams
    friend bool operator==(const TrafficGroupMask&, const TrafficGroupMask&) = default;
};

}  // namespace city
