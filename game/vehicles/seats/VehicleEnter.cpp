#include "game/vehicles/VehicleEnter.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "game/vehicles/VehicleSync.h"

namespace game {

COMPONENT(VehicleEnter) {
    field("vehicle", &VehicleEnter::vehicle);
    field("SeatID", &VehicleEnter::SeatID).Range(0, 100);
    field("NextSeatID", &VehicleEnter::NextSeatID).Range(-1, 100).Help("For who finds the first one taken; -1: none");
}

void VehicleEnter::OnCreate() { Owner().SetLayer(Layers::IndexOf("VehicleDoor")); }

int32_t VehicleEnter::SeatToAskFor() const {
    const auto isFree = [this](int32_t seat) {
        return seat >= 0 && seat < std::ssize(*vehicle->Occupants) && (*vehicle->Occupants)[seat].State == Ride::None;
    };
    return !isFree(SeatID) && isFree(NextSeatID) ? NextSeatID : SeatID;
}

}  // namespace game
