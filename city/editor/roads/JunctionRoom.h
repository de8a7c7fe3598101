#pragma once

#include "city/City.h"
#include "engine/scene/Object.h"

#include <functional>
#include <vector>

namespace city {

class RoadSegmentCreator;
class TrafficNode;

// Where a junction or a corner was let go. Throws ChangeRefused if it lies on another one, or so near that cars would wait for
// each other in both. One of them may be a bridge, and streets have rules of their own.
void RefuseWithoutRoom(const RoadSegmentCreator& segment);

// A street from an arm that goes on as another one before it comes to the next junction, as at a stop. The short piece up to
// there may have no room to bend, and then lies over the other arms.
struct CutStreet {
    Ref<TrafficNode> Arm, Cut;  // the latter where it goes on
};
std::vector<CutStreet> FindCutStreets(const RoadSegmentCreator& segment);  // that cars can follow
// Once the segment was moved and they were laid anew. Throws ChangeRefused where cars can't follow one any more.
void RefuseFoldedStreets(const std::vector<CutStreet>& streets);

// As RefuseWithoutRoom, after a change by which it may grow. One that had no room before, in a town of an earlier version, can
// be changed.
void ChangeWithRoom(const RoadSegmentCreator& segment, const std::function<void()>& change);

}  // namespace city
