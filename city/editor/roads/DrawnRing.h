#pragma once

#include "city/road/DrawnEnd.h"
#include "engine/base/Maths.h"

#include <vector>

namespace city {

// The other streets of a ring without a junction: the ends by which one comes to them, in their order. Empty where the street
// is part of none.
std::vector<DrawnEnd> RestOfRing(const RoadSegmentCreator& street);

// Who may drive in the lanes of this street may do so all round its ring, also in the short piece that closes it. Elsewhere,
// the gap to the next street follows.
void GiveGroupsOn(RoadSegmentCreator& street);

// A ring has no end where one of its streets goes on as the next. That lies elsewhere afterwards, so that a stop fits at this
// place in the street.
void MakeRoomInRing(RoadSegmentCreator& street, const Vec3& place);

// Where one keeps to the right, a roundabout leads round against the clock. Streets that were just drawn to a ring will do so
// once they are one-way. Gives whether the street is so already, and is still to be built the other way with its ring.
bool TurnAgainstClock(RoadSegmentCreator& street);

}  // namespace city
