#include "city/player/PlayerSpawn.h"

#include "city/player/PlayerSession.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

COMPONENT(PlayerCitySpawnController) {
    field.Inject<&PlayerCitySpawnController::Construct>();
    field("playerSpawnDataConfig", &PlayerCitySpawnController::playerSpawnDataConfig)
        .Help("With whom and what a new player starts");
    field("spawnPoint", &PlayerCitySpawnController::spawnPoint).Help("The player appears within 2 m of it");
}
COMPONENT(PlayerFollower) {
    field.Inject<&PlayerFollower::Construct>();
    field.Order(1);  // after what moves the player
}
COMPONENT(BasicFlight) {
    field("moveSpeed", &BasicFlight::moveSpeed).Range(0, 1000).Unit("m/s");
    field("liftSpeed", &BasicFlight::liftSpeed).Range(0, 360).Unit("°/s");
    field("turnSpeed", &BasicFlight::turnSpeed).Range(0, 360).Unit("°/s");
    field("boostSpeed", &BasicFlight::boostSpeed).Range(0, 1000).Unit("m/s").Help("With Shift");
    field("bankSpeed", &BasicFlight::bankSpeed).Range(0, 360).Unit("°/s");
}
COMPONENT(FreeFlyCameraFactory) { field("freeFlyCameraPrefab", &FreeFlyCameraFactory::freeFlyCameraPrefab); }
COMPONENT(PlayerNpcInputBehaviour) { field.Inject<&PlayerNpcInputBehaviour::Initialize>(); }

// --- PlayerCitySpawnController ---

void PlayerCitySpawnController::Construct(IPlayerEntitySpawner& spawner, PlayerSession& playerSession,
                                          PlayerActorTracker& playerActorTracker, WeaponFactory* weaponFactory) {
    spawner_ = &spawner;
    playerSession_ = playerSession;
    playerActorTracker_ = playerActorTracker;
    weaponFactory_ = weaponFactory;
}

Routine PlayerCitySpawnController::Spawn() {
    constexpr float UntilSettled = 0.2f;  // seconds
    if (weaponFactory_) playerSession_->InitSpawnConfig(*playerSpawnDataConfig, *weaponFactory_);
    const Ref<SceneObject> player = spawner_->Spawn(*playerSpawnDataConfig, spawnPoint ? spawnPoint->Position() : Zero,
                                                    spawnPoint ? spawnPoint->Rotation() : Identity);
    if (!player) co_return;
    playerActorTracker_->SetActor(player.Get());
    co_await Seconds(UntilSettled);
    if (player) OnPlayerSpawned(*player);
}

void PlayerFollower::OnFrame() {
    if (const SceneObject* player = playerActorTracker_->Actor()) Owner().SetPosition(Flat(player->Position()));
}

// --- the free camera ---

void BasicFlight::OnFrame() {
    const Input& keys = Input::Current();
    const float seconds = GetStage().Time.Now().Delta;
    const float way = (keys.IsHeld(Key::Shift) ? boostSpeed : moveSpeed) * seconds;

    SceneObject& self = Owner();
    self.SetRotation(AngleAxis(keys.Axis(Key::A, Key::D) * turnSpeed * seconds, Up) * self.Rotation() *
                     FromEuler({keys.Axis(Key::Down, Key::Up) * liftSpeed * seconds, 0,
                                keys.Axis(Key::Right, Key::Left) * bankSpeed * seconds}));
    if (hasSticks_) TurnByStick(seconds);
    Vec3 move = self.Forward() * keys.Axis(Key::S, Key::W);
    if (keys.IsHeld(Key::Space)) move += self.Up();
    if (input_) {
        const Vec3 stick = input_->MovementInput();
        move += self.Forward() * stick.z + self.Right() * stick.x;
    }
    self.SetPosition(self.Position() + move * way);
}

void BasicFlight::Initialize(const IMotionInput& input, bool hasSticks) {
    input_ = &input;
    hasSticks_ = hasSticks;
}

// It keeps the horizon level.
void BasicFlight::TurnByStick(float seconds) {
    const Vec3 stick = input_->FireInput() * (turnSpeed * seconds);
    if (stick == Zero) return;
    const Vec3 turned = ToEuler(Owner().Rotation() * FromEuler({-stick.z, stick.x, 0}));
    Owner().SetRotation(FromEuler({turned.x, turned.y, 0}));
}

SceneObject& FreeFlyCameraFactory::Spawn(const Vec3& position, const Quat& rotation) const {
    SceneObject& camera = GetStage().Copy(freeFlyCameraPrefab->Owner());
    camera.SetPositionAndRotation(position, rotation);
    return camera;
}

// --- PlayerNpcInputBehaviour ---

void PlayerNpcInputBehaviour::Initialize(const IMotionInput* motionInput, IShootTargetProvider* targetProvider) {
    input_ = motionInput;
    targetProvider_ = targetProvider;
}

void PlayerNpcInputBehaviour::OnFrame() {
    if (!input_) return;
    movementInput_ = input_->MovementInput();
    fireInput_ = input_->FireInput();
}

std::optional<Vec3> PlayerNpcInputBehaviour::GetShootDirection(const Vec3& sourcePosition) {
    return targetProvider_ ? targetProvider_->GetShootDirection(sourcePosition) : std::nullopt;
}

}  // namespace city
