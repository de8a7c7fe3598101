#pragma once

#include "city/demos/cars/VehicleCollectionBakerRef.h"
#include "city/player/MotionInputs.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/scene/Event.h"

namespace engine {
class OrbitCamera;
}

// The test track: one sprung car, all models, and a place to start at for each obstacle.
namespace city {

class VehicleCustomSceneSettings : public SettingsAsset {
public:
    VehicleOwnerType spawnType = VehicleOwnerType::Traffic;  // whose cars there are
};

// The car that is driven: one that stands in the scene, or else a copy of one of its templates.
class VehicleCustomSpawner : public Component {
public:
    Ref<VehicleCustomSceneSettings> vehicleCustomSceneSettings;
    std::vector<Ref<SceneObject>> spawnpoints;

    Event<bool> OnSpawned;  // once, after the first car; true for one of the scene

    Entity SpawnedEntity() const { return spawnedEntity_; }
    void SpawnNext(int direction);  // to another place; 0 puts the car back
    void SpawnNextVehicle();

    void OnStart() override;
    void OnFrame() override;

private:
    std::vector<Entity> Templates() const;
    void InitialSpawn();
    void TakeOver(Entity car);
    void Spawn(int index);
    void SetPosition(int index);
    void PutLooseThingsBack();

    std::vector<std::pair<Entity, LocalTransform>> looseThings_;  // such as crates, as they stood at first
    Entity spawnedEntity_;
    int currentIndex_ = 0;       // of the place
    int vehicleModelIndex_ = 0;  // among the templates
    bool spawned_ = false;
};

// Lets its target follow the player's car, for the camera.
class VehicleControl : public Component {
public:
    Ref<SceneObject> target;
    Ref<OrbitCamera> camera;  // stands further off behind a larger car; may be missing

    void OnFrame() override;

private:
    void MakeRoomFor(const Vec3& size);
    Entity trackedEntity_;
};

// Keys drive, and dragging the mouse or a pad's right stick turns the view.
class OrbitalPcInput final : public PcCarMotionInputBase {
public:
    // As far as the mouse has been dragged: 1 for 1000 pixels. x to the right, z upwards.
    Vec3 FireInput() const override;
    void Tick();  // in each frame

private:
    std::optional<Vec2> startPos_;  // while the button is down
};

// Turns a camera around the car.
class VehicleOrbitalCamera : public Component {
public:
    Ref<OrbitCamera> cam;
    float speedX = 200;        // degrees a second, at an input of 1
    float speedY = 5;          // shares of the way from the bottom to the top
    bool swingsBehind = true;  // the car, while nobody turns it

    void Initialize(const ICarMotionInput& input) { input_ = &input; }
    void OnFrame() override;

private:
    const ICarMotionInput* input_ = nullptr;
    float sinceTurn_ = 0;  // seconds
};

// Gives the player's car and the camera the input of this machine.
class TestSceneInputBootstrap : public Component {
public:
    Ref<InputManager> inputManager;
    Ref<VehicleOrbitalCamera> vehicleOrbitalCamera;
    bool forceMobile = false;  // the controls on the screen, as on a phone

    bool IsMobile() const { return InputSettingsProvider::IsMobilePlatform() || forceMobile; }
    void OnStart() override;
    void OnFrame() override;
    void OnDestroy() override;

private:
    std::unique_ptr<ICarMotionInput> input_;
    OrbitalPcInput* pcInput_ = nullptr;  // the same, with keys and mouse
};

}  // namespace city
