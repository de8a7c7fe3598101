/*
 * Keeps the settings of several streets that are about to become one, and hands them to the parts
 * that this is cut into later. The constructor reads the old streets into stretches sorted along
 * the course, so it must run before they are joined. GiveTo() first lets CutAgain() part the new
 * street where neighbouring stretches differ, then gives each part the settings of the stretch
 * nearest to its middle.
 */
#include "city/road/segments/KeptStretches.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"

namespace city {

static Vec3 MiddleOf(std::span<const Vec3> line) { return PathHelper::PointAlong(line, PathHelper::LengthOf(line) / 2); }

// Also where the first line lies ahead of the other one, such as beside the short piece that closes a ring.
static bool RunsAlong(std::span<const Vec3> line, std::span<const Vec3> other) {
    const Vec3 middle = MiddleOf(line);
    const auto wayBeside = [&](std::span<const Vec3> points) {
        const int stretch = PathHelper::NearestStretch(points, middle);
        return points[stretch + 1] - points[stretch];
    };
    return Dot(wayBeside(line), wayBeside(other)) > 0;
}

KeptStretches::KeptStretches(const StreetCourse& course) {
    constexpr float Shortest = 15;  // metres; the short piece that closes a ring becomes like the rest of it
    // With nothing to join, stretches_ stays empty, and GiveTo() then changes nothing.
    if (course.Continuations.empty()) return;
    std::vector<RoadSegmentCreator*> streets = course.Continuations;
    streets.push_back(course.Drawn);
    for (RoadSegmentCreator* street : streets) {
        std::vector<Vec3> line = street->drawnStreet.Line();
        if (PathHelper::LengthOf(line) < Shortest) continue;
        const TrafficNode *first = street->TryToGetNode(0), *last = street->TryToGetNode(1);
        // The line and its two nodes are turned together, since the seams in CutAgain() rely on
        // each line running along the course.
        if (!RunsAlong(line, course.Points)) {
            std::ranges::reverse(line);
            std::swap(first, last);
        }
        stretches_.push_back({std::move(line), street->LimitsAndFootpaths(), LaneRules(*first, *last)});
    }
    std::ranges::sort(stretches_, {},
                      [&](const Stretch& one) { return PathHelper::MetresAlong(course.Points, MiddleOf(one.Line)); });
}

void KeptStretches::CutAgain(std::vector<RoadSegmentCreator*>& parts) const {
    constexpr float OnStreet = 1;  // metre from its middle
    for (size_t i = 1; i < stretches_.size(); ++i) {
        const Stretch &before = stretches_[i - 1], &behind = stretches_[i];
        if (before.LimitsAndFootpaths == behind.LimitsAndFootpaths && before.Lanes.HaveSameLimits(behind.Lanes)) continue;
        // The middle of the gap between the two: an end at x = 40 and a start at x = 46 give a
        // seam at x = 43.
        const Vec3 seam = (before.Line.back() + behind.Line.front()) * 0.5f;
        const auto hasRoom = [&](const RoadSegmentCreator* part) {
            const std::vector<Vec3> line = part->drawnStreet.Line();
            return PathHelper::DistanceTo(line, seam) < OnStreet &&
                   DrawnStreet::PlanCut(line, {}, seam, DrawnStreet::Gap).Obstacle.empty();
        };
        const auto part = std::ranges::find_if(parts, hasRoom);
        RoadSegmentCreator* rest = part != parts.end() ? (*part)->drawnStreet.CutCustomPath(seam) : nullptr;
        // Where no part has room, the seam is dropped, and GiveTo() picks a single stretch for the
        // whole part.
        if (!rest) continue;
        (*part)->Owner().GetInParents<RoadParent>()->Join(*(*part)->TryToGetNode(1), *rest->TryToGetNode(0));
        // Comes after Join(), because push_back() may move the elements and leave the iterator
        // dangling. Later seams can fall into the new part too.
        parts.push_back(rest);
    }
}

void KeptStretches::GiveTo(std::vector<RoadSegmentCreator*>& parts) const {
    if (stretches_.empty()) return;
    CutAgain(parts);
    for (RoadSegmentCreator* part : parts) {
        const std::vector<Vec3> line = part->drawnStreet.Line();
        const Stretch& here = *std::ranges::min_element(
            stretches_, {}, [&](const Stretch& one) { return PathHelper::DistanceTo(one.Line, MiddleOf(line)); });
        if (part->LimitsAndFootpaths() != here.LimitsAndFootpaths) {
            part->LimitsAndFootpaths() = here.LimitsAndFootpaths;
            part->drawnStreet.RecalculateCustomPath(/*recreatePath=*/false, /*attachExternalPaths=*/true);
        }
        const bool runsAlong = RunsAlong(line, here.Line);
        // Node 0 comes first if the part runs along the stretch, otherwise node 1, to match the
        // order in which the lanes were read.
        here.Lanes.GiveTo({part->TryToGetNode(!runsAlong), part->TryToGetNode(runsAlong)});
    }
}

}  // namespace city
