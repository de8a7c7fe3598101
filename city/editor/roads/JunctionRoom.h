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

// A street may have been cut before it comes to the next junction, as at a stop. The short piece up to there has little room to
// bend, and so has a street whose lanes merge on its way. These are the nodes behind them, as long as cars can follow them.
std::vector<Ref<TrafficNode>> FindCuts(const RoadSegmentCreator& segment);
// Once the segment was moved or turned: the first to which cars can't come from there any more, since the piece folds. It may
// also lie over other arms. Null: there is none.
const TrafficNode* FindCutOff(const std::vector<Ref<TrafficNode>>& cuts);

// From an end of another segment to the next one, as it was before this segment was moved.
struct StreetBefore {
    Ref<TrafficNode> First, Last;
    bool ComesAlong;  // with this segment
};
std::vector<StreetBefore> FindStreetsAround(const RoadSegmentCreator& segment);
// Throws ChangeRefused if one of them is gone since a street that came along would cross another one.
void RefuseAcross(const std::vector<StreetBefore>& streets);

// As RefuseWithoutRoom, after a change by which it may grow. One that had no room before, in a town of an earlier version, can
// be changed.
void ChangeWithRoom(const RoadSegmentCreator& segment, const std::function<void()>& change);

}  // namespace city
