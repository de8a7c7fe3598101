/*
 * Measures what a driver needs to know to get by a car that was left: how much of the street it
 * takes, which others have to be passed along with it, which lanes stay free and who is in the
 * way. Positions become metres along the street and metres aside of it, which grow to the left,
 * and stretches are merged in those terms before a way round is sought. WidenFor alone changes its
 * car, so it has to run before the stretches are asked for if people are to count. The rest reads
 * the state of one frame.
 */
#include "city/traffic/wayround/WayRoundRoad.h"

#include "city/vehicles/CarFootprint.h"

namespace city {

// Works in the car's own frame, where one quarter stands for all four. A box of 2 by 5 metres
// takes in whoever is within 3.5 metres of its middle sideways and 5 lengthwise; height doesn't
// count. The box may have been widened already, and then reaches farther.
bool StandsAt(const LeftCar& left, const Vec3& person) {
    constexpr float Near = 2.5f;  // metres
    const Vec3 place = glm::abs(Conjugate(left.Rotation) * (person - left.Position));
    return place.x < left.Size.x / 2 + Near && place.z < left.Size.z / 2 + Near;
}

void WidenFor(const Vec3& person, LeftCar& left) {
    // Has to come before the push, since an empty list is the sign that the box is still the car's
    // own.
    if (left.People.empty()) left.OwnPosition = left.Position, left.OwnSize = left.Size;
    left.People.push_back(person);
    const Vec3 place = Conjugate(left.Rotation) * (person - left.Position), half = left.Size * 0.5f;
    // The box grows just on the sides where somebody sticks out. With a width of 2 and a person
    // 1.5 to the right, it goes from -1 to 1.9: it gets 2.9 wide and its middle moves by 0.45.
    const Vec3 low = glm::min(-half, place - SizeOnFoot * 0.5f), high = glm::max(half, place + SizeOnFoot * 0.5f);
    const Vec3 middle = (low + high) * 0.5f;
    left.Position += left.Rotation * Vec3(middle.x, 0, middle.z);
    left.Size = {high.x - low.x, left.Size.y, high.z - low.z};
}

StretchTaken FindStretchOf(const StreetAhead& street, const LeftCar& left) {
    if (left.People.empty()) return FindStretchOf(street, left.Position, left.Rotation, left.Size);
    // Starts from the car's own box, then stretches the limits by a small square round each
    // person, so the empty corners of the widened box don't count.
    StretchTaken taken = FindStretchOf(street, left.OwnPosition, left.Rotation, left.OwnSize);
    constexpr float Reach = 0.3f;  // metres from somebody's middle
    for (const Vec3& person : left.People) {
        const auto [along, aside] = street.Find(person);
        taken.From = std::min(taken.From, along - Reach), taken.To = std::max(taken.To, along + Reach);
        taken.Right = std::min(taken.Right, aside - Reach), taken.Left = std::max(taken.Left, aside + Reach);
    }
    return taken;
}

const LeftCar* WayRoundRoad::FindLeft(Entity car) const {
    const auto found = std::ranges::find(Left, car, &LeftCar::Self);
    return found == Left.end() ? nullptr : &*found;
}

StretchTaken WayRoundRoad::StretchOf(const StreetAhead& street, const LeftCar& left) const {
    StretchTaken taken = FindStretchOf(street, left);
    constexpr float Near = 50;
    for (const LeftCar& other : Left) {
        if (other.Self == left.Self || DistanceSquared(other.Position, left.Position) > Near * Near) continue;
        const StretchTaken theirs = FindStretchOf(street, other);
        if (!IsInOncomingLane(street, other.Size, theirs)) continue;
        const StretchTaken::Opposite opposite{theirs.From, theirs.To, theirs.Right};
        // Of those that end before this one, the farthest along wins: with ends at 20 and 30
        // before a start at 40, it is the one at 30. Whoever overlaps the stretch is neither
        // before nor behind.
        if (theirs.To < taken.From && (!taken.Before || taken.Before->To < theirs.To)) taken.Before = opposite;
        if (theirs.From > taken.To && (!taken.Behind || taken.Behind->From > theirs.From)) taken.Behind = opposite;
    }
    return taken;
}

StretchTaken WayRoundRoad::StretchToPass(const StreetAhead& street, Entity left, const Vec3& size) const {
    constexpr float Near = 100;
    // The car has to be among those in Left, as the result is not checked for null.
    const Vec3 first = FindLeft(left)->Position;
    StretchTaken all = StretchOf(street, left);
    std::vector<std::pair<float, const LeftCar*>> ahead;  // by where they begin
    for (const LeftCar& other : Left) {
        if (other.Self == left || DistanceSquared(other.Position, first) > Near * Near) continue;
        const StretchTaken taken = FindStretchOf(street, other);
        if (IsInLane(taken, size) && taken.From >= all.From) ahead.emplace_back(taken.From, &other);
    }
    std::ranges::sort(ahead);
    for (const auto& [from, other] : ahead) {
        const StretchTaken next = StretchOf(street, *other);
        if (next.To <= all.To) continue;
        // Has to be set before the search below, which is given this limit. If the loop breaks
        // there, it stays, and tells where to stop before the next one.
        all.Next = FindLastPlaceToStop(size, next);
        const Vec3 start = street.At(FindLastPlaceToTurnOut(size, all)).Position;
        const std::optional<WayRound> way = FindWayRound(street, start, size, all);
        // If the way round ends before the next car, that one can be passed on its own later.
        // Otherwise the two become one stretch, and the limit is lifted until another car sets it.
        if (!way || way->End <= all.Next) break;
        all.To = next.To;
        all.Left = std::max(all.Left, next.Left);
        all.Right = std::min(all.Right, next.Right);
        // The far end is now that of the next car, so what stands behind it counts from there.
        // Before still belongs to the first.
        all.Behind = next.Behind;
        all.Next = INFINITY;
    }
    return all;
}

float WayRoundRoad::PlaceOf(const StreetAhead& street, Entity car) const {
    const StreetAhead::Place place = street.Find(At(car).Position);
    // Aside is negative on the right: at -3 it has 3 metres to change over, at 0.5 none.
    return place.Along + (IsOnLaneBeside(car) ? FindMetresToTurnOut(SizeOf(car), std::max(-place.Aside, 0.0f)) : 0);
}

int WayRoundRoad::InnerLaneOf(Entity car) const {
    const auto hasOncomingLane = [&](int lane) { return Graph.GetPathData(lane).HasOncomingLane(); };
    const int own = PathOf(car);
    // In a crossing or a bend, nothing lies beside its path, but it may be on its way to an outer lane.
    for (const int lane : {own, Graph.FindNextPiece(own).value_or(own)}) {
        // Gives its own path even if it is the next piece that has the oncoming lane, so the car
        // doesn't count as being on a lane beside.
        if (hasOncomingLane(lane)) return own;
        const auto beside = Graph.GetParallelPaths(lane);
        const auto inner = std::ranges::find_if(beside, hasOncomingLane);
        if (inner != beside.end()) return *inner;
    }
    return own;
}

bool WayRoundRoad::IsBoundForBay(Entity car) const {
    const PathData& path = Graph.GetPathData(PathOf(car));
    return path.BayLane >= 0 && !path.HasOption(PathOptions::LeavesBay);
}

int WayRoundRoad::StreetBehind(Entity car) const {
    const int lane = InnerLaneOf(car);
    return FindStreetBefore(Graph, lane, Graph.GetDistanceAlong(lane, At(car).Position), RoomBehindCars);
}

bool IsRightBehind(const CarHashEntityComponent& car, const CarHashEntityComponent& other, float gap) {
    const Vec3 offset = Conjugate(car.Rotation) * (other.Position - car.Position);
    // The gap is between bumpers: two cars of 5 metres with middles 7 apart leave 2. Boxes that
    // overlap give a negative gap, which counts as well.
    return offset.z > 0 && offset.z - (car.BoundsSize.z + other.BoundsSize.z) / 2 < gap &&
           std::abs(offset.x) < (car.BoundsSize.x + other.BoundsSize.x) / 2 &&
           Dot(car.Rotation * Forward, other.Rotation * Forward) > 0;
}

bool IsInLane(const StretchTaken& taken, const Vec3& size) {
    const float reach = size.x / 2 + CastMargin;
    return taken.Left > -reach && taken.Right < reach;
}

float FindMetresBeside(const LeftCar& left, const Vec3& size, const Vec3& onLane, const Vec3& side) {
    // Half of what the turned box covers towards that side, which has to be of length 1. A car of
    // 2 by 5 metres covers 1 when it stands straight, and about 2.5 at 45 degrees. A result of
    // zero or less means that there is room without keeping aside.
    const float reach = std::abs(Dot(left.Rotation * Right, side)) * left.Size.x / 2 +
                        std::abs(Dot(left.Rotation * Forward, side)) * left.Size.z / 2;
    return reach + size.x / 2 + CastMargin - Dot(onLane - left.Position, side);
}

float FindMetresBeside(const PathGraph& graph, const LeftCar& left, const Vec3& size, int lane) {
    // It may stand beside the next piece of the street.
    Vec3 onLane = graph.GetClosestPoint(lane, left.Position);
    for (std::optional<int> next = graph.FindNextPiece(lane); next; next = graph.FindNextPiece(*next)) {
        const Vec3 onNext = graph.GetClosestPoint(*next, left.Position);
        // Goes on only while the pieces get nearer, so it also ends where the street runs in a
        // ring.
        if (Distance(onNext, left.Position) >= Distance(onLane, left.Position)) break;
        onLane = onNext;
    }
    return FindMetresBeside(left, size, onLane, NormalizedSafe(Flat(onLane - left.Position)));
}

bool IsLaneTaken(const WayRoundRoad& road, const LeftCar& left, int lane, Entity car) {
    constexpr float Aside = 1, LaneWidth = 4;  // metres
    const Vec3 size = road.SizeOf(car), ahead = road.At(car).Forward();
    // Room to change over by a whole lane, and then to stand in it.
    const float needed = FindMetresToTurnOut(size, LaneWidth) + size.z;
    return std::ranges::any_of(road.Left, [&](const LeftCar& other) {
        const float behind = Dot(left.Position - other.Position, ahead), lengths = (left.Size.z + other.Size.z) / 2;
        // With two lengths of 5 metres and 15 needed, it counts others from 5 metres ahead of the
        // car that was left to 20 behind it, middle to middle.
        return other.Self != left.Self && behind > -lengths && behind - lengths < needed &&
               Distance(road.Graph.GetClosestPoint(lane, other.Position), other.Position) < Aside;
    });
}

bool LeavesOtherLaneFree(const WayRoundRoad& road, const LeftCar& left, int inner, Entity car) {
    constexpr float Closer = 0.2f;  // metres less than usual, at which drivers still change over
    const auto isFree = [&](int lane) {
        return FindMetresBeside(road.Graph, left, road.SizeOf(car), lane) <= Closer && !IsLaneTaken(road, left, lane, car);
    };
    return std::ranges::any_of(road.Graph.GetParallelPaths(inner), isFree) || (road.IsOnLaneBeside(car) && isFree(inner));
}

InWay FindInWay(const WayRoundRoad& road, const Passer& passer) {
    const auto& [car, points, left, lane] = passer;
    const float halfWidth = road.SizeOf(car).x / 2 + RoomBesideWay;
    const LocalTransform at = road.At(car);
    const Vec3 heading = at.Forward();
    const auto isRoundTheSame = [&](Entity other) {
        const auto* way = lane < 0 ? nullptr : road.Entities.TryGet<const TrafficWayRoundComponent>(other);
        return way && way->Lane == lane;
    };
    float driven = 0;
    Vec3 from = at.Position;
    for (const Vec3& to : points) {
        const Vec3 leg = Flat(to - from);
        const float length = Length(leg);
        // The start stays where it was, so points close together add up to one leg instead of
        // being lost.
        if (length < 0.1f) continue;
        const Vec3 ahead = leg / length;
        const ObstacleLayout ground(from + leg * 0.5f, Cross(Up, ahead) * halfWidth, leg * 0.5f);
        InWay found{.Metres = INFINITY};
        VisitCarsOn(road.AllCars, ground, [&](const CarHashEntityComponent& other) {
            // Judged by the heading at the start, even for legs after a bend.
            const bool isBehind = Dot(other.Position - at.Position, heading) < 0;
            if (other.Entity == car || other.Entity == left || isBehind || isRoundTheSame(other.Entity)) return false;
            const ObstacleLayout theirs(other.Position, other.Rotation, other.BoundsSize * 0.5f);
            float along = INFINITY;
            for (const Vec3& corner :
                 {theirs.LeftBottomPoint, theirs.LeftTopPoint, theirs.RightBottomPoint, theirs.RightTopPoint})
                along = std::min(along, Dot(corner - from, ahead));
            // Whoever reaches back over the start of the leg counts as being right at it. After a
            // clear leg of 10 metres, a corner 3 metres into the next gives 13.
            if (const float metres = driven + std::max(along, 0.0f); metres < found.Metres) found = {other.Entity, metres};
            return false;
        });
        // Legs are looked at in the order they are driven, so the first with somebody on it ends
        // the search.
        if (found.Car) return found;
        driven += length;
        from = to;
    }
    // Metres is 0 here as well, so callers have to look at Car to tell a free way from somebody
    // right before them.
    return {};
}

}  // namespace city
