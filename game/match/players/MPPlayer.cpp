/*
 * Ties a character in a match to its player in the room: name, team, parts, spawning and damage.
 * MPLocalPlayer is the character played here, and MPRemotePlayer a copy of somebody else's. The
 * local one applies harm and respawns at once and reports them by room calls, which arrive at its
 * copies on the other machines. The copies check the sender before they act, and the master client
 * decides on deaths. Parts are looked up anew on each use, so a missing one gives null or a
 * default value.
 */
#include "game/match/MPPlayer.h"

#include "engine/physics/Colliders.h"
#include "engine/relay/RoomCalls.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/CharacterModels.h"
#include "game/character/EventBus.h"
#include "game/character/MPHealth.h"
#include "game/character/SpawnPoint.h"
#include "game/match/Gameplay.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayerStats.h"
#include "game/match/MPTeamManager.h"
#include "game/match/RemoteBody.h"
#include "game/match/SettingsManager.h"
#include "game/screens/PlayerText.h"

#include <limits>

namespace game {

COMPONENT(MPPlayer) {
    field("keepAcrossScenes", &MPPlayer::keepAcrossScenes).Help("The character outlives a change of scenes");
}
COMPONENT(MPLocalPlayer) { field.Base<MPPlayer>(); }
COMPONENT(MPRemotePlayer) { field.Base<MPPlayer>(); }

// ReceivePlayerKill belongs to the base, so it can reach a player's own character as well as its
// copies.
ROOM_CALLS(MPPlayer) { calls.Add<&MPPlayer::ReceivePlayerKill>(); }
ROOM_CALLS(MPRemotePlayer) {
    calls.Add<&MPRemotePlayer::RespawnRPC>();
    calls.Add<&MPRemotePlayer::ReceiveLocalDamageRPC>();
}

namespace {

// Null without a view or an owner. RefreshPlayers and the checks of senders below rest on this.
const RoomPlayer* OwnerOf(const SceneObject& character) {
    const RoomView* view = character.Get<RoomView>();
    return view ? view->OwnerPlayer() : nullptr;
}

}  // namespace

// Who it is

void MPPlayer::OnCreate() {
    // Only a character without a parent is kept; any other shares the fate of its parent.
    if (keepAcrossScenes && !Owner().Parent()) GetStage().Keep(Owner());
    // Otherwise the platform from before the respawn would still count for a character that now
    // stands elsewhere.
    EventBus::ListenOn(Owner(), *this, "OnWillRespawn", [this] {
        if (CharacterLocomotion* character = Locomotion()) character->SetMovingPlatform(nullptr);
    });
}

std::string MPPlayer::GetName(int32_t id) {
    const RoomPlayer* player = RoomClient::FindPlayer(id);
    return player ? GetName(*player) : "Unknown";
}

std::string MPPlayer::GetName(const RoomPlayer& player) {
    const std::string name = AsChatLine(player.NickName());  // a stranger's text
    // Players who kept the default name are told apart by their number.
    return name == SettingsManager::PlayerName.Otherwise ? fmt::format("{} {}", name, player.ActorNumber()) : name;
}

void MPPlayer::SetTeamNumber(int number) {
    teamNumber_ = number;
    CharacterModels* models = Owner().GetInChildren<CharacterModels>(/*includeInactive=*/true);
    // Without a team the model keeps the colour it has.
    if (models && number > 0 && Team()) models->SetTopColor(Team()->Color);
}

const MPTeam* MPPlayer::Team() const { return MPTeamManager::Find(teamNumber_); }

int MPPlayer::Ping() const {
    const RoomPlayer* owner = OwnerOf(Owner());
    // The owner publishes this value as a property; 0 also stands for not known.
    return owner ? owner->Properties().Get<int32_t>("Ping").value_or(0) : 0;
}

// Its parts

CharacterLocomotion* MPPlayer::Locomotion() const {
    return Owner().GetInChildren<CharacterLocomotion>(/*includeInactive=*/true);
}
MPHealth* MPPlayer::PlayerHealth() const { return Owner().GetInChildren<MPHealth>(/*includeInactive=*/true); }
bool MPPlayer::IsAlive() const {
    const MPHealth* health = PlayerHealth();
    return health && health->IsAlive();
}
MPPlayerStats* MPPlayer::Stats() const { return Owner().GetInChildren<MPPlayerStats>(/*includeInactive=*/true); }

int MPPlayer::Grouping() const {
    const Respawner* respawner = Owner().Get<Respawner>();
    return respawner ? respawner->grouping : -1;
}

void MPPlayer::SetGrouping(int grouping) {
    if (Respawner* respawner = Owner().Get<Respawner>()) respawner->grouping = grouping;
}

SpawnPositioning MPPlayer::SpawnPositioningMode() const {
    const Respawner* respawner = Owner().Get<Respawner>();
    return respawner ? respawner->positioningMode : SpawnPositioning::StartLocation;
}

void MPPlayer::SetSpawnPositioningMode(SpawnPositioning mode) {
    if (Respawner* respawner = Owner().Get<Respawner>()) respawner->positioningMode = mode;
}

Vec3 MPPlayer::StartPosition() const {
    const Respawner* respawner = Owner().Get<Respawner>();
    return respawner ? respawner->startPosition.value_or(Owner().Position()) : Owner().Position();
}

void MPPlayer::SetStartPosition(const Vec3& position) {
    if (Respawner* respawner = Owner().Get<Respawner>()) respawner->startPosition = position;
}

int MPPlayer::ModelIndex() const {
    const CharacterModels* models = Owner().GetInChildren<CharacterModels>(/*includeInactive=*/true);
    return models ? models->ActiveIndex() : 0;
}

void MPPlayer::SetModelIndex(int index) {
    if (CharacterModels* models = Owner().GetInChildren<CharacterModels>(/*includeInactive=*/true))
        models->SetActiveIndex(index);
}

// Measures from the middle of the character's own collider to the nearest point of the other's
// bounds, then tries the character's two ends. With a height of 2, a reach of 0.3 and a flat box
// from 0 to 0.2 at its feet, the first distance is 0.8 and fails, but the lower end lies in the
// box.
bool MPPlayer::IsCloseTo(const Collider& other, float distance) const {
    const CharacterLocomotion* character = Locomotion();
    const Collider* own = Owner().GetInChildren<Collider>(/*includeInactive=*/true);
    if (!character || !own) return false;
    const SolidBounds bounds = other.Bounds();
    const Vec3 middle = (own->Bounds().Min + own->Bounds().Max) / 2.0f;
    // A distance smaller than the body's own radius would miss things that touch it.
    const float reach = std::max(distance, character->Radius());
    if (Distance(middle, glm::clamp(middle, bounds.Min, bounds.Max)) < reach) return true;
    const Vec3 half = Up * (character->Height() / 2);
    // A box whose corners are both the same point tests that point alone.
    return std::ranges::any_of(std::array{middle - half, middle + half}, [&](const Vec3& end) {
        return bounds.Contains({end, end});
    });
}

// All of them

std::vector<MPPlayer*> MPPlayer::Players() { return Stage::Current().FindAll<MPPlayer>(/*includeInactive=*/true); }

MPPlayer* MPPlayer::Get(const SceneObject* character) { return character ? character->Get<MPPlayer>() : nullptr; }

// Searches all characters, inactive ones too, and gives null for an unknown number.
MPPlayer* MPPlayer::Get(int32_t id) {
    const std::vector<MPPlayer*> players = Players();
    const auto found = std::ranges::find(players, id, &MPPlayer::ID);
    return found == players.end() ? nullptr : *found;
}

void MPPlayer::RefreshPlayers() {
    for (MPPlayer* player : Players()) {
        // Outside a room no character has an owner, and without the first condition all of them
        // would be destroyed.
        if (RoomClient::CurrentRoom() && !OwnerOf(player->Owner())) DestroyNow(&player->Owner());
    }
    // The list is fetched again because the first one may still point to characters that were just
    // destroyed. The teams come last, so that they count only those who are left.
    for (MPPlayer* player : Players()) player->RefreshComponents();
    MPTeamManager::Refresh();
}

void MPPlayer::ReceivePlayerKill(const Vec3& position, const Vec3& force, int32_t attackerViewId, const RoomMessage& message) {
    // The master client's own character has died when it was decided.
    if (!message.Sender.IsMasterClient() || RoomClient::IsMasterClient()) return;
    if (MPHealth* health = PlayerHealth()) health->Die(position, force, RoomView::ObjectOf(attackerViewId));
}

// The one that is played here

MPLocalPlayer* MPLocalPlayer::Instance() { return Stage::Current().FindFirst<MPLocalPlayer>(/*includeInactive=*/true); }

void MPLocalPlayer::OnCreate() {
    MPPlayer::OnCreate();
    EventBus::Listen(*this, "OnResetGame", [this] { BeginRound(); });
    EventBus::Listen(*this, "OnShowChatWindow", [this](bool isShown) { ShowChatWindow(isShown); });
}

// Everybody is put somewhere at once, and knows nothing yet of the others' places. So the players take the spawn points by
// their numbers.
void MPLocalPlayer::BeginRound() {
    Respawner* respawner = Owner().Get<Respawner>();
    if (!respawner) return;
    respawner->chosenGrouping.reset();  // what was chosen is the enemy's now, or nobody's
    std::vector<SpawnPlacement> points;
    // The round goes into the shuffle, so that the machines can reach the same order without a
    // message.
    if (SpawnPositioningMode() == SpawnPositioning::SpawnPoint)
        points = SpawnPoint::Shuffled(Grouping(), MPMaster::CurrentRound());
    // This also keeps the division below from having zero points.
    if (points.empty()) return respawner->Respawn();
    const auto isBefore = [&](const MPPlayer* other) { return other->Grouping() == Grouping() && other->ID < ID; };
    // The place in the list is the number of players in the same grouping with a lower ID. Of the
    // IDs 3, 5 and 9, the last counts two and takes points[2]; with only two points it wraps round
    // to the first.
    const SpawnPlacement& own = points[std::ranges::count_if(Players(), isBefore) % points.size()];
    respawner->Respawn(own.Position, own.Rotation, /*transformChange=*/true);
}

void MPLocalPlayer::Freeze() {
    constexpr float Delay = 0.1f;  // s; a character that has just been made can listen then
    MPLocalPlayer* self = Instance();
    // The flag is set at once and the input follows after the delay, so repeated calls start no
    // second timer.
    if (!self || std::exchange(self->isFrozen_, true)) return;
    self->freeze_ = CallLater(*self, Delay, [self] { self->ShareInput(); });
}

void MPLocalPlayer::UnFreeze() {
    MPLocalPlayer* self = Instance();
    // Does nothing unless Freeze came before. ShareInput reads the flags when it runs, so the
    // listeners hear the latest state.
    if (!self || !std::exchange(self->isFrozen_, false)) return;
    self->freeze_.Stop();
    self->ShareInput();
}

// Either reason alone keeps the input off: closing the chat while frozen doesn't give it back, nor
// does a thaw while the chat is open.
void MPLocalPlayer::ShareInput() { EventBus::RaiseOn(Owner(), "OnEnableGameplayInput", !isFrozen_ && !isChatting_); }

// The Escape that closes the chat doesn't free the mouse as well.
void MPLocalPlayer::ShowChatWindow(bool isShown) {
    constexpr float Delay = 0.1f;  // s
    CharacterLocomotion* character = Locomotion();
    // A repeated call must stop here. Showing the chat twice would save the false that was set by
    // the first call as the usual value.
    if (!character || std::exchange(isChatting_, isShown) == isShown) return;
    ShareInput();
    if (isShown) usualCursorWithEscape_ = std::exchange(character->enableCursorWithEscape, false);
    else CallLater(*this, Delay, [this, character] { character->enableCursorWithEscape = usualCursorWithEscape_; });
}

// The harm is applied here first, without waiting for an answer, and then reported to the master
// client, which applies it to its copy of this character.
void MPLocalPlayer::Damage(const DamageData& damage) {
    MPLocalPlayer* self = Instance();
    if (!self) return;
    if (MPHealth* health = self->PlayerHealth()) health->Damage(damage);
    // On the master the call above has already done everything.
    if (Gameplay::IsMaster()) return;
    // A deep fall does infinite harm, which no message may say.
    const float amount = std::min(damage.Amount, std::numeric_limits<float>::max());
    Ref(self->Owner().Get<RoomView>())
        ->Call<&MPRemotePlayer::ReceiveLocalDamageRPC>(RoomTarget::MasterClient, amount,
                                                       RoomView::IdOf(damage.Source.Owner.Get()));
}

// Only tells the others; nothing is moved here. It arrives in RespawnRPC of their copies.
void MPLocalPlayer::Respawn(const Vec3& position, const Quat& rotation, bool transformChange) {
    if (RoomView* view = Owner().Get<RoomView>())
        view->Call<&MPRemotePlayer::RespawnRPC>(RoomTarget::Others, position, rotation, transformChange);
}

// A copy of somebody else's

void MPRemotePlayer::OnCreate() {
    MPPlayer::OnCreate();
    // Opens the short time in which MayRespawn lets the living respawn too.
    EventBus::Listen(*this, "OnResetGame", [this] { roundBeganAt_ = GetStage().Time.Now().Elapsed; });
}

// Friend or enemy is seen from the local player's team, so a change of either team needs another
// refresh.
void MPRemotePlayer::RefreshComponents() {
    const MPLocalPlayer* local = MPLocalPlayer::Instance();
    CharacterLocomotion* character = Locomotion();
    if (!local || !character || !character->IsAlive()) return;  // the dead lie on a layer of their own
    const bool isFriend = local->TeamNumber() == TeamNumber();
    character->SetCollisionLayer(Layers::IndexOf(isFriend ? "Character" : "Enemy"));
}

void MPRemotePlayer::RespawnRPC(const Vec3& position, const Quat& rotation, bool transformChange, const RoomMessage& message) {
    Respawner* respawner = Owner().Get<Respawner>();
    // The rotation goes through Euler angles so that IsPossible can check the place as a whole.
    // The turn used below is built from those checked angles and not from the quaternion in the
    // message.
    const BodyState place{position, ToEuler(rotation)};
    // Only the owner of a character may respawn it.
    if (!respawner || OwnerOf(Owner()) != &message.Sender || !place.IsPossible()) return;
    const Quat turn = FromEuler(place.EulerAngles);
    // A living character outside the opening moments is moved if the message asks for it, but gets
    // no new health.
    if (!MayRespawn()) {
        CharacterLocomotion* character = Locomotion();
        if (character && transformChange) character->SetPositionAndRotation(position, turn);
        return;
    }
    respawner->Respawn(position, turn, transformChange);
    // In the first moment of a round, the news of a hit may have crossed this.
    if (MPMaster* master = MPMaster::Instance()) master->TransmitPlayerState({{ID, {"Health"}}});
}

// A respawn gives full health. Only the dead get that, and everybody when a round begins.
bool MPRemotePlayer::MayRespawn() const {
    constexpr double LongestWay = 2;  // s
    // If the round began at 100 s, a living character may respawn until 102 s.
    return !IsAlive() || GetStage().Time.Now().Elapsed < roundBeganAt_ + LongestWay;
}

// Whom the sender names as the attacker gets no credit: it could help a friend to points.
void MPRemotePlayer::ReceiveLocalDamageRPC(float amount, int32_t /*attackerViewId*/, const RoomMessage& message) {
    MPHealth* health = PlayerHealth();
    // Only the master acts on this, only for the sender's own character, and only on amounts above
    // zero.
    if (!health || !Gameplay::IsMaster() || OwnerOf(Owner()) != &message.Sender || amount <= 0) return;
    // The message brings no place of the hit, so the character's own position is used.
    health->Damage({.Amount = amount, .Position = Owner().Position(), .Source = {.Owner = Owner()}});
}

}  // namespace game
