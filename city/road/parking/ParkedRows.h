#pragma once

#include "city/road/ParkingLineBuilder.h"

#include <span>

namespace city {

std::vector<Vec3> PlacesOf(const RoadSegmentCreator& street);
// Metres along the street from one of its points to a place beside it, however far aside that lies.
float MetresToPlace(std::span<const Vec3> line, const Vec3& point, const Vec3& place);
// The points of a lane that a car passes before it swings in, towards the next point of its way into a place. Right behind a
// bend, it swings in a little later, so that the ways into all places of the row go round that.
std::vector<Vec3> LaneBefore(std::span<const Vec3> lane, Vec3& swingsIn, const Vec3& next);
void TakeSpeedOfLane(const Path& wayIn, const Path& lane, int shared);  // on so many of its points

// The rows of parking places of a street while it is cut. The rows stay where they are, each beside the part of the street that
// lies there then.
class ParkedRows {
public:
    void TakeFrom(RoadSegmentCreator& street);  // which is a drawn street again
    void PutBeside(std::span<RoadSegmentCreator* const> streets);

private:
    std::vector<ParkingLineData> rows_;  // their points lie in the world
};

}  // namespace city
