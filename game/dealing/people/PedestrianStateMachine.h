#pragma once

#include "game/dealing/people/StreetWalker.h"

namespace game {

// A passer-by of the room: he wanders along the pavements, waits now and then, and flees when he hears shots. The master client
// leads him.
class PedestrianStateMachine final : public StreetWalker {
public:
    enum class NPCState : int32_t { Idle, Walking, Run };

    NPCState currentState = NPCState::Walking;
    float radius = 20;  // m, in which he looks for the next place

    void ChangeState(NPCState state);
    std::string_view Doing() const override;

private:
    void Begin() override { ChangeState(NPCState::Walking); }
    void ReactToShot() override { ChangeState(NPCState::Run); }
    Routine Wait();
    Routine Walk();
    Routine Run();
    void SetGoal();
};

}  // namespace game
