/*
 * Remembers how one end of a street was set up and puts that onto the node that takes its place.
 * The constructor reads everything from the old end, so it has to run while the street to the
 * neighbour still exists; GiveTo() then works from what was kept.
 */
#include "city/road/segments/KeptEnd.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"

namespace city {

KeptEnd::KeptEnd(TrafficNode& end)
    : Neighbour(NeighbourOf(end)),
      role_(end.Role()),
      look_(end.Owner().Rotation()),
      isLocked_(end.lockPathAutoCreation),
      leadsOn_(EndOfStreet(end)),
      neighbourLeadsHere_(Neighbour && EndOfStreet(*Neighbour) == &end) {
    if (Neighbour) lanesBetween_.emplace(end, *Neighbour);
}

void KeptEnd::GiveTo(TrafficNode& end) const {
    end.Role() = role_;
    auto* street = end.Owner().GetInParents<RoadSegmentCreator>();
    auto* roads = end.Owner().GetInParents<RoadParent>();
    if (Neighbour && street && roads) {
        street->MoveTrafficNode(end, end.Owner().Position(), look_);
        // Lanes between locked ends are laid again where there were some, and only there.
        const bool neighbourIsLocked = Neighbour->lockPathAutoCreation;
        // The lock is lifted during Join() only for an end that led to the other one before; both
        // locks are put back afterwards.
        end.lockPathAutoCreation = isLocked_ && !leadsOn_;
        Neighbour->lockPathAutoCreation = neighbourIsLocked && !neighbourLeadsHere_;
        roads->Join(end, *Neighbour);
        lanesBetween_->GiveTo({&end, Neighbour.Get()});
        Neighbour->lockPathAutoCreation = neighbourIsLocked;
    }
    end.lockPathAutoCreation = isLocked_;
}

}  // namespace city
