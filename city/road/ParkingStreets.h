#pragma once

#include "city/road/RoadTypes.h"

// The parking street: a straight segment with six places on either side. Lay it before the roads are connected.
namespace city {

constexpr float ParkingStreetLength = 78;  // metres between its two nodes

// `lanes` is 1 to 3, each way. With a yaw of 0 it runs along z. Null, after a log line, when its template is missing.
RoadSegment* AddParkingStreet(RoadParent& roads, const Vec3& position, float yaw, int lanes = 1);
// Puts one into that share (0 to 1) of the straight streets that are long enough, and gives their number.
int AddParkingStreets(RoadParent& roads, float share, int seed);

}  // namespace city
