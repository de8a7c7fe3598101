/*
 * Runs the halt of a public vehicle at its stop, from braking to departure. IsOver moves the halt
 * through its states, and OpenDoors sets how many passengers each car lets out, which the exit
 * system then works off. Once the time is up and nobody boards, the doors and the stop are closed,
 * the place is given back and the idle state is lifted. A second system closes the stop for
 * vehicles that vanish during their halt.
 */
#include "city/core/Groups.h"
#include "city/pedestrians/Components.h"
#include "city/traffic/TrafficPlaces.h"
#include "city/traffic/TrafficStateExtension.h"
#include "city/transport/trains/Tracks.h"
#include "engine/base/Random.h"
#include "engine/entities/System.h"

namespace city {

// Declared only so that the ordering at the end can name it.
struct TrafficPublicRouteCleanerSystem;

namespace {

// Draws how many get out of a vehicle or a wagon.
void OpenDoors(EntityManager& entities, Entity car, float now) {
    auto* exits = entities.TryEdit<TrafficPublicExitSettingsComponent>(car);
    const auto* seats = entities.TryGet<CarCapacityComponent>(car);
    if (!exits) return;
    const int wanting = GetRandomGen(now, car.Index).NextInt(exits->MinPedestrianExitCount, exits->MaxPedestrianExitCount);
    // No more can leave than are aboard: if 4 are drawn and 2 have entered, 2 get out. A car
    // without a capacity component lets out nobody.
    exits->CurrentPedestrianExitCount = std::min(wanting, seats ? seats->EnteredCount() : 0);
    entities.Switch<TrafficPublicProccessExitTag>(car, exits->CurrentPedestrianExitCount > 0);
    // With nobody to let out, the exit counts as complete at once, because the exit system handles
    // only cars whose process tag is on.
    entities.Switch<TrafficPublicExitCompleteTag>(car, exits->CurrentPedestrianExitCount <= 0);
}

// Passengers who have not got out by now stay aboard, as the exit system no longer picks up the
// car.
void CloseDoors(EntityManager& entities, Entity car) {
    if (!entities.Has<TrafficPublicExitSettingsComponent>(car)) return;
    entities.Switch<TrafficPublicProccessExitTag>(car, false);
    entities.Switch<TrafficPublicExitCompleteTag>(car, false);
}

// Those at a stop board the vehicle that holds it, and no other.
bool IsBeingBoarded(const EntityManager& entities, Entity vehicle, Entity stop) {
    const auto* seats = entities.TryGet<CarCapacityComponent>(vehicle);
    // A full vehicle does not wait for the queue, since nobody in it could board.
    if (!seats || seats->AvailableCapacity == 0 || !TrafficPlaces::Holds(entities, vehicle, stop)) return false;
    return std::ranges::any_of(entities.TryGet<ConnectedPedestrianNodeElement>(stop), [&](const auto& station) {
        return !entities.TryGet<WaitQueueElement>(station.PedestrianNodeEntity).empty();
    });
}

// Boarding ends, unless another vehicle holds the stop.
void CloseStop(EntityManager& entities, Entity vehicle, Entity stop) {
    const auto* place = entities.TryGet<TrafficNodeCapacityComponent>(stop);
    if (place && (!place->HasCar() || place->CarEntity == vehicle)) TrafficPlaces::SwitchBoarding(entities, stop, false);
}

}  // namespace

// A vehicle at its stop comes to rest, waits a moment, opens its doors, and leaves when its time is up and nobody boards.
struct TrafficPublicIdleSystem : System {
    Query<TrafficPublicIdleComponent, const TrafficPublicIdleSettingsComponent, const TrafficNodeLinkedComponent,
          const SpeedComponent, TrafficStateComponent, Touch<TrafficIdleTag>>
        vehicles_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        vehicles_.Each([&](Entity vehicle, TrafficPublicIdleComponent& halt, const TrafficPublicIdleSettingsComponent& times,
                           const TrafficNodeLinkedComponent& link, const SpeedComponent& speed, TrafficStateComponent& state,
                           Touch<TrafficIdleTag> idle) {
            // Refreshed on each update so that the cleanup system still knows the stop when the
            // link is gone.
            halt.NodeEntity = link.LinkedPlace;
            if (!IsOver(vehicle, halt, times, speed.Value)) return;
            for (const Entity car : Tracks::CarsOf(Entities(), vehicle)) CloseDoors(Entities(), car);
            CloseStop(Entities(), vehicle, halt.NodeEntity);
            TrafficPlaces::GiveBack(Entities(), commands, vehicle);
            TrafficStateExtension::RemoveIdleState(state, idle, TrafficIdleState::PublicTransportStop);
            commands.Remove<TrafficPublicIdleComponent>(vehicle);
        });
    }

    // A state hands over to the next one within the frame.
    bool IsOver(Entity vehicle, TrafficPublicIdleComponent& halt, const TrafficPublicIdleSettingsComponent& times,
                float speed) const {
        constexpr float Resting = 0.01f;
        const auto now = static_cast<float>(Time().Elapsed);
        // DeactivateTime serves two waits in turn. A vehicle that rests at 100 s with an
        // IdleTimeAfterStop of 2 opens its doors at 102; if 10 is then drawn as idle time, it may
        // leave from 112 on. Durations of zero pass through several states in one call.
        switch (halt.StationState) {
            case StationState::Default:
            case StationState::WaitingForStop:
                halt.StationState = StationState::WaitingForStop;
                if (std::abs(speed) >= Resting) return false;
                [[fallthrough]];
            case StationState::InitIdleAfterStop:
                halt.StationState = StationState::IdleAfterStop;
                halt.DeactivateTime = now + times.IdleTimeAfterStop;
                [[fallthrough]];
            case StationState::IdleAfterStop:
                if (now < halt.DeactivateTime) return false;
                [[fallthrough]];
            case StationState::StartExitting:
                // The state moves on before the doors open, so the passengers are drawn only once
                // for each halt.
                halt.StationState = StationState::Proccesing;
                halt.DeactivateTime = now + GetRandomValue(times.MinIdleTime, times.MaxIdleTime, now, vehicle.Index);
                for (const Entity car : Tracks::CarsOf(Entities(), vehicle)) OpenDoors(Entities(), car, now);
                [[fallthrough]];
            case StationState::Proccesing:
                break;
        }
        // Reached only after the doors have opened. If the stop has lost its capacity component,
        // there is nothing left to wait for and the halt ends early.
        if (!Entities().Has<TrafficNodeCapacityComponent>(halt.NodeEntity)) return true;
        return now >= halt.DeactivateTime && !IsBeingBoarded(Entities(), vehicle, halt.NodeEntity);
    }
};
// The exit system runs after this one in the same group, so it sees newly opened doors in the same
// frame.
SYSTEM(TrafficPublicIdleSystem).In<MainThreadEventGroup>();

struct TrafficCleanLinkedNodeSystem;

// Closes the stop of a vehicle that is gone. Its place is freed like that of any car.
struct TrafficPublicStationCleanupSystem : System {
    // A vehicle that still has its halt but no longer a TrafficStateComponent counts as gone.
    Query<const TrafficPublicIdleComponent, Maybe<const TrafficNodeLinkedComponent>, Absent<TrafficStateComponent>> gone_{
        Required};

    void OnUpdate() override {
        CommandBuffer& commands = Commands(CommandPoint::BeginSimulation);
        gone_.Each([&](Entity vehicle, const TrafficPublicIdleComponent& halt, const TrafficNodeLinkedComponent* link) {
            // The link is preferred, and the stop noted during the last update serves when the
            // link has been removed.
            CloseStop(Entities(), vehicle, link ? link->LinkedPlace : halt.NodeEntity);
            commands.Remove<TrafficPublicIdleComponent>(vehicle);
        });
    }
};
SYSTEM(TrafficPublicStationCleanupSystem)
    .In<CleanupGroup>()
    .Before<TrafficCleanLinkedNodeSystem>()
    .After<TrafficPublicRouteCleanerSystem>();

}  // namespace city
