#include "game/character/Respawner.h"

#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/CharacterLocomotion.h"
#include "game/character/EventBus.h"
#include "game/character/NetworkInfo.h"
#include "game/character/SpawnPoint.h"

namespace game {

COMPONENT(Respawner) {
    field("positioningMode", &Respawner::positioningMode).Help("Where it comes back; None: where it is");
    field("grouping", &Respawner::grouping).Help("Of the spawn points; -1: any");
    field("respawnsOnDeath", &Respawner::respawnsOnDeath);
    field("respawnDelay", &Respawner::respawnDelay).Range(0, 3600).Unit("s").ShowIf("respawnsOnDeath");
}
COMPONENT(CharacterRespawner) { field.Base<Respawner>(); }

void Respawner::OnCreate() {
    if (!startPosition) startPosition = Owner().Position();
    startRotation_ = Owner().Rotation();
    EventBus::ListenOn(Owner(), *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) { RespawnLater(); });
}

void Respawner::RespawnLater() {
    CancelRespawn();
    if (!respawnsOnDeath) return;
    respawnsAt_ = GetStage().Time.Now().Elapsed + respawnDelay;
    pending_ = CallLater(*this, respawnDelay, [this] { RespawnIfOwned(); });
}

// Whoever doesn't own it hears of the respawn. But the owner may have left before, and this peer be the next one.
void Respawner::RespawnIfOwned() {
    constexpr float Pause = 1;  // s
    if (NetworkInfo::IsLocalPlayer(Owner())) Respawn();
    else pending_ = CallLater(*this, Pause, [this] { RespawnIfOwned(); });
}

float Respawner::SecondsUntilRespawn() const {
    return pending_.Running() ? static_cast<float>(respawnsAt_ - GetStage().Time.Now().Elapsed) : 0;
}

void Respawner::Respawn() {
    SpawnPlacement place{Owner().Position(), Owner().Rotation()};
    if (positioningMode == SpawnPositioning::StartLocation) place = {*startPosition, startRotation_};
    if (positioningMode == SpawnPositioning::SpawnPoint) {
        std::optional<SpawnPlacement> free;
        if (chosenGrouping) free = SpawnPoint::FindPlacement(&Owner(), *chosenGrouping);
        if (!free) free = SpawnPoint::FindPlacement(&Owner(), grouping);
        place = free.value_or(place);
    }
    Respawn(place.Position, place.Rotation, /*transformChange=*/positioningMode != SpawnPositioning::None);
}

void Respawner::Respawn(const Vec3& position, const Quat& rotation, bool transformChange) {
    CancelRespawn();
    EventBus::RaiseOn(Owner(), "OnWillRespawn");
    if (transformChange) Place(position, rotation);
    Owner().SetActive(true);
    EventBus::RaiseOn(Owner(), "OnRespawn");
    if (!NetworkInfo::IsLocalPlayer(Owner())) return;
    const std::vector<RespawnerMonitor*> monitors = Owner().GetAll<RespawnerMonitor>();
    for (RespawnerMonitor* monitor : monitors) monitor->Respawn(position, rotation, transformChange);
    if (monitors.empty() && Owner().Get<NetworkInfo>())
        EventBus::Raise("TransmitRespawn", &Owner(), position, rotation, transformChange);
}

void Respawner::Place(const Vec3& position, const Quat& rotation) { Owner().SetPositionAndRotation(position, rotation); }

void CharacterRespawner::Place(const Vec3& position, const Quat& rotation) {
    if (CharacterLocomotion* character = Owner().Get<CharacterLocomotion>())
        character->SetPositionAndRotation(position, rotation);
    else Respawner::Place(position, rotation);
}

}  // namespace game
