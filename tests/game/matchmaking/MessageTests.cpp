#include "engine/net/Wire.h"
#include "game/matchmaking/MatchMessages.h"

#include <gtest/gtest.h>

namespace game {
namespace {

TEST(MatchMessages, HaveTheirBytes) {
    EXPECT_EQ(GameEndMessage::WireName, "Brannock_Velmora.Scripts.Server_Classes.Session_Creation.GameEndMessage");
    EXPECT_EQ(Pack(GameServerPlayerJoinedServerRequestMessage{"G1", "", 0, "ann", false}),
              (Bytes{0xF2, 0xFD, 3, 0, 'G', '1', 1, 0, 0, 0, 4, 0, 'a', 'n', 'n', 0}));
    EXPECT_EQ(Pack(GameServerAvailabilityRequestMessage()), (Bytes{0x20, 0x33, 0, 0}));
    EXPECT_EQ(Pack(GameServerAvailabilityResponseMessage{true, "G1", 8888}),
              (Bytes{0xDE, 0x40, 1, 3, 0, 'G', '1', 0xB8, 0x22}));
    const auto fields = [](const Bytes& message) { return Bytes(message.begin() + 2, message.end()); };
    EXPECT_EQ(fields(Pack(PlayerLeavingResponseMessage())), Bytes());
    EXPECT_EQ(fields(Pack(GameServerPlayerJoinedServerRequestMessage{"S", std::nullopt, 0x1234, "", true})),
              (Bytes{2, 0, 'S', 0, 0, 0x34, 0x12, 1, 0, 1}));
}

}  // namespace
}  // namespace game
