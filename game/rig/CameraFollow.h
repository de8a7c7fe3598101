#pragma once

#include "engine/camera/VirtualCamera.h"
#include "game/Game.h"

namespace game {

class ChaseView;

// Trails the vehicle that it follows, as the ChaseView on that wants it, and sees more the faster that is. Who looks round goes
// on doing so until his hand rests and the vehicle drives on: then the camera comes back behind it.
class CameraFollow final : public TrailingCamera {
public:
    CameraFollow() { targetSize = PlayerInView::Car; }

    void TurnByHand(Vec2 degrees) override;
    void StayAside() { rested_ = 0; }  // in this frame
    void OnEnable() override;

private:
    float TurnAfter(const Following& now, float heading) override;
    void Take(const ChaseView& view, float speed);

    float glance_ = 0;  // degrees aside from behind the vehicle
    float turned_ = 0;  // of these, what the hand has done since the last frame
    float rested_ = 0;  // seconds since it last did
};

}  // namespace game
