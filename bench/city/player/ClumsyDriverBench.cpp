/*
 * Drives a car through the city by key presses and counts how often it ends on its side, in either
 * of two kinds of simulation. `ShortTurns` goes through a fixed grid of key patterns with one
 * driver, who is put back to the start before each. `FootDown` makes a new driver and city for
 * each trip and lets him decide by what he sees ahead. All input goes through `Press`, which knows
 * the keys that are down.
 */
#include "city/core/HybridEntity.h"
#include "city/core/PedestrianRagdoll.h"
#include "city/core/Trackers.h"
#include "city/player/GeneralSettingData.h"
#include "city/player/PlayerSession.h"
#include "city/player/PlayerSpawn.h"
#include "city/run/CityRun.h"
#include "city/vehicles/VehiclePhysics.h"
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/entities/Transforms.h"
#include "engine/input/Input.h"
#include "engine/physics/Components.h"
#include "engine/physics/Queries.h"
#include "engine/physics/RigidBody.h"

#include <benchmark/benchmark.h>

#include <set>

// Drivers who press keys as people do. They are read for their counters: at most one of them should end overturned, whatever
// they hit. The argument is 1 for the hybrid world.
namespace city {
namespace {

constexpr float Sight = 22;  // metres

class ClumsyDriver {
public:
    // The assignment replaces only the `CityValues` part of the plan; the rest stays as the scene
    // gives it. The kind of simulation is set afterwards, so the values can't undo it.
    ClumsyDriver(bool isHybrid, const CityValues& values)
        : city_("Scenes/CityByCar", [&](CityPlan& plan) {
              static_cast<CityValues&>(plan) = values;
              plan.settings->worldSimulationType = isHybrid ? WorldSimulationType::HybridScene : WorldSimulationType::Pellow;
          }) {
        Workers::Shared().SetCount(1);  // several can be run at the same time
        PlayerSession::Forget();
        city_.Start();
    }
    // Releases whatever is still down, so that no key stays pressed for the next driver.
    ~ClumsyDriver() { Press({}); }

    // The car's up axis has a y of 0.5 at a tilt of 60 degrees; anything beyond that counts as
    // overturned.
    bool LiesOnItsSide() const { return Car().Up().y < 0.5f; }

    // The keys stay down afterwards. A key that is also in the next set is held on without a gap,
    // as W is through a turn.
    void Hold(std::set<Key> keys, float seconds) {
        Press(std::move(keys));
        city_.Run(seconds);
    }

    // Back to the start, on its wheels.
    void StartAnew() {
        Press({});
        SceneObject& hull = Car();
        const SceneObject& start = *city_.Stage().FindFirst<PlayerCitySpawnController>()->carSpawnPoint;
        EntityManager& entities = city_.Entities();
        const Entity car = hull.Get<IHybridEntityRef>()->RelatedEntity();
        // With a rigid body the scene object is moved; without one the entity is, along with its
        // velocities and the state of its vehicle physics. Velocities are cleared in both cases,
        // or the car would carry the last pattern's motion into the next.
        if (auto* body = hull.Get<RigidBody>()) {
            hull.SetPositionAndRotation(start.Position(), start.Rotation());
            body->SetVelocity(Zero);
            body->SetAngularVelocity(Zero);
        } else {
            entities.Set(car, LocalTransform{.Position = start.Position(), .Rotation = start.Rotation()});
            entities.Set(car, BodyVelocity{});
            entities.Set(car, VelocityComponent{});
            VehiclePhysics::Restart(entities, car, static_cast<float>(city_.Stage().Time.Now().Elapsed));
        }
        // Half a second without keys to settle on the wheels.
        city_.Run(0.5);
    }

    // With the foot down, and backwards where that does not help.
    void DriveAbout(float seconds, RandomGenerator& random) {
        constexpr float Decision = 0.2f, Impatience = 1, BackingUp = 1.6f;  // seconds
        float stuckFor = 0;
        for (float time = 0; time < seconds;) {
            // Backing up starts after more than a second without headway and lasts 1.6 s. It
            // always resets the count, so he tries forwards next, even if he did not move.
            const bool backsUp = stuckFor > Impatience;
            const float duration = backsUp ? BackingUp : Decision;
            const Vec3 before = Car().Position();
            Hold(backsUp ? std::set{Key::S, EitherSide(random)} : KeysForTheWayAhead(random), duration);
            const float way = Distance(before, Car().Position());
            // Headway is the straight distance over one step: 0.1 m in 0.2 s, or half a metre a
            // second.
            stuckFor = backsUp || way > 0.1f ? 0 : stuckFor + duration;
            Metres += way;
            time += duration;
            CountTheFallen();
        }
    }

    float Metres = 0;
    int PeopleHit = 0;

private:
    SceneObject& Car() const { return *const_cast<CityRun&>(city_).Stage().FindFirst<PlayerActorTracker>()->Actor(); }

    // Sends only the differences: keys no longer wanted are released, new ones pressed, and those
    // in both sets left alone.
    void Press(std::set<Key> keys) {
        Input& hands = Input::Current();
        for (const Key key : held_)
            if (!keys.contains(key)) hands.Release(key);
        for (const Key key : keys)
            if (!held_.contains(key)) hands.Press(key);
        held_ = std::move(keys);
    }

    static Key EitherSide(RandomGenerator& random) { return random.NextFloat() < 0.5f ? Key::A : Key::D; }

    // Houses, posts and trees are seen. People and cars are not minded.
    float FreeWay(float degrees) const {
        const Vec3 ahead = AngleAxis(degrees, Up) * NormalizedSafe(Flat(Car().Forward()));
        // The ground is left out as well, so that a slope does not pass for a wall.
        const uint32_t standing = Layers::All & ~Layers::MaskOf({"Car", "Ground", "Character"});
        const auto hit = CastRay(Car().Position() + Up, ahead, Sight, {.Layers = standing, .Triggers = false});
        // Nothing hit gives exactly `Sight`, which is why the caller may test for a free way with
        // `>= Sight`.
        return hit ? hit->Distance : Sight;
    }

    std::set<Key> KeysForTheWayAhead(RandomGenerator& random) const {
        constexpr float Look = 25, Mistakes = 0.1f, HalfCity = 330;  // degrees, a share, metres
        // `middle` is the way to the world's origin as seen from the car: x to its right, z ahead.
        const Vec3 place = Car().Position(), middle = Conjugate(Car().Rotation()) * -place;
        const bool hasLeftTown = std::max(std::abs(place.x), std::abs(place.z)) > HalfCity;
        // Out of town he turns towards the middle until it lies within 45 degrees of straight
        // ahead, and then drives as usual.
        if (hasLeftTown && std::abs(middle.x) > middle.z) return {Key::W, middle.x < 0 ? Key::A : Key::D};
        if (random.NextFloat() < Mistakes) return {Key::W, EitherSide(random)};
        const float left = FreeWay(-Look), right = FreeWay(Look);
        if (std::min({FreeWay(0), left, right}) >= Sight) return {Key::W};
        // Turns to the side with the longer view: 8 m on the left and 22 on the right gives D.
        // Equal views also give D.
        return {Key::W, left > right ? Key::A : Key::D};
    }

    // Counts the ragdolls that were not there at the last call. The set is replaced each time, so
    // one that has gone is forgotten; the stored pointers are only compared, never followed.
    void CountTheFallen() {
        std::set<const PedestrianRagdoll*> lying;
        for (const PedestrianRagdoll* one : city_.Stage().FindAll<PedestrianRagdoll>()) {
            PeopleHit += !lying_.contains(one);
            lying.insert(one);
        }
        lying_ = std::move(lying);
    }

    CityRun city_;
    std::set<Key> held_;
    std::set<const PedestrianRagdoll*> lying_;
};

// W, a short turn, W: at the start of a street without traffic, so that some end at a house.
void ShortTurns(benchmark::State& state) {
    for (auto _ : state) {
        ClumsyDriver driver(state.range(0) != 0, {.Cars = 0});
        int patterns = 0, overturned = 0;
        // Two sides, seven lengths of the first stretch and eleven of the turn make 154 patterns.
        for (const Key side : {Key::A, Key::D}) {
            for (float straight = 2; straight <= 5; straight += 0.5f) {
                for (int tenths = 1; tenths <= 11; ++tenths) {
                    driver.StartAnew();
                    driver.Hold({Key::W}, straight);
                    driver.Hold({Key::W, side}, 0.1f * static_cast<float>(tenths));
                    driver.Hold({Key::W}, 4);
                    ++patterns;
                    overturned += driver.LiesOnItsSide();
                }
            }
        }
        state.counters.insert({{"patterns", patterns}, {"overturned", overturned}});
    }
}
BENCHMARK(ShortTurns)->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kSecond);

// Trips of two minutes among people and cars.
void FootDown(benchmark::State& state) {
    constexpr int Trips = 40;
    for (auto _ : state) {
        int overturned = 0, people = 0;
        float metres = 0;
        for (int trip = 1; trip <= Trips; ++trip) {
            // The number of the trip seeds both the driver and the city, so both kinds of
            // simulation are given the same forty trips.
            RandomGenerator random(static_cast<uint32_t>(trip));
            ClumsyDriver driver(state.range(0) != 0, {.Cars = 60, .People = 300, .Seed = trip});
            driver.DriveAbout(120, random);
            // Looks only at how the car lies when the trip is over; one that tipped and came back
            // onto its wheels is not counted.
            overturned += driver.LiesOnItsSide();
            people += driver.PeopleHit;
            metres += driver.Metres;
        }
        state.counters.insert({{"trips", Trips}, {"overturned", overturned}, {"people hit", people}, {"km", metres / 1000}});
    }
}
BENCHMARK(FootDown)->Arg(0)->Arg(1)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
