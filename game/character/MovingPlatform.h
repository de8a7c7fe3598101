#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Component.h"
#include "game/Game.h"

#include <vector>

namespace game {

// Goes from stop to stop and back, and carries characters along. In a room the master client moves it, and the next one goes on
// from where it is. It needs a kinematic RigidBody.
class MovingPlatform final : public Component {
public:
    std::vector<Vec3> stops;  // from where it lies at first, which is the first stop
    float speed = 2;          // m/s
    float pause = 1;          // s, at each stop

    void OnCreate() override;
    void OnStep() override;

private:
    // From one stop to the next, after a pause.
    struct Leg {
        Vec3 From, To;
        float Seconds;
    };
    size_t RoundLength() const { return 2 * stops.size(); }  // in legs: there and back
    Leg LegAt(size_t index) const;
    void FindOnRound();

    Vec3 origin_{0, 0, 0};
    size_t leg_ = 0;
    float seconds_ = 0;  // of the leg
    bool isMoving_ = true;
    Vec3 seenAt_{0, 0, 0}, seenWay_{0, 0, 0};  // while another peer moves it
};

}  // namespace game
