// Who killed whom, and the points for it.
#include "engine/base/Log.h"
#include "engine/relay/RoomView.h"
#include "engine/scene/Describe.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/match/Gameplay.h"
#include "game/match/MPDamageCallbacks.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPPlayerStats.h"

namespace game {

COMPONENT(MPDMDamageCallbacks) {
    using T = MPDMDamageCallbacks;
    field.Base<MPDamageCallbacks>();
    field("scorePerFrag", &T::scorePerFrag).Help("For the death of an enemy");
    field("scorePerDeath", &T::scorePerDeath).Help("For who dies, but not by the own team");
    field("scorePerTeamKill", &T::scorePerTeamKill);
}

static void Tell(const std::string& news) {
    MPDebug::Log(news);
    Log::Information("{}", news);
}

void MPDMDamageCallbacks::TransmitDamage(SceneObject& target, const DamageData& damage) {
    MPPlayer* victim = MPPlayer::Get(&target);
    const MPHealth* health = victim ? victim->PlayerHealth() : nullptr;
    if (!health || health->HealthValue() > 0) return MPDamageCallbacks::TransmitDamage(target, damage);
    MPPlayer* attacker = MPPlayer::Get(damage.Source.Character());
    if (!attacker || RoomView::IdOf(&target) == 0) return;

    if (std::ranges::find(counted_, Ref(victim)) == counted_.end()) {
        counted_.emplace_back(victim);
        EventBus::ListenOn(target, *this, "OnRespawn", [this, victim, &target] {
            std::erase(counted_, Ref(victim));
            EventBus::StopListeningOn(target, *this, "OnRespawn");
        });
        CountDeath(*attacker, *victim, damage.Source.Object.Get());
    }
    MPMaster* master = MPMaster::Instance();
    if (!master) return;
    if (attacker == victim) master->TransmitPlayerState({{victim->ID, {"Deaths", "Score"}}});
    else master->TransmitPlayerState({{victim->ID, {"Deaths", "Score"}}, {attacker->ID, {"Frags", "Score"}}});
}

void MPDMDamageCallbacks::CountDeath(MPPlayer& attacker, MPPlayer& victim, const SceneObject* weapon) {
    auto* killer = dynamic_cast<MPDMPlayerStats*>(attacker.Stats());
    auto* killed = dynamic_cast<MPDMPlayerStats*>(victim.Stats());
    if (!killer || !killed) return;  // nobody counts
    const std::string killerName = MPPlayer::GetName(attacker.ID), killedName = MPPlayer::GetName(victim.ID);
    const bool isOwnTeam = attacker.TeamNumber() == victim.TeamNumber() && victim.TeamNumber() != 0;
    if (killer != killed && isOwnTeam) {
        Tell(killerName + " TEAM-KILLED " + killedName);
        killer->SetScore(killer->Score() + scorePerTeamKill);
    } else {
        if (killer == killed) {
            Tell("FUBAR " + killedName);
        } else {
            Tell(killerName + " KILLED " + killedName);
            ++killer->Frags;
            killer->SetScore(killer->Score() + scorePerFrag + killer->BonusScore);
        }
        ++killed->Deaths;
        killed->SetScore(killed->Score() + scorePerDeath);
    }
    EventBus::Raise("ReportMPKill", killerName, weapon ? weapon->Name() : "FUBAR", killedName);
}

}  // namespace game
