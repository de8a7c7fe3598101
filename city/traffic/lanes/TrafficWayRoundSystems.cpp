#include "city/core/Components.h"
#include "city/core/Groups.h"
#include "city/traffic/Braking.h"
#include "city/traffic/TrafficPlaces.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/lanes/WayRound.h"
#include "city/traffic/obstacles/TrafficCrossroads.h"
#include "city/traffic/obstacles/TrafficLights.h"
#include "city/traffic/obstacles/TrafficStrangers.h"
#include "city/vehicles/CarDamage.h"
#include "city/vehicles/CarHashMap.h"
#include "city/vehicles/ObstacleLayout.h"
#include "engine/entities/System.h"

// In a street with one lane each way, drivers get round a car that somebody has left in their lane. The first one behind it
// looks for a gap in the oncoming traffic; after a while, that lets him through. The next ones follow, until those who wait on
// the other side get their turn.
namespace city {

struct TrafficObstacleSystem;
struct TrafficApproachSystem;
struct TrafficLetInSystem;
struct TrafficChangeLaneSystem;
struct TrafficTargetSystem;

using namespace TrafficObstacleUtils;

namespace {

constexpr float Pace = 3.5f;  // m/s, on the way round

// A car that stands and keeps to no path.
struct LeftCar {
    Entity Self;
    Vec3 Position;
    Quat Rotation;
    Vec3 Size;
};

// Those who wait behind one.
struct HeldQueue {
    Entity Left, First;
    int Path = -1;
    float Since = 0;                        // that the first one has stood there
    float HeldSince = 0, HeldLast = -1000;  // when oncoming cars stood for this queue
    bool HoldsCrossing = false;             // they stand back into the crossing behind them
    float LetsPassUntil = 0;                // it is the others' turn
    bool IsSeen = false;
};

// A car that comes towards the queue, and the metres from its middle to the stretch that the queue needs.
struct OncomingCar {
    const CarHashData& Car;
    float Metres;
    bool IsInCrossing = false;
};

enum class Held { Nobody, Somebody, SomebodyInCrossing };

}  // namespace

struct TrafficWayRoundSystem : System {
    template <typename... Terms>
    using Cars = Query<const LocalToWorld, const BoundsComponent, const SpeedComponent, On<CarTag>, Terms...>;
    Cars<On<TrafficCustomRaycastTargetTag>, Absent<TrafficTag>, Absent<HasDriverTag>> left_;
    Cars<On<TrafficTag>, NotOn<AliveTag>> wrecks_;
    Query<const TrafficWayRoundComponent, const LocalTransform, const BoundsComponent, const TrafficPathComponent,
          TrafficObstacleComponent, TrafficChangeLaneComponent, On<TrafficTag, HasDriverTag, TrafficChangingLaneEventTag>>
        onWay_;
    Query<On<TrafficWayRoundComponent>, NotOn<TrafficChangingLaneEventTag>> arrived_;
    Query<On<TrafficNeedsExitComponent>> needExit_;
    Singleton<PathGraph> graph_;
    Singleton<RuntimePathDataRef> pathNodes_;
    Singleton<TrafficObstacles> obstacles_;
    Singleton<CarHashMap> allCars_;
    Setting<TrafficObstacleConfigReference> config_;
    Setting<TrafficChangeLaneConfigReference> laneChange_;
    std::vector<LeftCar> standing_;
    std::vector<HeldQueue> queues_;

    float Now() const { return static_cast<float>(Time().Elapsed); }

    void OnUpdate() override {
        for (const Entity car : arrived_.Snapshot()) Entities().Remove<TrafficWayRoundComponent>(car);
        for (const Entity car : needExit_.Snapshot())
            if (!IsOnWay(car)) Entities().Remove<TrafficNeedsExitComponent>(car);
        FindStanding();
        if (standing_.empty() && onWay_.IsEmpty()) return queues_.clear();
        LeadOnWay();
        for (HeldQueue& queue : queues_) queue.IsSeen = false;
        for (const LeftCar& left : standing_) FindQueues(left);
        std::erase_if(queues_, [](const HeldQueue& queue) { return !queue.IsSeen; });
        for (HeldQueue& queue : queues_) Serve(queue);
    }

    void FindStanding() {
        standing_.clear();
        const auto find = [&](Entity car, const LocalToWorld& at, const BoundsComponent& bounds, const SpeedComponent& speed) {
            constexpr float Standing = 0.2f;
            if (std::abs(speed.Value) < Standing && !Burns(car))
                standing_.push_back({car, at.Position, at.Rotation, bounds.Size});
        };
        left_.Each(find);
        wrecks_.Each(find);
    }

    // Nobody drives past it then.
    bool Burns(Entity car) const {
        const auto* explosion = Entities().TryGet<const CarStartExplodeComponent>(car);
        const bool isWreckOnFire =
            explosion && explosion->ExplodeIsEnabled && Now() - explosion->EnableTimeStamp < BurningSeconds;
        return isWreckOnFire || Entities().Has<CarFuseComponent>(car) || IsEngineBurning(Entities(), car);
    }

    // --- who waits ---

    // The nearest car behind, on each side of the street.
    void FindQueues(const LeftCar& left) {
        constexpr float Reach = 45, Slack = 2;
        struct Candidate {
            int Path;
            Entity Car;
            float Distance;
        };
        std::vector<Candidate> found;
        allCars_->Cars->Near(left.Position, Reach, [&](const CarHashEntityComponent& other) {
            const auto* path = Entities().TryGet<const TrafficPathComponent>(other.Entity);
            if (!path || other.Entity == left.Self || !graph_->Exist(path->CurrentGlobalPathIndex) || IsOnWay(other.Entity) ||
                !Entities().Has<HasDriverTag>(other.Entity))
                return false;
            const StreetAhead street(*graph_, path->CurrentGlobalPathIndex);
            if (!street.HasOncomingLane()) return false;
            const StretchTaken taken = FindStretchOf(street, left.Position, left.Rotation, left.Size);
            const float along = street.Find(other.Position).Along, distance = taken.From - along - other.BoundsSize.z / 2;
            const bool isFar = distance > MostBehind && along < FindPlaceToWait(street, other.BoundsSize, taken) - Slack;
            if (distance < 0 || isFar || !IsInLane(taken, other.BoundsSize)) return false;
            const Candidate candidate{street.At(taken.From).Path, other.Entity, distance};
            const auto same = std::ranges::find(found, candidate.Path, &Candidate::Path);
            if (same == found.end()) found.push_back(candidate);
            else if (distance < same->Distance) *same = candidate;
            return false;
        });
        for (const Candidate& candidate : found) Note(left.Self, candidate.Path, candidate.Car);
    }
    static constexpr float MostBehind = 16;  // metres from the first car to the one that was left

    void Note(Entity left, int path, Entity first) {
        auto queue = std::ranges::find_if(queues_, [&](const HeldQueue& old) { return old.Left == left && old.Path == path; });
        if (queue == queues_.end()) queue = queues_.insert(queue, {.Left = left, .Path = path});
        queue->IsSeen = true;
        if (std::exchange(queue->First, first) != first) queue->Since = Now();
    }

    bool IsOnWay(Entity car) const { return Entities().Has<TrafficWayRoundComponent>(car); }
    int LaneOfLeft(Entity car) const {
        const auto* way = Entities().TryGet<const TrafficWayRoundComponent>(car);
        return way ? way->Lane : -1;
    }

    // --- who goes ---

    void Serve(HeldQueue& queue) {
        constexpr float ToLook = 2, Patience = 6;  // seconds until the first one looks, and until others let him go
        constexpr float LongestTurn = 14, LongestHold = 45, LongestInCrossing = 8, OthersTurn = 12;  // seconds
        constexpr float Slow = 4;  // m/s; from more than that nobody turns out
        EntityManager& entities = Entities();
        const Entity car = queue.First;
        const float waited = Now() - queue.Since;
        if (!IsBoundForBay(car)) KeepRoomToTurnOut(car, queue.Left);
        if (entities.Get<const SpeedComponent>(car).Value > Slow || !IsHeldBy(queue.Left, car) || !MaySetOut(car)) {
            queue.Since = Now();
            return;
        }
        const bool isTurn = IsSomebodyAhead(queue);
        if (waited < ToLook && !isTurn) return;
        const int path = entities.Get<const TrafficPathComponent>(car).CurrentGlobalPathIndex;
        const StreetAhead street(*graph_, path, entities.Get<const TrafficDestinationComponent>(car).NextGlobalPathIndex);
        const float tooNear = MetresTooNear(street, car, queue.Left);
        const std::optional<WayRound> way = FindWay(street, car, queue.Left, std::max(tooNear, 0.0f));
        if (way && tooNear > TurnOutTolerance) return BackUp(car, std::min(tooNear, FarthestBack));
        if (!way || !HasRoomBehind(street, car, queue.Left, *way)) return;
        if (!IsFirst(street, car, queue.Left)) return;
        if (street.At(way->End).Path != path && !entities.Has<TrafficDefaultTag>(car)) return;  // it would lose its route

        if (way->End > street.End() && !IsLetIntoCrossing(street, car, *way)) return;
        const float longest = queue.HoldsCrossing ? LongestInCrossing : isTurn ? LongestTurn : LongestHold;
        const bool isOthersTurn = Now() < queue.LetsPassUntil;
        // It begins when the last one of this side is back in his lane.
        if ((IsHolding(queue) && Now() - queue.HeldSince > longest) || (isOthersTurn && isTurn))
            queue.LetsPassUntil = Now() + OthersTurn;
        if (isOthersTurn && SomebodyWaitsOpposite(street, *way)) return;
        const bool mayHold = (waited > Patience || isTurn) && Now() > queue.LetsPassUntil;
        const float seconds = (way->End - way->Begin) / Pace + 1;
        if (IsFree(street, car, queue.Left, queue.Path, *way, mayHold ? 0 : seconds)) SetOut(car, queue, street, *way);
        else if (const float metres = MetresInWay(street, car, queue.Left); metres > TurnOutTolerance)
            BackUp(car, std::min(metres, FarthestBack));
        else if (mayHold) NoteHeld(queue, HoldBack(street, car, way->End));
    }

    // That it stands too near for those who come round the same car from the other side.
    float MetresInWay(const StreetAhead& street, Entity car, Entity left) const {
        const LeftCar& stands = *FindLeft(left);
        return street.Find(Entities().Get<const LocalTransform>(car).Position).Along -
               FindPlaceToWait(street, Entities().Get<const BoundsComponent>(car).Size,
                               FindStretchOf(street, stands.Position, stands.Rotation, stands.Size));
    }

    // Asks for that when its light is about to let it go, and will do so for long enough.
    bool IsLetIntoCrossing(const StreetAhead& street, Entity car, const WayRound& way) {
        constexpr float ToClear = 2, ToStart = 2.5f;  // seconds
        EntityManager& entities = Entities();
        const int onto = street.At(way.End).Path, last = street.Pieces().back().Path;
        const Entity light =
            TrafficLights::FindLight(entities, pathNodes_->TryToGetSourceNode(onto), pathNodes_->TryToGetConnectedNode(onto));
        const auto [state, seconds] = TrafficLights::Read(entities, light, Time().Elapsed);
        const bool isGreen = state == LightState::Uninitialized ||
                             (state == LightState::Green && seconds > ToStart + (street.End() - way.Begin) / Pace);
        const bool isSoonGreen = (state == LightState::Red || state == LightState::RedYellow) && seconds < ToClear;
        if (!isGreen && !isSoonGreen) return false;
        entities.Add(car, TrafficNeedsExitComponent{graph_->GetStartPosition(graph_->GetPathData(last).OncomingLane)});
        const auto* gate = obstacles_->Crossroads->GateOf(last);
        return isGreen && gate && gate->Car == car && gate->IsOpen && gate->NextPath == onto;
    }

    // Somebody who comes out of a bay, or wants to park, may stand in between.
    bool IsFirst(const StreetAhead& street, Entity car, Entity left) const {
        constexpr float Gap = 0.3f;
        const LeftCar& stands = *FindLeft(left);
        const float from = FindStretchOf(street, stands.Position, stands.Rotation, stands.Size).From - Gap;
        const Vec3 before = street.At(from).Position;
        return !FindInWay(car, Entities().Get<const LocalTransform>(car).Position, std::span(&before, 1)).Car;
    }

    // Those who have just been held stand, or are still slow, but they are about to come.
    bool SomebodyWaitsOpposite(const StreetAhead& street, const WayRound& way) const {
        constexpr float Near = 30;
        const float end = LastPlaceNeeded(street, way.End);
        bool found = false;
        ForOncoming(street, way.Begin, end, [&](const OncomingCar& other) {
            found |= other.Metres < Near && other.Metres + other.Car.Length / 2 > way.Begin - end;
        });
        return found;
    }

    bool IsHolding(const HeldQueue& queue) const { return Now() - queue.HeldLast < 1; }
    void NoteHeld(HeldQueue& queue, Held held) const {
        if (held == Held::Nobody) return;
        if (!IsHolding(queue)) queue.HeldSince = Now(), queue.HoldsCrossing = false;
        queue.HoldsCrossing |= held == Held::SomebodyInCrossing;
        queue.HeldLast = Now();
    }

    // Its casts would let it come nearer.
    void KeepRoomToTurnOut(Entity car, Entity left) const {
        constexpr float Slack = 0.3f, TooLate = -1;  // metres
        EntityManager& entities = Entities();
        const StreetAhead street(*graph_, entities.Get<const TrafficPathComponent>(car).CurrentGlobalPathIndex);
        const LeftCar& stands = *FindLeft(left);
        const Vec3 size = entities.Get<const BoundsComponent>(car).Size;
        const StretchTaken taken = FindStretchOf(street, stands.Position, stands.Rotation, stands.Size);
        const float along = street.Find(entities.Get<const LocalTransform>(car).Position).Along;
        const float first = street.Begin() + size.z / 2 + Slack;  // before that, it would stand in the crossing
        const float last = FindLastPlaceToTurnOut(size, taken), toWait = FindPlaceToWait(street, size, taken);
        if (last - Slack - along < TooLate || last < first) return;
        const float room = (toWait < first ? last : toWait) - Slack - along;
        auto& obstacle = entities.Edit<TrafficObstacleComponent>(car);
        obstacle.Room = std::min(obstacle.Room, room);
        if (room >= 0 || obstacle.ObstacleEntity) return;
        obstacle.ObstacleEntity = left;
        obstacle.ObstacleType = ObstacleType::DefaultPath;
    }

    float MetresTooNear(const StreetAhead& street, Entity car, Entity left) const {
        const LeftCar& stands = *FindLeft(left);
        return street.Find(Entities().Get<const LocalTransform>(car).Position).Along -
               FindLastPlaceToTurnOut(Entities().Get<const BoundsComponent>(car).Size,
                                      FindStretchOf(street, stands.Position, stands.Rotation, stands.Size));
    }

    static constexpr float FarthestBack = 4.5f;  // metres: from more, the one behind would move up meanwhile

    // To where it can turn out. The one behind may have to do so first. Nobody backs up into a crossing.
    void BackUp(Entity car, float metres) const {
        constexpr float Gap = 1.2f, Arrived = 0.3f, Longest = 6;  // metres, metres, seconds
        EntityManager& entities = Entities();
        const LocalTransform at = entities.Get<const LocalTransform>(car);
        const Vec3 size = entities.Get<const BoundsComponent>(car).Size;
        const TrafficPathComponent& path = entities.Get<const TrafficPathComponent>(car);
        const StreetAhead street(*graph_, path.CurrentGlobalPathIndex);
        if (metres > FarthestBack || !MaySetOut(car) || !entities.Has<TrafficAvoidanceComponent>(car) ||
            !street.HasOncomingLane() || std::abs(entities.Get<const SpeedComponent>(car).Value) > 0.1f ||
            street.Find(at.Position).Along - size.z / 2 - metres < street.Begin())
            return;
        constexpr float Sight = 20;  // metres: who comes up has to stand first
        const Vec3 rear = at.Position - at.Forward() * (size.z / 2), back = at.Forward() * -Sight;
        const ObstacleLayout ground(rear + back * 0.5f, at.Right() * (size.x / 2), back * 0.5f);
        Entity behind;
        float missing = 0;  // metres
        bool comesUp = false;
        allCars_->Cars->Near(rear, Sight + LongestCar / 2, [&](const CarHashEntityComponent& other) {
            if (other.Entity == car || !ground.Intersects({other.Position, other.Rotation, other.BoundsSize * 0.5f}))
                return false;
            const auto* speed = entities.TryGet<const SpeedComponent>(other.Entity);
            comesUp |= speed && std::abs(speed->Value) > 0.1f;
            const float gap = Dot(rear - other.Position, at.Forward()) - other.BoundsSize.z / 2;
            if (gap > metres + Gap || metres + Gap + Arrived - gap < missing) return false;
            behind = other.Entity;
            missing = metres + Gap + Arrived - gap;
            return false;
        });
        if (comesUp) return;
        if (behind) {
            const auto* theirs = entities.TryGet<const TrafficPathComponent>(behind);
            const bool isInQueue = theirs && theirs->CurrentGlobalPathIndex == path.CurrentGlobalPathIndex;
            if (isInQueue && entities.Has<HasDriverTag>(behind))
                BackUp(behind, missing);  // no farther, or it would move up again
            return;
        }
        entities.Edit<TrafficObstacleComponent>(car).IgnoreType = IgnoreType::Avoidance;
        entities.Edit<TrafficAvoidanceComponent>(car).State = AvoidanceState::WaitingForBackwardDestination;
        entities.Add(car, TrafficCustomDestinationComponent{.Destination = rear - at.Forward() * (metres + Arrived),
                                                            .AchieveDistance = Arrived,
                                                            .CustomDuration = Longest,
                                                            .VehicleBoundsPoint = VehicleBoundsPoint::BackwardPoint});
    }

    // Whether the one before has just set out.
    bool IsSomebodyAhead(const HeldQueue& queue) {
        bool found = false;
        onWay_.Each(
            [&](const TrafficWayRoundComponent& way, auto&&...) { found |= way.Left == queue.Left && way.Lane == queue.Path; });
        return found;
    }

    bool IsHeldBy(Entity left, Entity car) const {
        const auto* cast = Entities().TryGet<const TrafficRaycastObstacleComponent>(car);
        return (cast && cast->HasObstacle) || Entities().Get<const TrafficObstacleComponent>(car).ObstacleEntity == left;
    }

    bool IsBoundForBay(Entity car) const {
        const PathData& path = graph_->GetPathData(Entities().Get<const TrafficPathComponent>(car).CurrentGlobalPathIndex);
        return path.BayLane >= 0 && !path.HasOption(PathOptions::LeavesBay);
    }

    bool MaySetOut(Entity car) const {
        const EntityManager& entities = Entities();
        return entities.IsOn<AliveTag>(car) && entities.Has<TrafficChangeLaneComponent>(car) &&
               !entities.IsOn<TrafficChangingLaneEventTag>(car) && !entities.IsOn<TrafficIdleTag>(car) &&
               !entities.Has<TrafficCustomDestinationComponent>(car) && !entities.Has<TrafficRailMovementTag>(car) &&
               !entities.Has<TrafficWaitForChangeLaneTag>(car) && !IsHeldByPeople(car);
    }

    bool IsHeldByPeople(Entity car) const {
        const auto* people = Entities().TryGet<const TrafficNpcObstacleComponent>(car);
        return people && people->HasObstacle;
    }

    const LeftCar* FindLeft(Entity car) const {
        const auto found = std::ranges::find(standing_, car, &LeftCar::Self);
        return found == standing_.end() ? nullptr : &*found;
    }

    static bool IsInLane(const StretchTaken& taken, const Vec3& size) {
        const float reach = size.x / 2 + CastMargin;
        return taken.Left > -reach && taken.Right < reach;
    }

    // Round the car, and round others that stand just behind it.
    std::optional<WayRound> FindWay(const StreetAhead& street, Entity car, Entity left, float metresBack) const {
        const LocalTransform& at = Entities().Get<const LocalTransform>(car);
        const Vec3 position = at.Position - at.Forward() * metresBack;
        const Vec3 size = Entities().Get<const BoundsComponent>(car).Size;
        const LeftCar& first = *FindLeft(left);
        StretchTaken all = FindStretchOf(street, first.Position, first.Rotation, first.Size);
        std::optional<WayRound> way;
        for (size_t tries = 0; tries <= standing_.size(); ++tries) {
            way = FindWayRound(street, position, size, all);
            if (!way) return way;
            bool hasGrown = false;
            for (const LeftCar& other : standing_) {
                const StretchTaken taken = FindStretchOf(street, other.Position, other.Rotation, other.Size);
                const bool isNext = IsInLane(taken, size) && taken.From >= all.From && taken.To > all.To;
                if (!isNext || FindLastPlaceToTurnOut(size, taken) > way->End) continue;  // it can turn out again before that
                all.To = taken.To;
                all.Left = std::max(all.Left, taken.Left);
                hasGrown = true;
            }
            if (!hasGrown) break;
        }
        return way;
    }

    // Whether it can come back into its lane behind the cars there, also if these don't move on.
    bool HasRoomBehind(const StreetAhead& street, Entity car, Entity left, const WayRound& way) const {
        const LeftCar& stands = *FindLeft(left);
        const float passed = street.Find(stands.Position).Along;
        const Vec3 size = Entities().Get<const BoundsComponent>(car).Size;
        float needed = 0, last = EndlessRoom;  // where its middle can come; a gate looks after the room behind a crossing
        if (way.End <= street.End()) last = std::min(street.End() - size.z / 2, FindNextStanding(street, size, way.End));
        for (const StreetAhead::Piece& piece : street.Pieces()) {
            const float end = piece.Start + graph_->GetPathData(piece.Path).PathLength;
            for (const CarHashData& other : obstacles_->Cars->On(piece.Path)) {
                if (other.Entity == car || other.HasState(CarHashData::ChangingLane) || FindLeft(other.Entity)) continue;
                const float along = end - other.DistanceToEnd;
                if (IsOnWay(other.Entity)) {
                    if (along > way.Begin) needed += other.Length / 2 + StandingDistance(*config_, other.Length);
                } else if (along > passed) {
                    const float rear = along + std::max(other.Speed, 0.0f) - other.Length / 2;
                    last = std::min(last, rear - StandingDistance(*config_, size.z));
                }
            }
        }
        return last - needed > way.End;
    }

    // Where a car in its lane has to turn out again for one that keeps to no path.
    float FindNextStanding(const StreetAhead& street, const Vec3& size, float from) const {
        constexpr float Sight = 60;
        float next = EndlessRoom;
        allCars_->Cars->Near(street.At(from).Position, Sight, [&](const CarHashEntityComponent& other) {
            if (Entities().Has<TrafficTag>(other.Entity) && Entities().IsOn<AliveTag>(other.Entity)) return false;
            const StretchTaken taken = FindStretchOf(street, other.Position, other.Rotation, other.BoundsSize);
            if (IsInLane(taken, size) && taken.To > from) next = std::min(next, FindLastPlaceToTurnOut(size, taken));
            return false;
        });
        return next;
    }

    // Calls visit for each car that comes towards a place in the street, and for those between there and `begin`.
    void ForOncoming(const StreetAhead& street, float begin, float end, auto&& visit) const {
        constexpr float Sight = 100;
        float fromEnd = 0;  // from the place to the end of the oncoming piece
        std::vector<int> lanes;
        for (const StreetAhead::Piece& piece : street.Pieces()) {
            const int lane = graph_->GetPathData(piece.Path).OncomingLane;
            if (lane < 0) continue;
            const float length = graph_->GetPathData(lane).PathLength;
            if (piece.Start + length < begin) continue;
            if (piece.Start > end + Sight) break;
            for (const CarHashData& other : obstacles_->Cars->On(lane)) {
                const bool goesThisWay = other.HasState(CarHashData::ChangingLane) && IsOnWay(other.Entity);
                if (!goesThisWay && !FindLeft(other.Entity))
                    visit(OncomingCar{other, street.Find(other.Position).Along - end});  // in a bend, one lane is longer
            }
            lanes.push_back(lane);
            fromEnd = piece.Start + length;
        }
        if (lanes.empty() || fromEnd > end + Sight) return;
        for (const int before : graph_->GetConnectedByPaths(lanes.back())) {
            for (const CarHashData& other : obstacles_->Cars->On(before)) {
                if (!other.HasState(CarHashData::ChangingLane))
                    visit(OncomingCar{other, fromEnd + other.DistanceToEnd - end, /*IsInCrossing=*/true});
            }
        }
    }

    // Who comes back in the crossing needs all of the oncoming lane from there on, and those on their way into it.
    static float LastPlaceNeeded(const StreetAhead& street, float back) {
        constexpr float Crossing = 40;
        return back > street.End() ? street.End() + Crossing : back;
    }

    // Metres before the stretch where oncoming cars are to stand, and where they may.
    static constexpr float Berth = 3, Nearest = 1;

    // Whether nobody comes within so many seconds, or all who come can still stop.
    bool IsFree(const StreetAhead& street, Entity car, Entity left, int lane, const WayRound& way, float seconds) const {
        const float end = LastPlaceNeeded(street, way.End);
        const float frame = Time().Delta, length = Entities().Get<const BoundsComponent>(car).Size.z;
        const float begin = way.Begin - length / 2;
        bool isFree = true;
        ForOncoming(street, begin, end, [&](const OncomingCar& other) {
            const float front = other.Metres - other.Car.Length / 2, rear = other.Metres + other.Car.Length / 2;
            if (rear < begin - end) return;  // it is past this car
            if (const auto* theirs = Entities().TryGet<const TrafficWayRoundComponent>(other.Car.Entity)) {
                const float back = street.Find(theirs->Points[TrafficWayRoundComponent::Legs - 1]).Along;
                isFree &= back - other.Car.Length / 2 > way.End + length / 2 + Berth;  // until then it comes in this car's lane
            }
            const float speed = std::max(other.Car.Speed, 0.0f);
            const float brakes = Entities().Get<const TrafficSettingsComponent>(other.Car.Entity).BrakePower;
            isFree &= front > Nearest + std::max(Braking(brakes, frame).StoppingDistance(speed), speed * seconds);
        });
        if (!isFree) return false;
        for (const CarHashData& stranger : *obstacles_->Strangers) {
            const StreetAhead::Place place = street.Find(stranger.Position);
            const Vec3 ahead = street.At(place.Along).Ahead;
            constexpr float Wide = 8, Far = 15, Usual = 8;
            if (std::abs(place.Aside) > Wide || place.Along < begin - Far) continue;
            const float closing = Dot(stranger.Forward, ahead) < 0 ? std::max(stranger.Speed, Usual) : 0;
            if (place.Along < way.End + Far + closing * (way.End - way.Begin) / Pace) return false;
        }
        return !FindInWay(car, Entities().Get<const LocalTransform>(car).Position,
                          std::span(way.Points).first(TrafficWayRoundComponent::Legs), left, lane)
                    .Car;
    }

    struct InWay {
        Entity Car;        // null: nobody
        float Metres = 0;  // from the middle of the one that wants to get by
    };
    // The nearest car on a way, wherever it belongs. The way keeps clear of `left`. Those who get round the same car, in the
    // lane `but`, may be left out.
    InWay FindInWay(Entity car, const Vec3& position, std::span<const Vec3> points, Entity left = {}, int but = -1) const {
        constexpr float SideSpace = 0.25f;
        const float halfWidth = Entities().Get<const BoundsComponent>(car).Size.x / 2 + SideSpace;
        const Vec3 heading = Entities().Get<const LocalTransform>(car).Forward();
        float driven = 0;
        Vec3 from = position;
        for (const Vec3& to : points) {
            const Vec3 leg = Flat(to - from);
            const float length = Length(leg);
            if (length < 0.1f) continue;
            const Vec3 ahead = leg / length;
            const ObstacleLayout ground(from + leg * 0.5f, Cross(Up, ahead) * halfWidth, leg * 0.5f);
            InWay found{.Metres = INFINITY};
            allCars_->Cars->Near(from + leg * 0.5f, (length + LongestCar) / 2, [&](const CarHashEntityComponent& other) {
                if (other.Entity == car || other.Entity == left || Dot(other.Position - position, heading) < 0) return false;
                const ObstacleLayout theirs(other.Position, other.Rotation, other.BoundsSize * 0.5f);
                if (!ground.Intersects(theirs) || (but >= 0 && LaneOfLeft(other.Entity) == but)) return false;
                float along = INFINITY;
                for (const Vec3& corner :
                     {theirs.LeftBottomPoint, theirs.LeftTopPoint, theirs.RightBottomPoint, theirs.RightTopPoint})
                    along = std::min(along, Dot(corner - from, ahead));
                if (const float metres = driven + std::max(along, 0.0f); metres < found.Metres) found = {other.Entity, metres};
                return false;
            });
            if (found.Car) return found;
            driven += length;
            from = to;
        }
        return {};
    }

    // Keeps oncoming cars before the stretch, if they can still stop there. Tells who stands for that.
    Held HoldBack(const StreetAhead& street, Entity car, float back) const {
        const float end = LastPlaceNeeded(street, back);
        Held held = Held::Nobody;
        ForOncoming(street, end, end, [&](const OncomingCar& other) {
            if (IsOnWay(other.Car.Entity)) return;  // it would stand in everybody's way
            const float front = other.Metres - other.Car.Length / 2;
            const float brakes = Entities().Get<const TrafficSettingsComponent>(other.Car.Entity).BrakePower;
            if (front < Nearest + Braking(brakes, Time().Delta).ShortestStop(other.Car.Speed)) return;
            const float room = front - Berth;
            auto& obstacle = Entities().Edit<TrafficObstacleComponent>(other.Car.Entity);
            obstacle.Room = std::min(obstacle.Room, room);
            if (other.Car.Speed < 1) held = std::max(held, other.IsInCrossing ? Held::SomebodyInCrossing : Held::Somebody);
            if (room >= 0 || obstacle.ObstacleEntity) return;
            obstacle.ObstacleEntity = car;
            obstacle.ObstacleType = ObstacleType::JamCase_1;
        });
        return held;
    }

    void SetOut(Entity car, const HeldQueue& queue, const StreetAhead& street, const WayRound& way) {
        EntityManager& entities = Entities();
        // It will be past its parking place.
        if (IsBoundForBay(car)) TrafficPlaces::GiveBack(entities, Commands(CommandPoint::BeginSimulation), car);
        entities.Add(car, TrafficWayRoundComponent{.Points = way.Points,
                                                   .Left = queue.Left,
                                                   .Lane = queue.Path,
                                                   .EndPath = street.At(way.End).Path,
                                                   .Begin = way.Begin,
                                                   .End = way.End});
        auto& path = entities.Edit<TrafficPathComponent>(car);
        auto& change = entities.Edit<TrafficChangeLaneComponent>(car);
        change.Destination = path.DestinationWayPoint = way.Points.front();
        change.ReachedTarget = false;
        FileOnOncomingLane(street, entities.Get<const LocalTransform>(car).Position, change);
        entities.Edit<TrafficTargetDirectionComponent>(car).Direction = -1;
        entities.Switch<TrafficWantsGapTag>(car, false);
        entities.Switch<TrafficChangingLaneEventTag>(car, true);
    }

    // Oncoming cars find it there.
    void FileOnOncomingLane(const StreetAhead& street, const Vec3& position, TrafficChangeLaneComponent& change) const {
        change.TargetPathGlobalIndex = street.OncomingLaneAt(street.Find(position).Along);
        change.TargetLocalNodeIndex = TrafficChangeLaneUtils::GetNodeAhead(*graph_, change.TargetPathGlobalIndex, position);
    }

    void LeadOnWay() {
        onWay_.Each([&](Entity car, const TrafficWayRoundComponent& way, const LocalTransform& at,
                        const BoundsComponent& bounds, const TrafficPathComponent& path, TrafficObstacleComponent& obstacle,
                        TrafficChangeLaneComponent& change) {
            constexpr float Gap = 1.5f;
            const StreetAhead street(*graph_, path.CurrentGlobalPathIndex);
            if (!street.HasOncomingLane()) return;
            FileOnOncomingLane(street, at.Position, change);
            const InWay ahead =
                FindInWay(car, at.Position, std::span(way.Points).subspan(way.Next), FindLeft(way.Left) ? way.Left : Entity());
            const float room = ahead.Car ? ahead.Metres - bounds.Size.z / 2 - Gap : EndlessRoom;
            obstacle = {.ApproachType = ApproachType::Default,
                        .ApproachSpeed = laneChange_->ChangeLaneCarSpeed,
                        .ObstacleEntity = room < 0 ? ahead.Car : Entity(),
                        .ObstacleType = ObstacleType::NeighborPath,
                        .IgnoreType = obstacle.IgnoreType,
                        .Room = room};
            const auto queue = std::ranges::find_if(
                queues_, [&](const HeldQueue& queue) { return queue.Left == way.Left && queue.Path == way.Lane; });
            const Held held = HoldBack(street, car, way.End);
            if (queue != queues_.end()) NoteHeld(*queue, held);
        });
    }
};
SYSTEM(TrafficWayRoundSystem)
    .In<TrafficSimulationGroup>()
    .After<TrafficObstacleSystem, TrafficLetInSystem, TrafficChangeLaneSystem>()
    .Before<TrafficApproachSystem>();

// Leads it from point to point, and back onto its lane.
struct TrafficWayRoundTargetSystem : System {
    Query<TrafficWayRoundComponent, TrafficChangeLaneComponent, TrafficDestinationComponent, TrafficPathComponent,
          TrafficTargetDirectionComponent, SpeedComponent, const LocalTransform, const BoundsComponent,
          Touch<TrafficChangingLaneEventTag>, Touch<TrafficNextTrafficNodeRequestTag>, On<TrafficChangingLaneEventTag>,
          Absent<TrafficCustomDestinationComponent>>
        cars_;
    Singleton<PathGraph> graph_;
    Singleton<RuntimePathDataRef> pathNodes_;
    Setting<TrafficChangeLaneConfigReference> config_;

    // It may stand behind others, a little slanted.
    bool IsClearOfOncoming(int path, const LocalTransform& at, const Vec3& size) const {
        const StreetAhead street(*graph_, path);
        if (!street.HasOncomingLane()) return false;
        return FindStretchOf(street, at.Position, at.Rotation, size).Left <
               street.At(street.Find(at.Position).Along).LaneWidth / 2;
    }

    void OnUpdate() override {
        cars_.Each([&](TrafficWayRoundComponent& round, TrafficChangeLaneComponent& change, TrafficDestinationComponent& to,
                       TrafficPathComponent& path, TrafficTargetDirectionComponent& direction, SpeedComponent& speed,
                       const LocalTransform& at, const BoundsComponent& bounds, Touch<TrafficChangingLaneEventTag> changing,
                       Touch<TrafficNextTrafficNodeRequestTag> request) {
            const auto isPast = [&](const Vec3& point) {
                const Vec3 left = Flat(point - at.Position);
                return LengthSquared(left) < config_->AchieveDistanceSQ || Dot(left, at.Forward()) < 0;
            };
            const int own = path.CurrentGlobalPathIndex;
            path.LocalPathNodeIndex = TrafficChangeLaneUtils::GetNodeAhead(*graph_, own, at.Position);
            const bool isPastEnd = Dot(graph_->GetEndPosition(own) - at.Position, at.Forward()) < 0;
            to.DistanceToEndOfPath = isPastEnd ? 0 : graph_->GetDistanceToEnd(own, path.LocalPathNodeIndex, at.Position);
            while (round.Next < round.Legs && isPast(round.Points[round.Next])) ++round.Next;
            const bool waitsInLane = round.Next == round.Legs - 1 && round.EndPath == own && speed.Value < 0.5f;
            if (waitsInLane && IsClearOfOncoming(own, at, bounds.Size)) round.Next = round.Legs;
            if (round.Next < round.Legs) {
                change.Destination = path.DestinationWayPoint = round.Points[round.Next];
                direction.Direction = round.Next + 1 < round.Legs ? -1 : 1;
                return;
            }
            const int lane = round.EndPath;
            changing.Switch(false);
            direction.Direction = 0;
            if (lane != own) {
                change.TargetPathGlobalIndex = lane;
                change.TargetLocalNodeIndex = TrafficChangeLaneUtils::GetNodeAhead(*graph_, lane, at.Position);
                TrafficChangeLaneUtils::Finish(*graph_, *pathNodes_, at, to, path, change, direction, speed);
                request.Switch(true);
                return;
            }
            const RouteNodeData& passed = graph_->GetPathNodeData(own, path.LocalPathNodeIndex - 1);
            path.PreviousDestination = passed.Position;
            path.DestinationWayPoint = graph_->GetPathNodeData(own, path.LocalPathNodeIndex).Position;
            speed.LaneLimit = passed.SpeedLimit;
        });
    }
};
SYSTEM(TrafficWayRoundTargetSystem).In<TrafficLateSimulationGroup>().After<TrafficTargetSystem>();

}  // namespace city
