/*
 * Keeps track of whether the local player stands in the trigger of a stand, and offers him its
 * use. The trigger events fill visitors_, IsPlayerHere reads it, and a derived place hands its own
 * conditions to Offer in each frame. OnPlayerLeft tells that place to end what it has begun.
 */
#include "game/trade/TradingPlace.h"

#include "engine/physics/Colliders.h"
#include "engine/scene/Describe.h"
#include "game/screens/KeyPrompt.h"
#include "game/trade/PlayerInteractionModule.h"
#include "game/world/NetPlayer.h"
#include "game/world/Situation.h"

namespace game {

COMPONENT(TradingPlace) { field("interactUI", &TradingPlace::interactUI).Help("Shown while the player could use it"); }

namespace {

bool IsLocalPlayer(const Collider& collider) {
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    return player && &player->Owner() == &collider.Owner();
}

}  // namespace

void TradingPlace::OnTriggerEnter(Collider& other) {
    if (IsLocalPlayer(other)) visitors_.Enter(other);
}

void TradingPlace::OnTriggerExit(Collider& other) {
    // Other players' colliders pass through too, and must not end the local player's business.
    if (!IsLocalPlayer(other)) return;
    visitors_.Leave(other);
    OnPlayerLeft();
}

bool TradingPlace::IsPlayerHere() {
    // The second way to OnPlayerLeft, for a visitor who is gone without an exit event.
    if (!visitors_.TakeGone().empty()) OnPlayerLeft();
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    return !visitors_.IsEmpty() && player && !player->IsDead();
}

bool TradingPlace::Offer(bool canBeUsed) const {
    const NetPlayer* player = NetPlayer::LocalNetPlayer->Get();
    Situation* now = player ? player->Owner().Get<Situation>() : nullptr;
    const bool canTrade = player && player->Owner().Get<PlayerInteractionModule>();  // not every kind of player does
    const bool isInReach = canBeUsed && canTrade && now;
    // The place is reported first; the Situation then answers whether stands are offered and
    // whether he wants one.
    if (isInReach) now->Reach(Usable::Stand, Owner().Position());
    if (interactUI) interactUI->panel->SetShown(isInReach && now->Offers(Usable::Stand));
    return isInReach && now->WantsToUse(Usable::Stand);
}

}  // namespace game
