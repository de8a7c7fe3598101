#pragma once

#include "city/core/ConfigInject.h"
#include "city/core/GeneralSettings.h"
#include "city/core/RuntimeConfig.h"
#include "city/pedestrians/Configs.h"
#include "engine/scene/Injection.h"
#include "engine/scene/SerializableDictionary.h"

namespace city {

class PedestrianSkins;

// What pedestrians are like. A Vec2 holds the least and the most.
class PedestrianSettingsConfig : public SettingsAsset {
public:
    NpcSkinType pedestrianSkinType = NpcSkinType::RigShowOnlyInView;
    NpcRigType pedestrianRigType = NpcRigType::HybridLegacy;
    PedestrianEntityType pedestrianEntityType = PedestrianEntityType::NoPhysics;
    Vec2 walkingSpeed{1.3f, 1.5f};
    Vec2 runningSpeed{2.8f, 3.2f};
    float rotationSpeed = 4;
    float achieveDistance = 1;
    bool ignorePreviousDst = true;
    float colliderRadius = 0.3f;
    int health = 1;
    float talkingPedestrianSpawnChance = 0.04f;
    Vec2 minMaxTalkTime{10, 50};
    ObstacleAvoidanceType obstacleAvoidanceType = ObstacleAvoidanceType::LocalAvoidance;
    NpcNavigationType pedestrianNavigationType = NpcNavigationType::Temp;
    CollisionType pedestrianCollisionType = CollisionType::Calculate;
    bool lerpRotation = true;
    bool lerpRotationInView = true;
    bool hasRagdoll = true;
    city::RagdollType ragdollType = city::RagdollType::Default;

    // These hold only for what the rig allows.
    bool HybridSkin() const { return HasLegacySkin(pedestrianRigType); }
    bool GPUHybridSkin() const { return HybridSkin() && HasGPUSkin(pedestrianRigType); }
    NpcSkinType PedestrianSkinType() const { return GPUHybridSkin() ? NpcSkinType::RigShowOnlyInView : pedestrianSkinType; }
    bool HasRig() const { return PedestrianSkinType() != NpcSkinType::NoSkin; }
    bool CustomRagdollAvailable() const { return hasRagdoll && HybridSkin(); }
    city::RagdollType RagdollType() const { return CustomRagdollAvailable() ? ragdollType : city::RagdollType::Default; }
    bool NavMeshNavigationEnabled() const { return obstacleAvoidanceType == ObstacleAvoidanceType::CalcNavPath; }

    PedestrianSettings CreateSettings(bool healthSupport, int skinCount) const;
    MiscConversionSettings CreateConversionSettings() const;
};

// How many there are.
class PedestrianSpawnerConfig : public SettingsAsset {
public:
    int minPedestrianCount = 1000;
    float maxPedestrianPerNode = 0;
    int poolSize = 500;
    int ragdollPoolSize = 25;
    Vec2 minMaxSpawnDelay{2, 6};
};

// Their templates, each with a PedestrianAuthoring.
class PedestrianPrefabEntityData : public SettingsAsset {
public:
    SerializableObjectDictionary<PedestrianEntityType, SceneObject> pedestrianEntityPrefabData;
};

// The pedestrian settings of a scene. It makes all records that come from its assets; UpdateConfig makes them anew while the
// game runs, and gives those who walk already their new speeds, health and radius. An asset that is missing counts as one with
// its defaults.
class PedestrianSpawnerConfigHolder : public RuntimeEntityConfig, public IConfigInject, public Installer {
public:
    Ref<PedestrianSpawnerConfig> pedestrianSpawnerConfig;
    Ref<PedestrianSettingsConfig> pedestrianSettingsConfig;
    Ref<PedestrianPrefabEntityData> pedestrianPrefabEntityData;
    Ref<PedestrianSkins> pedestrianSkins;

    void Construct(GeneralSettingDataSimulation& settings) { generalSettings_ = settings; }
    void InstallBindings(Services& services) override;  // itself, and who knows the skins of the rigs in force
    void InjectConfig(SettingsAsset& config) override;  // in place of the spawner's; an asset of another type is ignored

    SceneObject* GetPrefab() const;  // null, after an error in the log, when there is none of the type in force
    void Bake(Baker& baker) override;

protected:
    void ConvertInternal(EntityManager& entities, Entity entity) override;
    void OnConfigUpdatedInternal() override;

private:
    int SkinCount() const;

    Ref<GeneralSettingDataSimulation> generalSettings_;
};

}  // namespace city
