#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <vector>

namespace game {

// The light of a crossing between two junctions, for those who walk. Beside a WaypointLight it shows itself.
class TrafficLightSystem final : public Component {
public:
    bool canCrossX = false, canCrossY = false;  // along the world's x axis, and along z

    bool MayCross(const Vec3& way) const { return std::abs(way.x) > std::abs(way.z) ? canCrossX : canCrossY; }
    void Set(bool isGreenAlongX);
};

// Switches all such lights of its scene. One direction always has green, first that along x.
class TrafficLightController final : public Component {
public:
    float greenLightDuration = 10;
    std::vector<Ref<TrafficLightSystem>> TrafficLightSystems;

    void OnStart() override;
    void OnFrame() override;

private:
    double start_ = 0;
    int phase_ = -1;  // whose turn it was last: 0 for x, 1 for z
};

}  // namespace game
