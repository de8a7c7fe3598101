// Drivers wait a moment for what stands in their way, hoot, and go round it when nobody comes towards them. Everybody else
// waits before the place that they need for that. Where somebody always comes, or a queue stands beside, those who can still
// stop let them through after a while.
#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioSource.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "game/generator/StreetPost.h"
#include "game/generator/streets/traffic/WaypointTraffic.h"

namespace game {

using namespace Driving;

namespace {

constexpr float TailGap = 0.25f;          // metres that a car keeps to what stands behind it
constexpr float Low = 0.3f, High = 1.5f;  // metres above the ground, where it could touch something

// Degrees to the right.
float AngleBetween(const Vec3& from, const Vec3& to) { return std::atan2(Cross(from, to).y, Dot(from, to)) * RadiansToDegrees; }

Vec3 BumperOf(const CarShape& shape, const Detour::Pose& pose) {
    return pose.BackAxle + pose.Way * (shape.Front - shape.BackAxle);
}

QueryBox BodyOf(const CarShape& shape, const Detour::Pose& pose, float gap) {
    return {.Center = BumperOf(shape, pose) - pose.Way * (shape.Length / 2) + Up * ((Low + High) / 2),
            .Half = {shape.Width / 2 + gap, (High - Low) / 2, shape.Length / 2 + gap},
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
    Pose pose = to;
    pose.BackAxle = Lerp(from.BackAxle, to.BackAxle, share);
    pose.Way = Normalized(Lerp(from.Way, to.Way, share));
    pose.Gained = Lerp(from.Gained, to.Gained, share);
    return pose;
}

float Detour::UntilOtherGear() const {
    for (auto i = static_cast<size_t>(Driven / Part) + 1; i < Poses.size(); ++i)
        if (Poses[i].IsBackwards != Next().IsBackwards) return Part * static_cast<float>(i - 1) - Driven;
    return Endless;
}

// Colliders of other things, apart from the ground and posts.
size_t WaypointTraffic::CountTouched(const WaypointCar& car, const QueryBox& box) const {
    const SceneObject& own = *car.Object;
    return static_cast<size_t>(std::ranges::count_if(OverlapBox(box, Strangers()), [&](const Collider* each) {
        return &each->Owner() != &own && !each->Owner().IsBelow(own);
    }));
}

size_t WaypointTraffic::CountTouched(const WaypointCar& car, const Detour::Pose& pose) const {
    constexpr float Graze = 0.05f;  // metres
    return CountTouched(car, BodyOf(car.Shape, pose, -Graze));
}

bool WaypointTraffic::IsBlockedBehind(const WaypointCar& car, const Detour::Pose& pose, float gap) const {
    QueryBox behind = BodyOf(car.Shape, pose, /*gap=*/0.1f);
    behind.Center -= pose.Way * (car.Shape.Length / 2);
    behind.Half.z = gap;
    return CountTouched(car, behind) > 0;
}

// Where a driver wants to go: his lane, from some metres behind him on.
DrivingLine WaypointTraffic::LineOf(const PlaceOnWay& place) const {
    constexpr float Behind = 17, Ahead = 45;  // metres
    DrivingLine line{.First = -Behind};
    for (float at = line.First; at < Ahead; at += DrivingLine::Part) {
        const Lane& lane = LaneAt(SpotOnWay(place, at).Lane);
        const bool turnsLeft =
            lane.IsInJunction && Cross(lane.Points[1] - lane.Points[0], lane.Points.back() - lane.Points[0]).y < -1;
        line.Points.push_back(PointOnWay(place, at));
        line.Ways.push_back(WayOnLane(place, at));
        line.HasKerb.push_back(!turnsLeft);
    }
    return line;
}

// Beside a car, for a driver who turns back.
std::optional<PlaceOnWay> WaypointTraffic::FindOncomingLane(const WaypointCar& car) {
    constexpr float Nearest = 2, Furthest = 6, Against = -0.9f;  // metres; the cosine between the two
    const Vec3 bumper = PointOnWay(car, 0), way = WayOnLane(car, 0);
    for (size_t i = 0; i < lanes_.size(); ++i) {
        const Lane& lane = lanes_[i];
        const Vec3 along = Normalized(lane.Points.back() - lane.Points.front());
        const float front = Dot(bumper - lane.Points.front(), along);
        const float aside = Cross(way, lane.PointAt(front) - bumper).y;
        if (lane.IsInJunction || front < 0 || front > lane.Length || Dot(along, way) > Against || -aside < Nearest ||
            -aside > Furthest)
            continue;
        const int index = static_cast<int>(i), next = AnyNext(index);
        return PlaceOnWay{.Way = {index, next, AnyNext(next)}, .Front = front};
    }
    return std::nullopt;
}

// Of all that a car could touch, except what lies below an object.
ObstacleMap WaypointTraffic::ObstaclesNear(const Vec3& place, const SceneObject& except) const {
    const QueryFilter filter{.Layers = ~Layers::MaskOf("Ground"), .Triggers = false, .WorldOf = &Owner()};
    const auto isInWay = [&except](const Collider* each) {
        const StreetPost* post = each->Owner().Get<StreetPost>();
        return &each->Owner() != &except && !each->Owner().IsBelow(except) && !(post && post->IsDown());
    };
    return {place + Up * ((Low + High) / 2), [=](const Vec3& middle, float half) {
                return std::ranges::any_of(OverlapBox({middle, {half, (High - Low) / 2, half}}, filter), isInWay);
            }};
}

// Metres that a car can reverse.
float WaypointTraffic::RoomBehind(const WaypointCar& car, Detour::Pose pose) const {
    constexpr float Furthest = 7;
    if (car.TurnsBack) return Furthest;  // on that lane, what lies behind him is still before him
    float room = 0;
    for (; room < std::min(Furthest, car.Front) && !IsBlockedBehind(car, pose, 2 * TailGap); room += Detour::Part)
        pose.BackAxle -= pose.Way * Detour::Part;
    return room;
}

DetourSearch WaypointTraffic::LookForWayRound(const WaypointCar& car) const {
    const Vec3 way = car.Object->Forward();
    const Detour::Pose start{car.Object->Position() + way * car.Shape.BackAxle, way};
    DrivingLine line = LineOf(car.TurnsBack ? *car.TurnsBack : car);
    ObstacleMap obstacles = ObstaclesNear(start.BackAxle, car.TurnsBack ? *car.Object : Owner());
    return DetourSearch({car.Shape, start, std::move(line), std::move(obstacles), RoomBehind(car, start)});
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

Vec3 WaypointTraffic::WayOnLane(const PlaceOnWay& car, float ahead) const {
    return Normalized(PointOnWay(car, ahead + 0.5f) - PointOnWay(car, ahead - 0.5f));
}

// Whether a car of that width would stand in the way of one that goes round something. Whoever follows that one doesn't meet
// its tail, which takes other ways than its bumper.
bool WaypointTraffic::IsInWay(const CarShape& shape, const Detour& detour, const Vec3& place, float width, bool follows) {
    constexpr float Gap = 0.4f;  // metres
    constexpr size_t Step = 2;
    constexpr float Fastest = 2 * Detour::Part;  // metres that an end of the car moves from pose to pose, at most
    const float reach = (shape.Width + width) / 2 + Gap;
    const auto comesNear = [&](size_t from, size_t until, float behindBumper) {
        for (size_t i = from; i < until;) {
            const Vec3 end = BumperOf(shape, detour.Poses[i]) - detour.Poses[i].Way * behindBumper;
            const float missing = Distance(end, place) - reach;
            if (missing < 0) return true;
            i += Step * (1 + static_cast<size_t>(missing / (Step * Fastest)));
        }
        return false;
    };
    const auto first = static_cast<size_t>(std::max(0.0f, (detour.Driven - shape.Length) / Detour::Part));
    return comesNear(first, detour.Taken, 0) ||
           (!follows && comesNear(static_cast<size_t>(detour.Driven / Detour::Part), detour.Poses.size(), shape.Length));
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
        const auto isMet = [&](const Detour::Pose& pose) {
            return IsInWay(car.Shape, detour, BumperOf(other.Shape, pose), other.Shape.Width, /*follows=*/false);
        };
        if (other.Round && other.Round->Taken > 0) return std::ranges::any_of(other.Round->Poses, isMet);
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
        const Detour* detour = other.NeededDetour();
        for (float at = 0; detour && at < car.Shape.Length + GapToOthers; at += 1) {
            if (IsInWay(other.Shape, *detour, LaneAt(spot.Lane).PointAt(spot.Front + GapToOthers - at), car.Shape.Width,
                        /*follows=*/false))
                return true;
        }
        return false;
    });
}

// Metres until the place that somebody else needs. Nobody stops in a junction, nor suddenly, for one who only asks for it.
float WaypointTraffic::RoomBeforeDetours(const WaypointCar& car) const {
    constexpr float Near = 90, Reach = 40;
    const bool hasTailInJunction =
        car.Last != WaypointCar::None && LaneAt(car.Last).IsInJunction && car.Front < car.Shape.Length;
    const bool asks = car.Wanted && car.Wanted->Taken > 0;
    const bool mayLetThrough = !asks && !hasTailInJunction && !LaneAt(car.Way[0]).IsInJunction;
    const float soonest = BrakingDistance(car.Speed) + car.Speed * Reaction + 1.5f;
    float room = Endless;
    for (const int index : goingRound_) {
        const WaypointCar& other = cars_[static_cast<size_t>(index)];
        const Detour* detour = other.NeededDetour();
        if (&other == &car || !detour || Distance(other.Object->Position(), car.Object->Position()) > Near) continue;
        if (!other.Round && !mayLetThrough) continue;
        const bool follows = Follows(car, other);
        float before = 0;
        while (before < std::min(room, Reach) &&
               !IsInWay(other.Shape, *detour, PointOnWay(car, before), car.Shape.Width, follows))
            before += 1;
        if (before < std::min(room, Reach) && (other.Round || before >= soonest)) room = before;
    }
    return room;
}

// Metres until something has come into its way since it set out.
float WaypointTraffic::RoomOnDetour(const WaypointCar& car) const {
    constexpr float Reach = 5, Part = 0.5f, LeastGap = 0.1f;
    const Detour& detour = *car.Round;
    if (detour.Next().IsBackwards) return IsBlockedBehind(car, detour.After(detour.Driven), TailGap) ? 0 : Endless;
    for (float ahead = 0; ahead < std::min(Reach, detour.UntilOtherGear()); ahead += Part) {
        const Detour::Pose pose = detour.After(detour.Driven + ahead);
        if (CountTouched(car, BodyOf(car.Shape, pose, std::min(LeastGap, pose.Gap - LeastGap))) > 0) return ahead;
    }
    return Endless;
}

// He takes some frames to think of a way, and another one after a while: people walk on. All who think share the time for it.
void WaypointTraffic::PlanDetour(WaypointCar& car) {
    constexpr int Work = 4000;                              // in a step: about 0.7 ms
    constexpr float Pause = 2, Patience = 6, GivesUp = 25;  // seconds
    if (!car.Search) {
        if (car.HeldUp < car.NextPlan) return;
        const bool mayTurnBack = car.HeldUp > GivesUp && !car.TurnsBack && !car.IsAstray && !LaneAt(car.Way[0]).IsInJunction;
        if (car.TurnsBack || mayTurnBack) car.Wanted.reset();
        car.TurnsBack = mayTurnBack ? FindOncomingLane(car) : std::nullopt;
        car.Search = LookForWayRound(car);
        return;
    }
    if (car.Search->Continue(Work / std::max(searching_, 1))) return;
    car.Wanted = car.Search->Found();
    car.Search.reset();
    car.NextPlan = car.HeldUp + (car.Wanted ? Patience : Pause);
}

void WaypointTraffic::GoRound(int index, float seconds) {
    constexpr float ALook = 0.4f, Patience = 3, PatienceWithPeople = 15, AfterShove = 1;  // seconds
    constexpr float FirstHoot = 1.5f, HootPause = 9;
    constexpr float NearLine = 25;  // metres: it could have to go round into the junction
    WaypointCar& car = cars_[static_cast<size_t>(index)];
    if (car.Speed > 0.5f || car.Free == Endless) car.HeldUp = car.NextHoot = car.NextPlan = 0;
    const bool waitsWithOthers = (car.IsBeforePeople || car.IsBeforeDriver) && !MayPassLights(car);
    const bool isHeldUp = car.IsAstray ? car.SinceShove > AfterShove : car.Free <= GapToOthers + 1 && !waitsWithOthers;
    const bool waitedForGreen = std::exchange(car.WaitsForGreen, false);
    if (car.Speed > 0.1f || !isHeldUp) {
        car.Wanted.reset();
        car.Search.reset();
        car.TurnsBack.reset();
        return;
    }
    if (!waitedForGreen) car.HeldUp += seconds;
    if (car.NextHoot == 0) car.NextHoot = FirstHoot;
    if (car.HeldUp > car.NextHoot) {
        car.NextHoot += HootPause;
        Hoot(*car.Object);
    }
    const float patience = car.IsAstray ? 0 : car.IsBeforePeople ? PatienceWithPeople : Patience;
    if (car.HeldUp < std::min(patience, car.IsBeforePeople ? PatienceWithPeople : ALook)) return;

    const bool isBeforeJunction = car.Way[1] != WaypointCar::None && LaneAt(car.Way[1]).IsInJunction && ToLine(car) < NearLine;
    if (isBeforeJunction && !std::exchange(car.HasChosen, true)) ChooseStreet(car);
    PlanDetour(car);
    const bool keepsToLane = car.Wanted && car.Wanted->Taken == 0;  // there is room enough beside it
    if (car.Wanted && (car.HeldUp >= patience || keepsToLane)) SetOutOnDetour(index, seconds);
}

// Once nobody is in its way, and it may enter the junction if it has to.
void WaypointTraffic::SetOutOnDetour(int index, float seconds) {
    constexpr float BeforeLine = 0.5f;  // metres: it stops almost so far from it
    WaypointCar& car = cars_[static_cast<size_t>(index)];
    const PlaceOnWay& place = car.TurnsBack ? *car.TurnsBack : car;
    const bool leadsInside = place.Way[1] != WaypointCar::None && LaneAt(place.Way[1]).IsInJunction &&
                             car.Wanted->Poses.back().Gained > LaneAt(place.Way[0]).Length - place.Front - BeforeLine;
    car.WaitsForGreen = leadsInside && !car.TurnsBack && !MayPassLights(car);
    if (car.WaitsForGreen || (leadsInside && car.TurnsBack) || !IsFreeOfTraffic(car, *car.Wanted)) return;
    if (leadsInside && !car.MayEnter && !MayEnterJunction(index, seconds, /*isNear=*/true)) return;
    car.MayEnter = leadsInside;
    car.IsAstray = false;
    if (car.TurnsBack) {
        static_cast<PlaceOnWay&>(car) = *std::exchange(car.TurnsBack, std::nullopt);
        car.HasChosen = false;
    }
    car.Round = std::exchange(car.Wanted, std::nullopt);
    car.Search.reset();
    car.Aside = car.Turned = 0;  // it begins where the car stands
    goingRound_.push_back(index);
}

}  // namespace game
