#pragma once

#include "city/core/EntityBinding.h"
#include "city/graph/Components.h"
#include "engine/scene/Component.h"

// Lights on demand: one handler is red and some others are green, until a vehicle comes to a traffic node. They change places
// until it has passed. These handlers never run their cycles, so an ordinary crossing is no place for a trigger.
namespace city {

struct IHybridEntityRef;

// On each lane from which traffic goes on, beside LightTriggerBinding and LightTriggerEnabledTag.
struct LightTrigger {
    bool Initialized = false;  // it has switched the lights
    bool Passed = false;       // the lane lies behind the vehicle
    float TriggerDistanceSQ = 0;
    Entity SourceLightEntity;
};
struct LightTriggerRelatedEntity : BufferElement {
    Entity LightEntity;
};

// Lies on a traffic node. Cars set it off if the node is of the type TriggerLight.
class TrafficNodeLightTriggerAuthoring : public Component {
public:
    float TriggerDistance = 20;
    Ref<TrafficLightHandler> sourceLight;
    std::vector<Ref<TrafficLightHandler>> relatedLights;

    // Takes the node's own handler as the source, and the others of its crossroad as related ones.
    void Reset();
};

// Lets a scene object set a trigger off, as a train does that enters its collider.
class TrafficNodeLightTriggerSceneRef : public Component {
public:
    EntityWeakRef trafficNodeSceneRef;

    void AddEntity(IHybridEntityRef& vehicle);  // does nothing while the lane is not loaded

    void OnEnable() override { trafficNodeSceneRef.SubscribeBinding(); }
    void OnDisable() override { trafficNodeSceneRef.UnsubscribeBinding(); }
};

}  // namespace city
