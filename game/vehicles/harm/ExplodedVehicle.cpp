#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "game/Game.h"

namespace game {

// Throws the loose parts of a wreck about, and the dead who sat in it or stood beside it.
class ExplodedVehicle final : public Component {
public:
    std::vector<Ref<RigidBody>> vehicleParts;
    float explosionRadius = 5;  // m
    float power = 10;           // m/s that it gives them

    void OnStart() override {
        for (const auto& part : vehicleParts)
            if (part) Throw(*part);
        const uint32_t people = Layers::MaskOf({"Player", "Character"});
        for (const Collider* each :
             OverlapSphere(Owner().Position(), explosionRadius, {.Layers = people, .Triggers = false, .WorldOf = &Owner()})) {
            if (RigidBody* limb = each->Owner().Get<RigidBody>()) Throw(*limb);
        }
    }

private:
    void Throw(RigidBody& part) const {
        constexpr float LowerBy = 3;  // metres
        part.AddExplosionForce(power, Owner().Position(), explosionRadius, LowerBy, ForceMode::VelocityChange);
    }
};
COMPONENT(ExplodedVehicle) {
    field("vehicleParts", &ExplodedVehicle::vehicleParts);
    field("explosionRadius", &ExplodedVehicle::explosionRadius).Range(0, 100).Unit("m");
    field("power", &ExplodedVehicle::power).Range(0, 1000).Unit("m/s");
}

}  // namespace game
