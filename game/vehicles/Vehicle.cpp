#include "game/vehicles/Vehicle.h"

#include "engine/net/NetworkTransform.h"
#include "engine/net/Networked.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"

namespace game {

COMPONENT(Vehicle) {}
NETWORKED(Vehicle, "Vehicle") { net.Variable(&Vehicle::isControlledByCarAi); }

bool Vehicle::IsSimulatedHere(const SceneObject& vehicle) {
    const NetworkTransform* motion = vehicle.Get<NetworkTransform>();
    return !motion || motion->IsMovedHere();
}

Vec3 Vehicle::VelocityOf(const SceneObject& vehicle) {
    const RigidBody* body = vehicle.Get<RigidBody>();
    const NetworkTransform* motion = vehicle.Get<NetworkTransform>();
    if (body && (!motion || motion->IsMovedHere())) return body->Velocity();
    return motion ? motion->Velocity() : Zero;
}

float Vehicle::SpeedOf(const SceneObject& vehicle) { return Length(VelocityOf(vehicle)) * 3.6f; }

float Vehicle::HeightOf(const SceneObject& vehicle) {
    constexpr float Bottom = 0.3f, Highest = 2000;  // metres; from below its own hull
    const QueryFilter ground{.Layers = ~Layers::MaskOf({"Car", "Player", "Character"}), .Triggers = false, .WorldOf = &vehicle};
    const std::optional<Hit> hit = CastRay(vehicle.Position() + Up * Bottom, -Up, Highest, ground);
    return hit ? hit->Distance - Bottom : vehicle.Position().y;
}

}  // namespace game
