#pragma once

#include "city/road/DrawnEnd.h"
#include "engine/base/Maths.h"
#include "engine/scene/Object.h"

#include <span>

namespace city {

class DrawnStreet;
class RoadParent;
class RoadSegmentCreator;
class RoadSegmentPlacer;
class TrafficNode;

inline constexpr float RoomToMerge = 20;               // metres between two roads that differ in their lanes
inline constexpr float ShortestBetweenJunctions = 20;  // metres between two arms for a street of its own

// The free end of a street may have been turned by hand. What begins there goes on along the street all the same.
Vec3 WayOnFrom(const TrafficNode& node);
bool LiesAhead(const TrafficNode& node, const Vec3& point);
// How a drawn street leaves the node of a segment, on its way to the next point: straight at first, and then by a corner in
// line with that node where the street turns to the point. The lanes have `gap` metres to fan out and merge; it may begin
// `given` metres nearer, or behind the node.
std::vector<Vec3> LeadAway(const TrafficNode& node, const Vec3& next, float gap = RoomToMerge, float given = 0);

// A junction's arm may begin beyond the point to which a street was led from it, or right beside that. Without room for a bend,
// the street ends straight ahead of the arm.
void EndAhead(std::vector<Vec3>& line, const TrafficNode& arm, const DrawnStreet& street);

// A line that begins at the end of another road leads on from there. Where it turns, a drawn street gives way to its bend, so
// that the two run as if they had been drawn in one go.
struct MovedEnd {
    Ref<TrafficNode> Node;
    Vec3 Before;
    Quat RotationBefore;
};
MovedEnd LeadOn(std::vector<Vec3>& line, TrafficNode& end, const TrafficNode& own);

// Two streets that end a little beyond the place where they cross are meant to meet there. Both then end at it, and the line
// can be led on from the other street's end. None where the line does not begin so.
std::optional<MovedEnd> MeetAtCorner(std::vector<Vec3>& line, const RoadSegmentCreator& own);

float GapBetween(const TrafficNode& one, const TrafficNode& other);  // metres between the ends of two streets
// A street that bends on its whole way between two arms, without the metres in which its lanes merge behind the first and
// before the second one.
std::vector<Vec3> BendWithMerges(const TrafficNode& from, const TrafficNode& to, float behind, float before);
// Whether two ends face each other, and long vehicles can follow a street between them.
bool CanBendBetween(const TrafficNode& from, const TrafficNode& to);
bool HasKinkBefore(const TrafficNode& end);  // in the way between it and its neighbour
bool HasCorner(std::span<const Vec3> line);  // one that is too sharp for a street

// What is set for the lanes of a street also holds in the gaps up to the next ones, and where lanes merge before a junction.
void GiveRulesToGap(const DrawnEnd& end);
void GiveRulesToGaps(RoadSegmentCreator& street);

// A junction that was dragged onto a street, or has grown over its end: the street begins ahead of the arm then.
void ShortenBefore(const TrafficNode& arm, const TrafficNode& end);

bool HasOpenEnd(const RoadSegmentCreator& segment);
// Such a street comes along with its junction unchanged. Else one could drag the junction past the street's far end, which
// would make a hook of the street.
bool IsShortDeadEnd(const RoadSegmentCreator& street);

// The short dead end before a junction comes along with that. When the end itself was dragged, it stays there.
enum class DeadEnd { ComesAlong, Stays };
// The drawn street that ends before this arm is led to it anew where cars could not follow it. One without any room goes, and
// the arm joins the next segment. Gives whether there was one, which is still to be connected.
bool LeadStreetAnew(TrafficNode& arm, RoadSegmentPlacer& placer, DeadEnd deadEnd = DeadEnd::ComesAlong);
bool LeadStreetsAnew(RoadSegmentCreator& junction, RoadSegmentPlacer& placer);  // after it was moved or turned
// A street whose course nobody set by hand follows its ends, however often they are dragged. While they are, the street is
// straight. Afterwards one that turned aside right behind its junction leaves it straight, and then bends.
void StraightenToJunction(TrafficNode& arm);         // before that, or the far end of its street, is moved or turned
TrafficNode* ArmBeyond(const TrafficNode& openEnd);  // at the other end of its drawn street; null: there is none

// The street keeps what it can of its course, and comes to the arm in another way: beside its parking places, or up to its
// middle without any, it stays as it is. False where no way leads on from there; then it is still to be laid back.
bool LeadEndAnew(const TrafficNode& arm, const DrawnEnd& end);
// After points of a drawn street were moved. It leads straight on behind a junction before it bends, or whoever waits at the
// line there would stand aslant, and reach into the oncoming lane.
void RoundBends(RoadSegmentCreator& street);
// Before segments are connected: what lies between a moved junction and the parking places of a street is led to it anew.
// Throws ChangeRefused where a street has no room for that.
void LeadParkedStreetsAnew(const RoadSegmentCreator& junction);
// The same after a street itself was moved: it bends to the junctions before its ends, which stay where they are.
void LeadMovedStreetBack(RoadSegmentCreator& street);
std::vector<Ref<TrafficNode>> OpenEndsOfStreets(const RoadParent& roads);  // that were drawn, before segments are connected
// Before segments are connected: a street that its junctions have pushed together is laid anew between them, and one without
// any room goes. Otherwise the two arms would see each other, and leave it behind.
void FitStreetsIntoRoom(RoadSegmentCreator& junction, RoadSegmentPlacer& placer);

}  // namespace city
