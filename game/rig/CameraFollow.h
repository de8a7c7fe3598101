#pragma once

#include "engine/camera/VirtualCamera.h"
#include "game/Game.h"

namespace game {

class ChaseView;

// Trails the vehicle that it follows, as the ChaseView on that wants it. It comes round when the vehicle goes backwards, and
// sees more the faster that is.
class CameraFollow final : public TrailingCamera {
public:
    void OnEnable() override;

private:
    float TurnAfter(const Following& now, float heading) override;
    void Take(const ChaseView& view, float speed);
};

}  // namespace game
