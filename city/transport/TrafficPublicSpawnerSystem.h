#pragma once

#include "city/core/CullComponents.h"
#include "city/graph/PathGraph.h"
#include "city/graph/RouteComponents.h"
#include "city/transport/Components.h"
#include "city/transport/Configs.h"
#include "city/vehicles/Components.h"
#include "city/vehicles/Configs.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

#include <map>
#include <optional>
#include <set>

namespace city {

struct SpawnRange;

// Keeps each line at its number of vehicles: one at a time appears, out of sight, where there is room.
class TrafficPublicSpawnerSystem : public System {
public:
    // The next vehicle appears at once, at this element of the first line that can take one.
    void ForceSpawn(int index) { nextSpawnIndex_ = index; }
    // Before the system runs by itself: a train, or a vehicle that may appear in view, does so at once on a line that lacks
    // one. False when none does, or there is no room.
    bool SpawnBeforeCars();

private:
    struct PlaceOnLine {
        int Element;
        float Distance;  // along its path
    };

    void OnUpdate() override;
    std::vector<Entity> LinesThatWantOne();
    bool IsTrain(Entity line);
    bool ComesBeforeCars(Entity line);
    bool MayBeginAnywhere(Entity line);
    bool SeesAllCars();
    bool TryToSpawn(Entity line);
    std::vector<PlaceOnLine> FindPlaces(Entity prefab, Entity line, std::vector<int> nodes);
    void NoteThatNoneCame(Entity line);
    Entity FindPrefab(int model);
    // Where a vehicle of the line and its wagons may appear.
    SpawnRange FindRange(Entity line);
    bool HasRoomForWagons(Entity prefab, Entity line, const PlaceOnLine& head, const SpawnRange& range) const;
    Vec3 WayToStop(const CarHashEntityComponent& car) const;
    std::vector<int> GetAvailableNodes(Entity line);
    std::vector<Vec3> VehiclesOf(Entity line);

    Query<const TrafficPublicRouteSettings, const TrafficPublicRouteCapacityComponent> lines_{Required};
    Query<const TrafficWayAheadComponent, const TrafficPathComponent> cars_;
    Query<const TrafficFixedRouteLinkComponent, const LocalTransform> vehicles_;
    Singleton<PathGraph> graph_;
    Singleton<RuntimePathDataRef> pathNodes_;
    MaybeSetting<TrafficPublicSpawnerSettingsReference> config_;
    MaybeSetting<CarSharedDataConfigReference> models_;
    MaybeSetting<CullSystemConfigReference> culling_;
    double spawnTime_ = 0;
    std::optional<int> nextSpawnIndex_;
    bool isBeforeCars_ = false;
    std::set<int> unfitModels_;  // each is reported once
    std::map<Entity, double> withoutRoomSince_;
    std::set<Entity> toldLines_;
};

// Puts a vehicle that has just appeared on its line, on its way to that element. It gets its passengers, and so do its wagons.
void JoinLine(EntityManager& entities, Entity vehicle, Entity line, int nextElement, float now);

}  // namespace city
