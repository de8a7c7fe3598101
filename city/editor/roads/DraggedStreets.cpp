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

static bool AreAlike(const std::vector<Vec3>& line, const std::vector<Vec3>& other) {
    constexpr float Same = 0.02f;  // metres
    return std::ranges::equal(line, other, [](const Vec3& a, const Vec3& b) { return Distance(a, b) < Same; });
}

DraggedStreets::Course& DraggedStreets::CourseOf(RoadSegmentCreator& street) {
    const auto found = std::ranges::find(inHand_, &street, [](const InHand& one) { return one.Street.Get(); });
    if (found != inHand_.end()) return found->Line;
    const std::vector<Vec3> line = street.drawnStreet.Line();
    const auto known = std::ranges::find_if(known_, [&](const Course& one) { return AreAlike(one.Now, line); });
    return inHand_.emplace_back(street, known != known_.end() ? *known : Course{line, line}).Line;
}

void DraggedStreets::Move(RoadSegmentCreator& segment, const std::vector<TrafficNode*>& ends, const Vec3& offset) {
    if (!segment.drawnStreet.Line().empty()) CourseOf(segment).Moved += offset;
    for (const TrafficNode* end : ends) {
        auto& street = *end->Owner().GetInParents<RoadSegmentCreator>();
        CourseOf(street).EndsMoved[street.GetNodeIndex(*end)] += offset;
    }
}

void DraggedStreets::LeadBack(RoadSegmentPlacer& placer) {
    constexpr float Near = 10;  // metres
    for (const auto& [street, course] : inHand_) {
        const bool wasDragged = !AreAlike(course.Drawn, course.Now);
        const auto isNear = [](const Vec3& offset) { return Length(offset) < Near && std::abs(offset.y) < 0.01f; };
        if (!street || street->drawnStreet.Line().empty() || !wasDragged || !std::ranges::all_of(course.EndsMoved, isNear))
            continue;
        const bool isParked = street->HasParkingPlaces();  // what lies before its places is led to a junction anew later
        const bool comesAlong = !isParked && IsShortDeadEnd(*street, PathHelper::LengthOf(course.Drawn));
        std::vector<Vec3> line = course.Drawn;
        for (Vec3& point : line) point += course.Moved + (comesAlong ? course.EndsMoved[0] + course.EndsMoved[1] : Zero);
        if (AreAlike(line, street->drawnStreet.Line())) continue;
        street->drawnStreet.ChangeBesidePlaces([&] { street->drawnStreet.SetCustomPath(line); });
        for (const int index : {0, 1}) {
            TrafficNode& end = *street->TryToGetNode(index);
            const Vec3 offset = course.EndsMoved[index], place = end.Owner().Position() + offset;
            if (offset != Zero && !comesAlong && !isParked) {
                PullStreetAlong(*street, end, offset);
                street->MoveTrafficNode(end, place, end.Owner().Rotation());
            }
            if (TrafficNode* next = NeighbourOf(end)) street->Owner().GetInParents<RoadParent>()->Join(end, *next);
        }
        if (isParked) continue;
        if (course.Moved != Zero) {
            LeadMovedStreetBack(*street);  // it lies beside its junctions, and bends within its own length
            continue;
        }
        if (course.EndsMoved == std::array{Zero, Zero}) continue;
        for (const int index : {0, 1}) {
            TrafficNode* arm = street ? NeighbourOf(*street->TryToGetNode(index)) : nullptr;
            if (arm) LeadStreetAnew(*arm, placer);  // the street may go, where it has no room
        }
    }
}

void DraggedStreets::Remember() {
    for (auto& [street, course] : inHand_) {
        if (!street || street->drawnStreet.Line().empty()) continue;
        course.Now = street->drawnStreet.Line();
        std::erase_if(known_, [&](const Course& one) { return AreAlike(one.Now, course.Now); });
        known_.push_back(std::move(course));
    }
    inHand_.clear();
}

}  // namespace city
