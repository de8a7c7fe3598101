#pragma once

#include "engine/scene/Component.h"

#include <memory>

namespace engine {

class NetworkConnection;

namespace net {
struct Replica;
}

// Makes its object, with the networked components on and below it, one that the server can spawn. It lies on the root of a
// template, or on an object of a scene that server and clients both load: that one is spawned by itself.
class NetworkIdentity final : public Component {
public:
    NetworkIdentity();
    ~NetworkIdentity() override;

    uint32_t NetId() const;                      // 0 while it is not spawned
    NetworkConnection* OwnerConnection() const;  // on the server, if a client owns it

    void OnDestroy() override;

private:
    friend struct net::Replica;
    std::unique_ptr<net::Replica> replica_;
};

}  // namespace engine
