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

struct CrossedJunction {
    Branch Junction;
    Vec3 Place;
    float Reach;  // metres to its nearest arm
    float Way;    // metres along the line
};

std::optional<CrossedJunction> FindCrossed(RoadSegmentCreator& road, std::span<const Vec3> line) {
    constexpr float SameHeight = 3;  // metres
    const Vec3 place = road.Owner().Position();
    const std::optional<Branch> junction = Branch::At(&road, place);
    const std::vector<TrafficNode*> arms = road.Arms();
    if (!junction || junction->IsStreet() || arms.size() < 2) return std::nullopt;
    const auto toArm = [&](const TrafficNode* arm) { return Distance(arm->Owner().Position(), place); };
    const float reach = std::ranges::min(arms | std::views::transform(toArm)), way = PathHelper::MetresAlong(line, place);
    const Vec3 nearest = PathHelper::PointAlong(line, way);
    if (Length(Flat(nearest - place)) > reach || std::abs(nearest.y - place.y) > SameHeight) return std::nullopt;
    return CrossedJunction{*junction, place, reach, way};
}

bool LiesOnOtherStreets(std::span<const Vec3> line, const RoadSegmentCreator& street) {
    constexpr float Step = 5, Beside = 6;  // metres
    std::vector<Vec3> places;
    for (float way = 0, length = PathHelper::LengthOf(line); way < length; way += Step)
        places.push_back(PathHelper::PointAlong(line, way));
    for (const Path* path : street.GetStage().FindAll<Path>()) {
        const std::vector<Vec3> lane = path->WaypointPositions();
        if (lane.size() < 2 || path->Owner().IsBelow(street.Owner())) continue;
        std::erase_if(places, [&](const Vec3& place) { return PathHelper::DistanceTo(lane, place) < Beside; });
    }
    return places.empty();
}

}  // namespace

std::vector<StreetPart> FindPartsBetweenJunctions(const RoadSegmentCreator& street, std::span<const Vec3> line,
                                                  const std::array<const TrafficNode*, 2>& joined) {
    std::vector<CrossedJunction> junctions;
    for (RoadSegmentCreator* road : street.GetStage().FindAll<RoadSegmentCreator>()) {
        const auto isHere = [&](const TrafficNode* node) { return node && node->Owner().IsBelow(road->Owner()); };
        if (road == &street || std::ranges::any_of(joined, isHere)) continue;
        if (const auto crossed = FindCrossed(*road, line)) junctions.push_back(*crossed);
    }
    if (junctions.empty()) return {};
    std::ranges::sort(junctions, {}, &CrossedJunction::Way);

    const auto isInJunction = [&](const Vec3& point) {
        return std::ranges::any_of(junctions, [&](const auto& one) { return Distance(one.Place, point) < one.Reach; });
    };
    std::vector<StreetPart> parts{{.Line = {line.front()}}};
    float way = 0;
    auto next = junctions.begin();
    for (size_t i = 1; i < line.size(); ++i) {
        way += Distance(line[i - 1], line[i]);
        for (; next != junctions.end() && next->Way <= way; ++next) {
            parts.back().Line.push_back(next->Place);
            parts.back().To = next->Junction;
            parts.push_back({.Line = {next->Place}, .Next = i, .From = next->Junction});
        }
        if (i + 1 == line.size() || !isInJunction(line[i])) parts.back().Line.push_back(line[i]);
    }
    std::erase_if(parts, [&](const StreetPart& part) {
        constexpr float LongestStump = 24;  // metres
        const bool isOpen = !(part.From || joined[0]) || !(part.To || joined[1]);
        return (isOpen && PathHelper::LengthOf(part.Line) < LongestStump) || LiesOnOtherStreets(part.Line, street);
    });
    return parts;
}

// A free arm, or a new one. Two parts can't have the same.
static TrafficNode* TakeArm(const Branch& junction, const Vec3& towards, std::set<const TrafficNode*>& taken,
                            std::vector<Ref<TrafficNode>>& added) {
    TrafficNode* arm = junction.ArmTowards(towards, added);
    if (!arm || !taken.insert(arm).second) return nullptr;
    arm->hasLostStreet = true;  // two that face each other are joined by their part, and not by themselves
    return arm;
}

std::optional<std::vector<Ref<TrafficNode>>> TakeArms(std::vector<StreetPart>& parts) {
    std::vector<Ref<TrafficNode>> added;
    std::set<const TrafficNode*> taken;
    for (StreetPart& part : parts) {
        std::vector<Vec3>& line = part.Line;
        if (part.From) part.Start = TakeArm(*part.From, line[1], taken, added);
        if (part.To) part.End = TakeArm(*part.To, line[line.size() - 2], taken, added);
        const bool isFullBehind = part.To && !part.End;
        if (!isFullBehind && (!part.From || part.Start)) continue;
        const Vec3& junction = isFullBehind ? line.back() : line.front();
        Log::Warning(
            "This street would lead across the junction at {:.0f}, {:.0f}, which has no room for it. Take points back with "
            "Control Z and lead it elsewhere, or give it up with Escape.",
            junction.x, junction.z);
        RemoveArmsWithoutStreet(added);
        return std::nullopt;
    }
    // Each new arm may have moved the others outwards.
    for (StreetPart& part : parts) {
        std::vector<Vec3>& line = part.Line;
        if (part.Start) line.front() = part.Start->Owner().Position();
        if (part.End) line.back() = part.End->Owner().Position();
    }
    return added;
}

void RemoveArmsWithoutStreet(std::span<const Ref<TrafficNode>> arms) {
    for (const Ref<TrafficNode>& arm : arms) {
        if (!arm || NeighbourOf(*arm)) continue;
        auto& junction = *arm->Owner().GetInParents<RoadSegmentCreator>();
        junction.DestroyNode(*arm);
        junction.RebuildJunction();
    }
}

}  // namespace city
