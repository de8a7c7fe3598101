#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

class VehicleSync;

// Makes the trigger beside it the door of a seat, or of two.
class VehicleEnter final : public Component {
public:
    Ref<VehicleSync> vehicle;
    int32_t SeatID = 0;
    int32_t NextSeatID = -1;  // for who finds the first one taken; none: he asks for that

    int32_t SeatToAskFor() const;

    void OnCreate() override;
};

}  // namespace game
