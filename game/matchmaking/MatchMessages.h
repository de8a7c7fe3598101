#pragma once

#include "engine/net/Wire.h"
#include "game/Game.h"

// What the servers and players of team matches tell each other. A message's id is the hash of its name on the wire, and its
// fields travel in the order in which they stand. Any text may be null on the wire.
namespace game {

using MessageText = std::optional<std::string>;

#define MATCH_MESSAGE_(group, name) \
    static constexpr std::string_view WireName = "Brannock_Velmora.Scripts.Server_Classes." #group "." #name

struct GameStartMessage {
    MATCH_MESSAGE_(Session_Creation, GameStartMessage);
    MessageText GameID;
};

struct GameEndMessage {
    MATCH_MESSAGE_(Session_Creation, GameEndMessage);
    MessageText GameID;
};

struct GameServerAvailabilityRequestMessage {
    MATCH_MESSAGE_(Server_Communication, GameServerAvailabilityRequestMessage);
    MessageText PlayerIP;
};

struct GameServerPlayerJoinedServerRequestMessage {
    MATCH_MESSAGE_(Server_Communication, GameServerPlayerJoinedServerRequestMessage);
    MessageText ServerName;
    // To the master server it is a host's own address. To a host it is no address, but the code by which a player who comes
    // back gets his things, a secret of the two. That has no field of its own, since older hosts turn away a longer message.
    MessageText ServerIp;
    uint16_t ServerPort = 0;
    MessageText PlayerName;
    bool IsHost = false;
};

struct GameServerPlayerLeftServerRequestMessage {
    MATCH_MESSAGE_(Server_Communication, GameServerPlayerLeftServerRequestMessage);
    MessageText ServerAddress;
    MessageText PlayerUsername;
};

struct GameServerPlayerReadiedUpMessageRequest {
    MATCH_MESSAGE_(Server_Communication, GameServerPlayerReadiedUpMessageRequest);
    MessageText PlayerUsername;
    MessageText ServerAddress;
};

struct GameServerPlayerReadyCheckMessageRequest {
    MATCH_MESSAGE_(Server_Communication, GameServerPlayerReadyCheckMessageRequest);
    MessageText ServerAddress;
};

struct GameServerStartP2PHostingMessageRequest {
    MATCH_MESSAGE_(Server_Communication, GameServerStartP2PHostingMessageRequest);
};

struct GameServerSwapNetworkAddressForHostMessageRequest {
    MATCH_MESSAGE_(Server_Communication, GameServerSwapNetworkAddressForHostMessageRequest);
    MessageText NewNetAddress;
};

struct GameServerAvailabilityResponseMessage {
    MATCH_MESSAGE_(Server_Communication, GameServerAvailabilityResponseMessage);
    bool IsHostAvailable = false;
    MessageText GameServerAddress;
    uint16_t GameServerPort = 0;
};

struct GameServerRedirectResponseMessage {
    MATCH_MESSAGE_(Server_Communication, GameServerRedirectResponseMessage);
    MessageText GameServerAddress;
    uint16_t GameServerPort = 0;
};

struct PlayerJoinedSuccessfullyResponseMessage {
    MATCH_MESSAGE_(Server_Communication, PlayerJoinedSuccessfullyResponseMessage);
    bool PlayerJoinedSuccessful = false;
    MessageText ServerAddress;
};

struct PlayerLeavingResponseMessage {
    MATCH_MESSAGE_(Server_Communication, PlayerLeavingResponseMessage);
};

struct PlayerReadyResponseMessage {
    MATCH_MESSAGE_(Server_Communication, PlayerReadyResponseMessage);
    bool IsReady = false;
};

struct PlayersReadyCheckResponseMessage {
    MATCH_MESSAGE_(Server_Communication, PlayersReadyCheckResponseMessage);
    bool AllPlayersReady = false;
    bool EnoughPlayersToStart = false;
};

struct PlayerJoinedIsHostResponseMessage {
    MATCH_MESSAGE_(Server_Communication, PlayerJoinedIsHostResponseMessage);
    bool IsHost = false;
};

struct GameServerSwapNetworkAddressForHostMessageResponse {
    MATCH_MESSAGE_(Server_Communication, GameServerSwapNetworkAddressForHostMessageResponse);
};

struct GameServerCommandPushToLobby {
    MATCH_MESSAGE_(Server_Communication, GameServerCommandPushToLobby);
};

struct TellHostYouHaveArrivedMessage {
    MATCH_MESSAGE_(Server_Communication, TellHostYouHaveArrivedMessage);
    MessageText MessageToHost;
};

struct GameServerRegistrationMessage {
    MATCH_MESSAGE_(P2P_Setup, GameServerRegistrationMessage);
    MessageText ServerAddress;
    int32_t maxPlayers = 0;
    MessageText hostPlayerIp;  // or its line, as ServerAddress has it: then players know the host by its key
};

#undef MATCH_MESSAGE_

// What a host reports, as JSON. The answer has the status that the side channel would have.
struct HostReportMessage {
    static constexpr std::string_view WireName = "game.HostReport";
    std::string Report;
};
struct HostReportAnswerMessage {
    static constexpr std::string_view WireName = "game.HostReportAnswer";
    int32_t Status = 0;
};

}  // namespace game
