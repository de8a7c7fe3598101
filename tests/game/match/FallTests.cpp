/*
 * Lets each of two players fall, first 10 m and then 30 m, and compares the health that both
 * clients read. A third client joins while the faller is dead and must see him so.
 */
#include "game/character/CharacterLocomotion.h"
#include "game/match/MPCharacterHealth.h"
#include "tests/game/match/TestMatch.h"

#include <gtest/gtest.h>

namespace game {

// The master client decides it, whoever falls, and all see the same.
TEST(Falls, HurtAndKillOnEveryPeer) {
    TestMatch match({.Players = 2, .Rounds = 1, .Countdown = 0.5f, .Round = 60});
    TestPeer &ann = match.Join("Ann", 0, {.Delay = 0.1f}), &ben = match.Join("Ben", 1, {.Delay = 0.1f});
    ASSERT_TRUE(match.RunUntil(20, [&] { return ben.Do([] { return MPMaster::Phase() == GamePhase::Playing; }); }));
    match.Run(1);
    for (const int32_t number : {1, 2}) {
        // Lifts the player on his own peer, and gravity does the rest. The number picks the peer,
        // so both the first client and the second get their turn.
        const auto fall = [&](float height) {
            (number == 1 ? ann : ben).Do([&] {
                const SceneObject& self = MPLocalPlayer::Instance()->Owner();
                MPLocalPlayer::Instance()->Locomotion()->SetPositionAndRotation(self.Position() + Up * height, self.Rotation());
            });
        };
        const auto healths = [&] {
            const auto healthOf = [&] { return MPPlayer::Get(number)->PlayerHealth()->HealthValue(); };
            return std::pair(ann.Do(healthOf), ben.Do(healthOf));
        };
        fall(10);
        match.Run(3);
        const auto [here, there] = healths();
        EXPECT_EQ(here, there);
        // 10 m cost about 22 of 100, while 30 m are fatal whatever is left.
        EXPECT_NEAR(here, 78, 2);
        fall(30);
        match.Run(4);
        EXPECT_EQ(healths(), std::pair(0.0f, 0.0f));
        TestPeer& cem = match.Join(fmt::format("Cem/{}", number));
        const auto seen = [&] { return cem.Do([&] { return MPPlayer::Get(number); }); };
        // Cem must see the character before it comes back to life, which is why he gets just 2 s.
        ASSERT_TRUE(match.RunUntil(2, [&] { return seen() != nullptr; }));
        EXPECT_FALSE(cem.Do([&] { return seen()->Locomotion()->IsAlive(); }));
        match.Run(3);
        EXPECT_EQ(healths(), std::pair(100.0f, 100.0f));
    }
}

}  // namespace game
