#pragma once

#include "engine/relay/RoomView.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <vector>

namespace game {

// Sends buyers to the sell point on its object, one every 10 s, while somebody works there. To a player, every few buyers comes
// one who looks for work. It runs on the peer that started it; all peers know for whom the point works.
class DrugBuyerSpawn final : public Component {
public:
    std::vector<Ref<SceneObject>> spawnpoints;
    Ref<SceneObject> buyer, dealerForHire;  // templates that the room may create

    bool player = true;  // a player works the point, and not an employee

    SceneObject* CurrentPlayer() const { return currentPlayer_.Get(); }  // null while the point is free
    void SetPlayer(int32_t playerViewId);                                // tells all peers, also later ones; 0: nobody's
    void SetPointCurrentPlayer(int32_t playerViewId, const RoomMessage& message);

    void StartSpawning();
    void RequestStartSpawning();  // on the master client only
    void StopSpawning();          // those who are there stay
    void DestroyAllSpawnedCustomers();

private:
    Ref<SceneObject> currentPlayer_;
};

}  // namespace game
