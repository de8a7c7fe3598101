/*
 * Plays whole chases with simulated input and reports how they end for different kinds of player.
 * Each frame, `Escape` lets go of the movement keys, chooses new input from where the player and
 * the police cars are, and then advances the city by one frame. `HowChasesEnd` repeats that until
 * the player has won, has no health left or has run out of time. The choices depend on a seed,
 * which also goes into the plan of the city.
 */
#include "bench/city/player/PadPlayer.h"
#include "city/graph/Components.h"
#include "city/graph/PathGraph.h"
#include "city/npc/ChaserController.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/player/PlayerSpawnDataConfig.h"
#include "city/run/CityRun.h"
#include "city/utility/CameraExtension.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/base/Screen.h"
#include "engine/base/Workers.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/ui/OnScreen.h"

#include <benchmark/benchmark.h>

namespace city {
namespace {

// Somebody whom police cars are after.
struct Fugitive {
    std::string_view Name;
    bool SitsInCar = false;
    bool Drives = false;
    bool Shoots = false;
    bool Runs = false;    // from the nearest police car
    bool HoldsW = false;  // and never steers
    StartCar Car = StartCar::Saloon;
    int Band = 1;             // people, with the player
    bool HasChosen = true;    // the tommy gun; else what the scene puts into his hand
    float SecondsToLook = 1;  // at the next target
    float Error = 0.8f;       // metres that the pointer is off, on average
    bool HasPad = false;      // and holds its trigger. Whoever `Shoots` also points at police cars, by the left stick
};
// The index here is the argument of the benchmark, so an entry put in the middle shifts the
// numbers of those after it. `Escape` keeps a reference to its entry, which the static array keeps
// valid.
constexpr Fugitive Fugitives[] = {
    {.Name = "stands still"},
    {.Name = "stays in the car", .SitsInCar = true},
    {.Name = "runs", .Runs = true},
    {.Name = "beginner, shoots", .Shoots = true, .HasChosen = false},
    {.Name = "clumsy, shoots", .Shoots = true},
    {.Name = "shoots", .Shoots = true, .SecondsToLook = 0.6f, .Error = 0.3f},
    {.Name = "runs and shoots", .Shoots = true, .Runs = true, .SecondsToLook = 0.6f, .Error = 0.3f},
    {.Name = "drives", .SitsInCar = true, .Drives = true},
    {.Name = "drives and shoots", .SitsInCar = true, .Drives = true, .Shoots = true},
    {.Name = "runs straight on", .HoldsW = true},
    {.Name = "drives straight on", .SitsInCar = true, .HoldsW = true},
    {.Name = "drives a lorry", .SitsInCar = true, .Drives = true, .Car = StartCar::Lorry},
    {.Name = "stands still with a band", .Band = 4},
    {.Name = "pad, holds the trigger", .HasPad = true},
    {.Name = "pad, shoots", .Shoots = true, .SecondsToLook = 0.6f, .Error = 0.3f, .HasPad = true},
    {.Name = "pad, runs and shoots", .Shoots = true, .Runs = true, .SecondsToLook = 0.6f, .Error = 0.3f, .HasPad = true}};

// One chase from start to end. It holds the city and the player's intentions, which last over
// several frames: the target, the error in aiming and the route.
class Escape {
public:
    Escape(const Fugitive& fugitive, int seed)
        : fugitive_(fugitive), random_(static_cast<uint32_t>(seed)), city_("Scenes/CityChase", [&](CityPlan& plan) {
              // Runs while the city is being constructed, before `Start`, so the choices are in
              // place when the player spawns. All three fields of the start data are written for
              // each fugitive, so none is left as another chase set it.
              plan.Seed = seed;
              auto& start = *Assets::Load<PlayerSpawnDataConfig>("City/Chase/NewPlayer");
              start.currentSpawnPlayerType = fugitive.SitsInCar ? SpawnPlayerType::Car : SpawnPlayerType::Npc;
              start.selectedCarModel = fugitive.Car;
              start.bandSize = fugitive.Band;
          }) {
        // Drops the session of an earlier chase before this city starts its own.
        PlayerSession::Forget();
        Screen::SetSize({1280, 720});
        city_.Start();
        // Has to follow `Start`, since `You` looks for the session in the running stage.
        if (fugitive.HasChosen) PlayerSession::TryToSelectWeapon(You(), WeaponType::TommyGun);
        (*ChaserController::OnStartShooting)();
    }
    // The body runs before the members are destroyed, so the keys are released while `asPlayer_`
    // is still in force.
    ~Escape() { LetGo(); }

    const CharacterSessionData& You() {
        return *city_.Stage().FindFirst<PlayerSession>()->CurrentSessionData().CurrentSelectedPlayer();
    }
    // A player without a body counts as 0, and negative health is raised to 0. The end of a chase
    // relies on this, as it compares with exactly 0.
    int Health() { return You().WorldNpcRef ? std::max(You().WorldNpcRef->CurrentHealth(), 0) : 0; }
    // No cars left means a win only once the chase has begun; before that, a count of 0 says
    // nothing.
    bool HasWon() { return Police().HasBegun() && Police().CarsLeft() == 0; }
    int CarsLeft() { return Police().CarsLeft(); }
    // Movement keys last for one frame: they are released here and pressed again if still wanted.
    // Without an actor nothing is pressed, but the city and the clock go on, so the time limit
    // still ends the chase.
    void Frame() {
        LetGo();
        if (SceneObject* self = city_.Stage().FindFirst<PlayerActorTracker>()->Actor()) {
            const bool isDriving = self->Get<PlayerActor>()->actorType == PlayerActorType::Car;
            if (isDriving && fugitive_.Drives) Drive(*self);
            else if (fugitive_.Runs && !fugitive_.HasPad) Run(self->Position());
            if (fugitive_.HoldsW) Input::Current().Press(Key::W);
            // A pad takes precedence over the mouse, and its trigger is held even by those who
            // don't aim.
            if (fugitive_.HasPad) ShootByPad(self->Position());
            else if (fugitive_.Shoots) Shoot(self->Position());
        }
        city_.Frame();
        Seconds += 1 / 60.0;
    }
    double Seconds = 0;

private:
    ChaserController& Police() { return *city_.Stage().FindFirst<ChaserController>(); }
    static void LetGo() {
        for (const Key key : {Key::W, Key::A, Key::S, Key::D}) Input::Current().Release(key);
    }

    // The nearest one that still drives.
    const SceneObject* PoliceCar(const Vec3& from, bool mustBeSeen) {
        const SceneObject* nearest = nullptr;
        for (const auto& car : Police().Cars()) {
            // The reference may be empty and a wreck may still be listed, so both are checked
            // before the distance.
            if (!car || !car->Owner().Get<IHealth>()->IsAlive()) continue;
            const SceneObject& object = car->Owner();
            const Vec3 pixel = city_.Camera().ToScreen(object.Position() + Up);
            // Seen means within the camera's view and not covered by an element of the interface
            // at that pixel. The point tested there is a metre above the car's position.
            const bool isSeen = CameraExtension::InViewOfCamera(city_.Camera().View(), object.Position()) &&
                                !ui::ElementAt(Vec2(pixel.x, pixel.y));
            if (mustBeSeen && !isSeen) continue;
            if (!nearest || Distance(object.Position(), from) < Distance(nearest->Position(), from)) nearest = &object;
        }
        return nearest;
    }

    void Run(const Vec3& here) {
        const SceneObject* police = PoliceCar(here, /*mustBeSeen=*/false);
        if (!police) return;
        // The direction from the police car to the player, turned back by the camera's yaw,
        // because the keys move him relative to the picture: z is then up the screen and x to the
        // right.
        const Vec3 away =
            Conjugate(AngleAxis(city_.Camera().Owner().EulerAngles().y, Up)) * Normalized(Flat(here - police->Position()));
        Input& input = Input::Current();
        // The direction has length 1, so 0.4 gives eight ways to run. (0.3, 0.95) presses W alone;
        // (0.7, 0.7) presses W and D.
        if (std::abs(away.z) > 0.4f) input.Press(away.z > 0 ? Key::W : Key::S);
        if (std::abs(away.x) > 0.4f) input.Press(away.x > 0 ? Key::D : Key::A);
    }

    // Stands for reaction time. Target and error are chosen together and then kept for
    // `SecondsToLook`, even if a nearer car turns up meanwhile. The target is empty when no car is
    // in sight.
    void Look(const Vec3& here) {
        if (Seconds < nextLook_) return;
        nextLook_ = Seconds + fugitive_.SecondsToLook;
        target_ = PoliceCar(here, /*mustBeSeen=*/true);
        // A random direction and a length from 0 to twice `Error`, which averages `Error`: 0.8
        // gives misses of up to 1.6 m.
        off_ = AngleAxis(random_.NextFloat(0, 360), Up) * Forward * (fugitive_.Error * random_.NextFloat(0, 2));
    }

    // Points at the nearest car until the crosshair has caught that, and then stands or runs from it.
    void ShootByPad(const Vec3& here) {
        Input& input = Input::Current();
        input.Press(PadButton::RightTrigger);
        if (!fugitive_.Shoots) return;
        Look(here);
        // With no target in sight he walks towards the camera, which brings more into the picture.
        if (!target_) return input.Tilt(PadStick::Left, {0, -1});
        const Vec3 way = target_->Position() + off_ - here;
        // The stick both aims and walks. It points at the car until that is caught; then it points
        // away for a runner and returns to the middle for the others.
        WalkByPad(city_.Camera(), !HasCaught(city_.Entities(), way) ? way : fugitive_.Runs ? -way : Zero);
    }

    void Shoot(const Vec3& here) {
        Input& input = Input::Current();
        Look(here);
        // Whoever is out of the picture comes into it when he walks.
        if (!target_ && !fugitive_.SitsInCar && !fugitive_.Runs) input.Press(Key::S);
        // The first frame with a new target only releases the button. When the target changes from
        // A to B, `exchange` returns A, which differs, so nothing is pressed; in the next frame it
        // returns B, and the pointer is placed and the button pressed.
        if (!target_ || !target_->Get<IHealth>()->IsAlive() || std::exchange(pressedFor_, target_) != target_)
            return input.Release(MouseButton::Left);
        const Vec3 pixel = city_.Camera().ToScreen(target_->Position() + Up + off_);
        input.PlaceMouse(Vec2(pixel.x, pixel.y));
        input.Press(MouseButton::Left);
    }

    // As fast as bends allow, along the lanes and past whoever stands there. Who is stuck backs up.
    void Drive(const SceneObject& car) {
        constexpr float Impatience = 1, BackingUp = 1.5f, Overtaking = 3.4f;
        const PathGraph& graph = city_.Entities().Single<PathGraph>();
        const Vec3 here = Flat(car.Position());
        // Less than a centimetre in a frame, or 0.6 m/s, counts as standing. Speed is taken from
        // the same two places, so `lastPlace_` may be overwritten only after both lines.
        stuckFor_ = Distance(here, lastPlace_) < 0.01f ? stuckFor_ + 1 / 60.0f : 0;
        const float speed = Distance(here, lastPlace_) * 60;
        lastPlace_ = here;
        if (stuckFor_ > Impatience) backsUpUntil_ = Seconds + BackingUp, stuckFor_ = 0;
        // Starts a new route at the first frame, and when the car is more than 12 m off the path
        // it should be on. From here on `way_` is never empty, which `Ahead` needs.
        if (way_.empty() || Distance(Flat(graph.GetClosestPoint(way_[0], here)), here) > 12) way_ = {NearestPath(graph, car)};
        // Moves on to the next path a metre before the end of this one. The last path is kept, so
        // that `way_[0]` exists.
        if (way_.size() > 1 && graph.GetDistanceToEnd(way_[0], here) < 1) way_.erase(way_.begin());
        // Both distances grow with speed: at 10 m/s he steers for a point 10 m ahead and looks for
        // bends 23 m ahead.
        const PositionOnRoad near = Ahead(graph, here, 6 + speed * 0.4f), far = Ahead(graph, here, 10 + speed * 1.3f);
        // The ray starts in front of the car's middle, so that it need not pass through the car
        // itself. `aside` points to the right of the lane.
        const Vec3 chest = car.Position() + Up * 0.8f + car.Forward() * 2.6f, aside = Cross(Up, near.Direction) * Overtaking;
        const auto isFree = [&](const Vec3& place) {
            return !CastLine(chest, Flat(place) + Up * 0.8f + near.Direction * 8.0f, {.Triggers = false});
        };
        Vec3 aim = near.Position;
        // His own lane comes first, then the left of it, then the right. If all are blocked he
        // keeps to the lane, and the check for being stuck takes over.
        if (!isFree(aim)) aim = isFree(near.Position - aside) ? near.Position - aside : isFree(aim + aside) ? aim + aside : aim;
        const Vec3 beside = car.ToLocal(aim);
        const float angle = std::atan2(beside.x, beside.z) * RadiansToDegrees;
        Input& input = Input::Current();
        // A dot product of 0.85 is about 32 degrees between the car and the road ahead. In such a
        // bend he brakes above 9 m/s, accelerates below 7 and rolls in between.
        const bool backsUp = Seconds < backsUpUntil_, bends = Dot(car.Forward(), far.Direction) < 0.85f;
        if (backsUp || (bends && speed > 9)) input.Press(Key::S);
        else if (!bends || speed < 7) input.Press(Key::W);
        // Within 3 degrees he does not steer, which avoids swerving from side to side. In reverse
        // the keys swap: an aim 20 degrees to the right takes D forwards and A backwards.
        if (std::abs(angle) > 3) input.Press((angle > 0) != backsUp ? Key::D : Key::A);
    }
    // Turns metres ahead of the car into metres from the start of the first path, then walks along
    // the route. With 20 m left of a 50 m path, 40 m ahead is 30 + 40 = 70, which is 20 m into the
    // next path.
    PositionOnRoad Ahead(const PathGraph& graph, const Vec3& here, float metres) {
        metres += graph.GetPathData(way_[0]).PathLength - graph.GetDistanceToEnd(way_[0], here);
        for (size_t at = 0;; ++at) {
            const float length = graph.GetPathData(way_[at]).PathLength;
            const auto next = graph.GetConnectedPaths(way_[at]);
            // A path that leads nowhere ends the search, even if metres are left over.
            if (metres < length || next.empty()) return graph.GetPositionOnRoad(way_[at], metres);
            metres -= length;
            // A turning is chosen only where the route ends and is then kept, so the near and the
            // far point, and later frames, follow the same one.
            if (at + 1 == way_.size())
                way_.push_back(next[static_cast<size_t>(random_.NextInt(0, static_cast<int>(next.size())))]);
        }
    }
    static int NearestPath(const PathGraph& graph, const SceneObject& car) {
        int nearest = 0;
        float least = INFINITY;
        for (int path = 0; path < graph.Count(); ++path) {
            const Vec3 point = graph.GetClosestPoint(path, car.Position());
            const Vec3 way = graph.GetEndPosition(path) - graph.GetStartPosition(path);
            // Paths against the car's direction cost 10 m extra: an oncoming lane 1 m away counts
            // as 11 and loses to a lane 3 m away that goes his way. Paths without a continuation
            // are left out.
            const float distance = Distance(point, car.Position()) + (Dot(way, car.Forward()) < 0 ? 10.0f : 0.0f);
            if (distance < least && !graph.GetConnectedPaths(path).empty()) least = distance, nearest = path;
        }
        return nearest;
    }

    // The peer and its scope are declared before the city, so they are in force when it is built
    // and are destroyed after it.
    Peer peer_{"player"};
    Peer::Scope asPlayer_{peer_};
    const Fugitive& fugitive_;
    RandomGenerator random_;
    CityRun city_;
    Ref<const SceneObject> target_, pressedFor_;
    Vec3 off_{0, 0, 0}, lastPlace_{0, 0, 0};
    double nextLook_ = 0, backsUpUntil_ = 0;
    float stuckFor_ = 0;
    std::vector<int> way_;  // paths, from the one under the wheels on
};

// Who gets away from the police cars, how long that takes, and what health is left. Argument: one of `Fugitives`.
void HowChasesEnd(benchmark::State& state) {
    constexpr double Longest = 240;
    Workers::Shared().SetCount(1);
    const Fugitive& fugitive = Fugitives[state.range(0)];
    state.SetLabel(std::string(fugitive.Name));
    int chases = 0, won = 0, lost = 0;
    double seconds = 0, health = 0, left = 0;
    for (auto _ : state) {
        // Seeds run from 1 to 12 for each fugitive, so all of them are compared on the same set.
        Escape escape(fugitive, ++chases);
        while (!escape.HasWon() && escape.Health() > 0 && escape.Seconds < Longest) escape.Frame();
        // A chase that reaches the time limit is neither won nor lost, so the two shares need not
        // add up to 1.
        won += escape.HasWon() && escape.Health() > 0;
        lost += escape.Health() == 0;
        health += escape.Health();
        left += escape.CarsLeft();
        seconds += escape.Seconds;
    }
    state.counters["won"] = static_cast<double>(won) / chases;
    state.counters["lost"] = static_cast<double>(lost) / chases;
    state.counters["seconds"] = seconds / chases;
    state.counters["health left"] = health / chases;
    state.counters["cars left"] = left / chases;
}
// `DenseRange` includes its upper end, hence the -1.
BENCHMARK(HowChasesEnd)->DenseRange(0, std::size(Fugitives) - 1)->Iterations(12)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
