#pragma once

#include "engine/relay/RoomView.h"
#include "engine/scene/SceneObject.h"
#include "game/dealing/dialogue/DialogueTrigger.h"
#include "game/profile/ProfileRecords.h"

#include <map>
#include <string>
#include <vector>

namespace engine {
class Animator;
}

namespace game {

class CharacterLocomotion;
class DrugBuyerSpawn;
class EmployeeController;
class NPCStateMachine;
class PhoneController;
class UIController;

struct DrugStock {
    int32_t Count = 0;
    std::string Icon;  // of the interface
};

// What a player's deals in the street were worth.
struct DealResult {
    int32_t Money = 0, Kills = 0, SpotsTaken = 0, Recruited = 0;
    int32_t Sold = 0;  // by him and his employees. The money may be less, since he buys, too

    int32_t Total() const { return (Kills + SpotsTaken + Recruited) * 100 + Money; }
};

// A player of the street: what he has, the corner that he works, and his talks with suppliers and employees. It runs where the
// player is owned; on other peers it shows whether he leans at a wall, and knows how he stands on the leaderboard.
class PlayerController final : public Component, public RoomStream, public ConversationListener {
public:
    int32_t playerCash = 0, playerKills = 0, playerHeadshots = 0, playerDeaths = 0;
    int32_t rivalsShot = 0;       // of those kills: other players, who could shoot back
    int32_t playerSpots = 0;      // corners at which he or somebody of his has sold something
    int32_t playerRecruited = 0;  // the most employees that he had at once
    int32_t recruitedCurrent = 0;
    bool sellMode = false;              // he leans at a corner
    bool wasSupplied = false;           // suppliers know him
    Ref<SceneObject> currentSellPoint;  // where he sells, or in whose trigger he stands
    std::map<std::string, DrugStock> drugs;
    std::string WeedImage = "eco";                   // an icon of the interface
    std::vector<Ref<const SceneObject>> characters;  // templates of the main menu's loadout, by name, each with its Person
    Ref<const SceneObject> playersDealer;            // the template of his supplier, which the room may create
    // Inactive, until he is found to be this peer's or somebody else's: what only he sees, and what others see over his head.
    Ref<SceneObject> playerUI, othersMarks;

    static constexpr const char* Weed = "Weed";
    static constexpr int32_t SalePrice = 10;  // that a buyer pays for one

    void RecieveCash(int32_t payment);
    void RemoveDrugs(const std::string& drugName, int32_t volume);  // at most what he has
    void ReceiveDrugs(int32_t amountReceived);                      // he has that many then
    void GiveDrugsToEmployee(SceneObject& actor);
    bool HasGoods() const;                       // to sell
    void CountCorner(const SceneObject& point);  // something was sold there, for him

    // He aims, shoots or is hit, or was a moment ago. Nobody walks up to him and talks then. On other peers it is false.
    bool IsFighting() const;

    void EnterSellPoint();
    void ExitSellMode(bool isLeftToEmployee);

    // From his employees.
    void EmployeeHasRunAway();
    void RecieveNotification(const std::string& message, SceneObject& employee);
    void CollectTakings();  // from all of them, at the end
    void AddToContacts(SceneObject& employee);
    void RemoveFromContacts(SceneObject& employee);

    void DisableInput();  // he stands, and his screens are hidden
    void EnableInput();
    void OnConversationStart(SceneObject& other) override;
    void OnConversationEnd(SceneObject& other) override;

    int32_t Points() const { return IsMine() ? Deals().Total() : points_; }
    DealResult Deals() const;  // where he is owned

    // The number of the look that the local player has chosen in the main menu. Who has chosen none has one by his number.
    int32_t ChosenLook() const;

    void WriteState(NetWriter& out) override;
    void ReadState(NetReader& in, const RoomMessage& message) override;

    void OnCreate() override;
    void OnStart() override;
    void OnFrame() override;
    void OnTriggerEnter(Collider& other) override;
    void OnTriggerExit(Collider& other) override;
    void OnDestroy() override;

private:
    bool IsMine() const;
    PhoneController& Phone() const;
    std::vector<EmployeeController*> Employees() const;
    void TakeUpgrades();
    void MeetSupplier();
    void WaitForSupplier();
    NPCStateMachine* Supplier() const;  // null unless he is alive
    SceneObject* WhoListens();
    void Use(SceneObject* listener);
    std::string_view WhatToDo() const;
    void CheckSellPoints();
    void Hire(SceneObject& employee);
    void Lean(bool leans);
    void ShareInput();
    Routine KeepDeeds();
    void LeaveDeeds();
    void NoticeHit();
    bool MeansAnswer();  // by a number key that he has just pressed

    Ref<UIController> playerUIController_;
    Ref<CharacterLocomotion> characterLocomotion_;
    std::vector<Ref<SceneObject>> talkTriggers_;  // of employees and suppliers, in which he stands
    Ref<SceneObject> heard_;                      // who talked to him last, while he stands there
    Ref<SceneObject> myDealer_;                   // his supplier
    double suppliedAt_ = 0;                       // s; he had goods or somebody who brings them
    bool wantedNothing_ = false;                  // when he last spoke to a supplier
    Vec3 placeBefore_{0, 0, 0};                   // he leaned at the wall
    int32_t stockBeforeTalk_ = 0, earned_ = 0;
    PlayerStats left_;                             // to his career, so far
    int32_t points_ = 0;                           // of a copy
    std::vector<Ref<const SceneObject>> corners_;  // at which something was sold
    double changedAt_ = -1000;                     // s; when he took or left a corner
    double foughtAt_ = -1000, talkedAt_ = -1000;
    bool isTalkFresh_ = false;        // he has pressed no number since
    std::optional<Vec3> relievedAt_;  // where he stood when somebody took over his corner, until he presses a number
};

}  // namespace game
