#pragma once

#include "engine/relay/RoomView.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <utility>
#include <vector>

namespace game {

// Sends buyers to the SellPoint on its object, one every 10 s, while somebody works there. To a player, after a few buyers
// comes one who looks for work, others more and more rarely, and nobody while three are waiting. It runs on the peer that
// started it; all peers know for whom the point works.
class DrugBuyerSpawn final : public Component {
public:
    std::vector<Ref<SceneObject>> spawnpoints;
    Ref<const SceneObject> buyer, dealerForHire;  // templates that the room may create

    int mostBuyersInARow = 3;  // to a player, before the first one looks for work

    bool player = true;  // a player works the point, and not an employee

    SceneObject* CurrentPlayer() const { return currentPlayer_.Get(); }  // null while the point is free
    // Tells all peers, also later ones, and marks the point as taken; 0 frees it. Of two who take it at the same time the first
    // one has it. The other one finds himself no longer its player.
    void SetPlayer(int32_t playerViewId);
    void SetPointCurrentPlayer(int32_t playerViewId, const RoomMessage& message);

    void StartSpawning();
    void StopSpawning();  // those who are there stay
    void DestroyAllSpawnedCustomers();

    void OnFrame() override;

private:
    void SetCurrentPlayer(SceneObject* player);
    bool IsOurs() const;
    Routine SpawnBuyers();
    void SpawnOne();
    void CountVisitor(bool lookedForWork);
    bool HasQueue() const;
    SceneObject* Seller() const;

    Ref<SceneObject> currentPlayer_;
    std::pair<double, int32_t> taken_;  // when, by the service's clock, and by which player of the room
    RoutineHandle spawning_;
    std::vector<Ref<SceneObject>> spawned_;     // who came since the last stop, as long as they are here
    int spawnCount_ = 0, spawnCountLimit_ = 1;  // buyers since the last one who looks for work, and before the next
};

}  // namespace game
