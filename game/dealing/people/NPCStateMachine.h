#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

namespace game {

// A supplier, a buyer, or somebody who works at a corner or would like to. It thinks on the peer that created it; its copies
// elsewhere only follow.
class NPCStateMachine final : public Component {
public:
    enum class NPCType : int32_t { Supplier, Employee, Customer };
    enum class NPCState : int32_t {
        Idle,
        Run,  // it was shot
        ApproachGoal,
        ReportToPlayer,
        ReturnHome,
        Attack,
        Dealing,
        Conversation,
    };

    NPCType currentNPCType = NPCType::Customer;
    NPCState currentState = NPCState::ApproachGoal;
    Ref<SceneObject> goal;        // to whom it walks
    Vec3 secondaryGoal{0, 0, 0};  // its home
    Ref<SceneObject> employeeSellPoint;
    bool startConvo = true;  // it speaks when it arrives

    void ChangeState(NPCState state);
    NPCState ReturnCurrentState() const { return currentState; }
};

}  // namespace game
