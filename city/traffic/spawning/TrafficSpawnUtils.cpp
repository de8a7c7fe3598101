/*
 * Turns a spot on a path into the full starting state of a car, and writes that state onto copies
 * of template cars. OnPath only computes the values and SetUp only writes them, so a caller can
 * change them in between, as SetUpParked does with rotation and driver. Spawn looks up a template
 * among those of the entity type in force, copies it and hands the copy to SetUp. Whether there is
 * room at the spot is not checked here.
 */
#include "city/traffic/TrafficSpawnUtils.h"

#include "city/traffic/Configs.h"
#include "city/traffic/TrafficPlaces.h"
#include "city/vehicles/InteractCarUtils.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/physics/Components.h"

namespace city::TrafficSpawnUtils {

TrafficSpawnParams OnPath(const PathGraph& graph, const RuntimePathDataRef& lanes, int path, float distance) {
    const PathData& data = graph.GetPathData(path);
    const std::span<const RouteNodeData> nodes = graph.GetRouteNodes(data);
    const PositionOnRoad at = graph.GetPositionOnRoad(path, distance);
    // The path needs at least one node, or the clamp below has an empty range. With three nodes
    // and index 1, the car has passed node 1 and heads for node 2. With index 2, both are node 2,
    // so the target never lies beyond the end.
    const int last = static_cast<int>(nodes.size()) - 1;
    const RouteNodeData& passed = nodes[std::clamp(at.PathNodeIndex, 0, last)];
    const int next = std::min(at.PathNodeIndex + 1, last);
    const Entity source = lanes.TryToGetSourceNode(path);
    // On a stretch that is not driven in its forward direction, the car is turned round to face
    // against the path. Previous and current node both start as the source of the path.
    return {.Position = at.Position,
            .Rotation = LookRotation(passed.ForwardNodeDirection ? at.Direction : -at.Direction),
            .Path = {.DestinationWayPoint = nodes[next].Position,
                     .PreviousDestination = passed.Position,
                     .LocalPathNodeIndex = next,
                     .CurrentGlobalPathIndex = path,
                     .PathDirection = passed.ForwardNodeDirectionType(),
                     .Priority = data.Priority},
            .Destination = {.Destination = nodes.back().Position,
                            .PathConnectionType = data.PathConnectionType,
                            .DistanceToEndOfPath = graph.GetDistanceToEnd(path, next, at.Position),
                            .DistanceToWaypoint = Distance(at.Position, nodes[next].Position),
                            .DestinationNode = lanes.TryToGetConnectedNode(path),
                            .PreviousNode = source,
                            .CurrentNode = source},
            .SpeedLimit = passed.SpeedLimit};
}

void SetUp(EntityManager& entities, Entity car, const TrafficSpawnParams& params) {
    // The offset lifts the origin of the car off the road: a road height of 2 with an offset of
    // 0.5 gives 2.5.
    const Vec3 position = params.Position + Vec3(0, entities.Get<TrafficSettingsComponent>(car).OffsetY, 0);
    const Vec3 velocity = params.Rotation * Forward * params.Speed;
    entities.Set(car, LocalTransform{.Position = position, .Rotation = params.Rotation});
    entities.Set(car, LocalToWorld{.Position = position, .Rotation = params.Rotation});
    entities.Set(car, VelocityComponent{velocity});
    entities.Set(car, SpeedComponent{.Value = params.Speed, .LaneLimit = params.SpeedLimit, .CurrentLimit = params.SpeedLimit});
    entities.Set(car,
                 TrafficMovementComponent{
                     .LinearVelocity = velocity, .CurrentCalculatedRotation = params.Rotation, .CurrentMovementDirection = 1});
    // Not every car has a body or an interpolation buffer. The buffer starts at the new pose, so
    // that nothing is blended from the pose of the template.
    if (auto* body = entities.TryEdit<BodyVelocity>(car)) *body = {.Linear = velocity};
    if (auto* before = entities.TryEdit<BodyInterpolationBuffer>(car)) *before = {{position, params.Rotation}};
    entities.Set(car, params.Path);
    entities.Set(car, params.Destination);
    if (params.Destination.DestinationNode) entities.Switch<TrafficNextTrafficNodeRequestTag>(car, true);
    // Zero health keeps the value that the template brought along.
    if (params.Health && entities.Has<HealthComponent>(car)) entities.Set(car, HealthComponent(params.Health));
    if (!params.HasDriver) {
        entities.Remove<HasDriverTag>(car);
        entities.Remove<CarEngineStartedTag>(car);
    }
    // Has to follow the removal above: a car without a driver has just lost the started tag, and
    // gets it back here so that there is a running engine to stop.
    if (params.HasStoppingEngine) {
        entities.Add<CarEngineStartedTag>(car);
        InteractCarUtils::StopEngine(entities, car, /*removeDriverAfter=*/true);
    }
}

// The path is the one that leads out of the parking place, so its source node is the place itself
// and must exist.
void SetUpParked(EntityManager& entities, Entity car, int path) {
    TrafficSpawnParams params = OnPath(entities.Single<PathGraph>(), entities.Single<RuntimePathDataRef>(), path, 0);
    const Entity place = params.Destination.CurrentNode;
    // A parked car stands as its place is turned, not along the exit.
    params.Rotation = entities.Get<LocalToWorld>(place).Rotation;
    params.HasDriver = false;
    SetUp(entities, car, params);

    CommandBuffer commands(entities);
    TrafficPlaces::Take(entities, commands, car, place);
    commands.Switch<TrafficEnteredTriggerNodeTag>(car, true);
    TrafficPlaces::ReportToArea(entities, commands, car, place);
    commands.Play();
}

std::vector<TrafficPrefabData> GetPrefabs(EntityManager& entities) {
    const EntityType inForce = entities.Single<TrafficCommonSettingsConfigBlobReference>().Reference->EntityType;
    std::vector<TrafficPrefabData> found;
    Query<const TrafficPrefabData>(entities).Each([&](const TrafficPrefabData& prefab) {
        if (prefab.TrafficEntityType == inForce) found.push_back(prefab);
    });
    return found;
}

// The first match wins; an empty entity means that no template in force has this model.
Entity FindPrefab(EntityManager& entities, int carModel) {
    for (const TrafficPrefabData& prefab : GetPrefabs(entities))
        if (entities.Get<CarModelComponent>(prefab.PrefabEntity).Value == carModel) return prefab.PrefabEntity;
    return {};
}

Entity Spawn(EntityManager& entities, int carModel, const TrafficSpawnParams& params) {
    const Entity prefab = FindPrefab(entities, carModel);
    if (!prefab) {
        Log::Error("TrafficSpawnUtils. There is no car of model {} in traffic", carModel);
        return {};
    }
    const Entity made = entities.Copy(prefab);
    SetUp(entities, made, params);
    return made;
}

}  // namespace city::TrafficSpawnUtils
