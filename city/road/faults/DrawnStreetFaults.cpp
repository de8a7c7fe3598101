// Where cars and people would get stuck in a drawn street.
#include "city/road/DrawnEnd.h"
#include "city/road/DrawnStreet.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/footpaths/TrafficNodeCrosswalk.h"
#include "city/road/segments/StreetBend.h"
#include "city/utility/VectorExtensions.h"
#include "engine/base/Log.h"
#include "engine/scene/PathInScene.h"

namespace city {

// Sideways from the middle of the road, so it compares with half the road's width. Empty when the
// street has no footpath along its line. The segment must have its node 0.
std::optional<float> DrawnStreet::MetresToFootpath() const {
    const TrafficNode& node = *segment_.TryToGetNode(0);
    if (!addAlongLine || !segment_.crosswalks.addPedestrianNodes || !node.trafficNodeCrosswalk) return std::nullopt;
    return node.trafficNodeCrosswalk->GetOffset(node, 1).x + lineNodeOffset;
}

// Without a footpath, -0.5 + 0.5 gives 0 and the road alone decides. With half a road of 3.8 m and
// a footpath at 5 m, it is max(3.8, 5.5) + 1.25 = 6.75 m.
float DrawnStreet::HalfWidth() const {
    constexpr float HalfCar = 1.25f, HalfFootpath = 0.5f;
    const float toFootpath = MetresToFootpath().value_or(-HalfFootpath) + HalfFootpath;
    return std::max(segment_.TryToGetNode(0)->CalculatedRouteWidth(), toFootpath) + HalfCar;
}

float DrawnStreet::RadiusForLongVehicles() const {
    // Where lanes lie side by side, cars touch and people stand in the way before the inner lane has no room at all.
    return LeastRadius() + (segment_.laneCount > 1 ? StreetBend::Spare / 2 : 0);
}

std::vector<Vec3> DrawnStreet::FindSharpBends() const {
    const std::vector<Vec3> points = Line();
    if (points.empty()) return {};
    std::vector<Vec3> fromAbove = points;  // a slope is no bend
    std::ranges::transform(points, fromAbove.begin(), Flat);
    // The line of a street with parking places is found from its lanes, and a little rougher than it was drawn.
    const float least = (CustomPath() ? 1 : 0.75f) * RadiusForLongVehicles();
    std::vector<Vec3> bends;
    // The two end points are left out, as they have a neighbour on one side only. That also frees
    // 0 to mean that no sharp point was found yet.
    for (size_t i = 1, last = 0; i + 1 < points.size(); ++i) {
        if (StreetBend::RadiusAt(fromAbove, i) >= least) continue;
        // Sharp points that follow each other closely are one bend, named by its first point. With
        // a least radius of 10 m and sharp points at 20, 26, 33 and 50 m along the line, those at
        // 20 and 50 are returned.
        const bool goesOn = last > 0 && PathHelper::LengthOf(std::span(points).subspan(last, i - last + 1)) < least;
        if (!goesOn) bends.push_back(points[i]);
        // Moves on even when the bend goes on, so each gap is measured from the sharp point before
        // it, not from the start of the bend.
        last = i;
    }
    return bends;
}

std::optional<Vec3> DrawnStreet::FindCornerBehindEnd() const {
    constexpr float Lead = 4;  // metres that it leads straight on at least
    if (!CustomPath()) return std::nullopt;
    for (const DrawnEnd& end : DrawnEnd::BothOf(segment_)) {
        const std::vector<Vec3> points = end.LineFrom();
        // A node looks out of its street, so the opposite way leads in. The first stretch is
        // compared with that, which finds a corner at the end point itself.
        Vec3 before = -end.Node().Owner().Forward();
        for (size_t i = 0; i + 1 < points.size() && Distance(points[i], points[0]) < Lead; ++i) {
            const Vec3 way = NormalizedSafe(Flat(points[i + 1] - points[i]));
            // An end without a neighbour is passed over, however sharp its corner is.
            if (Dot(way, before) < LeastCosineBehindEnd && NeighbourOf(end.Node())) return points[i];
            before = way;
        }
    }
    return std::nullopt;
}

void DrawnStreet::WarnOfPeopleOnLanes() const {
    const std::vector<Vec3> line = Line();
    if (line.empty() || lineNodeOffset >= 0) return;  // else it would be the crosswalks' fault
    const float halfRoad = segment_.TryToGetNode(0)->CalculatedRouteWidth();
    // Without a footpath nothing is missing. With half a road of 3.8 m and a footpath that an
    // offset of -2 m puts at 2.8 m, 1 m is missing, and the advice is -1.0 m.
    const float missing = halfRoad - MetresToFootpath().value_or(halfRoad);
    if (missing <= 0) return;
    const Vec3 place = PathHelper::PointAlong(line, PathHelper::LengthOf(line) / 2);
    Log::Warning(
        "People walk on the lanes of {} at {:.0f}, {:.0f}, and get stuck there with the cars. Give it a \"Line node offset\" of "
        "{:.1f} m or more.",
        PathInScene(segment_), place.x, place.z, lineNodeOffset + missing);
}

// A street that runs into itself gets no advice on its corners and bends, since it has to be drawn
// differently first. Otherwise a corner behind an end and each sharp bend are reported one by one.
void DrawnStreet::WarnOfTraps() const {
    WarnOfPeopleOnLanes();
    if (const std::vector<Vec3> returns = FindReturns(); !returns.empty()) {
        return Log::Warning(
            "{} runs into itself at {:.0f}, {:.0f}, where cars do not look out for each other. Lead it past, or make two streets "
            "of it with a junction between them.",
            PathInScene(segment_), returns.front().x, returns.front().z);
    }
    if (const std::optional<Vec3> corner = FindCornerBehindEnd()) {
        Log::Warning(
            "{} turns at {:.0f}, {:.0f}, right behind its end, and who waits there stands in the way. \"Round the bends\", "
            "or move its next point into line with that end, or farther away.",
            PathInScene(segment_), corner->x, corner->z);
    }
    constexpr float Lead = 4;  // metres that a street leads straight on at its ends
    for (const Vec3& bend : FindSharpBends()) {
        Log::Warning(
            "{} bends too sharply at {:.0f}, {:.0f} for long vehicles, or for people beside it. Give that corner {:.0f} m of street "
            "on either side and \"Round the bends\", or {}.",
            PathInScene(segment_), bend.x, bend.z, std::ceil(LeastRadius() + StreetBend::Spare + Lead),
            segment_.laneCount > 1 ? "give the street fewer lanes" : "draw it anew with that room");
    }
}

std::vector<Vec3> DrawnStreet::FindReturns() const {
    constexpr float Widest = 10;  // metres; the ends of a ring lie farther apart
    const std::vector<Vec3> points = Line();
    if (points.empty()) return {};
    std::vector<Vec3> returns;
    // Stretches are only compared once this much of the line lies between them, or the two sides
    // of an ordinary bend would count as a return.
    const float reach = std::min(segment_.TryToGetNode(0)->CalculatedRouteWidth(), Widest), bend = 4 * LeastRadius();
    const auto isNear = [&](const Vec3& point, const Vec3& from, const Vec3& to) {
        const Vec3 way = point - PathHelper::NearestPoint(from, to, point);
        // Height is tested apart from the distance on the ground, so a street may cross over
        // itself on a bridge.
        return Length(Flat(way)) < reach && std::abs(way.y) < Headroom;
    };
    for (size_t i = 1; i < points.size(); ++i) {
        float way = 0;
        for (size_t j = i + 1; j < points.size(); ++j) {
            // Needs the way before this stretch is added. If 40 m have to lie between and the
            // stretch runs from 30 to 50 m, first is 10 and c lies halfway along it.
            const float stretch = Distance(points[j - 1], points[j]), first = std::max(bend - way, 0.0f);
            way += stretch;
            if (way < bend) continue;
            const Vec3 &a = points[i - 1], &b = points[i], c = Lerp(points[j - 1], points[j], first / stretch), &d = points[j];
            // Two long stretches can cross while their end points lie far from each other, so the
            // points alone would not do.
            const auto crossing = VectorExtensions::FindSegmentCrossing(a, b, c, d, /*flat=*/false);
            if (crossing && isNear(*crossing, a, b)) returns.push_back(*crossing);
            for (const Vec3& point : {c, d})
                if (isNear(point, a, b)) returns.push_back(point);
        }
    }
    return returns;
}

}  // namespace city
