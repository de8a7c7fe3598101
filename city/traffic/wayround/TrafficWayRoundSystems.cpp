#include "city/core/Components.h"
#include "city/core/Groups.h"
#include "city/npc/Components.h"
#include "city/traffic/TrafficPlaces.h"
#include "city/traffic/lanes/TrafficChangeLaneUtils.h"
#include "city/traffic/route/TrafficPathEntry.h"
#include "city/traffic/wayround/WayRehearsal.h"
#include "city/traffic/wayround/WayRoundCrossings.h"
#include "city/traffic/wayround/WayRoundDetours.h"
#include "city/traffic/wayround/WayRoundLanes.h"
#include "city/traffic/wayround/WayRoundLastResort.h"
#include "city/traffic/wayround/WayRoundMoves.h"
#include "city/traffic/wayround/WayRoundOncoming.h"
#include "city/traffic/wayround/WayRoundPeople.h"
#include "city/traffic/wayround/WayRoundQueues.h"
#include "city/traffic/wayround/WayRoundStandoffs.h"
#include "city/traffic/wayround/WayRoundStops.h"
#include "city/traffic/wayround/WayRoundTurns.h"
#include "city/vehicles/CarDamage.h"
#include "engine/entities/System.h"

// How a driver finds his way round a car that somebody has left:
//
// 1. Where another lane is free, he changes over to that; WayRoundLanes.cpp helps those who can't do so by themselves.
// 2. Otherwise the first one in each queue (WayRoundQueues.cpp) stands where he can turn out and others can get by
//    (WayRoundStops.cpp), and goes when it is his turn (WayRoundTurns.cpp) and nobody comes, or all who do let him through
//    (WayRoundOncoming.cpp).
// 3. His way (WayRound.cpp) leads over the oncoming lane, or past the car within his own, and this file leads him along it.
// 4. At a crossing, he may take another way over that instead (WayRoundDetours.cpp).
// 5. Whoever has waited for long all the same looks for a way over free ground (WayRoundLastResort.cpp).
//
// Past somebody on foot they creep one by one (WayRoundPeople.cpp), and two who meet make room (WayRoundStandoffs.cpp).
namespace city {

struct TrafficObstacleSystem;
struct TrafficApproachSystem;
struct TrafficLetInSystem;
struct TrafficChangeLaneSystem;
struct TrafficTargetSystem;

// Finds what was left, leads those who are on their way round it, and lets others set out.
struct TrafficWayRoundSystem : System {
    template <typename... Terms>
    using Cars = Query<const LocalToWorld, const BoundsComponent, const SpeedComponent, On<CarTag>, Terms...>;
    Cars<On<TrafficCustomRaycastTargetTag>, Absent<TrafficTag>, Absent<HasDriverTag>> left_;
    Cars<On<TrafficTakenForLeftTag, HasDriverTag>> takenForLeft_;
    Query<const LocalToWorld, On<TrafficTakenForLeftTag, NpcTag>> onFoot_;
    Cars<On<TrafficTag>, NotOn<AliveTag>> wrecks_;
    Query<const TrafficWayRoundComponent, const BoundsComponent, TrafficPathComponent, TrafficObstacleComponent,
          TrafficChangeLaneComponent, On<TrafficTag, HasDriverTag, TrafficChangingLaneEventTag>>
        onWay_;
    Query<On<TrafficWayRoundComponent>, NotOn<TrafficChangingLaneEventTag>> arrived_;
    Query<On<TrafficStuckInfoComponent, TrafficPathComponent, TrafficTag, HasDriverTag>> drivers_;
    Query<On<TrafficNeedsExitComponent>> needExit_;
    Query<On<TrafficGetsRoundComponent>> getRound_;
    Singleton<PathGraph> graph_;
    Singleton<RuntimePathDataRef> pathNodes_;
    Singleton<TrafficObstacles> obstacles_;
    Singleton<CarHashMap> allCars_;
    Setting<TrafficObstacleConfigReference> config_;
    Setting<TrafficChangeLaneConfigReference> laneChange_;
    std::vector<LeftCar> standing_;
    std::vector<WayRoundQueue> queues_;
    WayRoundLastResort lastResort_;

    void OnUpdate() override {
        for (const Entity car : arrived_.Snapshot()) {
            Entities().Remove<TrafficWayRoundComponent>(car);
            // Others cast at whoever gave up half in the oncoming lane, until he is out of it.
            Entities().Add<TrafficCustomRaycastTargetTag>(car);
        }
        FindStanding();
        const std::vector<Entity> stuck = FindStuckBesideLane();
        if (standing_.empty() && onWay_.IsEmpty() && stuck.empty() && !lastResort_.IsNeeded()) {
            EndRequests();
            lastResort_ = {};
            return queues_.clear();
        }
        std::vector<Entity> onWay = onWay_.Snapshot();
        WayRoundRoad road{.Entities = Entities(),
                          .Graph = *graph_,
                          .Lanes = *pathNodes_,
                          .Obstacles = *obstacles_,
                          .AllCars = *allCars_->Cars,
                          .Config = *config_,
                          .Elapsed = Time().Elapsed,
                          .Frame = Time().Delta,
                          .Left = standing_,
                          .OnWay = onWay};
        LeadOnWay(road);
        UpdateQueues(road, queues_);
        EndRequests();
        for (WayRoundQueue& queue : queues_) {
            const std::optional<WayRound> way = FindTurn(road, queues_, queue);
            if (way && !lastResort_.IsTaken(road.FindLeft(queue.Left)->Position)) SetOut(road, queue, *way);
            KeepWaysClear(road, queue);
        }
        for (const LeftCar& left : standing_) SendToLaneBeside(road, left);
        for (const Entity person : onFoot_.Snapshot())
            if (!lastResort_.IsTaken(Entities().Get<const LocalToWorld>(person).Position)) CreepPast(road, person);
        for (const Entity car : stuck) EndStandoff(road, car);
        road.OnWay = onWay = onWay_.Snapshot();  // somebody may have set out just now
        lastResort_.Update(road, queues_, stuck);
        // Somebody may also be kept out of a crossing by a car that stands beside his way, or that closes the street behind.
        for (const TrafficCrossroads::Gate* gate : obstacles_->Crossroads->BlockedGates()) {
            const Entity ahead = gate->Obstacle.ObstacleEntity;
            const Entity left = road.FindLeft(ahead) ? ahead : FindWhatClosesStreet(road, queues_, ahead);
            const bool isInQueue = std::ranges::count(queues_, gate->Car, &WayRoundQueue::First) > 0;
            if (!isInQueue && left && Entities().Has<TrafficFixedRouteTag>(gate->Car))
                TakeOtherWay(road, {.Left = left, .First = gate->Car, .Street = gate->Path});
        }
    }

    std::vector<Entity> FindStuckBesideLane() {
        constexpr double Pause = 1;  // seconds between two looks
        if (std::fmod(Time().Elapsed, Pause) >= Time().Delta) return {};
        std::vector<Entity> cars = drivers_.Snapshot();
        std::erase_if(cars, [&](Entity car) { return !IsStuckBesideLane(Entities(), *graph_, car); });
        return cars;
    }

    // Whoever still wants to be let into a crossing asks again.
    void EndRequests() {
        for (const Entity car : needExit_.Snapshot())
            if (!Entities().Has<TrafficWayRoundComponent>(car)) Entities().Remove<TrafficNeedsExitComponent>(car);
        for (const Entity car : getRound_.Snapshot()) Entities().Remove<TrafficGetsRoundComponent>(car);
    }

    void FindStanding() {
        standing_.clear();
        const auto find = [&](Entity car, const LocalToWorld& at, const BoundsComponent& bounds, const SpeedComponent& speed) {
            if (HasStopped(speed.Value) && !Burns(car)) standing_.push_back({car, at.Position, at.Rotation, bounds.Size});
        };
        left_.Each(find);
        takenForLeft_.Each(find);
        wrecks_.Each(find);
        onFoot_.Each([&](Entity person, const LocalToWorld& at) {
            const auto left = std::ranges::find_if(standing_, [&](const LeftCar& left) { return StandsAt(left, at.Position); });
            if (left != standing_.end()) WidenFor(at.Position, *left);
            else standing_.push_back({person, at.Position, at.Rotation, SizeOnFoot});
        });
        for (const WayRoundQueue& queue : queues_) {
            const auto left = std::ranges::find(standing_, queue.Left, &LeftCar::Self);
            if (left == standing_.end() || !Entities().Exists(queue.First)) continue;
            const Vec3 size = Entities().Get<const BoundsComponent>(queue.First).Size;
            if (!std::exchange(left->HasQueue, true) || size.z > left->SizeOfFirst.z) left->SizeOfFirst = size;
        }
    }

    // Nobody drives past it then.
    bool Burns(Entity car) const {
        const auto* explosion = Entities().TryGet<const CarStartExplodeComponent>(car);
        const bool isWreckOnFire = explosion && explosion->ExplodeIsEnabled &&
                                   static_cast<float>(Time().Elapsed) - explosion->EnableTimeStamp < BurningSeconds;
        return isWreckOnFire || WillBurst(Entities(), car);
    }

    void SetOut(const WayRoundRoad& road, const WayRoundQueue& queue, const WayRound& way) {
        EntityManager& entities = Entities();
        const Entity car = queue.First;
        const StreetAhead street = StreetOf(road, queue);
        // It will be past its parking place.
        if (road.IsBoundForBay(car)) TrafficPlaces::GiveBack(entities, Commands(CommandPoint::BeginSimulation), car);
        TrafficWayRoundComponent round = FollowWay(street, way);
        round.Left = queue.Left;
        round.Lane = queue.Path;
        round.Street = queue.Street;
        SendRound(road, car, round);
        lastResort_.NoteSetOut(road, car);
        auto& change = entities.Edit<TrafficChangeLaneComponent>(car);
        if (!way.KeepsLane) FileOnLane(road, street, car, way.First, change);
        else if (queue.IsOnLaneBeside) FileOnLaneBeside(round, road.At(car).Position, change);
    }

    // Oncoming cars find it there, or those on the inner one of two lanes while it crosses that.
    void FileOnLane(const WayRoundRoad& road, const StreetAhead& street, Entity car, int next,
                    TrafficChangeLaneComponent& change) const {
        const Vec3 position = Entities().Get<const LocalTransform>(car).Position;
        const bool crossesLane = next <= 1 && road.IsOnLaneBeside(car);
        change.TargetPathGlobalIndex = crossesLane ? road.InnerLaneOf(car) : street.OncomingLaneAt(street.Find(position).Along);
        change.TargetLocalNodeIndex = TrafficChangeLaneUtils::GetNodeAhead(*graph_, change.TargetPathGlobalIndex, position);
    }

    // Those behind it on the lane that it has changed to find it there, and on the next one once it is over the crossing.
    void FileOnLaneBeside(const TrafficWayRoundComponent& way, const Vec3& position, TrafficChangeLaneComponent& change) const {
        const auto distance = [&](int path) { return DistanceSquared(graph_->GetClosestPoint(path, position), position); };
        change.TargetPathGlobalIndex = distance(way.EndPath) < distance(way.Lane) ? way.EndPath : way.Lane;
        change.TargetLocalNodeIndex = TrafficChangeLaneUtils::GetNodeAhead(*graph_, change.TargetPathGlobalIndex, position);
    }

    // It goes on as long as nobody is in its way, and holds oncoming cars back.
    void LeadOnWay(const WayRoundRoad& road) {
        onWay_.Each([&](Entity car, const TrafficWayRoundComponent& way, const BoundsComponent& bounds,
                        TrafficPathComponent& path, TrafficObstacleComponent& obstacle, TrafficChangeLaneComponent& change) {
            constexpr float Gap = 1.5f;
            const StreetAhead street(*graph_, way.Street);
            if (!way.KeepsLane && !street.HasOncomingLane()) return;
            path.DestinationWayPoint = change.Destination;  // it may have come onto its next path
            if (way.Creeps) return;                         // see WayRoundLastResort.h
            if (!way.KeepsLane) FileOnLane(road, street, car, way.Next, change);
            else if (graph_->Exist(change.TargetPathGlobalIndex))
                FileOnLaneBeside(way, Entities().Get<const LocalTransform>(car).Position, change);
            const InWay ahead = FindInWay(road, {.Car = car,
                                                 .Points = std::span(way.Points).subspan(way.Next),
                                                 .Left = road.FindLeft(way.Left) ? way.Left : Entity()});
            const float room = ahead.Car ? ahead.Metres - bounds.Size.z / 2 - Gap : EndlessRoom;
            constexpr float PastPeople = 2;  // m/s
            obstacle = {.ApproachType = ApproachType::Default,
                        .ApproachSpeed = Entities().Has<NpcTag>(way.Left) ? PastPeople : laneChange_->ChangeLaneCarSpeed,
                        .ObstacleEntity = room < 0 ? ahead.Car : Entity(),
                        .ObstacleType = ObstacleType::NeighborPath,
                        .IgnoreType = obstacle.IgnoreType,
                        .Room = room};
            KeepBeforeGate(road, car, way, obstacle);
            if (way.KeepsLane) return;
            const auto queue = std::ranges::find_if(
                queues_, [&](const WayRoundQueue& queue) { return queue.Left == way.Left && queue.Path == way.Lane; });
            const Held held = HoldOncoming(road, street, car, way.End);
            if (queue != queues_.end()) NoteHeld(road, *queue, held);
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
          TrafficTargetDirectionComponent, SpeedComponent, const TrafficLightDataComponent,
          Maybe<const TrafficNpcObstacleComponent>, const LocalTransform, const BoundsComponent,
          Touch<TrafficChangingLaneEventTag>, Touch<TrafficNextTrafficNodeRequestTag>, Touch<TrafficSwitchTargetNodeRequestTag>,
          On<TrafficChangingLaneEventTag>, Absent<TrafficCustomDestinationComponent>>
        cars_;
    Singleton<PathGraph> graph_;
    Singleton<RuntimePathDataRef> pathNodes_;
    Setting<TrafficChangeLaneConfigReference> config_;

    // A street that turns round may have its end behind the car long before that is there.
    bool IsPastEnd(const TrafficPathComponent& path, const LocalTransform& at) const {
        const int own = path.CurrentGlobalPathIndex;
        return path.LocalPathNodeIndex == graph_->GetPathData(own).NodeCount - 1 &&
               Dot(graph_->GetEndPosition(own) - at.Position, at.Forward()) < 0;
    }

    bool IsClearOfOncoming(int path, const LocalTransform& at, const Vec3& size) const {
        const StreetAhead street(*graph_, path);
        if (!street.HasOncomingLane()) return false;
        return FindStretchOf(street, at.Position, at.Rotation, size).Left <
               street.At(street.Find(at.Position).Along).LaneWidth / 2;
    }

    // On the last piece of the street, a driver may have chosen another way over the crossing since he set out.
    void KeepToWayOverCrossing(Entity car, int own, int next, int end) {
        if (next != end && std::ranges::count(graph_->GetConnectedPaths(own), end) > 0)
            TrafficPathEntry::SetNext(Entities(), car, pathNodes_->TryToGetConnectedNode(end), end);
    }

    // On a straight line, it would come out of a turn over the corner, and slanted.
    void FollowLaneUntilOut(TrafficWayRoundComponent& round, const Vec3& position) const {
        constexpr float Look = 4, Near = 1;  // metres
        const StreetAhead street(*graph_, round.Street, round.EndPath);
        const float along = street.Find(position).Along;
        if (along > round.Out - Near) round.Next = 1;
        else round.Points[0] = street.At(std::min(along + Look, round.Out)).Position;
    }

    void FindNextPoint(TrafficWayRoundComponent& round, int own, const LocalTransform& at, const Vec3& size,
                       float speed) const {
        constexpr float Crawling = 0.5f;  // m/s
        if (round.Next == WayRound::FollowsLane) FollowLaneUntilOut(round, at.Position);
        if (round.Next == WayRound::FollowsLane) return;
        while (round.Next != WayRound::Arrived && IsPast(round, round.Points[round.Next], at, config_->AchieveDistanceSQ))
            ++round.Next;
        // Behind others, it may have to stand before the last point, a little slanted.
        const bool waitsInLane = round.Next == round.Legs - 1 && round.EndPath == own && speed < Crawling;
        if (waitsInLane && IsClearOfOncoming(own, at, size)) round.Next = WayRound::Arrived;
    }

    // Before it has turned out, to come back in a crossing.
    bool HasLostGreen(const TrafficWayRoundComponent& round, const TrafficLightDataComponent& light) const {
        return light.StopsAtLight() && !round.KeepsLane && round.Next <= 1 &&
               graph_->GetPathData(round.EndPath).HasOption(PathOptions::EnterOfCrossroad);
    }

    // Whether somebody has come to stand at the other car, and this one is not beside that yet.
    bool IsHeldByPerson(const TrafficWayRoundComponent& round, const TrafficNpcObstacleComponent* people,
                        const LocalTransform& at, const Vec3& size, float speed) const {
        if (round.Creeps) return false;
        const bool isBehind = round.Next <= 1 || Distance(round.Points[1], at.Position) < size.z / 2;
        return isBehind && HasStopped(speed) && people && people->HasObstacle && people->Nearest != round.Left &&
               Entities().Has<TrafficTakenForLeftTag>(people->Nearest);
    }

    void OnUpdate() override {
        cars_.Each([&](Entity car, TrafficWayRoundComponent& round, TrafficChangeLaneComponent& change,
                       TrafficDestinationComponent& to, TrafficPathComponent& path, TrafficTargetDirectionComponent& direction,
                       SpeedComponent& speed, const TrafficLightDataComponent& light, const TrafficNpcObstacleComponent* people,
                       const LocalTransform& at, const BoundsComponent& bounds, Touch<TrafficChangingLaneEventTag> changing,
                       Touch<TrafficNextTrafficNodeRequestTag> request, Touch<TrafficSwitchTargetNodeRequestTag> drivesOn) {
            const int own = path.CurrentGlobalPathIndex;
            path.LocalPathNodeIndex = TrafficChangeLaneUtils::GetNodeAhead(*graph_, own, at.Position);
            KeepToWayOverCrossing(car, own, to.NextGlobalPathIndex, round.EndPath);
            const bool isPastEnd = IsPastEnd(path, at);
            to.DistanceToEndOfPath = isPastEnd ? 0 : graph_->GetDistanceToEnd(own, path.LocalPathNodeIndex, at.Position);
            drivesOn.Switch(isPastEnd && own != round.EndPath);
            FindNextPoint(round, own, at, bounds.Size, speed.Value);
            round.MayWait =
                round.KeepsLane || Entities().Has<TrafficNeedsExitComponent>(car) || IsClearOfOncoming(own, at, bounds.Size);
            const bool asksAgain = HasLostGreen(round, light) || IsHeldByPerson(round, people, at, bounds.Size, speed.Value);
            if (round.Next != WayRound::Arrived && !asksAgain) {
                change.Destination = path.DestinationWayPoint = round.Points[round.Next];
                direction.Direction = round.Next + 1 < round.Legs ? -1 : 1;
                return;
            }
            changing.Switch(false);
            direction.Direction = 0;
            if (drivesOn.IsOn()) return;
            if (own == round.EndPath || asksAgain) return TrafficChangeLaneUtils::KeepToPath(*graph_, path, to, speed);
            change.TargetPathGlobalIndex = round.EndPath;
            change.TargetLocalNodeIndex = TrafficChangeLaneUtils::GetNodeAhead(*graph_, round.EndPath, at.Position);
            TrafficChangeLaneUtils::Finish(*graph_, *pathNodes_, at, to, path, change, direction, speed);
            request.Switch(true);
        });
    }
};
SYSTEM(TrafficWayRoundTargetSystem).In<TrafficLateSimulationGroup>().After<TrafficTargetSystem>();

}  // namespace city
