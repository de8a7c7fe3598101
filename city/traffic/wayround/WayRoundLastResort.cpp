#include "city/traffic/wayround/WayRoundLastResort.h"

#include "city/core/Components.h"
#include "city/npc/Components.h"
#include "city/props/Components.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/obstacles/TrafficObstacleUtils.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "city/traffic/wayround/WayRoundCrossings.h"
#include "city/traffic/wayround/WayRoundMoves.h"
#include "city/traffic/wayround/WayRoundQueues.h"
#include "city/vehicles/CarFootprint.h"

namespace city {

static constexpr int MostTimesBack = 8;  // those behind may have to back up first

// --- who waits ---

// A way out of a bay joins its lane somewhere in the middle.
static StreetAhead RouteOf(const WayRoundRoad& road, Entity car) {
    const int own = road.PathOf(car), lane = road.Graph.GetPathData(own).BayLane;
    if (lane >= 0) return StreetAhead::OfRoute(road.Graph, lane, road.Graph.FindNextPiece(lane).value_or(-1));
    return StreetAhead::OfRoute(road.Graph, own, road.Entities.Get<const TrafficDestinationComponent>(car).NextGlobalPathIndex);
}

// The way over the next crossing on his route. Who stands in one gets out of it as in a street.
static const StreetAhead::Piece* FindCrossing(const WayRoundRoad& road, const StreetAhead& route, Entity car) {
    constexpr float OverLine = 1;  // metres
    const float front = route.Find(road.At(car).Position).Along + road.SizeOf(car).z / 2;
    for (const StreetAhead::Piece& piece : route.Pieces()) {
        const bool isCrossing = road.IsInCrossing(piece.Path);
        if (isCrossing && piece.Path != road.PathOf(car) && piece.Start > front - OverLine) return &piece;
    }
    return nullptr;
}

// Whether one that was left keeps him before the line. That may also stand just beside his way.
static bool IsKeptBeforeLine(const WayRoundRoad& road, Entity car) {
    const auto* gate = road.Obstacles.Crossroads->GateOf(road.PathOf(car));
    return gate && gate->Car == car && gate->IsBarred;
}

const WayRoundLastResort::Waiting* WayRoundLastResort::FindWaiting(Entity car) const {
    const auto found = std::ranges::find(waiting_, car, &Waiting::Car);
    return found == waiting_.end() ? nullptr : &*found;
}

void WayRoundLastResort::NoteIfWaiting(const WayRoundRoad& road, const LeftCar& left, const CarHashEntityComponent& car,
                                       std::vector<Waiting>& waiting) const {
    constexpr float Sight = 45, Beside = 9, Moved = 1;  // metres; he may stand so far back to keep others' way clear
    if (!road.Entities.Has<TrafficStuckInfoComponent>(car.Entity) || road.FindLeft(car.Entity) ||
        !road.Graph.Exist(road.PathOf(car.Entity)) || !road.Entities.Has<HasDriverTag>(car.Entity))
        return;
    const Waiting* before = FindWaiting(car.Entity);
    // To back up and come to the same place again is no progress.
    const bool stillWaits = before && Dot(car.Position - before->Place, car.Rotation * Forward) < Moved;
    const bool hasStopped = road.HasStopped(car.Entity);
    if (!stillWaits && !hasStopped) return;
    const StreetAhead route = RouteOf(road, car.Entity);
    const StretchTaken taken = FindStretchOf(route, left);
    const float along = route.Find(car.Position).Along, ahead = taken.From - along;
    const StreetAhead::Piece* crossing = FindCrossing(road, route, car.Entity);
    const bool isInCrossing = crossing && taken.From > crossing->Start;
    if (!isInCrossing && !hasStopped) return;  // only before a crossing he may do so for ever
    const bool isBehind = IsInLane(taken, car.BoundsSize) || (isInCrossing && IsKeptBeforeLine(road, car.Entity));
    const bool isOnRoute =
        taken.Left > -Beside && taken.Right < Beside && taken.To > along && ahead < Sight && (!isInCrossing || isBehind);
    if (!isOnRoute) return;
    const auto known = std::ranges::find(waiting, car.Entity, &Waiting::Car);
    if (known != waiting.end()) {
        if (ahead < known->Ahead) known->Left = left.Self, known->Ahead = ahead;
        return;
    }
    Waiting& one =
        waiting.emplace_back(stillWaits ? *before : Waiting{.Car = car.Entity, .Place = car.Position, .Since = road.Now()});
    one.Left = left.Self;
    one.Ahead = ahead;
    one.IsBehind = isBehind;
}

// A car that was left, or a driver with whom somebody stands face to face. None: he has driven on.
static std::optional<LeftCar> FindStanding(const WayRoundRoad& road, Entity car) {
    if (const LeftCar* left = road.FindLeft(car)) return *left;
    const bool isDriver = road.Entities.Has<TrafficStuckInfoComponent>(car) && road.Entities.Has<HasDriverTag>(car);
    if (!isDriver || !road.Entities.IsOn<AliveTag>(car) || !road.HasStopped(car)) return std::nullopt;
    const LocalTransform& at = road.At(car);
    return LeftCar{car, at.Position, at.Rotation, road.SizeOf(car)};
}

static CarHashEntityComponent AsOthersSee(const WayRoundRoad& road, Entity car) {
    const LocalTransform& at = road.At(car);
    return {.Entity = car, .Position = at.Position, .Rotation = at.Rotation, .BoundsSize = road.SizeOf(car)};
}

void WayRoundLastResort::NoteStandoff(const WayRoundRoad& road, Entity car, std::vector<Waiting>& waiting) const {
    constexpr float Near = 10;  // metres
    const CarHashEntityComponent self = AsOthersSee(road, car);
    road.AllCars.Near(self.Position, Near, [&](const CarHashEntityComponent& other) {
        const auto standing = FindStanding(road, other.Entity);
        if (standing && other.Entity != car) NoteIfWaiting(road, *standing, self, waiting);
        return false;
    });
}

void WayRoundLastResort::NoteWaiting(const WayRoundRoad& road, std::span<const Entity> besideLane) {
    constexpr float Near = 50;  // metres
    std::vector<Waiting> waiting;
    for (const LeftCar& left : road.Left) {
        road.AllCars.Near(left.Position, Near, [&](const CarHashEntityComponent& car) {
            NoteIfWaiting(road, left, car, waiting);
            return false;
        });
    }
    for (const Entity car : besideLane) NoteStandoff(road, car, waiting);
    waiting_ = std::move(waiting);
    std::erase_if(passed_, [&](Entity left) { return !road.FindLeft(left); });
}

// Whoever stands before him in his lane goes first, unless that one has found no way, such as a bus.
bool WayRoundLastResort::IsNext(const WayRoundRoad& road, const Waiting& one) const {
    constexpr float Gap = 10;  // metres
    const CarHashEntityComponent car = AsOthersSee(road, one.Car);
    return !road.AllCars.Near(car.Position, Gap + LongestCar, [&](const CarHashEntityComponent& other) {
        if (!IsRightBehind(car, other, Gap) || road.FindLeft(other.Entity) ||
            !road.Entities.Has<TrafficStuckInfoComponent>(other.Entity) || !road.Entities.Has<HasDriverTag>(other.Entity))
            return false;
        const Waiting* ahead = FindWaiting(other.Entity);
        return !ahead || ahead->Fails == 0;
    });
}

// Seconds until he looks for a way. Where others get on as usual, he rather waits for that.
float WayRoundLastResort::PatienceOf(const WayRoundRoad& road, std::span<const WayRoundQueue> queues,
                                     const Waiting& one) const {
    constexpr float First = 20, Next = 4, WithUsualWay = 45;  // seconds
    constexpr float Lately = 2;
    if (!road.FindLeft(one.Left)) return First;  // a driver, who won't get on either
    const LeftCar& left = *road.FindLeft(one.Left);
    if (road.Entities.Has<NpcTag>(left.Self)) return Next;
    const bool isInBay = road.Graph.GetPathData(road.PathOf(one.Car)).BayLane >= 0;
    const bool changesLanes = !isInBay && LeavesOtherLaneFree(road, left, road.InnerLaneOf(one.Car), one.Car);
    const bool awaitsTurn = std::ranges::any_of(
        queues, [&](const WayRoundQueue& queue) { return queue.First == one.Car && road.Now() - queue.AskedLast < Lately; });
    if (!one.IsBehind || changesLanes || awaitsTurn || road.IsOnWay(one.Car)) return WithUsualWay;
    return std::ranges::count(passed_, left.Self) > 0 ? Next : First;
}

static bool IsNear(const Vec3& place, const Vec3& other) {
    constexpr float Near = 50;  // metres
    return Distance(place, other) < Near;
}

void WayRoundLastResort::StartTurn(const WayRoundRoad& road, std::span<const WayRoundQueue> queues) {
    constexpr float Again = 6, FromLine = 4;  // seconds, metres
    constexpr int MostAgain = 5;
    const Waiting* next = nullptr;
    for (const Waiting& one : waiting_) {
        const std::optional<LeftCar> left = FindStanding(road, one.Left);
        if (!left) continue;
        const Vec3& place = left->Position;
        const bool isSomebodyNext = std::ranges::any_of(turns_, [&](const Turn& turn) {
            return turn.Car == one.Car || (!turn.IsThrough && !turn.WaitsForGreen && IsNear(turn.Place, place));
        });
        const bool hasJustFailed = one.Fails > 0 && road.Now() - one.FailedAt < Again * std::min(one.Fails, MostAgain);
        const bool waitsForGreen = road.Entities.Get<const TrafficLightDataComponent>(one.Car).Room < FromLine;
        const bool isOnWay = road.Entities.IsOn<TrafficChangingLaneEventTag>(one.Car);  // and got stuck there
        if (isSomebodyNext || hasJustFailed || waitsForGreen || road.Now() - one.Since < PatienceOf(road, queues, one) ||
            !road.HasStopped(one.Car) || !(isOnWay || MaySetOut(road.Entities, one.Car)) || !IsNext(road, one))
            continue;
        if (!next || one.Since < next->Since) next = &one;  // so the sides take turns
    }
    if (!next) return;
    if (road.Entities.IsOn<TrafficChangingLaneEventTag>(next->Car))
        TrafficChangeLaneUtils::KeepToPath(road.Entities, next->Car);
    turns_.push_back(
        {.Car = next->Car, .Left = next->Left, .Place = FindStanding(road, next->Left)->Position, .Since = road.Now()});
}

bool WayRoundLastResort::IsTaken(const Vec3& place) const {
    return std::ranges::any_of(turns_,
                               [&](const Turn& turn) { return turn.IsGoing && !turn.IsThrough && IsNear(turn.Place, place); });
}

void WayRoundLastResort::NoteSetOut(const WayRoundRoad& road, Entity car) {
    const auto one = std::ranges::find(waiting_, car, &Waiting::Car);
    if (one != waiting_.end()) one->Since = road.Now();
}

// --- the way ---

// Calls visit(path) for those near a place that hang together with the given one.
static void VisitPathsNear(const PathGraph& graph, int start, const Vec3& place, float reach, auto&& visit) {
    std::vector<int> found{start};
    const auto add = [&](int path) {
        if (!graph.Exist(path) || std::ranges::count(found, path) > 0) return;
        if (path == start || Distance(Flat(graph.GetClosestPoint(path, place)), Flat(place)) < reach) found.push_back(path);
    };
    for (size_t i = 0; i < found.size(); ++i) {
        const PathData& path = graph.GetPathData(found[i]);
        visit(found[i]);
        add(path.OncomingLane);
        add(path.BayLane);
        for (const auto paths : {graph.GetConnectedPaths(path), graph.GetConnectedByPaths(path), graph.GetNeighbourPaths(path),
                                 graph.GetParallelPaths(path)})
            for (const int other : paths) add(other);
        for (const IntersectPathInfo& crossed : graph.GetIntersectedPaths(path)) add(crossed.IntersectedPathIndex);
    }
}

// Whether somebody who stands there now will drive on.
static bool IsAboutToGo(const WayRoundRoad& road, Entity car) {
    const auto* light = road.Entities.TryGet<const TrafficLightDataComponent>(car);
    return road.IsDriver(car) && !road.FindLeft(car) && (!road.HasStopped(car) || (light && light->StopsAtLight()));
}

// Lamps, bins and the like stand close to the kerb.
static void BlockProps(const WayRoundRoad& road, RoadRaster& ground) {
    Query<const PropGroundElement, const LocalToWorld>(road.Entities)
        .Each([&](std::span<const PropGroundElement> parts, const LocalToWorld& at) {
            if (Distance(Flat(at.Position), ground.Middle()) > RoadRaster::Width) return;
            for (const PropGroundElement& part : parts)
                ground.Block({at.Position + at.Rotation * part.Middle, at.Rotation * part.Rotation, part.Size * 0.5f});
        });
}

// `overKerb`: metres of the pavement that he may use.
static RoadRaster DrawRoad(const WayRoundRoad& road, Entity self, const Vec3& middle, float overKerb, const auto& isInWay) {
    constexpr float HalfLane = 2, HalfBay = 1.3f;  // metres
    RoadRaster ground(middle);
    const TrafficGroupType group = road.GroupOf(self);
    VisitPathsNear(road.Graph, road.PathOf(self), middle, RoadRaster::Width * 0.7f, [&](int path) {
        const PathData& data = road.Graph.GetPathData(path);
        const bool isBay = data.BayLane >= 0;
        if (data.IsRailFor(group) || (isBay && path != road.PathOf(self))) return;
        const auto nodes = road.Graph.GetRouteNodes(data);
        for (size_t i = 0; i + 1 < nodes.size(); ++i)
            ground.AddRoad(nodes[i].Position, nodes[i + 1].Position, isBay ? HalfBay : HalfLane + overKerb);
    });
    road.AllCars.Near(middle, RoadRaster::Width * 0.75f, [&](const CarHashEntityComponent& car) {
        if (car.Entity != self && isInWay(car.Entity)) ground.Block({car.Position, car.Rotation, car.BoundsSize * 0.5f});
        return false;
    });
    for (const LeftCar& left : road.Left) {
        if (road.Entities.Has<NpcTag>(left.Self)) ground.Block({left.Position, left.Rotation, SizeOnFoot * 0.5f});
        for (const Vec3& person : left.People) ground.Block({person, left.Rotation, SizeOnFoot * 0.5f});
    }
    BlockProps(road, ground);
    ground.MeasureClearance();
    return ground;
}

// Whoever stands face to face with others may as well turn round and drive on in their direction.
static void AddAimsOnOncomingLanes(const WayRoundRoad& road, Entity car, std::vector<FreeWaySearch::Aim>& aims) {
    constexpr float Least = 5, Most = 18, Step = 0.5f, BeforeLine = 2.8f;  // metres
    const int oncoming = road.Graph.GetPathData(road.InnerLaneOf(car)).OncomingLane;
    if (!road.Graph.Exist(oncoming) || !road.ChoosesItsWay(car)) return;
    const float end = road.Graph.GetPathData(oncoming).PathLength;
    const float here = road.Graph.GetDistanceAlong(oncoming, road.At(car).Position);
    const float last = std::min(here + Most, end - road.SizeOf(car).z / 2 - BeforeLine);
    for (float along = here + Least; along < last; along += Step) {
        const PositionOnRoad at = road.Graph.GetPositionOnRoad(oncoming, along);
        aims.push_back({at.Position, at.Direction, oncoming});
        for (const int beside : road.Graph.GetParallelPaths(oncoming))
            aims.push_back({road.Graph.GetClosestPoint(beside, at.Position), at.Direction, beside});
    }
}

// Places behind what was left, in his lane and in those beside it. What stands there, too near to stop in between, is passed in
// one go.
static std::vector<FreeWaySearch::Aim> FindAims(const WayRoundRoad& road, Entity car, const LeftCar& first) {
    constexpr float Least = 0.5f, Most = 14, Step = 0.5f, ToTurnOut = 8, ToChangeOver = 5;  // metres
    constexpr float AtLine = 0.8f, BeforeLine = 2.8f;                                       // from his front, see MayArrive
    const StreetAhead route = RouteOf(road, car);
    const Vec3 size = road.SizeOf(car);
    float passed = FindStretchOf(route, first).To;
    std::vector<StretchTaken> others;
    for (const LeftCar& left : road.Left)
        if (const StretchTaken taken = FindStretchOf(route, left); IsInLane(taken, size)) others.push_back(taken);
    std::ranges::sort(others, {}, &StretchTaken::From);
    for (const StretchTaken& other : others)
        if (other.To > passed && other.From < passed + size.z + ToTurnOut) passed = other.To;
    const StreetAhead::Piece* crossing = FindCrossing(road, route, car);
    const float line = crossing ? crossing->Start : route.Last();
    const float last = line - size.z / 2, behind = passed + size.z / 2 + Least;
    const float here = route.Find(road.At(car).Position).Along;
    const bool keepsRoute = !road.ChoosesItsWay(car);
    std::vector<FreeWaySearch::Aim> aims;
    for (float along = here + ToChangeOver; along < std::min(behind + Most, last - AtLine); along += Step) {
        const StreetAhead::Spot spot = route.At(along);
        const bool isBefore = along < behind;
        const bool isAtLine = along > last - BeforeLine;
        if (!isBefore && (!isAtLine || spot.Path == road.PathOf(car))) aims.push_back({spot.Position, spot.Ahead, spot.Path});
        if (keepsRoute || isAtLine) continue;
        for (const int beside : road.Graph.GetParallelPaths(spot.Path)) {
            const bool isFree =
                FindMetresBeside(road.Graph, first, size, beside) <= 0 && !IsLaneTaken(road, first, beside, car);
            if (!isBefore || isFree) aims.push_back({road.Graph.GetClosestPoint(beside, spot.Position), spot.Ahead, beside});
        }
    }
    if (!crossing || behind < last - AtLine) return aims;
    // There is no place before the line, so he comes back in the crossing.
    const float end = line + road.Graph.GetPathData(crossing->Path).PathLength;
    for (float along = std::max(behind, line + size.z / 2); along < std::min(behind + Most, end); along += Step)
        aims.push_back({route.At(along).Position, route.At(along).Ahead, crossing->Path});
    return aims;
}

// Ramer-Douglas-Peucker.
static void Simplify(std::span<const Vec3> way, float tolerance, std::vector<Vec3>& points) {
    const Vec3 from = way.front(), leg = way.back() - from;
    size_t farthest = 0;
    float most = tolerance;
    for (size_t i = 1; i + 1 < way.size(); ++i) {
        const float share = std::clamp(Dot(way[i] - from, leg) / std::max(LengthSquared(leg), 0.01f), 0.0f, 1.0f);
        if (const float off = Distance(way[i], from + leg * share); off > most) most = off, farthest = i;
    }
    if (farthest == 0) return points.push_back(way.back());
    Simplify(way.first(farthest + 1), tolerance, points);
    Simplify(way.subspan(farthest), tolerance, points);
}

static constexpr float Beyond = 5;  // metres from the end of a way to its last point

static LongWay Follow(const WayRoundRoad& road, const FreeWaySearch::Way& way) {
    constexpr float Tolerance = 0.03f;  // metres
    LongWay found{.Points = {way.Points.front()}};
    Simplify(way.Points, Tolerance, found.Points);
    found.Points.push_back(Flat(way.End.Position + way.End.Ahead * Beyond));
    for (Vec3& point : found.Points) point.y = road.Graph.GetClosestPoint(way.End.Path, point).y;
    return found;
}

// Once he is back, he straightens his car, and needs some room to stop.
static LongWay RollOn(LongWay way, float metres) {
    const Vec3 end = way.End(), ahead = NormalizedSafe(way.Points.back() - end);
    way.Points.back() = end + ahead * metres;
    way.Points.push_back(end + ahead * (metres + Beyond));
    return way;
}

// Whether he would touch what was left, or come to stand face to face with another driver.
static bool IsBarred(const WayRoundRoad& road, Entity car, const LongWay& way) {
    const Vec3 end = way.End(), ahead = way.Points.back() - end;
    const SweptGround ground(road, car, RollOn(way, Beyond));
    const OnSweptGround inWay = FindOnSweptGround(road, car, ground, /*hasSetOut=*/false);
    return std::ranges::any_of(inWay.Cars, [&](Entity other) {
        if (road.FindLeft(other)) return true;
        if (!road.Entities.Has<HasDriverTag>(other) || !road.HasStopped(other)) return false;
        const LocalTransform& at = road.At(other);
        return Dot(at.Position - end, ahead) > 0 && Dot(at.Forward(), ahead) < 0;
    });
}

namespace {

struct Margins {
    float Berth;     // metres to all others
    float OverKerb;  // metres of the pavement that he may use
    const FreeWaySearch::Resolution& Resolution = FreeWaySearch::Coarse;
};
// As much as there is. The last three take longest.
constexpr std::array AllMargins{Margins{0.6f, 0.3f},
                                Margins{0.3f, 0.3f},
                                Margins{0.2f, 0.3f},
                                Margins{0.1f, 0.3f},
                                Margins{0.3f, 1},
                                Margins{0.2f, 1},
                                Margins{0.1f, 1},
                                Margins{0.3f, 1, FreeWaySearch::Fine},
                                Margins{0.2f, 1, FreeWaySearch::Fine},
                                Margins{0.1f, 1, FreeWaySearch::Fine}};

// None: he has tried all of them, or rather backs up than drive over the kerb.
std::optional<size_t> FindNextMargins(size_t margins, bool canBackUp) {
    const size_t next = margins + 1;
    const bool isLast = next == AllMargins.size() || (canBackUp && AllMargins[next].OverKerb > AllMargins[margins].OverKerb);
    return isLast ? std::nullopt : std::optional(next);
}

}  // namespace

// Where there is no way past what was left, he may find one on the next of his ways over the crossing.
static void TryNextWayOverCrossing(const WayRoundRoad& road, Entity car) {
    const auto ways = road.Graph.GetConnectedPaths(road.PathOf(car));
    const int wanted = road.Entities.Get<const TrafficDestinationComponent>(car).NextGlobalPathIndex;
    const auto own = std::ranges::find(ways, wanted);
    if (!road.ChoosesItsWay(car) || own == ways.end() || !road.IsInCrossing(wanted)) return;
    const auto mayUse = [&](int way) { return road.MayUse(way, car); };
    auto next = std::find_if(own + 1, ways.end(), mayUse);
    if (next == ways.end()) next = std::find_if(ways.begin(), own, mayUse);
    TrafficPathEntry::SetNext(road.Entities, car, road.Lanes.TryToGetConnectedNode(*next), *next);
}

bool WayRoundLastResort::StartSearch(const WayRoundRoad& road, const Turn& turn, size_t margins) {
    const float overKerb = AllMargins[margins].OverKerb;
    if (!planning_ || AllMargins[planning_->Margins].OverKerb != overKerb) {
        std::vector<FreeWaySearch::Aim> aims = FindAims(road, turn.Car, *FindStanding(road, turn.Left));
        if (!road.FindLeft(turn.Left)) AddAimsOnOncomingLanes(road, turn.Car, aims);
        if (aims.empty()) {
            TryNextWayOverCrossing(road, turn.Car);
            return GiveUp(road, turn);
        }
        const auto isInWay = [&](Entity car) {
            const Waiting* one = FindWaiting(car);
            return (one && one->IsBehind) || !IsAboutToGo(road, car);
        };
        const Vec3 middle = (road.At(turn.Car).Position + aims.front().Position) * 0.5f;
        planning_.reset(new Planning{turn.Car, DrawRoad(road, turn.Car, middle, overKerb, isInWay), std::move(aims)});
    }
    planning_->Margins = margins;
    planning_->Search.reset();
    return true;
}

// In small portions: no frame is to be held up for it.
bool WayRoundLastResort::Search(const WayRoundRoad& road, Turn& turn) {
    constexpr int Poses = 600;
    if (planning_ && planning_->Car != turn.Car) return true;
    if (!planning_) return StartSearch(road, turn, 0);
    auto& search = planning_->Search;
    const Margins& margins = AllMargins[planning_->Margins];
    if (!search) {
        const LocalTransform& at = road.At(turn.Car);
        search.emplace(planning_->Ground, at, road.SizeOf(turn.Car), margins.Berth, margins.Resolution, planning_->Aims);
        return true;
    }
    if (search->Advance(Poses)) return true;
    const std::optional<FreeWaySearch::Way> way = search->Found();
    if (way && way->Back == 0) {
        const LongWay found = Follow(road, *way);
        // Nobody keeps to his way exactly.
        if (!IsBarred(road, turn.Car, found)) {
            planning_.reset();
            turn.Way = found;
            turn.Ground.reset();
            turn.EndPath = way->End.Path;
            turn.Since = road.Now();
            return true;
        }
    }
    constexpr float Slack = 0.5f, Pause = 0.5f;  // metres, seconds
    if (way && way->Back > 0) planning_->Back = way->Back;
    const bool canBackUp = planning_->Back > 0 && turn.TimesBack < MostTimesBack;
    // Rather than back up, he passes more closely.
    if (const auto next = FindNextMargins(planning_->Margins, canBackUp)) return StartSearch(road, turn, *next);
    if (!canBackUp) {
        TryNextWayOverCrossing(road, turn.Car);
        return GiveUp(road, turn);
    }
    ++turn.TimesBack;
    BackUp(road, turn.Car, planning_->Back + Slack);
    planning_.reset();
    turn.PausesUntil = road.Now() + Pause;
    return true;
}

bool WayRoundLastResort::GiveUp(const WayRoundRoad& road, const Turn& turn) {
    if (planning_ && planning_->Car == turn.Car) planning_.reset();
    const auto one = std::ranges::find(waiting_, turn.Car, &Waiting::Car);
    if (one != waiting_.end()) one->FailedAt = road.Now(), ++one->Fails;
    return false;
}

// --- his turn ---

// Whether those who are past what was left, and may have to stop before a line, leave a place behind them.
static bool HasRoomAtEnd(const WayRoundRoad& road, Entity car, const LongWay& way, int endPath) {
    constexpr float Gap = 2, Behind = 6;  // metres
    if (!road.Obstacles.Crossroads->GateOf(endPath)) return true;
    const float place = road.Graph.GetDistanceToEnd(endPath, way.End()) - road.SizeOf(car).z / 2;
    float taken = 0;
    for (const CarHashData& other : road.Obstacles.Cars->On(endPath)) {
        const bool isBefore = other.Entity != car && !road.FindLeft(other.Entity) && other.DistanceToEnd < place + Behind;
        if (isBefore) taken += other.Length + Gap;
    }
    return taken == 0 || place > taken;
}

// Whoever has set out in the usual way goes first, unless he got stuck.
bool WayRoundLastResort::IsSomebodyElseOnWay(const WayRoundRoad& road, const Turn& turn) const {
    constexpr float Stuck = 10;  // seconds
    return std::ranges::any_of(road.OnWay, [&](Entity car) {
        const Waiting* one = FindWaiting(car);
        const bool isStuck = one && road.Now() - one->Since > Stuck;
        return car != turn.Car && !isStuck && IsNear(turn.Place, road.At(car).Position);
    });
}

static bool EntersCrossing(const WayRoundRoad& road, Entity car, int endPath) {
    return road.PathOf(car) != endPath && road.IsInCrossing(endPath);
}

// Until he is at the line. If the light changed before, he would stand on the oncoming lane.
static bool HasGreenToEnter(const WayRoundRoad& road, Entity car, int way) {
    const float toLine = road.Graph.GetDistanceToEnd(road.PathOf(car), road.At(car).Position);
    return HasGreenToCross(road, way, toLine / PaceBesideOthers);
}

// Whoever comes back in a crossing needs green, and a turn there like everybody else.
static bool MayEnterCrossing(const WayRoundRoad& road, Entity car, Entity left, const LongWay& way, int endPath) {
    if (!EntersCrossing(road, car, endPath)) return true;
    const int street = road.Graph.GetConnectedByPaths(endPath).front();
    // His way also leads round another one, which would keep him out.
    const auto inCrossing =
        std::ranges::find_if(road.Left, [&](const LeftCar& one) { return StandsOn(road.Graph, one, endPath); });
    if (inCrossing != road.Left.end()) left = inCrossing->Self;
    return HasGreenToEnter(road, car, endPath) &&
           AskForAdmission(road, car, left, {.Exit = way.End(), .Gate = street, .Way = endPath});
}

// To rehearse a way takes up to a millisecond, so that is not done again while he stands.
const SweptGround& WayRoundLastResort::GroundOf(const WayRoundRoad& road, Turn& turn) {
    constexpr float ToStop = 1;  // metres
    if (!turn.Ground || !turn.Ground->BeginsAt(road.At(turn.Car)))
        turn.Ground.emplace(road, turn.Car, turn.HasSetOut ? RollOn(*turn.Way, ToStop) : *turn.Way);
    return *turn.Ground;
}

bool WayRoundLastResort::SetOut(const WayRoundRoad& road, Turn& turn) {
    const SweptGround& ground = GroundOf(road, turn);
    const OnSweptGround inWay = FindOnSweptGround(road, turn.Car, ground, /*hasSetOut=*/false);
    const bool isFree = !inWay.IsSomebodyStanding && HasRoomAtEnd(road, turn.Car, *turn.Way, turn.EndPath);
    const bool waitsForGreen = EntersCrossing(road, turn.Car, turn.EndPath) && !HasGreenToEnter(road, turn.Car, turn.EndPath);
    // A red light is no reason to give up. But while he can't go, nobody else has to wait for him.
    turn.WaitsForGreen = isFree && waitsForGreen;
    if (turn.WaitsForGreen) turn.Since += road.Frame;
    turn.IsGoing = isFree && !waitsForGreen;
    if (!turn.IsGoing || IsSomebodyElseOnWay(road, turn) ||
        !MayEnterCrossing(road, turn.Car, turn.Left, *turn.Way, turn.EndPath))
        return true;
    const bool canAllStop = KeepOthersOff(road, turn.Car, ground, inWay, /*hasSetOut=*/false);
    if (!canAllStop || !inWay.Cars.empty() || !MaySetOut(road.Entities, turn.Car)) return true;
    const int own = road.PathOf(turn.Car);
    TrafficWayRoundComponent way{
        .Next = 1, .Left = turn.Left, .Lane = own, .EndPath = turn.EndPath, .Street = own, .KeepsLane = true, .Creeps = true};
    turn.Way->Lead(way);
    const LocalTransform& at = road.At(turn.Car);
    SendRound(road, turn.Car, way, TrafficChangeLaneUtils::SideOf(at, way.Points[2]));
    turn.HasSetOut = true;
    turn.Since = road.Now();
    if (std::ranges::count(passed_, turn.Left) == 0) passed_.push_back(turn.Left);
    return true;
}

// Whoever comes back into his lane with his nose at the line counts as admitted from there on. So he waits for his turn first,
// and so does whoever has lost it on his way into the crossing.
static bool MayArrive(const WayRoundRoad& road, Entity car, int endPath) {
    const int own = road.PathOf(car);
    const auto* gate = road.Obstacles.Crossroads->GateOf(own);
    if (!gate || (own != endPath && !EntersCrossing(road, car, endPath))) return true;
    return gate->Car == car && gate->IsOpen && !road.Entities.Get<const TrafficLightDataComponent>(car).StopsAtLight();
}

bool WayRoundLastResort::Creep(const WayRoundRoad& road, Turn& turn) {
    constexpr float Stuck = 15, Astray = 2;  // seconds
    constexpr float Gap = 0.3f, AtEnd = 1;   // metres
    constexpr float RoomAtPace = 1;          // metres: whoever sees no more keeps to PaceBesideOthers
    EntityManager& entities = road.Entities;
    auto* way = entities.TryEdit<TrafficWayRoundComponent>(turn.Car);
    if (!way || !way->Creeps || !entities.IsOn<TrafficChangingLaneEventTag>(turn.Car)) return false;
    if (way->Next > 1 && way->Next < way->Legs) turn.Way->Lead(*way);
    const SweptGround& ground = GroundOf(road, turn);
    const OnSweptGround inWay = FindOnSweptGround(road, turn.Car, ground, /*hasSetOut=*/true);
    KeepOthersOff(road, turn.Car, ground, inWay, /*hasSetOut=*/true);
    const float toEnd = Distance(Flat(turn.Way->End()), Flat(entities.Get<const LocalTransform>(turn.Car).Position));
    const bool waitsAtLine = !MayArrive(road, turn.Car, turn.EndPath);
    const float toWait = !waitsAtLine ? EndlessRoom : EntersCrossing(road, turn.Car, turn.EndPath) ? 0 : toEnd;
    const float room = std::min(inWay.Metres, toWait) - Gap;
    auto& obstacle = entities.Edit<TrafficObstacleComponent>(turn.Car);
    obstacle = {.ApproachType = ApproachType::Default,
                .ObstacleEntity = room < 0 ? turn.Left : Entity(),
                .ObstacleType = ObstacleType::NeighborPath,
                .IgnoreType = obstacle.IgnoreType,
                .Room = std::min(room, RoomAtPace)};
    // Its casts are wider than the room that it has beside those who stand there.
    if (auto* cast = entities.TryEdit<TrafficRaycastObstacleComponent>(turn.Car)) cast->HasObstacle = false;
    turn.IsThrough = waitsAtLine && toEnd < AtEnd;
    if (turn.IsThrough || !road.HasStopped(turn.Car)) turn.Since = road.Now();
    // He has come a little off his way, and would touch what stands there. From here, he looks for another one.
    const bool isAstray = inWay.Metres <= Gap && inWay.IsSomebodyStanding && FindStanding(road, turn.Left);
    if (road.Now() - turn.Since < (isAstray ? Astray : Stuck)) return true;
    TrafficChangeLaneUtils::KeepToPath(entities, turn.Car);
    if (!isAstray || ++turn.TimesBack > MostTimesBack) return false;
    turn.Way.reset();
    turn.HasSetOut = false;
    turn.Since = road.Now();
    return true;
}

bool WayRoundLastResort::Lead(const WayRoundRoad& road, Turn& turn) {
    constexpr float Longest = 20, NoRoom = -0.1f;  // seconds, metres
    EntityManager& entities = road.Entities;
    const bool drives = entities.Exists(turn.Car) && entities.IsOn<AliveTag>(turn.Car) &&
                        entities.Has<HasDriverTag>(turn.Car) && entities.Has<TrafficTag>(turn.Car) &&
                        road.Graph.Exist(road.PathOf(turn.Car));
    if (drives && turn.HasSetOut) return Creep(road, turn);
    // His car may have been taken away, and come back elsewhere.
    const bool isThere = drives && IsNear(turn.Place, entities.Get<const LocalTransform>(turn.Car).Position);
    if (!isThere || !FindStanding(road, turn.Left) || road.Now() - turn.Since > Longest) return GiveUp(road, turn);
    // There was a usual way for him after all.
    if (entities.IsOn<TrafficChangingLaneEventTag>(turn.Car) || entities.Has<TrafficWaitForChangeLaneTag>(turn.Car))
        return GiveUp(road, turn);
    if (entities.Has<TrafficCustomDestinationComponent>(turn.Car)) return true;  // he backs up
    TrafficObstacleUtils::KeepBefore({turn.Left, ObstacleType::DefaultPath}, NoRoom,
                                     entities.Edit<TrafficObstacleComponent>(turn.Car));
    if (road.Now() < turn.PausesUntil) return true;
    return turn.Way ? SetOut(road, turn) : Search(road, turn);
}

void WayRoundLastResort::Update(const WayRoundRoad& road, std::span<const WayRoundQueue> queues,
                                std::span<const Entity> besideLane) {
    constexpr double Pause = 1;  // seconds between two looks
    if (std::fmod(road.Elapsed, Pause) < road.Frame) {
        NoteWaiting(road, besideLane);
        StartTurn(road, queues);
    }
    std::erase_if(turns_, [&](Turn& turn) { return !Lead(road, turn); });
}

}  // namespace city
