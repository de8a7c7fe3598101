#pragma once

namespace city {

class RoadParent;

// Names the streets that cars get into and never out of, such as a loop that comes back to its crossing beside itself: no turn
// is as sharp as that. The roads have to be baked.
void WarnOfClosedLoops(const RoadParent& roads);

}  // namespace city
