/*
 * Runs a flag that players pick up, carry to a zone of their team, or lose when they die. A
 * player's peer asks the master client, which checks the wish against its own view of the match,
 * tells the others and then goes through the same code itself, so that flag_ changes alike
 * everywhere. SetCarrier() derives the colliders, the defending team and the copying from flag_.
 * The master client alone lets a loose flag fall, notices a lost carrier and ends the round, while
 * a carried flag is placed by each peer for itself.
 */
#include "game/modes/MPDMObjectiveCTF.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/match/Gameplay.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPRigidbody.h"
#include "game/match/MPTeamManager.h"
#include "game/modes/MPCTFAbility.h"
#include "game/modes/MPDMCaptureZoneCTF.h"

namespace game {

COMPONENT(MPDMObjectiveCTF) {
    using T = MPDMObjectiveCTF;
    field.Base<MPDMObjectiveBase>();
    field("capturesToWin", &T::capturesToWin).Range(1, 1000).Help("Of one team, with any flag, which ends the round");
    field("respawnOnCarrierDeath", &T::respawnOnCarrierDeath).Help("A dropped flag returns to its place");
    field("pickupCollider", &T::pickupCollider).Help("A trigger; none: the first collider of its object");
    field("bonusCollider", &T::bonusCollider).Help("A trigger that is on while it is carried");
}
ROOM_CALLS(MPDMObjectiveCTF) {
    calls.Add<&MPDMObjectiveCTF::PickUpFlagRPC>();
    calls.Add<&MPDMObjectiveCTF::CaptureFlagRPC>();
    calls.Add<&MPDMObjectiveCTF::DropRPC>();
}

namespace {

constexpr int32_t Nobody = 0;

// By team, with any flag of the map.
std::vector<int> CapturesOfTeams() {
    std::vector<int> captures(MPTeamManager::TeamCount());
    for (const MPDMObjectiveCTF* flag : Stage::Current().FindAll<MPDMObjectiveCTF>()) {
        for (int team = 1; team < std::ssize(captures); ++team) captures[team] += flag->Captures(team);
    }
    return captures;
}

}  // namespace

int MPDMObjectiveCTF::Captures(int team) const {
    return team >= 0 && team < std::ssize(flag_.Captures) ? flag_.Captures[team] : 0;
}

int MPDMObjectiveCTF::WinningTeam() const {
    const std::vector<int> captures = CapturesOfTeams();
    const auto most = std::ranges::max_element(captures);
    // A shared first place gives 0: {0, 2, 2} has its highest value twice, while {0, 3, 1} gives
    // team 1. Before the first capture all entries are 0, which gives 0 as well.
    return most == captures.end() || std::ranges::count(captures, *most) > 1 ? 0 : static_cast<int>(most - captures.begin());
}

int MPDMObjectiveCTF::CountOf(int team) const { return CapturesOfTeams().at(team); }

std::string MPDMObjectiveCTF::StandingOf(int team) const { return fmt::format("{} of {} flags", CountOf(team), capturesToWin); }

void MPDMObjectiveCTF::OnSetUp() {
    if (!pickupCollider) pickupCollider = Owner().Get<Collider>();
    copy_ = Owner().Get<MPRigidbody>();
    SetCarrier(Nobody);
    EventBus::Listen(*this, "TransmitKill", [this](SceneObject* dead, Vec3, Vec3, SceneObject* attacker) {
        const MPPlayer *carrier = MPPlayer::Get(dead), *killer = MPPlayer::Get(attacker);
        if (!RoomClient::IsMasterClient() || !IsCarried() || !carrier || carrier->ID != flag_.Carrier) return;
        // While flag_.Team is 0, whoever killed the carrier counts as an enemy. Carriers who kill
        // themselves earn nobody points.
        const bool isEnemy = killer && (flag_.Team == 0 || !IsOfTeam(*killer, flag_.Team));
        Drop(isEnemy && killer != carrier ? killer->ID : Nobody);
    });
}

// What players ask for. The master client sends its decision before it acts on it: what follows from it comes second
// everywhere.

void MPDMObjectiveCTF::Pickup(const MPPlayer& player) {
    View().Call<&MPDMObjectiveCTF::PickUpFlagRPC>(RoomTarget::MasterClient, player.ID);
}

void MPDMObjectiveCTF::PickUpFlagRPC(int32_t playerId, const RoomMessage& message) {
    const MPPlayer* player = MPPlayer::Get(playerId);
    // The same call has two meanings. At the master client it is a wish, valid only from the
    // player it names; elsewhere it is a decision, valid only from the master client. Both then go
    // on with the lines below.
    if (RoomClient::IsMasterClient()) {
        if (playerId != message.Sender.ActorNumber() || !player || !MayPickUp(*player)) return;
        View().Call<&MPDMObjectiveCTF::PickUpFlagRPC>(RoomTarget::Others, playerId);
    } else if (!message.Sender.IsMasterClient()) {
        return;
    }
    // Has to come before SetCarrier(), which takes defendingTeamNumber from it.
    if (player) flag_.Team = player->TeamNumber();
    SetCarrier(playerId);
    AddScore(playerId, capturingScoreAmount);
    MPTeamManager::Refresh();
    MPDebug::Log(MPPlayer::GetName(playerId) + " picked up the flag!");
}

bool MPDMObjectiveCTF::MayPickUp(const MPPlayer& player) const {
    const bool carriesOther =
        std::ranges::count(GetStage().FindAll<MPDMObjectiveCTF>(), player.ID, &MPDMObjectiveCTF::Carrier) > 0;
    return IsPlayed() && !IsCarried() && !carriesOther && player.IsAlive() && player.IsCloseTo(*pickupCollider, ReachOfCopies);
}

void MPDMObjectiveCTF::CaptureFlag() { View().Call<&MPDMObjectiveCTF::CaptureFlagRPC>(RoomTarget::MasterClient); }

void MPDMObjectiveCTF::CaptureFlagRPC(const RoomMessage& message) {
    if (RoomClient::IsMasterClient()) {
        const MPPlayer* carrier = MPPlayer::Get(flag_.Carrier);
        // The call names no player, so the sender must be the one whom the master client has as
        // the carrier. A second request for the same capture ends here, since the first has set
        // the carrier to Nobody.
        if (!IsPlayed() || !carrier || !carrier->IsAlive() || message.Sender.ActorNumber() != flag_.Carrier) return;
        if (!MPDMCaptureZoneCTF::IsAtZoneOfItsTeam(*carrier)) return;
        View().Call<&MPDMObjectiveCTF::CaptureFlagRPC>(RoomTarget::Others);
    } else if (!message.Sender.IsMasterClient()) {
        return;
    }
    // Score, message and count still need flag_.Carrier and flag_.Team, so the carrier is cleared
    // last.
    AddScore(flag_.Carrier, captureScoreAmount);
    MPTeamManager::Refresh();
    MPDebug::Log(MPPlayer::GetName(flag_.Carrier) + " captured the flag");
    if (MPTeamManager::Find(flag_.Team)) {
        flag_.Captures.resize(MPTeamManager::TeamCount());
        ++flag_.Captures[flag_.Team];
    }
    PutBack();
    SetCarrier(Nobody);
}

void MPDMObjectiveCTF::Drop(int32_t killerId) { View().Call<&MPDMObjectiveCTF::DropRPC>(RoomTarget::All, killerId); }

void MPDMObjectiveCTF::DropRPC(int32_t killerId, const RoomMessage& message) {
    if (!message.Sender.IsMasterClient()) return;
    if (killerId != Nobody) AddScore(killerId, attackScoreAmount);
    MPTeamManager::Refresh();
    if (respawnOnCarrierDeath) PutBack();
    SetCarrier(Nobody);
}

// The flag itself

// It isn't parented to its carrier, with whom it would vanish.
void MPDMObjectiveCTF::SetCarrier(int32_t playerId) {
    // Keeps only the turn about the vertical axis: angles of (30, 90, 0) become (0, 90, 0). It has
    // to run before flag_.Carrier changes, since IsCarried() must still tell of the old carrier.
    if (IsCarried() && playerId == Nobody) Owner().SetRotation(AngleAxis(Owner().EulerAngles().y, Up));  // it falls upright
    flag_.Carrier = playerId;
    defendingTeamNumber = IsCarried() ? flag_.Team : -1;
    if (pickupCollider) pickupCollider->SetEnabled(!IsCarried());
    if (bonusCollider) bonusCollider->SetEnabled(IsCarried());
    // Off while the flag is carried, as each peer then places it in OnLateFrame(), and a copied
    // position would work against that.
    if (copy_) copy_->SetEnabled(!IsCarried());
}

// To the ground. There it stands, also when that goes away as a ferry does.
void MPDMObjectiveCTF::Fall() {
    constexpr float Speed = 8, Top = 0.5f;  // m/s; m above its foot
    const uint32_t ground = Layers::MaskOf({"Default", "Ground", "Placeable", "PlaceableFloor"});
    const Vec3 place = Owner().Position();
    const std::optional<Hit> hit = CastRay(place + Up * Top, -Up, Endless, {.Layers = ground, .Triggers = false});
    // At most 0.16 m in a frame of 0.02 s, and no further than the ground. If the surface lies 0.2
    // m above the foot, the smaller value is -0.2 and lifts the flag at once. Without a hit it
    // stays where it is.
    if (hit) Owner().SetPosition(place - Up * std::min(place.y - hit->Point.y, Speed * GetStage().Time.Now().Delta));
}

void MPDMObjectiveCTF::OnFrame() {
    MPDMObjectiveBase::OnFrame();
    if (!RoomClient::IsMasterClient()) return;
    if (!IsCarried()) Fall();
    // The carrier may have left, or died in the moment in which the master client before this one went.
    const MPPlayer* carrier = MPPlayer::Get(flag_.Carrier);
    if (IsCarried() && !(carrier && carrier->IsAlive())) Drop(Nobody);
    const auto isEnough = [&](int captures) { return captures >= capturesToWin; };
    // The captures stay until FullReset(), so without the check of the phase StopGame() would be
    // called again in later frames. They are summed over all flags, not just this one.
    if (MPMaster::Phase() == GamePhase::Playing && std::ranges::any_of(CapturesOfTeams(), isEnough))
        MPMaster::Instance()->StopGame();
}

void MPDMObjectiveCTF::OnLateFrame() {
    const MPPlayer* carrier = IsCarried() ? MPPlayer::Get(flag_.Carrier) : nullptr;
    const MPCTFAbility* ability = carrier ? carrier->Owner().Get<MPCTFAbility>() : nullptr;
    if (!ability || !ability->carryPosition) return;
    Owner().SetPositionAndRotation(ability->carryPosition->Position(), ability->carryPosition->Rotation());
}

void MPDMObjectiveCTF::FullReset() {
    MPDMObjectiveBase::FullReset();
    // Forgets the captures too, so counting starts anew. The carrier is already gone when
    // SetCarrier() runs, which therefore leaves the rotation alone.
    flag_ = {};
    SetCarrier(Nobody);
}

void MPDMObjectiveCTF::WriteState(NetWriter& out) {
    MPDMObjectiveBase::WriteState(out);
    out.Write(flag_);
}

void MPDMObjectiveCTF::ReadState(NetReader& in, const RoomMessage& message) {
    MPDMObjectiveBase::ReadState(in, message);
    in.ReadInto(flag_);
    // flag_ already holds the new carrier; the call is made for the colliders, the team and the
    // copying that go with it. Somebody who comes late gets them this way without having seen the
    // pickup.
    SetCarrier(flag_.Carrier);
}

}  // namespace game
