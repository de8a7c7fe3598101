#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/scene/Assets.h"

#include <string>
#include <vector>

namespace city {

class CarSlots;

struct CarSeats {
    std::string id;  // of the model
    // The right seat of each row, from the front: 0.2 m below the sill on which one sits to shoot. A left one mirrors it.
    std::vector<Vec3> rows;
};

// Where people sit in the models of the city.
class CarSeatPlan : public SettingsAsset {
public:
    std::vector<CarSeats> models;

    const CarSeats* Of(std::string_view id) const;  // null: nobody gets into that model
};

// The driver sits on the left, in front.
CarSlots& AddSeats(SceneObject& hull, const CarSeats& seats);

}  // namespace city
