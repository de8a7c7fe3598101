/*
 * Replaces a junction by a one-way ring and leads its streets up to that. MakeRoundabout sizes the
 * ring from the angles and widths of the arms, then plans where each street is to end, and touches
 * the roads only once every street has proved long enough. After that the old segment goes,
 * streets with a line of their own are shortened, the others get a new street between neighbour
 * and ring, and the ring is laid last, before the final Connect.
 */
#include "city/editor/roads/RoadTools.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"
#include "city/road/StreetJunctions.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

#include <ranges>

namespace city {

namespace {

// A street that leads to a junction, up to a ring around that.
struct StreetToRing {
    RoadSegmentCreator* Drawn = nullptr;  // null where two segments got it by themselves
    Ref<TrafficNode> Next;                // where it comes from, in that case
    std::vector<Vec3> Line;               // its end lies on the ring
};

// PlanStreet dereferences the neighbour of an arm without a check, so arms that lead nowhere must
// be gone by then. They don't count for the radius either.
std::vector<TrafficNode*> ArmsWithStreets(const RoadSegmentCreator& junction) {
    std::vector<TrafficNode*> arms = junction.Arms();
    std::erase_if(arms, [](const TrafficNode* arm) { return !NeighbourOf(*arm); });
    return arms;
}

// So large that the junctions of wide streets have room side by side, and cars between them.
float RadiusAround(const Vec3& middle, const std::vector<TrafficNode*>& arms) {
    constexpr float LeastRadius = 34, BesideStreet = 45;  // metres
    std::vector<float> angles;
    float widest = 0;
    for (const TrafficNode* arm : arms) {
        const Vec3 way = arm->Owner().Position() - middle;
        angles.push_back(std::atan2(way.x, way.z));
        widest = std::max(widest, arm->CalculatedRouteWidth());
    }
    std::ranges::sort(angles);
    // The gap from the last angle across the full turn to the first. A single arm gets the whole
    // circle.
    float least = angles.front() + 2 * Pi - angles.back();
    for (size_t i = 1; i < angles.size(); ++i) least = std::min(least, angles[i] - angles[i - 1]);
    // An arc is radius times angle, so the arc needed over the narrowest gap gives the radius:
    // four arms at right angles, the widest 8 m, take (45 + 16) / 1.57, about 39 m. The floor of
    // 0.1 rad keeps arms in almost the same direction from an endless radius.
    return std::max(LeastRadius, (BesideStreet + 2 * widest) / std::max(least, 0.1f));
}

StreetToRing PlanStreet(const TrafficNode& arm, const Vec3& middle, float radius) {
    TrafficNode& next = *NeighbourOf(arm);
    auto* segment = next.Owner().GetInParents<RoadSegmentCreator>();
    StreetToRing street;
    if (const Path* line = segment ? segment->drawnStreet.CustomPath() : nullptr) {
        street.Drawn = segment;
        street.Line = PathHelper::ControlPoints(*line);
        // The line has to end at the junction, so it is turned where node 0 is the end there.
        if (segment->GetNodeIndex(next) == 0) std::ranges::reverse(street.Line);
    } else {
        street.Next = next;
        street.Line = {next.Owner().Position() + next.Owner().Forward() * DrawnStreet::Gap, arm.Owner().Position()};
    }
    // Positive inside the ring. Points are dropped from the end until the one before the last is
    // no longer inside.
    const auto depth = [&](const Vec3& point) { return radius - Distance(point, middle); };
    while (street.Line.size() > 1 && depth(street.Line[street.Line.size() - 2]) > 0) street.Line.pop_back();
    // The whole street lies inside the ring. The empty line has length 0, which HasRoom refuses.
    if (street.Line.size() < 2) return {};
    Vec3& end = street.Line.back();
    const Vec3 before = street.Line[street.Line.size() - 2];
    // With a radius of 40, a stretch from 60 m to 10 m straight towards the middle has depths -20
    // and 30: -20 / -50 = 0.4 of the way, which is 40 m out.
    end = Lerp(before, end, depth(before) / (depth(before) - depth(end)));
    end.y = middle.y;
    return street;
}

bool HasRoom(const StreetToRing& street) {
    constexpr float Shortest = 28;  // metres, for a junction and a bus before it
    float length = 0;
    for (size_t i = 1; i < street.Line.size(); ++i) length += Distance(street.Line[i - 1], street.Line[i]);
    return length > Shortest && !(street.Drawn && street.Drawn->HasParkingPlaces());
}

}  // namespace

void RoadTools::MakeRoundabout(RoadSegmentCreator& junction) {
    const Vec3 middle = junction.Owner().Position();
    const std::vector<TrafficNode*> arms = ArmsWithStreets(junction);
    const float radius = RadiusAround(middle, arms);
    std::vector<StreetToRing> streets;
    for (const TrafficNode* arm : arms) {
        const StreetToRing& street = streets.emplace_back(PlanStreet(*arm, middle, radius));
        if (HasRoom(street)) continue;
        return Log::Warning(
            "There is no room for a roundabout: the street to {} is too short, bends too early or has parking places. It needs "
            "{:.0f} m from the middle of the junction.",
            PathInScene(*arm), radius + 40);
    }
    // Looked up before the segment is destroyed, as the way to it leads through the junction.
    auto& roads = *Ref(junction.Owner().GetInParents<RoadParent>());
    Placer().DestroySegment(*junction.Owner().Get<RoadSegment>());
    for (StreetToRing& street : streets) {
        if (street.Drawn) {
            const TrafficNode& far = *street.Drawn->TryToGetNode(0);
            // SetCustomPath gets the points from node 0 on, so this undoes the turn made in
            // PlanStreet.
            if (Distance(far.Owner().Position(), street.Line.front()) > 1) std::ranges::reverse(street.Line);
            street.Drawn->drawnStreet.SetCustomPath(street.Line);
            continue;
        }
        const TrafficNode& next = *street.Next;
        // The one-way street begins at this neighbour, so the new piece must run from the ring to
        // it, and its node 1 is the one to join.
        const bool runsBack = next.isOneWay && !next.isEndOfOneWay;
        if (runsBack) std::ranges::reverse(street.Line);
        RoadSegmentCreator* drawn = AddStreet(street.Line, next.laneCount);
        if (!drawn) return;
        drawn->customLaneWidth = next.laneWidth;
        drawn->dividerWidth = next.dividerWidth;
        drawn->drawnStreet.oneWay = next.isOneWay;
        drawn->Recalculate();
        roads.Join(*street.Next, *drawn->TryToGetNode(runsBack ? 1 : 0));
    }
    constexpr int Corners = 12;
    std::vector<Vec3> corners;  // against the clock, as cars keep to the right
    // Steps of 30 degrees, moved by half a step: corners lie at 15 degrees to either side of the
    // axes, so a street along an axis meets the middle of a side.
    for (int i = 0; i < Corners; ++i)
        corners.push_back(middle + AngleAxis(-360.0f / Corners * (static_cast<float>(i) + 0.5f), Up) * Vec3(0, 0, radius));
    RoadSegmentCreator* ring = AddStreet(corners, /*lanes=*/1);
    if (!ring) return;
    ring->drawnStreet.oneWay = true;
    ring->Recalculate();
    if (ring->drawnStreet.CloseCustomPath()) LayJunctionsAlong(*ring, Placer());
    Connect();
}

}  // namespace city
