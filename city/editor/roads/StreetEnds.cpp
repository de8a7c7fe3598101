#include "city/editor/roads/StreetEnds.h"

#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/RoadSegmentPlacer.h"

#include <ranges>

namespace city {

bool LiesAhead(const TrafficNode& node, const Vec3& point) {
    constexpr float Slant = 0.15f;
    const Vec3 way = point - node.Owner().Position();
    const float metres = Dot(way, node.Owner().Forward());
    return metres >= 0 && Length(Flat(way - node.Owner().Forward() * metres)) <= Slant * metres;
}

// A street runs straight away from a node. Towards a point nearly ahead it needs no more; on the way to any other one it first
// leads so far that buses get round the bend.
std::vector<Vec3> LeadAway(const TrafficNode& node, const Vec3& next) {
    constexpr float Gap = 20, LeastGap = 5, Lead = 25;  // metres before the node, in which lanes fan out and merge
    const Vec3 from = node.Owner().Position(), ahead = node.Owner().Forward();
    if (!LiesAhead(node, next)) return {from + ahead * Gap, from + ahead * (Gap + Lead)};
    return {from + ahead * std::clamp(Dot(next - from, ahead) / 3, LeastGap, Gap)};
}

static bool HasKinkBefore(const TrafficNode& end) {
    const TrafficNode* next = NeighbourOf(end);
    const Path* out = end.GetAnyPath(/*external=*/true);
    const Path* in = next ? next->GetAnyPath(/*external=*/true) : nullptr;
    return (out && HasKink(*out)) || (in && HasKink(*in));
}

// The part of its line that lies well away from the arm stays.
static std::vector<Vec3> LineTo(const TrafficNode& arm, std::vector<Vec3> line, const TrafficNode* startsAt) {
    constexpr float Around = 60;
    const Vec3 place = arm.Owner().Position();
    line.pop_back();  // its end
    while (line.size() > 1 && Distance(line.back(), place) < Around) line.pop_back();
    if (line.size() == 1 && startsAt) line = LeadAway(*startsAt, place);
    for (const Vec3& point : LeadAway(arm, line.back()) | std::views::reverse) line.push_back(point);
    return line;
}

// A car gets round, but no street is built so.
static bool HasCorner(std::span<const Vec3> line) {
    constexpr float LeastCosine = 0.77f;
    for (size_t i = 1; i + 1 < line.size(); ++i)
        if (Dot(Normalized(line[i] - line[i - 1]), Normalized(line[i + 1] - line[i])) < LeastCosine) return true;
    return false;
}

static bool IsDetour(std::span<const Vec3> line) {
    constexpr float Longest = 2;  // times the direct way
    float length = 0;
    for (size_t i = 1; i < line.size(); ++i) length += Distance(line[i - 1], line[i]);
    return length > Longest * Distance(line.front(), line.back());
}

// A drawn street, seen from the junction before which it ends.
struct StreetTo {
    RoadSegmentCreator& Street;
    RoadParent& Roads;
    TrafficNode &Arm, &End, &FarEnd;
    Ref<TrafficNode> Next;  // beyond the far end; none where the street is open

    bool CanBeFollowed() const {
        const std::vector<Vec3> line = Line();
        // Once the junction was dragged past its other end, the street runs back.
        const bool runsBack = Dot(line.back() - line[line.size() - 2], End.Owner().Forward()) <= 0 ||
                              Dot(line.front() - line[1], FarEnd.Owner().Forward()) <= 0;
        return !runsBack && AreInLine(Arm, End) && !HasCorner(line) && !HasKinkBefore(End) && !HasKinkBefore(FarEnd) &&
               !Street.drawnStreet.FindSharpBend();
    }
    std::vector<Vec3> Line() const { return Turned(PathHelper::ControlPoints(*Street.drawnStreet.CustomPath())); }
    void Follow(const std::vector<Vec3>& line) {
        Street.drawnStreet.SetCustomPath(Turned(line));
        Street.drawnStreet.RoundCustomPath();
        Roads.Join(Arm, End);
        if (Next) Roads.Join(*Next, FarEnd);
    }

private:
    std::vector<Vec3> Turned(std::vector<Vec3> line) const {
        if (Street.GetNodeIndex(End) == 0) std::ranges::reverse(line);
        return line;
    }
};

static std::optional<StreetTo> FindStreetTo(TrafficNode& arm, RoadParent& roads) {
    TrafficNode* end = NeighbourOf(arm);
    auto* street = end ? end->Owner().GetInParents<RoadSegmentCreator>() : nullptr;
    if (!street || !street->drawnStreet.CustomPath() || street->drawnStreet.joinsLanes || street->HasParkingPlaces())
        return std::nullopt;
    TrafficNode& farEnd = *street->TryToGetNode(street->GetNodeIndex(*end) == 0 ? 1 : 0);
    TrafficNode* next = NeighbourOf(farEnd);
    return next == &arm ? std::nullopt : std::optional(StreetTo{*street, roads, arm, *end, farEnd, next});
}

bool LeadStreetsAnew(RoadSegmentCreator& junction, RoadSegmentPlacer& placer) {
    constexpr float Shortest = 20, Gap = DrawnStreet::Gap;  // metres between two segments for a street of its own
    auto* roads = junction.Owner().GetInParents<RoadParent>();
    bool hasChanged = false;
    for (TrafficNode* arm : junction.Arms()) {
        std::optional<StreetTo> street = roads ? FindStreetTo(*arm, *roads) : std::nullopt;
        if (!street || street->CanBeFollowed()) continue;
        hasChanged = true;
        if (street->Next && Distance(street->Next->Owner().Position(), arm->Owner().Position()) < Shortest) {
            placer.DestroySegment(*street->Street.Owner().Get<RoadSegment>());
            roads->Join(*arm, *street->Next);
            continue;
        }
        const std::vector<Vec3> before = street->Line();
        std::vector<std::vector<Vec3>> lines{LineTo(*arm, before, street->Next.Get())};
        if (street->Next) lines.insert(lines.begin(), LineBetween(*street->Next, *arm, Gap, Gap));
        const bool isMended = std::ranges::any_of(lines, [&](const std::vector<Vec3>& line) {
            if (IsDetour(line)) return false;
            street->Follow(line);
            return street->CanBeFollowed();
        });
        if (!isMended) street->Follow(before);
    }
    return hasChanged;
}

}  // namespace city
