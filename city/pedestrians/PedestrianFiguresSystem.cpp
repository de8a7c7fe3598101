/*
 * Watches living pedestrians and counts when one gets stuck, comes under a moving car or gets into
 * a house. One system puts the PedestrianFigures singleton into the world, and the other raises
 * its numbers. The latter remembers the last answers for each person, so that a trouble counts
 * when it begins and not in each update that it lasts. Cars come from the shared car grid, houses
 * from an index built when the system starts running.
 */
#include "city/ground/CityLayout.h"
#include "city/ground/Components.h"
#include "city/ground/FootprintGrid.h"
#include "city/pedestrians/Components.h"
#include "city/pedestrians/PedestrianFigures.h"
#include "city/vehicles/CarFootprint.h"
#include "city/vehicles/CarHashMap.h"
#include "engine/base/Log.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

namespace {

// What is remembered of somebody.
struct Watched {
    // Tells whether the slot still belongs to the same person.
    Entity Person;
    Vec3 Place{0, 0, 0};  // where they last got on
    double Time = 0;
    // The answers of the last update, with which the next ones are compared.
    bool IsStuck = false, IsUnderCar = false, IsInHouse = false;
};

// Whoever may stand, or has got 3 m from the remembered place, starts the clock anew. Somebody who
// paces within 2 m of it is stuck once more than 120 seconds have passed. The next 3 m end that,
// and a later halt can count again.
bool IsStuck(Watched& watched, const Vec3& position, bool mayStand, double now) {
    constexpr float LeastWay = 3;
    constexpr double LongestTime = 120;
    if (mayStand || DistanceSquared(position, watched.Place) >= LeastWay * LeastWay)
        watched.Place = position, watched.Time = now;
    return now - watched.Time > LongestTime;
}

Entity FindCarOver(const CarGrid& cars, const Vec3& position) {
    // Metres a second: a car at this speed or below counts as parked, and people beside or on it
    // are not run over.
    constexpr float Standing = 0.1f;
    Entity over;
    cars.Near(position, CarReach, [&](const CarHashEntityComponent& car) {
        if (LengthSquared(car.Velocity) > Standing * Standing && IsLevelWith(car, position) &&
            ObstacleSquare(car).Contains(position))
            over = car.Entity;
        return static_cast<bool>(over);
    });
    // Empty when no moving car covers the place, which callers read as false.
    return over;
}

class Houses {
public:
    // The grid answers with the number of a footprint, which is used as index into outlines_. Both
    // must therefore be filled together and in the same order.
    explicit Houses(const CityLayout& layout) {
        for (const BlockLayout& block : layout.Blocks) {
            for (const House& house : block.Houses) {
                outlines_.push_back(house.Outline);
                grid_.Add(Footprint::Around(house.Outline));
            }
        }
    }
    // The grid only narrows the choice by footprints, here for a box without size; the outline
    // itself decides.
    bool Cover(Vec2 point) const {
        return std::ranges::any_of(grid_.Near({point, point}), [&](size_t house) { return IsInside(outlines_[house], point); });
    }

private:
    std::vector<Ring> outlines_;
    FootprintGrid grid_;
};

}  // namespace

// Carries the figures, counted or not, so that counting changes the index of no entity.
struct PedestrianFiguresHolder : System {
    void OnCreate() override {
        Entities().Add(Self(), PedestrianFigures());
        // The singleton is all that this system is for, so it needs no updates.
        Enabled = false;
    }
    void OnUpdate() override {}
};
SYSTEM(PedestrianFiguresHolder).In<PresentationPhase>().WithWorld();

// Counts what must not happen. It costs time, so only the runs that want the figures create it.
struct PedestrianFiguresSystem : System {
    Query<const LocalTransform, Maybe<const WaitQueueLinkedComponent>, Maybe<const TalkComponent>,
          On<PedestrianMovementSettings, AliveTag>>
        people_{Required};
    Singleton<CarHashMap> cars_;
    MaybeSetting<CityLayoutReference> layout_;
    std::optional<Houses> houses_;
    std::vector<Watched> watched_;  // by the index of the entity

    void OnStartRunning() override {
        // Houses of an earlier scene must not stay. Where there is no layout, nobody is counted as
        // in a house.
        houses_.reset();
        if (layout_) houses_.emplace(*layout_);
    }

    void OnUpdate() override {
        // Relies on PedestrianFiguresHolder having added the singleton.
        PedestrianFigures& figures = Entities().EditSingle<PedestrianFigures>();
        people_.Each(
            [&](Entity person, const LocalTransform& at, const WaitQueueLinkedComponent* waits, const TalkComponent* talks) {
                Watched& watched = WatchOf(person, at.Position);
                const Entity car = FindCarOver(*cars_->Cars, at.Position);
                const auto count = [&](int& figure, std::string_view what, bool& was, bool is) {
                    // Stores the new answer and looks at the old one. The answers no, yes, yes,
                    // no, yes therefore count twice.
                    if (std::exchange(was, is) || !is) return;
                    ++figure;
                    Log::Information("After {:.0f} s somebody is {} at {:.1f}, {:.1f}", Time().Elapsed, what, at.Position.x,
                                     at.Position.z);
                    figures.LastPerson = person;
                    // Empty when no moving car is over the person, which also replaces a car noted
                    // earlier.
                    figures.LastCar = car;
                };
                count(figures.Stuck, "stuck", watched.IsStuck, IsStuck(watched, at.Position, waits || talks, Time().Elapsed));
                count(figures.RunOver, "run over", watched.IsUnderCar, static_cast<bool>(car));
                count(figures.InHouses, "in a house", watched.IsInHouse, houses_ && houses_->Cover(FromAbove(at.Position)));
            });
    }

    Watched& WatchOf(Entity person, const Vec3& position) {
        // Index 7 makes the list 8 long. Growth moves the entries, so the reference returned must
        // not be kept beyond the current person.
        if (static_cast<size_t>(person.Index) >= watched_.size()) watched_.resize(person.Index + 1);
        Watched& watched = watched_[person.Index];
        // An index can pass to another entity. The newcomer, like somebody in a fresh slot, starts
        // with a new clock and no troubles.
        if (watched.Person != person) watched = {person, position, Time().Elapsed};
        return watched;
    }
};
SYSTEM(PedestrianFiguresSystem).In<PresentationPhase>();

}  // namespace city
