/*
 * Turns a map into an offline game for one player, who needs no room service. OnStart() settles
 * which character to use, starts RoomClient offline, switches other characters and match masters
 * off, and then obtains and initializes the character. ObtainCharacter() either moves the one of
 * the scene here or copies a template to a spawn point; a null result ends the setup without a
 * player.
 */
#include "game/match/MPSinglePlayerTest.h"

#include "engine/base/Log.h"
#include "engine/relay/RoomView.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterInventory.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/EventBus.h"
#include "game/character/SpawnPoint.h"
#include "game/match/Gameplay.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPPlayerStats.h"
#include "game/match/MPTeamManager.h"

namespace game {

COMPONENT(MPSinglePlayerTest) {
    using T = MPSinglePlayerTest;
    field("character", &T::character).Help("One of the scene, or a template. None: the first one of the scene");
    field("teamNumber", &T::teamNumber).Help("-1: none");
    field("modelIndex", &T::modelIndex);
    field("addAllItemsToCharacter", &T::addAllItemsToCharacter).Help("15 of each");
    field("objectsToDisable", &T::objectsToDisable);
    field("spawnMode", &T::spawnMode);
}

void MPSinglePlayerTest::OnStart() {
    // Without a character there is no template to copy, so the mode falls back to the scene's
    // first character, whatever was chosen. If the scene has none, `character` stays empty and
    // nobody is set up.
    if (!character) {
        spawnMode = SpawnMode::Scene;
        if (CharacterLocomotion* first = GetStage().FindFirst<CharacterLocomotion>()) character = first->Owner();
    }
    if (RoomClient::IsConnected()) {
        Log::Warning("{} is for playing alone, and goes: this map was entered through a room. Switch its object off", Name());
        return Destroy(&Owner());
    }
    Log::Information("{}: one player, without the room service", Name());
    for (const Ref<SceneObject>& object : objectsToDisable) {
        if (object) object->SetActive(false);
    }
    RoomClient::StartOffline();
    *Gameplay::IsMultiplayer = false;
    // Comes before a template is copied: afterwards the copy would be a character other than
    // `character`, and would be switched off too.
    ClearScene();
    EventBus::Raise("DisableMultiplayerGUI");
    InitializeCharacter(ObtainCharacter());
}

void MPSinglePlayerTest::ClearScene() {
    for (const CharacterLocomotion* other : GetStage().FindAll<CharacterLocomotion>()) {
        if (&other->Owner() != character.Get()) other->Owner().SetActive(false);
    }
    for (const MPMaster* master : GetStage().FindAll<MPMaster>()) {
        // This object may carry an MPMaster itself, and has to stay on.
        if (&master->Owner() != &Owner()) master->Owner().SetActive(false);
    }
}

SceneObject* MPSinglePlayerTest::ObtainCharacter() {
    if (spawnMode == SpawnMode::Scene) {
        if (!character) return nullptr;
        character->SetActive(true);
        if (CharacterLocomotion* locomotion = character->Get<CharacterLocomotion>())
            locomotion->SetPositionAndRotation(Owner().Position(), Owner().Rotation());
        return character.Get();
    }
    const int grouping = MPTeamManager::GetTeamGrouping(teamNumber);
    const std::optional<SpawnPlacement> place = SpawnPoint::FindPlacement(nullptr, grouping);
    if (!place) {
        Log::Error("{}: there is no spawn point with the grouping {}", Name(), grouping);
        return nullptr;
    }
    SceneObject& copy = GetStage().Copy(*character);
    copy.SetPositionAndRotation(place->Position, place->Rotation);
    return &copy;
}

void MPSinglePlayerTest::InitializeCharacter(SceneObject* spawned) {
    if (!spawned) return;
    character = spawned;
    // An id of 0 means that the view has none yet; the new one is allocated for 1, the same number
    // as the player's ID below.
    if (RoomView* view = spawned->Get<RoomView>(); view && view->Id() == 0) view->SetId(RoomClient::AllocateViewId(1));
    MPLocalPlayer* player = spawned->Get<MPLocalPlayer>();
    if (!player) player = &spawned->Add<MPLocalPlayer>();
    if (!player->Stats()) spawned->Add<MPDMPlayerStats>();
    player->ID = 1;
    player->SetTeamNumber(teamNumber);
    // Team numbers count from 1 and groupings from 0: team 1 gets grouping 0, team 2 gets 1.
    player->SetGrouping(teamNumber - 1);
    player->SetModelIndex(modelIndex);

    const ItemSetManager* items = spawned->Get<ItemSetManager>();
    CharacterInventory* inventory = spawned->Get<CharacterInventory>();
    if (addAllItemsToCharacter && items && inventory) {
        constexpr int Amount = 15;
        // Has to precede the loop: once items are added, the inventory is no longer empty and the
        // default loadout would be skipped.
        if (inventory->Items().empty()) inventory->LoadDefaultLoadout();
        for (const Ref<CharacterItem>& item : items->itemCollection) inventory->Add(*item, Amount);
    }
    // Raised last, so that listeners find the player's ID, team and items in place.
    EventBus::Raise("OnPlayerEnteredRoom", RoomClient::LocalPlayer(), spawned);
}

}  // namespace game
