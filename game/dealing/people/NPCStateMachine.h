#pragma once

#include "game/dealing/dialogue/DialogueTrigger.h"
#include "game/dealing/people/StreetWalker.h"

namespace game {

class EmployeeController;
class PlayerController;

// A supplier, a buyer, or somebody who works at a corner or would like to.
class NPCStateMachine final : public StreetWalker, public ConversationListener {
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
    Ref<SceneObject> goal;              // to whom it walks; none: it stands where it begins
    std::optional<Vec3> secondaryGoal;  // its home; none: where it begins
    Ref<SceneObject> employeeSellPoint;
    bool startConvo = true;  // it speaks when it arrives

    void ChangeState(NPCState state);  // does nothing on copies, and to the dead
    NPCState ReturnCurrentState() const { return currentState; }
    void RunToPlayer(SceneObject& player);  // if it works for this one
    void ComeAgain();                       // to its goal, though that has heard it before
    bool IsAtWork() const { return currentState == NPCState::Dealing || currentState == NPCState::ReportToPlayer; }

    std::string_view Doing() const override;
    void OnConversationStart(SceneObject& other) override;
    void OnConversationEnd(SceneObject& other) override;
    void OnCreate() override;
    void OnEnable() override;
    void OnDisable() override;

private:
    void Begin() override;
    void ReactToShot() override;
    bool FleesOnlyWhenHit() const override { return currentNPCType != NPCType::Customer; }
    void OnKilled() override;

    Routine Approach();
    Routine Report();
    Routine GoHome();
    Routine RunAway();
    bool MustWait() const;
    bool WantsToTalk() const;  // it has not been heard yet
    void Meet(PlayerController* player);
    void OfferToWork(PlayerController& player);
    void TakePoint();
    void LeavePoint();
    bool IsNear(const Vec3& place) const;
    EmployeeController& Employee() const;

    Ref<DialogueTrigger> talk_;
};

}  // namespace game
