#pragma once

#include "game/dealing/dialogue/DialogueTrigger.h"

#include <map>
#include <string>

namespace game {

class EmployeeUIAnimationController;
class PlayerController;

// Somebody who sells for a player: his stock, what he took for it, and what he tells his boss.
class EmployeeController final : public Component, public ConversationListener {
public:
    Ref<SceneObject> EmployerPlayer;
    Ref<EmployeeUIAnimationController> employeeUIAnimationController;
    int32_t dealerCash = 0;         // not yet handed over
    Ref<SceneObject> TalkTrigger;   // through which a player speaks to him; inactive while there is nothing to say
    Ref<SceneObject> myBossPlayer;  // who met him at the corner
    int32_t employeeNumber = 0;     // of his row in the phone
    std::map<std::string, int32_t> drugs{{"Weed", 0}, {"Coke", 0}};

    void TalkToPlayer(SceneObject& player);
    void RecieveDrugs(const std::string& drug, int32_t amount);
    void RemoveStock(const std::string& drug);  // a buyer has come
    bool NeedsGoods() const;                    // and works
    void CustomerPaysEmployee(int32_t cash) { dealerCash += cash; }
    void PayThePlayer();
    void NotifyEmployer(const std::string& drugThatRanLow);  // empty: he was shot
    void Write(const std::string& message);                  // to his boss's phone

    void OnConversationEnd(SceneObject& player) override;
    void OnCreate() override;

private:
    bool IsLowOn(const std::string& drug) const;
    void TakeMoreStock(PlayerController& player);
    PlayerController* Employer() const;
};

// Pulses above the head of an employee who runs out of stock, for his boss to see.
class EmployeeUIAnimationController final : public Component {
public:
    void SetAnimatorOutOfStockBool(bool isOutOfStock);
};

}  // namespace game
