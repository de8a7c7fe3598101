#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/entities/Component.h"
#include "engine/scene/Component.h"

namespace city {

// Stands where another entity stands. Retires when that one is gone. Needs a LocalTransform and a PooledEventTag.
struct EntityTrackerComponent {
    Entity LinkedEntity;
    bool TrackOnlyInView = false;  // also retires when the other one is out of the camera's view
    bool HasOffset = false;
    Vec3 Offset{0, 0, 0};  // turns with the other one
};

// The player: a character, the car that it drives, or the free camera.
struct PlayerTag {};
// Is moved onto the player in every frame.
struct PlayerTrackerTag {};

class EntityTrackerAuthoring : public Component {
public:
    bool addPoolableComponent = false;
};

}  // namespace city
