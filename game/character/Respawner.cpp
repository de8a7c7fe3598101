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
    EventBus::ListenOn(Owner(), *this, "OnDeath", [this](Vec3, Vec3, SceneObject*) {
        if (!respawnsOnDeath || !NetworkInfo::IsLocalPlayer(Owner())) return;
        CancelRespawn();
        respawnsAt_ = GetStage().Time.Now().Elapsed + respawnDelay;
        pending_ = CallLater(*this, respawnDelay, [this] { Respawn(); });
    });
}

float Respawner::SecondsUntilRespawn() const {
    return pending_.Running() ? static_cast<float>(respawnsAt_ - GetStage().Time.Now().Elapsed) : 0;
}

void Respawner::Respawn() {
    SpawnPlacement place{Owner().Position(), Owner().Rotation()};
    if (positioningMode == SpawnPositioning::StartLocation) place = {*startPosition, startRotation_};
    if (positioningMode == SpawnPositioning::SpawnPoint) place = SpawnPoint::FindPlacement(&Owner(), grouping).value_or(place);
    Respawn(place.Position, place.Rotation, /*transformChange=*/positioningMode != SpawnPositioning::None);
}

void Respawner::Respawn(const Vec3& position, const Quat& rotation, bool transformChange) {
    CancelRespawn();
    EventBus::RaiseOn(Owner(), "OnWillRespawn");
    if (transformChange) Place(position, rotation);
    Owner().SetActive(true);
    EventBus::RaiseOn(Owner(), "OnRespawn");
    if (!NetworkInfo::IsLocalPlayer(Owner())) return;
    for (RespawnerMonitor* monitor : Owner().GetAll<RespawnerMonitor>()) monitor->Respawn(position, rotation, transformChange);
}

void Respawner::Place(const Vec3& position, const Quat& rotation) { Owner().SetPositionAndRotation(position, rotation); }

void CharacterRespawner::Place(const Vec3& position, const Quat& rotation) {
    if (CharacterLocomotion* character = Owner().Get<CharacterLocomotion>())
        character->SetPositionAndRotation(position, rotation);
    else Respawner::Place(position, rotation);
}

}  // namespace game
