#include "engine/net/Wire.h"
#include "game/matchmaking/MatchMessages.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(MatchMessages, HaveTheirBytes) {
    EXPECT_EQ(GameEndMessage::WireName, "Brannock_Velmora.Scripts.Server_Classes.Session_Creation.GameEndMessage");
    const auto fields = [](const Bytes& message) { return Bytes(message.begin() + 2, message.end()); };
    EXPECT_EQ(fields(Pack(PlayerLeavingResponseMessage())), Bytes());
    EXPECT_EQ(fields(Pack(GameServerPlayerJoinedServerRequestMessage{"S", std::nullopt, 0x1234, "", true})),
              (Bytes{2, 0, 'S', 0, 0, 0x34, 0x12, 1, 0, 1}));
}

}  // namespace
}  // namespace game
