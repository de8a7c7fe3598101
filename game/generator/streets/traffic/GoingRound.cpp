// Drivers wait a moment for what stands in their way, hoot, and go round it when nobody comes towards them. Everybody else
// waits before the place that they need for that.
#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioSource.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "game/generator/streets/traffic/WaypointTraffic.h"

namespace game {

using namespace Driving;

namespace {

// Metres that a car plans to keep to what it goes round, and keeps at least to what stands behind it.
constexpr float SideGap = 0.25f, TailGap = 0.25f;
constexpr float Low = 0.3f, High = 1.5f;  // metres above the ground, where it could touch something

// Degrees to the right.
float AngleBetween(const Vec3& from, const Vec3& to) { return std::atan2(Cross(from, to).y, Dot(from, to)) * RadiansToDegrees; }

Vec3 BumperOf(const CarShape& shape, const Detour::Pose& pose) {
    return pose.BackAxle + pose.Way * (shape.Front - shape.BackAxle);
}

QueryBox BodyOf(const CarShape& shape, const Detour::Pose& pose, float sideGap = SideGap) {
    constexpr float EndGap = 0.1f;  // metres
    return {.Center = BumperOf(shape, pose) - pose.Way * (shape.Length / 2) + Up * ((Low + High) / 2),
            .Half = {shape.Width / 2 + sideGap, (High - Low) / 2, shape.Length / 2 + EndGap},
            .Rotation = LookRotation(pose.Way)};
}

void Hoot(SceneObject& car) {
    constexpr float Length = 0.6f;  // s: the sound is a loop
    SceneObject& horn = car.GetStage().Create("Horn", &car);
    horn.SetLocalPosition(Zero);
    AudioSource& source = horn.Add<AudioSource>();
    source.nearDistance = 12, source.farDistance = 160;
    source.PlayOneShot(Assets::Load<AudioClip>("Sounds/Horn"));
    CallLater(horn, Length, [&horn] { Destroy(&horn); });
}

}  // namespace

Detour::Pose Detour::After(float distance) const {
    const float part = std::clamp(distance / Part, 0.0f, static_cast<float>(Poses.size() - 1));
    const size_t before = std::min(static_cast<size_t>(part), Poses.size() - 2);
    const Pose &from = Poses[before], &to = Poses[before + 1];
    const float share = part - static_cast<float>(before);
    return {Lerp(from.BackAxle, to.BackAxle, share), Normalized(Lerp(from.Way, to.Way, share)),
            Lerp(from.Gained, to.Gained, share)};
}

bool WaypointTraffic::TouchesMoreThan(const SceneObject& own, const QueryBox& box) const {
    return std::ranges::any_of(OverlapBox(box, Strangers()),
                               [&](const Collider* each) { return &each->Owner() != &own && !each->Owner().IsBelow(own); });
}

bool WaypointTraffic::IsBlockedBehind(const WaypointCar& car, const Detour::Pose& pose, float gap) const {
    QueryBox behind = BodyOf(car.Shape, pose);
    behind.Center -= pose.Way * (car.Shape.Length / 2);
    behind.Half.z = gap;
    return TouchesMoreThan(*car.Object, behind);
}

// Whether a car could stand on a line beside its lane, with some metres to spare before it.
bool WaypointTraffic::IsLineFree(const WaypointCar& car, float at, float aside, float gap) const {
    constexpr float Ahead = 3, TailBehind = 0.8f;  // metres; of its length
    const auto isFree = [&](float from, float to) {
        const float middle = (from + to) / 2;
        const Vec3 way = WayOnLane(car, middle);
        const Vec3 place = PointOnWay(car, middle) + Cross(Up, way) * aside;
        return !TouchesMoreThan(Owner(), {.Center = place + Up * ((Low + High) / 2),
                                          .Half = {car.Shape.Width / 2 + gap, (High - Low) / 2, (to - from) / 2},
                                          .Rotation = LookRotation(way)});
    };
    return isFree(at, at + Ahead) && isFree(at - TailBehind * car.Shape.Length, at);
}

// The first poses of a detour: as far back as it wants to go and has room.
Detour WaypointTraffic::Reverse(const WaypointCar& car, float distance) const {
    Detour detour;
    Detour::Pose pose{car.Object->Position() + car.Object->Forward() * car.Shape.BackAxle, car.Object->Forward(), 0};
    detour.Poses.push_back(pose);
    for (; pose.Gained > -distance && !IsBlockedBehind(car, pose, 2 * TailGap); ++detour.Reversing) {
        pose.BackAxle -= pose.Way * Detour::Part;
        pose.Gained -= Detour::Part;
        detour.Poses.push_back(pose);
    }
    return detour;
}

// The nearest line beside its lane that is free, in metres to the right.
std::optional<float> WaypointTraffic::FindFreeLine(const WaypointCar& car, float at, float gap) const {
    // The last three lie beyond the kerb, except for whoever turns to the left.
    constexpr float Lines[] = {0, 0.9f, -1.2f, -1.8f, -2.4f, -3, -3.6f, -4.2f, -4.8f, 1.8f, 2.6f, 3.4f};
    const Lane& lane = LaneAt(car.Way[0]);
    const bool turnsLeft =
        lane.IsInJunction && Cross(lane.Points[1] - lane.Points[0], lane.Points.back() - lane.Points[0]).y < -1;
    const std::span lines = std::span(Lines).first(std::size(Lines) - (turnsLeft ? 0 : 3));
    const auto line = std::ranges::find_if(lines, [&](float aside) { return IsLineFree(car, at, aside, gap); });
    return line == lines.end() ? std::nullopt : std::optional(*line);
}

// The next pose of a car whose driver steers towards a line beside its lane.
Detour::Pose WaypointTraffic::SteerTowards(const WaypointCar& car, Detour::Pose pose, float aside) const {
    constexpr float Ahead = 0.4f, TightestTurn = 3.9f;  // metres
    const float wheelbase = car.Shape.FrontAxle - car.Shape.BackAxle;
    const float steeringLock = std::asin(std::min(wheelbase / TightestTurn, 0.9f)) * RadiansToDegrees;
    const float to = pose.Gained + Ahead;
    const Vec3 wanted = PointOnWay(car, to) + Cross(Up, WayOnLane(car, to)) * aside;
    const Vec3 axle = pose.BackAxle + pose.Way * wheelbase;
    const float steering = std::clamp(AngleBetween(pose.Way, wanted - axle), -steeringLock, steeringLock);
    const Vec3 next = axle + AngleAxis(steering, Up) * pose.Way * Detour::Part;
    pose.Way = Normalized(next - pose.BackAxle);
    pose.BackAxle = next - pose.Way * wheelbase;
    pose.Gained += Dot(BumperOf(car.Shape, pose) - PointOnWay(car, pose.Gained), WayOnLane(car, pose.Gained));
    return pose;
}

// So near to its lane that ReturnToLane does the rest, and nobody stands before it there.
bool WaypointTraffic::IsBackOnLane(const WaypointCar& car, const Detour::Pose& pose) const {
    constexpr float FrontIsBack = 0.15f, TailIsBack = 0.6f;  // metres of its axles off its lane
    constexpr float ForPeople = 0.8f;                        // metres beside a car, where it stops for whatever stands there
    const CarShape& shape = car.Shape;
    const auto offLane = [&](float axleAt) {
        return Distance(pose.BackAxle + pose.Way * (axleAt - shape.BackAxle),
                        PointOnWay(car, pose.Gained + axleAt - shape.Front));
    };
    return offLane(shape.FrontAxle) < FrontIsBack && offLane(shape.BackAxle) < TailIsBack &&
           IsLineFree(car, pose.Gained, 0, ForPeople);
}

// The driver steers towards the nearest line that is free, until that is his lane again. None: he would touch something.
std::optional<Detour> WaypointTraffic::PlanDetour(const WaypointCar& car, float gap, float reversing) const {
    constexpr float Longest = 45;    // metres
    constexpr float OffLane = 0.5f;  // metres of its bumper, where it takes room from others
    Detour detour = Reverse(car, reversing);
    while (detour.Length() < Longest) {
        const Detour::Pose& last = detour.Poses.back();
        if (TouchesMoreThan(Owner(), BodyOf(car.Shape, last))) return std::nullopt;
        const float seenFrom = std::max(last.Gained, car.Free - 2);  // who has gone back swings out at once
        const std::optional<float> aside = FindFreeLine(car, seenFrom, gap);
        if (!aside) return std::nullopt;
        const Detour::Pose pose = SteerTowards(car, last, *aside);
        detour.Poses.push_back(pose);
        if (Distance(BumperOf(car.Shape, pose), PointOnWay(car, pose.Gained)) > OffLane) detour.Taken = detour.Poses.size();
        if (pose.Gained > car.Free && *aside == 0 && IsBackOnLane(car, pose)) return detour;
    }
    return std::nullopt;
}

// What is left of its way to the side goes on the next metres.
void WaypointTraffic::ReturnToLane(WaypointCar& car) const {
    const Detour::Pose last = car.Round->Poses.back();
    car.Round.reset();
    const Vec3 back = PointOnWay(car, car.Shape.BackAxle - car.Shape.Front);
    const Vec3 way = Normalized(PointOnWay(car, car.Shape.FrontAxle - car.Shape.Front) - back);
    car.Aside = Dot(last.BackAxle - back, Cross(Up, way));
    car.Turned = AngleBetween(way, last.Way);
}

Vec3 WaypointTraffic::WayOnLane(const WaypointCar& car, float ahead) const {
    return Normalized(PointOnWay(car, ahead + 0.5f) - PointOnWay(car, ahead - 0.5f));
}

// Whether a car of that width would stand in the way of one that goes round something. Whoever follows that one doesn't meet
// its tail, which takes other ways than its bumper.
bool WaypointTraffic::IsInWay(const CarShape& shape, const Detour& detour, const Vec3& place, float width, bool follows) {
    constexpr float Gap = 0.4f;  // metres
    constexpr size_t Step = 2;
    const float reach = (shape.Width + width) / 2 + Gap;
    const auto isNear = [&](const Vec3& point) { return DistanceSquared(point, place) < reach * reach; };
    const auto first = static_cast<size_t>(std::max(0.0f, (detour.Driven - shape.Length) / Detour::Part));
    for (size_t i = first; i < detour.Taken; i += Step)
        if (isNear(BumperOf(shape, detour.Poses[i]))) return true;
    for (auto i = static_cast<size_t>(detour.Driven / Detour::Part); !follows && i < detour.Poses.size(); i += Step)
        if (isNear(BumperOf(shape, detour.Poses[i]) - detour.Poses[i].Way * shape.Length)) return true;
    return false;
}

// Whether it comes up behind that car, also out of another street, and so waits for it.
bool WaypointTraffic::Follows(const WaypointCar& car, const WaypointCar& ahead) const {
    if (car.Way[0] == ahead.Way[0]) return car.Front < ahead.Front;
    const int street = LaneAt(ahead.Way[0]).IsInJunction ? ahead.Way[1] : ahead.Way[0];
    return car.Way[1] == street || car.Way[2] == street;
}

// Nobody else is there, nor too fast to stop before it. Whoever is in a junction has to get out of that.
bool WaypointTraffic::IsFreeOfTraffic(const WaypointCar& car, const Detour& detour) const {
    constexpr float Near = 90;
    return std::ranges::none_of(cars_, [&](const WaypointCar& other) {
        if (&other == &car || !other.IsDriving() || Distance(other.Object->Position(), car.Object->Position()) > Near)
            return false;
        if (other.Round) {
            return std::ranges::any_of(std::span(other.Round->Poses).first(other.Round->Taken), [&](const Detour::Pose& pose) {
                return IsInWay(car.Shape, detour, BumperOf(other.Shape, pose), other.Shape.Width, /*follows=*/false);
            });
        }
        float until = BrakingDistance(other.Speed) + other.Speed * Reaction + 1;
        const bool isInside = LaneAt(other.Way[0]).IsInJunction, follows = Follows(other, car);
        if (!follows && (isInside || other.MayEnter)) {
            const float inside = isInside ? 0 : LaneAt(other.Way[1]).Length;
            until = std::max(until, ToLine(other) + inside + other.Shape.Length);
        }
        for (float at = -other.Shape.Length; at <= until; at += 1)
            if (IsInWay(car.Shape, detour, PointOnWay(other, at), other.Shape.Width, follows)) return true;
        return false;
    });
}

bool WaypointTraffic::IsNeededForDetour(const WaypointCar& car, const Spot& spot) const {
    return std::ranges::any_of(goingRound_, [&](int index) {
        const WaypointCar& other = cars_[static_cast<size_t>(index)];
        for (float at = 0; other.Round && at < car.Shape.Length + GapToOthers; at += 1) {
            if (IsInWay(other.Shape, *other.Round, LaneAt(spot.Lane).PointAt(spot.Front + GapToOthers - at), car.Shape.Width,
                        /*follows=*/false))
                return true;
        }
        return false;
    });
}

// Metres until the place that somebody else needs.
float WaypointTraffic::RoomBeforeDetours(const WaypointCar& car) const {
    constexpr float Near = 90, Reach = 40;
    float room = Endless;
    for (const int index : goingRound_) {
        const WaypointCar& other = cars_[static_cast<size_t>(index)];
        if (&other == &car || !other.Round || Distance(other.Object->Position(), car.Object->Position()) > Near) continue;
        const bool follows = Follows(car, other);
        for (float at = 0; at < std::min(room, Reach); at += 1)
            if (IsInWay(other.Shape, *other.Round, PointOnWay(car, at), car.Shape.Width, follows)) room = at;
    }
    return room;
}

// Metres until something has come into its way since it set out.
float WaypointTraffic::RoomOnDetour(const WaypointCar& car) const {
    constexpr float Reach = 5, Part = 0.5f, LeastGap = 0.1f;
    const Detour::Pose now = car.Round->After(car.Round->Driven);
    if (car.Round->Reverses()) return IsBlockedBehind(car, now, TailGap) ? 0 : Endless;
    for (float ahead = 0; ahead < Reach; ahead += Part) {
        if (TouchesMoreThan(*car.Object, BodyOf(car.Shape, car.Round->After(car.Round->Driven + ahead), LeastGap)))
            return ahead;
    }
    return Endless;
}

void WaypointTraffic::GoRound(int index, float seconds) {
    constexpr float Patience = 3, PatienceWithPeople = 15, Pause = 0.1f;  // seconds
    constexpr float FirstHoot = 1.5f, HootPause = 9;
    constexpr float Saloon = 4.6f;  // metres: what is longer cuts corners more
    constexpr float NearLine = 25;  // metres: it could have to go round into the junction
    WaypointCar& car = cars_[static_cast<size_t>(index)];
    if (car.Speed > 0.5f || car.Free == Endless) car.HeldUp = car.NextHoot = car.NextPlan = 0, car.Plans = 0;
    if (car.Speed > 0.1f || car.Free > GapToOthers + 1 || !MayPassLights(car)) return;
    car.HeldUp += seconds;
    if (car.NextHoot == 0) car.NextHoot = FirstHoot;
    if (car.HeldUp > car.NextHoot) {
        car.NextHoot += HootPause;
        Hoot(*car.Object);
    }
    if (car.HeldUp < std::max(car.NextPlan, car.IsBeforePeople ? PatienceWithPeople : Patience)) return;
    car.NextPlan = car.HeldUp + Pause;

    const bool isBeforeJunction = car.Way[1] != WaypointCar::None && LaneAt(car.Way[1]).IsInJunction && ToLine(car) < NearLine;
    if (isBeforeJunction && !std::exchange(car.HasChosen, true)) ChooseStreet(car);
    constexpr float Gaps[] = {0.3f, 0.6f, 0.9f, 1.3f}, Reversing[] = {0, 1.5f, 4};  // metres
    const auto plan = static_cast<size_t>(car.Plans++);                             // one at a time, since a plan takes long
    const float gap = Gaps[plan % 4] * car.Shape.Length / Saloon, reversing = std::min(Reversing[plan / 4 % 3], car.Front);
    std::optional<Detour> detour = PlanDetour(car, gap, reversing);
    if (!detour || !IsFreeOfTraffic(car, *detour)) return;
    if (isBeforeJunction && !car.MayEnter && !MayEnterJunction(index, seconds, /*isNear=*/true)) return;
    car.MayEnter = isBeforeJunction;
    car.Round = std::move(detour);
    car.Aside = car.Shoved = car.Turned = 0;  // it begins where the car stands
    goingRound_.push_back(index);
}

}  // namespace game
