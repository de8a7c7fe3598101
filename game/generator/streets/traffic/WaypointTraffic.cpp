/*
 * Drives the cars of the traffic along lanes made from routes. Each step first notes who uses
 * which lane, then lets each car decide on its speed, and only then moves them, so that decisions
 * rest on one picture of the streets. That picture, uses_, is also written to while cars decide:
 * who gets leave to enter a junction books it at once. A car knows the lane it is on, the next two
 * and the last, and how far its front is along the first. Cars that left the streets or got stuck
 * are set out again where nobody looks.
 */
#include "game/generator/streets/traffic/WaypointTraffic.h"

#include "engine/audio/AudioSource.h"
#include "engine/net/NetworkTransform.h"
#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "engine/things/CarPaint.h"
#include "game/generator/Audience.h"
#include "game/generator/Drivable.h"
#include "game/generator/streets/traffic/Driving.h"
#include "game/generator/streets/traffic/WaypointLight.h"
#include "game/generator/streets/traffic/WaypointRoute.h"

namespace game {

using namespace Driving;

COMPONENT(WaypointTraffic) { field("routes", &WaypointTraffic::routes).Help("Cars appear on the routes below it"); }

namespace {

constexpr float LongestStep = 0.05f, LookPause = 0.12f;  // seconds

// Without wheels in the mesh the axles are guessed from its length: at 4.5 m the front one lies
// 0.9 m behind the front, and the back one another 2.7 m. A mesh that isn't found leaves the
// defaults.
CarShape ShapeOf(const MeshRenderer& looks) {
    CarShape shape;
    const Meshes::Entry* entry = Meshes::Find(looks.SharedMesh());
    if (!entry) return shape;
    const MeshBounds& bounds = entry->Bounds;
    shape.Length = bounds.Size.z, shape.Width = bounds.Size.x, shape.Height = bounds.Size.y;
    shape.Front = bounds.Center.z + bounds.Size.z / 2;
    shape.FrontAxle = shape.Front - bounds.Size.z * 0.2f, shape.BackAxle = shape.FrontAxle - bounds.Size.z * 0.6f;
    bool hasWheels = false;
    for (const MeshVertex& vertex : entry->Shape.Vertices) {
        if (vertex.Surface != Surface::Wheel && vertex.Surface != Surface::SteeredWheel) continue;
        const float axle = vertex.Detail.z;
        shape.FrontAxle = hasWheels ? std::max(shape.FrontAxle, axle) : axle;
        shape.BackAxle = hasWheels ? std::min(shape.BackAxle, axle) : axle;
        shape.WheelRadius = vertex.Detail.y;
        hasWheels = true;
    }
    return shape;
}

float SpeedOn(const Detour& detour) {
    constexpr float Slowest = 0.4f;  // m/s
    const Detour::Pose& next = detour.Next();
    const float speed = next.IsBackwards ? Backwards : next.OverKerb > 0 ? OnPavement : RoundThings;
    // It slows down towards the point where it changes gear. Slowest sees to it that it arrives
    // there instead of creeping ever closer.
    return std::min(speed, std::max(Slowest, SpeedBefore(0, detour.UntilOtherGear())));
}

LightColor ColorOf(const WaypointRoute& route) {
    LightColor color = LightColor::Green;
    for (const Ref<WaypointLight>& light : route.lights) {
        // The strictest light counts, which relies on the order Red, Yellow, Green in LightColor.
        // A route without lights has green.
        if (light) color = std::min(color, light->Color());
    }
    return color;
}

}  // namespace

// Whoever waits for long asks the others to let him through, and lets them pass in between.
const Detour* WaypointCar::NeededDetour() const {
    constexpr float OthersTurn = 8, OwnTurn = 45;  // seconds
    if (Round) return &*Round;
    // A round takes 53 s: after 10 s held up it asks for its detour, after 55 s, 2 s into the next
    // round, it lets the others pass again.
    return Wanted && !WaitsForGreen && std::fmod(HeldUp, OthersTurn + OwnTurn) > OthersTurn ? &*Wanted : nullptr;
}

// hasBegun_ is cleared too, so the next frame with an audience, or this one, begins from the
// routes as they are then. uses_ may stay, since Begin assigns it.
void WaypointTraffic::Restart() {
    for (const WaypointCar& car : cars_) Destroy(car.Object.Get());
    cars_.clear();
    goingRound_.clear();
    lanes_.clear();
    hasBegun_ = false;
}

void WaypointTraffic::OnFrame() {
    const bool isSeen = HasAudience(Owner());
    const bool hasStreets = lanes_.empty() || lanes_[0].Route;
    if (hasBegun_ && !(isSeen && hasStreets)) Restart();
    if (!isSeen) return;
    if (!hasBegun_) Begin();
    if (cars_.empty()) return;

    // After a long frame the cars fall behind rather than jump: at most 0.25 s count, in 5 steps.
    // 0.12 s become 3 steps of 0.04 s, and no time at all means no step, hence no division by
    // zero.
    const float delta = std::min(GetStage().Time.Now().Delta, 0.25f);
    const int steps = static_cast<int>(std::ceil(delta / LongestStep));
    for (int step = 0; step < steps; ++step) {
        const float seconds = delta / static_cast<float>(steps);
        NoteUse();
        for (size_t i = 0; i < cars_.size(); ++i) Drive(static_cast<int>(i), seconds);
        for (WaypointCar& car : cars_) Advance(car, seconds);
    }
    MoveOutOfSight(cars_[nextToMove_++ % cars_.size()]);
    for (WaypointCar& car : cars_) Show(car);
}

void WaypointTraffic::Begin() {
    hasBegun_ = true;
    if (routes) lanes_ = LanesFrom(routes->GetAllInChildren<WaypointRoute>());
    uses_.assign(lanes_.size(), {});
    for (size_t i = 0; i < lanes_.size(); ++i) {
        for (const Ref<SceneObject>& vehicle : lanes_[i].Route->vehicles) {
            if (!vehicle) continue;
            // Hidden until SetOut, so the searches below have to include what is inactive.
            SceneObject& object = GetStage().Copy(*vehicle, &Owner());
            object.SetActive(false);
            WaypointCar& car = cars_.emplace_back();
            car.Object = object;
            car.Home = static_cast<int>(i);
            // Cars begin at different points of the pause, so they don't all look in the same
            // step.
            car.UntilLook = random_.NextFloat(0, LookPause);
            car.Engine = object.GetInChildren<AudioSource>(/*includeInactive=*/true);
            auto* looks = object.GetInChildren<MeshRenderer>(/*includeInactive=*/true);
            if (!looks) continue;
            car.Looks = *looks;
            car.Shape = ShapeOf(*looks);
            if (looks->tint == Color{1, 1, 1, 1})
                looks->tint = UsualPaint(looks->SharedMesh(), static_cast<uint32_t>(cars_.size()));
        }
    }
    // They are all over the city already when the first picture is drawn.
    constexpr int Tries = 20;
    // Here they may appear in plain sight. Whoever finds no place in 20 tries stays hidden until
    // MoveOutOfSight brings him to his first route.
    for (WaypointCar& car : cars_) {
        for (int i = 0; i < Tries && !car.IsDriving(); ++i) {
            const Spot spot = AnySpot(car);
            if (HasPlace(car, spot)) SetOut(car, spot);
        }
    }
}

WaypointTraffic::Spot WaypointTraffic::AnySpot(const WaypointCar& car) {
    const int lane = random_.NextInt(0, static_cast<int>(lanes_.size()));
    const float length = LaneAt(lane).Length;
    // The front is at least a car's length into the lane, since SetOut knows no lane behind it. On
    // a lane shorter than the car both bounds are the lane's length, so it stands at the end.
    return {lane, random_.NextFloat(std::min(car.Shape.Length, length), length)};
}

void WaypointTraffic::NoteUse() {
    for (Use& use : uses_) {
        use.Cars.clear();
        use.LastBack = use.End = Endless;
        use.Taken = use.LongestWait = 0;
    }
    goingRound_.clear();
    searching_ = static_cast<int>(std::ranges::count_if(cars_, [](const WaypointCar& car) { return car.Search.has_value(); }));
    for (size_t i = 0; i < cars_.size(); ++i) {
        const WaypointCar& car = cars_[i];
        if (!car.IsDriving()) continue;
        if (car.NeededDetour()) goingRound_.push_back(static_cast<int>(i));
        UseOf(car.Way[0]).Cars.push_back(static_cast<int>(i));
        const bool isInside = LaneAt(car.Way[0]).IsInJunction;
        // Negative while the tail is still on the lane before: with the front at 3 m, a car of 4.5
        // m also takes the last 1.5 m there.
        const float back = car.Front - car.Shape.Length;
        const auto takes = [&](int lane, float from) { UseOf(lane).LastBack = std::min(UseOf(lane).LastBack, from); };
        takes(car.Way[0], back);
        if (!isInside) UseOf(car.Way[0]).Taken += car.NeededRoom();
        if (car.Last != WaypointCar::None && back < 0) takes(car.Last, LaneAt(car.Last).Length + back);
        // As if its back were before the start, so the whole way through the junction is taken
        // until the car is in it.
        if (car.MayEnter) takes(car.Way[1], -Endless);
        else if (car.Waited > 0) UseOf(car.Way[1]).LongestWait = std::max(UseOf(car.Way[1]).LongestWait, car.Waited);
        // Room on the street behind is booked from the leave to enter until the car arrives, where
        // its own lane counts it. Else a second car could be promised the same room.
        const int exit = isInside ? car.Way[1] : car.MayEnter ? car.Way[2] : WaypointCar::None;
        if (exit != WaypointCar::None) UseOf(exit).Taken += car.NeededRoom();
        if (car.HeldUp > 1 && isInside && exit != WaypointCar::None) UseOf(exit).End = 0;
        else if (car.HeldUp > 1) UseOf(car.Way[0]).End = std::min(UseOf(car.Way[0]).End, car.Front);
    }
    for (Use& use : uses_) {
        std::ranges::sort(use.Cars, [this](int a, int b) {
            const float frontA = cars_[static_cast<size_t>(a)].Front, frontB = cars_[static_cast<size_t>(b)].Front;
            // On a tie the lower index is ahead. FindCarAhead decides likewise, or two cars would
            // each wait for the other.
            return frontA != frontB ? frontA > frontB : a < b;
        });
    }
}

void WaypointTraffic::Drive(int index, float seconds) {
    WaypointCar& car = cars_[static_cast<size_t>(index)];
    if (!car.IsDriving()) return;

    // Begins with the most it could drive, and each rule below can only lower that. The limit of
    // the brakes and the emergency stop come last.
    float speed = std::min(car.Speed + Throttle * seconds, LaneAt(car.Way[0]).SpeedAt(car.Front));
    if (car.Way[1] != WaypointCar::None) {
        constexpr float BeforeLine = 0.3f;
        speed = std::min(speed, SpeedBefore(LaneAt(car.Way[1]).Speeds[0], ToLine(car)));
        const bool isNear = ToLine(car) < BrakingDistance(car.Speed) + car.Speed * Reaction + 2;
        const bool leavesOtherLane = car.Round && car.MayEnter;  // it can't wait there for the next green
        // At red the leave is taken back and the wait begins anew: it must not count as priority
        // over those who have green.
        if (!MayPassLights(car) && !leavesOtherLane) car.MayEnter = false, car.Waited = 0;
        else if (!car.MayEnter) car.MayEnter = MayEnterJunction(index, seconds, isNear);
        const bool hasToStop = !car.MayEnter && (LaneAt(car.Way[1]).IsInJunction || !MayPassLights(car));
        if (hasToStop) speed = std::min(speed, SafeSpeed(ToLine(car) - BeforeLine, 0));
        // It can also stop at the line after this one, whatever the lights there will show.
        const bool isBeforeLast = car.Way[2] != WaypointCar::None && LaneAt(car.Way[2]).IsInJunction;
        if (isBeforeLast) speed = std::min(speed, SafeSpeed(ToLine(car) + LaneAt(car.Way[1]).Length - BeforeLine, 0));
    }
    const CarAhead ahead = FindCarAhead(index);
    speed = std::min(speed, SafeSpeed(ahead.Room - StandingGap, ahead.Speed));

    car.UntilLook -= seconds;
    if (car.UntilLook <= 0) {
        LookForPlayers(car);
        // LookForPlayers may have taken it off the streets, and then Way[0] is no lane.
        if (!car.IsDriving()) return;
        car.Free = car.IsAstray ? 0 : car.Round ? RoomOnDetour(car) : LookForPeople(car);
        // It looks again in the next step while something is ahead, otherwise after the pause.
        // Advance shortens Free in the meantime.
        car.UntilLook = car.Free < Endless ? 0 : LookPause;
    }
    speed = std::min(speed, SafeSpeed(car.Free - GapToOthers, 0));
    if (car.MakesWay) speed = std::min(speed, PullingOver);
    if (car.Round) speed = std::min(speed, SpeedOn(*car.Round));
    const bool keepsToLane = !car.Round || car.Round->Taken == 0;
    if (keepsToLane) speed = std::min(speed, SafeSpeed(RoomBeforeDetours(car) - GapToOthers, 0));

    // The brakes do no more than this. The line after it is the exception: with less than 0.2 m
    // left the car stands at once, so the order matters.
    speed = std::max(speed, car.Speed - HardestBrake * seconds);
    if (std::min(ahead.Room, car.Free) < 0.2f) speed = 0;
    car.IsBraking = speed < car.Speed - 0.5f * seconds || speed < 0.1f;
    car.Speed = speed;
    GoRound(index, seconds);
}

WaypointTraffic::CarAhead WaypointTraffic::FindCarAhead(int index) const {
    constexpr float FarEnough = 40;
    const WaypointCar& car = cars_[static_cast<size_t>(index)];
    CarAhead nearest{Endless, 0};
    float toLane = -car.Front;
    const auto look = [&](int lane, float until) {
        for (const int other : UseOf(lane).Cars) {
            const WaypointCar& ahead = cars_[static_cast<size_t>(other)];
            const float toFront = toLane + ahead.Front, back = ahead.Front - ahead.Shape.Length;
            const bool isBehind = toFront < 0 || (toFront == 0 && other >= index);
            if (!isBehind && back < until && toLane + back < nearest.Room) nearest = {toLane + back, ahead.Speed};
        }
    };
    for (const int lane : car.Way) {
        if (lane == WaypointCar::None || toLane > FarEnough || nearest.Room < Endless) break;
        look(lane, Endless);
        // Forks begin together, so the same distance holds, but only who has his back before Clear
        // is still in the way.
        for (const Lane::Neighbour& fork : LaneAt(lane).Forks) look(fork.Other, fork.Clear);
        toLane += LaneAt(lane).Length;
        for (const int join : LaneAt(lane).Joins) {  // by the distance from where they join
            // Lanes that join are matched at their ends: if the end is 30 m ahead and the other
            // lane 12 m long, that one begins at 18 m. A car of 4.5 m with its front 5 m along it
            // leaves 18.5 m of room.
            toLane -= LaneAt(join).Length;
            look(join, Endless);
            toLane += LaneAt(join).Length;
        }
    }
    return nearest;
}

// At yellow only who can't stop any more.
bool WaypointTraffic::MayPassLights(const WaypointCar& car) const {
    const LightColor color = ColorOf(*LaneAt(car.Way[0]).Route);
    if (color == LightColor::Green) return true;
    return ToLine(car) < BrakingDistance(car.Speed, color == LightColor::Yellow ? Brake : HardestBrake);
}

// A car waits until nobody is in its way, the street behind the junction has room for it, and nobody who has waited longer
// wants to cross.
bool WaypointTraffic::MayEnterJunction(int index, float seconds, bool isNear) {
    WaypointCar& car = cars_[static_cast<size_t>(index)];
    if (!LaneAt(car.Way[1]).IsInJunction || !isNear) return false;
    // Sorted from the front, so those before this one come first. Nobody gets leave while a car
    // before him has none.
    for (const int ahead : UseOf(car.Way[0]).Cars) {
        if (ahead == index) break;
        if (!cars_[static_cast<size_t>(ahead)].MayEnter) return false;
    }
    if (!std::exchange(car.HasChosen, true)) ChooseStreet(car);
    const int exit = car.Way[2];
    const bool isFull = exit != WaypointCar::None && UseOf(exit).Taken > 0 && RoomOn(exit) < car.NeededRoom();
    if (isFull && !IsInRing(car)) {
        // Without room its wait gives it no priority, so others may cross. It tries with another
        // choice in the next step.
        car.Waited = 0;
        ChooseStreet(car);
        return false;
    }
    const float leaves = ToLine(car) + LaneAt(car.Way[1]).Length + car.NeededRoom();
    if (!car.Round && RoomBeforeDetours(car) < leaves) return false;
    if (HasToGiveWay(car)) {
        car.Waited += seconds;
        return false;
    }
    car.Waited = 0;
    // uses_ is noted just once a step, so the leave is entered at once. Else a crossing car that
    // decides later in this step would get leave too.
    UseOf(car.Way[1]).LastBack = -Endless;
    if (exit != WaypointCar::None) UseOf(exit).Taken += car.NeededRoom();
    return true;
}

// Whether others use the junction, or want to and have waited longer. Where two lanes join, the second car follows the first.
bool WaypointTraffic::HasToGiveWay(const WaypointCar& car) const {
    const Lane& way = LaneAt(car.Way[1]);
    // Strictly longer: with equal waits whoever is asked first may go, instead of each waiting for
    // the other.
    const auto hasPriority = [&](int lane) { return UseOf(lane).LongestWait > car.Waited; };
    const auto crosses = [&](const Lane::Neighbour& other) {
        return UseOf(other.Other).LastBack < other.Clear || hasPriority(other.Other);
    };
    const auto joins = [&](int other) {
        // From the other's back to the end of its lane. If that is 4 m, this car has to be at
        // least 4 m and the gap away from its own end. An empty lane gives minus Endless and holds
        // nobody up, a booked one gives Endless.
        const float restOfOther = LaneAt(other).Length - UseOf(other).LastBack;
        return restOfOther + StandingGap > ToLine(car) + way.Length || hasPriority(other);
    };
    return std::ranges::any_of(way.Crossing, crosses) || std::ranges::any_of(way.Joins, joins);
}

// Metres for further cars, up to the next junction or a little further than they need.
float WaypointTraffic::RoomOn(int lane) const {
    constexpr float Enough = 40;
    float room = 0;
    // Ends at a junction, a fork or a car that is stuck. A lane of 30 m, where one is stuck with
    // its front at 12 m and 6 m are taken, has 6 m left. The sum can fall below zero, which also
    // reads as full.
    for (float length = 0; length < Enough;) {
        room += std::min(LaneAt(lane).Length, UseOf(lane).End) - UseOf(lane).Taken;
        length += LaneAt(lane).Length;
        const std::vector<int>& next = LaneAt(lane).Next;
        if (UseOf(lane).End < Endless || next.size() != 1 || LaneAt(next[0]).IsInJunction) break;
        lane = next[0];
    }
    return room;
}

// Whether it waits, over full streets, for the room that it takes up itself. Then somebody has to begin.
bool WaypointTraffic::IsInRing(const WaypointCar& car) const {
    constexpr int MostLanes = 40;
    // Goes from lane to lane by the foremost car, as NoteUse sorted them. An empty lane, or a
    // first car that moves, breaks the ring. MostLanes ends the walk if it runs into a ring
    // without this car.
    int lane = car.Way[2];
    for (int i = 0; i < MostLanes && lane != WaypointCar::None && !UseOf(lane).Cars.empty(); ++i) {
        const WaypointCar& first = cars_[static_cast<size_t>(UseOf(lane).Cars[0])];
        if (first.Speed > 0.1f || first.Way[1] == WaypointCar::None) return false;
        lane = LaneAt(first.Way[1]).IsInJunction ? first.Way[2] : first.Way[1];
        if (lane == car.Way[0]) return true;
    }
    return false;
}

// Metres until something stands in its way that is not of the traffic.
float WaypointTraffic::LookForPeople(WaypointCar& car) const {
    constexpr float Part = 3, Low = 0.3f, High = 1.7f, Beside = 0.8f;
    const float reach = BrakingDistance(car.Speed) + car.Speed * Reaction + GapToOthers + 2;
    const QueryFilter strangers = Strangers();
    const uint32_t people = Layers::MaskOf({"Player", "Character"});
    std::array<Collider*, 16> found;
    // In pieces of 3 m, so the boxes follow a bend. The nearest piece with something in it ends
    // the search.
    for (float from = 0; from < reach; from += Part) {
        const Vec3 near = PointOnWay(car, from), far = PointOnWay(car, from + Part), way = Normalized(far - near);
        const QueryBox box{.Center = (near + far) / 2.0f + Up * ((Low + High) / 2),
                           .Half = {car.Shape.Width / 2 + Beside, (High - Low) / 2, Part / 2},
                           .Rotation = LookRotation(way)};
        const auto count = std::min(static_cast<size_t>(OverlapBox(found, box, strangers)), found.size());
        float free = Endless;
        for (const Collider* collider : std::span(found).first(count)) {
            if (collider->Owner().IsBelow(Owner())) continue;  // another car
            const float until = from + std::max(0.0f, Dot(collider->NearestPoint(near) - near, way));
            if (until >= free) continue;
            free = until;
            const Drivable* vehicle = collider->Owner().GetInParents<Drivable>();
            car.IsBeforePeople = people >> collider->Owner().Layer() & 1;
            car.IsBeforeDriver = vehicle && !vehicle->IsWheelFree();
        }
        if (free < Endless) return free;
    }
    return Endless;
}

// Whoever drives a player's car sees other traffic than those who ride along or look on. So on their screens a car of the
// traffic pulls over to the kerb before him, and is gone where he stands in it nevertheless.
void WaypointTraffic::LookForPlayers(WaypointCar& car) {
    constexpr float Reach = 25, Beside = 2.4f, Near = 4, Soon = 1.5f, Moving = 1;  // metres; s; m/s
    constexpr float Graze = 0.25f;                                                 // metres
    const SceneObject& object = *car.Object;
    const Vec3 half(car.Shape.Width / 2, 0.5f, car.Shape.Length / 2);
    const Vec3 middle = object.Position() + object.Forward() * (car.Shape.Front - half.z) + Up;
    const QueryFilter vehicles{.Layers = Layers::MaskOf("Car"), .Triggers = false, .WorldOf = &Owner()};
    const auto copiesIn = [&](const Vec3& room) {
        std::vector<const NetworkTransform*> copies;
        for (const Collider* each : OverlapBox({middle, room, object.Rotation()}, vehicles)) {
            const NetworkTransform* motion = each->Owner().Get<NetworkTransform>();
            if (motion && !motion->IsMovedHere()) copies.push_back(motion);
        }
        return copies;
    };
    car.MakesWay = std::ranges::any_of(copiesIn({Beside, half.y, half.z + Reach}), [&](const NetworkTransform* other) {
        const float along = Dot(other->Owner().Position() - middle, object.Forward());
        // How fast the gap closes, whether the other is ahead or behind. Head on at 5 m/s each it
        // is 10 m/s, and the car pulls over once the gap is below 15 m.
        const float approach = (car.Speed - Dot(other->Velocity(), object.Forward())) * std::copysign(1.0f, along);
        const float gap = std::abs(along) - car.Shape.Length;
        return Length(other->Velocity()) > Moving && (gap < Near || gap < approach * Soon);
    });
    if (copiesIn(half - Vec3(Graze, 0, Graze)).empty()) return;
    // Without a lane it no longer drives, and MoveOutOfSight sets it out again later.
    car.Way.fill(WaypointCar::None);
    car.Round.reset();
    car.Object->SetActive(false);
}

void WaypointTraffic::Advance(WaypointCar& car, float seconds) {
    if (!car.IsDriving()) return;
    if (car.IsAstray) Slide(car, seconds);
    constexpr float TurningBack = 4;  // degrees for each metre ahead
    const float aside = car.MakesWay ? AtKerb : 0, way = car.Speed * seconds;
    // It comes back from the kerb at half the speed. Aside is to the right, as Show applies it.
    car.Aside += std::clamp(aside - car.Aside, -SideStep * seconds / 2, SideStep * seconds);
    // Front keeps counting along the lane while it goes round something, by what the detour gains
    // there and not by the metres driven, so the others can still place it.
    const float gained = car.Round ? car.Round->After(car.Round->Driven).Gained : 0;
    if (car.Round) car.Round->Driven += way;
    car.Front += car.Round ? car.Round->After(car.Round->Driven).Gained - gained : way;
    // It straightens only while it drives: 20 degrees take 5 m.
    car.Turned -= std::clamp(car.Turned, -way * TurningBack, way * TurningBack);
    if (car.Round && car.Round->IsOver()) ReturnToLane(car);
    car.Free -= way;
    car.WheelTurn += way / car.Shape.WheelRadius;
    car.Standing = car.Speed < 0.1f ? car.Standing + seconds : 0;
    const float length = LaneAt(car.Way[0]).Length;
    if (car.Front < length) return;
    // What is left over counts on the next lane. The leave and the choice of a street belonged to
    // the line just passed, so they end here.
    car.Front -= length;
    car.Last = car.Way[0];
    car.Way = {car.Way[1], car.Way[2], AnyNext(car.Way[2])};
    car.MayEnter = car.HasChosen = false;
    if (!car.IsDriving()) car.Object->SetActive(false);
}

// By lot, but rather one with few cars: otherwise they would gather in a few places, and get stuck there.
void WaypointTraffic::ChooseStreet(WaypointCar& car) {
    if (car.Round) return;               // it knows its way already
    constexpr float LastResort = 0.01f;  // who went round something there would hold up the junction
    float sum = 0;
    for (const int next : LaneAt(car.Way[0]).Next) {
        const int exit = AnyNext(next);
        const float room = exit == WaypointCar::None ? 1 : std::max(1.0f, RoomOn(exit));
        // Squared, so twice the room is four times as likely. At least 1 m counts, so a full
        // street keeps a small chance.
        const float weight = exit != WaypointCar::None && IsBarred(exit) ? LastResort : room * room;
        sum += weight;
        // Each one replaces the choice with a chance of weight / sum, which gives every street its
        // share in one pass: with weights of 4 and 12 the second wins in 12 of 16 cases, and else
        // the first stays.
        if (random_.NextFloat(0, sum) < weight) car.Way[1] = next, car.Way[2] = exit;
    }
}

// Whether something was left on its first metres.
bool WaypointTraffic::IsBarred(int lane) const {
    constexpr float Reach = 11, Width = 2, Low = 0.3f, High = 1.5f;  // metres
    const Vec3 from = LaneAt(lane).PointAt(0), to = LaneAt(lane).PointAt(Reach);
    const QueryBox box{.Center = (from + to) / 2.0f + Up * ((Low + High) / 2),
                       .Half = {Width / 2, (High - Low) / 2, Reach / 2},
                       .Rotation = LookRotation(to - from)};
    const uint32_t people = Layers::MaskOf({"Player", "Character"});
    return std::ranges::any_of(OverlapBox(box, Strangers()), [&](const Collider* each) {
        return !each->Owner().IsBelow(Owner()) && !(people >> each->Owner().Layer() & 1);
    });
}

// None leads to None, so calls can be chained past the end of the streets.
int WaypointTraffic::AnyNext(int lane) {
    if (lane == WaypointCar::None || LaneAt(lane).Next.empty()) return WaypointCar::None;
    const std::vector<int>& next = LaneAt(lane).Next;
    return next[static_cast<size_t>(random_.NextInt(0, static_cast<int>(next.size())))];
}

void WaypointTraffic::SetOut(WaypointCar& car, const Spot& spot) {
    const int next = AnyNext(spot.Lane);
    car.Last = WaypointCar::None;
    car.Way = {spot.Lane, next, AnyNext(next)};
    car.Front = spot.Front;
    car.Speed = car.Waited = car.Standing = car.HeldUp = car.Aside = car.Turned = 0;
    car.Free = Endless;
    car.MayEnter = car.HasChosen = car.IsAstray = false;
    car.Round.reset();
    car.Wanted.reset();
    car.Search.reset();
    car.Object->SetActive(true);
}

// Whether it can stand there, and everybody who comes from behind can stop.
bool WaypointTraffic::HasPlace(const WaypointCar& car, const Spot& spot) const {
    if (LaneAt(spot.Lane).IsInJunction || IsNeededForDetour(car, spot)) return false;
    // The lanes of each other car are laid out from its front. If that is at 20 m, and the new
    // one, 4.5 m long, should have its front at 30 m, then 5.5 m are left to brake in. Where that
    // is too little, the new one may still fit behind the other.
    return std::ranges::none_of(cars_, [&](const WaypointCar& other) {
        if (!other.IsDriving()) return false;
        const std::array way{other.Last, other.Way[0], other.Way[1], other.Way[2]};
        float toLane = -other.Front - (other.Last == WaypointCar::None ? 0 : LaneAt(other.Last).Length);
        for (const int passed : way) {
            if (passed == WaypointCar::None) continue;
            const float before = toLane + spot.Front - car.Shape.Length, behind = -toLane - spot.Front - other.Shape.Length;
            const float stop = BrakingDistance(other.Speed) + other.Speed * Reaction + StandingGap;
            if (passed == spot.Lane && before < stop && behind < StandingGap) return true;
            toLane += LaneAt(passed).Length;
        }
        return false;
    });
}

QueryFilter WaypointTraffic::Strangers() const {
    return {.Layers = ~Layers::MaskOf({"Ground", "Post"}), .Triggers = false, .WorldOf = &Owner()};
}

bool WaypointTraffic::IsSeen(const Vec3& position) const { return game::IsSeen(GetStage(), position, /*size=*/6); }

// Where streets only turn, many cars come into the same few, and there is no way past a jam. Whoever is stuck goes on
// elsewhere. Whoever has come to the end of a street begins anew on his first route.
void WaypointTraffic::MoveOutOfSight(WaypointCar& car) {
    constexpr float Patience = 60;
    // A stuck car tries another random spot each time it is its turn; one that isn't driving keeps
    // to the start of its first route, with a metre behind it.
    const bool isStuck = car.IsDriving() && car.Standing > Patience && !IsSeen(car.Object->Position());
    if (car.IsDriving() && !isStuck) return;
    const Spot spot = isStuck ? AnySpot(car) : Spot{car.Home, std::min(LaneAt(car.Home).Length, car.Shape.Length + 1)};
    const Vec3 middle = LaneAt(spot.Lane).PointAt(spot.Front - car.Shape.Length / 2);
    if (HasPlace(car, spot) && !IsSeen(middle) && !SphereTouches(middle + Up, car.Shape.Length / 2, Strangers()))
        SetOut(car, spot);
}

// A negative ahead looks back. From 28 m on a lane of 30, 5 m ahead is 3 m into the next. Without
// a further lane the distance may run past the end.
WaypointTraffic::Spot WaypointTraffic::SpotOnWay(const PlaceOnWay& car, float ahead) const {
    float distance = car.Front + ahead;
    if (distance < 0 && car.Last != WaypointCar::None) return {car.Last, LaneAt(car.Last).Length + distance};
    int lane = car.Way[0];
    for (const int next : {car.Way[1], car.Way[2]}) {
        if (next == WaypointCar::None || distance <= LaneAt(lane).Length) break;
        distance -= LaneAt(lane).Length;
        lane = next;
    }
    return {lane, distance};
}

Vec3 WaypointTraffic::PointOnWay(const PlaceOnWay& car, float ahead) const {
    const Spot spot = SpotOnWay(car, ahead);
    return LaneAt(spot.Lane).PointAt(spot.Front);
}

// As behind a player's car, where a van queues. Its roof alone would hide everything.
bool WaypointTraffic::HasCameraInside(const WaypointCar& car) const {
    constexpr float Around = 0.3f, Above = 0.8f;  // metres
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    if (!camera) return false;
    const CarShape& shape = car.Shape;
    const Vec3 eye = car.Object->ToLocal(camera->Owner().Position());
    return std::abs(eye.x) < shape.Width / 2 + Around && eye.y < shape.Height + Above &&
           std::abs(eye.z - shape.Front + shape.Length / 2) < shape.Length / 2 + Around;
}

// Both axles stand on its way.
void WaypointTraffic::Show(WaypointCar& car) const {
    if (!car.IsDriving()) return;
    const CarShape& shape = car.Shape;
    Vec3 front = PointOnWay(car, shape.FrontAxle - shape.Front), back = PointOnWay(car, shape.BackAxle - shape.Front);
    if (car.Round) {
        const Detour::Pose pose = car.Round->After(car.Round->Driven);
        back = pose.BackAxle, front = back + pose.Way;
    }
    const Vec3 way = Normalized(front - back);
    const Quat rotation = LookRotation(way), turned = AngleAxis(car.Turned, Up) * rotation;
    // Placed so that the back axle stays on its point whichever way the car is turned; Aside
    // shifts it across the way itself.
    car.Object->SetPositionAndRotation(back - turned * Forward * shape.BackAxle + rotation * Right * car.Aside, turned);
    constexpr float RevsOfSpeed = 0.11f;  // above those of an engine that idles, for each m/s
    if (car.Engine) car.Engine->pitch = 1 + RevsOfSpeed * car.Speed;
    if (!car.Looks) return;
    car.Looks->SetEnabled(!HasCameraInside(car));
    // On a detour the poses belong to the back axle, so the one a wheelbase further is where the
    // front wheels are now.
    const Vec3 ahead = car.Round ? car.Round->After(car.Round->Driven + shape.FrontAxle - shape.BackAxle).Way
                                 : Normalized(PointOnWay(car, shape.FrontAxle - shape.Front + 1) - front);
    car.Looks->values[StandardValue::WheelTurn] = car.WheelTurn;
    // For level unit vectors the y of the cross product is the sine of the angle between them.
    // Rounding could push it past 1, where asin gives no number.
    car.Looks->values[StandardValue::Steering] = std::asin(std::clamp(Cross(way, ahead).y, -1.0f, 1.0f));
    car.Looks->values[StandardValue::Braking] = car.IsBraking;
}

}  // namespace game
