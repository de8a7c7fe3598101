#include "tests/game/match/MatchFuzzer.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(MatchFuzzing, NobodyChangesTheMatchOfOthers) {
    MatchFuzzer fuzzer(1);
    for (int frame = 0; frame < 1200; ++frame) fuzzer.Frame();
    fuzzer.Finish();
    EXPECT_GT(fuzzer.Messages, 4000);
}

TEST(Match, GivesEverybodyOneCharacter) {
    TestMatch match({.Players = 1, .Countdown = -1, .Round = 1000});
    TestPeer &ann = match.Join("Ann"), &ben = match.Join("Ben");
    match.Run(3);
    ben.Do([] {
        for (int i = 0; i < 5; ++i) {
            Ref(MPMaster::Instance()->Owner().Get<RoomView>())
                ->Call<&MPMaster::RequestInitialSpawnInfo>(RoomTarget::MasterClient, 2, -1);
        }
    });
    match.Run(1);
    for (TestPeer* peer : {&ann, &ben}) EXPECT_EQ(FiguresOf(*peer), "Ann 0 0 | Ben 2 0");
}

}  // namespace
}  // namespace game
