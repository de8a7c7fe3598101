#pragma once

#include "city/traffic/obstacles/TrafficObstacleUtils.h"

// Who would touch whom in a crossing. A long vehicle sweeps more ground in a turn than its width.
namespace city::CrossroadTouch {

using Road = TrafficObstacleUtils::Road;

// Whether others have to reckon with a car where it is. One that has only begun to move does not clear the way yet.
inline bool Stands(const CarHashData& car) { return car.Speed < 0.5f; }  // m/s

// Whether a path is a turn, or leads straight ahead over a crossing to a street that bends there.
bool Bends(const PathGraph& graph, int path);

// Whether a car that waits at the end of this street still has its tail on what leads there.
inline bool IsTooShortFor(float length, const PathData& street) {
    constexpr float ToLine = 4;  // metres that are kept from it
    return street.PathLength < length + ToLine;
}

// Whether the other car reaches into the car's next path. Paths that merge run close together long before they meet.
bool StandsOnWayOf(const PathGraph& graph, const CarHashData& other, const CarHashData& car);

// The same for one that keeps to no path: it may as well stand on the lane beside.
bool StraysOntoWayOf(const PathGraph& graph, const CarHashData& stray, const CarHashData& car);

// Whether somebody who was shoved off his way over the crossing waits there, out of this car's way.
bool WaitsAsideOf(const Road& road, const CarHashData& other, const CarHashData& car);

// Whether a car on a conflicting path has still to clear the point where the two meet. One that is abandoned, or has to wait
// for its next green, blocks only where it stands. Where paths meet at a flat angle, a car is in the way well beyond the
// point, and it may yet stop there.
bool Blocks(const Road& road, const CarHashData& other, const IntersectPathInfo& crossing, const CarHashData& car);

// Whether a car that comes out of its turn would touch the other one, if that stood at the start of this lane beside its own.
bool SweepsStartOf(const PathGraph& graph, const CarHashData& car, int lane, const CarHashData& other);

// Whether the two would touch on ways side by side.
bool WouldTouch(const PathGraph& graph, const CarHashData& car, int path, const CarHashData& other, int otherPath,
                float distance);

}  // namespace city::CrossroadTouch
