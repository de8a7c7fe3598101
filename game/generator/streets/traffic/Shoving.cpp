// Cars of the traffic have no weight in the simulation, so how they give way to a player's car that pushes them is worked out
// here. Once nobody pushes any more, the driver looks for a way back to his lane, as after anything else that was in his way.
#include "engine/scene/SceneObject.h"
#include "game/generator/ShoveTraffic.h"
#include "game/generator/streets/traffic/WaypointTraffic.h"

namespace game {

using namespace Driving;

namespace {

// How fast a car can be pushed, compared to a saloon.
float LightnessOf(const CarShape& shape) {
    constexpr float Saloon = 12.2f;  // m³
    return std::min(std::pow(Saloon / (shape.Length * shape.Width * shape.Height), 0.75f), 1.0f);
}

}  // namespace

// It rolls forwards and backwards more easily than it slides aside, and turns if it is met at an end.
Vec3 WaypointTraffic::Shove(const SceneObject& object, const game::Shove& shove) {
    constexpr float Rolling = 3.2f, Sliding = 1.8f;   // m/s of a saloon
    constexpr float FastestTurn = 0.5f;               // radians a second
    constexpr float Inertia = 0.5f;                   // seconds until it is that fast
    constexpr float Creeping = 1, FromBehind = 0.7f;  // m/s; a cosine. Whoever drives brakes first, unless he can drive on
    constexpr float LeastBlow = 4, HardestBlow = 3.5f, ShareOfBlow = 0.25f;  // m/s. It is braked, so it doesn't get far
    const auto isIt = [&](const WaypointCar& each) { return &object == each.Object.Get() || object.IsBelow(*each.Object); };
    const auto car = std::ranges::find_if(cars_, isIt);
    if (car == cars_.end() || !car->IsDriving()) return Zero;
    const SceneObject& own = *car->Object;
    const Vec3 way = NormalizedSafe(Flat(shove.Way));
    const float blow = shove.Speed - car->Speed * Dot(way, own.Forward());
    const bool isCrash = shove.Speed > 0;
    if (isCrash && blow < LeastBlow) return Zero;
    if (!isCrash && car->Speed > Creeping) {
        if (Dot(way, own.Forward()) < FromBehind) car->Speed = std::max(0.0f, car->Speed - HardestBrake * shove.Seconds);
        return Zero;
    }
    const Vec3 lever = Flat(shove.Point - MiddleOf(*car));
    const float lightness = LightnessOf(car->Shape), share = isCrash ? 1 : std::min(shove.Seconds / Inertia, 1.0f);
    const Vec3 rolled = own.Forward() * (Dot(way, own.Forward()) * Rolling) + own.Right() * (Dot(way, own.Right()) * Sliding);
    const Vec3 wanted = (isCrash ? way * std::min(blow * ShareOfBlow, HardestBlow) : rolled) * lightness;
    const float turn = Cross(lever, wanted).y / (car->Shape.Length * car->Shape.Length / 6);  // half of what a rod would
    if (!car->IsAstray) {
        const Detour::Pose pose{own.Position() + own.Forward() * car->Shape.BackAxle, own.Forward()};
        car->Round = Detour{.Poses = {pose, pose}, .Taken = 2};
        car->IsAstray = true;
        car->Speed = car->Aside = car->Turned = car->Spin = car->HeldUp = 0;
        car->Slide = Zero;
    }
    car->Slide += (wanted - car->Slide) * share;
    car->Spin += (std::clamp(turn, -FastestTurn, FastestTurn) - car->Spin) * share;
    car->SinceShove = 0;
    return car->Slide + Cross(Up * car->Spin, lever);
}

Vec3 ShoveTraffic(const SceneObject& car, const Shove& shove) {
    WaypointTraffic* traffic = car.GetInParents<WaypointTraffic>();
    return traffic ? traffic->Shove(car, shove) : Zero;
}

Vec3 WaypointTraffic::MiddleOf(const WaypointCar& car) {
    return car.Object->Position() + car.Object->Forward() * (car.Shape.Front - car.Shape.Length / 2);
}

// Where something else stands in its way it makes room to the side, rather at the kerb.
void WaypointTraffic::Slide(WaypointCar& car, float seconds) {
    constexpr float Pushed = 0.1f, Grip = 5;  // seconds; m/s²
    car.SinceShove += seconds;
    if (car.SinceShove > Pushed) {
        const float speed = Length(car.Slide), left = std::max(0.0f, speed - Grip * seconds);
        car.Slide = speed > 0 ? car.Slide * (left / speed) : Zero;
        car.Spin *= speed > 0 ? left / speed : 0;
    }
    if (car.Slide == Zero) return;
    const Detour::Pose before = car.Round->Poses.front();
    const size_t touched = CountTouched(car, before);
    const Vec3 aside = Cross(Up, before.Way) * Length(car.Slide);
    for (const Vec3& way : {car.Slide, aside, -aside}) {
        Detour::Pose pose = before;
        const Vec3 toMiddle = pose.Way * (car.Shape.Front - car.Shape.Length / 2 - car.Shape.BackAxle);
        const Quat turn = AngleAxis(car.Spin * seconds * RadiansToDegrees, Up);
        pose.BackAxle += toMiddle + way * seconds - turn * toMiddle;
        pose.Way = turn * pose.Way;
        if (CountTouched(car, pose) > touched) continue;
        car.Round->Poses = {pose, pose};
        car.Front += Dot(way, WayOnLane(car, 0)) * seconds;
        return;
    }
    car.Slide = Zero;
    car.Spin = 0;
}

}  // namespace game
