#pragma once

#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <map>
#include <string>

namespace game {

// Somebody who sells for a player: his stock, what he took for it, and what he tells his boss.
class EmployeeController final : public Component {
public:
    Ref<SceneObject> EmployerPlayer;
    Ref<SceneObject> myBossPlayer;  // who met him at the corner
    Ref<SceneObject> TalkTrigger;   // through which a player speaks to him
    int32_t dealerCash = 0;         // not yet handed over
    int32_t employeeNumber = 0;     // of his row in the phone
    std::map<std::string, int32_t> drugs;

    void TalkToPlayer(SceneObject& player);
    void RecieveDrugs(const std::string& drug, int32_t amount);
    void RemoveStock(const std::string& drug);  // a buyer has come
    void CustomerPaysEmployee(int32_t cash);
    void PayThePlayer();
    void NotifyEmployer(const std::string& drugThatRanLow);  // empty: he was shot
};

}  // namespace game
