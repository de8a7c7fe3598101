#pragma once

namespace city {

class RoadSegmentCreator;

// A junction or a corner on which this one lies, or so near that cars would wait for each other in both. Null where there is
// none, or one of them is a bridge. Streets have rules of their own.
const RoadSegmentCreator* FindJunctionTooNear(const RoadSegmentCreator& segment);
// After it was moved, turned or has grown. Throws ChangeRefused if there is one.
void RefuseWithoutRoom(const RoadSegmentCreator& segment);

}  // namespace city
