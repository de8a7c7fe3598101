#include "game/persona/Companion.h"

#include "engine/navigation/NavMeshAgent.h"
#include "engine/net/Network.h"
#include "engine/net/Networked.h"
#include "engine/ui/Elements.h"
#include "game/screens/WorldLabel.h"
#include "game/world/NetPlayer.h"

namespace game {

COMPONENT(Companion) {
    field("companionText", &Companion::companionText).Help("Says whose it is. It is inactive until that is known");
}
NETWORKED(Companion, "Companion") {
    net.Variable(&Companion::isStopped);
    net.Variable(&Companion::owner);
}

void Companion::OnStartServer() {
    if (NavMeshAgent* agent = Owner().Get<NavMeshAgent>()) agent->SetEnabled(true);
}

void Companion::Go(float speed) {
    if (const bool stops = speed == 0; isStopped != stops) isStopped = stops;
    if (NavMeshAgent* agent = Owner().Get<NavMeshAgent>()) agent->speed = speed;
}

void Companion::Stop() { Go(0); }
void Companion::Walk() { Go(4); }
void Companion::Run() { Go(6); }

void Companion::OnFrame() {
    ShowLabel();
    if (!isServer()) return;
    const NetPlayer* player = owner->Get();
    player ? Follow(player->Owner().Position()) : NetworkServer::Destroy(&Owner());  // he has left
}

// The owner may arrive after his pet, and knows it without a label. A host also has the pets of other instances.
void Companion::ShowLabel() {
    const NetPlayer* player = owner->Get();
    if (!isClient() || !player || player->isLocalPlayer() || !companionText || companionText->Owner().IsActive()) return;
    companionText->label->text = ui::Harmless(*player->username) + "'s companion";
    companionText->Owner().SetActive(true);
}

// A sprinter is faster than its walk. Once it runs, it does so until it has caught up.
void Companion::Follow(const Vec3& place) {
    constexpr float Near = 2, CaughtUp = 3, Far = 7;  // m
    const float distance = Distance(place, Owner().Position());
    isRunning_ = distance > (isRunning_ ? CaughtUp : Far);
    if (distance < Near) return Stop();
    isRunning_ ? Run() : Walk();
    NavMeshAgent* agent = Owner().Get<NavMeshAgent>();
    // Each new destination takes a new plan, so it gets one for a tenth of the way.
    if (agent && Distance(agent->Destination().value_or(Owner().Position()), place) > distance / 10)
        agent->SetDestination(place);
}

}  // namespace game
