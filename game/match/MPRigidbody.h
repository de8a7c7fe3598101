#pragma once

#include "engine/physics/RigidBody.h"
#include "engine/relay/RoomView.h"
#include "game/match/RemoteBody.h"

namespace game {

// Shares a body of a match scene, such as a crate or a moving platform. The master client's physics move it; elsewhere it is
// kinematic and follows. It looks after itself when another peer becomes the master client.
class MPRigidbody : public Component, public RoomStream {
public:
    void WriteState(NetWriter& out) override;
    void ReadState(NetReader& in, const RoomMessage& message) override;

    void OnCreate() override;
    void OnEnable() override { body_.StartAt(Owner()); }  // while it is off, others may put it elsewhere
    void OnStart() override;
    void OnStep() override;
    void OnFrame() override;

protected:
    virtual RemoteBodySettings Following() const;
    virtual bool SendsVelocity() const { return false; }

private:
    void RefreshMasterControl();

    RemoteBody body_;
    Ref<RigidBody> rigidbody_;
    bool wasKinematic_ = false;  // by its content
    std::optional<bool> isMaster_;
};

// Goes on with the speed that it was sent, and keeps above the ground.
class MPRigidbodyAdvanced final : public MPRigidbody {
public:
    RemoteBodySettings remote;

private:
    RemoteBodySettings Following() const override { return remote; }
    bool SendsVelocity() const override { return true; }
};

}  // namespace game
