#pragma once

#include "game/Game.h"

#include <string>

namespace game {

// An objective of the map that decides a round in place of points, as flags do. Everybody knows as much of it as the master
// client. Each one answers for all of its kind.
class RoundGoal {
public:
    virtual int WinningTeam() const = 0;                 // if the round ended now; 0: none
    virtual int CountOf(int team) const = 0;             // what it has achieved: flags, or targets that it has destroyed
    virtual std::string StandingOf(int team) const = 0;  // "2 of 3 flags"
    virtual const char* Counted() const = 0;             // "flags"

protected:
    ~RoundGoal() = default;
};

// What teams must know at once, such as that a charge burns. Whoever raises the alarm does so by the global event "OnTeamAlarm"
// (TeamAlarm), and again when it is over.
struct TeamAlarm {
    double EndsAt = 0;               // by RoomClient::ServerTime(); 0: it is over
    int Team = 0;                    // whose it is
    std::string ForTeam, ForOthers;  // before the seconds that are left
};

}  // namespace game
