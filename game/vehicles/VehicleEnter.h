#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

class VehicleSync;

// Makes the trigger beside it the door of a seat.
class VehicleEnter final : public Component {
public:
    Ref<VehicleSync> vehicle;
    int32_t SeatID = 0;

    void OnCreate() override;
};

}  // namespace game
