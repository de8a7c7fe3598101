#pragma once

#include "city/road/lights/TrafficLightFrameBase.h"

namespace city {

// A frame whose lamps are objects of their own. Any may be missing.
class TrafficLightFrame : public TrafficLightFrameBase {
public:
    Ref<SceneObject> redLight;
    Ref<SceneObject> yellowLight;
    Ref<SceneObject> greenLight;

    bool HasYellowLight() const override { return static_cast<bool>(yellowLight); }
    void SwitchLight(LightColor color, bool isOn) override;
    SceneObject* GetLightObject(LightColor color) const;
};

}  // namespace city
