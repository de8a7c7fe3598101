#pragma once

#include "city/road/ParkingLineBuilder.h"

#include <span>

namespace city {

std::vector<Vec3> PlacesOf(const RoadSegmentCreator& street);

// The rows of parking places of a street while it is cut. They stay where they are, each beside the part that lies there then.
class ParkedRows {
public:
    void TakeFrom(RoadSegmentCreator& street);  // which is a drawn street again
    void PutBeside(std::span<RoadSegmentCreator* const> streets);

private:
    std::vector<ParkingLineData> rows_;  // their points lie in the world
};

}  // namespace city
