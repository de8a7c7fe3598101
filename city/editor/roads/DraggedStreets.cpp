/*
 * Works out the bends of dragged streets from the line they were drawn with, not from what the
 * last drag left. Move and Turn take streets in hand and gather their offsets, LeadBack lays the
 * drawn line anew with these offsets, and Remember writes the courses to the streets and empties
 * the list. Streets have to be taken in hand before anything moves, since their line is read at
 * that moment. One that goes in between is listed with its RoadParent, from which
 * TakeStreetsWithRoom hands it out again and TakeUp puts it in hand.
 */
#include "city/editor/roads/DraggedStreets.h"

#include "city/editor/roads/PulledStreets.h"
#include "city/editor/roads/StreetEnds.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/scene/SceneObject.h"

#include <algorithm>
#include <ranges>

namespace city {

// Point by point, so lines with different numbers of points are never alike, even if they cover
// the same course. Two empty lines are.
static bool AreAlike(const std::vector<Vec3>& line, const std::vector<Vec3>& other) {
    constexpr float Same = 0.02f;  // metres
    return std::ranges::equal(line, other, [](const Vec3& a, const Vec3& b) { return Distance(a, b) < Same; });
}

// The line that the last drag left tells whether the course still holds: once a point has been
// changed by 2 cm or more, Drawn is out of date and the present line counts. An empty Now matches
// no line that has points.
std::vector<Vec3> LineBeforeDrags(const DrawnStreet& street) {
    std::vector<Vec3> line = street.Line();
    return AreAlike(street.course.Now, line) ? street.course.Drawn : line;
}

// Both nodes of the street must exist. The neighbours may stand where earlier drags have put them,
// so the gathered offsets are taken off: a neighbour at x = 30 whose end was moved by 10 is noted
// at 20. TakeUp reverses this.
static std::optional<LostStreet> BeforeDrag(RoadSegmentCreator& street, const DraggedCourse& course) {
    TrafficNode *first = street.TryToGetNode(0), *last = street.TryToGetNode(1);
    TrafficNode *before = NeighbourOf(*first), *behind = NeighbourOf(*last);
    if (!before || !behind || street.HasParkingPlaces() || street.drawnStreet.joinsLanes) return std::nullopt;
    LostStreet lost{.First = before,
                    .Last = behind,
                    .PlaceOfFirst = before->Owner().Position() - course.FirstEndMoved,
                    .PlaceOfLast = behind->Owner().Position() - course.LastEndMoved,
                    .Drawn = course.Drawn,
                    .Lanes = LaneRules(*first, *last)};
    lost.LaneSettings() = street.LaneSettings();
    lost.LimitsAndFootpaths() = street.LimitsAndFootpaths();
    return lost;
}

// Nobody has changed what lies there now.
static bool IsAsItWasLost(const LostStreet& street) {
    // The two neighbours must still be joined directly to each other, as they are once the street
    // between them has gone.
    if (!street.First || !street.Last || NeighbourOf(*street.First) != street.Last.Get()) return false;
    const LaneRules now(*street.First, *street.Last);
    return now.AreForSame(street.LanesInPlace) && now.HaveSameLimits(street.LanesInPlace);
}

std::vector<LostStreet> TakeStreetsWithRoom(RoadParent& roads) {
    const auto hasNoRoom = [](const LostStreet& street) {
        return Distance(street.First->Owner().Position(), street.Last->Owner().Position()) < ShortestBetweenJunctions;
    };
    std::vector<LostStreet>& lost = roads.lostStreets;
    // This comes first, since hasNoRoom follows First and Last without asking whether they are
    // still there.
    std::erase_if(lost, [](const LostStreet& street) { return !IsAsItWasLost(street); });
    // Gives the rear part, for which hasNoRoom is false. Of A, B and C, where only B has room, the
    // order becomes A, C, B: B is handed out, and A and C stay listed in their order.
    const auto withRoom = std::ranges::stable_partition(lost, hasNoRoom);
    std::vector<LostStreet> streets(withRoom.begin(), withRoom.end());
    lost.erase(withRoom.begin(), withRoom.end());
    return streets;
}

// Each street is in hand once. The reference holds only until the next street is added, which may
// move the list, so callers use it at once.
DraggedCourse& DraggedStreets::CourseOf(RoadSegmentCreator& street) {
    const auto found = std::ranges::find(inHand_, &street, [](const InHand& one) { return one.Street.Get(); });
    if (found != inHand_.end()) return found->Course;
    const std::vector<Vec3> line = street.drawnStreet.Line();
    const DraggedCourse& known = street.drawnStreet.course;
    // A course that still fits is carried on with its offsets, so several drags add up. Otherwise
    // the present line counts as drawn.
    const DraggedCourse course = AreAlike(known.Now, line) ? known : DraggedCourse{line, line};
    // What is needed to bring the street back is noted now, while it still exists and has its
    // neighbours.
    return inHand_.emplace_back(street, course, BeforeDrag(street, course)).Course;
}

// Each end must belong to a street. Offsets add up over the whole drag: 3 metres there and 3 back
// leave zero, and LeadBack then lays the line as it was drawn.
void DraggedStreets::Move(RoadSegmentCreator& segment, const std::vector<TrafficNode*>& ends, const Vec3& offset) {
    if (!segment.drawnStreet.Line().empty()) CourseOf(segment).Moved += offset;
    for (const TrafficNode* end : ends) {
        auto& street = *end->Owner().GetInParents<RoadSegmentCreator>();
        (street.GetNodeIndex(*end) == 0 ? CourseOf(street).FirstEndMoved : CourseOf(street).LastEndMoved) += offset;
    }
}

static bool HasMoved(const DraggedCourse& course) {
    return course.Moved != Zero || course.FirstEndMoved != Zero || course.LastEndMoved != Zero;
}

void DraggedStreets::Turn(const std::vector<TrafficNode*>& ends) {
    for (const TrafficNode* end : ends) {
        auto& street = *end->Owner().GetInParents<RoadSegmentCreator>();
        // Called only to take the street in hand with the line that it has before the turn. No
        // offset is added.
        if (!HasMoved(street.drawnStreet.course)) CourseOf(street);
    }
}

void DraggedStreets::LeadBack(RoadSegmentPlacer& placer) {
    constexpr float Near = 10;  // metres
    for (const auto& [street, course, before] : inHand_) {
        // In the first drag, Drawn and Now are the same line, so there are no older bends to undo
        // and the street is skipped. One from TakeUp has an empty Now and counts as dragged.
        const bool wasDragged = !AreAlike(course.Drawn, course.Now);
        const std::array endsMoved{course.FirstEndMoved, course.LastEndMoved};
        if (!street || street->drawnStreet.Line().empty() || !wasDragged) continue;
        const bool isParked = street->HasParkingPlaces();  // what lies before its places is led to a junction anew later
        const bool liesAside = course.Moved != Zero;       // of its junctions: it bends within its own length
        // Led on from the bends of a drag before, it would find no room behind its places where it had some as it was drawn.
        const auto canBendAnew = [&](const Vec3& offset) {
            return (isParked || liesAside || Length(offset) < Near) && std::abs(offset.y) < 0.01f;
        };
        // Both ends have to pass. With ends moved by 4 and 12 metres, a street that has no places
        // and was not moved itself stays as the drag left it.
        if (!std::ranges::all_of(endsMoved, canBendAnew)) continue;
        const bool comesAlong = !isParked && IsShortDeadEnd(*street, PathHelper::LengthOf(course.Drawn));
        std::vector<Vec3> line = course.Drawn;
        // A short dead end is shifted as a whole instead of bending. The sum is the offset of the
        // one end that moved, as long as the other is zero.
        for (Vec3& point : line) point += course.Moved + (comesAlong ? endsMoved[0] + endsMoved[1] : Zero);
        if (AreAlike(line, street->drawnStreet.Line())) continue;
        street->drawnStreet.ChangeBesidePlaces([&] { street->drawnStreet.SetCustomPath(line); });
        for (const int index : {0, 1}) {
            TrafficNode& end = *street->TryToGetNode(index);
            // For an end moved by (3, 0, 4) that points along (0, 0, 1), only (0, 0, 4) is left in
            // a street that was moved itself. The rest is up to LeadMovedStreetBack.
            const Vec3 along = end.Owner().Forward();
            // Of a street that was dragged itself, an end that slants would leave no room for the bends to a junction far
            // aside.
            const Vec3 offset = !liesAside ? endsMoved[index] : along * Dot(endsMoved[index], along);
            if (offset != Zero && !comesAlong && !isParked) PullEndTo(*street, end, end.Owner().Position() + offset);
            if (TrafficNode* next = NeighbourOf(end)) street->Owner().GetInParents<RoadParent>()->Join(end, *next);
        }
        if (isParked) continue;
        if (liesAside) {
            LeadMovedStreetBack(*street);
            continue;
        }
        // The street was not moved itself either, or it would not come this far, so the drawn line
        // already fits its neighbours.
        if (endsMoved == std::array{Zero, Zero}) continue;
        for (const int index : {0, 1}) {
            TrafficNode* arm = street ? NeighbourOf(*street->TryToGetNode(index)) : nullptr;
            if (arm) LeadStreetAnew(*arm, placer);  // the street may go, where it has no room
        }
    }
}

void DraggedStreets::Remember() {
    for (auto& [street, course, before] : inHand_) {
        // The street is gone, so its roads are found through the neighbour before it. Without both
        // neighbours it is forgotten.
        auto* roads =
            !street && before && before->First && before->Last ? before->First->Owner().GetInParents<RoadParent>() : nullptr;
        if (roads) {
            // The lane rules where the neighbours now meet. IsAsItWasLost compares with them later
            // to notice changes.
            before->LanesInPlace = LaneRules(*before->First, *before->Last);
            roads->lostStreets.push_back(std::move(*before));
        }
        if (!street) continue;
        course.Now = street->drawnStreet.Line();
        // Asked before the course is moved from. A street that is back where it was drawn gets an
        // empty course, so the next drag starts from its line.
        const bool isBack = AreAlike(course.Drawn, course.Now) && !HasMoved(course);
        street->drawnStreet.course = isBack ? DraggedCourse() : std::move(course);
    }
    inHand_.clear();
}

// Both neighbours must exist. The offsets are how far these have moved since the street was drawn:
// noted at x = 20 and now at 24, an end has moved by 4. Now stays empty, so that LeadBack does not
// skip the street.
void DraggedStreets::TakeUp(RoadSegmentCreator& street, const LostStreet& lost) {
    const DraggedCourse course{.Drawn = lost.Drawn,
                               .Now = {},
                               .FirstEndMoved = lost.First->Owner().Position() - lost.PlaceOfFirst,
                               .LastEndMoved = lost.Last->Owner().Position() - lost.PlaceOfLast};
    inHand_.emplace_back(street, course, lost);
}

}  // namespace city
