#pragma once

#include "engine/base/Log.h"
#include "engine/scene/Scenes.h"
#include "game/character/EventBus.h"
#include "game/match/GameModes.h"
#include "game/match/MPConnection.h"
#include "game/match/MPMaster.h"
#include "game/match/MPPlayer.h"
#include "game/match/MPPlayerSpawner.h"
#include "tests/engine/relay/TestRooms.h"

#include <map>

namespace game {

struct MatchRules {
    int Players = 3, Rounds = 2;
    float Countdown = 3, Round = 5, Interval = 2;
    bool FreeRoam = false;
    std::string Mode = "Duel";
};

// Players on the map "Dock", each a peer with the game's own scenes. The rules are short ones.
class TestMatch : public TestRooms {
public:
    explicit TestMatch(const MatchRules& rules = {}, double longestAbsence = 60, int mostOfOneAddress = UsualOfOneAddress)
        : Service(&Serve({.Port = RoomServiceSettings::UsualPort,
                          .MostOfOneAddress = mostOfOneAddress,
                          .LongestAbsence = longestAbsence})),
          rules_(rules) {}

    TestPeer* Service;  // of the rooms

    TestPeer& Open(const std::string& name, int32_t look = 0, const LinkConditions& line = {}, const std::string& folder = {}) {
        TestPeer& peer = AddPlayer(name, line, folder);
        peer.Do([&] {
            Stage::Current().LoadScene("Scenes/MatchMenu");
            EventBus::Raise("OnSelectGameMode", rules_.Mode);
            if (rules_.Mode == "Duel") MPPlayerSpawner::Instance()->mode = SpawnMode::FixedLocation;
            MPMaster& master = *MPMaster::Instance();
            master.minStartPlayers = rules_.Players;
            master.freeRoamWhileWaiting = rules_.FreeRoam;
            master.gameStartDelay = rules_.Countdown;
            master.roundCount = rules_.Rounds;
            master.roundDuration = rules_.Round;
            master.intervalDuration = rules_.Interval;
            EventBus::Raise("OnSetPlayerName", name.substr(0, name.find('/')));  // "Ann/2" is another Ann
            EventBus::Raise("OnSelectCharacter", look);
            EventBus::Raise("OnSelectMap", "Dock", "Dock");
            for (const std::string event : {"OnStopGame", "OnResetGame", "OnMatchEnd", "Disconnected"}) {
                EventBus::Listen(*GameModes::Instance(), event,
                                 [this, &peer, event] { diaries_[&peer][event].push_back(Now); });
            }
        });
        return peer;
    }
    TestPeer& Join(const std::string& name, int32_t look = 0, const LinkConditions& line = {}, const std::string& folder = {}) {
        TestPeer& peer = Open(name, look, line, folder);
        peer.Do([] { MPConnection::Instance()->TryJoinRoom(); });
        return peer;
    }

    void Run(double seconds) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) Frame();
    }
    // False when it hasn't come true after so long.
    template <typename Condition>
    bool RunUntil(double longest, const Condition& isTrue) {
        for (const double end = Now + longest; Now < end; Frame()) {
            if (isTrue()) return true;
        }
        return isTrue();
    }
    void Frame() {
        TestRooms::Frame();
        Now += 1 / 60.0;
    }

    // When the peer's game has raised the event.
    const std::vector<double>& Heard(const TestPeer& peer, const std::string& event) { return diaries_[&peer][event]; }

    double Now = 0;

private:
    MatchRules rules_;
    std::map<const TestPeer*, std::map<std::string, std::vector<double>>> diaries_;
};

// A guest without objects has to name the same one as the players, or he is alone in the room of that name.
inline std::string VersionOf(TestPeer& player) {
    return player.Do([] { return MPConnection::Instance()->service->version; });
}

// Of the current peer: "Ann 0 0 | Ben 2 1" are names, places along x, and looks.
inline std::string Figures() {
    std::string seen;
    std::vector<MPPlayer*> players = MPPlayer::Players();
    std::ranges::sort(players, {}, &MPPlayer::ID);
    for (const MPPlayer* player : players) {
        const Vec3 place = player->Owner().Position();
        seen += fmt::format("{}{} {:.0f} {}", seen.empty() ? "" : " | ", MPPlayer::GetName(player->ID), std::abs(place.x),
                            player->ModelIndex());
    }
    return seen;
}

inline std::string FiguresOf(TestPeer& peer) { return peer.Do(Figures); }

}  // namespace game
