#include "engine/net/Networked.h"
#include "engine/physics/Contact.h"
#include "game/vehicles/VehicleImpacts.h"

namespace game {

// What an aeroplane touches with anything but its wheels costs it a point for each km/h with which it meets that.
class AeroplaneImpacts final : public VehicleImpacts {
public:
    AeroplaneImpacts() { AttackType = AttackType::Plane; }

private:
    int32_t HarmOf(const Contact& contact) const override {
        constexpr float Harmless = 10;  // km/h
        const float speed = std::abs(Dot(contact.RelativeVelocity, contact.Points.front().Normal)) * 3.6f;
        return speed > Harmless ? static_cast<int32_t>(speed) : 0;
    }
};
COMPONENT(AeroplaneImpacts) { field.Base<VehicleImpacts>(); }
NETWORKED(AeroplaneImpacts, "AeroplaneImpacts") {}

}  // namespace game
