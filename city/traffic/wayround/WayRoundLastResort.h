#pragma once

#include "city/traffic/wayround/FreeWaySearch.h"
#include "city/traffic/wayround/WayRoundQueues.h"
#include "city/traffic/wayround/WayRoundSweep.h"

namespace city {

// The last resort, whatever the place. Whoever has stood for long before something that was left, and for whom no other rule
// has found a way, looks for one over free ground, round the outlines of all who stand there. It ends in any lane that leads
// on. He creeps along it, and all others keep off it until he is through: at each place, one goes at a time.
// So does whoever was shoved among drivers who come towards him, when neither side gets on.
class WayRoundLastResort {
public:
    // `besideLane`: those who have stood there for long.
    void Update(const WayRoundRoad& road, std::span<const WayRoundQueue> queues, std::span<const Entity> besideLane);
    bool IsNeeded() const { return !waiting_.empty() || !turns_.empty(); }
    // Whether somebody is on such a way near this place, or about to be. Then nobody else sets out there.
    bool IsTaken(const Vec3& place) const;
    // Somebody sets out in the usual way. From now on he doesn't count as stuck, however long he has waited for it.
    void NoteSetOut(const WayRoundRoad& road, Entity car);

private:
    // Somebody who stands before one that was left.
    struct Waiting {
        Entity Car, Left;
        Vec3 Place;
        float Since;
        float Ahead = 0;        // metres to the one that was left
        bool IsBehind = false;  // that one stands in his lane
        int Fails = 0;          // to find a way
        float FailedAt = 0;
    };
    struct Turn {
        Entity Car, Left;
        Vec3 Place;   // of that one
        float Since;  // that he has waited, or stood on his way
        std::optional<LongWay> Way{};
        std::optional<SweptGround> Ground{};  // of that way, from where he is
        int EndPath = -1;
        bool IsGoing = false;        // he has set out, or would if nobody came
        bool WaitsForGreen = false;  // meanwhile it may be somebody else's turn
        bool HasSetOut = false;
        bool IsThrough = false;  // he only waits at a line now
        int TimesBack = 0;       // that he has tried to back up, or has come off his way
        float PausesUntil = 0;
    };

    void NoteWaiting(const WayRoundRoad& road, std::span<const Entity> besideLane);
    void NoteStandoff(const WayRoundRoad& road, Entity car, std::vector<Waiting>& waiting) const;
    void NoteIfWaiting(const WayRoundRoad& road, const LeftCar& left, const CarHashEntityComponent& car,
                       std::vector<Waiting>& waiting) const;
    const Waiting* FindWaiting(Entity car) const;
    bool IsNext(const WayRoundRoad& road, const Waiting& one) const;
    float PatienceOf(const WayRoundRoad& road, std::span<const WayRoundQueue> queues, const Waiting& one) const;
    void StartTurn(const WayRoundRoad& road, std::span<const WayRoundQueue> queues);

    // False: his turn is over.
    bool Lead(const WayRoundRoad& road, Turn& turn);
    bool StartSearch(const WayRoundRoad& road, const Turn& turn, size_t margins);
    bool Search(const WayRoundRoad& road, Turn& turn);
    static const SweptGround& GroundOf(const WayRoundRoad& road, Turn& turn);
    bool SetOut(const WayRoundRoad& road, Turn& turn);
    bool Creep(const WayRoundRoad& road, Turn& turn);
    bool GiveUp(const WayRoundRoad& road, const Turn& turn);
    bool IsSomebodyElseOnWay(const WayRoundRoad& road, const Turn& turn) const;

    std::vector<Waiting> waiting_;
    std::vector<Turn> turns_;
    std::vector<Entity> passed_;  // what somebody has crept past: the next ones don't wait for so long

    struct Planning {
        Entity Car;
        RoadRaster Ground;
        std::vector<FreeWaySearch::Aim> Aims;
        size_t Margins = 0;  // of those that he tries one after the other
        float Back = 0;      // metres that he would have to back up for the last way that began behind him
        std::optional<FreeWaySearch> Search{};
    };
    std::unique_ptr<Planning> planning_;  // one at a time
};

}  // namespace city
