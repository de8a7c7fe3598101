#pragma once

#include "city/road/Path.h"

#include <span>

// The streets that segments get to their neighbours by themselves.
namespace city {

// Whether it turns too sharply for cars, at its ends or between them.
bool HasKink(const Path& street);

// Where its two ends do not lie in line, since a segment was moved aside, such a street bends twice. `before` were its
// control points: one that a designer has shaped stays as it is.
void BendToNeighbour(Path& street, std::span<const Vec3> before);

// A node has one street. Where a segment was placed beside it, two others may see the same node, and their lanes would lie upon
// each other: only that one keeps its street to which the node itself leads.
void RemoveStreetsToTakenNodes(const std::vector<TrafficNode*>& nodes);

}  // namespace city
