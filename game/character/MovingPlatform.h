#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <vector>

namespace game {

// Goes from stop to stop and carries characters along. The master client moves it, by the room's clock, so the next one goes
// on where it is. It needs a kinematic RigidBody.
class MovingPlatform final : public Component {
public:
    std::vector<Vec3> stops;  // from where it lies at first, which is the first stop
    float speed = 2;          // m/s
    float pause = 1;          // s, at each stop

    Vec3 PlaceAt(double seconds) const;  // from where it lies at first; after the last stop it goes back the same way

    void OnCreate() override;
    void OnStep() override;

private:
    Vec3 origin_{0, 0, 0};
    double seconds_ = 0;
};

}  // namespace game
