/*
 * Describes the assets that say how pedestrians look, move and spawn, and brings their values into
 * the entity world. The holder refers to these assets and binds the skins as services. While
 * baking, it picks the template that pedestrians are copied from; ConvertInternal then writes the
 * settings as records on an entity. Missing settings assets are replaced by default ones, so the
 * records are made in either case. A spawner config can be exchanged later through InjectConfig,
 * and OnConfigUpdatedInternal passes changed settings on to the entities of the default world.
 */
#include "city/pedestrians/PedestrianSpawnerConfigHolder.h"

#include "city/core/CitySettingsInitializer.h"
#include "city/crowd/PedestrianSkins.h"
#include "city/pedestrians/PedestrianInitUtils.h"
#include "city/utility/EnumMembers.h"
#include "engine/base/Log.h"
#include "engine/entities/World.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace city {

ASSET(PedestrianSettingsConfig) {
    using T = PedestrianSettingsConfig;
    field("pedestrianSkinType", &T::pedestrianSkinType)
        .Help("When people are shown. Without a skin they neither sit, talk, fear, drive nor ride");
    field("pedestrianRigType", &T::pedestrianRigType).Help("What shows them: a crowd skin, a rig of scene objects, or both");
    field("pedestrianEntityType", &T::pedestrianEntityType).Help("Which template they are copies of: with a body or without");
    field("walkingSpeed", &T::walkingSpeed).Range(0, 10).Unit("m/s");
    field("runningSpeed", &T::runningSpeed).Range(0, 20).Unit("m/s");
    field("rotationSpeed", &T::rotationSpeed).Range(0.1, 20);
    field("achieveDistance", &T::achieveDistance).Range(0.1, 10).Unit("m").Help("At which a node counts as reached");
    field("ignorePreviousDst", &T::ignorePreviousDst).Help("Nobody turns back while there is another way");
    field("colliderRadius", &T::colliderRadius).Range(0.01, 2).Unit("m");
    field("health", &T::health).Range(1, 100'000);
    field("talkingPedestrianSpawnChance", &T::talkingPedestrianSpawnChance).Range(0, 1).Help("Of a group in place of one");
    field("minMaxTalkTime", &T::minMaxTalkTime).Range(0, 1000).Unit("s");
    field("obstacleAvoidanceType", &T::obstacleAvoidanceType)
        .Help("How they get round a car. Crowd navigation: they stand until code from outside moves them");
    // Offered only while NavMeshNavigationEnabled holds, so the field depends on a method here and
    // not on one other field.
    field("pedestrianNavigationType", &T::pedestrianNavigationType)
        .ShowIf(&T::NavMeshNavigationEnabled)
        .Help("Temp: only the way round a car is planned; Persist: every leg");
    field("pedestrianCollisionType", &T::pedestrianCollisionType)
        .Help("Unless it is Disabled, physics finds the cars that touch a body, and the others are calculated");
    field("lerpRotation", &T::lerpRotation).Help("They turn smoothly");
    field("lerpRotationInView", &T::lerpRotationInView).ShowIf("lerpRotation").Help("... but only in view");
    field("hasRagdoll", &T::hasRagdoll).Help("Who dies falls as a body");
    field("ragdollType", &T::ragdollType)
        .ShowIf(&T::CustomRagdollAvailable)
        .Help("Custom: their own rig falls, if it has an INpcHitReaction");
}

ASSET(PedestrianSpawnerConfig) {
    using T = PedestrianSpawnerConfig;
    field("minPedestrianCount", &T::minPedestrianCount).Range(0, 100'000).Help("How many people the city keeps");
    field("maxPedestrianPerNode", &T::maxPedestrianPerNode)
        .Range(0, 100)
        .Help("... but never more than this for each node that is loaded; 0: no matter");
    field("poolSize", &T::poolSize).Range(0, 10'000).Help("Rigs of each skin that are made in advance");
    field("ragdollPoolSize", &T::ragdollPoolSize).Range(0, 1000).Help("The same for ragdolls");
    field("minMaxSpawnDelay", &T::minMaxSpawnDelay).Range(0, 200).Unit("s").Help("Until those who are missing appear");
}

ASSET(PedestrianPrefabEntityData) {
    field("pedestrianEntityPrefabData", &PedestrianPrefabEntityData::pedestrianEntityPrefabData);
}

COMPONENT(PedestrianSpawnerConfigHolder) {
    using T = PedestrianSpawnerConfigHolder;
    field("pedestrianSpawnerConfig", &T::pedestrianSpawnerConfig);
    field("pedestrianSettingsConfig", &T::pedestrianSettingsConfig);
    field("pedestrianPrefabEntityData", &T::pedestrianPrefabEntityData);
    field("pedestrianSkins", &T::pedestrianSkins);
    field.Inject<&T::Construct>();
}

PedestrianSettings PedestrianSettingsConfig::CreateSettings(bool healthSupport, int skinCount) const {
    // Of each speed pair x is the minimum and y the maximum. Health becomes 0 without health
    // support, whatever the asset says. MaxSkinIndex receives the count as it is: 12 for 12 skins,
    // and 0 if there are none.
    return {.MinWalkingSpeed = walkingSpeed.x,
            .MaxWalkingSpeed = walkingSpeed.y,
            .MinRunningSpeed = runningSpeed.x,
            .MaxRunningSpeed = runningSpeed.y,
            .RotationSpeed = rotationSpeed,
            .ColliderRadius = colliderRadius,
            .Health = healthSupport ? health : 0,
            .NavigationType = pedestrianNavigationType,
            .SkinType = PedestrianSkinType(),
            .EntityType = pedestrianEntityType,
            .RigType = pedestrianRigType,
            .HasRig = HasRig(),
            .LerpRotation = lerpRotation,
            .LerpRotationInView = lerpRotationInView,
            .MaxSkinIndex = skinCount};
}

MiscConversionSettings PedestrianSettingsConfig::CreateConversionSettings() const {
    // Skin type and rig come from the same methods as in CreateSettings, so that the two records
    // agree. Reading the fields directly in just one of them could make them differ.
    return {.PedestrianSkinType = PedestrianSkinType(),
            .PedestrianColliderRadius = colliderRadius,
            .HasRig = HasRig(),
            .PedestrianRigType = pedestrianRigType,
            .EntityType = pedestrianEntityType,
            .PedestrianNavigationType = pedestrianNavigationType,
            .ObstacleAvoidanceType = obstacleAvoidanceType,
            .CollisionType = pedestrianCollisionType,
            .HasRagdoll = hasRagdoll,
            .RagdollType = RagdollType()};
}

int PedestrianSpawnerConfigHolder::SkinCount() const {
    // Either the skins or their rig factory may be missing; both cases give 0.
    const PedestrianSkinFactory* skins = pedestrianSkins ? pedestrianSkins->Rigs() : nullptr;
    return skins ? skins->SkinCount() : 0;
}

void PedestrianSpawnerConfigHolder::InstallBindings(Services& services) {
    // Bound before the check for skins, so the holder can be found as a service even if it has
    // none. The two providers below are then not bound here.
    services.Bind<PedestrianSpawnerConfigHolder>(*this);
    if (!pedestrianSkins) return;
    // Generic because the two factories are of different types. One object serves both interfaces,
    // so that ragdolls and skin data come from the same set of skins.
    const auto bind = [&](auto* factory) {
        services.Bind<IPedestrianRagdollPrefabProvider>(Ref(factory));
        services.Bind<IPedestrianSkinInfoProvider>(Ref(factory));
    };
    // The crowd skins are used only if there is a settings asset and its rig type includes a GPU
    // skin. Without the asset the rigs are bound.
    if (pedestrianSettingsConfig && HasGPUSkin(pedestrianSettingsConfig->pedestrianRigType))
        bind(pedestrianSkins->CrowdSkins());
    else bind(pedestrianSkins->Rigs());
}

void PedestrianSpawnerConfigHolder::InjectConfig(SettingsAsset& config) {
    // Settings of other kinds may be passed in as well; they fail the cast and change nothing.
    auto* spawner = dynamic_cast<PedestrianSpawnerConfig*>(&config);
    if (!spawner) return;
    pedestrianSpawnerConfig = spawner;
    // Once initialized, the values have to be created anew to take in the new config. Before that
    // it is enough to keep the pointer.
    if (IsInitialized) Create();
}

SceneObject* PedestrianSpawnerConfigHolder::GetPrefab() const {
    // Baking comes before the services are handed out.
    const auto* initializer = GetStage().FindFirst<CitySettingsInitializerRoot>();
    // Searched for in the stage, as the injected settings cannot be relied on yet. Either step may
    // find nothing, which leaves world null.
    const auto* world = initializer ? initializer->GetSettings<GeneralSettingDataCore>() : nullptr;
    // The type of the asset counts if physics is on or if no general settings were found. Without
    // the asset, or with physics turned off, the template without physics is taken, so nobody gets
    // a body that the world does not simulate.
    const PedestrianEntityType type = pedestrianSettingsConfig && (!world || world->PellowPhysics())
                                          ? pedestrianSettingsConfig->pedestrianEntityType
                                          : PedestrianEntityType::NoPhysics;
    Ref<SceneObject> prefab;
    // If there is no data, or no entry for the type, prefab stays null. That is logged and null is
    // returned; no other type is tried in its place.
    if (pedestrianPrefabEntityData) pedestrianPrefabEntityData->pedestrianEntityPrefabData.TryGetValue(type, prefab);
    if (!prefab)
        Log::Error("PedestrianEntityPrefabAuthoring. PedestrianEntityType {0} not found!", EnumExtension::GetName(type));
    return prefab.Get();
}

void PedestrianSpawnerConfigHolder::Bake(Baker& baker) {
    const Entity prefab = baker.Of(GetPrefab());
    // Which template was chosen is settled in GetPrefab; the component holds only its entity.
    baker.Add(baker.Extra(), PedestrianEntityPrefabComponent{prefab});
}

void PedestrianSpawnerConfigHolder::ConvertInternal(EntityManager& entities, Entity entity) {
    // Stand in for assets that are not assigned. They live only until this method returns, so the
    // records below have to be built from copied values, never from references to these two.
    const PedestrianSettingsConfig defaultPeople;
    const PedestrianSpawnerConfig defaultSpawner;
    const PedestrianSettingsConfig& people = pedestrianSettingsConfig ? *pedestrianSettingsConfig : defaultPeople;
    const PedestrianSpawnerConfig& spawner = pedestrianSpawnerConfig ? *pedestrianSpawnerConfig : defaultSpawner;
    // Missing general settings count as no health support, which makes the stored health 0.
    const bool healthSupport = generalSettings_ && generalSettings_->healthSystemSupport;

    entities.Add(entity, PedestrianSettingsReference{MakeRecord(people.CreateSettings(healthSupport, SkinCount()))});
    entities.Add(entity, MiscConversionSettingsReference{MakeRecord(people.CreateConversionSettings())});
    // Stored squared so that it can be compared with a squared distance, without a root: 1.5 m
    // becomes 2.25.
    entities.Add(entity, DestinationConfigReference{MakeRecord(DestinationConfig{
                             .AchieveDistanceSQ = people.achieveDistance * people.achieveDistance,
                             .IgnorePreviousDst = people.ignorePreviousDst,
                         })});
    entities.Add(entity, TalkSpawnSettingsReference{MakeRecord(TalkSpawnSettings{
                             .TalkingPedestrianSpawnChance = people.talkingPedestrianSpawnChance,
                             .MinTalkTime = people.minMaxTalkTime.x,
                             .MaxTalkTime = people.minMaxTalkTime.y,
                         })});
    // The delay is split like the talk time above, x into the minimum and y into the maximum.
    entities.Add(entity, PedestrianSpawnSettingsReference{MakeRecord(PedestrianSpawnSettings{
                             .MinPedestrianCount = spawner.minPedestrianCount,
                             .MaxPedestrianPerNode = spawner.maxPedestrianPerNode,
                             .MinSpawnDelay = spawner.minMaxSpawnDelay.x,
                             .MaxSpawnDelay = spawner.minMaxSpawnDelay.y,
                         })});
}

void PedestrianSpawnerConfigHolder::OnConfigUpdatedInternal() {
    EntityManager& entities = World::Default().Entities();
    // Reads the record that ConvertInternal adds, so the config entity must have been converted
    // before this is called. The values come from that record and not from the asset, which means
    // an edit has to reach the record first.
    const RecordRef<PedestrianSettings> settings = entities.Get<PedestrianSettingsReference>(ConfigEntity).Config;
    PedestrianInitUtils::Refresh(entities, *settings);
}

}  // namespace city
