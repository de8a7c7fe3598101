/*
 * Describes routes and lights to the engine, and switches traffic lights by the clock. A color is
 * worked out from the time alone, so lights that nobody watched are right again at the next look.
 * One lamp object plays all three: it moves up or down its head and changes its material. Which
 * lights hold up a route is settled by a list in the route, which a light enters itself into.
 */
#include "game/generator/streets/traffic/WaypointLight.h"

#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/generator/Audience.h"
#include "game/generator/streets/traffic/Driving.h"
#include "game/generator/streets/traffic/WaypointRoute.h"

namespace game {

COMPONENT(WaypointRoute) {
    field("waypoints", &WaypointRoute::waypoints).Unit("m").Help("Seen from its object");
    field("followOns", &WaypointRoute::followOns).Help("Where cars go on at its end; the generator links those of streets");
    field("vehicles", &WaypointRoute::vehicles).Help("Templates; a car of each appears on the route");
}

COMPONENT(WaypointLight) {
    field("phase", &WaypointLight::phase).Range(0, 1).Help("The half of the cycle in which it is green");
    field("isForWalkers", &WaypointLight::isForWalkers);
}

RECORD(LightCycle) {
    // A car that can no longer stop when yellow begins needs up to this long to the line: after less, it would run red.
    constexpr float ShortestYellow = Driving::TopSpeed / (2 * Driving::Brake);
    field("Green", &LightCycle::Green).Range(1, 120).Unit("s").Help("Those who walk get 3 s less");
    field("Yellow", &LightCycle::Yellow).Range(ShortestYellow, 10).Unit("s");
    field("Clearing", &LightCycle::Clearing).Range(0, 20).Unit("s").Help("All have red");
}

COMPONENT(WaypointLights) { field("cycle", &WaypointLights::cycle); }

void WaypointLight::Show(LightColor color) {
    constexpr const char* Materials[] = {"RedLamp", "YellowLamp", "GreenLamp"};
    constexpr float LampDistance = 0.3f;
    if (color == color_) return;
    // The move is relative, so color_ has to match where the lamp hangs: red to green is 2 * 0.3 =
    // 0.6 m down.
    const auto lower = static_cast<float>(static_cast<int>(color) - static_cast<int>(color_));
    Owner().SetLocalPosition(Owner().LocalPosition() - Up * (lower * LampDistance));
    if (auto* lamp = Owner().Get<MeshRenderer>()) lamp->material = Materials[static_cast<int>(color)];
    color_ = color;
}

void WaypointLight::Control(WaypointRoute& route) {
    // It leaves first, so the same route twice doesn't list it twice.
    if (route_) std::erase(route_->lights, Ref(this));
    route_ = route;
    route.lights.push_back(*this);
}

LightColor LightCycle::ColorOf(int phase, bool isForWalkers, double seconds) const {
    constexpr float Crossing = 3;  // walkers set out until this long before the end of green
    // With 6, 2 and 0.5 s a half takes 8.5 s: at 0 s phase 1 is at 8.5, red, and its green begins
    // at 8.5 s, when the sum wraps to 0.
    const double half = Phase(), now = std::fmod(seconds + half * phase, 2 * half);
    if (now < (isForWalkers ? Green - Crossing : Green)) return LightColor::Green;
    return now < Green + Yellow && !isForWalkers ? LightColor::Yellow : LightColor::Red;
}

void WaypointLights::OnStart() {
    for (WaypointLight* light : Owner().GetAllInChildren<WaypointLight>()) lights_.push_back(*light);
    if (std::abs(Owner().Forward().x) > 0.5f) start_ = cycle.Phase();
    // Friends who stand at a crossing see the same lights.
    if (NetworkClient::IsActive()) start_ += NetworkTime() - GetStage().Time.Now().Elapsed;
}

void WaypointLights::OnFrame() {
    constexpr double Pause = 0.1;
    const double now = start_ + GetStage().Time.Now().Elapsed;
    if (now < nextLook_) return;
    // Set before the audience is asked for, so that question too comes ten times a second at most.
    nextLook_ = now + Pause;
    if (!HasAudience(Owner())) return;
    for (const Ref<WaypointLight>& light : lights_) {
        if (light) light->Show(cycle.ColorOf(light->phase, light->isForWalkers, now));
    }
}

}  // namespace game
