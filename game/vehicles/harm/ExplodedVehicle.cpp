/*
 * Throws the loose parts of a wreck apart once, when it starts, by an explosion at its own
 * position.
 */
#include "game/vehicles/harm/ExplodedVehicle.h"

#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"

namespace game {

COMPONENT(ExplodedVehicle) {
    field("vehicleParts", &ExplodedVehicle::vehicleParts);
    field("explosionRadius", &ExplodedVehicle::explosionRadius).Range(0, 100).Unit("m");
    field("power", &ExplodedVehicle::power).Range(0, 1000).Unit("m/s");
}

void ExplodedVehicle::OnStart() {
    constexpr float LowerBy = 3;  // metres
    // The change of velocity doesn't depend on mass, so a door and an axle fly equally fast.
    for (const auto& part : vehicleParts)
        if (part) part->AddExplosionForce(power, Owner().Position(), explosionRadius, LowerBy, ForceMode::VelocityChange);
}

}  // namespace game
