/*
 * Plays a random match in three team modes over lines that delay and drop packets, then checks
 * that the remaining peers hold the same view of the game. Melee keeps the list of living peers:
 * Act gives them a turn and runs the clock, and Beliefs gathers their views into a set, where a
 * single entry means agreement. The first peer is killed halfway and a new one joins, so the view
 * must outlast a change of master.
 */
#include "tests/game/modes/TeamLiar.h"

#include <gtest/gtest.h>

namespace game {
namespace {

// Players who run from one objective to the next, and harm each other and the targets. Some drop out, the master client first,
// and others come.
class Melee : public TestMatch {
public:
    std::vector<TestPeer*> Peers;

    explicit Melee(const std::string& mode)
        : TestMatch({.Players = 2, .Rounds = -1, .Countdown = -1, .Round = 15, .Interval = 2, .Mode = mode}) {
        for (const char* name : {"Ann", "Ben", "Cem", "Dan"}) Come(name);
        Run(6);
    }

    void Come(const std::string& name) {
        // Raised before it serves as the seed, so each peer gets its own repeatable line: Ann has
        // 1, Dan 4 and Eve, who comes later, 5.
        ++lines_;
        Peers.push_back(&Join(name, 0, {.Delay = 0.05f, .Jitter = 0.05f, .Loss = 0.05f, .Seed = lines_}));
    }
    void LoseFirst() {
        Kill(*Peers.front());
        Peers.erase(Peers.begin());
    }
    void Act() {
        // Asked anew at each turn, so whoever takes over after LoseFirst starts to deal out harm.
        for (TestPeer* peer : Peers) peer->Do([&] { RoomClient::IsMasterClient() ? Harm() : Go(); });
        Run(random_.NextFloat(0, 1));
    }

    // What all know once the last news has arrived, or what each of them believes.
    std::set<std::string> Beliefs() {
        std::set<std::string> beliefs;
        RunUntil(5, [&] {
            // Emptied at each try, so after a timeout the set holds the last differing views,
            // which the test prints.
            beliefs.clear();
            for (TestPeer* peer : Peers) beliefs.insert(Spoils(*peer, /*lastPlayer=*/20));
            return beliefs.size() == 1;
        });
        return beliefs;
    }

private:
    template <typename T>
    const T& OneOf(const std::vector<T>& all) {
        return all[random_.NextInt(0, static_cast<int>(all.size()))];
    }
    void Go() {
        const std::vector<Vec3> places{{-5, 0, 0}, {-45, 0, 0}, {31, 0, -12}, {-26, 0, -2},
                                       {1, 0, -2}, {24, 0, 14}, {5, 0, -1}};
        MPLocalPlayer* self = MPLocalPlayer::Instance();
        // OneOf counts on NextInt leaving out its upper bound, so the draw is 0, 1 or 2 and about
        // one turn in three goes on.
        if (!self || !self->PlayerHealth()->IsAlive() || random_.NextInt(0, 3) != 0) return;
        self->Locomotion()->SetPositionAndRotation(OneOf(places) + Up * 0.1f, Identity);
    }
    void Harm() {
        const std::vector<MPPlayer*> players = MPPlayer::Players();
        if (players.empty() || random_.NextInt(0, 3) != 0) return;
        const DamageData damage{.Amount = 60, .Source = {.Owner = OneOf(players)->Owner()}};
        OneOf(players)->PlayerHealth()->Damage(damage);
        for (MPDMObjectiveRush* tank : Stage::Current().FindAll<MPDMObjectiveRush>()) tank->Damage(damage);
    }

    RandomGenerator random_ = RandomGenerator::FromIndex(1);
    uint32_t lines_ = 0;
};

struct Agreement : testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(, Agreement, testing::Values("Capture the flag", "Conquest", "Rush"));

TEST_P(Agreement, OutlivesTheMasterClientAndLostPackets) {
    Melee melee(GetParam());
    for (int i = 0; i < 20; ++i) melee.Act();
    melee.LoseFirst();
    melee.Run(2);
    melee.Come("Eve");
    for (int i = 0; i < 20; ++i) melee.Act();
    const std::set<std::string> beliefs = melee.Beliefs();
    EXPECT_EQ(beliefs.size(), 1u) << testing::PrintToString(beliefs);
}

}  // namespace
}  // namespace game
