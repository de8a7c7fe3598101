#pragma once

#include "city/road/RoadTypes.h"

namespace city {

class ITrafficLightListener {
public:
    virtual void UpdateState(LightState state) = 0;
    virtual bool IsForPeople() const { return false; }  // their green ends earlier than that of the cars

protected:
    ~ITrafficLightListener() = default;
};

// Tells listeners the states of light handlers. A handler's id is its crossroad's unique id plus its index there.
class ITrafficLightService {
public:
    virtual void AddListener(ITrafficLightListener& listener, int id) = 0;
    virtual void RemoveListener(ITrafficLightListener& listener, int id) = 0;

protected:
    ~ITrafficLightService() = default;
};

}  // namespace city
