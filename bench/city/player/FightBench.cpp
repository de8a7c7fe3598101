/*
 * Measures what shooting costs and how fights turn out. The first two benchmarks run a quiet world
 * and a busy one by turns, time single frames of each, and report the difference of the medians.
 * The third plays whole fights: a row of Fighters describes somebody's habits, and Fight turns
 * these into held keys, pointer or pad input before it steps the city by a frame, until one side
 * has fallen or the time is up. Seeds are fixed, so that each kind of fighter meets the same
 * series of cities.
 */
#include "bench/city/player/PadPlayer.h"
#include "city/core/EntityPools.h"
#include "city/core/Health.h"
#include "city/npc/BulletEntities.h"
#include "city/npc/CarSlots.h"
#include "city/npc/NpcEntityFactories.h"
#include "city/pedestrians/Configs.h"
#include "city/player/PlayerActor.h"
#include "city/player/PlayerSession.h"
#include "city/run/CityRun.h"
#include "city/utility/CameraExtension.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/base/Screen.h"
#include "engine/base/Workers.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/input/Input.h"
#include "engine/navigation/Navigation.h"
#include "engine/render/SceneCamera.h"
#include "engine/ui/OnScreen.h"

#include <benchmark/benchmark.h>

#include <chrono>

namespace city {

// The names are enough, since CreateSystem takes them as template arguments and nothing here looks
// inside. They have to stand outside the unnamed namespace below, where they would declare other
// types.
struct BulletHashMapSystem;
struct BulletLifeTimeSystem;
struct BulletMovementSystem;
struct NpcBulletCollisionSystem;
struct NpcHashMapSystem;
struct TrafficBulletCollisionSystem;

namespace {

double Milliseconds(const std::function<void()>& run) {
    const auto before = std::chrono::steady_clock::now();
    run();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - before).count();
}
// Sorts the caller's own vector. Of an even number it takes the upper of the middle two: of 500
// times, the one at index 250. No times give 0.
double MedianOf(std::vector<double>& times) {
    std::ranges::sort(times);
    return times.empty() ? 0 : times[times.size() / 2];
}

// 20,000 cars and as many people at rest on 4 km². Whatever a bullet strikes, another one takes its place.
struct Crowd {
    static constexpr float Side = 2000;

    // Without bullets their systems are not created either, so the difference between two crowds
    // holds the cost of the systems as well as that of the bullets.
    explicit Crowd(int bullets) : Bullets(bullets) {
        World.CreateSystem<NpcHashMapSystem>();
        if (bullets > 0) {
            World.CreateSystem<BulletHashMapSystem>();
            World.CreateSystem<BulletMovementSystem>();
            World.CreateSystem<BulletLifeTimeSystem>();
            World.CreateSystem<TrafficBulletCollisionSystem>();
            World.CreateSystem<NpcBulletCollisionSystem>();
        }
        Entities.Create(NpcCommonConfigReference{MakeRecord(NpcCommonConfig())});
        for (int i = 0; i < 20000; ++i) {
            const LocalTransform car = Somewhere(), person = Somewhere();
            // A bullet takes 1 from a health of about a billion, so nobody dies, and the crowd is
            // as large in the last frame as in the first.
            Entities.Create(CarTag(), CarModelComponent(), BoundsComponent{.Size{1.8f, 1.5f, 4.5f}}, HealthComponent(1 << 30),
                            FactionTypeComponent{FactionType::City}, car, LocalToWorld{car.Position, car.Rotation},
                            VelocityComponent());
            Entities.Create(NpcTypeComponent(), CircleColliderComponent{0.3f}, HealthComponent(1 << 30), AliveTag(),
                            FactionTypeComponent{FactionType::City}, person, LocalToWorld{person.Position, person.Rotation});
        }
    }
    LocalTransform Somewhere() {
        return {{random_.NextFloat(0, Side), 0, random_.NextFloat(0, Side)}, AngleAxis(random_.NextFloat(0, 360), Up)};
    }
    // Tops up to the wanted number: with 970 of 1,000 in flight it adds 30, and the first call
    // makes them all. At 60 m/s for 0.6 seconds a bullet that strikes nothing flies 36 metres.
    void Refill() {
        for (int missing = Bullets - Flying.Count(); missing > 0; --missing) {
            LocalTransform at = Somewhere();
            at.Position.y = 1.4f;
            const Entity bullet = Entities.Create(BulletComponent{FactionType::Player},
                                                  BulletStatsComponent{.FlySpeed = 60, .LifeTime = 0.6f, .Damage = 1},
                                                  BulletWayComponent{at.Position, at.Position}, at, LocalToWorld{at.Position});
            PoolEntityUtils::AddPoolComponents(Entities, bullet);
        }
    }

    // The order of these members matters: Entities refers into World, and Flying is built from
    // Entities.
    engine::World World;
    EntityManager& Entities = World.Entities();
    int Bullets;
    // Bullets with the pool's tag switched on are spent and not counted, and so Refill replaces
    // them.
    Query<On<BulletComponent>, Off<PooledEventTag>> Flying{Entities};

private:
    // The seed is the same in each crowd and the draws come in the same order, so both worlds have
    // their cars and people in the same places.
    RandomGenerator random_{1};
};

// What 1,000 bullets add to a frame. The two worlds take turns. Argument: threads.
void AThousandBullets(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    Crowd calm(0), shot(1000);
    std::vector<double> without, with;
    for (auto _ : state) {
        // New bullets are made outside the timed calls, so their creation is not part of the added
        // time. The benchmark's own time does include it, and both frames too, so the counter is
        // the figure to read.
        shot.Refill();
        // Both worlds are timed in each iteration, so a machine that slows down or speeds up on
        // the way affects the two medians alike.
        without.push_back(Milliseconds([&] { calm.World.Frame(1 / 60.0f); }));
        with.push_back(Milliseconds([&] { shot.World.Frame(1 / 60.0f); }));
    }
    state.counters["added ms"] = MedianOf(with) - MedianOf(without);
}
BENCHMARK(AThousandBullets)->Arg(8)->Arg(1)->Iterations(500)->Unit(benchmark::kMillisecond);

// The player and the factory are used without a check, so the stage must already have both; the
// caller starts the city first.
void AddOfficers(Stage& stage) {
    const Vec3 player = stage.FindFirst<PlayerActorTracker>()->Actor()->Position();
    for (int i = 0; i < 200; ++i) {
        // Steps of 40 degrees give nine directions, and each round stands 0.18 metres further out
        // than the last. The first officer is 2 metres from the player, the last 5.98.
        const Vec3 place = player + AngleAxis(static_cast<float>(i) * 40, Up) * Forward * (2 + static_cast<float>(i) * 0.02f);
        SceneObject& object = *stage.FindFirst<PoliceNpcFactory>()->Get("PoliceMan", place, Identity);
        auto& officer = *object.Get<EnemyNpcBehaviourEntity>();
        officer.Initialize(place, /*localSpawnIndex=*/-1);
        officer.SetInCombat(true);
    }
}

// What 200 officers who shoot at a player that does not die add to a frame, beside the same city without them. They stand
// around the player, so all of them fire.
void TwoHundredFighters(benchmark::State& state) {
    Workers::Shared().SetCount(static_cast<int>(state.range(0)));
    // Each city has a peer of its own, and whatever touches a city, from its creation to its
    // reset, does so under the Scope of that peer.
    std::array<Peer, 2> peers{Peer("calm"), Peer("fight")};
    std::array<std::optional<CityRun>, 2> cities;
    std::array<std::vector<double>, 2> frames;
    for (const bool fights : {false, true}) {
        const Peer::Scope as(peers[fights]);
        CityRun& city = cities[fights].emplace("Scenes/CityOnFoot", [](CityPlan& plan) {
            // Assigns only the CityValues part of the plan. Fields of it that are not named here
            // go back to their defaults, and the rest of the plan stays as it was.
            static_cast<CityValues&>(plan) = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 0};
        });
        city.Start();
        if (fights) AddOfficers(city.Stage());
        // This comes after the officers have been added, so that it covers them as well as the
        // player. Nobody falls, and the load stays even through all the timed frames.
        for (auto* one : city.Stage().FindAll<NpcBehaviourEntity>()) one->EntityHealth()->Initialize(1 << 30);
        // The fight has 15 seconds to get going before anything is timed, and the calm city gets
        // the same.
        city.Run(15);
    }
    for (auto _ : state) {
        for (const bool fights : {false, true}) {
            const Peer::Scope as(peers[fights]);
            frames[fights].push_back(Milliseconds([&] { cities[fights]->Frame(); }));
        }
    }
    state.counters["added ms"] = MedianOf(frames[true]) - MedianOf(frames[false]);
    for (const bool fights : {false, true}) {
        const Peer::Scope as(peers[fights]);
        if (fights) state.counters["bullets"] = Query<On<BulletComponent>>(cities[fights]->Entities()).Count();
        // Reset here, while the Scope is still in force, and not left to the end of the function,
        // where it would no longer be.
        cities[fights].reset();
    }
}
BENCHMARK(TwoHundredFighters)->Arg(8)->Arg(1)->Iterations(500)->Unit(benchmark::kMillisecond);

// Somebody at the mouse and the keys. Every so often it looks for the nearest officer on the screen, and keeps the pointer on
// that one, more or less.
struct Fighter {
    std::string_view Name;
    // Zero means never: such a fighter picks no target. With a mouse he then does not shoot at
    // all, while with a pad he fires wherever he happens to face.
    float SecondsToLook = 0;
    float Error = 0;     // metres that the pointer is off, on average
    bool Moves = false;  // to and fro, whoever shoots
    bool InCar = false;
    double SecondsToDrive = 0;  // straight on, before anything else
    bool RunsThemDown = false;  // or tries to, at full throttle
    double SecondsToFlee = 0;   // from the nearest officer, before each time that it turns and shoots
    double SecondsToShoot = 5;
    int Band = 4;         // people, with the player
    bool HasPad = false;  // and always holds what shoots. Whoever looks also tilts the left stick towards his target
};
// The position in this table is the argument of HowFightsEnd, so a row put in between shifts the
// numbers of those after it. The fields must be named in the order in which Fighter declares them.
constexpr Fighter Fighters[] = {
    {.Name = "does nothing"},
    {.Name = "only runs", .Moves = true},
    {.Name = "very clumsy", .SecondsToLook = 1.5f, .Error = 1.2f},
    {.Name = "very clumsy, moves", .SecondsToLook = 1.5f, .Error = 1.2f, .Moves = true},
    {.Name = "clumsy", .SecondsToLook = 1, .Error = 0.8f},
    {.Name = "clumsy, moves", .SecondsToLook = 1, .Error = 0.8f, .Moves = true},
    {.Name = "average", .SecondsToLook = 0.6f, .Error = 0.3f},
    {.Name = "skilled", .SecondsToLook = 0.35f, .Error = 0.15f},
    {.Name = "sits in a car", .InCar = true},
    {.Name = "drives, then sits", .InCar = true, .SecondsToDrive = 10},
    {.Name = "very clumsy, in a car", .SecondsToLook = 1.5f, .Error = 1.2f, .InCar = true},
    {.Name = "average, in a car", .SecondsToLook = 0.6f, .Error = 0.3f, .InCar = true},
    {.Name = "runs them down", .InCar = true, .RunsThemDown = true},
    {.Name = "runs away, alone", .SecondsToFlee = 1000, .Band = 1},
    {.Name = "clumsy, alone", .SecondsToLook = 1, .Error = 0.8f, .Band = 1},
    {.Name = "average, alone", .SecondsToLook = 0.6f, .Error = 0.3f, .Band = 1},
    {.Name = "the same, by turns runs", .SecondsToLook = 0.6f, .Error = 0.3f, .SecondsToFlee = 5, .Band = 1},
    {.Name = "pad, holds the trigger", .HasPad = true},
    {.Name = "pad, clumsy", .SecondsToLook = 1, .Error = 0.8f, .HasPad = true},
    {.Name = "pad, average, moves", .SecondsToLook = 0.6f, .Error = 0.3f, .Moves = true, .HasPad = true},
    {.Name = "pad, holds the trigger, alone", .Band = 1, .HasPad = true},
    {.Name = "pad, average, moves, alone", .SecondsToLook = 0.6f, .Error = 0.3f, .Moves = true, .Band = 1, .HasPad = true},
    {.Name = "pad, holds the trigger, in a car", .InCar = true, .HasPad = true},
    {.Name = "pad, average, in a car", .SecondsToLook = 0.6f, .Error = 0.3f, .InCar = true, .HasPad = true}};

class Fight {
public:
    Fight(const Fighter& fighter, int seed)
        : fighter_(fighter), random_(static_cast<uint32_t>(seed)), city_("Scenes/CityFight", [&, seed](CityPlan& plan) {
              // The band is described by a loaded asset, not by the plan, so each fight sets both
              // of these fields anew. The seed goes to the city and to the fighter's aim alike.
              auto& start = *Assets::Load<PlayerSpawnDataConfig>("City/Fight/Band");
              start.currentSpawnPlayerType = fighter.InCar ? SpawnPlayerType::Car : SpawnPlayerType::Npc;
              start.bandSize = fighter.Band;
              static_cast<CityValues&>(plan) = {.Roads = {.Columns = 3, .Rows = 3}, .Cars = 10, .People = 40, .Seed = seed};
          }) {
        PlayerSession::Forget();
        Screen::SetSize({1280, 720});
        city_.Start();
    }

    // Looked up afresh on each call, so that the others follow when another of the band is
    // selected.
    const CharacterSessionData& You() {
        return *city_.Stage().FindFirst<PlayerSession>()->CurrentSessionData().CurrentSelectedPlayer();
    }
    // Cut off at zero, so that IsOver and the count of lost fights can compare with 0 even after a
    // blow that took more than was left.
    int Health() { return std::max(You().WorldNpcRef->CurrentHealth(), 0); }
    int OfficersLeft() {
        return static_cast<int>(std::ranges::count_if(Officers(), [](const auto* officer) { return officer->IsAlive(); }));
    }
    bool IsOver() { return Health() == 0 || OfficersLeft() == 0; }
    // All input is set before the city takes its step. Look comes before PlayByPad, which needs
    // the target it picks, and rests during flight. With a pad, PlayByPad does the stepping aside,
    // so Move is left out.
    void Frame() {
        if (fighter_.Moves && !fighter_.HasPad) Move();
        if (fighter_.SecondsToDrive > 0) Drive();
        if (fighter_.RunsThemDown) RunDown();
        if (fighter_.SecondsToFlee > 0) Flee();
        if (!Flees()) Look();
        if (fighter_.HasPad) PlayByPad();
        city_.Frame();
        Seconds += 1 / 60.0;
    }
    double Seconds = 0;

private:
    std::vector<EnemyNpcBehaviourEntity*> Officers() { return city_.Stage().FindAll<EnemyNpcBehaviourEntity>(); }

    void Move() {
        constexpr double SecondsEachWay = 1.5;
        // A is held for the first 1.5 seconds of every 3 and D for the rest, so he is never
        // without a key down.
        const bool turns = std::fmod(Seconds, 2 * SecondsEachWay) < SecondsEachWay;
        Input::Current().Press(turns ? Key::A : Key::D);
        Input::Current().Release(turns ? Key::D : Key::A);
    }
    void Drive() {
        constexpr double SecondsToBrake = 1;
        // With 10 seconds to drive, W is held until 10, Space from 10 to 11, and after that
        // neither.
        const bool drives = Seconds < fighter_.SecondsToDrive;
        const bool brakes = !drives && Seconds < fighter_.SecondsToDrive + SecondsToBrake;
        for (const auto& [key, isHeld] : {std::pair(Key::W, drives), std::pair(Key::Space, brakes)}) {
            if (isHeld) Input::Current().Press(key);
            else Input::Current().Release(key);
        }
    }
    // With 5 seconds to flee and 5 to shoot, second 12 is 2 into its round and he runs, while at
    // 17 he shoots. Zero seconds to flee give false at all times.
    bool Flees() const { return std::fmod(Seconds, fighter_.SecondsToFlee + fighter_.SecondsToShoot) < fighter_.SecondsToFlee; }
    void Flee() {
        constexpr double SecondsBetweenTurns = 0.5;
        // Look is skipped during flight, and with it Point, so nothing else would let go of the
        // button.
        if (Flees()) Input::Current().Release(MouseButton::Left);
        if (Flees() && Seconds >= nextTurn_) flight_ = WayOut(), nextTurn_ = Seconds + SecondsBetweenTurns;
        const Quat view = AngleAxis(city_.Camera().Owner().EulerAngles().y, Up);
        // The keys work relative to the camera, so the way is turned into its frame. If the camera
        // looks straight along it, away is (0, 0, 1) and only W is held; at 45 degrees both parts
        // are about 0.7 and two keys are. Outside flight, Zero releases all four.
        const Vec3 away = Flees() ? Conjugate(view) * flight_ : Zero;
        Hold(Key::W, away.z > 0.4f);
        Hold(Key::S, away.z < -0.4f);
        Hold(Key::D, away.x > 0.4f);
        Hold(Key::A, away.x < -0.4f);
    }
    // Along the streets, to where the fewest officers are near, and better straight on than back.
    Vec3 WayOut() {
        constexpr float Ahead = 25, Near = 30, Detour = 1.15f;  // metres, and a share of the way
        const Vec3 here = You().WorldNpcRef->Owner().Position();
        Vec3 best = flight_;
        float least = INFINITY;
        // Sixteen directions are tried, each with an end 25 metres off. Without any usable one the
        // old way is kept.
        for (float angle = 0; angle < 360; angle += 22.5f) {
            const Vec3 way = AngleAxis(angle, Up) * Forward, end = here + way * Ahead;
            const NavPath path = Navigation::Plan(here, end);
            if (path.Status != NavPathStatus::Complete || Distance(Flat(path.Corners.back()), Flat(end)) > 1) continue;
            // Straight on starts at -1 and straight back at 1, so turning round has to save as
            // much as two officers standing right at the end. On the first call flight_ is zero
            // and favours no direction.
            float length = 0, danger = -Dot(way, flight_);
            Vec3 at = here;
            for (const Vec3& corner : path.Corners) length += Distance(std::exchange(at, corner), corner);
            // Above 28.75 metres the path is a detour around a block, and its end says little
            // about the way there.
            if (length > Ahead * Detour) continue;
            // An officer at the end itself adds 1, one 15 metres from it 0.5, and one at 30 metres
            // or more nothing.
            for (const EnemyNpcBehaviourEntity* officer : Officers())
                if (officer->IsAlive()) danger += std::max(0.0f, 1 - Distance(officer->Owner().Position(), end) / Near);
            if (danger < least) least = danger, best = Normalized(Flat(path.Corners.front() - here));
        }
        return best;
    }
    // Unlike Look, this counts officers who are off the screen too. It gives null when none is
    // alive.
    const SceneObject* Nearest() {
        const Vec3 here = You().WorldNpcRef->Owner().Position();
        const SceneObject* nearest = nullptr;
        for (const EnemyNpcBehaviourEntity* officer : Officers()) {
            const SceneObject& other = officer->Owner();
            const float distance = Distance(other.Position(), here);
            if (officer->IsAlive() && (!nearest || distance < Distance(nearest->Position(), here))) nearest = &other;
        }
        return nearest;
    }
    // Steers at the nearest officer, and backs out where it is stuck.
    void RunDown() {
        constexpr double Stuck = 1.5, BackingOut = 1.5;  // seconds
        constexpr float Straight = 0.1f;
        const SceneObject& you = You().WorldNpcRef->Owner();
        const Vec3 here = you.Position();
        const SceneObject* nearest = Nearest();
        // The mark moves only when he is more than a metre from it, so rocking on the spot still
        // counts as standing.
        if (Distance(here, place_) > 1) place_ = here, placeSince_ = Seconds;
        const double stands = Seconds - placeSince_;
        // Stuck since second 10, he backs out from about 11.5 to 13. The clock is set ahead to
        // that end, so a car that still has not moved gets time to drive forward before it backs
        // again at about 14.5.
        if (stands > Stuck && Seconds > backsUntil_) backsUntil_ = Seconds + BackingOut, placeSince_ = backsUntil_;
        const bool backs = Seconds < backsUntil_;
        // In a car its own right side is what matters for steering; without one he stands in for
        // it.
        const SceneObject* car = you.GetInParents<CarSlots>() ? &you.GetInParents<CarSlots>()->Owner() : &you;
        const float side = nearest ? Dot(Normalized(Flat(nearest->Position() - here)), car->Right()) : 0;
        // Backwards the wheel works the other way round. For an officer on the right it is D when
        // driving on and A when backing, so the nose swings towards him in both cases. Below 0.1,
        // about 6 degrees, he does not steer.
        const bool turns = std::abs(side) > Straight, right = (side > 0) != backs;
        Hold(Key::W, !backs);
        Hold(Key::S, backs);
        Hold(Key::A, turns && !right);
        Hold(Key::D, turns && right);
    }
    static void Hold(Key key, bool isHeld) {
        if (isHeld) Input::Current().Press(key);
        else Input::Current().Release(key);
    }
    void Look() {
        if (fighter_.SecondsToLook == 0) return;
        const Vec3 here = You().WorldNpcRef->Owner().Position();
        EnemyNpcBehaviourEntity* nearest = nullptr;
        float least = INFINITY;
        for (EnemyNpcBehaviourEntity* officer : Officers()) {
            const Vec3 place = officer->Owner().Position();
            const float distance = Distance(place, here);
            const Vec3 pixel = city_.Camera().ToScreen(place + Up);
            // Skips the dead, those out of view, and those behind a panel, where a press would go
            // to the panel and not become a shot.
            if (!officer->IsAlive() || !CameraExtension::InViewOfCamera(city_.Camera().View(), place) ||
                ui::ElementAt(Vec2(pixel.x, pixel.y)))
                continue;
            if (distance < least) least = distance, nearest = officer;
        }
        // The choice stands until the next look, even if somebody else comes nearer or the target
        // falls, which is what makes a slow fighter slow. The pointer still follows the target in
        // each frame.
        if (Seconds >= nextLook_) {
            nextLook_ = Seconds + fighter_.SecondsToLook;
            target_ = nearest;
            // The factor runs from 0 to 2, so that the mean is Error itself: 0.8 gives between 0
            // and 1.6 metres, in any level direction, and the same offset until the next look.
            off_ = AngleAxis(random_.NextFloat(0, 360), Up) * Forward * (fighter_.Error * random_.NextFloat(0, 2));
        }
        if (!fighter_.HasPad) Point();
    }
    // Points at its target until the crosshair has caught that, and then steps to one side or the other if it moves.
    void PlayByPad() {
        Input& input = Input::Current();
        // Pressed before anything is decided, so that a fighter who never looks still fires.
        input.Press(fighter_.InCar ? PadButton::RightShoulder : PadButton::RightTrigger);
        if (fighter_.SecondsToLook == 0) return;
        if (!target_ || !target_->IsAlive()) return input.Tilt(PadStick::Left, {0, -1});  // whoever is behind comes into view
        const Vec3 way = target_->Owner().Position() + off_ - You().WorldNpcRef->Owner().Position();
        // The cross product with Up is a level direction at right angles to the target, and its
        // sign changes every 1.5 seconds.
        const Vec3 aside = fighter_.Moves ? Cross(Up, way) * (std::fmod(Seconds, 3) < 1.5 ? 1.0f : -1.0f) : Zero;
        WalkByPad(city_.Camera(), HasCaught(city_.Entities(), way) ? aside : way);
    }
    // A new target takes a new press: one that began on a panel holds that.
    void Point() {
        Input& input = Input::Current();
        // The exchange notes the new target and is unequal just once: the button is up for one
        // frame and pressed again in the next.
        if (!target_ || !target_->IsAlive() || std::exchange(pressedFor_, target_) != target_)
            return input.Release(MouseButton::Left);
        const Vec3 pixel = city_.Camera().ToScreen(target_->Owner().Position() + Up + off_);
        input.PlaceMouse(Vec2(pixel.x, pixel.y));
        input.Press(MouseButton::Left);
    }

    // These two come before the city, so the peer is in force while the city is built and, as
    // members are destroyed in reverse, until it is gone.
    Peer peer_{"player"};
    Peer::Scope asPlayer_{peer_};
    const Fighter& fighter_;
    RandomGenerator random_;
    CityRun city_;
    Ref<EnemyNpcBehaviourEntity> target_, pressedFor_;
    Vec3 off_{0, 0, 0}, flight_{0, 0, 0};  // the second: the way that it runs
    double nextLook_ = 0, nextTurn_ = 0;
    Vec3 place_{0, 0, 0};  // of who runs them down, and since when it has been there
    double placeSince_ = 0, backsUntil_ = 0;
};

// Who wins against the police on foot, how long that takes, and what health is left. Argument: one of `Fighters`.
void HowFightsEnd(benchmark::State& state) {
    constexpr double Longest = 240;
    Workers::Shared().SetCount(1);
    const Fighter& fighter = Fighters[state.range(0)];
    state.SetLabel(std::string(fighter.Name));
    int fights = 0, won = 0, lost = 0;
    double seconds = 0, health = 0, left = 0;
    for (auto _ : state) {
        // The seeds run from 1 upwards for each fighter, so all of them face the same cities and
        // differ only in their habits.
        Fight fight(fighter, ++fights);
        while (!fight.IsOver() && fight.Seconds < Longest) fight.Frame();
        // A fight that runs out of time is neither won nor lost, and one in which both sides fall
        // in the last frame is both, so the two shares need not add up to 1.
        won += fight.OfficersLeft() == 0;
        lost += fight.Health() == 0;
        health += fight.Health();
        left += fight.OfficersLeft();
        seconds += fight.Seconds;
    }
    state.counters["won"] = static_cast<double>(won) / fights;
    state.counters["lost"] = static_cast<double>(lost) / fights;
    state.counters["seconds"] = seconds / fights;
    state.counters["health left"] = health / fights;
    state.counters["officers left"] = left / fights;
}
BENCHMARK(HowFightsEnd)->DenseRange(0, std::size(Fighters) - 1)->Iterations(20)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
