#pragma once

#include "engine/base/Peer.h"
#include "game/Game.h"

#include <string_view>

// What everything in a match asks: who decides, and how much time is left.
namespace game {

class Gameplay {
public:
    static inline PerPeer<bool> IsMultiplayer;  // this peer wants to play with others

    static bool IsMaster();  // of the match; whoever plays alone is
    static bool IsPaused();
    static void SetPaused(bool isPaused);  // a match with others goes on
};

// The time of the current phase. It goes on while the game is paused.
class MPClock {
public:
    static bool Running();    // an untimed clock never runs out
    static float Duration();  // s; 0: untimed
    static float TimeLeft();  // s; negative once it is over
    static void Set(float duration) { Set(duration, duration); }
    static void Set(float timeLeft, float totalDuration);
};

class MPDebug {
public:
    static void Log(std::string_view message);  // a line in the chat of this player alone: the event "ChatMessage"
};

}  // namespace game
