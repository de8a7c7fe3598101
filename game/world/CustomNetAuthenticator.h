#pragma once

#include "engine/base/Peer.h"
#include "engine/net/NetworkManager.h"
#include "game/world/Accounts.h"

namespace game {

// What the server keeps with a connection that it has let in.
struct Admission {
    game::Account Account;  // as it was kept last
    std::string InstanceName;

    static Admission* Of(NetworkConnection& client);  // none before it is let in
};

// A client shows its token and names an instance. The server answers with a code, and closes unless that is `Admitted`.
class CustomNetAuthenticator final : public NetworkAuthenticator {
public:
    struct RequestMessage {
        static constexpr std::string_view WireName = "CustomNetAuthenticator+RequestMessage";
        std::string token, instanceName;
    };
    struct ResponseMessage {
        static constexpr std::string_view WireName = "CustomNetAuthenticator+ResponseMessage";
        uint8_t code = 0;
    };
    static constexpr uint8_t Admitted = 100, UnknownToken = 203, NoRoom = 204, AlreadyPlaying = 205;
    static std::string Explain(uint8_t code);  // a refusal, for the player

    // The client's
    static inline PerPeer<std::string> local_token, local_instanceName;
    static inline PerPeer<Event<const ResponseMessage&>> OnResponseMessageAction;

    // The server's. Without one, no token is known.
    std::unique_ptr<AccountSource> Accounts;

    void OnStartServer() override;
    void OnStopServer() override;
    void OnStartClient() override;
    void OnClientAuthenticate() override;
    void OnStopClient() override;

private:
    void OnRequestMessage(NetworkConnection& client, const RequestMessage& request);
    static void Decide(NetworkConnection& client, const std::optional<Account>& account, const std::string& instanceName);
    static void OnResponseMessage(const ResponseMessage& response);
};

}  // namespace game
