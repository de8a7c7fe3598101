/*
 * Switches the traffic lights of a scene together between two phases, green along x and green
 * across it. The controller gathers the lights once in OnStart, works out the phase from the clock
 * every frame, and calls Set on them when it changes.
 */
#include "game/generator/TrafficLightSystem.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/generator/Audience.h"
#include "game/generator/FindInScene.h"
#include "game/generator/streets/traffic/WaypointLight.h"

namespace game {

COMPONENT(TrafficLightSystem) {}

COMPONENT(TrafficLightController) {
    field("greenLightDuration", &TrafficLightController::greenLightDuration).Range(1, 120).Unit("s");
}

void TrafficLightSystem::Set(bool isGreenAlongX) {
    canCrossX = isGreenAlongX, canCrossY = !isGreenAlongX;
    if (auto* lamp = Owner().Get<WaypointLight>())
        lamp->Show(MayCross(Owner().Forward()) ? LightColor::Green : LightColor::Red);
}

void TrafficLightController::OnStart() {
    for (TrafficLightSystem* light : FindAllInScene<TrafficLightSystem>(*this)) TrafficLightSystems.emplace_back(light);
    // Friends who stand at a crossing see the same lights.
    start_ = NetworkClient::IsActive() ? GetStage().Time.Now().Elapsed - NetworkTime() : GetStage().Time.Now().Elapsed;
}

void TrafficLightController::OnFrame() {
    // At 30 s per phase, 75 s make 2.5 turns, floored to 2, which is phase 0.
    const double turns = (GetStage().Time.Now().Elapsed - start_) / greenLightDuration;
    const int phase = static_cast<int>(std::fmod(std::floor(turns), 2));
    if (phase == phase_ || !HasAudience(Owner())) return;
    // Kept only after the audience check, so a change without an audience is made up for later.
    phase_ = phase;
    for (const Ref<TrafficLightSystem>& light : TrafficLightSystems) {
        if (light) light->Set(/*isGreenAlongX=*/phase == 0);
    }
}

}  // namespace game
