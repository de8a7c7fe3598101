#include "engine/physics/RigidBody.h"
#include "engine/scene/Describe.h"
#include "game/Game.h"

namespace game {

// Throws the loose parts of a wreck about.
class ExplodedVehicle final : public Component {
public:
    std::vector<Ref<RigidBody>> vehicleParts;
    float explosionRadius = 5;  // m
    float power = 10;           // m/s that it gives them

    void OnStart() override {
        for (const auto& part : vehicleParts)
            if (part) ThrowAway(*part);
    }

private:
    void ThrowAway(RigidBody& part) const {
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
