/*
 * Gives the tests of the team modes a cheating client and a way to see whether it has achieved
 * anything. TeamLiar enters the room of a running match with a bare client and sends random calls
 * in each Frame, some of them with damaged bytes. Spoils puts health, scores and the state of the
 * objectives into one text, so that two moments or two peers can be compared with a single
 * equality.
 */
#pragma once

#include "game/modes/MPDMObjectiveCTF.h"
#include "game/modes/MPDMObjectiveConquest.h"
#include "game/modes/MPDMObjectiveRush.h"
#include "game/modes/MPRushAbility.h"
#include "tests/game/match/MatchFuzzer.h"
#include "tests/game/modes/TeamGame.h"

namespace game {

// What can be won and lost, as this peer sees it: by the first players, or by all.
inline std::string Spoils(TestPeer& peer, int32_t lastPlayer = 3) {
    return peer.Do([&] {
        std::string seen;
        for (int32_t number = 1; number <= lastPlayer; ++number) {
            const MPPlayer* player = MPPlayer::Get(number);
            // Numbers may have gaps, for instance when somebody has left, so a missing player is
            // passed over.
            if (!player) continue;
            seen += fmt::format(" {}: {:.0f} {}", number, player->PlayerHealth()->HealthValue(),
                                std::get<int32_t>(player->Stats()->Get("Score")));
        }
        for (const MPTeam& team : MPTeamManager::Instance()->Teams) seen += fmt::format(" {}", team.ExtraScore);
        for (const auto* flag : Stage::Current().FindAll<MPDMObjectiveCTF>())
            seen += fmt::format(" carrier {}, red {}, blue {}", flag->Carrier(), flag->Captures(1), flag->Captures(2));
        for (const auto* pole : Stage::Current().FindAll<MPDMObjectiveConquest>())
            seen += fmt::format(" {} at {:.1f}", pole->defendingTeamNumber, pole->FlagHeight());
        for (const auto* tank : Stage::Current().FindAll<MPDMObjectiveRush>())
            seen += fmt::format(" {} {:.0f} {}", tank->IsItsTurn(), tank->Health(), tank->IsArmed());
        return seen;
    });
}

// Joins the room of a match and says whatever only the master client, or somebody else, may say.
class TeamLiar {
public:
    int Calls = 0;

    explicit TeamLiar(TeamGame& game, const std::string& mode) : den_(game.Add("Den")) {
        const std::string version = VersionOf(game.Ann);
        // The client is made, used and destroyed inside Do of the same peer. The version is
        // fetched before, as that takes a Do of Ann's.
        den_.Do([&] {
            liar_ = std::make_unique<BareRoomClient>("Dock " + mode + " (1)", "Match", version);
            liar_->Line.Connect({.Port = RoomServiceSettings::UsualPort, .TakesAnyKey = true});
        });
    }
    ~TeamLiar() {
        den_.Do([&] { liar_.reset(); });
    }

    void Frame() {
        constexpr int CallsInAFrame = 8;  // more of them would close its line
        den_.Do([&] {
            liar_->Line.Receive();
            // Number is 0 until the client is in the room, so nothing is sent before that and
            // Calls counts only what was really said.
            for (int i = 0; i < CallsInAFrame && liar_->Number != 0; ++i, ++Calls) {
                const MatchLies lies = Lies();
                relay::SendMessage lie = lies.All[random_.NextInt(0, static_cast<int>(lies.All.size()))];
                // The upper bound is exclusive: half of the calls go to everyone and half to the
                // master client alone. One in eight is also mutated below.
                lie.To.Target = random_.NextInt(0, 2) ? RoomTarget::All : RoomTarget::MasterClient;
                if (random_.NextInt(0, 8) == 0) lie.What.What.Data = Mutated(lie.What.What.Data, random_);
                liar_->Say(lie);
            }
            liar_->Line.Flush();
        });
    }
    bool IsThere() const { return !liar_->ClosedFor && liar_->Number != 0; }

private:
    MatchLies Lies() {
        // With exclusive bounds, player runs from 0 to one above the client's own number, and view
        // over the odd numbers from 11 to 43. So some calls name real players and objects while
        // others miss.
        const int32_t self = liar_->Number, player = random_.NextInt(0, self + 2), view = 2 * random_.NextInt(5, 22) + 1;
        MatchLies lies = MatchLies::About(player, self);
        lies.Raise(156, self);  // it sees its character
        lies.Call<&MPMaster::RequestInitialSpawnInfo>(view, 1, -1);
        lies.Call<&MPDMObjectiveBase::AddBonusRPC>(view, player, 50);
        lies.Call<&MPDMObjectiveBase::RemoveBonusRPC>(view, player);
        lies.Call<&MPDMObjectiveCTF::PickUpFlagRPC>(view, player);
        lies.Call<&MPDMObjectiveCTF::CaptureFlagRPC>(view);
        lies.Call<&MPDMObjectiveCTF::DropRPC>(view, player);
        lies.Call<&MPDMObjectiveConquest::UpdatePlayerScoreRPC>(view, player, 100);
        // The remainder is 0, 1 or 2: no team of the match, red or blue.
        lies.Call<&MPDMObjectiveConquest::UpdateTeamScoreRPC>(view, player % 3);
        lies.Call<&MPDMObjectiveRush::InteractRPC>(view, player);
        lies.Call<&MPDMObjectiveRush::UpdatePlayerScoreRPC>(view, player, 100, 0.0f);
        lies.Call<&MPRushAbility::ShowWork>(player * relay::ViewsOfAPlayer + 1, true);
        return lies;
    }

    TestPeer& den_;
    std::unique_ptr<BareRoomClient> liar_;
    // A fixed seed, so the same sequence of random numbers is drawn in each run.
    RandomGenerator random_ = RandomGenerator::FromIndex(1);
};

}  // namespace game
