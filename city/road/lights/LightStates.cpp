#include "city/road/lights/LightStates.h"

#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficLightTimingUtils.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

RECORD(LightStateInfo) {
    field("LightState", &LightStateInfo::LightState);
    field("Duration", &LightStateInfo::Duration)
        .Range(0, 3600)
        .Unit("s")
        .Help("0: left out. Streets fill up where red lasts more than a minute, or green and yellow less than 3 s");
}
RECORD(StateContainer) { field("States", &StateContainer::States); }
ASSET(SharedLightStateContainer) {
    field("lightCount", &SharedLightStateContainer::lightCount).Range(0, 100);
    field("stateArray", &SharedLightStateContainer::stateArray);
}
ASSET(TrafficSegmentConfig) { field("trafficLightHandlerPrefab", &TrafficSegmentConfig::trafficLightHandlerPrefab); }

float StateContainer::TotalTime() const { return TrafficLightTimingUtils::GetTotalDuration(States); }

std::vector<LightStateInfo>* SharedLightStateContainer::GetStates(int index) {
    if (index < 0 || index >= lightCount) return nullptr;
    EnsureCapacity(index);
    return &stateArray[index].States;
}

void SharedLightStateContainer::EnsureCapacity(int index) {
    if (index >= static_cast<int>(stateArray.size())) stateArray.resize(index + 1);
}

float SharedLightStateContainer::GetTotalTime() {
    LightCountChanged();
    float longest = 0;
    for (int i = 0; i < lightCount; ++i) longest = std::max(longest, stateArray[i].TotalTime());
    return longest;
}

void SharedLightStateContainer::AddState(int handlerIndex, LightState state) {
    if (auto* states = GetStates(handlerIndex)) {
        states->push_back({state, 0});
    } else {
        constexpr const char* names[] = {"Uninitialized", "RedYellow", "Green", "Yellow", "Red"};
        Log::Information("TrafficCrossRoadSettings {0}. Failed to add '{1}' state. Handler '{2}' not found.", Name(),
                         names[static_cast<int>(state) + 1], handlerIndex);
    }
}

void SharedLightStateContainer::LightCountChanged() { EnsureCapacity(lightCount - 1); }

}  // namespace city
