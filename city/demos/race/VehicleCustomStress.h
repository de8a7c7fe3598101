#pragma once

#include "city/core/ConfigInject.h"
#include "city/core/RuntimeConfig.h"
#include "city/demos/cars/VehicleCollectionBakerRef.h"
#include "city/vehicles/Components.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/Event.h"

#include <functional>

namespace engine {
class VirtualCamera;
}
namespace engine::ui {
class Button;
class Label;
}  // namespace engine::ui

// The race: a grid of equal cars drives straight ahead at full throttle, again and again. It measures what many cars with
// physics cost.
namespace city {

class FPSDisplay;

// The grid. Cars that are nearer to each other than its ranges allow would begin inside each other.
class VehicleCustomStressSpawnSettings : public SettingsAsset {
public:
    int rows = 10;  // along the way
    int countPerRow = 50;
    float xOffset = 2;
    float zOffset = 5;

    int Count() const { return rows * countPerRow; }
};

// --- entities ---

// The grid once more, on the entity that stands where its last car does. The others stand to its right and ahead of it.
struct SpawnPointSettings {
    int Rows = 0;
    int CountPerRow = 0;
    float XOffset = 0;
    float ZOffset = 0;
};
struct FinishPointTag {};
// The two at the left end of the grid. In a single row they are the same car.
struct FirstRowVehicleTag {};
struct LastRowVehicleTag {};

// --- scene objects ---

// The panel: the frame rate, the number of cars, and the way out.
class VehicleCustomStressUI : public Component {
public:
    Ref<FPSDisplay> fpsDisplay;
    Ref<ui::Label> countText;
    Ref<ui::Button> exitButton;
    Event<> OnExitClicked;

    void SetCount(int count);
    // The frame rate is not counted from now on until the condition has ended and so many seconds have passed.
    void TemporalilyDisable(std::function<bool()> condition, float delay);
    // It begins anew once the condition has ended and so many seconds have passed.
    void EnableWithDelay(std::function<bool()> condition, float delay);

    void OnCreate() override;
    void OnDestroy() override { routine_.Stop(); }

private:
    Routine TemporalilyDisableRoutine(std::function<bool()> condition, float delay);
    RoutineHandle routine_;
};

// Where the grid begins.
class SpawnpointRuntimeAuthoring : public RuntimeEntityConfig, public IConfigInject {
public:
    Ref<VehicleCustomStressUI> vehicleCustomStressUI;
    Ref<VehicleCustomStressSpawnSettings> spawnSettings;

    void InjectConfig(SettingsAsset& config) override;
    ComponentSet GetEntityArchetype() const override;

protected:
    void ConvertInternal(EntityManager& entities, Entity entity) override;
};

// The cars have arrived when the first one is level with it.
class FinishPointAuthoring : public Component {};

// Moves two objects along with the first and the last car, for the camera.
class VehicleCustomCameraGroupTracker : public Component {
public:
    Ref<SceneObject> startTarget, endTarget;
    Ref<VirtualCamera> camera;  // it goes back to the start with a new grid, without a flight

    void OnLateFrame() override;

private:
    Entity startLineEntity_, endLineEntity_;
};

// Creates the systems of the scene, and leaves it.
class VehicleCustomStressManager : public Component {
public:
    Ref<VehicleCustomStressUI> customStressUI;

    void OnStart() override;
};

// --- systems ---

// Makes a grid of the first car that the scene has, and sleeps until it is switched on again.
struct VehicleStressSpawner : System {
    Query<const PrefabContainer> templates_{Required};
    Query<const SpawnPointSettings, const LocalTransform> grid_{Required};

    void OnUpdate() override;
};

// Takes the grid back when the race is over.
struct VehicleLineTracker : System {
    Ref<VehicleCustomStressUI> CustomUI;

    Query<const LocalTransform, On<FirstRowVehicleTag>> first_{Required};
    Query<const LocalToWorld, On<FinishPointTag>> finish_{Required};
    Query<On<VehicleInputReader>> cars_;

    void OnUpdate() override;
};

}  // namespace city
