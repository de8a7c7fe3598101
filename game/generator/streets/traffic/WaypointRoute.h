#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <vector>

namespace game {

class WaypointLight;

// A line through waypoints that cars follow one way. Where it ends they go on along one of its follow-ons, or leave if it has
// none. WaypointTraffic drives them.
class WaypointRoute final : public Component {
public:
    std::vector<Vec3> waypoints;                // seen from its object, about a metre apart where it bends
    std::vector<Ref<WaypointRoute>> followOns;  // they begin where it ends
    std::vector<Ref<SceneObject>> vehicles;     // templates: a car of each appears here, and then drives about
    std::vector<Ref<WaypointLight>> lights;     // at its end. See WaypointLight::Control
};

}  // namespace game
