#pragma once

#include "city/road/RoadTypes.h"
#include "engine/scene/Assets.h"

#include <vector>

namespace city {

// A step of a light cycle. A handler repeats its steps for ever.
struct LightStateInfo {
    city::LightState LightState = LightState::Uninitialized;
    float Duration = 0;  // seconds
    friend bool operator==(const LightStateInfo&, const LightStateInfo&) = default;
};

struct StateContainer {
    std::vector<LightStateInfo> States;
    float TotalTime() const;
};

// The light cycles that many crossroads share: entry i is the cycle of the handlers with index i.
class SharedLightStateContainer : public SettingsAsset {
public:
    int lightCount = 2;  // the container never shrinks below it
    std::vector<StateContainer> stateArray = std::vector<StateContainer>(2);

    std::vector<LightStateInfo>* GetStates(int index);  // null from `lightCount` on
    void EnsureCapacity(int index);
    float GetTotalTime();  // of the longest cycle
    void AddState(int handlerIndex, LightState state);
    void AddHandler() { stateArray.emplace_back(); }
    void LightCountChanged();
};

// From which template a crossroad makes its handlers.
class TrafficSegmentConfig : public SettingsAsset {
public:
    Ref<TrafficLightHandler> trafficLightHandlerPrefab;
};

}  // namespace city
