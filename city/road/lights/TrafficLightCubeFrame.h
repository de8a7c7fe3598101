#pragma once

#include "city/road/lights/TrafficLightFrameBase.h"
#include "engine/render/MeshRenderer.h"

namespace city {

// A frame with a single lamp that changes its colour. It keeps the one that was switched on last.
class TrafficLightCubeFrame : public TrafficLightFrameBase {
public:
    Ref<MeshRenderer> lightMesh;  // none: that of its own object
    std::string materialColorName = "_BaseColor";
    Color LampColor{0, 0, 0, 0};

    bool HasYellowLight() const override { return true; }
    void SwitchLight(LightColor color, bool isOn) override;
};

}  // namespace city
