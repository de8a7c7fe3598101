/*
 * Moves a flag up and down a pole according to who stands around it. In each frame of a running
 * match the master client counts heads, finds the leading team with LeadIn() and passes that to
 * Move(), which changes height, state and owner; points go out as calls to all. Other peers don't
 * decide: they get pole_ by ReadState() and let the shown flag follow its height. The times in
 * pole_ are server times, so that another master client can continue with them.
 */
#include "game/modes/MPDMObjectiveConquest.h"

#include "engine/base/Damping.h"
#include "engine/base/Log.h"
#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPTeamManager.h"

namespace game {

COMPONENT(MPDMObjectiveConquest) {
    using T = MPDMObjectiveConquest;
    field.Base<MPDMObjectiveBase>();
    field("targetRaised", &T::targetRaised).Help("Its height is the top of the pole");
    field("targetFallen", &T::targetFallen).Help("Its height is the bottom");
    field("scoreUpdateInterval", &T::scoreUpdateInterval)
        .Range(0.1, 3600)
        .Unit("s")
        .Help("Of players who capture, and of the team that owns it");
    field("speedPerPlayer", &T::speedPerPlayer).Range(0, 100).Unit("m/s").Help("For each head by which a team leads");
    field("teamScoreAmount", &T::teamScoreAmount);
}
ROOM_CALLS(MPDMObjectiveConquest) {
    calls.Add<&MPDMObjectiveConquest::UpdatePlayerScoreRPC>();
    calls.Add<&MPDMObjectiveConquest::UpdateTeamScoreRPC>();
}

ZoneLead LeadIn(std::span<const int> headsOfTeams) {
    int best = 0, second = 0, team = -1;
    for (size_t i = 0; i < headsOfTeams.size(); ++i) {
        const int heads = headsOfTeams[i];
        if (heads > best) team = static_cast<int>(i);
        // Needs best as it was before this team: for heads of 2 and then 3, second becomes 2 and
        // the lead is 1. For 2 and 2 it becomes 2 as well, which equals best and is a tie.
        second = std::max(second, std::min(heads, best));
        best = std::max(best, heads);
    }
    const bool isTied = best > 0 && best == second;
    return {isTied ? -1 : team, best - second, isTied};
}

void MPDMObjectiveConquest::OnSetUp() {
    // FullReset() reads the height of targetFallen, so it may run only after this check. An
    // incomplete pole is removed instead.
    if (targetRaised && targetFallen && targetRaised->Position().y > targetFallen->Position().y) return FullReset();
    Log::Error("{}: it needs a targetRaised, and below that a targetFallen", PathInScene(*this));
    Owner().SetActive(false);
    Destroy(&Owner());
}

void MPDMObjectiveConquest::FullReset() {
    MPDMObjectiveBase::FullReset();
    defendingTeamNumber = -1;
    pole_ = {.Height = targetFallen->Position().y};
    ShowFlag(pole_.Height);
}

void MPDMObjectiveConquest::OnFrame() {
    constexpr float FollowTime = 0.3f;  // s
    MPDMObjectiveBase::OnFrame();
    const float seconds = GetStage().Time.Now().Delta;
    if (!RoomClient::IsMasterClient()) {
        const float shown = objectiveObject->Position().y;
        return ShowFlag(Lerp(shown, pole_.Height, DampedShare(FollowTime, seconds)));
    }
    if (IsPlayed()) Decide(seconds);
    ShowFlag(pole_.Height);
}

// The master client's rules

void MPDMObjectiveConquest::Decide(float seconds) {
    std::vector<int> heads(MPTeamManager::TeamCount());
    for (const MPPlayer* player : PlayersInZone()) {
        if (MPTeamManager::Find(player->TeamNumber())) ++heads[player->TeamNumber()];
    }
    const ZoneLead lead = LeadIn(heads);
    pole_.IsTied = lead.IsTied && pole_.Flag == State::Neutral;
    // A tie holds everything: the flag stays at its height, and an owner gets no team points
    // either.
    if (lead.IsTied) return;

    const double now = RoomClient::ServerTime();
    // Also true for owners who raise their falling flag again, so they are paid for it. If others
    // come to a captured pole, it is contested only one frame later, once Move() has made the flag
    // fall.
    const bool isContested = lead.Team != -1 && pole_.Flag != State::Captured;
    if (isContested && now >= pole_.NextPlayerScore) {
        pole_.NextPlayerScore = now + scoreUpdateInterval;
        ScorePlayers(lead.Team, capturingScoreAmount);
    }
    Move(lead, seconds);
    if (defendingTeamNumber != -1 && now >= pole_.NextTeamScore) {
        pole_.NextTeamScore = now + scoreUpdateInterval;
        View().Call<&MPDMObjectiveConquest::UpdateTeamScoreRPC>(RoomTarget::All, defendingTeamNumber);
    }
}

void MPDMObjectiveConquest::Move(const ZoneLead& lead, float seconds) {
    const float top = targetRaised->Position().y, bottom = targetFallen->Position().y;
    const bool isEmpty = lead.Team == -1, isOwned = pole_.Flag != State::Neutral;
    if (pole_.Flag == State::Captured && (isEmpty || lead.Team == defendingTeamNumber)) return;

    // Left alone, the flag returns to where it was: to the top if the pole belongs to somebody.
    const bool rises = isOwned ? isEmpty || lead.Team == defendingTeamNumber : !isEmpty;
    // A lead of 3 at 1 m/s moves it 0.06 m in 0.02 s. With nobody there the lead is 0, and the
    // flag moves as if one head led.
    const float way = speedPerPlayer * static_cast<float>(std::max(lead.Heads, 1)) * seconds;
    pole_.Height = std::clamp(pole_.Height + (rises ? way : -way), bottom, top);
    if (rises && pole_.Height == top) {
        pole_.Flag = State::Captured;
        // Owners who have brought their flag back up win nothing new; only a neutral pole gets a
        // new owner.
        if (isOwned) return;
        defendingTeamNumber = lead.Team;
        ScorePlayers(lead.Team, captureScoreAmount);
    } else if (isOwned) {
        // Means owned but not at the top, also while the owners raise it. They keep the pole, and
        // its team points, until the flag touches the bottom.
        pole_.Flag = State::Falling;
        if (pole_.Height > bottom) return;
        pole_.Flag = State::Neutral;
        defendingTeamNumber = -1;
    }
}

void MPDMObjectiveConquest::ScorePlayers(int team, int32_t score) {
    for (const MPPlayer* player : PlayersInZone()) {
        if (IsOfTeam(*player, team))
            View().Call<&MPDMObjectiveConquest::UpdatePlayerScoreRPC>(RoomTarget::All, player->ID, score);
    }
}

// What everybody knows

void MPDMObjectiveConquest::UpdatePlayerScoreRPC(int32_t playerId, int32_t score, const RoomMessage& message) {
    if (!message.Sender.IsMasterClient()) return;
    AddScore(playerId, score);
    MPTeamManager::Refresh();
}

void MPDMObjectiveConquest::UpdateTeamScoreRPC(int32_t team, const RoomMessage& message) {
    if (!message.Sender.IsMasterClient()) return;
    AddExtraScore(team, teamScoreAmount);
    MPTeamManager::Refresh();
}

void MPDMObjectiveConquest::ShowFlag(float height) {
    Vec3 place = objectiveObject->Position();
    place.y = height;
    objectiveObject->SetPosition(place);
}

Color MPDMObjectiveConquest::ColorNow() const {
    return pole_.IsTied ? Color{0.5f, 0.5f, 0.5f, 1} : MPDMObjectiveBase::ColorNow();
}

void MPDMObjectiveConquest::WriteState(NetWriter& out) {
    MPDMObjectiveBase::WriteState(out);
    out.Write(pole_);
}

void MPDMObjectiveConquest::ReadState(NetReader& in, const RoomMessage& message) {
    MPDMObjectiveBase::ReadState(in, message);
    in.ReadInto(pole_);
    // Keeps the height between the targets of this map. The flag isn't moved here; OnFrame() lets
    // it glide there.
    pole_.Height = std::clamp(pole_.Height, targetFallen->Position().y, targetRaised->Position().y);
}

}  // namespace game
