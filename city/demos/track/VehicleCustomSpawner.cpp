#include "city/demos/track/VehicleCustomSpawner.h"

#include "city/core/CopyTransform.h"
#include "city/core/DefaultWorldUtils.h"
#include "city/core/Trackers.h"
#include "city/player/PlayerInputSystems.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/base/Damping.h"
#include "engine/base/Log.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/input/Input.h"
#include "engine/physics/Queries.h"
#include "engine/render/Mesh.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Stage.h"
#include "engine/ui/OnScreen.h"

namespace city {

ASSET(VehicleCustomSceneSettings) {
    field("spawnType", &VehicleCustomSceneSettings::spawnType).Help("Whose cars there are to drive");
}
COMPONENT(VehicleCustomSpawner) {
    using T = VehicleCustomSpawner;
    field("vehicleCustomSceneSettings", &T::vehicleCustomSceneSettings);
    field("spawnpoints", &T::spawnpoints).Help("Where the car can start");
}
COMPONENT(VehicleControl) {
    field("target", &VehicleControl::target).Help("Follows the car");
    field("camera", &VehicleControl::camera).Help("Stands further off behind a larger car");
}
COMPONENT(VehicleOrbitalCamera) {
    using T = VehicleOrbitalCamera;
    field("cam", &T::cam);
    field("speedX", &T::speedX).Range(0, 1000).Unit("degrees/s");
    field("speedY", &T::speedY).Range(0, 100).Unit("1/s").Help("Shares of the way from the bottom to the top");
}
COMPONENT(TestSceneInputBootstrap) {
    using T = TestSceneInputBootstrap;
    field("inputManager", &T::inputManager);
    field("vehicleOrbitalCamera", &T::vehicleOrbitalCamera);
    field("forceMobile", &T::forceMobile).Help("The controls on the screen, as on a phone");
}

namespace {

// The shortest turn.
Quat TurnBetween(const Vec3& from, const Vec3& to) {
    const Vec3 axis = Cross(from, to);
    const float length = Length(axis);
    return length < 1e-5f ? Identity : AngleAxis(std::atan2(length, Dot(from, to)) * RadiansToDegrees, axis / length);
}

}  // namespace

// A place to start at.
struct Spawnpoint : Component {
    // Onto the ground, and along its slope. Only scene objects with colliders are ground to it.
    void Place() {
        constexpr float Above = 5, Reach = 10;
        const std::optional<Hit> hit = CastRay(Owner().Position() + Up * Above, -Up, Reach, {.WorldOf = &Owner()});
        if (!hit) return Log::Information("{}: there is no ground to stand on.", Name());
        Owner().SetPositionAndRotation(hit->Point, TurnBetween(Owner().Rotation() * Up, hit->Normal) * Owner().Rotation());
    }
};
COMPONENT(Spawnpoint) {}
EDIT_ACTION(Spawnpoint, "Place", &Spawnpoint::Place);

// The car

std::vector<Entity> VehicleCustomSpawner::Templates() const {
    std::vector<Entity> templates;
    const VehicleOwnerType owner = vehicleCustomSceneSettings->spawnType;
    Query<const PrefabContainer>(DefaultWorldUtils::EntityManager()).Each([&](const PrefabContainer& container) {
        if (container.OwnerType == owner) templates.push_back(container.Entity);
    });
    return templates;
}

void VehicleCustomSpawner::OnStart() { VehiclePhysics::CreateSystems(); }

void VehicleCustomSpawner::OnFrame() {
    if (!spawned_ && !Templates().empty()) InitialSpawn();
}

void VehicleCustomSpawner::InitialSpawn() {
    spawned_ = true;
    const std::vector<Entity> present = Query<On<VehicleInputReader>>(DefaultWorldUtils::EntityManager()).Snapshot();
    Query<const LocalTransform, On<BodyVelocity>, Absent<VehicleInputReader>>(DefaultWorldUtils::EntityManager())
        .Each([this](Entity thing, const LocalTransform& place) { looseThings_.emplace_back(thing, place); });
    if (present.empty()) Spawn(0);
    else TakeOver(present.front());
    OnSpawned(!present.empty());
}

void VehicleCustomSpawner::TakeOver(Entity car) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    VehicleComponentCleaner::Clean(entities, car, /*cleanSound=*/false);
    VehicleComponentCleaner::AddInputComponents(entities, car);
    PoolEntityUtils::AddPoolComponents(entities, car);
    spawnedEntity_ = car;
}

void VehicleCustomSpawner::SpawnNext(int direction) {
    const int count = static_cast<int>(spawnpoints.size());
    currentIndex_ += direction;
    if (currentIndex_ < 0) currentIndex_ = count - 1;
    if (currentIndex_ >= count) currentIndex_ = 0;
    const bool exists = DefaultWorldUtils::EntityManager().Has<LocalTransform>(spawnedEntity_);
    exists ? SetPosition(currentIndex_) : Spawn(currentIndex_);
}

void VehicleCustomSpawner::SpawnNextVehicle() {
    vehicleModelIndex_ = (vehicleModelIndex_ + 1) % std::max(static_cast<int>(Templates().size()), 1);
    Spawn(currentIndex_);
}

void VehicleCustomSpawner::Spawn(int index) {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    const std::vector<Entity> templates = Templates();
    if (templates.empty() || spawnpoints.empty()) {
        return Log::Error("{}: no car can appear. Give it spawnpoints, and the scene a VehicleCollectionBakerRef with cars.",
                          Name());
    }
    if (entities.Has<PooledEventTag>(spawnedEntity_)) PoolEntityUtils::DestroyEntity(entities, spawnedEntity_);
    spawnedEntity_ = entities.Copy(templates[static_cast<size_t>(vehicleModelIndex_)]);
    SetPosition(index);
}

// It stands there, whatever it has been doing until now.
void VehicleCustomSpawner::SetPosition(int index) {
    if (spawnpoints.empty()) return Log::Error("{}: the car has no place to go to. Give it spawnpoints.", Name());
    const SceneObject& place = *spawnpoints[static_cast<size_t>(index)];
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    entities.Set(spawnedEntity_, LocalTransform{place.Position(), place.Rotation()});
    entities.Set(spawnedEntity_, BodyVelocity());
    entities.Set(spawnedEntity_, VelocityComponent());
    VehiclePhysics::Restart(entities, spawnedEntity_, static_cast<float>(World::Default().Time().Elapsed));
    PutLooseThingsBack();
}

void VehicleCustomSpawner::PutLooseThingsBack() {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    for (const auto& [thing, place] : looseThings_) {
        if (!entities.Has<LocalTransform>(thing)) continue;
        entities.Set(thing, place);
        entities.Set(thing, BodyVelocity());
    }
}

void VehicleControl::OnFrame() {
    EntityManager& entities = DefaultWorldUtils::EntityManager();
    if (entities.Has<LocalTransform>(trackedEntity_)) return;
    const std::vector<Entity> cars = Query<On<VehicleInputReader, PlayerTag>, Off<PooledEventTag>>(entities).Snapshot();
    if (cars.size() != 1) return;
    trackedEntity_ = cars.front();
    entities.Add(trackedEntity_, SceneObjectLink{.Object = target});
    entities.Add<InterpolateTransformData>(trackedEntity_);
    const auto* hull = entities.TryGet<MeshReference>(trackedEntity_);
    if (const auto* mesh = hull ? Meshes::Find(hull->Mesh) : nullptr; mesh && camera) MakeRoomFor(mesh->Bounds.Size);
}

void VehicleControl::MakeRoomFor(const Vec3& size) {
    const Vec3 more = LargerThanSaloon(size);
    camera->offset = {0, more.y, -more.z};
    camera->targetSize = size;
}

// Input and view

void OrbitalPcInput::Tick() {
    const Input& input = Input::Current();
    if (input.WasPressed(MouseButton::Left) && !ui::IsPointerOverElement()) startPos_ = input.MousePosition();
    if (!input.IsHeld(MouseButton::Left)) startPos_.reset();
}

Vec3 OrbitalPcInput::FireInput() const {
    constexpr float FullTurn = 1000;  // pixels
    const Vec2 stick = WithDeadZone(Input::Current().Stick(PadStick::Right));
    if (stick != Vec2(0)) return {stick.x, 0, stick.y};
    const std::optional<Vec2> mouse = Input::Current().MousePosition();
    if (!startPos_ || !mouse) return Zero;
    const Vec2 drag = glm::clamp((*mouse - *startPos_) / FullTurn, Vec2(-1), Vec2(1));
    return {drag.x, 0, drag.y};
}

void VehicleOrbitalCamera::OnFrame() {
    constexpr float Rest = 1.5f, SwingTime = 1.2f;  // seconds
    const float seconds = GetStage().Time.Now().Delta;
    const Vec3 turn = input_ ? input_->FireInput() : Zero;
    sinceTurn_ = turn == Zero ? sinceTurn_ + seconds : 0;
    cam->horizontalAxis += turn.x * seconds * speedX;
    cam->verticalAxis += turn.z * seconds * speedY;
    if (!swingsBehind || sinceTurn_ < Rest || !cam->follow) return;
    const float behind = DeltaAngle(cam->horizontalAxis, cam->follow->EulerAngles().y);
    cam->horizontalAxis += behind * DampedShare(SwingTime, seconds);
}

void TestSceneInputBootstrap::OnStart() {
    if (IsMobile()) input_ = std::make_unique<TopDownOrbitalMobileCarMotionInput>(*inputManager);
    else input_.reset(pcInput_ = new OrbitalPcInput());
    if (inputManager) inputManager->SwitchEnabledState(IsMobile());
    DefaultWorldUtils::CreateAndAddSystemManaged<PlayerVehicleInputSystem>()->Initialize(*input_);
    vehicleOrbitalCamera->Initialize(*input_);
    vehicleOrbitalCamera->swingsBehind = !IsMobile();  // a stick steers as the picture lies
}

void TestSceneInputBootstrap::OnFrame() {
    if (pcInput_) pcInput_->Tick();
}

void TestSceneInputBootstrap::OnDestroy() {
    if (World* world = World::FindDefault()) world->SwitchSystem<PlayerVehicleInputSystem>(false);
}

}  // namespace city
