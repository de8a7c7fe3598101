/*
 * Gives its amount to a living player who touches it, then vanishes. Whoever else notices the
 * touch, the server alone books the money and destroys the object.
 */
#include "engine/net/Network.h"
#include "engine/net/Networked.h"
#include "engine/physics/Colliders.h"
#include "game/trade/PlayerInteractionModule.h"
#include "game/world/NetPlayer.h"

namespace game {

// Lies beside whoever has died, and belongs to the first player who walks over it.
class DroppedMoney final : public NetworkComponent {
public:
    SyncVar<int32_t> moneyAmount = 10;
    SyncVar<bool> collected;

    void OnTriggerEnter(Collider& other) override {
        const NetPlayer* player = other.Owner().Get<NetPlayer>();
        PlayerInteractionModule* module = other.Owner().Get<PlayerInteractionModule>();
        if (!isServer() || collected || !player || player->IsDead() || !module) return;
        // Set before the money is paid, so that a second touch before the object is gone finds it
        // taken.
        collected = true;
        module->AddMoney(moneyAmount);
        NetworkServer::Destroy(&Owner());
    }
};
COMPONENT(DroppedMoney) { field("moneyAmount", &DroppedMoney::moneyAmount).Range(0, 1'000'000); }
NETWORKED(DroppedMoney, "DroppedMoney") {
    net.Variable(&DroppedMoney::moneyAmount);
    net.Variable(&DroppedMoney::collected);
}

}  // namespace game
