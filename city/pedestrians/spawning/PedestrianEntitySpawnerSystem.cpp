/*
 * Keeps the number of pedestrians up to a target that is capped by how many the nodes can hold.
 * Launch fills the city at once from all living nodes, and OnUpdate later replaces whoever is
 * missing, after a random delay and from the nodes that the culling state permits. Both paths meet
 * in SpawnAt, which hands the nodes and the count to a SpawnBatch. They share the time of the next
 * spawn, which is planned anew with each refill.
 */
#include "city/pedestrians/PedestrianEntitySpawnerSystem.h"

#include "city/core/EntityPools.h"
#include "city/core/GeneralSettings.h"
#include "city/core/Groups.h"
#include "city/graph/Configs.h"
#include "city/pedestrians/PedestrianFigures.h"
#include "city/pedestrians/spawning/SpawnBatch.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"

namespace city {

SYSTEM(PedestrianEntitySpawnerSystem).In<SpawnerGroup>().WithWorld();

// Without spawn settings, or with ForceDisable, nobody is made and Enabled is left alone, but the
// system still reports itself initialized.
void PedestrianEntitySpawnerSystem::Launch() {
    if (const auto* reference = Entities().TrySingle<PedestrianSpawnSettingsReference>(); reference && !ForceDisable) {
        // A copy, so the values do not hang on the singleton's storage while entities are added
        // below.
        const PedestrianSpawnSettings settings = *reference->Config;
        if (const int most = MostPeople(settings); most > 0 && most < settings.MinPedestrianCount) {
            Log::Warning("{}. Only {} of the {} people fit", Name(), most, settings.MinPedestrianCount);
            Entities().Add(Self(), FullPavements{most, settings.MinPedestrianCount});
        }
        // A buffer of its own, played right here, so the first people exist when Launch returns;
        // WaitForPedestrianCommand counts on that.
        CommandBuffer commands(Entities(), Name());
        SpawnAt(livingNodes_.Snapshot(), commands, CountMissing(settings), {});
        commands.Play();
        PlanNextSpawn(settings);
        Enabled = InitialSpawned = true;
    }
    IsInitialized = true;
    OnInitialized();
}

void PedestrianEntitySpawnerSystem::OnUpdate() {
    if (ForceSpawnCount <= 0 && Time().Elapsed <= nextSpawnTime_) return;
    // A forced count skips both the delay and the cap of MostPeople, and the exchange uses it up,
    // so it acts once.
    const int count = ForceSpawnCount > 0 ? std::exchange(ForceSpawnCount, 0) : CountMissing(*settings_);
    // Returning before the next spawn is planned leaves the delay expired, so the count is taken
    // again on each update and the first gap is filled at once.
    if (count == 0) return;
    PlanNextSpawn(*settings_);
    Spawn(count);
}

void PedestrianEntitySpawnerSystem::Spawn(int count, Entity startNode) {
    SpawnAt(PermittedNodes(), GetCommandBuffer(), count, startNode);
}

void PedestrianEntitySpawnerSystem::Clear() {
    // Pedestrians whose PooledEventTag is already on are left out, so they are not handed to the
    // pool twice.
    const Query<On<PedestrianMovementSettings, PoolableTag>, Off<PooledEventTag>> everybody(Entities());
    PoolEntityUtils::DestroyEntity(Entities(), everybody.Snapshot());
}

void PedestrianEntitySpawnerSystem::SpawnAt(std::vector<Entity> nodes, CommandBuffer& commands, int count, Entity startNode) {
    const auto* prefab = Entities().TrySingle<PedestrianEntityPrefabComponent>();
    const auto* people = Entities().TrySingle<PedestrianSettingsReference>();
    if (count < 1 || ForceDisable || !prefab || !prefab->PrefabEntity || !people) return;

    SpawnBatch batch(Entities(), commands, prefab->PrefabEntity, *people->Config, std::move(nodes));
    // Without the systems of talking, a talk would never end.
    const auto* features = Entities().TrySingle<PedestrianGeneralSettingsReference>();
    const auto* talk = Entities().TrySingle<TalkSpawnSettingsReference>();
    if (talk && features && features->Config->TalkingSupport && people->Config->HasRig)
        batch.AllowGroups(*talk->Config, Time().Elapsed);
    batch.Add(count, startNode);
}

std::vector<Entity> PedestrianEntitySpawnerSystem::PermittedNodes() const {
    const auto* config = Entities().TrySingle<CitySpawnConfigReference>();
    const auto* culling = Entities().TrySingle<CullSystemConfigReference>();
    const CullState state = config ? config->Config->PedestrianSpawnStateNode : CullState::CloseToCamera;
    // Without culling everything counts as in view.
    if (state == CullState::InViewOfCamera || (culling && !culling->Config->HasCull)) return livingNodes_.Snapshot();
    return state == CullState::PreInitInCamera ? preInitNodes_.Snapshot() : closeNodes_.Snapshot();
}

// A limit per node of zero or less means no limit. With 2 per node, 15 nodes and a wanted count of
// 40, the result is 30, and Launch warns that 30 of 40 fit.
int PedestrianEntitySpawnerSystem::MostPeople(const PedestrianSpawnSettings& settings) const {
    if (settings.MaxPedestrianPerNode <= 0) return settings.MinPedestrianCount;
    const float room = settings.MaxPedestrianPerNode * static_cast<float>(livingNodes_.Count());
    return std::min(settings.MinPedestrianCount, static_cast<int>(room));
}

// Never below zero: a surplus is not removed, it just stops new spawns.
int PedestrianEntitySpawnerSystem::CountMissing(const PedestrianSpawnSettings& settings) const {
    return std::max(MostPeople(settings) - people_.Count(), 0);
}

void PedestrianEntitySpawnerSystem::PlanNextSpawn(const PedestrianSpawnSettings& settings) {
    nextSpawnTime_ =
        Time().Elapsed + static_cast<double>(SharedRandom().NextFloat(settings.MinSpawnDelay, settings.MaxSpawnDelay));
}

}  // namespace city
