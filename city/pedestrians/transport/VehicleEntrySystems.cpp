// People get into vehicles, and so leave the simulation. If they can't get in, they turn back.
#include "city/core/EntityPools.h"
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "city/graph/TrafficNodeCapacityUtils.h"
#include "city/pedestrians/Configs.h"
#include "city/pedestrians/PlaceKinds.h"
#include "city/sound/Components.h"
#include "engine/entities/Transforms.h"

namespace city {

struct QueueWaitSystem;

namespace {

template <typename ArrivalTag>
void TurnBack(CommandBuffer& commands, Entity person, DestinationComponent& destination) {
    destination = destination.SwapBack();
    commands.Remove<ArrivalTag>(person);
    commands.Switch<HasTargetTag>(person, true);
}

}  // namespace

// Who reaches a parked car drives it away.
struct ProcessEnterParkingNodeSystem : BeginSimulationSystemBase {
    Query<DestinationComponent, On<ProcessEnterCarParkingNodeTag>, Off<PooledEventTag>> arrived_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        arrived_.Each([&](Entity person, DestinationComponent& destination) {
            if (TakeCar(commands, destination.DestinationNode)) PoolEntityUtils::DestroyEntity(Entities(), person);
            else TurnBack<ProcessEnterCarParkingNodeTag>(commands, person, destination);
        });
    }

    bool TakeCar(CommandBuffer& commands, Entity node) {
        const auto* link = Entities().TryGet<NodeLinkedTrafficNodeComponent>(node);
        auto* place = link ? Entities().TryEdit<TrafficNodeCapacityComponent>(link->LinkedEntity) : nullptr;
        // A car holds its place already while it is on its way there.
        if (!place || Entities().Has<HasDriverTag>(place->CarEntity)) return false;
        // Whether it is taken now or was gone, there is no car left for others to come for.
        if (auto* offered = Entities().TryEdit<NodeCapacityComponent>(node)) offered->Enter();
        return TrafficNodeCapacityUtils::UnlinkNodeAndReqDriver(*place, commands);
    }
};
SYSTEM(ProcessEnterParkingNodeSystem).In<TrafficProcessNodeGroup>().Last();
PLACE_KIND(CarParking, ProcessEnterCarParkingNodeTag, [](auto& on) { return on.ParkingSupport; });

// Who reaches a door boards, if the vehicle is still there and has a seat.
struct ProcessTrafficEntryNodeSystem : BeginSimulationSystemBase {
    Query<const LocalTransform, DestinationComponent, On<ProcessEnterTrafficEntryNodeTag>, Off<PooledEventTag>> arrived_{
        Required};
    MaybeSetting<SoundConfigReference> soundIds_;
    MaybeSingleton<SoundEventQueue> sounds_;

    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        arrived_.Each([&](Entity person, const LocalTransform& at, DestinationComponent& destination) {
            if (!TakeSeat(destination)) return TurnBack<ProcessEnterTrafficEntryNodeTag>(commands, person, destination);
            if (sounds_ && soundIds_) sounds_->PlayOneShot(soundIds_->EnterTramSoundId, at.Position);
            PoolEntityUtils::DestroyEntity(Entities(), person);
        });
    }

    bool TakeSeat(const DestinationComponent& destination) {
        constexpr float MaxDiffDistanceSQ = 0.25f * 0.25f;
        const auto* link = Entities().TryGet<VehicleLinkComponent>(destination.DestinationNode);
        const auto* door = Entities().TryGet<LocalToWorld>(destination.DestinationNode);
        auto* seats = link ? Entities().TryEdit<CarCapacityComponent>(link->LinkedVehicle) : nullptr;
        if (!seats || !door || seats->AvailableCapacity < 1) return false;
        if (DistanceSquared(Flat(door->Position), Flat(destination.Value)) >= MaxDiffDistanceSQ) return false;
        --seats->AvailableCapacity;
        return true;
    }
};
SYSTEM(ProcessTrafficEntryNodeSystem).In<MainThreadEventGroup>().After<QueueWaitSystem>();
PLACE_KIND(TrafficPublicEntry, ProcessEnterTrafficEntryNodeTag,
           [](auto& on) { return on.ParkingSupport || on.TrafficPublicSupport; });

}  // namespace city
