/*
 * Runs cities frame by frame and gathers mishaps into the counters of the benchmark. CrowdedCity
 * edits the plan, starts the city and adds the systems for the figures. Its Watch then repeats a
 * fixed order: move the cull point, let Shots act, advance one frame, scan the entities. Sets and
 * maps remember who has been noted, so that a lasting mishap counts once. The last benchmark keeps
 * no such notes and compares hashes of the world between thread counts. Shots and Troubles go by
 * the clock of World::Default(), so they need a running city and a call in each frame.
 */
#include "city/core/CullComponents.h"
#include "city/core/DamageEvents.h"
#include "city/core/HashMapHelper.h"
#include "city/pedestrians/AreaTriggerUtils.h"
#include "city/pedestrians/PedestrianFigures.h"
#include "city/pedestrians/PedestrianInteractUtils.h"
#include "city/pedestrians/PedestrianSpawnerConfigHolder.h"
#include "city/pedestrians/benches/BenchUtils.h"
#include "city/run/CityRun.h"
#include "city/traffic/TrafficFigures.h"
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"
#include "engine/entities/WorldHash.h"

#include <benchmark/benchmark.h>

#include <map>
#include <set>

// Long runs of cities with people, on one thread, with a shot every minute. They are read for their counters, which should be 0
// but for km, people and frights, and say when and where each mishap took place. The argument is the seed.
namespace city {

// Declared outside the unnamed namespace, so that the names mean the types of namespace city.
// Inside it they would be new types, local to this file.
struct PedestrianFiguresSystem;
struct TrafficFiguresSystem;

namespace {

// Every minute, next to somebody.
class Shots {
public:
    // Needs a call in each frame. The next shot is due 60 s after this one really fell, not after
    // it was due, so shots never come closer together than that.
    void Pass(EntityManager& entities) {
        const double now = World::Default().Time().Elapsed;
        if (now < next_) return;
        next_ = now + 60;
        const std::vector<Entity> people = Query<On<PedestrianMovementSettings>>(entities).Snapshot();
        const Entity victim = people[random_.NextInt(0, static_cast<int>(people.size()))];
        AreaTriggerUtils::CreateScaryTrigger(World::Default(), entities.Get<LocalTransform>(victim).Position + Right);
    }

private:
    // The index is fixed, so it does not follow the seed argument.
    RandomGenerator random_ = RandomGenerator::FromIndex(1);
    double next_ = 30;
};

// For three minutes. Twice a second somebody may be shot at, killed, or taken over for a while: whoever it is, whoever sits and
// whoever talks.
class Troubles {
public:
    // Gives back first, then makes new trouble. The order matters: the return below ends the
    // troubles, but people who are still taken over must be released after that, too.
    void Pass(EntityManager& entities) {
        const double now = World::Default().Time().Elapsed;
        // An entry goes when its time is over and the person no longer exists or Deactivate
        // succeeds. If Deactivate refuses, the entry stays and is tried again in the next frame.
        // Exists comes first, so that Deactivate is not called for an entity that is gone.
        std::erase_if(taken_, [&](const auto& one) {
            return now > one.second && (!entities.Exists(one.first) || PedestrianInteractUtils::Deactivate(one.first));
        });
        // The last person can be taken at 180 s for up to 12 s, so releases go on until about 192
        // s.
        if (now < next_ || now > 180) return;
        next_ = now + 0.5;
        // All three snapshots are made before the first victim is chosen. Somebody who sits can
        // thus be in two lists and be chosen twice in one pass.
        for (const std::vector<Entity>& people :
             {Query<On<PedestrianMovementSettings>>(entities).Snapshot(),
              Query<On<SeatSlotLinkedComponent>>(entities).Snapshot(), Query<On<TalkComponent>>(entities).Snapshot()}) {
            if (people.empty()) continue;
            const Entity one = people[random_.NextInt(0, static_cast<int>(people.size()))];
            // The three draws are independent, so one person can suffer all three at once. With
            // about 360 passes in three minutes, a group that is never empty gets some 36 shots,
            // 72 deadly hits and 144 attempts to take over.
            if (random_.NextFloat() < 0.1f)
                AreaTriggerUtils::CreateScaryTrigger(World::Default(), entities.Get<LocalTransform>(one).Position + Right);
            if (random_.NextFloat() < 0.2f)
                entities.Single<DamageEvents>().CreateConsumerWriter().Write({.DamagedEntity = one, .Damage = 9999});
            // Only a successful Activate is recorded, since only that needs a Deactivate later.
            // The duration is drawn only then, so the later random numbers depend on the outcome.
            if (random_.NextFloat() < 0.4f && PedestrianInteractUtils::Activate(one))
                taken_.emplace_back(one, now + static_cast<double>(random_.NextFloat(0, 12)));
        }
    }

private:
    RandomGenerator random_ = RandomGenerator::FromIndex(2);
    std::vector<std::pair<Entity, double>> taken_;  // until when
    double next_ = 0;
};

class CrowdedCity : public CityRun {
public:
    // `edit` runs after the seed is set and so may change anything in the plan. `editPeople` is
    // for settings that lie in the loaded stage and not in the plan.
    CrowdedCity(const benchmark::State& state, const std::function<void(CityValues&)>& edit,
                const std::function<void(PedestrianSettingsConfig&)>& editPeople = {})
        : CityRun(DefaultScene, [&](CityValues& plan) {
              plan.Seed = plan.Roads.Seed = static_cast<int>(state.range(0));
              edit(plan);
          }) {
        // Must come before Start(), so that the city starts with the changed settings.
        if (editPeople) editPeople(*Stage().FindFirst<PedestrianSpawnerConfigHolder>()->pedestrianSettingsConfig);
        Start();
        // Added after Start() and before Watch, which reads the figures at its end.
        World::Default().CreateSystem<TrafficFiguresSystem>();
        World::Default().CreateSystem<PedestrianFiguresSystem>();
    }

    // `way` says where the cull point is at each time.
    void Watch(benchmark::State& state, int seconds, const std::function<Vec3(float)>& way = {}) {
        const Query<On<PedestrianMovementSettings>> everybody(Entities());
        // Counted before the first frame, so that the minimum includes the state at the start.
        int fewest = everybody.Count();
        // Sixty frames count as one second here and in the times that are printed: 3600 s are
        // 216,000 frames.
        for (int frame = 0; frame < 60 * seconds; ++frame) {
            // Comes before Frame(), so that the frame already sees the new point. Without a `way`
            // the point stays where it is.
            if (way) SetCullPoint(way(static_cast<float>(frame) / 60));
            shots_.Pass(Entities());
            Frame();
            // In each frame, because a run may start and a body may appear between two full
            // seconds. Seats and touches are only sampled, in the first frame of each second.
            NoteFears(frame / 60);
            if (frame % 60 == 0) NoteSeats(frame / 60), NoteTouches();
            fewest = std::min(fewest, everybody.Count());
        }
        const TrafficFigures& cars = Entities().Single<TrafficFigures>();
        const PedestrianFigures& people = Entities().Single<PedestrianFigures>();
        // insert() keeps a value that is already there under the same name, so these counters are
        // right for one iteration per run. The maximum with 1 avoids a division by zero if nobody
        // was ever in view; 3 touches in 600 looks give 0.5.
        state.counters.insert({{"overlaps", cars.Overlaps},
                               {"red", cars.RedLightRuns},
                               {"stuck", cars.Stuck + cars.RemovedStuck},
                               {"off road", cars.OffRoad + cars.NotANumber},
                               {"km", cars.DistanceKm},
                               {"fewest people", fewest},
                               {"people stuck", people.Stuck},
                               {"frightened", frights_},
                               {"still running", stillRunning_},
                               {"lost seats", static_cast<double>(lostSeats_.size())},
                               {"dead", static_cast<double>(dead_.size())},
                               {"% touch", 100.0 * touches_ / std::max(looks_, 1)},
                               {"run over", people.RunOver},
                               {"in houses", people.InHouses}});
    }

private:
    // A fright lasts 5 s; a detour or the edge of a seat may draw it out.
    void NoteFears(int second) {
        // Whoever still runs this many seconds after the end of the fright counts as late. If it
        // ends at 100 s, that is from 130 s on.
        constexpr float LongestDelay = 30;
        const auto now = static_cast<float>(World::Default().Time().Elapsed);
        Query<const ImpactTriggerData, const StateComponent>(Entities())
            .Each([&](Entity person, const ImpactTriggerData& impact, const StateComponent& state) {
                const bool runs = state.MovementState == MovementState::Running;
                // A new person starts as false, so somebody who is first seen running counts as a
                // fright. Only the change from not running to running counts, not each frame of
                // it.
                bool& was = running_[person];
                frights_ += runs && !was;
                was = runs;
                // The set is reached only if the person is late, and lets each person count once,
                // however long the running lasts.
                stillRunning_ += runs && now > impact.EndTime + LongestDelay && late_.insert(person).second;
            });
        Query<const LocalTransform, On<StateComponent>, Off<AliveTag>>(Entities())
            .Each([&](Entity person, const LocalTransform& at) {
                // A body can match in many frames. The insertion succeeds only in the first, which
                // gives one line and one count for each death.
                if (dead_.insert(person).second)
                    fmt::print("{} s: somebody dies at {:.1f}, {:.1f}\n", second, at.Position.x, at.Position.z);
            });
    }

    // Seats that are taken by nobody who knows of it, or counted wrongly.
    void NoteSeats(int second) {
        // Checks two rules for each bench: whoever is in a seat must link back to this bench, and
        // CurrentCount must equal the number of free seats. With four seats and one sitter,
        // CurrentCount must be 3.
        Query<const BenchSeatElement, const NodeCapacityComponent, const LocalToWorld>(Entities())
            .Each([&](Entity bench, std::span<const BenchSeatElement> seats, const NodeCapacityComponent& places,
                      const LocalToWorld& at) {
                int free = 0, lost = 0;
                for (const BenchSeatElement& seat : seats) {
                    // `seat.Seat` holds the person who sits there, not the seat; it is null if the
                    // place is free.
                    const auto* link = Entities().TryGet<SeatSlotLinkedComponent>(seat.Seat);
                    free += !seat.Seat;
                    lost += seat.Seat && !(link && link->SeatEntity == bench);
                }
                // Each bench is noted once, at its first mishap, so the counter tells how many
                // benches failed and not how often.
                if ((lost || free != places.CurrentCount) && lostSeats_.insert(bench).second)
                    fmt::print("{} s: a seat is lost at {:.1f}, {:.1f}\n", second, at.Position.x, at.Position.z);
            });
    }

    // Who is seen with their shoulders in somebody else's. Who sits or talks is meant to be near.
    void NoteTouches() {
        constexpr float ShoulderWidth = 0.45f;
        const auto& everybody = *Entities().Single<NpcHashMap>().NpcMultiHashMap;
        // These conditions hold for the person who is looked at. The neighbours below are tested
        // only for identity and distance.
        Query<const LocalTransform, On<PedestrianMovementSettings, InViewOfCameraTag>, Absent<CustomMovementTag>>(Entities())
            .Each([&](Entity person, const LocalTransform& at) {
                ++looks_;
                touches_ += everybody.Near(at.Position, ShoulderWidth, [&](const NpcHashEntityComponent& other) {
                    // People are in the map themselves, so without the first test they would touch
                    // their own entry.
                    return other.Entity != person && Distance(other.Position, at.Position) < ShoulderWidth;
                });
            });
    }

    Shots shots_;
    std::map<Entity, bool> running_;
    // Entries stay when an entity disappears, so the sizes are totals over the whole run.
    std::set<Entity> late_, dead_, lostSeats_;
    int frights_ = 0, stillRunning_ = 0, looks_ = 0, touches_ = 0;
};

// The city is built inside the measured loop, so the reported time includes loading and starting.
void AnHourWithPeople(benchmark::State& state) {
    // The worker count is shared and outlasts a run, so each benchmark that needs one thread sets
    // it again.
    Workers::Shared().SetCount(1);
    for (auto _ : state) CrowdedCity(state, [](CityValues&) {}).Watch(state, 3600);
}

// The cull point circles through a city that is far larger than what lives of it.
void TenMinutesOfPeopleComingAndGoing(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    for (auto _ : state) {
        // With so short a living distance, people must disappear behind the cull point and appear
        // ahead of it all the time.
        CrowdedCity city(state, [](CityValues& plan) {
            plan.Roads.Columns = plan.Roads.Rows = 14;
            plan.LivingDistance = 300;
        });
        constexpr float Radius = 280, DegreesPerSecond = 3;  // 15 m/s
        // Subtracting Right makes the circle begin at the origin. After 60 s the point is 560 m
        // away, at 120 s it is back, and the run makes five rounds.
        city.Watch(state, 600, [](float time) { return (AngleAxis(time * DegreesPerSecond, Up) * Right - Right) * Radius; });
    }
}

// Then five quiet ones, in which nobody may go on running, or stand where they stood. The second argument is the NpcRigType.
void ThreeTroubledMinutes(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    for (auto _ : state) {
        CrowdedCity city(
            state, [](CityValues&) {},
            [&](PedestrianSettingsConfig& people) { people.pedestrianRigType = static_cast<NpcRigType>(state.range(1)); });
        Troubles troubles;
        // Watch calls this at the start of each frame, which is how the troubles get their turn,
        // ahead of the shots. The point moves one degree a second on a circle of 150 m, about 2.6
        // m/s. Of the 480 s, 300 are left after the troubles end.
        city.Watch(state, 480, [&](float time) {
            troubles.Pass(city.Entities());
            return AngleAxis(time, Up) * Forward * 150.0f;
        });
    }
}

// Wide roads with side lanes and some streets missing. The cull point does not move.
void TenMinutesOfPeopleOnAvenues(benchmark::State& state) {
    Workers::Shared().SetCount(1);
    for (auto _ : state) {
        CrowdedCity city(state, [](CityValues& plan) {
            plan.Roads.Columns = plan.Roads.Rows = 7;
            plan.Roads.Lanes = 3;
            plan.Roads.SideLanes = 1;
            plan.Roads.MissingStreets = 0.05f;
            plan.Cars = 300;
        });
        city.Watch(state, 600);
    }
}

// Repeats the same ten minutes with 1, 3 and 8 threads and compares the final worlds. It takes no
// seed and uses the plan of the default scene as it is.
void TenMinutesOfPeopleWithAnyThreads(benchmark::State& state) {
    for (auto _ : state) {
        std::set<uint64_t> hashes;
        for (const int count : {1, 3, 8}) {
            Workers::Shared().SetCount(count);
            CityRun city(CityRun::DefaultScene, {});
            city.Start();
            // New for each city, so that its clock and random numbers start over and the shots can
            // fall alike in all three runs.
            Shots shots;
            for (int frame = 0; frame < 600 * 60; ++frame) {
                shots.Pass(city.Entities());
                city.Frame();
            }
            hashes.insert(WorldHash::Of(city.Entities()).Total);
        }
        // Equal hashes fall together in the set: 0 means that all runs agree, 2 that all three
        // differ.
        state.counters["other hashes"] = static_cast<double>(hashes.size() - 1);
    }
}

BENCHMARK(AnHourWithPeople)->DenseRange(1, 2)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(TenMinutesOfPeopleComingAndGoing)->DenseRange(1, 3)->Iterations(1)->Unit(benchmark::kSecond);
// Seed 1 with each of four rig types, hence four runs.
BENCHMARK(ThreeTroubledMinutes)->ArgsProduct({{1}, {0, 1, 2, 3}})->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(TenMinutesOfPeopleOnAvenues)->DenseRange(1, 3)->Iterations(1)->Unit(benchmark::kSecond);
BENCHMARK(TenMinutesOfPeopleWithAnyThreads)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace city
