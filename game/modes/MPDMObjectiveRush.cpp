/*
 * Runs targets that one side defends and others destroy, by weapons or by a charge. The master
 * client judges hits, held keys and burning fuses and tells the outcome to all; both ways of
 * destruction end in UpdatePlayerScoreRPC(), which sets the health and calls BeDestroyed() once
 * that is 0. Turn, health and charge lie in target_, which the state of the view carries, and
 * ShowTarget() derives from it what is seen. Once a target is gone, GoOn() brings up the next set
 * or ends the round. The defending team is worked out anew from side_ in each frame.
 */
#include "game/modes/MPDMObjectiveRush.h"

#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/physics/Colliders.h"
#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/match/Gameplay.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPTeamManager.h"

namespace game {

COMPONENT(MPDMObjectiveRush) {
    using T = MPDMObjectiveRush;
    field.Base<MPDMObjectiveBase>();
    field("isPartOfFirstSet", &T::isPartOfFirstSet).Help("It stands there when a round begins");
    field("invincible", &T::invincible).Help("Against weapons");
    field("maxHealth", &T::maxHealth).Range(1, 1e6);
    field("allowFriendlyDamage", &T::allowFriendlyDamage).Help("Defenders can harm it, which costs them points");
    field("disableOnDeath", &T::disableOnDeath).Help("A destroyed one vanishes");
    field("nextObjectiveSet", &T::nextObjectiveSet).Help("Whose turn it is after this one; none: the round ends");
    field("dependentObjectives", &T::dependentObjectives).Help("Which have to be gone for that, too");
    field("spawnOnDeath", &T::spawnOnDeath);
    field("destroyOnDeath", &T::destroyOnDeath).Help("For good");
    field("setActiveOnDeath", &T::setActiveOnDeath).Help("Until the next round begins");
    field("deactivateOnDeath", &T::deactivateOnDeath).Help("Until the next round begins");
    field("armMessage", &T::armMessage);
    field("disarmMessage", &T::disarmMessage);
    field("armDuration", &T::armDuration).Range(0, 3600).Unit("s").Help("For which an attacker holds the key");
    field("disarmDuration", &T::disarmDuration).Range(0, 3600).Unit("s").Help("For which a defender holds it");
    field("armedDuration", &T::armedDuration).Range(0, 3600).Unit("s").Help("Until the charge goes off");
    field("armScoreAmount", &T::armScoreAmount);
    field("disarmScoreAmount", &T::disarmScoreAmount);
    field("armedAlertAudioClip", &T::armedAlertAudioClip).Help("By the AudioSource beside it, while it is armed");
    field("pulsingLights", &T::pulsingLights).Help("While it is armed");
    field("pulsingEmissions", &T::pulsingEmissions).Help("While it is armed");
    field("executeOnDeathEvent", &T::executeOnDeathEvent).Help("It raises \"OnDeath\" on its object");
}
ROOM_CALLS(MPDMObjectiveRush) {
    calls.Add<&MPDMObjectiveRush::InteractRPC>();
    calls.Add<&MPDMObjectiveRush::UpdatePlayerScoreRPC>();
}

namespace {

struct TargetCount {
    int All = 0, Left = 0;
};

TargetCount CountTargets(int team, bool defends) {
    TargetCount count;
    for (const MPDMObjectiveRush* target : Stage::Current().FindAll<MPDMObjectiveRush>()) {
        if ((target->defendingTeamNumber == team) != defends) continue;
        ++count.All;
        count.Left += target->Health() > 0;
    }
    return count;
}

}  // namespace

// A team that has lost all that it had to guard is beaten. Of the others, the one that still guards most has won: the defenders
// when the time is up, or the attackers when nothing is left.
int MPDMObjectiveRush::WinningTeam() const {
    // Below 0, so that a team with nothing to guard can still win: if team 1 has lost both its
    // targets it is skipped, and team 2 wins with 0. With one target left, team 1 has 1, team 2
    // stays below that, and team 1 wins.
    int most = -1, winner = 0;
    for (int team = 1; team < MPTeamManager::TeamCount(); ++team) {
        const TargetCount own = CountTargets(team, /*defends=*/true);
        if (own.All > 0 && own.Left == 0) continue;
        if (own.Left >= most) winner = own.Left > most ? team : 0;
        most = std::max(most, own.Left);
    }
    return winner;
}

std::string MPDMObjectiveRush::StandingOf(int team) const {
    const TargetCount own = CountTargets(team, /*defends=*/true);
    if (own.All > 0) return fmt::format("{} of {} left", own.Left, own.All);
    return fmt::format("{} of {} blown up", CountOf(team), CountTargets(team, /*defends=*/false).All);
}

int MPDMObjectiveRush::CountOf(int team) const {
    const TargetCount others = CountTargets(team, /*defends=*/false);
    return others.All - others.Left;
}

void MPDMObjectiveRush::OnSetUp() {
    if (objectiveObject == &Owner())
        Log::Error("{}: its objectiveObject must lie below it, since it goes while others have their turn", PathInScene(*this));
    alarm_ = Owner().Get<AudioSource>();
    if (alarm_ && armedAlertAudioClip) alarm_->clip = armedAlertAudioClip;
    if (alarm_) alarm_->loop = true, alarm_->playOnEnable = false;
    for (const Ref<PulsingLight>& light : pulsingLights) light->syncEnabled = false;
    for (const Ref<PulsingEmission>& emission : pulsingEmissions) emission->syncEnabled = false;
    // The number set on the component is used as a side. It has to be kept before FullReset()
    // overwrites defendingTeamNumber with the team that plays that side now.
    side_ = defendingTeamNumber;
    FullReset();
}

void MPDMObjectiveRush::FullReset() {
    MPDMObjectiveBase::FullReset();
    defendingTeamNumber = MPTeamManager::TeamOnSide(side_);
    target_ = {.IsItsTurn = isPartOfFirstSet, .Health = maxHealth};
    ShowTarget();
}

void MPDMObjectiveRush::OnFrame() {
    defendingTeamNumber = MPTeamManager::TeamOnSide(side_);  // whoever comes late learns the round only now
    MPDMObjectiveBase::OnFrame();
    NoteWhoIsClose();
    SetAlarm(IsArmed() && IsPlayed());
    if (!RoomClient::IsMasterClient() || !IsPlayed()) return;
    // A health of 0 sends a burnt-down charge the same way as a last hit. The score is 0 here, as
    // BeDestroyed() adds what is due.
    if (IsArmed() && RoomClient::ServerTime() >= target_.Fuse)
        View().Call<&MPDMObjectiveRush::UpdatePlayerScoreRPC>(RoomTarget::All, target_.Armer, 0, 0.0f);
    if (IsItsTurn() && target_.Health <= 0) GoOn();
}

// By the master client in each frame, so that the next one goes on with it.
void MPDMObjectiveRush::GoOn() {
    for (const Ref<MPDMObjectiveRush>& other : dependentObjectives) {
        if (other && other != this && other->IsAlive()) return;
    }
    if (nextObjectiveSet.empty()) {
        // GoOn() runs in each frame of play while a destroyed target has its turn, so the phase is
        // checked to keep StopGame() from being called again.
        if (MPMaster::Phase() == GamePhase::Playing) MPMaster::Instance()->StopGame();
        return;
    }
    for (const Ref<MPDMObjectiveRush>& next : nextObjectiveSet) {
        if (!next || next->IsItsTurn()) continue;
        // Only the master client sets this; the others learn it by ReadState(), which shows the
        // target there. Those that already have their turn are left alone.
        next->target_.IsItsTurn = true;
        next->ShowTarget();
    }
}

// Weapons

void MPDMObjectiveRush::Damage(const DamageData& damage) {
    const MPPlayer* attacker = MPPlayer::Get(damage.Source.Character());
    if (!RoomClient::IsMasterClient() || invincible || !IsAlive() || !IsPlayed() || !(damage.Amount > 0)) return;
    OnDamageEvent(damage.Amount, damage.Position, damage.Force(), damage.Source.Owner.Get());
    if (!attacker || (!allowFriendlyDamage && IsOfTeam(*attacker, defendingTeamNumber))) return;
    // Capped, so that a huge hit counts for no more than the whole health: with a maxHealth of
    // 100, a hit of 500 counts as 100. A hit of 30 at full health leaves 70 and pays
    // capturingScoreAmount + 30.
    const float amount = std::min(damage.Amount, maxHealth), health = std::max(0.0f, target_.Health - amount);
    if (health == 0) OnDeathEvent(damage.Position, damage.Force(), damage.Source.Owner.Get());
    const int32_t score = (health == 0 ? captureScoreAmount : capturingScoreAmount) + static_cast<int32_t>(amount);
    // Sends the health that is left, not the damage, so that a peer whose value differed is right
    // again afterwards.
    View().Call<&MPDMObjectiveRush::UpdatePlayerScoreRPC>(RoomTarget::All, attacker->ID, score, health);
}

bool MPDMObjectiveRush::Heal(float amount) {
    if (!RoomClient::IsMasterClient() || !IsAlive() || !(amount > 0) || target_.Health >= maxHealth) return false;
    // No call goes out for this; the others get the new health by the state of the view.
    target_.Health = std::min(maxHealth, target_.Health + amount);
    OnHealEvent(amount);
    return true;
}

void MPDMObjectiveRush::UpdatePlayerScoreRPC(int32_t playerId, int32_t score, float health, const RoomMessage& message) {
    // Calls that arrive after the end are dropped, so two last hits on their way at once don't
    // destroy or pay twice.
    if (!message.Sender.IsMasterClient() || target_.Health <= 0) return;
    const MPPlayer* player = MPPlayer::Get(playerId);
    AddScore(playerId, player && IsOfTeam(*player, defendingTeamNumber) ? -score : score);
    target_.Health = std::clamp(health, 0.0f, maxHealth);
    if (target_.Health == 0) BeDestroyed(playerId);
    MPTeamManager::Refresh();
}

// Whoever blows up what its own team defends gets nothing for it.
void MPDMObjectiveRush::BeDestroyed(int32_t playerId) {
    const MPPlayer* player = MPPlayer::Get(playerId);
    const int team = player ? player->TeamNumber() : target_.Team;  // who armed it may have left
    if (team != defendingTeamNumber) {
        AddScore(playerId, captureScoreAmount);
        AddExtraScore(team, captureScoreAmount);
    }
    // Puts out a charge that still burns when weapons destroy the target, so that the alarm ends,
    // too.
    target_.Fuse = 0;
    // Every peer gets here by the same call and makes its own copies.
    for (const Ref<SceneObject>& spawned : spawnOnDeath) {
        if (!spawned) continue;
        const auto place = [&](SceneObject& copy) { copy.SetPositionAndRotation(Owner().Position(), Owner().Rotation()); };
        SceneObject& copy = ObjectPoolHelper::Clone(*spawned, /*autocreatepool=*/true, place);
        place(copy);
        if (Explosion* explosion = copy.Get<Explosion>()) explosion->Explode(player ? &player->Owner() : nullptr);
    }
    for (const Ref<SceneObject>& object : destroyOnDeath) {
        if (object) ObjectPoolHelper::ReturnToPool(*object);
    }
    ShowTarget();
    if (executeOnDeathEvent)
        EventBus::RaiseOn(Owner(), "OnDeath", Owner().Position(), Zero, player ? &player->Owner() : nullptr);
}

// Charges

bool MPDMObjectiveRush::CanInteract(const MPPlayer& player) const {
    // Without a charge both sides of the comparison must be false, so attackers arm; with one both
    // must be true, so defenders disarm.
    return IsAlive() && IsPlayed() && IsArmed() == IsOfTeam(player, defendingTeamNumber);
}

void MPDMObjectiveRush::Interact(const MPPlayer& player) {
    View().Call<&MPDMObjectiveRush::InteractRPC>(RoomTarget::MasterClient, player.ID);
}

// Everybody takes note, so that the next master client knows it, too.
void MPDMObjectiveRush::NoteWhoIsClose() {
    const Collider* body = objectiveObject->GetInChildren<Collider>();
    for (const MPPlayer* player : MPPlayer::Players()) {
        const bool isClose = body && CanInteract(*player) && player->IsAlive() && player->IsCloseTo(*body, ReachOfCopies);
        // Keeps the first time as long as the player stays, and forgets it once they leave, die or
        // have nothing to do here, so that only an unbroken stay counts.
        if (isClose) closeSince_.try_emplace(player->ID, RoomClient::ServerTime());
        else closeSince_.erase(player->ID);
    }
}

bool MPDMObjectiveRush::HasHeldLongEnough(const MPPlayer& player) const {
    constexpr double Tolerance = 0.5;  // s, by which it is seen later
    const auto since = closeSince_.find(player.ID);
    // For an InteractDuration() of 5 s, 4.5 s suffice. A player who isn't noted as close is
    // refused.
    return since != closeSince_.end() && RoomClient::ServerTime() - since->second >= InteractDuration() - Tolerance;
}

void MPDMObjectiveRush::InteractRPC(int32_t playerId, const RoomMessage& message) {
    const MPPlayer* player = MPPlayer::Get(playerId);
    if (!player) return;
    if (RoomClient::IsMasterClient()) {
        if (playerId != message.Sender.ActorNumber() || !CanInteract(*player) || !HasHeldLongEnough(*player)) return;
        View().Call<&MPDMObjectiveRush::InteractRPC>(RoomTarget::Others, playerId);
    } else if (!message.Sender.IsMasterClient()) {
        return;
    }
    closeSince_.clear();
    IsArmed() ? Disarm(*player) : Arm(*player);
    MPTeamManager::Refresh();
}

// The round doesn't end before that is decided.
void MPDMObjectiveRush::Arm(const MPPlayer& player) {
    constexpr float Moment = 0.5f;  // s, in which everybody sees it
    target_.Fuse = RoomClient::ServerTime() + armedDuration;
    // With 12 s left and an armedDuration of 30 s, the clock is set to 30.5 s; with 31 s left it
    // stays as it is. If the clock's duration is 0, it isn't touched.
    if (MPClock::Duration() > 0 && MPClock::TimeLeft() < armedDuration + Moment)
        MPClock::Set(armedDuration + Moment, MPClock::Duration());
    // Player and team are both kept, so that the charge still counts for the right team if the
    // player has left by then.
    target_.Armer = player.ID;
    target_.Team = player.TeamNumber();
    AddScore(player.ID, armScoreAmount);
}

void MPDMObjectiveRush::Disarm(const MPPlayer& player) {
    target_.Fuse = 0;
    AddScore(player.ID, disarmScoreAmount);
}

// What is seen

void MPDMObjectiveRush::ShowTarget() {
    const bool isDestroyed = target_.Health <= 0;
    // A destroyed target keeps its turn, so without disableOnDeath it remains in sight. All that
    // is shown here follows from target_ and the settings, which is why this can be called after
    // any change.
    objectiveObject->SetActive(IsItsTurn() && !(isDestroyed && disableOnDeath));
    TellTeamAgain();  // what has come up has heard nothing yet
    for (const Ref<SceneObject>& object : setActiveOnDeath) {
        if (object) object->SetActive(isDestroyed);
    }
    for (const Ref<SceneObject>& object : deactivateOnDeath) {
        if (object) object->SetActive(!isDestroyed);
    }
}

void MPDMObjectiveRush::SetAlarm(bool isOn) {
    for (const Ref<PulsingLight>& light : pulsingLights) light->Pulse(isOn);
    for (const Ref<PulsingEmission>& emission : pulsingEmissions) emission->Pulse(isOn);
    // SetAlarm() runs in each frame, but the events go out only at a change. The new value is
    // stored before TellTeams(), which reads isAlarmed_ of this target, too.
    if (std::exchange(isAlarmed_, isOn) != isOn) {
        EventBus::RaiseOn(*objectiveObject, "OnAlarm", isOn);
        TellTeams();
    }
    // Compares with the sound itself and not with the change, so a source that has stopped
    // meanwhile starts again.
    if (!alarm_ || alarm_->IsPlaying() == isOn) return;
    isOn ? alarm_->Play() : alarm_->Stop();
}

// Of the charge that goes off first.
void MPDMObjectiveRush::TellTeams() const {
    TeamAlarm alarm;
    for (const MPDMObjectiveRush* target : GetStage().FindAll<MPDMObjectiveRush>()) {
        const double fuse = target->target_.Fuse;
        // Of fuses that end at 120 and 95, the one at 95 is kept. If no target is alarmed, the
        // event carries a TeamAlarm with its initial values.
        if (!target->isAlarmed_ || (alarm.EndsAt > 0 && alarm.EndsAt < fuse)) continue;
        alarm = {fuse, target->defendingTeamNumber, target->disarmMessage + " the charge: ", "The charge goes off in "};
    }
    EventBus::Raise("OnTeamAlarm", alarm);
}

void MPDMObjectiveRush::WriteState(NetWriter& out) {
    MPDMObjectiveBase::WriteState(out);
    out.Write(target_);
}

void MPDMObjectiveRush::ReadState(NetReader& in, const RoomMessage& message) {
    MPDMObjectiveBase::ReadState(in, message);
    in.ReadInto(target_);
    // Shows a target that fell earlier as destroyed without running BeDestroyed(), so that
    // somebody who comes late gets neither its explosions nor its points.
    ShowTarget();
}

}  // namespace game
