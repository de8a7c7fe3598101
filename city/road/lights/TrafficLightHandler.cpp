/*
 * Ties a group of traffic nodes and lamps to one light cycle of a crossroad. The questions about
 * time go through LightStates, which picks the steps that apply, so the answers follow the
 * crossroad's settings. Nodes are linked in both directions, from the list here and from the node
 * itself. Lamps are kept in two lists, childLights, which a search of the scene can fill anew, and
 * customLights, which that search leaves alone.
 */
#include "city/road/TrafficLightHandler.h"

#include "city/road/Path.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightObject.h"
#include "city/road/TrafficLightTimingUtils.h"
#include "city/road/TrafficNode.h"
#include "city/road/lights/TrafficLightFrameBase.h"
#include "city/utility/CollectionExtension.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(TrafficLightHandler) {
    field("trafficLightCrossroad", &TrafficLightHandler::trafficLightCrossroad);
    field("triggers", &TrafficLightHandler::triggers);
    field("trafficLightsParents", &TrafficLightHandler::trafficLightsParents);
    field("pedestrianLightsParents", &TrafficLightHandler::pedestrianLightsParents);
    field("relatedLightIndex", &TrafficLightHandler::relatedLightIndex);
    field("childLights", &TrafficLightHandler::childLights);
    field("customLights", &TrafficLightHandler::customLights);
    field("lightStates", &TrafficLightHandler::lightStates);
}

// The cycle.

const std::vector<LightStateInfo>* TrafficLightHandler::LightStates() const {
    // With customSettings the handler's own steps count, otherwise those that the crossroad shares
    // under relatedLightIndex. Null means that there is no cycle, so callers check for it.
    if (!trafficLightCrossroad) return nullptr;
    if (trafficLightCrossroad->customSettings) return &lightStates;
    SharedLightStateContainer* shared = trafficLightCrossroad->sharedStateContainer.Get();
    return shared ? shared->GetStates(relatedLightIndex) : nullptr;
}

float TrafficLightHandler::GetTotalLightCycleTime() const {
    const auto* states = LightStates();
    return states ? TrafficLightTimingUtils::GetTotalDuration(*states) : 0;
}

float TrafficLightHandler::GetStateDuration(LightState state) const {
    const auto* states = LightStates();
    if (!states) return 0;
    // Only the first step with this state counts: for Red 5, Green 10, Red 3 the answer for Red is
    // 5, not 8. A state that does not occur gives 0.
    const auto step = std::ranges::find(*states, state, &LightStateInfo::LightState);
    return step == states->end() ? 0 : step->Duration;
}

bool TrafficLightHandler::HasLight() const { return trafficLightCrossroad && trafficLightCrossroad->HasLights(); }

bool TrafficLightHandler::HasCustomLight(const Path& path) const {
    const TrafficLightHandler* arrowHandler = path.customLightHandler.Get();
    // HasLight has checked the crossroad that the next line dereferences.
    if (!arrowHandler || !arrowHandler->HasLight()) return false;
    const auto* arrow = arrowHandler->trafficLightCrossroad->GetCustomLightSettings(path);
    return arrow && arrow->currentTrafficLightHandler && arrow->relatedTrafficLightHandler;
}

// The nodes it controls.

void TrafficLightHandler::AddNode(TrafficNode& node) {
    triggers.push_back(node);
    node.trafficLightHandler = this;
    node.trafficLightCrossroad = trafficLightCrossroad;
}

bool TrafficLightHandler::TryToRemoveNode(TrafficNode* node) {
    // Erases every entry of the node. A node that is not listed here keeps its link, since it may
    // belong to another handler.
    if (!node || std::erase(triggers, Ref<TrafficNode>(node)) == 0) return false;
    node->trafficLightHandler = nullptr;
    return true;
}

bool TrafficLightHandler::HasNode(const TrafficNode& node) const {
    return std::ranges::find(triggers, &node, &Ref<TrafficNode>::Get) != triggers.end();
}

// Both directions have to agree. A node that was later added to a second handler is still listed
// here but points to the other one.
bool TrafficLightHandler::Connected(const TrafficNode& node) const { return HasNode(node) && node.trafficLightHandler == this; }

// Its lamps.

std::vector<Ref<TrafficLightFrameBase>> TrafficLightHandler::GetLights() const {
    std::vector<Ref<TrafficLightFrameBase>> lights = childLights;
    CollectionExtension::TryToAdd(lights, customLights);
    return lights;
}

void TrafficLightHandler::AddChildTrafficLight(TrafficLightFrameBase* frame) {
    // The crossroad is passed on only if the frame was really added. The post keeps its parent in
    // the scene, unlike in AddCustomTrafficLight, where the caller decides.
    if (CollectionExtension::TryToAdd(childLights, frame)) frame->AssignCrossRoad(trafficLightCrossroad.Get(), false);
}

void TrafficLightHandler::AddCustomTrafficLight(TrafficLightFrameBase* frame, bool reparent) {
    if (CollectionExtension::TryToAdd(customLights, frame)) frame->AssignCrossRoad(trafficLightCrossroad.Get(), reparent);
}

void TrafficLightHandler::RemoveTrafficLight(TrafficLightFrameBase& frame) {
    // A frame in both lists loses only its entry in customLights, so ContainsTrafficLight still
    // finds it afterwards.
    if (!CollectionExtension::TryToRemove(customLights, frame)) CollectionExtension::TryToRemove(childLights, frame);
}

bool TrafficLightHandler::ContainsTrafficLight(const TrafficLightFrameBase& frame) const {
    const auto holds = [&](const auto& lights) {
        return std::ranges::find(lights, &frame, &Ref<TrafficLightFrameBase>::Get) != lights.end();
    };
    return holds(customLights) || holds(childLights);
}

void TrafficLightHandler::FindChildLights() {
    // Replaces the whole list, so a frame from AddChildTrafficLight stays only if it is found
    // under one of the two parents.
    childLights = TryToGetChildLights(trafficLightsParents.Get());
    const auto pedestrianLights = TryToGetChildLights(pedestrianLightsParents.Get());
    childLights.insert(childLights.end(), pedestrianLights.begin(), pedestrianLights.end());
}

std::vector<Ref<TrafficLightFrameBase>> TrafficLightHandler::TryToGetChildLights(const SceneObject* parent) const {
    std::vector<Ref<TrafficLightFrameBase>> lights;
    if (!parent) return lights;
    for (const TrafficLightObject* post : parent->GetAllInChildren<TrafficLightObject>()) {
        // A post can carry frames for several handlers. Only those under relatedLightIndex are
        // taken, so the index must be set before the search.
        if (const auto* frames = post->GetLightFrames(relatedLightIndex)) {
            lights.insert(lights.end(), frames->begin(), frames->end());
        }
    }
    return lights;
}

// Uninitialized gives a fully transparent black. As there is no default case, a compiler can warn
// about a state that is added later.
Color StateToColor(LightState state) {
    switch (state) {
        case LightState::RedYellow:
            return {1, 0.54901963f, 0, 1};
        case LightState::Green:
            return {0, 1, 0, 1};
        case LightState::Yellow:
            return {1, 0.92156863f, 0.015686275f, 1};
        case LightState::Red:
            return {1, 0, 0, 1};
        case LightState::Uninitialized:
            break;
    }
    return {0, 0, 0, 0};
}

}  // namespace city
