// Dangers come, and frighten whoever is near.
#include "city/pedestrians/AreaTriggerUtils.h"

#include "city/core/DefaultWorldUtils.h"
#include "city/core/EntityPools.h"
#include "city/core/GeneralSettings.h"
#include "city/core/Groups.h"
#include "city/core/HashMapHelper.h"
#include "city/core/StartupCommands.h"
#include "city/pedestrians/Configs.h"
#include "engine/base/KeyedLists.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

Entity AreaTriggerUtils::CreateScaryTrigger(World& world, const Vec3& position, const ScaryTrigger& trigger) {
    constexpr float CellRadius = 1;
    EntityManager& entities = world.Entities();
    const TriggerComponent danger{position, trigger.Distance * trigger.Distance, trigger.TriggerAreaType};
    const LifeTimeComponent life{static_cast<float>(world.Time().Elapsed) + trigger.Duration};

    Entity here;
    Query<const TriggerComponent, On<LifeTimeComponent>>(entities).Each([&](Entity other, const TriggerComponent& one) {
        if (CellOf(one.Position, CellRadius) == CellOf(position, CellRadius)) here = other;
    });
    if (!here) return entities.Create(danger, life);
    entities.Set(here, danger);
    entities.Set(here, life);
    return here;
}

namespace {

// All dangers by place. Each is filed under all cells that it may reach into, so that people only look into their own.
class DangerMap {
public:
    void File(Query<const TriggerComponent>& dangers, const TriggerConfig& config) {
        cellSize_ = config.TriggerHashMapCellSize;
        dangers.Each(
            [&](const TriggerComponent& danger) { cellSize_ = std::max(cellSize_, std::sqrt(danger.TriggerDistanceSQ)); });
        keys_.clear();
        found_.clear();
        found_.reserve(static_cast<size_t>(config.TriggerHashMapCapacity));
        dangers.Each([&](const TriggerComponent& danger) {
            for (const int key : HashMapHelper::GetHashMapPosition9Cells(Flat(danger.Position), cellSize_, cellSize_)) {
                keys_.push_back(key);
                found_.push_back(danger);
            }
        });
        filed_.File(keys_, [&](int i) { return found_[static_cast<size_t>(i)]; });
    }

    // Of several the nearest, or people would run from one gun into the other.
    const TriggerComponent* FindAt(const Vec3& position) const {
        const TriggerComponent* nearest = nullptr;
        float least = INFINITY;
        for (const TriggerComponent& danger : filed_[HashMapHelper::GetHashMapPosition(Flat(position), cellSize_)]) {
            const float away = DistanceSquared(danger.Position, position);
            if (away >= danger.TriggerDistanceSQ || away >= least) continue;
            nearest = &danger;
            least = away;
        }
        return nearest;
    }

private:
    float cellSize_ = 0;
    std::vector<int> keys_;
    std::vector<TriggerComponent> found_;
    KeyedLists<TriggerComponent> filed_;
};

float ImpactDuration(const TriggerConfig& config, TriggerAreaType type) {
    const auto index = static_cast<size_t>(type);
    const float seconds = index < config.TriggerDataConfigs.size() ? config.TriggerDataConfigs[index].ImpactTriggerDuration : 0;
    return seconds > 0 ? seconds : INFINITY;
}

// Who runs from one gun must not run into the next, or into one that has moved.
bool IsElsewhere(const TriggerComponent& danger, const ImpactTriggerData& impact) {
    constexpr float SamePlace = 3;  // metres
    return DistanceSquared(danger.Position, impact.TriggerPosition) > SamePlace * SamePlace;
}

}  // namespace

struct AreaTriggerSystem : System {
    Query<const TriggerComponent> dangers_{Required};
    Query<const LocalTransform, Touch<ImpactTriggerData>, Touch<ProcessScaryRunningTag>, On<TriggerConsumerTag>> people_;
    Setting<TriggerConfigReference> config_;
    DangerMap map_;

    void OnUpdate() override {
        map_.File(dangers_, *config_);
        const auto now = static_cast<float>(Time().Elapsed);
        people_.Parallel([&](const LocalTransform& at, Touch<ImpactTriggerData> impact, Touch<ProcessScaryRunningTag> flees) {
            const bool isFrightened = now < impact->EndTime;
            const TriggerComponent* danger = map_.FindAt(at.Position);
            if (!danger || (isFrightened && !IsElsewhere(*danger, *impact))) return;
            const float end = isFrightened ? impact->EndTime : now + ImpactDuration(*config_, danger->TriggerAreaType);
            impact.Set({danger->Position, end});
            if (danger->TriggerAreaType == TriggerAreaType::FearPointTrigger) flees.Switch(true);
        });
    }
};
SYSTEM(AreaTriggerSystem).In<LateSimulationGroup>();

// Nobody is frightened while the city is still being filled.
static void PostSpawnPedestrianCommand(Component&) {
    const auto* features = DefaultWorldUtils::EntityManager().TrySingle<PedestrianGeneralSettingsReference>();
    if (features && features->Config->TriggerSupport)
        DefaultWorldUtils::CreateAndAddSystemUnmanaged<AreaTriggerSystem>(/*ignoreDuplicate=*/true);
}
STARTUP_COMMAND(PostSpawnPedestrianCommand, PostSpawnPedestrian);

}  // namespace city
