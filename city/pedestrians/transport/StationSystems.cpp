// People join the queue of a station, are sent to the doors one by one, and leave the queue.
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "city/graph/Components.h"
#include "city/pedestrians/PlaceKinds.h"
#include "city/pedestrians/StateExtensions.h"
#include "city/transport/Components.h"
#include "engine/base/Random.h"
#include "engine/entities/Transforms.h"

namespace city {

struct BenchCleanSystem;
struct IdleTimeSystem;
struct SwitchTalkingKeySystem;

namespace {

bool HasSeat(const EntityManager& entities, Entity vehicle) {
    const auto* seats = entities.TryGet<CarCapacityComponent>(vehicle);
    return seats && seats->AvailableCapacity > 0;
}

// Of a train: the nearest wagon with a free seat, unless the head is nearer.
Entity CarToBoard(const EntityManager& entities, Entity vehicle, const Vec3& station) {
    const auto distanceTo = [&](Entity car) { return DistanceSquared(entities.Get<LocalToWorld>(car).Position, station); };
    Entity nearest = vehicle;
    for (const TrafficWagonElement& wagon : entities.TryGet<TrafficWagonElement>(vehicle))
        if (HasSeat(entities, wagon.Entity) && distanceTo(wagon.Entity) < distanceTo(nearest)) nearest = wagon.Entity;
    return nearest;
}

// People spread over the doors on their side, or over all when that has none.
Entity ChooseDoor(std::span<const VehicleEntryElement> doors, bool standsRight, int personIndex) {
    std::vector<VehicleEntryElement> near(doors.begin(), doors.end());
    std::erase_if(near, [&](const VehicleEntryElement& door) { return door.RightSide != standsRight; });
    if (!near.empty()) doors = near;
    return doors[static_cast<size_t>(personIndex) % doors.size()].EntryPointEntity;
}

}  // namespace

struct ProcessTrafficStationNodeSystem : BeginSimulationSystemBase {
    Query<DestinationComponent, NextStateComponent, On<ProcessEnterTrafficStationNodeTag>> arrived_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        arrived_.Each([&](Entity person, DestinationComponent& destination, NextStateComponent& next) {
            commands.Remove<ProcessEnterTrafficStationNodeTag>(person);
            const Entity station = destination.DestinationNode;
            const auto* places = Entities().TryGet<NodeCapacityComponent>(station);
            const bool hasRoom = places && places->IsAvailable() && Entities().Has<WaitQueueElement>(station) &&
                                 Entities().Has<NodeIdleComponent>(station);
            if (!hasRoom) commands.Switch<ProcessEnterDefaultNodeTag>(person, true);
            else if (StateExtensions::TryToSetNextState(next, ActionState::Idle, destination)) Join(commands, person, station);
            else commands.Switch<HasTargetTag>(person, true);
        });
    }

    void Join(CommandBuffer& commands, Entity person, Entity station) {
        const auto now = static_cast<float>(Time().Elapsed);
        const NodeIdleComponent times = Entities().Get<NodeIdleComponent>(station);
        const float patience = GetRandomValue(times.MinIdleTime, times.MaxIdleTime, now, person.Index);
        Entities().Edit<NodeCapacityComponent>(station).Enter();
        Entities().Buffer<WaitQueueElement>(station).Add({.PedestrianEntity = person});
        commands.Switch<IdleTag>(person, true);
        commands.Add(person, IdleTimeComponent{.IsInitialized = true, .DisableIdleTimestamp = now + patience});
        commands.Add(person, WaitQueueLinkedComponent{.NodeEntity = station});
    }
};
SYSTEM(ProcessTrafficStationNodeSystem).In<MainThreadEventGroup>().After<SwitchTalkingKeySystem>();
PLACE_KIND(TrafficPublicStopStation, ProcessEnterTrafficStationNodeTag, [](auto& on) { return on.TrafficPublicSupport; });

// Once the passengers are out. Being sent takes no seat, so the last ones may find the vehicle full, and come back.
struct QueueWaitSystem : BeginSimulationSystemBase {
    Query<const LocalToWorld, const NodeLinkedTrafficNodeComponent, WaitQueueComponent, WaitQueueElement,
          On<NodeProcessWaitQueueTag>>
        stations_{Required};

    void OnUpdate() override {
        const auto now = static_cast<float>(Time().Elapsed);
        CommandBuffer& commands = GetCommandBuffer();
        stations_.Each([&](Entity station, const LocalToWorld& at, const NodeLinkedTrafficNodeComponent& link,
                           WaitQueueComponent& queue, Elements<WaitQueueElement> waiting) {
            const auto* stop = Entities().TryGet<TrafficNodeCapacityComponent>(link.LinkedEntity);
            if (!stop || !Entities().Has<LocalToWorld>(stop->CarEntity) || now < queue.LastActiveTimeStamp) return;
            const Entity vehicle = CarToBoard(Entities(), stop->CarEntity, at.Position);
            const auto* exits = Entities().TryGet<TrafficPublicExitSettingsComponent>(vehicle);
            if (!exits || !Entities().IsOn<TrafficPublicExitCompleteTag>(vehicle)) return;

            const Vec2 delay = exits->EnterExitDelayDuration;
            queue.LastActiveTimeStamp = now + GetRandomValue(delay.x, delay.y, now, station.Index);
            // Who has just given up, or is gone, is still listed for a frame.
            const auto next = std::ranges::find_if(waiting, [&](const WaitQueueElement& one) {
                return !one.Activated && Entities().Has<IdleTimeComponent>(one.PedestrianEntity);
            });
            if (next == waiting.end() || !HasSeat(Entities(), vehicle) || !Send(commands, next->PedestrianEntity, vehicle))
                return;
            constexpr float LongestWayToDoor = 10;  // seconds
            commands.Set(next->PedestrianEntity,
                         WaitQueueLinkedComponent{.NodeEntity = station, .BoardsUntil = now + LongestWayToDoor});
            next->Activated = true;
            ++queue.ActivatedCount;
        });
    }

    // False when the vehicle has no door.
    bool Send(CommandBuffer& commands, Entity person, Entity vehicle) const {
        constexpr float CustomAchieveEntryPointDistance = 0.5f;
        const auto doors = Entities().TryGet<VehicleEntryElement>(vehicle);
        if (doors.empty()) return false;
        const Vec3 seen = Entities().Get<LocalToWorld>(vehicle).ToLocal(Entities().Get<LocalTransform>(person).Position);
        const Entity door = ChooseDoor(doors, /*standsRight=*/seen.x > 0, person.Index);
        const auto* place = Entities().TryGet<LocalToWorld>(door);
        if (!place) return false;

        const auto& station = Entities().Get<DestinationComponent>(person);
        DestinationComponent destination{place->Position, station.Value, door, station.DestinationNode};
        destination.SetCustomAchieveDistance(CustomAchieveEntryPointDistance);
        commands.Set(person, destination);
        commands.Set(person, NextStateComponent{.NextActionState = ActionState::MovingToNextTargetPoint});
        commands.Switch<HasTargetTag>(person, true);
        commands.Switch<ProcessEnterDefaultNodeTag>(person, false);  // their patience may have ended in this frame
        commands.Remove<IdleTimeComponent>(person);
        return true;
    }
};
SYSTEM(QueueWaitSystem).In<MainThreadEventGroup>().After<IdleTimeSystem, ProcessTrafficStationNodeSystem>();

// Takes those off the list who are in, have given up or are gone, and gives their places back.
struct CleanQueueWaitSystem : BeginSimulationSystemBase {
    Query<const WaitQueueLinkedComponent, Maybe<const DestinationComponent>, NotOn<IdleTag>> leaving_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        leaving_.Each([&](Entity person, const WaitQueueLinkedComponent& link, const DestinationComponent* destination) {
            const bool goesToDoor = destination && Entities().Has<VehicleLinkComponent>(destination->DestinationNode);
            if (goesToDoor && static_cast<float>(Time().Elapsed) < link.BoardsUntil) return;
            commands.Remove<WaitQueueLinkedComponent>(person);
            if (Entities().Has<WaitQueueElement>(link.NodeEntity)) Leave(person, link.NodeEntity);
        });
    }

    void Leave(Entity person, Entity station) {
        auto waiting = Entities().Buffer<WaitQueueElement>(station);
        const auto entry = std::ranges::find(waiting, person, &WaitQueueElement::PedestrianEntity);
        if (entry == waiting.end()) return;
        if (entry->Activated) --Entities().Edit<WaitQueueComponent>(station).ActivatedCount;
        waiting.RemoveAt(static_cast<int>(entry - waiting.begin()));
        Entities().Edit<NodeCapacityComponent>(station).Leave();
    }
};
SYSTEM(CleanQueueWaitSystem).In<CleanupGroup>().After<BenchCleanSystem>();

}  // namespace city
