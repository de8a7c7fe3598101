#pragma once

#include <functional>

namespace city {

class RoadSegmentCreator;

// Where a junction or a corner was let go. Throws ChangeRefused if it lies on another one, or so near that cars would wait for
// each other in both. One of them may be a bridge, and streets have rules of their own.
void RefuseWithoutRoom(const RoadSegmentCreator& segment);
// The same after a change by which it may grow. One that had no room before, in a town of an earlier version, can be changed.
void ChangeWithRoom(const RoadSegmentCreator& segment, const std::function<void()>& change);

}  // namespace city
