#include "game/vehicles/VehicleEnter.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "game/vehicles/VehicleSync.h"

namespace game {

COMPONENT(VehicleEnter) {
    field("vehicle", &VehicleEnter::vehicle);
    field("SeatID", &VehicleEnter::SeatID).Range(0, 100);
}

void VehicleEnter::OnCreate() { Owner().SetLayer(Layers::IndexOf("VehicleDoor")); }

}  // namespace game
