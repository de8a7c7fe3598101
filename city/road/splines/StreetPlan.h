#pragma once

#include "city/road/splines/RSGeneratorConfig.h"

#include <array>
#include <span>

// The geometry of a conversion, before any segment exists.
namespace city {

struct StreetPlan {
    std::vector<Vec3> Points;  // of its middle
    int Lanes = 1;             // each way
    float LaneWidth = 4, DividerWidth = 0, SpeedLimit = 60;
    bool IsOneWay = false, HasFootpaths = true;
    bool RunsBack = false;  // a one-way street that is driven from the last point to the first

    float HalfWidth() const { return LaneWidth * static_cast<float>(Lanes) * (IsOneWay ? 0.5f : 1) + DividerWidth / 2; }
    float Length() const;
    bool CanBeDriven() const;  // it bends by 120 degrees at most at a point, and climbs by 45
    Vec3 End(bool atEnd) const { return atEnd ? Points.back() : Points.front(); }
    Vec3 PointFrom(bool atEnd, float distance) const;
    Vec3 DirectionFrom(bool atEnd, float distance) const;  // level, and away from that end
    // The street now ends at this point, which lies about so far from its old end, and leaves it in this direction.
    void Trim(bool atEnd, float distance, const Vec3& point, const Vec3& direction);
};

// One end of a street at a crossing.
struct Arm {
    StreetPlan* Street;
    bool ByEnd;
    Vec3 Position{0}, Direction{0};  // of the crossing's node, which looks out
};

// Where one of two streets bends, their middle lines meet in a corner beside the middle of the crossing. This is the share of
// its room that a corner with this cosine needs: all up to 120 degrees, and none from 143 on, where they may meet far away.
float ShareOfCorner(float cosine);
// False when two of them run on top of each other for long.
bool ArmsLeaveApart(std::span<const Arm> arms);
// Puts the arms in the order of a crossroad's nodes, finds where those stand, and lets each street begin `gap` metres beyond.
// False where two of them bend along each other, and their lanes have no room.
bool LayArms(std::span<Arm> arms, float gap);
// Two streets that go on into each other end `gap` metres apart, face to face. A corner between them is rounded.
void LayJoint(const Arm& first, const Arm& second, float gap);
// Makes a crossroad of three or four arms that were laid.
void BuildCrossing(RoadSegmentCreator& creator, std::span<const Arm> arms);

}  // namespace city
