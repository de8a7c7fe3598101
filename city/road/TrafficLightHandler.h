#pragma once

#include "city/road/lights/LightStates.h"
#include "engine/scene/Component.h"

#include <vector>

namespace city {

// One signal group of a crossroad: the lanes and lamps that share a light.
class TrafficLightHandler : public Component {
public:
    Ref<TrafficLightCrossroad> trafficLightCrossroad;
    std::vector<Ref<TrafficNode>> triggers;  // the nodes whose lanes it controls
    Ref<SceneObject> trafficLightsParents;
    Ref<SceneObject> pedestrianLightsParents;
    int relatedLightIndex = 0;                             // its key at the crossroad, and its shared cycle
    std::vector<Ref<TrafficLightFrameBase>> childLights;   // found below the two parents
    std::vector<Ref<TrafficLightFrameBase>> customLights;  // attached one by one
    std::vector<LightStateInfo> lightStates;               // its own cycle, for crossroads with custom settings

    // The cycle it runs; null without one.
    const std::vector<LightStateInfo>* LightStates() const;
    float GetTotalLightCycleTime() const;
    float GetStateDuration(LightState state) const;  // of the first such step
    bool HasLight() const;                           // the crossroad has
    bool HasCustomLight(const Path& path) const;     // the path's arrow is complete

    bool HasAttachedObjects() const { return !triggers.empty() || !childLights.empty() || !customLights.empty(); }
    void AddNode(TrafficNode& node);
    bool TryToRemoveNode(TrafficNode* node);
    bool HasNode(const TrafficNode& node) const;
    bool Connected(const TrafficNode& node) const;
    void Clear() { triggers.clear(); }

    std::vector<Ref<TrafficLightFrameBase>> GetLights() const;
    void AddChildTrafficLight(TrafficLightFrameBase* frame);
    void AddCustomTrafficLight(TrafficLightFrameBase* frame, bool reparent);
    void RemoveTrafficLight(TrafficLightFrameBase& frame);
    bool ContainsTrafficLight(const TrafficLightFrameBase& frame) const;
    void FindChildLights();
    std::vector<Ref<TrafficLightFrameBase>> TryToGetChildLights(const SceneObject* parent) const;
};

// What maps and pictures show it in.
Color StateToColor(LightState state);

}  // namespace city
