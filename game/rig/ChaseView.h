#pragma once

#include "engine/base/Maths.h"
#include "game/Game.h"

namespace game {

// How a vehicle wants to be seen by the CameraFollow behind it. Controllers of vehicles derive from it, and list its fields by
// field.Base<ChaseView>().
class ChaseView {
public:
    float Cameradistance = 6.4f, Cameraheight = 1.4f;           // metres behind and above the vehicle
    float CamerarotationDamping = 3, CameraheightDamping = 10;  // shares of a gap that close in a second, at first
    float CamerazoomRatio = 0.5f, CameradefaultFOV = 60;        // degrees that 50 m/s add; degrees
    Vec3 CameralookOffset{0, 1.2f, 3};                          // from the vehicle to what it looks at
    bool CameraseesThrough = true;                              // what hides the vehicle from it thins out
    bool CamerafollowsNose = false;                             // also up and down

    virtual ~ChaseView() = default;
};

}  // namespace game
