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

// A guest who never asked for a character says that he has one.
TEST(Match, TakesCharactersOnlyFromItsMasterClient) {
    TestMatch match({.Players = 1, .Countdown = -1, .Round = 1000});
    TestPeer &ann = match.Join("Ann"), &ben = match.Join("Ben"), &den = match.Add("Guest");
    match.Run(3);
    std::optional<BareRoomClient> guest;
    den.Do([&] {
        guest.emplace("Dock Duel (1)", "Match", VersionOf(ann));
        guest->Line.Connect({.Port = RoomServiceSettings::UsualPort, .TakesAnyKey = true});
    });
    const auto play = [&] {
        for (int frame = 0; frame < 30; ++frame) match.Frame(), den.Do([&] { guest->Line.Receive(), guest->Line.Flush(); });
    };
    play();
    ASSERT_EQ(guest->Number, 3);
    den.Do([&] {
        MatchLies lies;
        lies.Raise(155, RoomArray{Vec3(9, 0, 9), Identity, 3 * relay::ViewsOfAPlayer + 1, 3, RoomTable()});
        guest->Say(lies.All.back());
    });
    play();
    for (TestPeer* peer : {&ann, &ben}) EXPECT_EQ(FiguresOf(*peer), "Ann 0 0 | Ben 2 0");
    den.Do([&] { guest.reset(); });
}

}  // namespace
}  // namespace game
