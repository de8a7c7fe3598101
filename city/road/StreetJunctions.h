#pragma once

#include "city/road/RoadTypes.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace city {

class RoadSegmentCreator;
class RoadSegmentPlacer;

// Where a drawn street finds no room between others at its height.
struct StreetWithoutRoom {
    Vec3 Place;
    std::string Obstacle;     // why no junction fits where it crosses another one. Empty: it lies too close beside that
    bool IsOfItself = false;  // beside an earlier part of its own line
};
std::vector<StreetWithoutRoom> FindPlacesWithoutRoom(RoadSegmentCreator& street);  // the worst ones first

// Where a drawn street leads over or below another one, with room for trams between them. They get no junction.
struct Bridge {
    Vec3 Place;
    float Height;  // metres from the one street to the other
};
std::optional<Bridge> FindBridge(const RoadSegmentCreator& street);

// A drawn street gets a junction with each street that it crosses. Where none fits, they stay as they are, and baking names
// the place.
void LayJunctionsAlong(RoadSegmentCreator& street, RoadSegmentPlacer& placer);

// After the street before it was removed: an arm that the junction only had for that goes, too. Where the two others belong to
// one street, that is whole again.
void RemoveArm(TrafficNode& arm, RoadSegmentPlacer& placer);
// In place of a junction that drawn streets got where they meet: the one that leads through it is whole again if it bends
// there. False, and nothing is changed, where none does.
bool ReplaceByBend(RoadSegmentCreator& junction, RoadSegmentPlacer& placer);
// Two drawn streets that go on into each other become one, if they are alike and make no ring.
void TakeStreetBehind(RoadSegmentCreator& street, RoadSegmentCreator& other, RoadSegmentPlacer& placer);

}  // namespace city
