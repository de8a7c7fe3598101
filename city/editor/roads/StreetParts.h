#pragma once

#include "city/editor/roads/Branch.h"

#include <array>
#include <string>
#include <vector>

namespace city {

// A part of a line that leads across junctions which are there already, or lengthens a street. It gets a street of its own
// between two of them, or from one to an end of the line.
struct StreetPart {
    std::vector<Vec3> Line;
    size_t Next = 1;                           // the first point of the whole line behind its beginning
    std::optional<Branch> From = {}, To = {};  // the junctions; none at an end of the whole line
    Ref<TrafficNode> Start = {}, End = {};     // of the roads that it joins: an open end, or later the junction's arm
};

// None where the line leads across no junction and lengthens no street. What would lie upon another street, or be only a stump
// behind a junction, is left out. `joined` are the nodes of other roads from which and to which the line leads, or null.
std::vector<StreetPart> FindPartsBetweenJunctions(const RoadSegmentCreator& street, std::span<const Vec3> line,
                                                  const std::array<const TrafficNode*, 2>& joined);

bool LiesOnOtherStreets(std::span<const Vec3> line, const RoadSegmentCreator& street);  // all along

struct TakenArms {
    std::vector<NewArm> New;
    std::string Fault;  // of a street that would lead there; empty: it has none
};
// Leads each part from arm to arm. Nothing is changed where a junction has no room for them.
TakenArms TakeArms(std::vector<StreetPart>& parts);
void RemoveArmsWithoutStreet(std::span<const NewArm> arms);  // their junctions shrink again

}  // namespace city
