/*
 * Lays the paths ahead of a car end to end as one line and works out on it whether and where the
 * car can pass an obstacle over the oncoming lane. Places are metres along that line and metres
 * aside from the lane's centre, positive towards the oncoming lane. StreetAhead is built first and
 * converts between such places and world points, and FindStretchOf gives the obstacle's extent in
 * them. The other functions do arithmetic on that extent, so it must come from the same street
 * they are given.
 */
#include "city/traffic/lanes/WayRound.h"

#include "city/vehicles/ObstacleLayout.h"

#include <algorithm>

namespace city {

// Without an oncoming lane or a crossing to start from, pieces_ stays empty, and At needs at least
// one piece.
StreetAhead::StreetAhead(const PathGraph& graph, int path, int way) : graph_(graph) {
    constexpr float Sight = 150;  // metres
    const auto isStreet = [&](int piece) { return graph.GetPathData(piece).OncomingLane >= 0; };
    if (const int lane = graph.GetPathData(path).BayLane; lane >= 0) path = lane;
    const bool isCrossing = graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad);
    if (!isCrossing && !isStreet(path)) return;
    // The length is tested before a piece is added, so the last one may go past Sight: pieces of
    // 100 and 80 metres make 180.
    for (int piece = path; end_ < Sight;) {
        pieces_.push_back({piece, end_});
        end_ += graph.GetPathData(piece).PathLength;
        const auto next = graph.GetConnectedPaths(piece);
        const auto found = std::ranges::find_if(next, isStreet);
        if (found == next.end()) break;
        piece = *found;
    }
    if (isCrossing) begin_ = graph.GetPathData(path).PathLength;
    // A crossing with no two-way street behind it is dropped. This also lets OncomingLaneAt rely
    // on a second piece when the first is a crossing.
    if (isCrossing && pieces_.size() == 1) pieces_.clear();
    goesOn_ = way >= 0 && !pieces_.empty() && graph.GetPathData(way).HasOption(PathOptions::EnterOfCrossroad) &&
              std::ranges::count(graph.GetConnectedPaths(pieces_.back().Path), way) > 0;
    // end_ is not moved, so it still marks where the street stops, while At can find places beyond
    // it on the crossing.
    if (goesOn_) pieces_.push_back({way, end_});
}

StreetAhead::Spot StreetAhead::At(float along) const {
    size_t i = 0;
    while (i + 1 < pieces_.size() && along > pieces_[i + 1].Start) ++i;
    const int path = pieces_[i].Path, oncoming = graph_.GetPathData(path).OncomingLane;
    const PositionOnRoad at = graph_.GetPositionOnRoad(path, std::max(along - pieces_[i].Start, 0.0f));
    Spot spot{path, at.Position, at.Direction, NormalizedSafe(Cross(at.Direction, Up))};
    if (oncoming < 0) return spot;
    const Vec3 across = Flat(graph_.GetClosestPoint(oncoming, at.Position) - at.Position);
    spot.LaneWidth = Length(across);
    spot.Aside = NormalizedSafe(across);
    return spot;
}

int StreetAhead::OncomingLaneAt(float along) const {
    const int lane = graph_.GetPathData(At(along).Path).OncomingLane;
    return lane >= 0 ? lane : graph_.GetPathData(pieces_[1].Path).OncomingLane;  // it is still in the crossing
}

StreetAhead::Place StreetAhead::Find(const Vec3& point) const {
    float nearest = std::numeric_limits<float>::max(), along = 0;
    for (const Piece& piece : pieces_) {
        const float distance = DistanceSquared(graph_.GetClosestPoint(piece.Path, point), point);
        if (distance >= nearest) continue;
        nearest = distance;
        along = piece.Start + graph_.GetPathData(piece.Path).PathLength - graph_.GetDistanceToEnd(piece.Path, point);
    }
    const Spot spot = At(along);
    const Vec3 offset = point - spot.Position;
    // The dot product adds what a point sticks out beyond the spot found for it, so a corner
    // before the street's start can get a negative place.
    return {along + Dot(offset, spot.Ahead), Dot(offset, spot.Aside)};
}

StretchTaken FindStretchOf(const StreetAhead& street, const Vec3& position, const Quat& rotation, const Vec3& size) {
    const ObstacleLayout ground(position, rotation, size * 0.5f);
    StretchTaken taken{INFINITY, -INFINITY, INFINITY, -INFINITY};
    for (const Vec3& corner : {ground.LeftBottomPoint, ground.LeftTopPoint, ground.RightBottomPoint, ground.RightTopPoint}) {
        const auto [along, aside] = street.Find(corner);
        taken = {std::min(taken.From, along), std::max(taken.To, along), std::min(taken.Right, aside),
                 std::max(taken.Left, aside)};
    }
    return taken;
}

// Metres from the other car, on all sides.
constexpr float SideSpace = 0.6f, Before = 0.5f, Behind = 0.3f;

static float MetresAside(const Vec3& size, const StretchTaken& taken) {
    // With Left at 0.5 and a car 2 metres wide this is 0.5 + 0.6 + 1 = 2.1. An obstacle far enough
    // to the right gives 0, and the car keeps to its lane's centre.
    return std::max(taken.Left + SideSpace + size.x / 2, 0.0f);
}

float FindLastPlaceToTurnOut(const Vec3& size, const StretchTaken& taken) {
    const float aheadByAside = 0.8f + 0.15f * size.z;  // long vehicles turn slowly
    // A 5 metre car needs 1.55 metres ahead for each metre aside. To get 2.1 aside of an obstacle
    // that begins at 40, it turns out by 40 - 2.5 - 0.5 - 3.26, about 33.7.
    return taken.From - size.z / 2 - Before - MetresAside(size, taken) * aheadByAside;
}

// Metres from the end of the other car, until a car that went round it is back in its lane.
static float MetresToComeBack(const Vec3& size, float aside) {
    constexpr float BackByAside = 3;
    // Even a small step aside takes a whole car length to undo.
    return size.z / 2 + Behind + std::max(aside * BackByAside, size.z);
}

bool IsInOncomingLane(const StreetAhead& street, const Vec3& size, const StretchTaken& taken) {
    const float width = street.At(taken.From).LaneWidth, reach = size.x / 2 + CastMargin;
    // Both lanes' centres are width apart, so this asks whether the obstacle overlaps the strip a
    // car of this size sweeps in the oncoming lane.
    return width > 0 && taken.Left > width - reach && taken.Right < width + reach;
}

float FindPlaceToWait(const StreetAhead& street, const Vec3& size, const StretchTaken& taken) {
    constexpr float Berth = 4.5f;
    constexpr Vec3 UsualSize{2, 1.5f, 5};
    const float last = FindLastPlaceToTurnOut(size, taken);
    if (!IsInOncomingLane(street, size, taken)) return last;
    // Those who come must pass on the obstacle's right, through this lane, so their step aside is
    // measured from their own centre to beyond taken.Right.
    const float aside = street.At(taken.From).LaneWidth - taken.Right + SideSpace + UsualSize.x / 2;  // of those who come
    // With lanes 3.5 apart, Right at 0.5 and From at 40, they step 4.6 aside and need 16.6 metres
    // to come back. A 5 metre car then waits at 13.9.
    return std::min(last, taken.From - MetresToComeBack(UsualSize, aside) - UsualSize.z / 2 - Berth - size.z / 2);
}

std::optional<WayRound> FindWayRound(const StreetAhead& street, const Vec3& car, const Vec3& size, const StretchTaken& taken) {
    const float from = street.Find(car).Along, half = size.z / 2;
    const float begin = taken.From - half - Before, end = taken.To + half + Behind;
    const float aside = MetresAside(size, taken);
    float back = taken.To + MetresToComeBack(size, aside);
    if (back + half > street.End()) {
        constexpr float BehindLine = 6;
        if (!street.GoesOn()) return std::nullopt;
        // It may not come back astride the end of the street, so the place moves to at least 6
        // metres beyond it, on the way over the crossing.
        back = std::max(back, street.End() + BehindLine);
    }
    const StreetAhead::Spot beside = street.At((begin + end) / 2);
    constexpr float TightestBend = 0.82f;  // the cosine of its turn: farther round, nobody sees who comes
    const float turnOut = FindLastPlaceToTurnOut(size, taken);
    // Both ends are clamped to the street, so turns within the crossings don't count. The limit is
    // about 35 degrees.
    const bool isTight =
        Dot(street.At(std::max(from, street.Begin())).Ahead, street.At(std::min(back, street.End())).Ahead) < TightestBend;
    // The car's far side may reach the outer edge of the oncoming lane, 1.5 widths from this
    // lane's centre.
    const float widest = beside.LaneWidth * 1.5f - size.x / 2;
    if (isTight || beside.LaneWidth == 0 || aside > widest || from > turnOut + TurnOutTolerance) return std::nullopt;
    const auto point = [&](float along) {
        const StreetAhead::Spot spot = street.At(along);
        return spot.Position + spot.Aside * aside;
    };
    constexpr float Beyond = 8, Near = 2;
    // A car less than 2 metres before the turning point, or already past it, starts with the
    // second point, so that it isn't led back.
    return WayRound{{street.At(turnOut).Position, point(begin), point((begin + end) / 2), point(end), street.At(back).Position,
                     street.At(back + Beyond).Position},
                    from > turnOut - Near ? 1 : 0,
                    from,
                    back};
}

}  // namespace city
