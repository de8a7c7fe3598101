#pragma once

#include "game/Game.h"

#include <string>

namespace game {

// An objective of the map that decides a round in place of points, as flags do. Everybody knows as much of it as the master
// client. Each one answers for all of its kind.
class RoundGoal {
public:
    virtual int WinningTeam() const = 0;                             // if the round ended now; 0: none
    virtual std::string StandingOf(int team) const = 0;              // "2 of 3 flags"
    virtual std::string AlarmFor(int /*team*/) const { return {}; }  // what it must know now, such as of a charge that burns

protected:
    ~RoundGoal() = default;
};

}  // namespace game
