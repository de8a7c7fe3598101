#include "city/traffic/TrafficPlaces.h"

#include "city/core/GeneralSettings.h"
#include "city/graph/TrafficNodeCapacityUtils.h"
#include "city/pedestrians/Components.h"
#include "engine/physics/Components.h"

namespace city::TrafficPlaces {

namespace {

Entity LinkOf(const EntityManager& entities, Entity car) {
    const auto* link = entities.TryGet<TrafficNodeLinkedComponent>(car);
    return link ? link->LinkedPlace : Entity();
}

void Free(EntityManager& entities, Entity car, Entity node) {
    if (Holds(entities, car, node)) TrafficNodeCapacityUtils::UnlinkNode(entities.Edit<TrafficNodeCapacityComponent>(node));
}

}  // namespace

bool IsParkingOn(const EntityManager& entities) {
    const auto* settings = entities.TrySingle<PedestrianGeneralSettingsReference>();
    return !settings || settings->Config->ParkingSupport;
}

bool Holds(const EntityManager& entities, Entity car, Entity node) {
    const auto* capacity = entities.TryGet<TrafficNodeCapacityComponent>(node);
    return capacity && capacity->CarEntity == car;
}

bool Take(EntityManager& entities, CommandBuffer& commands, Entity car, Entity node) {
    const auto* settings = entities.TryGet<TrafficNodeSettingsComponent>(node);
    if (!settings || !entities.Has<TrafficNodeCapacityComponent>(node)) return false;
    const TrafficNodeType type = settings->TrafficNodeType;
    if (type == TrafficNodeType::TrafficPublicStop && !entities.Has<TrafficPublicIdleSettingsComponent>(car)) return false;
    if (type == TrafficNodeType::Parking && !IsParkingOn(entities)) return false;
    if (!TrafficNodeCapacityUtils::TryToLinkNode(entities, commands, *entities.Single<TrafficRoadConfigReference>().Config, car,
                                                 node))
        return false;
    if (const Entity before = LinkOf(entities, car); before != node) Free(entities, car, before);
    return true;
}

void GiveBack(EntityManager& entities, CommandBuffer& commands, Entity car) {
    Free(entities, car, LinkOf(entities, car));
    commands.Remove<TrafficNodeLinkedComponent>(car);
}

// On a short way out, the car counts as being at the next node already.
Entity PlaceOf(const EntityManager& entities, Entity car) {
    const Entity link = LinkOf(entities, car);
    return Holds(entities, car, link) ? link : entities.Get<TrafficDestinationComponent>(car).CurrentNode;
}

void ReportToArea(const EntityManager& entities, CommandBuffer& commands, Entity car, Entity node) {
    if (!entities.Has<TrafficAreaNode>(node)) return;
    commands.Set(node, TrafficAreaEntryNodeComponent{car});
    commands.Switch<TrafficAreaProcessEnteredNodeTag>(node, true);
}

void SwitchBoarding(EntityManager& entities, Entity stop, bool on) {
    for (const ConnectedPedestrianNodeElement& node : entities.TryGet<ConnectedPedestrianNodeElement>(stop)) {
        if (entities.Has<NodeProcessWaitQueueTag>(node.PedestrianNodeEntity))
            entities.Switch<NodeProcessWaitQueueTag>(node.PedestrianNodeEntity, on);
    }
}

void HoldStill(EntityManager& entities, Entity car) {
    TrafficMovementComponent& movement = entities.Edit<TrafficMovementComponent>(car);
    movement.LinearVelocity = movement.AngularVelocity = entities.Edit<VelocityComponent>(car).Value = Zero;
    movement.TargetSpeed = entities.Edit<SpeedComponent>(car).Value = 0;
    entities.Set(car, VehicleInputReader::GetBrake());
    if (auto* body = entities.TryEdit<BodyVelocity>(car)) *body = {.Linear = Up * body->Linear.y};  // its springs work on
}

}  // namespace city::TrafficPlaces
