#pragma once

#include "game/character/CharacterLocomotion.h"
#include "game/character/MPHealth.h"
#include "game/match/MPPlayerStats.h"
#include "game/match/MPTeamManager.h"
#include "tests/game/match/TestMatch.h"

namespace game {

// Three players of a team mode on "Dock", each 100 ms away from the others. Ann is the master client; she and Carl are blue,
// and Ben is red. The round is under way.
class TeamGame : public TestMatch {
public:
    static constexpr int Red = 1, Blue = 2;

    TestPeer &Ann, &Ben, &Carl;

    explicit TeamGame(const std::string& mode, int rounds = 1, float delay = 0.05f)  // to the service
        : TestMatch({.Players = 3,
                     .Rounds = rounds,
                     .Countdown = -1,
                     .Round = 1000,
                     .Interval = rounds > 1 ? 2.0f : 100.0f,
                     .Mode = mode}),
          Ann(Join("Ann", 0, Line(1, delay))),
          Ben(Join("Ben", 0, Line(2, delay))),
          Carl(Join("Carl", 0, Line(3, delay))) {
        const auto plays = [&] { return Carl.Do([] { return MPMaster::Phase() == GamePhase::Playing; }); };
        if (!RunUntil(30, plays)) throw std::runtime_error("no round has begun");
        Run(1.5);  // nobody is invincible any more
        SetTeam(Ann, Blue);
        SetTeam(Ben, Red);
        SetTeam(Carl, Blue);
        Run(0.5);
    }

    static LinkConditions Line(uint32_t seed, float delay = 0.05f) { return {.Delay = delay, .Seed = seed}; }

    static int32_t NumberOf(TestPeer& peer) {
        return peer.Do([] { return MPLocalPlayer::Instance()->ID; });
    }
    void SetTeam(TestPeer& peer, int team) {
        const int32_t number = NumberOf(peer);
        Ann.Do([&] {
            MPPlayer::Get(number)->SetTeamNumber(team);
            MPMaster::Instance()->TransmitPlayerState({{number, {"Team"}}});
        });
    }
    static void Put(TestPeer& peer, const Vec3& place) {
        peer.Do([&] { MPLocalPlayer::Instance()->Locomotion()->SetPositionAndRotation(place + Up * 0.1f, Identity); });
    }
    // As the master client counts it.
    void Shoot(TestPeer& victim, TestPeer& shooter, float damage = 1000) {
        const int32_t shot = NumberOf(victim), shooting = NumberOf(shooter);
        Ann.Do([&] {
            MPPlayer::Get(shot)->PlayerHealth()->Damage(
                {.Amount = damage, .Source = {.Owner = MPPlayer::Get(shooting)->Owner()}});
        });
    }
    static bool IsAlive(TestPeer& peer) {
        return peer.Do([] { return MPLocalPlayer::Instance()->PlayerHealth()->IsAlive(); });
    }

    // "Ben 180, Carl 20; red 180, blue 20", as this peer sees it.
    static std::string Points(TestPeer& peer) {
        return peer.Do([] {
            std::string points;
            for (const int32_t number : {2, 3}) {
                points +=
                    fmt::format("{} {}{}", MPPlayer::GetName(number),
                                std::get<int32_t>(MPPlayer::Get(number)->Stats()->Get("Score")), number == 2 ? ", " : "; ");
            }
            const std::vector<MPTeam>& teams = MPTeamManager::Instance()->Teams;
            return fmt::format("{}red {}, blue {}", points, teams[Red].Score, teams[Blue].Score);
        });
    }
};

}  // namespace game
