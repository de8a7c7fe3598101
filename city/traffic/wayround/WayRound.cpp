#include "city/traffic/wayround/WayRound.h"

#include "city/vehicles/ObstacleLayout.h"

#include <algorithm>

namespace city {

StreetAhead::StreetAhead(const PathGraph& graph, int path, int way) : graph_(graph) {
    constexpr float Sight = 150;  // metres, beyond the path
    const auto hasOncomingLane = [&](int piece) { return graph.GetPathData(piece).HasOncomingLane(); };
    if (const int lane = graph.GetPathData(path).BayLane; lane >= 0) path = lane;
    const bool isCrossing = graph.GetPathData(path).HasOption(PathOptions::EnterOfCrossroad);
    if (!isCrossing && !hasOncomingLane(path)) return;
    const float sight = graph.GetPathData(path).PathLength + Sight;
    for (int piece = path; end_ < sight;) {
        Append(piece);
        const std::optional<int> next = graph.FindNextPiece(piece);
        if (!next || !hasOncomingLane(*next)) break;
        piece = *next;
    }
    if (isCrossing) begin_ = graph.GetPathData(path).PathLength;
    if (isCrossing && pieces_.size() == 1) pieces_.clear();
    goesOn_ = way >= 0 && !pieces_.empty() && graph.GetPathData(way).HasOption(PathOptions::EnterOfCrossroad) &&
              std::ranges::count(graph.GetConnectedPaths(pieces_.back().Path), way) > 0;
    if (goesOn_) pieces_.push_back({way, end_});
}

void StreetAhead::Append(int piece) {
    pieces_.push_back({piece, end_});
    end_ += graph_.GetPathData(piece).PathLength;
}

StreetAhead StreetAhead::OfRoute(const PathGraph& graph, int path, int next) {
    constexpr float Sight = 60;  // metres, beyond the path
    StreetAhead route(graph);
    route.Append(path);
    const float sight = route.end_ + Sight;
    for (std::optional<int> piece = next; piece && graph.Exist(*piece) && route.end_ < sight;
         piece = graph.FindNextPiece(*piece))
        route.Append(*piece);
    return route;
}

float StreetAhead::Last() const { return pieces_.back().Start + graph_.GetPathData(pieces_.back().Path).PathLength; }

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
    return {along + Dot(offset, spot.Ahead), Dot(offset, spot.Aside)};
}

int FindStreetBefore(const PathGraph& graph, int path, float along, float metres) {
    constexpr int MostPieces = 20;  // it may be a ring
    for (int pieces = 1; pieces < MostPieces && along < metres; ++pieces) {
        const std::optional<int> before = graph.FindPieceBefore(path);
        if (!before || !graph.GetPathData(path).HasOncomingLane() || !graph.GetPathData(*before).HasOncomingLane()) break;
        path = *before;
        along += graph.GetPathData(path).PathLength;
    }
    return path;
}

// Radians a metre, towards the oncoming lane.
static float BendBetween(const StreetAhead& street, float from, float to) {
    from = std::max(from, street.Begin()), to = std::min(to, street.Last());
    if (to - from < 1) return 0;
    const StreetAhead::Spot first = street.At(from), last = street.At(to);
    const float angle = std::asin(std::clamp(Cross(first.Ahead, last.Ahead).y, -1.0f, 1.0f));
    return std::copysign(angle, Dot(last.Ahead, first.Aside)) / (to - from);
}

// It may begin or end there.
static float TightestBendAt(const StreetAhead& street, const StretchTaken& taken) {
    constexpr float Beyond = 3;  // metres
    const float middle = (taken.From + taken.To) / 2;
    const float before = BendBetween(street, taken.From - Beyond, middle);
    const float behind = BendBetween(street, middle, taken.To + Beyond);
    return std::abs(before) > std::abs(behind) ? before : behind;
}

// Who stands aslant, half on the pavement, is in the way only along what he covers of the road.
static void LeaveOutPavement(const std::array<StreetAhead::Place, 4>& corners, StretchTaken& taken) {
    const float right = -taken.LaneWidth / 2, left = taken.LaneWidth * 1.5f;
    float from = INFINITY, to = -INFINITY;
    for (size_t i = 0; i < corners.size(); ++i) {
        const StreetAhead::Place corner = corners[i], next = corners[(i + 1) % corners.size()];
        if (std::max(corner.Aside, next.Aside) < right || std::min(corner.Aside, next.Aside) > left) continue;
        for (const auto& [end, other] : {std::pair(corner, next), std::pair(next, corner)}) {
            const float onRoad = std::clamp(end.Aside, right, left);
            const float share = onRoad == end.Aside ? 0 : (onRoad - end.Aside) / (other.Aside - end.Aside);
            const float along = Lerp(end.Along, other.Along, share);
            from = std::min(from, along), to = std::max(to, along);
        }
    }
    if (from < to) taken.From = from, taken.To = to;
}

StretchTaken FindStretchOf(const StreetAhead& street, const Vec3& position, const Quat& rotation, const Vec3& size) {
    const ObstacleLayout ground(position, rotation, size * 0.5f);
    StretchTaken taken{INFINITY, -INFINITY, INFINITY, -INFINITY};
    const auto extendAside = [&](const StreetAhead::Place& place) {
        taken.Right = std::min(taken.Right, place.Aside), taken.Left = std::max(taken.Left, place.Aside);
    };
    const std::array corners{street.Find(ground.LeftBottomPoint), street.Find(ground.LeftTopPoint),
                             street.Find(ground.RightTopPoint), street.Find(ground.RightBottomPoint)};
    for (const StreetAhead::Place& corner : corners) {
        taken.From = std::min(taken.From, corner.Along), taken.To = std::max(taken.To, corner.Along);
        extendAside(corner);
    }
    taken.LaneWidth = street.At(taken.From).LaneWidth;
    if (taken.LaneWidth > 0) LeaveOutPavement(corners, taken);
    taken.Bend = TightestBendAt(street, taken);
    if (taken.Bend == 0) return taken;
    const Vec3 side = rotation * Right * (size.x / 2);  // towards the inside of the bend, the flanks reach farther
    extendAside(street.Find(position - side));
    extendAside(street.Find(position + side));
    return taken;
}

// Metres from the other car, on all sides.
constexpr float SideSpace = 0.6f, Before = 0.5f, Behind = 0.3f;
// Metres beyond the line of a crossing, where a car is back that comes back in that.
constexpr float BehindLine = 6;
// Metres to a point beyond that, which it only steers for.
constexpr float Onwards = 8;
// Metres that a car leaves to the line when it waits there.
constexpr float BeforeLine = 4;

// Of a car that drives through a bend, so far from the line of its lane, the ends reach farther outwards than its middle.
static float MetresOutwards(const Vec3& size, float bend, float aside) {
    return size.z * size.z / 8 * std::abs(bend) / std::max(1 - bend * aside, 0.5f);
}

// A straight way from one lane to the other, between two cars in opposite lanes that stand too near each other for a usual way
// out or back. It leads through the middle between their nearest corners.
struct Diagonal {
    float From, To;
    float Slope;  // metres aside, by metres ahead
    bool Fits;    // there is room for the car between those corners
};
static std::optional<Diagonal> FindDiagonal(const Vec3& size, const StretchTaken& taken,
                                            const std::optional<StretchTaken::Opposite>& other) {
    constexpr float Near = 1.5f;  // by the length of who wants to get through
    if (!other || taken.LaneWidth == 0) return {};
    const bool isBehind = other->From > taken.To;
    const float ahead = isBehind ? other->From - taken.To : taken.From - other->To, aside = other->Right - taken.Left;
    if (ahead > Near * size.z) return {};
    // From the far end of the one to that of the other, or steeper if there is too little room for that.
    constexpr float Steepest = 0.35f, Step = 0.01f, Leeway = 0.4f;  // metres, since nobody keeps to it exactly
    float slope = taken.LaneWidth / (isBehind ? other->To - taken.From : taken.To - other->From);
    const auto free = [&] { return (aside + ahead * slope) / std::hypot(1.0f, slope) - size.x - 2 * CastMargin; };
    while (free() < Leeway && slope < Steepest) slope += Step;
    const float middle = isBehind ? taken.To + ahead / 2 : taken.From - ahead / 2;
    const float toOwnLane = (taken.Left + aside / 2) / slope, length = taken.LaneWidth / slope;
    const float from = isBehind ? middle + toOwnLane - length : middle - toOwnLane;
    return Diagonal{from, from + length, slope, free() >= 0};
}

static float MetresAside(const Vec3& size, const StretchTaken& taken) {
    constexpr float CutsIn = 0.4f;  // a driver follows a bend a little on its inside
    const float aside = taken.Left + SideSpace + size.x / 2;
    float swing = taken.Bend > 0 ? MetresOutwards(size, taken.Bend, aside) : taken.Bend < 0 ? CutsIn : 0;
    for (const auto& other : {taken.Before, taken.Behind})  // the middle of a long vehicle cuts the corner
        if (const auto diagonal = FindDiagonal(size, taken, other)) swing = std::max(swing, size.z / 4 * diagonal->Slope);
    return std::max(aside + swing, 0.0f);
}

// How far a car has to keep aside in its lane, to pass the other one without the oncoming lane. Above 0: towards that. None:
// there is no room for it.
static std::optional<float> FindMetresInLane(const Vec3& size, const StretchTaken& taken) {
    constexpr float Space = 0.45f, FromEdge = 0.1f;  // metres, of the other car and of the lane
    constexpr float InCrossing = 3.5f;               // the width of a lane where none is drawn
    const float width = taken.LaneWidth > 0 ? taken.LaneWidth : InCrossing;
    const float swing = taken.Bend != 0 ? MetresOutwards(size, taken.Bend, 0) : 0;
    const float reach = size.x / 2 + Space + swing;
    const float aside = taken.Left < 0 ? std::max(taken.Left + reach, 0.0f) : std::min(taken.Right - reach, 0.0f);
    // Rather than wait for the oncoming lane, a driver passes more closely, down to half the usual distance.
    const float widest = (width - size.x) / 2 - FromEdge - swing;
    if (widest < 0 || std::abs(aside) > widest + Space / 2) return std::nullopt;
    return std::clamp(aside, -widest, widest);
}

float FindMetresToTurnOut(const Vec3& size, float aside) {
    return aside * (0.8f + 0.15f * size.z);  // long vehicles turn slowly
}

float FindLastPlaceToTurnOut(const Vec3& size, const StretchTaken& taken) {
    constexpr float InBend = 30;  // to the inside of a bend, a car has to turn farther
    const float aheadByAside = std::max(FindMetresToTurnOut(size, 1), InBend * taken.Bend);
    if (const auto aside = FindMetresInLane(size, taken))
        return taken.From - size.z / 2 - Before - std::abs(*aside) * aheadByAside;
    if (const auto diagonal = FindDiagonal(size, taken, taken.Before)) return diagonal->From;
    return taken.From - size.z / 2 - Before - MetresAside(size, taken) * aheadByAside;
}

float FindLastPlaceToStop(const Vec3& size, const StretchTaken& taken) {
    constexpr float Gap = 3.3f;  // metres, at which its casts stop it
    return std::min(FindLastPlaceToTurnOut(size, taken) + TurnOutTolerance, taken.From - size.z / 2 - Gap);
}

// Metres from the end of the other car, until this one turns back, is in its lane, and is clear of the oncoming one.
constexpr float BackByAside = 3;
static float MetresToTurnBack(const Vec3& size) { return size.z / 4 + Behind; }
static float MetresToComeBack(const Vec3& size, float aside) {
    return MetresToTurnBack(size) + std::max(aside * BackByAside, size.z);
}
static float MetresToClear(const Vec3& size, const StretchTaken& taken) {
    constexpr float Slack = 1, OthersHalfWidth = 1, FrontTurnsIn = 0.15f;  // by its length
    const float clear = taken.LaneWidth - OthersHalfWidth - size.x / 2 + size.z * FrontTurnsIn;
    return MetresToTurnBack(size) + size.z / 2 + Slack + std::max(MetresAside(size, taken) - clear, 0.0f) * BackByAside;
}

bool IsInOncomingLane(const StreetAhead& street, const Vec3& size, const StretchTaken& taken) {
    const float width = street.At(taken.From).LaneWidth, reach = size.x / 2 + CastMargin;
    return width > 0 && taken.Left > width - reach && taken.Right < width + reach;
}

StretchNeeded FindStretchNeeded(const Vec3& sizeOfOthers, const StretchTaken& taken) {
    const float width = taken.LaneWidth;
    const StretchTaken seenByOthers{.From = -taken.To,
                                    .To = -taken.From,
                                    .Right = width - taken.Left,
                                    .Left = width - taken.Right,
                                    .Bend = -taken.Bend,
                                    .LaneWidth = width};
    if (FindMetresInLane(sizeOfOthers, seenByOthers)) return {EndlessRoom, -EndlessRoom};
    constexpr float StandBack = 3;  // they stand a little farther back than they have to
    return {taken.From - MetresToClear(sizeOfOthers, seenByOthers),
            StandBack - FindLastPlaceToTurnOut(sizeOfOthers, seenByOthers)};
}

static bool FitsBetween(const Vec3& size, const StretchTaken& taken) {
    return std::ranges::none_of(std::array{taken.Before, taken.Behind}, [&](const auto& other) {
        const auto diagonal = FindDiagonal(size, taken, other);
        return diagonal && !diagonal->Fits;
    });
}

// Where a car drives past the other one, and where it is back in its lane.
struct LinePast {
    float Begin, End, Back;
    float Aside;  // of its lane, towards the oncoming one
};

static WayRound FollowLine(const StreetAhead& street, float from, float turnOut, const LinePast& line) {
    constexpr float Near = 2;
    const float part = (line.End - line.Begin) / 4;
    const auto point = [&](float along, float share = 1) {
        const StreetAhead::Spot spot = street.At(along);
        return spot.Position + spot.Aside * (line.Aside * share);
    };
    const StreetAhead::Spot last = street.At(line.Back);
    return {.Points = {street.At(turnOut).Position, point(line.Begin), point(line.Begin + part), point(line.Begin + 2 * part),
                       point(line.Begin + 3 * part), point(line.End), point((line.End + line.Back) / 2, 0.5f), last.Position,
                       last.Position + last.Ahead * Onwards},
            .First = from > turnOut - Near ? 1 : WayRound::FollowsLane,
            .Begin = from,
            .Out = std::max(from, turnOut),
            .End = line.Back};
}

TrafficWayRoundComponent FollowWay(const StreetAhead& street, const WayRound& way) {
    return {.Points = way.Points,
            .Next = way.First,
            .EndPath = street.At(way.End).Path,
            .Out = way.Out,
            .End = way.Clear,
            .KeepsLane = way.KeepsLane};
}

// Past one that stands astride the line in the middle of the street, or half on the pavement.
static WayRound PassInLane(const StreetAhead& street, float from, const Vec3& size, const StretchTaken& taken, float aside) {
    constexpr float BackByAside = 4;
    const float half = size.z / 2, end = taken.To + half + Behind;
    float back = end + std::max(std::abs(aside) * BackByAside, 1.0f);
    if (back > taken.Next) back = std::max(taken.Next, end + std::abs(aside));  // it may turn out again from beside its lane
    if (street.GoesOn() && back + half > street.End()) back = std::max(back, street.End() + BehindLine);
    back = std::min(back, street.Last());
    WayRound way = FollowLine(street, from, FindLastPlaceToTurnOut(size, taken),
                              {.Begin = taken.From - half - Before, .End = end, .Back = back, .Aside = aside});
    way.Clear = from;
    way.KeepsLane = true;
    return way;
}

// How far aside a car passes on the oncoming lane. None: it would leave the road.
static std::optional<float> FitIntoOncomingLane(const Vec3& size, const StretchTaken& taken, float laneWidth) {
    float aside = MetresAside(size, taken);
    const float edge = laneWidth * 1.5f - size.x / 2;  // one flank is at the far side of that lane
    // Rather than leave the road, a driver passes the other car more closely, down to half the usual distance. In a bend
    // towards the oncoming lane he does without the room for the ends of his own.
    const bool fitsInside = taken.Bend > 0 && taken.Left + SideSpace + size.x / 2 < edge;
    if (fitsInside || aside < edge + SideSpace / 2) aside = std::min(aside, edge);
    // In a bend away from it, those ends reach over the edge. In the middle of the lane there is room for them, as for others.
    const float widest = taken.Bend < 0 ? std::max(edge - MetresOutwards(size, taken.Bend, aside), laneWidth) : edge;
    return laneWidth == 0 || aside > widest ? std::nullopt : std::optional(aside);
}

// Where a car is back in its lane: before the next crossing, while it can still stop there, or else in that.
static std::optional<float> FindPlaceToComeBack(const StreetAhead& street, const Vec3& size, const StretchTaken& taken) {
    const float half = size.z / 2, aside = MetresAside(size, taken);
    const auto behind = FindDiagonal(size, taken, taken.Behind);
    // It can turn back as sharply as it turns out.
    const float soonest = taken.To + MetresToTurnBack(size) + std::max(FindMetresToTurnOut(size, aside), size.z * 0.6f);
    const float last = street.End() - half - (street.GoesOn() ? BeforeLine : 0);
    float back = behind ? behind->To : taken.To + MetresToComeBack(size, aside);
    if (taken.Behind && !behind) back = std::min(back, std::max(soonest, taken.Behind->From - half));
    if (!behind && soonest <= last) back = std::min(back, last);
    back = std::max(back, street.Begin() + half);  // nobody stops for it in the crossing
    if (back <= last) return back;
    if (!street.GoesOn() || soonest > street.Last()) return std::nullopt;
    return std::min(std::max(back, street.End() + BehindLine), street.Last());
}

static std::optional<WayRound> PassOnOncomingLane(const StreetAhead& street, float from, const Vec3& size,
                                                  const StretchTaken& taken) {
    const float turnOut = FindLastPlaceToTurnOut(size, taken), wanted = MetresAside(size, taken);
    const std::optional<float> back = FindPlaceToComeBack(street, size, taken);
    if (!back || from > turnOut + TurnOutTolerance || !FitsBetween(size, taken)) return std::nullopt;
    float begin = taken.From - size.z / 2 - Before, end = taken.To + MetresToTurnBack(size);
    if (const auto before = FindDiagonal(size, taken, taken.Before)) begin = before->From + wanted / before->Slope;
    if (const auto behind = FindDiagonal(size, taken, taken.Behind)) end = behind->To - wanted / behind->Slope;
    // In a crossing, there is as much room as in the street before or behind that.
    const float beside = std::clamp((begin + end) / 2, street.Begin() + 0.1f, street.End());
    const std::optional<float> aside = FitIntoOncomingLane(size, taken, street.At(beside).LaneWidth);
    if (!aside) return std::nullopt;
    WayRound way = FollowLine(street, from, turnOut, {.Begin = begin, .End = end, .Back = *back, .Aside = *aside});
    way.Clear = *back > street.End() ? *back : std::max(taken.To + MetresToClear(size, taken), street.Begin());
    if (!street.GoesOn() || *back + Onwards < street.Last()) way.Points.back() = street.At(*back + Onwards).Position;
    return way;
}

// Whether a car was left in a turn over a crossing, and not before that begins.
static bool IsInTurn(const StreetAhead& street, const StretchTaken& taken) {
    constexpr float Straight = 0.9f;  // the cosine
    const float middle = (taken.From + taken.To) / 2;
    const auto turns = [&](float from, float to) { return Dot(street.At(from).Ahead, street.At(to).Ahead) < Straight; };
    return middle < street.Begin() ? turns(0, street.Begin()) : middle > street.End() && turns(street.End(), middle);
}

std::optional<WayRound> FindWayRound(const StreetAhead& street, const Vec3& car, const Vec3& size, const StretchTaken& taken) {
    constexpr float Longest = 7;  // metres; more would come over the corner, or push the other one away
    if (size.z > Longest && IsInTurn(street, taken)) return std::nullopt;
    const float from = street.Find(car).Along;
    if (const auto aside = FindMetresInLane(size, taken)) return PassInLane(street, from, size, taken, *aside);
    return PassOnOncomingLane(street, from, size, taken);
}

// Towards which it reaches so far aside of its own.
static bool KeepsOutOfOncomingLane(const StreetAhead& street, const WayRound& way, float reach) {
    constexpr float Leeway = 0.2f;  // metres
    return std::ranges::none_of(street.Pieces(), [&](const StreetAhead::Piece& piece) {
        const float width = street.At(piece.Start + 0.1f).LaneWidth;
        return width > 0 && piece.Start < way.End && reach > width / 2 + Leeway;
    });
}

WayRound FindWayAside(const StreetAhead& street, const Vec3& car, const Vec3& size, const StretchTaken& taken, float aside) {
    constexpr float OutByAside = 1.2f, BackByAside = 3, AtLeast = 1, BehindTail = 0.8f;  // metres
    const auto [from, now] = street.Find(car);
    const float half = size.z / 2;
    const float begin = std::max(taken.From - half - Before, from + std::max(std::abs(aside - now) * OutByAside, AtLeast));
    const float end = std::max(taken.To + half + BehindTail, begin + AtLeast);
    const float back = std::min(end + std::max(std::abs(aside) * BackByAside, AtLeast), street.Last());
    WayRound way = FollowLine(street, from, from, {.Begin = begin, .End = end, .Back = back, .Aside = aside});
    way.First = 1;
    way.Clear = back;
    way.KeepsLane = KeepsOutOfOncomingLane(street, way, aside + size.x / 2);
    way.Squeezes = true;
    return way;
}

}  // namespace city
