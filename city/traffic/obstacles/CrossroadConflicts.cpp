#include "city/road/Bus.h"
#include "city/traffic/obstacles/CrossroadTouch.h"
#include "city/traffic/obstacles/CrossroadTraffic.h"
#include "city/traffic/wayround/WayRound.h"

#include <optional>
#include <ranges>

// What keeps a gate closed, in the order in which it asks.
namespace city {

using namespace CrossroadTouch;
using TrafficObstacleUtils::IsAtFork;
using TrafficObstacleUtils::ObstacleResult;
using TrafficObstacleUtils::StandingDistance;

// --- somebody stands on its way ---

static ObstacleResult BlockedBy(const CarHashData& standing) {
    return {standing.Entity, ObstacleType::JamCase_1, standing.HasState(CarHashData::IsAbandoned)};
}

// Looks for a car that stands within the crossing, on the way that this one wants or across it. It may never go on.
ObstacleResult TrafficCrossroads::FindStandingCar(const Road& road, const CarHashData& car) {
    const PathData& path = road.Graph.GetPathData(car.NextPathIndex);
    const CarHashDetails& details = road.Cars.DetailsOf(car);
    const bool getsRoundAll = details.AsksFromAfar;  // who stand before the line, or on it
    for (const CarHashData& stray : road.Strays) {
        if (stray.Entity == details.GetsRound) continue;
        if (getsRoundAll && Dot(road.Graph.GetStartPosition(path) - stray.Position, car.Forward) > -stray.Length / 2) continue;
        if (stray.Entity != car.Entity && StraysOntoWayOf(road.Graph, stray, car)) return BlockedBy(stray);
    }
    const auto stands = [&](const CarHashData& other) { return Stands(other) && !WaitsAsideOf(road, other, car); };
    for (const CarHashData& other : road.Cars.On(car.NextPathIndex))
        if (stands(other)) return BlockedBy(other);
    for (const int neighbour : road.Graph.GetNeighbourPaths(path)) {
        for (const CarHashData& other : road.Cars.On(neighbour)) {
            if (stands(other) && (IsAtFork(road, other, neighbour) || StandsOnWayOf(road.Graph, other, car)))
                return BlockedBy(other);
        }
    }
    for (const IntersectPathInfo& crossing : road.Graph.GetIntersectedPaths(path)) {
        for (const CarHashData& other : road.Cars.On(crossing.IntersectedPathIndex))
            if (Stands(other) && Blocks(road, other, crossing, car)) return BlockedBy(other);
    }
    return {};
}

// --- there is no room behind the crossing ---

constexpr int MostPieces = 4;  // of a street, with room for enough cars

// Where the queue on a piece of a street goes on, farther back.
static std::optional<int> FindQueueBehind(const PathGraph& graph, int piece) {
    const std::optional<int> before = graph.FindPieceBefore(piece);
    return before && graph.GetPathData(piece).HoldsQueue() && graph.GetPathData(*before).HoldsQueue() ? before : std::nullopt;
}

// Where cars enter the street that the path is a piece of, unless somebody stands before it and keeps them back.
static int FirstPieceOf(const TrafficCrossroads::Road& road, int path) {
    for (int count = 1; count < MostPieces; ++count) {
        const std::optional<int> before = FindQueueBehind(road.Graph, path);
        if (!before || std::ranges::any_of(road.Cars.On(*before), Stands)) break;
        path = *before;
    }
    return path;
}

// Who has taken one of the ways behind a lane, and is not over the line yet, and how far it reaches back into the lane. It may
// have to stop there for people, and then the whole queue stands that much further back.
static std::pair<const CarHashData*, float> FindCarBeforeLine(const TrafficCrossroads::Road& road, std::span<const int> ways) {
    std::pair<const CarHashData*, float> found{nullptr, 0};
    for (const int way : ways) {
        for (const CarHashData& car : road.Cars.On(way)) {
            const float reach = car.DistanceToEnd + car.Length * 0.5f - road.Graph.GetPathData(way).PathLength;
            if (reach > found.second) found = {&car, reach};
        }
    }
    return found;
}

// Who waits at the barrier where one of these paths begins. It counts as being on that path already, and stands before it.
static const CarHashData* FindCarAtBarrier(const TrafficCrossroads::Road& road, std::span<const int> behind) {
    constexpr float Slack = 2;  // metres
    for (const int path : behind) {
        const auto cars = road.Cars.On(path);
        if (cars.empty()) continue;
        // Farther on, the street may have turned back, and then its cars face the barrier.
        const Vec3 fromBarrier = cars.back().BackwardPoint() - road.Graph.GetStartPosition(path);
        if (Length(fromBarrier) < cars.back().Length + Slack && Dot(fromBarrier, cars.back().Forward) < 0) return &cars.back();
    }
    return nullptr;
}

// Who wants to enter a street.
struct Entrant {
    float Length;
    Entity Self = {};
    Entity GetsRound = {};  // a car that was left there
};

// The first car that stands on a path without keeping to it, and the metres of the path before it.
static std::pair<const CarHashData*, float> FindStray(const TrafficCrossroads::Road& road, int path, const Entrant& entrant) {
    constexpr float SideSpace = 0.2f;
    constexpr float KeptFree = 4;  // metres before one that was left in the oncoming lane, for those who come round it
    const int oncoming = road.Graph.GetPathData(path).OncomingLane;
    const auto isOn = [&](const CarHashData& car, const Vec3& point, int lane) {
        return Distance(point, road.Graph.GetClosestPoint(lane, point)) <= car.Width + SideSpace;
    };
    std::pair<const CarHashData*, float> found{nullptr, road.Graph.GetPathData(path).PathLength};
    float keptFree = found.second;
    for (const CarHashData& car : road.Strays) {
        if (car.Entity == entrant.GetsRound || car.Entity == entrant.Self) continue;
        for (const Vec3& point : {car.ForwardPoint(), car.Position, car.BackwardPoint()}) {
            const float along = road.Graph.GetDistanceAlong(path, point);
            if (along < found.second && isOn(car, point, path)) found = {&car, along};
            if (car.HasState(CarHashData::IsAbandoned) && oncoming >= 0 && isOn(car, point, oncoming))
                keptFree = std::min(keptFree, std::max(along - KeptFree, 0.0f));
        }
    }
    constexpr float RoomForOne = 12;  // with less, nobody would ever come
    if (found.first && keptFree >= RoomForOne) found.second = std::min(found.second, keptFree);
    return found;
}

// From where a vehicle that enters a street with one lane each way gets round a car that was left there: the metres that it
// takes up before that one.
static float RoomToTurnOut(const CarHashData& left, float length) {
    return length / 2 - FindLastPlaceToTurnOut({BusWidth, 0, length}, {.From = 0, .To = left.Length, .Left = left.Width / 2});
}

// Compares the metres of a street up to the first car that stands, or to its end, with what all need who close up to there.
class StreetFilling {
public:
    StreetFilling(const TrafficCrossroads::Road& road, const Entrant& entrant)
        : road_(road), entrant_(entrant), wanted_(RoomFor(entrant.Length)) {}

    // From a piece of the street on. The first and the last one may be short, and whoever stands on the last one reaches back
    // over its start.
    void Follow(int piece) {
        for (int count = 1; Fill(piece) && count < MostPieces; ++count) {
            const std::span<const int> behind = road_.Graph.GetConnectedPaths(piece);
            const std::optional<int> next = road_.Graph.FindNextPiece(piece);
            if (IsBarrier(behind) || !next || !road_.Graph.GetPathData(*next).HoldsQueue()) return EndBefore(behind);
            piece = *next;
        }
    }
    // Somebody who moves, and will stand there.
    void Add(const CarHashData& car) { last_ = &car, wanted_ += RoomFor(car.Length); }
    // Null: there is room for all. Else the car that takes the last place.
    const CarHashData* Jam() const { return wanted_ > room_ ? last_ : nullptr; }

private:
    float RoomFor(float length) const { return length * 0.5f + StandingDistance(road_.Config, length); }
    bool IsBarrier(std::span<const int> behind) const {
        return !behind.empty() && road_.Graph.GetPathData(behind.front()).HasOption(PathOptions::BehindBarrier);
    }

    // False: somebody stands on this piece.
    bool Fill(int piece) {
        const auto [stray, before] = FindStray(road_, piece, entrant_);
        const PathData& path = road_.Graph.GetPathData(piece);
        for (const CarHashData& car : road_.Cars.On(piece) | std::views::reverse) {
            if (stray && path.PathLength - car.DistanceToEnd > before) break;  // it has got past that one
            if (!Stands(car)) {
                Add(car);
                continue;
            }
            last_ = &car;
            room_ += path.PathLength - road_.Graph.GetDistanceToEnd(piece, car.LocalPathNodeIndex, car.BackwardPoint());
            return false;
        }
        room_ += before;
        if (!stray) return true;
        last_ = stray;
        if (stray->HasState(CarHashData::IsAbandoned) && path.HasOncomingLane())
            wanted_ = std::max(wanted_, RoomToTurnOut(*stray, entrant_.Length));
        return false;
    }

    // The street ends at a barrier or a crossing. Whoever waits there counts as being on the path behind that already.
    void EndBefore(std::span<const int> behind) {
        constexpr float CarAtBarrier = 8;  // metres
        const auto [car, reach] =
            IsBarrier(behind) ? std::pair(FindCarAtBarrier(road_, behind), CarAtBarrier) : FindCarBeforeLine(road_, behind);
        if (!last_) last_ = car;
        room_ -= reach;
    }

    const TrafficCrossroads::Road& road_;
    const Entrant& entrant_;
    const CarHashData* last_ = nullptr;
    float room_ = 0, wanted_;  // metres
};

// Null while the street has room for one more car; else the car that takes the last place. `others(path, add)` names the cars
// that are about to enter a path which leads there.
static const CarHashData* FindJamOn(const TrafficCrossroads::Road& road, int exit, const Entrant& entrant, auto&& others) {
    StreetFilling street(road, entrant);
    street.Follow(exit);
    const auto add = [&](const CarHashData& car) { street.Add(car); };
    for (const int onto : road.Graph.GetConnectedByPaths(exit)) {
        std::ranges::for_each(road.Cars.On(onto), add);
        others(onto, add);
    }
    return street.Jam();
}

// Whether a car that waits needs the place that the other one would take on this exit. A long vehicle needs the first place of
// the lane beside its own too, and would never find it free if others could keep that lane full.
bool TrafficCrossroads::Claims(const PathGraph& graph, const CarHashData& car, int exit, const CarHashData& other) const {
    const auto leadsThere = [&](int path) { return std::ranges::count(graph.GetConnectedPaths(path), exit) > 0; };
    return leadsThere(car.NextPathIndex) || (SweepsStartOf(graph, car, exit, other) &&
                                             std::ranges::any_of(WaysBeside(car.NextPathIndex), leadsThere, &Beside::Other));
}

// A car behind the crossing, or on its way there, that leaves no room for one more.
ObstacleResult TrafficCrossroads::FindJam(const Road& road, const Arrival& arrival, const Traffic& traffic) const {
    const CarHashData& car = *arrival.Car;
    for (const int exit : road.Graph.GetConnectedPaths(car.NextPathIndex)) {
        const auto others = [&](int path, auto&& add) {
            for (const Arrival& passing : traffic.Passing)
                if (passing.Car->NextPathIndex == path) add(*passing.Car);
            if (path != car.NextPathIndex) return;  // each claim counts once
            for (const Arrival& claiming : traffic.Claiming) {
                if (claiming.At->ClosedSince < arrival.At->ClosedSince && Claims(road.Graph, *claiming.Car, exit, car))
                    add(*claiming.Car);
            }
        };
        if (const CarHashData* last =
                FindJamOn(road, exit, {car.Length, car.Entity, road.Cars.DetailsOf(car).GetsRound}, others)) {
            const bool isStray = std::ranges::any_of(road.Strays, [&](const CarHashData& stray) { return &stray == last; });
            return {last->Entity, ObstacleType::JamCase_1, isStray && last->HasState(CarHashData::IsAbandoned)};
        }
    }
    return {};
}

// Streets can be full all round a block, each waiting for the next one. When their cars close up, the first one finds room, and
// the ring turns. Behind a car that was left they don't, or nobody could get round it.
void TrafficCrossroads::PackStreetsBehind(const Road& road, const Gate& gate) {
    const auto isLeft = [](const CarHashData& car) { return car.HasState(CarHashData::IsAbandoned); };
    if (gate.NextPath < 0) return;
    for (const int exit : road.Graph.GetConnectedPaths(gate.NextPath)) {
        const size_t others = packed_.size();
        std::optional<int> piece = exit;
        for (int count = 0; piece && count < MostPieces; ++count) {
            packed_.push_back(*piece);
            if (std::ranges::any_of(road.Cars.On(*piece), isLeft) || FindStray(road, *piece, {}).first) {
                packed_.resize(others);
                break;
            }
            piece = road.Graph.FindNextPiece(*piece);
        }
    }
}

bool TrafficCrossroads::IsFull(const Road& road, int path, float length) const {
    const auto entering = [&](int onto, auto&& add) {
        for (const int entry : road.Graph.GetConnectedByPaths(onto)) {
            const Gate* gate = GateOf(entry);
            const bool isPromised = gate && (gate->IsOpen || gate->IsJammed);
            const CarHashData* car = isPromised ? road.Cars.Find(entry, gate->Car) : nullptr;
            if (car && car->NextPathIndex == onto) add(*car);
        }
    };
    return FindJamOn(road, FirstPieceOf(road, path), {length}, entering) != nullptr;
}

bool TrafficCrossroads::HasRoom(const Road& road, int path, float length) const {
    return std::ranges::none_of(road.Graph.GetConnectedPaths(path), [&](int exit) { return IsFull(road, exit, length); });
}

// --- it would touch somebody on a way beside ---

// The tail of a bus or a lorry swings out over the other ways of its lane. The car before it may yet stop there.
static const CarHashData* FindCarInTailSwing(const TrafficCrossroads::Road& road, const CarHashData& car) {
    if (!IsLong(car.Length)) return nullptr;
    for (const int neighbour : road.Graph.GetNeighbourPaths(car.NextPathIndex)) {
        for (const CarHashData& other : road.Cars.On(neighbour))
            if (StandsOnWayOf(road.Graph, other, car)) return &other;
    }
    return nullptr;
}

// The time until the tail of a car is so many metres beyond the line. The car may start from rest, and turn slowly.
static float SecondsToClear(const TrafficCrossroads::Road& road, const CarHashData& car, float beyondLine) {
    constexpr float InTurn = 8, Usual = 16, Margin = 1;  // m/s, s
    const PathData& path = road.Graph.GetPathData(car.NextPathIndex);
    const float limit = path.PathRoadType == PathRoadType::TurnRoad ? InTurn : Usual;
    const float acceleration = std::max(road.Cars.DetailsOf(car).Acceleration, 0.1f),
                speed = std::clamp(car.Speed, 0.0f, limit);
    const float metres = std::max(TrafficCrossroads::DistanceToLine(car), 0.0f) + beyondLine + car.Length;
    const float toLimit = (limit * limit - speed * speed) / (2 * acceleration);
    if (metres < toLimit) return Margin + (std::sqrt(speed * speed + 2 * acceleration * metres) - speed) / acceleration;
    return Margin + (limit - speed) / acceleration + (metres - toLimit) / limit;
}

// The first car that comes to the end of a lane, and how far its front is from there.
static std::pair<const CarHashData*, float> FindFirstOn(const TrafficCrossroads::Road& road, int lane) {
    float toEnd = 0;
    for (int count = 0; count < MostPieces; ++count) {
        const auto cars = road.Cars.On(lane);
        if (!cars.empty()) return {&cars.front(), toEnd + TrafficCrossroads::DistanceToLine(cars.front())};
        toEnd += road.Graph.GetPathData(lane).PathLength;
        const std::optional<int> before = FindQueueBehind(road.Graph, lane);
        if (!before) break;
        lane = *before;
    }
    return {};
}

// Somebody who stands with his nose on the line, on a lane over which this car's front swings when it comes out of its turn. A
// long vehicle that comes to a red light will stand so.
static const CarHashData* FindNoseOnLine(const TrafficCrossroads::Road& road, const CarHashData& car, int way, float distance) {
    constexpr float Slack = 1;
    // Beyond the line, while its middle still turns. Whoever waits for a gate stands farther back, maybe for this very car.
    const float swing = std::min(car.Length / 2, road.Config.StopDistanceBeforeCrossroad - Slack);
    const float turn = road.Graph.GetPathData(car.NextPathIndex).PathLength;
    if (Distance(road.Graph.GetStartPosition(way), road.Graph.GetEndPosition(car.NextPathIndex)) > distance + 0.1f)
        return nullptr;
    for (const int lane : road.Graph.GetConnectedByPaths(way)) {
        const auto [first, toLine] = FindFirstOn(road, lane);
        if (!first || !WouldTouch(road.Graph, car, car.NextPathIndex, *first, lane, distance)) continue;
        const bool willStand = IsLong(first->Length) && first->HasState(CarHashData::StopsAtLight) &&
                               toLine < first->Speed * SecondsToClear(road, car, turn);
        if (Stands(*first) ? toLine < swing : willStand) return first;
    }
    return nullptr;
}

static ObstacleResult WaitFor(const CarHashData& other) {
    return Stands(other) ? BlockedBy(other) : ObstacleResult{other.Entity, ObstacleType::NeighborPath};
}

// Whether the tail of a long vehicle is not in its street yet.
static bool HasTailBefore(const PathGraph& graph, const CarHashData& car, int street) {
    return IsLong(car.Length) && Dot(car.BackwardPoint() - graph.GetStartPosition(street), car.Forward) < 0;
}

// It may also stay there: a bus goes over to a short street early, to wait at its end, and stands in the bend before that.
static bool KeepsTailBefore(const PathGraph& graph, const CarHashData& car, int street) {
    return HasTailBefore(graph, car, street) && (Stands(car) || IsTooShortFor(car.Length, graph.GetPathData(street)));
}

// The last car on a lane that leads away from a crossing, while its tail is so near to that.
static const CarHashData* FindCarBehind(const TrafficCrossroads::Road& road, int lane, float metres) {
    const auto cars = road.Cars.On(lane);
    const float length = road.Graph.GetPathData(lane).PathLength;
    if (!cars.empty()) return length - cars.back().DistanceToEnd - cars.back().Length / 2 < metres ? &cars.back() : nullptr;
    const auto next = road.Graph.GetConnectedPaths(lane);
    return length < metres && next.size() == 1 ? FindCarBehind(road, next.front(), metres - length) : nullptr;
}

// A car on a way beside this one's that would touch it, since one of them is long and turns.
ObstacleResult TrafficCrossroads::FindSwingingCar(const Road& road, const CarHashData& car, const Traffic& traffic) const {
    if (const CarHashData* other = FindCarInTailSwing(road, car)) return WaitFor(*other);
    CarHashData meeting = car;  // where it comes near the others. DetailsOf does not know this copy
    for (const Beside& way : WaysBeside(car.NextPathIndex)) {
        meeting.NextPathIndex = way.Meets;
        const auto touches = [&](const CarHashData& other) {
            return WouldTouch(road.Graph, car, way.Meets, other, way.Other, way.Distance);
        };
        for (const CarHashData& other : road.Cars.On(way.Other))
            if (touches(other) && !WaitsAsideOf(road, other, car)) return WaitFor(other);
        for (const Arrival& arrival : traffic.Passing) {
            if (arrival.Car->NextPathIndex == way.Other && touches(*arrival.Car))
                return {arrival.Car->Entity, ObstacleType::NeighborPath};
        }
        if (const CarHashData* other = FindNoseOnLine(road, car, way.Other, way.Distance)) return WaitFor(*other);
        // A car that has just left the other way is in the way too: where both come out side by side, and while its tail is
        // there. One that stands covers no more ground than it does now.
        for (const int exit : road.Graph.GetConnectedPaths(way.Other)) {
            const CarHashData* last = FindCarBehind(road, exit, car.Length / 2);
            if (!last) continue;
            const bool leadsHere = road.Graph.HasRelatedPath(car.NextPathIndex, exit, RelationType::ConnectedBy);
            const bool isInWay = Stands(*last) ? StandsOnWayOf(road.Graph, *last, meeting) : touches(*last);
            if (SweepsStartOf(road.Graph, car, exit, *last) ||
                (!leadsHere && KeepsTailBefore(road.Graph, *last, exit) && isInWay))
                return WaitFor(*last);
        }
    }
    return {};
}

// --- it would touch somebody in a bend before the crossing ---

// The first car that passes the bend, or is about to, and that `touches` names.
static const CarHashData* FindLeaving(const TrafficCrossroads::Road& road, int exit, float metres, const auto& passing,
                                      const auto& touches) {
    if (const CarHashData* car = FindCarBehind(road, exit, metres); car && touches(*car)) return car;
    for (const int way : road.Graph.GetConnectedByPaths(exit)) {
        for (const CarHashData& car : road.Cars.On(way))
            if (touches(car)) return &car;
        for (const auto& arrival : passing)
            if (arrival.Car->NextPathIndex == way && touches(*arrival.Car)) return arrival.Car;
    }
    return nullptr;
}
static const CarHashData* FindComing(const TrafficCrossroads::Road& road, int entry, const auto& passing, const auto& touches) {
    for (const auto& arrival : passing)
        if (arrival.At->Path == entry && touches(*arrival.Car)) return arrival.Car;
    for (const int way : road.Graph.GetConnectedPaths(entry)) {
        for (const CarHashData& car : road.Cars.On(way)) {
            if (road.Graph.GetPathData(way).PathLength - car.DistanceToEnd < BendAtCrossroad::Reach + car.Length / 2 &&
                touches(car))
                return &car;
        }
    }
    return nullptr;
}

// Somebody who comes out of the crossing where this car drives in through a bend, or the other way round. One of them is long.
ObstacleResult TrafficCrossroads::FindCarInBend(const Road& road, const Arrival& arrival, const Traffic& traffic) {
    const CarHashData& car = *arrival.Car;
    for (const BendAtCrossroad& bend : traffic.Bends) {
        const CarHashData* other = nullptr;
        if (bend.Entry == arrival.At->Path) {
            other = FindLeaving(road, bend.Exit, car.Length / 2, traffic.Passing,
                                [&](const CarHashData& leaving) { return bend.WouldTouch(car, leaving); });
        } else if (std::ranges::count(road.Graph.GetConnectedPaths(car.NextPathIndex), bend.Exit) > 0) {
            other = FindComing(road, bend.Entry, traffic.Passing,
                               [&](const CarHashData& coming) { return bend.WouldTouch(coming, car); });
        }
        if (other && other->Entity != car.Entity) return WaitFor(*other);
    }
    return {};
}

// --- somebody crosses its way ---

// A long vehicle that has left a conflicting path for the street behind it, and still has its tail in the car's way. It may
// stop there, for somebody on the crosswalk. Cars that want the same street follow it like any other.
static const CarHashData* FindTail(const TrafficCrossroads::Road& road, int conflicting, const CarHashData& car) {
    for (const int street : road.Graph.GetConnectedPaths(conflicting)) {
        const auto cars = road.Cars.On(street);
        if (cars.empty()) continue;
        const CarHashData& last = cars.back();
        if (HasTailBefore(road.Graph, last, street) &&
            !road.Graph.HasRelatedPath(car.NextPathIndex, street, RelationType::Connected) &&
            StandsOnWayOf(road.Graph, last, car))
            return &last;
    }
    return nullptr;
}

static const CarHashData* FindBoundFor(int path, const auto& arrivals) {
    const auto found = std::ranges::find_if(arrivals, [=](auto& arrival) { return arrival.Car->NextPathIndex == path; });
    return found == arrivals.end() ? nullptr : found->Car;
}

// Whether somebody comes to a place on a path within that time. One that stands there to start with this car, if that had red
// until now, goes first.
static bool ComesWithin(float seconds, const TrafficCrossroads::Road& road, const CarHashData& stranger, int path,
                        float fromStart, float groundBefore, float hadRedAt) {
    constexpr float Slow = 3, Start = 30, Patience = 3;  // m/s, m, s
    const bool stands = stranger.Speed < Slow;
    if (stands && road.Time - hadRedAt > Patience) return false;
    const auto metres = TrafficStrangers::MetresTo(road.Graph, road.HasRed, stranger, path, fromStart);
    return metres && *metres - groundBefore < (stands ? Start : stranger.Speed * seconds);
}

// Somebody who keeps to no path, and has the right of way. A long vehicle also minds the oncoming lane of its bend.
const CarHashData* TrafficCrossroads::FindStranger(const Road& road, const CarHashData& car, float hadRedAt) const {
    constexpr float ToGainSpeed = 1;  // s
    const int path = car.NextPathIndex;
    const auto end = [&](int way) { return road.Graph.GetPathData(way).PathLength; };
    const auto isOnOwnWay = [&](const CarHashData& stranger) {
        return TrafficStrangers::MetresTo(road.Graph, road.HasRed, stranger, path, end(path)).has_value();
    };
    for (const CarHashData& stranger : road.Strangers) {
        if (Distance(stranger.Position, car.Position) > TrafficStrangers::Sight || isOnOwnWay(stranger)) continue;
        for (const IntersectPathInfo& crossing : road.Graph.GetIntersectedPaths(path)) {
            const int other = crossing.IntersectedPathIndex;
            if (road.Graph.GetPathData(other).Priority < road.Graph.GetPathData(path).Priority) continue;
            const auto fromStart = [&](int way) {
                return end(way) - road.Graph.GetDistanceToEnd(way, crossing.IntersectPosition);
            };
            const float seconds =
                SecondsToClear(road, car, fromStart(path)) + (road.Graph.Merge(path, other) ? ToGainSpeed : 0);
            const float half = (stranger.Length + car.Width) / 2;
            if (ComesWithin(seconds, road, stranger, other, fromStart(other), half, hadRedAt)) return &stranger;
        }
        for (const Beside& way : WaysBeside(path)) {
            if (!WouldTouch(road.Graph, car, path, stranger, way.Other, way.Distance)) continue;
            const float seconds = SecondsToClear(road, car, end(path));
            if (ComesWithin(seconds, road, stranger, way.Other, end(way.Other), end(way.Other), hadRedAt)) return &stranger;
        }
    }
    return nullptr;
}

// A car on a conflicting path, or about to enter one, that passes first.
ObstacleResult TrafficCrossroads::FindCrossingCar(const Road& road, const Arrival& arrival, const Traffic& traffic) const {
    if (const CarHashData* stranger = FindStranger(road, *arrival.Car, arrival.At->HadRedAt))
        return {stranger->Entity, ObstacleType::Intersect_3_OtherHasPriority};
    const PathData& path = road.Graph.GetPathData(arrival.Car->NextPathIndex);
    for (const IntersectPathInfo& crossing : road.Graph.GetIntersectedPaths(path)) {
        const int other = crossing.IntersectedPathIndex;
        for (const CarHashData& car : road.Cars.On(other)) {
            if (Blocks(road, car, crossing, *arrival.Car))
                return {car.Entity, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        }
        if (const CarHashData* car = FindTail(road, other, *arrival.Car))
            return {car->Entity, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        if (const CarHashData* car = FindBoundFor(other, traffic.Passing))
            return {car->Entity, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        // Who turns may have to wait for people, and still stand there when the other street gets green.
        if (path.PathRoadType == PathRoadType::TurnRoad) {
            for (const Arrival& overdue : traffic.Overdue) {
                if (overdue.Car->NextPathIndex == other && overdue.At->ClosedSince < arrival.At->ClosedSince)
                    return {overdue.Car->Entity, ObstacleType::Intersect_3_OtherHasPriority};
            }
        }
        if (arrival.IsImpatient || road.Graph.GetPathData(other).Priority <= path.Priority) continue;
        if (const CarHashData* car = FindBoundFor(other, traffic.Coming))
            return {car->Entity, ObstacleType::Intersect_3_OtherHasPriority};
    }
    return {};
}

// Whether a car can stop before it gets in anybody's way in the crossing. It takes its path over that some metres before the
// line.
static bool CanStopAtLine(const TrafficCrossroads::Road& road, const CarHashData& car, int path) {
    constexpr float Over = 2.5f;  // metres from the line to its middle
    const float toLine = Dot(road.Graph.GetStartPosition(path) - car.Position, car.Forward);
    return toLine + Over > (Stands(car) ? 0 : road.Cars.DetailsOf(car).Horizon);
}

ObstacleResult TrafficCrossroads::FindPassing(const Road& road, const CarHashData& car, int path) const {
    if (!CanStopAtLine(road, car, path)) return {};
    CarHashData starting = car;
    starting.NextPathIndex = path;
    for (const IntersectPathInfo& crossing : road.Graph.GetIntersectedPaths(path)) {
        const int conflicting = crossing.IntersectedPathIndex;
        for (const CarHashData& other : road.Cars.On(conflicting)) {
            // Of two that start together, or wait for each other, one has to go.
            const bool letsGo = other.ObstacleEntity == car.Entity ||
                                (path < conflicting && Stands(other) && CanStopAtLine(road, other, conflicting));
            if (letsGo ? StandsOnWayOf(road.Graph, other, starting) : Blocks(road, other, crossing, starting))
                return {other.Entity, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        }
        for (const int entry : road.Graph.GetConnectedByPaths(conflicting)) {
            if (const Gate* gate = GateOf(entry); gate && gate->IsOpen && gate->NextPath == conflicting)
                return {gate->Car, ObstacleType::Intersect_2_TargetCarCloseToIntersectPoint};
        }
    }
    return {};
}

}  // namespace city
