// People who have reached a bench get a seat, and walk on to the point before it. There they begin to sit down.
#include "city/core/Groups.h"
#include "city/core/SystemBases.h"
#include "city/pedestrians/Configs.h"
#include "city/pedestrians/PlaceKinds.h"
#include "city/pedestrians/StateExtensions.h"
#include "city/pedestrians/benches/BenchUtils.h"
#include "city/pedestrians/walking/NextNode.h"

namespace city {

// Handles the mark of a person at a bench in two stages, told apart by whether the person already
// has a SeatSlotLinkedComponent. The first system claims a seat, stores its positions in that
// component and sends the person to the entry point; the second, when the mark is there again,
// asks for the sitting state and hands over the movement. Whoever is refused at either stage turns
// back with a target again. Tags and components change through command buffers, while destination,
// requested state and sit state are written directly.
struct AntistuckActivateLocalAvoidanceSystem;

using StateExtensions::TryToSetNextState;

struct ProcessEnteredSeatNodeSystem : BeginSimulationSystemBase {
    Query<DestinationComponent, NextStateComponent, On<ProcessEnterSeatNodeTag>, Absent<SeatSlotLinkedComponent>> arrived_{
        Required};
    Setting<BenchConfigReference> config_;

    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        arrived_.Each([&](Entity person, DestinationComponent& destination, NextStateComponent& next) {
            commands.Remove<ProcessEnterSeatNodeTag>(person);
            commands.Switch<HasTargetTag>(person, true);
            // The state is checked before a seat is looked for, so somebody who may not sit never
            // enters one on the bench. A bench without seat settings, or with no seat to give,
            // also ends in turning back.
            const std::optional<SeatSlotLinkedComponent> seat =
                next.CanSwitchState(ActionState::Sitting) ? TakeSeat(destination.DestinationNode, person) : std::nullopt;
            if (!seat) {
                TurnBack(Entities(), destination);
                return;
            }
            TryToSetNextState(next, ActionState::MovingToNextTargetPoint);
            destination.Value = seat->EnterSeatPosition;
            // The entry point has its own arrival distance from the bench settings, in place of
            // the usual one for nodes.
            destination.SetCustomAchieveDistance(config_->EntryDistance);
            // This component takes the person out of this system's query and into that of the next
            // one. It arrives only when the commands are played, so the two stages never handle
            // one person in the same pass.
            commands.Add(person, *seat);
        });
    }

    std::optional<SeatSlotLinkedComponent> TakeSeat(Entity bench, Entity person) const {
        const auto* settings = Entities().TryGet<const NodeSeatSettingsComponent>(bench);
        const std::optional<int> seat = settings ? BenchUtils::EnterAnySeat(Entities(), bench, person) : std::nullopt;
        if (!seat) return std::nullopt;
        return SeatSlotLinkedComponent{.SeatEntity = bench,
                                       .SeatPosition = BenchUtils::GetSeatPosition(*seat, *settings),
                                       .SeatRotation = settings->InitialRotation,
                                       .EnterSeatPosition = BenchUtils::GetEnterPosition(*seat, *settings)};
    }
};
SYSTEM(ProcessEnteredSeatNodeSystem).In<StructuralSystemGroup>().After<AntistuckActivateLocalAvoidanceSystem>();
PLACE_KIND(Sit, ProcessEnterSeatNodeTag, [](auto& on) { return on.BenchSystemSupport; });

struct ProcessEnteredEntrySeatPositionSystem : BeginSimulationSystemBase {
    // A detour round a car ends first, since it moves them, too.
    Query<DestinationComponent, NextStateComponent, SeatSlotLinkedComponent, On<ProcessEnterSeatNodeTag>,
          Absent<AntistuckDestinationComponent>>
        arrived_{Required};

    void OnUpdate() override {
        CommandBuffer& commands = GetCommandBuffer();
        arrived_.Each(
            [&](Entity person, DestinationComponent& destination, NextStateComponent& next, SeatSlotLinkedComponent& seat) {
                // The mark goes whatever follows, or the same arrival would be handled again on
                // the next update.
                commands.Remove<ProcessEnterSeatNodeTag>(person);
                if (seat.SitState != SitState::MovingToEnter) return;  // a fright gave it back its aim while it sat
                if (TryToSetNextState(next, ActionState::Sitting)) {
                    // Leaving MovingToEnter makes a later mark end at the check above, so sitting
                    // down is not begun twice.
                    seat.SitState = SitState::SittingIn;
                    commands.Add<CustomMovementTag>(person);
                } else {
                    TurnBack(Entities(), destination);
                    // Only those who turn back get their target switched on here; those who sit
                    // down get CustomMovementTag instead.
                    commands.Switch<HasTargetTag>(person, true);
                }
            });
    }
};
SYSTEM(ProcessEnteredEntrySeatPositionSystem).In<StructuralSystemGroup>().After<ProcessEnteredSeatNodeSystem>();

}  // namespace city
