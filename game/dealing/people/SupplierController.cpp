#include "game/dealing/people/SupplierController.h"

#include "engine/scene/Describe.h"
#include "game/dealing/corner/PlayerController.h"
#include "game/dealing/people/NPCStateMachine.h"

namespace game {

COMPONENT(SupplierController) {
    field("distanceToDestroy", &SupplierController::distanceToDestroy)
        .Range(16, 1000)
        .Unit("m")
        .Help("Between him and his player. He appears 15 m away");
}

void SupplierController::OnStart() {
    Player = Ref(Owner().Get<NPCStateMachine>())->goal;
    if (Player) StartRoutine(WaitForPlayer());  // on other peers he has none
}

Routine SupplierController::WaitForPlayer() {
    const auto isWanted = [this] {
        const PlayerController* player = Player ? Player->Get<PlayerController>() : nullptr;
        return player && !player->sellMode &&
               Distance(Owner().Position(), Player->Position()) <= static_cast<float>(distanceToDestroy);
    };
    while (isWanted()) co_await Seconds(0.5f);
    RoomClient::Destroy(Owner());
}

}  // namespace game
