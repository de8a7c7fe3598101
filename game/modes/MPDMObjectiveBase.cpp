/*
 * Gives an objective what the modes share: who stands in its trigger, the bonus for standing
 * there, its colour and its spawn points. Contacts are kept as one time per player, and
 * PlayersInZone turns them into a list. Each frame the master client compares that list with
 * bonuses_ and tells all clients what to add or remove, while every client sets colours and spawn
 * points for its own player. The defending team and the bonuses go out with the stream. For a new
 * round FullReset brings the object back to the pose that OnCreate stored.
 */
#include "game/modes/MPDMObjectiveBase.h"

#include "engine/physics/Colliders.h"
#include "engine/relay/RoomCalls.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/ObjectPool.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"
#include "game/character/SpawnPoint.h"
#include "game/match/Gameplay.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPPlayerStats.h"
#include "game/match/MPTeamManager.h"

namespace game {

COMPONENT(MPDMObjectiveBase) {
    using T = MPDMObjectiveBase;
    field("gameType", &T::gameType).Help("Of the matches for which it lies on the map");
    field("defendingTeamNumber", &T::defendingTeamNumber).Range(-1, 100).Help("-1: none");
    field("spawnGrouping", &T::spawnGrouping)
        .Help("Of the spawn points below it; -1: that of the player whose team defends it");
    field("defendScoreAmount", &T::defendScoreAmount).Help("On top of a frag, for defenders who stand here");
    field("attackScoreAmount", &T::attackScoreAmount).Help("The same for others");
    field("capturingScoreAmount", &T::capturingScoreAmount).Help("For each step towards a capture");
    field("captureScoreAmount", &T::captureScoreAmount);
    field("useDefendingTeamColor", &T::useDefendingTeamColor)
        .Help("Else players see their own team as blue, all others as red");
    field("objectiveObject", &T::objectiveObject).Help("That moves, and returns with each round; none: its own");
    field("objectiveRenderers", &T::objectiveRenderers).Help("That have the team's colour; none: the first one of that object");
}
ROOM_CALLS(MPDMObjectiveBase) {
    calls.Add<&MPDMObjectiveBase::AddBonusRPC>();
    calls.Add<&MPDMObjectiveBase::RemoveBonusRPC>();
}

// On false the object is already switched off and given to Destroy, so the caller must not go on
// with its set-up. It's false without a match of this kind, too.
bool StaysInMatch(Component& self, const std::string& gameType) {
    const auto* match = dynamic_cast<const MPDMMaster*>(MPMaster::Instance());
    if (match && match->gameType == gameType) return true;
    self.Owner().SetActive(false);
    Destroy(&self.Owner());
    return false;
}

namespace {

void CollectBelow(const SceneObject& object, std::vector<SceneObject*>& found) {
    for (SceneObject* child : object.Children()) {
        found.push_back(child);
        CollectBelow(*child, found);
    }
}

MPDMPlayerStats* StatsOf(int32_t playerId) {
    const MPPlayer* player = MPPlayer::Get(playerId);
    return player ? dynamic_cast<MPDMPlayerStats*>(player->Stats()) : nullptr;
}

std::vector<SceneObject*> ObjectsBelow(const SceneObject& object) {
    std::vector<SceneObject*> found;
    CollectBelow(object, found);
    return found;
}

}  // namespace

// What a match knows

bool MPDMObjectiveBase::IsPlayed() {
    // Players who may walk about while the match still waits count as playing.
    const bool isFreeRoam = MPMaster::Phase() == GamePhase::WaitingForPlayers && !MPMaster::HoldsPlayers();
    return MPMaster::Phase() == GamePhase::Playing || isFreeRoam;
}

// -1 means no team, so an objective without defenders belongs to nobody, not even to a player
// whose number is -1.
bool MPDMObjectiveBase::IsOfTeam(const MPPlayer& player, int team) { return team != -1 && player.TeamNumber() == team; }

void MPDMObjectiveBase::AddScore(int32_t playerId, int32_t score) {
    if (MPDMPlayerStats* stats = StatsOf(playerId)) stats->SetScore(stats->Score() + score);
}

void MPDMObjectiveBase::AddExtraScore(int team, int32_t score) {
    if (auto* teams = dynamic_cast<MPDMTeamManager*>(MPTeamManager::Instance())) teams->AddExtraScore(team, score);
}

// Set-up, and the way to the next round

void MPDMObjectiveBase::OnCreate() {
    if (!StaysInMatch(*this, gameType)) return;
    if (!objectiveObject) objectiveObject = Owner();
    // FullReset goes by this pose and by the list of objects below, so both must be taken before
    // play changes them.
    startPosition_ = objectiveObject->Position();
    startRotation_ = objectiveObject->Rotation();
    for (SceneObject* object : ObjectsBelow(*objectiveObject)) originalObjects_.emplace_back(object);
    for (SpawnPoint* point : Owner().GetAllInChildren<SpawnPoint>(/*includeInactive=*/true)) spawnPoints_.emplace_back(point);
    if (MeshRenderer* first = objectiveObject->GetInChildren<MeshRenderer>(/*includeInactive=*/true);
        first && objectiveRenderers.empty())
        objectiveRenderers.emplace_back(first);
    EventBus::Listen(*this, "OnResetGame", [this] {
        FullReset();
        ShareSpawnPoints();  // at which the players begin now
    });
    OnSetUp();
}

void MPDMObjectiveBase::OnStart() { View().AddStream(*this); }

void MPDMObjectiveBase::PutBack() { objectiveObject->SetPositionAndRotation(startPosition_, startRotation_); }

void MPDMObjectiveBase::FullReset() {
    bonuses_.clear();  // the statistics of the players have been reset, too
    presences_.clear();
    leftovers_.clear();
    roundBeganAt_ = GetStage().Time.Now().Elapsed;
    if (!objectiveObject) return;
    PutBack();
    // Goes through a finished list, so that taking objects out of the tree can't disturb the loop.
    for (SceneObject* object : ObjectsBelow(*objectiveObject)) {  // such as the smoke of a fire
        if (std::ranges::count(originalObjects_, Ref(object)) == 0) ObjectPoolHelper::ReturnToPool(*object);
    }
}

void MPDMObjectiveBase::OnFrame() {
    // Comes first, so that ShareBonuses counts a former leftover in the same frame.
    ForgetLeftovers();
    ShareBonuses();
    ShareSpawnPoints();
    ShowTeam();
}

// Who stands in the trigger. Everybody takes note, so that the next master client knows it, too. A trigger that is switched off
// reports nobody who leaves, so a presence ends when it isn't seen any more.

void MPDMObjectiveBase::NotePresence(const Collider& other) {
    constexpr double TimeToBegin = 0.5;  // s, in which nobody can have come from where the round begins
    const MPPlayer* player = other.Owner().GetInParents<MPPlayer>();
    if (!player) return;
    const double now = GetStage().Time.Now().Elapsed;
    // With a round that began at 100 s, a contact at 100.3 is a leftover of the last one, and a
    // first contact at 100.7 is not.
    if (now < roundBeganAt_ + TimeToBegin) leftovers_.insert(player->ID);
    presences_[player->ID] = now;
}

// A contact has no end of its own, so its age decides: last seen at 10.00, a player counts at
// 10.08 and no longer at 10.15.
bool MPDMObjectiveBase::IsSeen(int32_t playerId) const {
    constexpr double LongestSilence = 0.1;  // s, some steps of physics
    const auto seen = presences_.find(playerId);
    return seen != presences_.end() && seen->second >= GetStage().Time.Now().Elapsed - LongestSilence;
}

// A copy stays in the trigger until the news of its respawn has come, which a bad line delays. Who still is there after that
// does begin there.
void MPDMObjectiveBase::ForgetLeftovers() {
    constexpr double LongestWay = 3;  // s
    if (GetStage().Time.Now().Elapsed > roundBeganAt_ + LongestWay) leftovers_.clear();
    // Whoever has been gone for 0.1 s loses the mark, and may count on coming back before the 3 s
    // are over.
    std::erase_if(leftovers_, [&](int32_t player) { return !IsSeen(player); });
}

std::vector<MPPlayer*> MPDMObjectiveBase::PlayersInZone() const {
    std::vector<MPPlayer*> players = MPPlayer::Players();
    std::erase_if(players, [&](const MPPlayer* player) {
        return !IsSeen(player->ID) || leftovers_.contains(player->ID) || !player->IsAlive();
    });
    return players;
}

bool MPDMObjectiveBase::HasBonus(int32_t playerId) const { return std::ranges::count(bonuses_, playerId, &Bonus::Player) > 0; }

void MPDMObjectiveBase::ShareBonuses() {
    // Each client drops players who have left the room by itself, without a call.
    std::erase_if(bonuses_, [](const Bonus& bonus) { return !RoomClient::FindPlayer(bonus.Player); });
    if (!RoomClient::IsMasterClient()) return;
    std::vector<int32_t> present;
    for (const MPPlayer* player : PlayersInZone()) {
        present.push_back(player->ID);
        if (HasBonus(player->ID)) continue;
        // Without defenders everybody gets the defenders' amount. It stays as it was given until
        // the player leaves the trigger, even if the team changes meanwhile.
        const bool defends = defendingTeamNumber == -1 || IsOfTeam(*player, defendingTeamNumber);
        View().Call<&MPDMObjectiveBase::AddBonusRPC>(RoomTarget::All, player->ID,
                                                     defends ? defendScoreAmount : attackScoreAmount);
    }
    // A copy, since RemoveBonusRPC erases from bonuses_ and would disturb the loop if the call
    // also ran here at once.
    for (const Bonus& bonus : std::vector(bonuses_)) {
        if (std::ranges::count(present, bonus.Player) == 0)
            View().Call<&MPDMObjectiveBase::RemoveBonusRPC>(RoomTarget::All, bonus.Player);
    }
}

void MPDMObjectiveBase::AddBonusRPC(int32_t playerId, int32_t bonus, const RoomMessage& message) {
    // The second test keeps a repeated call from counting twice for one player.
    if (!message.Sender.IsMasterClient() || HasBonus(playerId)) return;
    bonuses_.push_back({playerId, bonus});
    if (MPDMPlayerStats* stats = StatsOf(playerId)) stats->BonusScore += bonus;
}

// By what was added: the team that defends it may be another one since.
void MPDMObjectiveBase::RemoveBonusRPC(int32_t playerId, const RoomMessage& message) {
    const auto bonus = std::ranges::find(bonuses_, playerId, &Bonus::Player);
    if (!message.Sender.IsMasterClient() || bonus == bonuses_.end()) return;
    // Stops at 0: if the score has dropped to 2 and the amount is 3, the result is 0 and not -1.
    if (MPDMPlayerStats* stats = StatsOf(playerId)) stats->BonusScore = std::max(0, stats->BonusScore - bonus->Amount);
    bonuses_.erase(bonus);
}

// Both must name the same fields in the same order. Reading replaces the list but leaves
// BonusScore alone.
void MPDMObjectiveBase::WriteState(NetWriter& out) { out.Write(defendingTeamNumber, bonuses_); }
void MPDMObjectiveBase::ReadState(NetReader& in, const RoomMessage& /*message*/) { in.ReadInto(defendingTeamNumber, bonuses_); }

// Whose it is

void MPDMObjectiveBase::ShareSpawnPoints() {
    const MPLocalPlayer* local = MPLocalPlayer::Instance();
    if (!local) return;
    const bool isOurs = IsOfTeam(*local, defendingTeamNumber);
    for (const Ref<SpawnPoint>& point : spawnPoints_) {
        if (!point) continue;
        // For the local player's team this is the player's own grouping if spawnGrouping is -1,
        // else spawnGrouping, such as 4. For others the point gets -1 and is switched off.
        point->grouping = !isOurs ? -1 : spawnGrouping == -1 ? local->Grouping() : spawnGrouping;
        point->Owner().SetActive(isOurs);
    }
}

Color MPDMObjectiveBase::ColorNow() const {
    if (defendingTeamNumber == -1) return {1, 1, 1, 1};
    if (useDefendingTeamColor) return MPTeamManager::GetTeamColor(defendingTeamNumber);
    const MPLocalPlayer* local = MPLocalPlayer::Instance();
    // One objective can thus look different on two machines: held by team 2, it's blue for a
    // player of team 2 and red for one of team 1, or for a client without a local player.
    return local && IsOfTeam(*local, defendingTeamNumber) ? Color{0, 0, 1, 1} : Color{1, 0, 0, 1};
}

void MPDMObjectiveBase::ShowTeam() {
    for (const Ref<MeshRenderer>& renderer : objectiveRenderers) {
        // Done each frame, before the test below: the colour can change while the team number
        // stays, as when the local player changes sides.
        if (renderer) renderer->tint = ColorNow();
    }
    if (shownTeam_ == defendingTeamNumber) return;
    shownTeam_ = defendingTeamNumber;
    std::vector<SceneObject*> objects = ObjectsBelow(Owner());
    objects.push_back(&Owner());
    for (SceneObject* object : objects) EventBus::RaiseOn(*object, "OnSetTeamOwner", defendingTeamNumber, /*transmits=*/false);
}

}  // namespace game
