#pragma once

#include "city/core/CullComponents.h"
#include "city/graph/PathGraph.h"
#include "city/traffic/Components.h"
#include "city/traffic/spawning/TrafficCarPoolPreset.h"
#include "engine/entities/EntityManager.h"
#include "engine/physics/Solid.h"

#include <limits>
#include <optional>

namespace engine {
class World;
}

namespace city {

// A car that appears: where it stands, and what it is about to do.
struct TrafficSpawnParams {
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;
    float Speed = 0;
    bool HasDriver = true;
    bool HasStoppingEngine = false;  // its driver has just left it
    int Health = 0;                  // 0: that of its model
    // Left alone, they make a car that stands until it is given a path.
    TrafficPathComponent Path;
    TrafficDestinationComponent Destination;
    float SpeedLimit = 0;
};

// Where vehicles may appear now: a ring around the cull point.
struct SpawnRange {
    Vec3 Center{0, 0, 0};
    bool IgnoreY = false;
    float MinSQ = -1;
    float MaxSQ = std::numeric_limits<float>::max();

    float DistanceSquaredTo(const Vec3& place) const { return LengthSquared(IgnoreY ? Flat(place - Center) : place - Center); }
    bool Contains(const Vec3& place) const {
        const float distance = DistanceSquaredTo(place);
        return distance > MinSQ && distance < MaxSQ;
    }
};

namespace TrafficSpawnUtils {

// None while nobody knows where the middle of it all is.
std::optional<SpawnRange> FindRange(EntityManager& entities, const CullSystemConfig& culling, bool isInSight);

// On its way along a path, so many metres from where that begins; beyond the end it is the end.
TrafficSpawnParams OnPath(const PathGraph& graph, const RuntimePathDataRef& lanes, int path, float distance);

// The cars that traffic consists of.
std::vector<TrafficPrefabData> GetPrefabs(EntityManager& entities);

Entity FindPrefab(EntityManager& entities, int carModel);  // null: there is none

// Whether a car of this size could appear there without being in anybody's way. It goes by the frame before.
bool HasRoom(World& world, const Vec3& size, int path, float distance);
// Whether there is a car, other than this one, or somebody on foot on the ground that a car of this size would cover.
bool IsCovered(const EntityManager& entities, const RigidTransform& place, const Vec3& size, Entity self = {});

// A car of the model, now. Null, and a line in the log, when there is none in traffic.
Entity Spawn(EntityManager& entities, int carModel, const TrafficSpawnParams& params);

// Fills the streets around the cull point with cars, now, and keeps their number from then on.
void LaunchSpawner(World& world);

// Sets up what was just copied from a car's template.
void SetUp(EntityManager& entities, Entity car, const TrafficSpawnParams& params);
// The same for a car that stands empty in the free parking place which the path leads out of.
void SetUpParked(EntityManager& entities, Entity car, int path);

}  // namespace TrafficSpawnUtils

}  // namespace city
