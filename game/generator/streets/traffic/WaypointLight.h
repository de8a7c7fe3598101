#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

#include <vector>

namespace game {

class WaypointRoute;

enum class LightColor : uint8_t { Red, Yellow, Green };  // from the top of a light to its bottom

// The lamp that shines in a head of a traffic light. Its object stands where the red one is.
class WaypointLight final : public Component {
public:
    int phase = 0;              // 0 or 1: the half of its junction's cycle in which it is green
    bool isForWalkers = false;  // it has no yellow, and is red again before the road that they cross gets green

    LightColor Color() const { return color_; }
    void Show(LightColor color);
    // Cars wait at the end of the route until it is green. It controls one route at a time.
    void Control(WaypointRoute& route);

private:
    Ref<WaypointRoute> route_;
    LightColor color_ = LightColor::Red;
};

// Seconds: while a road has green, then yellow, and until the other one follows.
struct LightCycle {
    float Green = 6, Yellow = 2, Clearing = 0.5f;

    float Phase() const { return Green + Yellow + Clearing; }
    LightColor ColorOf(int phase, bool isForWalkers, double seconds) const;
};

// Switches all lights below its object. Its two roads have green in turns, and so has every junction the road along z first:
// who had green here and has turned, as everybody does, comes to the next one when the other road has green.
class WaypointLights final : public Component {
public:
    LightCycle cycle;

    void OnStart() override;
    void OnFrame() override;

private:
    std::vector<Ref<WaypointLight>> lights_;
    double start_ = 0;  // of the cycle
    double nextLook_ = 0;
};

}  // namespace game
