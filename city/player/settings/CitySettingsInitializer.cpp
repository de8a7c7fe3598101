/*
 * Turns the player's settings asset into a running setup: it bakes the simulation part, publishes
 * the targeting values and creates the combat systems that the settings ask for. A table pairs
 * each system with a condition on the settings, and Initialize runs through it once the settings
 * are applied. InjectConfig can replace the asset, so it has to come before Initialize and
 * InstallBindings for the replacement to count there.
 */
#include "city/player/CitySettingsInitializer.h"

#include "city/core/SystemTable.h"
#include "city/pedestrians/Configs.h"
#include "city/run/CityBuilder.h"
#include "city/run/HybridWorld.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city {

// Names are enough here, since these types serve only as template arguments below.
struct BulletHashMapSystem;
struct BulletLifeTimeSystem;
struct BulletMovementSystem;
struct BulletRaycastSystem;
struct CarHealthSystem;
struct CarImpulseExplodeNoPhysicsSystem;
struct CarImpulseExplodeSystem;
struct HealthNoRagdollSystem;
struct HealthWithRagdollSystem;
struct NpcBulletCollisionSystem;
struct NpcHashMapSystem;
struct NpcProcessHitReactionSystem;
struct NpcRagdollSystem;
struct TrafficBulletCollisionSystem;

COMPONENT(CitySettingsInitializer) {
    field("inputSettingsProvider", &CitySettingsInitializer::inputSettingsProvider);
    field("settings", &CitySettingsInitializer::settings);
}
BAKER(CitySettingsInitializer) {
    // With no asset assigned nothing is baked, and the error is left to Initialize.
    if (authoring.settings) CitySettingsInitializerRoot::BakeSimulation(baker, *authoring.settings);
}

namespace {

using Row = SystemRow<GeneralSettingData>;

constexpr auto HasHealth = [](const GeneralSettingData& on) { return on.healthSystemSupport; };
// Decides between the two ways bullets hit. The raycast row negates it, so the raycast never runs
// beside the movement and collision systems.
constexpr auto CalculatesHits = [](const GeneralSettingData& on) {
    return on.BulletSupport() && on.bulletCollisionType == BulletCollisionType::CalculateCollision;
};

// With bullets on and CalculateCollision chosen, five bullet rows apply: lifetime, movement, hash
// map and the two collision systems. With the other choice only lifetime and raycast do. The
// health rows depend on healthSystemSupport and not on bullets. A new bullet system has to go
// under the right condition, or hits may be worked out twice or not at all.
constexpr Row combatSystems[] = {
    Row::When<BulletLifeTimeSystem>([](auto& on) { return on.BulletSupport(); }),
    Row::When<BulletRaycastSystem>([](auto& on) { return on.BulletSupport() && !CalculatesHits(on); }),
    Row::When<BulletMovementSystem>(CalculatesHits),
    Row::When<BulletHashMapSystem>(CalculatesHits),
    Row::When<TrafficBulletCollisionSystem>(CalculatesHits),
    Row::When<NpcBulletCollisionSystem>(CalculatesHits),

    Row::When<CarHealthSystem>([](auto& on) { return on.healthSystemSupport; }, /*ignoreDuplicate=*/true),
    Row::When<CarImpulseExplodeSystem>([](auto& on) { return on.CarsExplode(); },
                                       /*ignoreDuplicate=*/true),
    Row::When<CarImpulseExplodeNoPhysicsSystem>([](auto& on) { return on.CarsExplode(); },
                                                /*ignoreDuplicate=*/true),
    Row::When<HealthWithRagdollSystem>(HasHealth, /*ignoreDuplicate=*/true),
    Row::When<HealthNoRagdollSystem>(HasHealth, /*ignoreDuplicate=*/true),
    Row::When<NpcRagdollSystem>(HasHealth, /*ignoreDuplicate=*/true),
    Row::When<NpcProcessHitReactionSystem>(HasHealth),
};

// Bullets find people by it, also in a city without pedestrians.
void CreateHashOfPeople() {
    // There are three outcomes: no config logs an error, a config with HashEnabled off creates
    // nothing and says nothing, and one with it on adds the system.
    NpcCommonConfigReference people;
    if (!DefaultWorldUtils::TryToGetConfig(people))
        Log::Error("CitySettingsInitializer. Bullets pass through people. Add an NpcCommonConfigAuthoring to the scene");
    else if (people.Config->HashEnabled)
        DefaultWorldUtils::CreateAndAddSystemUnmanaged<NpcHashMapSystem>(/*ignoreDuplicate=*/true);
}

}  // namespace

bool CitySettingsInitializer::HasPlayer(const CityBuilder& city) { return city.Find<CitySettingsInitializer>() != nullptr; }

void CitySettingsInitializer::Initialize() {
    if (!settings) {
        Log::Error("CitySettingsInitializer {}. No settings are assigned", Name());
        return;
    }
    ApplySimulation(*settings);
    // The targeting values are worked out at this call from the settings and the input in use, so
    // later edits to the asset don't reach this record by themselves.
    Publish(PlayerTargetSettingsReference{MakeRecord(settings->GetPlayerTargetSettings(InputSettings()))});
    CreateSystems(combatSystems, *settings);
    if (settings->BulletSupport()) CreateHashOfPeople();
}

void CitySettingsInitializer::InjectConfig(SettingsAsset& config) {
    SetSettings(&config);
    // The settings are tested again after being set, and a HybridWorld on the stage then puts its
    // own version in place of the given asset.
    if (settings && GetStage().FindFirst<HybridWorld>()) SetSettings(&HybridWorld::SettingsFrom(*settings));
}

void CitySettingsInitializer::InstallBindings(Services& services) {
    services.Bind<CitySettingsInitializer>(*this);
    // One asset is bound under two types, so code that needs only the simulation part can ask for
    // that alone. The input provider must be assigned by now, because it is dereferenced below.
    services.Bind<GeneralSettingData>(settings);
    services.Bind<GeneralSettingDataSimulation>(settings);
    services.Bind<IInputSettings>(inputSettingsProvider->GetInputSettings());
}

}  // namespace city
