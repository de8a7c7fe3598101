#pragma once

#include "engine/net/NetworkComponent.h"
#include "game/world/Accounts.h"

#include <string>

namespace engine {
class Collider;
struct Throw;
}  // namespace engine

namespace game {

// How somebody was harmed.
enum class AttackType : uint8_t { Minigun, Rockets, Exploded, Gun, Car, Plane };

// Whatever can be harmed in the open world. Its health changes in `TakeDamage` alone, on the server; elsewhere that does
// nothing.
class Target : public NetworkComponent {
public:
    static constexpr const char* Nobody = Account::Nobody;      // attacks who falls, or is run over without a player's doing
    static constexpr const char* Explosion = "Explosion wave";  // that of the vehicle in which one sits
    virtual void TakeDamage(int32_t amount, AttackType kind, const std::string& attacker) = 0;
    // Shots of this player fly through it: through himself, and through the car that he drives.
    virtual bool BelongsTo(const std::string& /*username*/) const { return false; }
    virtual bool IsVehicle() const { return false; }
    virtual bool CanBeHarmed() const { return true; }  // not when it is dead
    virtual bool CanBeShot() const { return CanBeHarmed(); }
    // On the server, right before somebody is harmed: how he falls if he dies of it, on all screens alike.
    virtual void WouldFall(const engine::Throw& /*how*/) {}

    static Target* Of(const Collider& hit);  // on the collider's object or the nearest one above it; null without one
};

}  // namespace game
