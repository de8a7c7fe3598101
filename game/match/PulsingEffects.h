#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

namespace engine {
class MeshRenderer;
class PointLamp;
}  // namespace engine

namespace game {

// From 0 to 1 and back every 2 units of time.
float PulseAt(double seconds, float speed);

// Lets the mesh beside it glow again and again, as an alarm does.
class PulsingEmission final : public Component {
public:
    bool syncEnabled = true;  // the mesh is seen only while this is on
    Color emissiveColor{1, 1, 1, 1}, minColor{0, 0, 0, 1};
    float maxIntensity = 1;
    float speed = 3;

    void Pulse(bool enable);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnFrame() override;

private:
    void Glow(const Color& color);

    Ref<MeshRenderer> renderer_;
    bool isPulsing_ = true;
};

// The same for the lamp beside it, which is off while it doesn't pulse.
class PulsingLight final : public Component {
public:
    bool syncEnabled = true;
    float maxIntensity = 1;
    float speed = 3;

    void Pulse(bool enable);

    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnFrame() override;

private:
    Ref<PointLamp> lamp_;
    bool isPulsing_ = true;
};

// Its object outlives the scene.
class KeepObject final : public Component {
    void OnStart() override;
};

}  // namespace game
