/*
 * Declares the base of the frames that listen for light states: it works out which lamps change,
 * while a derived frame switches them and says whether it has a yellow one.
 */
#pragma once

#include "city/road/ITrafficLightListener.h"
#include "engine/scene/Component.h"

namespace city {

enum class LightColor : int { Red, Yellow, Green };

// Lamps that together show one state.
class TrafficLightFrameBase : public Component, public ITrafficLightListener {
public:
    Ref<TrafficLightObject> trafficLightObject;
    // TrafficLightObject::SetIndexOffset falls back on this for a frame it has listed nowhere.
    int initialLightIndex = 0;
    Vec3 indexDirection{0};  // where the frame's marker floats, seen from it
    LightState CurrentLightState = LightState::Uninitialized;

    void UpdateState(LightState state) override;
    bool IsForPeople() const override { return !HasYellowLight(); }
    virtual bool HasYellowLight() const = 0;
    virtual void SwitchLight(LightColor color, bool isOn) = 0;

    void AssignCrossRoad(TrafficLightCrossroad* crossroad, bool reparent);
    Vec3 GetIndexPosition() const;

private:
    void SwitchOff(LightState state);
    void SwitchOn(LightState state);
};

}  // namespace city
