#pragma once

#include "city/road/RoadTypes.h"

namespace city {

class ITrafficLightListener {
public:
    virtual void UpdateState(LightState state) = 0;

protected:
    ~ITrafficLightListener() = default;
};

}  // namespace city
