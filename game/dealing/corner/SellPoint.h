#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <vector>

namespace game {

// A corner at which somebody sells. Its object is tagged "SellPoint" and has a box trigger, a DrugBuyerSpawn, a first child
// that marks it as free, and a child "SellPlayerPosition" where the seller leans.
class SellPoint final : public Component {
public:
    bool inUse = false;  // by a player or by somebody who works for one

    void SetInUse(bool isInUse);  // here. DrugBuyerSpawn::SetPlayer does it on all peers
    void Offer(bool isOffered);   // to this peer's player, who sees its marker and can take it while it is free
    bool CanBeTaken() const { return isOffered_ && !inUse; }

    const SceneObject& SellPlayerPosition() const;

    static std::vector<SellPoint*> All();

    void OnStart() override { Show(); }

private:
    void Show();

    bool isOffered_ = false;
};

}  // namespace game
