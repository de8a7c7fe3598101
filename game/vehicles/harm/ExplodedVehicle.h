#pragma once

#include "engine/scene/Component.h"
#include "game/Game.h"

#include <vector>

namespace engine {
class RigidBody;
}

namespace game {

// A wreck. Its loose parts fly about.
class ExplodedVehicle final : public Component {
public:
    std::vector<Ref<RigidBody>> vehicleParts;
    float explosionRadius = 5;  // m
    float power = 10;           // m/s that it gives them

    void OnStart() override;
};

}  // namespace game
