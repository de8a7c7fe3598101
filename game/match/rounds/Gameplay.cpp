/*
 * Answers who decides in the game, pauses it, and keeps the match clock as an end time rather than
 * a countdown, so nothing has to tick.
 */
#include "game/match/Gameplay.h"

#include "engine/base/Uptime.h"
#include "engine/relay/RoomClient.h"
#include "engine/scene/Stage.h"
#include "game/character/EventBus.h"

namespace game {

namespace {

struct ClockState {
    double EndTime = 0;
    float Duration = 0;
};
PerPeer<ClockState> matchClock;

}  // namespace

bool Gameplay::IsMaster() { return !*IsMultiplayer || !RoomClient::CurrentRoom() || RoomClient::IsMasterClient(); }

bool Gameplay::IsPaused() { return Stage::Current().Time.Scale == 0; }
// With several players the scale stays 1, whatever is asked.
void Gameplay::SetPaused(bool isPaused) { Stage::Current().Time.Scale = isPaused && !*IsMultiplayer ? 0 : 1; }

// A duration of 0 means no limit.
bool MPClock::Running() { return matchClock->Duration == 0 || TimeLeft() > 0; }
float MPClock::Duration() { return matchClock->Duration; }
float MPClock::TimeLeft() { return static_cast<float>(matchClock->EndTime - Uptime()); }
// At an uptime of 100, Set(30, 120) ends at 130; 40 s later TimeLeft() is -10.
void MPClock::Set(float timeLeft, float totalDuration) { *matchClock = {Uptime() + timeLeft, totalDuration}; }

void MPDebug::Log(std::string_view message) { EventBus::Raise("ChatMessage", message, false); }

}  // namespace game
