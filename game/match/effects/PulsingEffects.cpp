/*
 * Makes a mesh glow or a lamp shine in a steady rise and fall while Pulse is on. Both read the
 * stage's clock and not a start time of their own, so those with equal speed pulse in step. With
 * syncEnabled, the renderer or lamp is also switched along with the component.
 */
#include "game/match/PulsingEffects.h"

#include "engine/render/Effects.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"

namespace game {

COMPONENT(PulsingEmission) {
    using T = PulsingEmission;
    field("syncEnabled", &T::syncEnabled).Help("The mesh is seen only while this is on");
    field("emissiveColor", &T::emissiveColor);
    field("minColor", &T::minColor);
    field("maxIntensity", &T::maxIntensity).Range(0, 16);
    field("speed", &T::speed).Range(0, 100);
}
COMPONENT(PulsingLight) {
    using T = PulsingLight;
    field("syncEnabled", &T::syncEnabled).Help("The lamp shines only while this is on");
    field("maxIntensity", &T::maxIntensity).Range(0, 1000);
    field("speed", &T::speed).Range(0, 100);
}
COMPONENT(KeepObject) {}

// A triangle wave from 0 to 1 and back, with a period of 2 / speed seconds. At speed 2 and 0.75 s
// the phase is 1.5, so the result is 0.5.
float PulseAt(double seconds, float speed) {
    return 1 - static_cast<float>(std::abs(std::fmod(std::max(0.0, seconds * speed), 2.0) - 1));
}

// A mesh

void PulsingEmission::OnCreate() { renderer_ = Owner().Get<MeshRenderer>(); }

void PulsingEmission::OnEnable() {
    if (syncEnabled && renderer_) renderer_->SetEnabled(true);
}

void PulsingEmission::OnDisable() {
    if (syncEnabled && renderer_) renderer_->SetEnabled(false);
}

void PulsingEmission::Pulse(bool enable) {
    // Only the end of a running pulse sets the resting colour; a repeated stop changes nothing.
    if (std::exchange(isPulsing_, enable) && !enable) Glow(minColor);
}

void PulsingEmission::OnFrame() {
    if (!isPulsing_) return;
    const float intensity = maxIntensity * PulseAt(GetStage().Time.Now().Elapsed, speed);
    // The blend stops at emissiveColor, but the brightness goes on: an intensity of 2 gives that
    // colour twice over.
    const Color color = Lerp(minColor, emissiveColor, std::min(intensity, 1.0f));
    Glow({color.R * intensity, color.G * intensity, color.B * intensity, color.A * intensity});
}

void PulsingEmission::Glow(const Color& color) {
    if (renderer_) renderer_->values["_EmissionColor"] = color;
}

// A lamp

void PulsingLight::OnCreate() { lamp_ = Owner().Get<PointLamp>(); }

void PulsingLight::OnEnable() {
    if (syncEnabled && lamp_) lamp_->SetEnabled(true);
}

void PulsingLight::OnDisable() {
    if (syncEnabled && lamp_) lamp_->SetEnabled(false);
}

void PulsingLight::Pulse(bool enable) {
    if (std::exchange(isPulsing_, enable) != enable && lamp_) lamp_->SetEnabled(enable);
}

void PulsingLight::OnFrame() {
    if (isPulsing_ && lamp_) lamp_->intensity = maxIntensity * PulseAt(GetStage().Time.Now().Elapsed, speed);
}

void KeepObject::OnStart() { GetStage().Keep(Owner()); }

}  // namespace game
