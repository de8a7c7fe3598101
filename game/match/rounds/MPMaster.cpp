/*
 * Runs a match as a chain of phases (waiting, countdown, round, interval) in which the master
 * client decides and other peers follow. Each peer keeps its own view of phase and round in
 * `match`, and OnFrame() moves it on once MPClock has run out. The master client starts a new
 * phase in Begin(), which sets phase and clock and then sends the whole state; ReceiveGameState()
 * takes it over elsewhere. Characters come by request: AskForCharacter() calls
 * RequestInitialSpawnInfo() on the master client. If the leader does nothing, LeaveIfNobodyPlays()
 * looks for another match.
 */
#include "game/match/MPMaster.h"

#include "engine/base/Log.h"
#include "engine/base/Uptime.h"
#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/character/Respawner.h"
#include "game/match/GameModes.h"
#include "game/match/Gameplay.h"
#include "game/match/MPConnection.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPPlayerSpawner.h"
#include "game/match/MPPlayerStats.h"
#include "game/match/MPTeamManager.h"
#include "game/match/rounds/SceneCleanup.h"

namespace game {

namespace {

// As this peer knows it.
struct Match {
    GamePhase Phase = GamePhase::NotStarted;
    int Round = 0;
    // They start apart: in round 0 AnnounceStop() finds nothing to stop, while ResetGame() still
    // clears the scene once.
    int StoppedRound = 0, ResetRound = -1;  // the last ones that this peer has stopped, and has cleared away
};
PerPeer<Match> match;

constexpr const char* IdleLeader = "The player who led that match did nothing.";

void SetPhase(GamePhase phase) {
    // Listeners hear of changes alone. The new phase is stored first, because HoldsPlayers() below
    // reads it.
    if (std::exchange(match->Phase, phase) == phase) return;
    const bool isFreeRoam = phase == GamePhase::WaitingForPlayers && !MPMaster::HoldsPlayers();
    // ResetGame() runs once per round number, and that number doesn't change while players roam.
    // After round 2 has been cleared, -1 lets StartTimer() clear again.
    if (isFreeRoam) match->ResetRound = -1;  // what happens now is cleared away, too
    if (phase == GamePhase::Playing) MPDebug::Log("Its On! Go gettem!");
    EventBus::Raise("OnGamePhaseChanged", phase);
}

void TakeExtraScores(const RoomArray& scores) {
    MPTeamManager* teams = MPTeamManager::Instance();
    // The lists may differ in length, and an entry of another type leaves that team's score alone.
    for (size_t i = 0; teams && i < std::min(scores.size(), teams->Teams.size()); ++i) {
        if (const int32_t* score = scores[i].As<int32_t>()) teams->Teams[i].ExtraScore = *score;
    }
}

void AnnounceStop() {
    // Once per round: a peer whose clock has run out calls this on each frame until the master
    // client's next phase arrives.
    if (std::exchange(match->StoppedRound, match->Round) == match->Round) return;
    MPTeamManager::Refresh();
    EventBus::Raise("OnStopGame");
}

void HoldPlayer() { MPMaster::HoldsPlayers() ? MPLocalPlayer::Freeze() : MPLocalPlayer::UnFreeze(); }

bool IsFromMaster(const RoomMessage& message) {
    // Messages of this peer itself, of anyone who no longer leads, or from the time of leaving a
    // room are dropped.
    return message.Sender.IsMasterClient() && !message.Sender.IsLocal() && RoomClient::State() == RoomClientState::Joined;
}

// Things that can be harmed lie in the game state under minus their view's id, and their shields under minus twice that.
template <typename Visit>
void ForEachThing(const Visit& visit) {
    for (const Ref<MPHealth>& health : std::vector(MPHealth::Instances())) {
        const RoomView* view = health && !health->Owner().Get<MPPlayer>() ? health->Owner().Get<RoomView>() : nullptr;
        // With odd ids the two kinds of key can't meet: view 7 uses -7 and -14, view 9 uses -9 and
        // -18.
        if (view) visit(*health, -view->Id(), -2 * view->Id());
    }
}

// A thing was destroyed before this peer came.
void MissDeath(SceneObject& thing, bool isNews) {
    thing.SetActive(false);
    Respawner* respawner = thing.Get<Respawner>();
    // A state can arrive repeatedly; a death already known here doesn't start another respawn.
    if (respawner && isNews) respawner->RespawnLater();
}

}  // namespace

COMPONENT(MPMaster) {
    using T = MPMaster;
    field("gameStartDelay", &T::gameStartDelay)
        .Range(-1, 3600)
        .Unit("s")
        .Help("The countdown before the first round. -1: none");
    field("minStartPlayers", &T::minStartPlayers).Range(0, 255).Help("How many have to be there");
    field("freeRoamWhileWaiting", &T::freeRoamWhileWaiting).Help("Players may move until enough are there");
    field("closeRoomWhenMatchStarts", &T::closeRoomWhenMatchStarts).Help("Nobody joins a match that has begun");
    field("maxPlayers", &T::maxPlayers).Range(1, 255);
    field("roundCount", &T::roundCount).Range(-1, 1000).Help("-1: the match never ends");
    field("changesSides", &T::changesSides).Help("Between rounds, teams change where they begin and what they guard");
    field("roundDuration", &T::roundDuration).Range(0, 86400).Unit("s").Help("0: until somebody has won");
    field("intervalDuration", &T::intervalDuration).Range(0, 3600).Unit("s").Help("After each round");
    field("gameType", &T::gameType).Help("Of a map, objectives stay that belong to this one");
    field("icon", &T::icon);
    field("goal", &T::goal).Help("What players have to do, in a sentence");
    field("goalsOfSides", &T::goalsOfSides).Help("The same for each side, on the map");
}
COMPONENT(MPDMMaster) { field.Base<MPMaster>(); }

ROOM_CALLS(MPMaster) {
    calls.Add<&MPMaster::RequestInitialSpawnInfo>();
    calls.Add<&MPMaster::ReceiveGameState>();
    calls.Add<&MPMaster::ReceivePlayerState>();
}

MPMaster* MPMaster::Instance() { return Stage::Current().FindFirst<MPMaster>(); }
GamePhase MPMaster::Phase() { return match->Phase; }
int MPMaster::CurrentRound() { return match->Round; }

bool MPMaster::IsLastRound() {
    const MPMaster* master = Instance();
    return master && master->roundCount != -1 && match->Round >= master->roundCount;
}

bool MPMaster::HoldsPlayers() {
    const MPMaster* master = Instance();
    if (match->Phase == GamePhase::WaitingForPlayers) return !master || !master->freeRoamWhileWaiting;
    return match->Phase == GamePhase::RoundStarting || match->Phase == GamePhase::BetweenGames;
}

// Flags and poles can be won against nobody; a fight can't.
bool MPMaster::IsPractice() const { return !RoomClient::IsConnected() && gameType == Standard; }

int MPMaster::NeededPlayers() const { return RoomClient::IsConnected() ? minStartPlayers : 1; }

// Whoever is alone would guard a target against nobody.
bool MPMaster::ChangesSides() const { return changesSides && RoomClient::IsConnected(); }

bool MPMaster::AreSidesChanged() {
    const MPMaster* master = Instance();
    const bool isInRound = match->Phase == GamePhase::Playing || match->Phase == GamePhase::BetweenGames;
    // StartGame() counts the round up as it begins, so before that the coming round is Round + 1.
    // Once round 1 has been cleared away, 1 + 1 = 2 is even, and the sides already count as
    // changed.
    const int round = isInRound ? match->Round : match->Round + 1;
    return master && master->ChangesSides() && round % 2 == 0;
}

std::string MPMaster::GoalOf(int team) const {
    // Side 1 has index 0. An index of -1, or one beyond the list, falls back to the general goal.
    const int side = MPTeamManager::TeamOnSide(team) - 1;
    return side >= 0 && side < std::ssize(goalsOfSides) ? goalsOfSides[side] : goal;
}

// Who takes part

void MPMaster::OnEnable() {
    ListenToRooms(*this);
    GetStage().OnSceneLoaded.Add(this, [this](const Scene& scene) { NoteScene(scene); });
}

void MPMaster::OnDisable() {
    StopListening();
    GetStage().OnSceneLoaded.RemoveOwner(this);
}

void MPMaster::NoteScene(const Scene& scene) {
    const RoomInfo* room = RoomClient::CurrentRoom();
    const GameModes* modes = GameModes::Instance();
    entersLevel_ = room && room->Properties.Get<std::string>(RoomScene) == scene.Name();
    // Other scenes leave the match as it is: only the room's level and the menu begin afresh.
    if (!entersLevel_ && !(modes && modes->MenuScene() == scene.Name())) return;
    // Has to come before the fields are cleared; afterwards the phase would be equal already, and
    // no listener would hear of it.
    SetPhase(GamePhase::NotStarted);
    *match = {};
}

void MPMaster::OnJoinedRoom() {
    wasMaster_ = RoomClient::IsMasterClient();
    const MPConnection* connection = MPConnection::Instance();
    // If joining loads no scene, the peer stands in the level already; otherwise OnFrame() sets
    // this once the level has been entered.
    isInLevel_ = connection && !connection->loadSceneOnJoinRoom;
    AskForCharacter();
}

void MPMaster::OnLeftRoom() { isInLevel_ = entersLevel_ = wasMaster_ = isHeir_ = false; }

void MPMaster::AskForCharacter() {
    const MPPlayerSpawner* spawner = MPPlayerSpawner::Instance();
    const MPConnection* connection = MPConnection::Instance();
    if (!isInLevel_ || !spawner || !spawner->spawnOnJoin) return;
    // Asked again after each departure, so whoever has a character stops here.
    if (MPPlayer::Get(RoomClient::LocalPlayer()->ActorNumber())) return;
    const int32_t model = connection ? connection->SelectedModelIndex : 0;
    Ref(Owner().Get<RoomView>())->Call<&MPMaster::RequestInitialSpawnInfo>(RoomTarget::MasterClient, model, -1);
}

void MPMaster::RequestInitialSpawnInfo(int32_t modelIndex, int32_t grouping, const RoomMessage& message) {
    MPPlayerSpawner* spawner = MPPlayerSpawner::Instance();
    // A second character would forget the deaths of the first one.
    if (!RoomClient::IsMasterClient() || !spawner || MPPlayer::Get(message.Sender.ActorNumber())) return;
    const bool isAlone = RoomClient::Players().size() == 1;
    // A wish for a grouping counts for a lone player; with others there, -1 is passed on.
    spawner->SpawnPlayer(message.Sender, modelIndex, isAlone ? grouping : -1);
    // The master client's own character gets the phases going. Others receive the state so far,
    // and LookForPlayers() counts them within about a second.
    message.Sender.IsLocal() ? PrepareGame() : TransmitGameState(&message.Sender);
}

// The master client may have taken requests, and what it alone knew, along.
void MPMaster::OnPlayerLeftRoom(RoomPlayer&) {
    if (RoomClient::State() != RoomClientState::Joined) return;
    AskForCharacter();
    // The exchange runs on a master client alone, so what follows happens once, on the peer that
    // has just inherited the lead.
    if (!RoomClient::IsMasterClient() || std::exchange(wasMaster_, true)) return;
    isHeir_ = true;
    MPConnection* connection = MPConnection::Instance();
    if (connection && match->Phase <= GamePhase::WaitingForPlayers) connection->OpenRoom();
    TransmitGameState();
    // Matters before the countdown; a later phase is carried on by OnFrame(), which now finds this
    // peer leading.
    PrepareGame();
}

// Rounds

void MPMaster::OnFrame() {
    if (std::exchange(entersLevel_, false)) {  // the scene's start hooks have run
        isInLevel_ = true;
        AskForCharacter();
    }
    if (RoomClient::State() != RoomClientState::Joined) return;
    LeaveIfNobodyPlays();
    const bool isOver = MPClock::TimeLeft() <= 0;
    switch (match->Phase) {
        case GamePhase::NotStarted:
            break;
        case GamePhase::WaitingForPlayers:
            LookForPlayers();
            break;
        case GamePhase::RoundStarting:
            if (isOver) StartGame();
            break;
        case GamePhase::Playing:
            if (!MPClock::Running()) StopGame();
            break;
        case GamePhase::BetweenGames:
            if (isOver) EndInterval();
            break;
    }
}

// The master client has no character, or has not given this player one, or not begun the next phase.
bool MPMaster::IsOverdue() const {
    const MPPlayerSpawner* spawner = MPPlayerSpawner::Instance();
    const bool hasCharacter = MPPlayer::Get(RoomClient::LocalPlayer()->ActorNumber()) != nullptr;
    const RoomPlayer* leader = RoomClient::MasterClient();
    const bool leaderPlays = leader && MPPlayer::Get(leader->ActorNumber());
    if (isInLevel_ && spawner && spawner->spawnOnJoin && !(hasCharacter && leaderPlays)) return true;
    // A positive round here means that ResetGame() has cleared a round away and the next phase
    // hasn't come yet.
    if (match->Phase == GamePhase::NotStarted) return hasCharacter || match->Round > 0;
    if (match->Phase == GamePhase::WaitingForPlayers) return std::ssize(MPPlayer::Players()) >= NeededPlayers();
    if (match->Phase == GamePhase::Playing) return !MPClock::Running();
    const float timeLeft = MPClock::TimeLeft();
    // With a delay of 5 and an interval of 10, a time left of 0 or of 11 is overdue, one of 7
    // isn't.
    return timeLeft <= 0 || timeLeft > std::max(gameStartDelay, intervalDuration);  // nobody is held for longer
}

// Each of two friends may have inherited such a match, and would wait there for good.
bool MPMaster::WaitsAsHeir() const {
    return isHeir_ && match->Phase == GamePhase::WaitingForPlayers && MPPlayer::Players().size() < 2;
}

// Of this game. While it stands still, or loads a level, nobody lets it wait.
double MPMaster::WaitedForLeader() const { return GetStage().Time.Now().UnscaledElapsed - leadSince_; }

// The room service can't tell whether a master client does its work. So those who wait for one that does nothing go elsewhere.
// Whoever stands still, or takes too long to load, has lost its place before that.
void MPMaster::LeaveIfNobodyPlays() {
    constexpr double Patience = 10, LongestPatience = 70, Interval = 5;  // s
    MPConnection* connection = MPConnection::Instance();
    const RoomPlayer* leader = RoomClient::MasterClient();
    const int32_t number = leader ? leader->ActorNumber() : 0;
    const bool leads = Gameplay::IsMaster(), waits = leads ? WaitsAsHeir() : IsOverdue();
    // The exchange stands first so that the leader is noted on each call. A new leader, or a frame
    // with nothing to wait for, starts the waiting time again.
    if (std::exchange(leader_, number) != number || !connection || !waits) leadSince_ = GetStage().Time.Now().UnscaledElapsed;
    const double waited = WaitedForLeader();
    const auto isHere = [](const Ref<RoomPlayer>& player) { return !player->IsInactive(); };
    const bool isAlone = std::ranges::count_if(RoomClient::Players(), isHere) < 2;  // nobody is still loading the level, either
    // A leader who is alone goes after 10 s, others after 70 s. From 10 s on, those who stay
    // complain every 5 s through MissLead().
    if (waited > (leads && isAlone ? Patience : LongestPatience))
        return connection->LookForOthers(leads ? "Nobody else plays in that match." : IdleLeader);
    if (waited < Patience || Uptime() < nextComplaint_) return;
    nextComplaint_ = Uptime() + Interval;
    RoomClient::MissLead();
}

// The service has heard the leader's transport, which also answers for a game that stands still for a moment.
void MPMaster::OnNobodyLeads() {
    constexpr double LongestPause = 25;  // s
    MPConnection* connection = MPConnection::Instance();
    // Comes in ahead of the 70 s above, but a peer that isn't waiting has its time set back each
    // frame and stays.
    if (connection && WaitedForLeader() > LongestPause) connection->LookForOthers(IdleLeader);
}

void MPMaster::PrepareGame() {
    // A match past the waiting phase isn't started over when another call comes in.
    if (!Gameplay::IsMaster() || match->Phase > GamePhase::WaitingForPlayers) return;
    if (IsEnoughPlayersToStart()) return StartTimer();
    Begin(GamePhase::WaitingForPlayers, /*duration=*/0);
}

void MPMaster::LookForPlayers() {
    constexpr double Interval = 1;  // s
    if (!Gameplay::IsMaster() || Uptime() < nextLook_) return;
    nextLook_ = Uptime() + Interval;
    if (IsEnoughPlayersToStart()) StartTimer();
}

bool MPMaster::IsEnoughPlayersToStart() {
    const int count = static_cast<int>(MPPlayer::Players().size());
    // With 0 or 1 needed, the match begins without counting anybody.
    const bool isEnough = NeededPlayers() < 2 || count >= NeededPlayers();
    if (!isEnough && count != announcedPlayers_)
        MPDebug::Log(fmt::format("Players needed to start round: {}", NeededPlayers() - count));
    // Each shortage is told once: with 4 needed and 1 there, the message says 3, and isn't
    // repeated until the count changes. -1 is no possible count, so the next shortage is told in
    // any case.
    announcedPlayers_ = isEnough ? -1 : count;
    return isEnough;
}

void MPMaster::StartTimer() {
    // Players who were held have changed nothing; those who roamed leave a scene that has to be
    // cleared first.
    if (match->Phase == GamePhase::WaitingForPlayers && freeRoamWhileWaiting) ResetGame();
    // A delay of 0 still passes through the countdown phase, which ends on a following frame.
    if (gameStartDelay < 0) StartGame();
    else Begin(GamePhase::RoundStarting, gameStartDelay);
}

void MPMaster::CloseRoom() const {
    RoomClient::SetRoomAccess(/*isOpen=*/false, /*isVisible=*/false, static_cast<uint8_t>(maxPlayers));
}

void MPMaster::StartGame() {
    if (!Gameplay::IsMaster()) return;
    if (closeRoomWhenMatchStarts) CloseRoom();
    // Counted before Begin(), which sends the number to the others.
    ++match->Round;
    Begin(GamePhase::Playing, IsPractice() ? 0 : roundDuration);
    Log::Information("Round {} begins with {} players", match->Round, MPPlayer::Players().size());
}

void MPMaster::StopGame() {
    if (match->Phase != GamePhase::Playing) return;
    AnnounceStop();
    // Others have announced the stop by their own clock, and stay in this phase until told of the
    // next.
    if (!Gameplay::IsMaster()) return;
    if (IsLastRound()) CloseRoom();  // who wants to play now would only see the end
    Begin(GamePhase::BetweenGames, intervalDuration);
}

void MPMaster::EndInterval() {
    // Each peer ends the match by its own clock, without a message from the master client.
    if (IsLastRound()) {
        SetPhase(GamePhase::NotStarted);
        *match = {};
        return EventBus::Raise("OnMatchEnd");
    }
    // Clears the round on each peer. One that doesn't lead is then left in NotStarted, since both
    // steps below do something on the master client alone.
    ResetGame();
    if (Gameplay::IsMaster() && !IsEnoughPlayersToStart()) return Begin(GamePhase::WaitingForPlayers, /*duration=*/0);
    StartGame();
}

void MPMaster::Begin(GamePhase phase, float duration) {
    SetPhase(phase);
    MPClock::Set(duration);
    HoldPlayer();
    // Last, since the message reads the phase and the clock set above.
    TransmitGameState();
}

void MPMaster::ResetGame() {
    constexpr float TimeToRespawn = 1;  // s
    // A message of the next round and the peer's own clock may both ask for this; whichever comes
    // first does the work.
    if (std::exchange(match->ResetRound, match->Round) == match->Round) return;
    // Precedes BeginRound(), so that AreSidesChanged() already answers for the coming round.
    SetPhase(GamePhase::NotStarted);
    MPPlayerStats::FullResetAll();
    if (MPTeamManager* teams = MPTeamManager::Instance()) teams->BeginRound();
    CleanScene();
    EventBus::Raise("OnResetGame");
    CallLater(*this, TimeToRespawn, [] { MPPlayer::RefreshPlayers(); });
}

// What the master client says

void MPMaster::TransmitGameState(RoomPlayer* target) {
    if (!RoomClient::IsMasterClient()) return;
    MPPlayer::RefreshPlayers();
    RoomTable state;
    state.Set("Round", match->Round);
    state.Set("Phase", static_cast<int32_t>(match->Phase));
    state.Set("TimeLeft", MPClock::TimeLeft());
    state.Set("Duration", MPClock::Duration());
    for (const MPPlayer* player : MPPlayer::Players()) {
        if (MPPlayerStats* stats = player->Stats()) state.Set(player->ID, stats->All());
    }
    if (const MPTeamManager* teams = MPTeamManager::Instance()) {
        RoomArray extraScores;
        for (const MPTeam& team : teams->Teams) extraScores.emplace_back(team.ExtraScore);
        state.Set("ExtraScores", extraScores);
    }
    ForEachThing([&](const MPHealth& thing, int32_t healthKey, int32_t shieldKey) {
        if (thing.HealthAttribute()) state.Set(healthKey, thing.HealthValue());
        if (thing.ShieldAttribute()) state.Set(shieldKey, thing.ShieldValue());
    });
    RoomView& view = *Ref(Owner().Get<RoomView>());
    target ? view.Call<&MPMaster::ReceiveGameState>(*target, state)
           : view.Call<&MPMaster::ReceiveGameState>(RoomTarget::Others, state);
    // The sender gets no message of its own, so it refreshes the teams here.
    MPTeamManager::Refresh();
}

void MPMaster::ReceiveGameState(const RoomTable& state, const RoomMessage& message) {
    if (!IsFromMaster(message)) return;
    // A missing phase becomes -1, which the check below turns away together with the round; clock
    // and scores are still taken.
    const auto phase = static_cast<GamePhase>(state.Get<int32_t>("Phase").value_or(-1));
    // Comes before the stats and health below: TakePhase() may reset the game, which would wipe
    // out values taken earlier.
    if (phase >= GamePhase::NotStarted && phase <= GamePhase::BetweenGames)
        TakePhase(state.Get<int32_t>("Round").value_or(match->Round), phase);
    const std::optional<float> timeLeft = state.Get<float>("TimeLeft"), duration = state.Get<float>("Duration");
    const auto onTheWay = static_cast<float>(RoomClient::ServerTime() - message.SentAt);
    // Sent with 60 s left and 0.2 s on the way, the clock is set to 59.8 s.
    if (timeLeft && duration) MPClock::Set(*timeLeft - onTheWay, *duration);
    HoldPlayer();
    TakeExtraScores(state.Get<RoomArray>("ExtraScores").value_or(RoomArray()));
    ReceivePlayerState(state, message);
    ForEachThing([&](const MPHealth& thing, int32_t healthKey, int32_t shieldKey) {
        Attribute *health = thing.HealthAttribute(), *shield = thing.ShieldAttribute();
        if (const std::optional<float> points = state.Get<float>(healthKey); points && health) {
            const bool wasAlive = health->Value() > 0;
            health->SetValue(*points);
            if (health->Value() <= 0) MissDeath(thing.Owner(), /*isNews=*/wasAlive);
        }
        if (const std::optional<float> points = state.Get<float>(shieldKey); points && shield) shield->SetValue(*points);
    });
}

// Here the clock may not have run out yet.
void MPMaster::TakePhase(int round, GamePhase phase) {
    // A peer that has just come has round 0, and going straight to round 3 neither stops nor
    // resets anything.
    const bool isNextRound = match->Round > 0 && round > match->Round;
    const bool endsFreeRoam = freeRoamWhileWaiting && match->Phase == GamePhase::WaitingForPlayers && phase > match->Phase;
    // Both calls go by match->Round, so they have to come before it is replaced. When a message of
    // round 2 reaches a peer in round 1, round 1 is stopped and cleared, unless this peer has done
    // so already.
    if (isNextRound || (match->Phase == GamePhase::Playing && phase == GamePhase::BetweenGames)) AnnounceStop();
    if (isNextRound || endsFreeRoam) ResetGame();
    match->Round = round;
    SetPhase(phase);
}

void MPMaster::TransmitPlayerState(const std::vector<PlayerStatNames>& players) {
    if (!RoomClient::IsMasterClient()) return;
    RoomTable state;
    for (const auto& [id, names] : players) {
        const MPPlayer* player = MPPlayer::Get(id);
        MPPlayerStats* stats = player ? player->Stats() : nullptr;
        // Players who have left, or have no stats, are passed over.
        if (!stats) continue;
        RoomTable values;
        for (const std::string& name : names) values.Set(name, stats->Get(name));
        state.Set(id, values);
    }
    Ref(Owner().Get<RoomView>())->Call<&MPMaster::ReceivePlayerState>(RoomTarget::Others, state);
    MPTeamManager::Refresh();
}

void MPMaster::ReceivePlayerState(const RoomTable& state, const RoomMessage& message) {
    if (!IsFromMaster(message)) return;
    // Goes by the players known here, so an id without a character on this peer is ignored.
    for (const MPPlayer* player : MPPlayer::Players()) {
        MPPlayerStats* stats = player->Stats();
        if (const std::optional<RoomTable> values = state.Get<RoomTable>(player->ID); values && stats)
            stats->SetFromHashtable(*values);
    }
    MPTeamManager::Refresh();
}

}  // namespace game
