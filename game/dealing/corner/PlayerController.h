#pragma once

#include "engine/relay/RoomView.h"
#include "engine/scene/SceneObject.h"
#include "game/Game.h"

#include <map>
#include <string>

namespace game {

struct DrugStock {
    int32_t Count = 0;  // below 0: owed
    std::string Icon;   // of the interface
};

// A player of the street: what he has, the corner that he works, and his talks with suppliers and employees. It runs where the
// player is owned; on other peers it only moves the model.
class PlayerController final : public Component {
public:
    int32_t playerCash = 0, playerKills = 0;
    int32_t playerSpots = 0;      // how often he took a corner
    int32_t playerRecruited = 0;  // the most employees that he had at once
    int32_t recruitedCurrent = 0;
    bool sellMode = false;              // he leans at a corner
    Ref<SceneObject> currentSellPoint;  // in whose trigger he stands
    std::map<std::string, DrugStock> drugs;
    Ref<SceneObject> playerUI;  // what only he sees: inactive, until he is found to be this peer's

    static constexpr const char* Weed = "Weed";

    void RecieveCash(int32_t payment);
    void RemoveDrugs(const std::string& drugName, int32_t volume);
    void ReceiveDrugs(int32_t amountReceived);  // he has that many then
    void GiveDrugsToEmployee(SceneObject& actor);

    void EnterSellPoint();
    void ExitSellMode(SceneObject* sellPoint, bool isLeftToEmployee);

    // From his employees.
    void EmployeeHasRunAway();
    void RecieveNotification(const std::string& message, SceneObject& employee);
    void AddToContacts(SceneObject& employee);
    void RemoveFromContacts(SceneObject& employee);

    void DisableInput();  // he stands, and his screens are hidden
    void EnableInput();

    int32_t ReturnCashValue() const { return playerCash; }
    int32_t ReturnKillsValue() const { return playerKills; }
    int32_t ReturnPlayerSpotsValue() const { return playerSpots; }
    int32_t ReturnRecruitedValue() const { return playerRecruited; }
};

}  // namespace game
