/*
 * Cuts the line of a street wherever it meets a junction or the free end of a drawn street, and
 * fits the pieces to the junctions' arms. FindPartsBetweenJunctions gathers the cuts, sorts them
 * along the line and splits it, dropping short stumps and pieces already covered by other streets.
 * TakeArms then needs those parts with at least two points each, as it reads the direction of an
 * arm from the point next to the cut. It may add arms to junctions, and RemoveArmsWithoutStreet
 * takes back those that no street has joined.
 */
#include "city/editor/roads/StreetParts.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/base/Log.h"
#include "engine/scene/Stage.h"

#include <ranges>
#include <set>

namespace city {

namespace {

// Where one part ends and the next one begins.
struct Cut {
    std::optional<Branch> Junction;
    Ref<TrafficNode> OpenEnd;  // of a street that lies under the line; null at a junction
    Vec3 Place;
    float Reach;  // metres around it, without a point of the line: at a junction, to its nearest arm
    float Way;    // metres along the line
};

std::optional<Cut> FindCrossed(RoadSegmentCreator& road, std::span<const Vec3> line) {
    constexpr float SameHeight = 3;  // metres
    const Vec3 place = road.Owner().Position();
    const std::optional<Branch> junction = Branch::At(&road, place);
    const std::vector<TrafficNode*> arms = road.Arms();
    if (!junction || junction->IsStreet() || arms.size() < 2) return std::nullopt;
    const auto toArm = [&](const TrafficNode* arm) { return Distance(arm->Owner().Position(), place); };
    const float reach = std::ranges::min(arms | std::views::transform(toArm)), way = PathHelper::MetresAlong(line, place);
    const Vec3 nearest = PathHelper::PointAlong(line, way);
    if (Length(Flat(nearest - place)) > reach || std::abs(nearest.y - place.y) > SameHeight) return std::nullopt;
    return Cut{junction, nullptr, place, reach, way};
}

// A street that the line lengthens.
std::vector<Cut> FindOpenEnds(RoadSegmentCreator& road, std::span<const Vec3> line) {
    constexpr float Beside = 6, Reach = 6;  // metres
    if (!road.drawnStreet.CustomPath()) return {};
    const auto isAside = [&](const Vec3& point) { return PathHelper::DistanceTo(line, point) > Beside; };
    // One point more than 6 m aside rules the street out, so one that only crosses the line gives
    // no cuts.
    if (std::ranges::any_of(road.drawnStreet.Line(), isAside)) return {};
    std::vector<Cut> cuts;
    for (TrafficNode* end : road.Arms()) {
        const Vec3 place = end->Owner().Position();
        // An end with a neighbour is already joined. A street with two free ends gives two cuts,
        // and the part between them is left for LiesOnOtherStreets to drop.
        if (!NeighbourOf(*end)) cuts.push_back({std::nullopt, end, place, Reach, PathHelper::MetresAlong(line, place)});
    }
    return cuts;
}

}  // namespace

// Samples the line every 5 m, at 0, 5 and 10 for one of 12 m, and strikes out what lies near a
// lane. Several streets may cover it together. A line without length has no samples and counts as
// covered, which removes the part between two cuts at the same place.
bool LiesOnOtherStreets(std::span<const Vec3> line, const RoadSegmentCreator& street) {
    constexpr float Step = 5, Beside = 6;  // metres
    std::vector<Vec3> places;
    for (float way = 0, length = PathHelper::LengthOf(line); way < length; way += Step)
        places.push_back(PathHelper::PointAlong(line, way));
    for (const Path* path : street.GetStage().FindAll<Path>()) {
        const std::vector<Vec3> lane = path->WaypointPositions();
        // The street's own lanes would otherwise cover its line.
        if (lane.size() < 2 || path->Owner().IsBelow(street.Owner())) continue;
        std::erase_if(places, [&](const Vec3& place) { return PathHelper::DistanceTo(lane, place) < Beside; });
    }
    return places.empty();
}

std::vector<StreetPart> FindPartsBetweenJunctions(const RoadSegmentCreator& street, std::span<const Vec3> line,
                                                  const std::array<const TrafficNode*, 2>& joined) {
    std::vector<Cut> cuts;
    for (RoadSegmentCreator* road : street.GetStage().FindAll<RoadSegmentCreator>()) {
        const auto isHere = [&](const TrafficNode* node) { return node && node->Owner().IsBelow(road->Owner()); };
        // Roads that the line's ends are already joined to must not cut it again there.
        if (road == &street || std::ranges::any_of(joined, isHere)) continue;
        if (const auto crossed = FindCrossed(*road, line)) cuts.push_back(*crossed);
        std::ranges::copy(FindOpenEnds(*road, line), std::back_inserter(cuts));
    }
    if (cuts.empty()) return {};
    std::ranges::sort(cuts, {}, &Cut::Way);

    const auto isAtCut = [&](const Vec3& point) {
        return std::ranges::any_of(cuts, [&](const Cut& one) { return Distance(one.Place, point) < one.Reach; });
    };
    std::vector<StreetPart> parts{{.Line = {line.front()}}};
    float way = 0;
    auto next = cuts.begin();
    for (size_t i = 1; i < line.size(); ++i) {
        way += Distance(line[i - 1], line[i]);
        // The last point takes all cuts that are left, since rounding can put a cut slightly
        // beyond the summed length. With points at 0, 50 and 100 m and a cut at 60, the first part
        // gets the place at i = 2, and the second starts there with Next = 2, an index into the
        // uncut line.
        for (; next != cuts.end() && (next->Way <= way || i + 1 == line.size()); ++next) {
            parts.back().Line.push_back(next->Place);
            parts.back().To = next->Junction;
            parts.back().End = next->OpenEnd;
            parts.push_back({.Line = {next->Place}, .Next = i, .From = next->Junction, .Start = next->OpenEnd});
        }
        // Points within reach of a cut are left out, or the street would bend inside the junction.
        // The last one stays, so that the final part has an end.
        if (i + 1 == line.size() || !isAtCut(line[i])) parts.back().Line.push_back(line[i]);
    }
    std::erase_if(parts, [&](const StreetPart& part) {
        constexpr float LongestStump = 24, LeastLonger = 6;  // metres: behind a junction, and of a street that goes on
        // Only the first and last part can be open, as a cut closes the others. An open piece of
        // 20 m goes if it starts at a junction, and stays if it lengthens a street.
        const bool isOpen = !(part.From || part.Start || joined[0]) || !(part.To || part.End || joined[1]);
        const float least = part.From || part.To ? LongestStump : LeastLonger;
        return (isOpen && PathHelper::LengthOf(part.Line) < least) || LiesOnOtherStreets(part.Line, street);
    });
    return parts;
}

// A free arm, or a new one. Two parts can't have the same.
static TrafficNode* TakeArm(const Branch& junction, const Vec3& towards, std::set<const TrafficNode*>& taken,
                            std::vector<NewArm>& added) {
    TrafficNode* arm = junction.ArmTowards(towards, added);
    if (!arm || !taken.insert(arm).second) return nullptr;
    arm->hasLostStreet = true;  // two that face each other are joined by their part, and not by themselves
    return arm;
}

// Sets Start and End of the parts at junctions and moves their lines' ends from the middle to the
// arms. On failure Fault holds a piece of a sentence, and the lines keep their points.
TakenArms TakeArms(std::vector<StreetPart>& parts) {
    TakenArms arms;
    std::set<const TrafficNode*> taken;
    const auto take = [&](const std::optional<Branch>& junction, const Vec3& place, const Vec3& towards) -> TrafficNode* {
        // After the first fault no more arms are taken, so its text is the one that is kept.
        if (!junction || !arms.Fault.empty()) return nullptr;
        const bool isFlat = junction->HasStreetBeside(towards);
        TrafficNode* arm = isFlat ? nullptr : TakeArm(*junction, towards, taken, arms.New);
        if (!arm) {
            arms.Fault = fmt::format("lead across the junction at {:.0f}, {:.0f}, ", place.x, place.z);
            if (!isFlat) arms.Fault += "which has no room for it";
            else arms.Fault += fmt::format("less than {} degrees beside another one", Branch::LeastAngle);
        }
        return arm;
    };
    for (StreetPart& part : parts) {
        const std::vector<Vec3>& line = part.Line;
        if (part.From) part.Start = take(part.From, line.front(), line[1]);
        if (part.To) part.End = take(part.To, line.back(), line[line.size() - 2]);
    }
    if (!arms.Fault.empty()) {
        RemoveArmsWithoutStreet(arms.New);
        return arms;
    }
    // Each new arm may have moved the others outwards.
    for (StreetPart& part : parts) {
        std::vector<Vec3>& line = part.Line;
        if (part.Start) line.front() = part.Start->Owner().Position();
        if (part.End) line.back() = part.End->Owner().Position();
    }
    return arms;
}

void RemoveArmsWithoutStreet(std::span<const NewArm> arms) {
    // Last added goes first, because each entry holds where the others stood before it. If two new
    // arms pushed one from 10 to 12 and then to 14 m, going back gives 12, then 10; the other
    // order would leave it at 12.
    for (const auto& [arm, others] : arms | std::views::reverse) {
        if (!arm || NeighbourOf(*arm)) continue;
        // Looked up before the arm is destroyed, since it is reached through the arm's owner.
        auto& junction = *arm->Owner().GetInParents<RoadSegmentCreator>();
        junction.DestroyNode(*arm);
        for (const auto& [other, place, rotation] : others)
            if (other) other->Owner().GetInParents<RoadSegmentCreator>()->MoveTrafficNode(*other, place, rotation);
        junction.SpreadArms();  // another new one may have a street
        junction.RebuildJunction();
    }
}

}  // namespace city
