#pragma once

#include "city/road/RoadTypes.h"
#include "engine/base/Maths.h"

#include <algorithm>
#include <optional>
#include <vector>

namespace city {

class RoadParent;
class RoadSegmentCreator;
class RoadSegmentPlacer;
class TrafficNode;

// A street between two nodes: drawn, or one that two segments got by themselves.
struct StreetCourse {
    RoadSegmentCreator* Drawn = nullptr;
    std::vector<RoadSegmentCreator*> Continuations;  // drawn streets in line with it, which become part of it once it is cut
    TrafficNode *First = nullptr, *Last = nullptr;
    std::vector<Vec3> Points;  // of its middle
    std::vector<Vec3> Places;  // for parking, beside it
    bool FirstIsOpen = false, LastIsOpen = false;
    bool RunsBack = false;    // one way, from the last point to the first
    bool IsRing = false;      // its ends are joined to each other
    bool EndsAtStop = false;  // of a ring, which then can't be open elsewhere
    // Junctions that are only planned yet. The street will end there, and not at its nodes.
    std::optional<Vec3> FirstJunction = {}, LastJunction = {};
    std::vector<Vec3> Bent = {};  // the points with a bend that they lead round as a corner. Empty: there is none
};

// A ring without a junction consists of two streets. They become one that stays open somewhere, since no segment is its own
// neighbour, and no junction fits near there: between the two, or on the other side of the ring.
enum class RingIsOpen { BetweenStreets, Opposite };

struct StreetCourses {
    std::optional<StreetCourse> Own;
    std::vector<StreetCourse> Others;

    bool HasRing() const { return (Own && Own->IsRing) || std::ranges::any_of(Others, &StreetCourse::IsRing); }
};

struct StreetMeeting {
    Vec3 Place;
    size_t Stretch, OtherStretch;  // the indices of their last points

    bool operator==(const StreetMeeting&) const = default;
};

// The neighbour, or the end that will be it once streets are connected.
TrafficNode* NextTo(const TrafficNode& end, const RoadParent& roads);
// None where the street was not drawn.
std::optional<StreetCourse> DrawnCourse(RoadSegmentCreator& street, const RoadParent& roads);
// The course of the street, and those of all others. Streets that go on into each other have one.
StreetCourses FindCourses(RoadSegmentCreator& street, const RoadParent& roads, RingIsOpen ring);
std::vector<StreetMeeting> FindMeetings(const StreetCourse& course, const StreetCourse& other);

// Adds the streets that go on from either end, and takes them out of `others`.
void Lengthen(StreetCourse& course, std::vector<StreetCourse>& others, const RoadParent& roads, RingIsOpen ring);
// Makes one street of them.
void TakeContinuations(const StreetCourse& course, RoadSegmentPlacer& placer);

// Where a street was cut, or goes on into another one, several stretches lie in line.
void JoinStretches(std::vector<Vec3>& line);

}  // namespace city
