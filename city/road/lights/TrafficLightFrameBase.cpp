/*
 * Turns a light state into the switching of single lamps. UpdateState first puts out the lamps of
 * the state shown so far and then lights those of the new one. Both steps go through the virtual
 * SwitchLight, so a derived frame only has to know how one lamp is switched: one kind sets objects
 * active, the other recolours a mesh. CurrentLightState carries over from call to call and decides
 * what has to go out next.
 */
#include "city/road/lights/TrafficLightFrameBase.h"

#include "city/road/TrafficLightFrame.h"
#include "city/road/TrafficLightHandler.h"
#include "city/road/TrafficLightObject.h"
#include "city/road/lights/TrafficLightCubeFrame.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(TrafficLightFrameBase) {
    field("trafficLightObject", &TrafficLightFrameBase::trafficLightObject);
    field("initialLightIndex", &TrafficLightFrameBase::initialLightIndex);
    field("indexDirection", &TrafficLightFrameBase::indexDirection);
}
COMPONENT(TrafficLightFrame) {
    field.Base<TrafficLightFrameBase>();
    field("redLight", &TrafficLightFrame::redLight);
    field("yellowLight", &TrafficLightFrame::yellowLight);
    field("greenLight", &TrafficLightFrame::greenLight);
}
COMPONENT(TrafficLightCubeFrame) {
    field.Base<TrafficLightFrameBase>();
    field("lightMesh", &TrafficLightCubeFrame::lightMesh).Help("None: that of its own object");
    field("materialColorName", &TrafficLightCubeFrame::materialColorName);
}

void TrafficLightFrameBase::UpdateState(LightState state) {
    SwitchOff(CurrentLightState);
    SwitchOn(state);
    CurrentLightState = state;
}

// Uninitialized means that nothing is known about the lamps yet, so all three are put out. That is
// the case at the first UpdateState.
void TrafficLightFrameBase::SwitchOff(LightState state) {
    const bool all = state == LightState::Uninitialized;
    // Without a yellow light, SwitchOn shows Yellow as red, so red has to go out after it.
    const bool showedRed =
        state == LightState::Red || state == LightState::RedYellow || (state == LightState::Yellow && !HasYellowLight());
    if (all || showedRed) SwitchLight(LightColor::Red, false);
    if (all || state == LightState::Yellow || state == LightState::RedYellow) SwitchLight(LightColor::Yellow, false);
    if (all || state == LightState::Green) SwitchLight(LightColor::Green, false);
}

// Without a yellow light, every state but green shows red. With one, Uninitialized lights nothing.
// Red comes after yellow, so a single lamp that keeps the last colour ends up red for RedYellow.
void TrafficLightFrameBase::SwitchOn(LightState state) {
    if (state == LightState::Green) {
        SwitchLight(LightColor::Green, true);
    } else if (!HasYellowLight()) {
        SwitchLight(LightColor::Red, true);
    } else {
        if (state == LightState::Yellow || state == LightState::RedYellow) SwitchLight(LightColor::Yellow, true);
        if (state == LightState::Red || state == LightState::RedYellow) SwitchLight(LightColor::Red, true);
    }
}

void TrafficLightFrameBase::AssignCrossRoad(TrafficLightCrossroad* crossroad, bool reparent) {
    if (trafficLightObject) trafficLightObject->AssignCrossRoad(crossroad, reparent);
}

Vec3 TrafficLightFrameBase::GetIndexPosition() const {
    return Owner().Position() + Owner().Rotation() * Normalized(indexDirection) + Vec3{0, 2, 0};
}

SceneObject* TrafficLightFrame::GetLightObject(LightColor color) const {
    switch (color) {
        case LightColor::Red:
            return redLight.Get();
        case LightColor::Yellow:
            return yellowLight.Get();
        case LightColor::Green:
            return greenLight.Get();
    }
    return nullptr;
}

void TrafficLightFrame::SwitchLight(LightColor color, bool isOn) {
    if (SceneObject* light = GetLightObject(color)) light->SetActive(isOn);
}

void TrafficLightCubeFrame::SwitchLight(LightColor color, bool isOn) {
    if (!isOn) return;
    // The order must match LightColor, whose value is the index here.
    const LightState states[] = {LightState::Red, LightState::Yellow, LightState::Green};
    LampColor = StateToColor(states[static_cast<int>(color)]);
    MeshRenderer* lamp = lightMesh ? lightMesh.Get() : Owner().Get<MeshRenderer>();
    // LampColor is already set by now, so it is right even without a renderer.
    if (!lamp) return;
    lamp->values[materialColorName] = LampColor;
    lamp->values[StandardValue::Glow] = 1;
}

}  // namespace city
