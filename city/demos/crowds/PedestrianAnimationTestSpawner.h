#pragma once

#include "city/core/ConfigInject.h"
#include "engine/base/Random.h"
#include "engine/entities/Component.h"
#include "engine/scene/Event.h"

#include <span>
#include <string_view>
#include <vector>

namespace engine::ui {
class Button;
}

// A field of people, to compare what the two ways of drawing a crowd cost.
namespace city {

class AnimationStressView;
class FPSDisplay;
class PedestrianSkins;
class PedestrianTestAnimationSpawnerConfig;

// Its people stand in rows that begin in front, where the spawner's place is.
class PedestrianAnimationTestSpawner : public Component, public IConfigInject {
public:
    enum class NpcRigType : int32_t { HybridLegacy, PureGPU };  // scene objects with bones; entities with a crowd skin
    enum class PedestrianAnimationType : int32_t { Idle, Walking, Running };

    Ref<AnimationStressView> animationStressView;
    Ref<PedestrianSkins> pedestrianSkins;
    Ref<FPSDisplay> fpsDisplay;   // may be missing
    Ref<SceneObject> spawnPoint;  // none: the origin
    Ref<PedestrianTestAnimationSpawnerConfig> pedestrianTestAnimationSpawnerConfig;

    int SpawnCount() const;  // these three for the rig type of the settings
    int MaxCount() const;
    int SkinCount() const;
    int CurrentCount() const { return static_cast<int>(hybridEntities_.size() + pureEntities_.size()); }

    void InjectConfig(SettingsAsset& config) override;
    void Spawn() { Spawn(0, SpawnCount()); }
    void Spawn(int startIndex, int spawnCount);
    void CleanScene() { CleanScene(CurrentCount()); }
    void CleanScene(int cleanCount);  // the newest go first
    void Respawn();

    void OnStart() override;
    void OnDestroy() override { CleanScene(); }

private:
    struct Place {
        int Skin;
        Vec3 Position;
    };
    std::vector<Place> Places(int startIndex, int spawnCount);
    void SpawnEntities(const std::vector<Place>& places);
    void SpawnRigs(const std::vector<Place>& places);
    void ListenToView();
    void Update();

    // Oldest first. Only one of them has people.
    std::vector<Ref<SceneObject>> hybridEntities_;
    std::vector<Entity> pureEntities_;
    int sliderCount_ = 0;
    RandomGenerator random_ = RandomGenerator::FromIndex(1);
};

std::span<const std::string_view> ChoicesOf(PedestrianAnimationTestSpawner::NpcRigType);  // in the words of a player

class PedestrianTestAnimationSpawnerConfig : public SettingsAsset {
public:
    using Spawner = PedestrianAnimationTestSpawner;

    Spawner::NpcRigType npcRigType = Spawner::NpcRigType::HybridLegacy;
    int spawnCountHybrid = 1000;
    int spawnCountGPU = 100000;
    int spawnCountMaxHybrid = 10000;
    int spawnCountMaxGPU = 200000;
    bool randomizeSkin = true;
    int objectInRowCount = 30;
    float spawnOffset = 1;
    Spawner::PedestrianAnimationType animationType = Spawner::PedestrianAnimationType::Idle;

    bool HybridSkin() const { return npcRigType == Spawner::NpcRigType::HybridLegacy; }
    bool GPUSkin() const { return npcRigType == Spawner::NpcRigType::PureGPU; }
};

class ConfigBoolValueUIItem;
class ConfigEnumValueUIItem;
class ConfigSliderValueUIItem;

class AnimationStressView : public Component {
public:
    Ref<ConfigEnumValueUIItem> configEnumValueItem;
    Ref<ConfigSliderValueUIItem> configSliderValueItem;
    Ref<ConfigBoolValueUIItem> configBoolValueUIItem;
    Ref<ui::Button> updateButton, exitButton;

    Event<PedestrianAnimationTestSpawner::NpcRigType> OnNpcTypeChanged;
    Event<int> OnCountChanged;
    Event<bool> OnRandomizeChanged;
    Event<> OnUpdateClick, OnExitClick;

    void SetInteractableState(bool isInteractable);
    void Initialize(PedestrianAnimationTestSpawner::NpcRigType rigType);
    void Initialize(int count, int maxValue);
    void Initialize(bool randomize);

    void OnCreate() override;
};

}  // namespace city
