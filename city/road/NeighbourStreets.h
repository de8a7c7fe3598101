#pragma once

#include "city/road/Path.h"

#include <span>
#include <vector>

// The streets that segments get to their neighbours by themselves.
namespace city {

class RoadSegmentCreator;
struct MissingStreet;

SceneObject* SegmentOf(const TrafficNode& node);            // the node's own object where it belongs to no segment
TrafficNode* EndOfStreet(const TrafficNode& node);          // to which the node's street leads; null: there is none
TrafficNode* NeighbourOf(const TrafficNode& node);          // the same, also where a one-way street leads into the node
bool IsWithoutStreets(const RoadSegmentCreator& junction);  // no cars come there
// The end of another one-way street that faces this one. Both lead to the gap between them, or away from it, so that no lane
// joins them. Null: there is none.
TrafficNode* OpposedEnd(const TrafficNode& node);

// Whether cars that have come round a loop, without another junction on their way, turn into it again here.
bool LeadsBackIntoLoop(const Path& way);

// The middle of a street between two nodes, from one distance behind the first to another before the last. It is straight where
// they lie in line, and else bends twice.
bool AreInLine(const TrafficNode& from, const TrafficNode& to);
std::vector<Vec3> LineBetween(const TrafficNode& from, const TrafficNode& to, float behind = 0, float before = 0);
// An S or an arc that leaves the first point along `out`, and the last one, seen from there, along `in`.
std::vector<Vec3> BendBetween(const Vec3& first, const Vec3& out, const Vec3& last, const Vec3& in);
float TightestRadius(std::span<const Vec3> line);  // of its bends, in metres

// Whether a way between two nodes turns too sharply for cars, at its ends or between them.
bool HasKink(const Path& way);

// Where its two ends do not lie in line, since a segment was moved aside, such a street bends twice. `before` were its
// control points: one that a designer has shaped stays as it is.
void BendToNeighbour(Path& street, std::span<const Vec3> before);

// Gives a lane of such a street other control points. Cars still appear along it, and slow down in its bends.
void Reshape(Path& lane, const std::vector<Vec3>& line);

// The pavements of two segments join in a straight line. Where the street between them bends, that leads over the road, and
// they run along the street instead. Nobody walks there if the bend leaves no room for them.
void LeadPavementsRoundBends(const std::vector<TrafficNode*>& nodes);

// A node has one street. Where a segment was placed beside it, two others may see the same node, and their lanes would lie upon
// each other: only that one keeps its street to which the node itself leads. Gives those that went.
std::vector<MissingStreet> RemoveStreetsToTakenNodes(const std::vector<TrafficNode*>& nodes);

}  // namespace city
