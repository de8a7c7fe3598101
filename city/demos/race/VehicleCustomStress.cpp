#include "city/demos/race/VehicleCustomStress.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/player/FPSDisplay.h"
#include "city/start/SceneService.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/camera/VirtualCamera.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"

namespace city {

ASSET(VehicleCustomStressSpawnSettings) {
    using T = VehicleCustomStressSpawnSettings;
    field("rows", &T::rows).Range(1, 10).Help("One behind the other");
    field("countPerRow", &T::countPerRow).Range(5, 250).Label("Cars in a row").Help("Side by side");
    field("xOffset", &T::xOffset).Range(2, 10).Unit("m").Label("From side to side").Help("Between the middles of two cars");
    field("zOffset", &T::zOffset).Range(5, 10).Unit("m").Label("From row to row").Help("Between the middles of two cars");
}
COMPONENT(VehicleCustomStressUI) { field("fpsDisplay", &VehicleCustomStressUI::fpsDisplay); }
COMPONENT(SpawnpointRuntimeAuthoring) {
    field("vehicleCustomStressUI", &SpawnpointRuntimeAuthoring::vehicleCustomStressUI);
    field("spawnSettings", &SpawnpointRuntimeAuthoring::spawnSettings);
}
COMPONENT(FinishPointAuthoring) {}
COMPONENT(VehicleCustomCameraGroupTracker) {
    using T = VehicleCustomCameraGroupTracker;
    field("startTarget", &T::startTarget).Help("Moves along with the first car");
    field("endTarget", &T::endTarget).Help("Moves along with the last car");
    field("camera", &T::camera).Help("Goes back to the start with a new grid");
}
COMPONENT(VehicleCustomStressManager) { field("customStressUI", &VehicleCustomStressManager::customStressUI); }

SCREEN(VehicleCustomStressUI) {
    const ui::Box plate = screen.Corner(ui::Corner::TopRight).Plate();
    self.countText = plate.Figure("Cars", "directions_car");
    self.exitButton = plate.Button("Menu", "menu");
}

namespace {

constexpr float SettleSeconds = 0.2f;  // that a new grid has before the frame rate counts

bool HasNoCars() { return Query<On<VehicleInputReader>>(DefaultWorldUtils::EntityManager()).IsEmpty(); }

// A car that a bump has pushed aside arrives all the same.
bool IsOver(const Vec3& first, const Vec3& finish) {
    constexpr float Near = 1, Fallen = -1;  // metres
    return first.z > finish.z - Near || first.y < Fallen;
}

}  // namespace

// The panel

void VehicleCustomStressUI::OnCreate() {
    exitButton->Clicked.Add(this, [this] { OnExitClicked(); });
}

void VehicleCustomStressUI::SetCount(int count) { countText->text = std::to_string(count); }

void VehicleCustomStressUI::TemporalilyDisable(std::function<bool()> condition, float delay) {
    routine_.Stop();
    routine_ = StartRoutine(TemporalilyDisableRoutine(std::move(condition), delay));
}

Routine VehicleCustomStressUI::TemporalilyDisableRoutine(std::function<bool()> condition, float delay) {
    fpsDisplay->Stop();
    co_await EndOfFrame();
    co_await While(condition);
    co_await Seconds(delay);
    fpsDisplay->Enable();
}

void VehicleCustomStressUI::EnableWithDelay(std::function<bool()> condition, float delay) {
    fpsDisplay->ResetWithDelay(delay, /*enableAfterReset=*/false, std::move(condition));
}

// The two ends of the way

ComponentSet SpawnpointRuntimeAuthoring::GetEntityArchetype() const {
    return ComponentSet::Of<SpawnPointSettings, LocalTransform, LocalToWorld>();
}

void SpawnpointRuntimeAuthoring::ConvertInternal(EntityManager& entities, Entity entity) {
    if (!spawnSettings) return;
    const VehicleCustomStressSpawnSettings& grid = *spawnSettings;
    entities.Set(entity, SpawnPointSettings{grid.rows, grid.countPerRow, grid.xOffset, grid.zOffset});
    entities.Set(entity, LocalTransform{Owner().Position()});
    vehicleCustomStressUI->SetCount(grid.Count());
}

void SpawnpointRuntimeAuthoring::InjectConfig(SettingsAsset& config) {
    auto* grid = dynamic_cast<VehicleCustomStressSpawnSettings*>(&config);
    if (!grid) return;
    spawnSettings = grid;
    vehicleCustomStressUI->SetCount(grid->Count());
}

BAKER(FinishPointAuthoring) { baker.Add<FinishPointTag>(baker.Self(Place::Fixed)); }

// The scene

void VehicleCustomStressManager::OnStart() {
    VehiclePhysics::CreateSystems();
    using namespace DefaultWorldUtils;
    CreateAndAddSystemManaged<VehicleLineTracker>()->CustomUI = customStressUI;
    CreateAndAddSystemManaged<VehicleStressSpawner>();
    customStressUI->EnableWithDelay(HasNoCars, SettleSeconds);
    customStressUI->OnExitClicked.Add(this, [] { SceneService::LeaveToMenu(); });
}

void VehicleCustomCameraGroupTracker::OnLateFrame() {
    const World* world = World::FindDefault();
    if (!world) return;  // the scene is about to go
    const EntityManager& entities = world->Entities();
    if (!entities.Has<LocalToWorld>(startLineEntity_)) {
        startLineEntity_ = entities.TrySingleEntity(TypeOf<FirstRowVehicleTag>());
        endLineEntity_ = entities.TrySingleEntity(TypeOf<LastRowVehicleTag>());
        if (startLineEntity_) camera->Cut();
    }
    const auto move = [&](SceneObject& target, Entity car) {
        if (const auto* place = entities.TryGet<LocalToWorld>(car)) target.SetPosition(place->Position);
    };
    move(*startTarget, startLineEntity_);
    move(*endTarget, endLineEntity_);
}

// The race

// It runs before the tracker that wakes it, so the old grid is gone by the next time.
SYSTEM(VehicleStressSpawner).In<StructuralSystemGroup>().First();
SYSTEM(VehicleLineTracker).In<StructuralSystemGroup>();

void VehicleStressSpawner::OnUpdate() {
    Enabled = false;
    const Entity car = Entities().Get<PrefabContainer>(templates_.Snapshot().front()).Entity;
    const SpawnPointSettings grid = Entities().Get<SpawnPointSettings>(grid_.Single());
    const Vec3 start = Entities().Get<LocalTransform>(grid_.Single()).Position;

    std::vector<Entity> cars(static_cast<size_t>(grid.CountPerRow * grid.Rows));
    Entities().Copy(car, cars);
    for (int i = 0; i < std::ssize(cars); ++i) {
        const auto column = static_cast<float>(i / grid.Rows), row = static_cast<float>(i % grid.Rows);
        Entities().Set(cars[i], LocalTransform{start + Vec3(grid.XOffset * column, 0, grid.ZOffset * row)});
        Entities().Set(cars[i], VehicleInputReader{.Throttle = 1});
        Entities().Set(cars[i], SpeedComponent{.CurrentLimit = 30 / KmhPerMps});
    }
    if (cars.empty()) return;
    Entities().Add<LastRowVehicleTag>(cars[0]);
    Entities().Add<FirstRowVehicleTag>(cars[grid.Rows - 1]);
}

void VehicleLineTracker::OnUpdate() {
    const Vec3 first = Entities().Get<LocalTransform>(first_.Single()).Position;
    if (!IsOver(first, Entities().Get<LocalToWorld>(finish_.Single()).Position)) return;
    PoolEntityUtils::DestroyEntity(Entities(), cars_.Snapshot());
    CustomUI->TemporalilyDisable(HasNoCars, SettleSeconds);
    GetWorld().SwitchSystem<VehicleStressSpawner>(true);
}

}  // namespace city
