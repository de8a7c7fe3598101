/*
 * Brings the player into the city and passes input on to the character. The controller picks
 * between riding in traffic and an ordinary spawn, and after the latter it reports the new actor
 * to the tracker. The follower reads that tracker each frame to stay on the ground under the
 * player. The input behaviour keeps the latest stick values and settles the direction of shots.
 */
#include "city/player/PlayerSpawn.h"

#include "city/core/Ground.h"
#include "city/core/HybridEntity.h"
#include "city/npc/Components.h"
#include "city/player/GeneralSettingData.h"
#include "city/player/PlayerSession.h"
#include "city/player/PlayerTrafficControl.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PlayerCitySpawnController) {
    field.Inject<&PlayerCitySpawnController::Construct>();
    field("playerSpawnDataConfig", &PlayerCitySpawnController::playerSpawnDataConfig)
        .Help("With whom and what a new player starts");
    field("spawnPoint", &PlayerCitySpawnController::spawnPoint).Help("The player appears within 2 m of it");
    field("carSpawnPoint", &PlayerCitySpawnController::carSpawnPoint)
        .Help("For who starts in a car, and for the car of a new player. None: beside the other point");
}
COMPONENT(PlayerFollower) {
    field.Inject<&PlayerFollower::Construct>();
    field.Order(1);  // after what moves the player
}
COMPONENT(PlayerNpcInputBehaviour) { field.Inject<&PlayerNpcInputBehaviour::Initialize>(); }

// --- PlayerCitySpawnController ---

void PlayerCitySpawnController::Construct(const GeneralSettingData& settings, IPlayerEntitySpawner& spawner,
                                          PlayerSession& playerSession, PlayerActorTracker& playerActorTracker,
                                          WeaponFactory* weaponFactory) {
    settings_ = settings;
    spawner_ = &spawner;
    playerSession_ = playerSession;
    playerActorTracker_ = playerActorTracker;
    weaponFactory_ = weaponFactory;
}

// Both the choice and the service are needed. If the settings ask for traffic but no service is
// set, the ordinary spawner takes over, in Initialize and Spawn alike.
bool PlayerCitySpawnController::RidesInTraffic() const {
    return settings_->playerAgentType == PlayerAgentType::PlayerTrafficControl && playerSpawnTrafficControlService;
}

void PlayerCitySpawnController::Initialize() {
    if (RidesInTraffic()) playerSpawnTrafficControlService->Initialize();
    else spawner_->Initialize();
}

// The car's own point wins. Otherwise the car stands 3 m to the right of the player's point: from
// (10, 0, 5) with right as (1, 0, 0) that is (13, 0, 5). With neither point there is no place to
// give.
std::optional<RigidTransform> PlayerCitySpawnController::CarPlace() const {
    constexpr float Beside = 3;  // metres
    if (carSpawnPoint) return RigidTransform{carSpawnPoint->Position(), carSpawnPoint->Rotation()};
    if (!spawnPoint) return std::nullopt;
    return RigidTransform{spawnPoint->Position() + spawnPoint->Right() * Beside, spawnPoint->Rotation()};
}

Routine PlayerCitySpawnController::Spawn() {
    constexpr float UntilSettled = 0.2f;  // seconds
    if (RidesInTraffic()) {
        playerSpawnTrafficControlService->Spawn();
        co_return;
    }
    // The session is prepared before the spawner runs on the same config.
    if (weaponFactory_) playerSession_->InitSpawnConfig(*playerSpawnDataConfig, *weaponFactory_, /*force=*/false, CarPlace());
    // Without a spawn point the player starts at the origin, unrotated.
    const Ref<SceneObject> player = spawner_->Spawn(*playerSpawnDataConfig, spawnPoint ? spawnPoint->Position() : Zero,
                                                    spawnPoint ? spawnPoint->Rotation() : Identity);
    if (!player) co_return;
    playerActorTracker_->SetActor(player.Get());
    co_await Seconds(UntilSettled);
    // The player may be removed during the wait, so the reference is tested again. The tracker
    // knows the actor from before the wait, but OnPlayerSpawned comes only after it.
    if (player) OnPlayerSpawned(*player);
}

void PlayerFollower::OnFrame() {
    // With no actor the follower keeps its last position.
    if (const SceneObject* player = playerActorTracker_->Actor()) Owner().SetPosition(OnGround(player->Position()));
}

// --- PlayerNpcInputBehaviour ---

void PlayerNpcInputBehaviour::Initialize(const IMotionInput* motionInput, IShootTargetProvider* targetProvider) {
    input_ = motionInput;
    targetProvider_ = targetProvider;
}

void PlayerNpcInputBehaviour::OnFrame() {
    // Without input the stored values stay as they were.
    if (!input_) return;
    movementInput_ = input_->MovementInput();
    fireInput_ = input_->FireInput();
}

std::optional<Vec3> PlayerNpcInputBehaviour::GetShootDirection(const Vec3& sourcePosition) {
    const std::optional<Vec3> direction = targetProvider_ ? targetProvider_->GetShootDirection(sourcePosition) : std::nullopt;
    const World* world = World::FindDefault();
    const auto* input = world ? world->Entities().TryGet<const InputComponent>(EntityOf(Owner())) : nullptr;
    // A caught direction replaces the provider's, and Zero means that nobody is caught. It only
    // refines a shot: if the provider gives no direction, the result is empty even when
    // CaughtDirection is set.
    return direction && input && input->CaughtDirection != Zero ? input->CaughtDirection : direction;
}

}  // namespace city
