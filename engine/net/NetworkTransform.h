#pragma once

#include "engine/net/NetworkComponent.h"

namespace engine {

namespace net {
class Mover;
}

// Sends its object's position and rotation, 20 times a second while it moves. Everywhere else the object is a copy, which
// follows smoothly and a little late, and whose RigidBody is kinematic. Switched off, it neither sends nor follows. It lies
// beside the NetworkIdentity.
class NetworkTransform final : public NetworkComponent {
public:
    SyncVar<bool> clientAuthority;  // the owner moves it, if it has one; else the server
    // The server puts back an owner that goes further than this in a second, sideways or upwards. 0: no limit.
    float maxSpeed = 0;

    bool IsMovedHere() const;
    Vec3 Velocity() const;  // of what this peer shows, for animations
    // On the server: puts it there at once on all peers, whoever moves it.
    void Teleport(const Vec3& position, const Quat& rotation);

    void OnStep() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    net::Mover* GetMover() const;
};

}  // namespace engine
