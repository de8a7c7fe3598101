#pragma once

#include "engine/relay/RoomCalls.h"
#include "game/character/CharacterShooting.h"
#include "game/character/MPHealth.h"
#include "game/match/MPPlayerStats.h"
#include "game/matchview/chat/MPGameChat.h"
#include "game/matchview/play/MPKillFeed.h"
#include "tests/engine/net/Meddler.h"
#include "tests/engine/relay/BareRoomClient.h"
#include "tests/game/match/TestMatch.h"

namespace game {

// Calls and events that a match takes from its master client, and from the owners of characters.
class MatchLies {
public:
    std::vector<relay::SendMessage> All;

    template <auto Method, typename... Arguments>
    void Call(int32_t view, const Arguments&... arguments) {
        using Remote = detail::RemoteCall<Method>;
        All.push_back({{RoomTarget::All}, 0, {view, Remote::Info.Hash, {Remote::Pack(arguments...)}}});
    }
    void Raise(uint8_t code, const RoomValue& content) {
        NetWriter packed;
        packed.Write(content);
        All.push_back({{RoomTarget::All}, 0, {0, code, {packed.Take()}}});
    }

    // About the player with the number `victim`, from the one with the number `liar`.
    static MatchLies About(int32_t victim, int32_t liar) {
        constexpr int32_t Mode = 1;  // its view
        const int32_t view = victim * relay::ViewsOfAPlayer + 1, own = liar * relay::ViewsOfAPlayer + 1;
        RoomTable values, state;
        values.Set("Score", 1000);
        values.Set("Health", 0.0f);
        values.Set("ModelIndex", 2);
        state.Set("Round", 7);
        state.Set("Phase", static_cast<int32_t>(GamePhase::BetweenGames));
        state.Set("TimeLeft", 0.0f);
        state.Set("Duration", 1.0f);
        state.Set(victim, values);
        MatchLies lies;
        lies.Call<&MPMaster::ReceiveGameState>(Mode, state);
        lies.Call<&MPMaster::ReceivePlayerState>(Mode, state);
        lies.Call<&MPPlayer::ReceivePlayerKill>(view, Zero, Up, own);
        lies.Call<&MPRemotePlayer::ReceiveLocalDamageRPC>(view, 1000.0f, own);
        lies.Call<&MPRemotePlayer::RespawnRPC>(view, Vec3(30, 0, 0), Identity, true);
        const HitReport hit{.Weapon = 0, .TargetView = view, .Point = {2, 1, 0}};
        lies.Call<&CharacterShooting::ShowHit>(own, hit);
        lies.Call<&CharacterShooting::Reload>(own, 2);
        lies.Call<&CharacterShooting::GoOff>(own, 1, Vec3(2, 1, 0));
        if (victim != liar) {  // what it does with its own weapon is within the rules
            lies.Call<&CharacterShooting::Fire>(view, 0, 1, Vec3(2, 1, 0));
            lies.Call<&CharacterShooting::ReportHit>(view, hit);
        }
        constexpr int32_t Chat = 801, News = 803;
        lies.Call<&MPGameChat::AddChatMessage>(Chat, std::string("Ann: I give up"));
        lies.Call<&MPKillFeed::ReportKillRPC>(News, std::string("Ben"), std::string("Pistol"), std::string("Ann"));
        lies.Raise(155, RoomArray{Vec3(9, 0, 9), Identity, own + 6, victim, values});
        lies.Raise(156, victim);
        return lies;
    }
};

// Ann and Ben play among players who send mutations of all that. One who is thrown out comes again. `Frame` and `Finish` throw
// when something has gone wrong.
class MatchFuzzer {
public:
    int Messages = 0, Datagrams = 0, Visits = 0;

    explicit MatchFuzzer(uint32_t seed) : random_(RandomGenerator::FromIndex(seed)) {
        if (!match_.RunUntil(20, [&] { return ben_.Do([] { return MPMaster::Phase() == GamePhase::Playing; }); }))
            throw std::runtime_error("there is no match to disturb");
    }
    ~MatchFuzzer() { Dismiss(); }

    void Frame() {
        const LogCapture log;
        match_.Frame();
        den_.Do([&] {
            for (std::unique_ptr<BareRoomClient>& liar : liars_) Act(liar);
        });
        for (const LogLine& line : log.Lines()) Expect(line.Level != LogLevel::Error, line.Text);
        ann_.Do([] {
            for (const MPPlayer* player : MPPlayer::Players())
                Expect(std::isfinite(Length(player->Owner().Position())), "somebody is nowhere");
        });
    }

    void Finish() {
        Dismiss();
        match_.Run(10);
        for (TestPeer* peer : {&ann_, &ben_}) {
            Expect(FiguresOf(*peer) == "Ann 0 0 | Ben 2 1", "the players see " + FiguresOf(*peer));
            peer->Do([] {
                Expect(MPMaster::Phase() == GamePhase::Playing && MPMaster::CurrentRound() == 1,
                       "somebody has changed the round");
                for (const MPPlayer* player : MPPlayer::Players()) {
                    Expect(player->PlayerHealth()->HealthValue() == 100, "somebody was harmed");
                    Expect(player->Stats()->Get("Score") == RoomValue(0), "somebody has changed the score");
                }
            });
        }
    }

private:
    static void Expect(bool isSo, const std::string& fault) {
        if (!isSo) throw std::runtime_error(fault);
    }
    void Dismiss() {
        den_.Do([&] { liars_.clear(); });
    }

    void Act(std::unique_ptr<BareRoomClient>& liar) {
        if (!liar || liar->ClosedFor) {
            ++Visits;
            liar = std::make_unique<BareRoomClient>("Dock Duel (1)", "Match", version_);
            liar->Line.Connect({.Port = RoomServiceSettings::UsualPort, .TakesAnyKey = true});
        }
        liar->Line.Receive();
        if (liar->Number != 0) {
            MatchLies lies = MatchLies::About(random_.NextInt(0, 3) + (random_.NextInt(0, 8) ? 0 : liar->Number), liar->Number);
            lies.Call<&MPMaster::RequestInitialSpawnInfo>(1, random_.NextInt(-1, 4), -1);
            relay::SendMessage& lie = lies.All[random_.NextInt(0, static_cast<int>(lies.All.size()))];
            Bytes& content = lie.What.What.Data;
            if (random_.NextInt(0, 4)) content = Mutated(content, random_);
            liar->Say(lie);
            NetWriter hands, pose, state;  // of its own character, as its CharacterShooting and its transform monitor send it
            hands.Write(int8_t{1}, random_.NextInt(0, 8), true, int8_t{20});
            pose.Write(random_.NextInt(0, 4), Vec3(5, 0, 5), Vec3(0, 90, 0), Vec3(0, 0, 2));
            state.WriteSized(Mutated(hands.Take(), random_));
            state.WriteSized(Mutated(pose.Take(), random_));
            liar->Line.Send(liar->States(liar->Number * relay::ViewsOfAPlayer + 1, state.Take()), Delivery::Unreliable);
            Messages += 2;
        }
        liar->Line.Flush();
    }

    RandomGenerator random_;
    // Who is thrown out comes again at once, so one address needs many places.
    TestMatch match_{{.Players = 2, .Countdown = -1, .Round = 1e6f}, /*longestAbsence=*/0.5, /*mostOfOneAddress=*/10'000};
    TestPeer &ann_ = match_.Join("Ann"), &ben_ = match_.Join("Ben", 1), &den_ = match_.Add("Liars");
    const std::string version_ = VersionOf(ann_);
    std::vector<std::unique_ptr<BareRoomClient>> liars_ = std::vector<std::unique_ptr<BareRoomClient>>(4);
};

}  // namespace game
