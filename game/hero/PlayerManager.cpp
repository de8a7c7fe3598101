/*
 * Starts and drives the parts of the local player's rig. OnCreate copies the chosen character's
 * stats; OnStart arms every rig, then switches this component off for all but the local player and
 * starts the other parts in order. After that OnFrame and OnLateFrame tick them. It also fills the
 * table in which others find components by category and key.
 */
#include "game/hero/PlayerManager.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "game/hero/PlayerInventory.h"
#include "game/hero/Shooting.h"
#include "game/hero/TpManagerNew.h"
#include "game/rig/InputHandler.h"
#include "game/rig/ThirdPersonController.h"
#include "game/world/NetPlayer.h"

namespace game {

RECORD(ClassReference) {
    field("aClass", &ClassReference::aClass);
    field("className", &ClassReference::className).Help("Only for whoever reads the list");
    field("key", &ClassReference::key);
    field("category", &ClassReference::category);
}

COMPONENT(PlayerManager) {
    field("classRef", &PlayerManager::classRef).Help("Components that others find by category and key");
    field("chosenCharacter", &PlayerManager::chosenCharacter);
}

void PlayerManager::InitializeClasses() {
    // The table is static, so entries from an earlier filling must go first. If two entries share
    // category and key, the later one wins.
    CategorisedClasses->clear();
    for (const ClassReference& each : classRef) {
        if (each.aClass) (*CategorisedClasses)[each.category][each.key] = each.aClass;
    }
}

NetworkComponent* PlayerManager::FindClass(Category category, Keys key) {
    const auto keys = CategorisedClasses->find(category);
    if (keys == CategorisedClasses->end()) return nullptr;
    const auto found = keys->second.find(key);
    return found == keys->second.end() ? nullptr : found->second.Get();
}

void PlayerManager::OnCreate() {
    if (!chosenCharacter) return;
    // A copy, so that changes during play leave the asset as it is.
    PlayerStats = PlayableCharacterStats(*chosenCharacter);
    Log::Detail("Player Health: {} Player Agility: {} Player Charisma: {}", PlayerStats.Health, PlayerStats.Agility,
                PlayerStats.Charisma);
}

void PlayerManager::OnStart() {
    const Ref inventory = Owner().Get<PlayerInventory>();
    // Comes before the check for the local player, so that others' rigs hold their first weapon
    // too.
    inventory->ActivateWeapon(0);
    // For other players the references below stay unset, and OnFrame uses them without a check, so
    // this component must not tick there.
    if (!isLocalPlayer()) return SetEnabled(false);

    inputHandler_ = Owner().Get<InputHandler>();
    thirdPersonController_ = Owner().Get<ThirdPersonController>();
    shooting_ = Owner().Get<Shooting>();
    inputHandler_->SetEnabled(true);
    InitializeClasses();
    inventory->Initialize();
    thirdPersonController_->TPStart();
    Ref(Owner().Get<TpManagerNew>())->Initialize();
    shooting_->Initialize();
    // Needs InitializeClasses to have run. The result is null if the list has no NetPlayer under
    // these keys.
    if (const NetPlayer* player = GetClass<NetPlayer>(Category::Player, Keys::PlayerBase))
        Log::Detail("Funds are{} Player username {}", *player->funds, *player->username);
}

void PlayerManager::OnFrame() {
    // Input is read first, so that movement and shooting in this frame can work with it, and
    // aiming is settled before a shot is handled.
    inputHandler_->TickInput();
    if (thirdPersonController_->Enabled()) thirdPersonController_->TickUpdate();
    shooting_->AimingLogic();
    shooting_->HandleShooting();
}

void PlayerManager::OnLateFrame() { thirdPersonController_->TickLateUpdate(); }

}  // namespace game
