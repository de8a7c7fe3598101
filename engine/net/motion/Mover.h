#pragma once

#include "engine/net/motion/Motion.h"

namespace engine {
class NetworkTransform;
class RigidBody;
}  // namespace engine

namespace engine::net {

struct Replica;

// The work of a NetworkTransform. An owner's samples pass through the server as they are, so they are interpolated only once.
class Mover {
public:
    Mover(NetworkTransform& transform, Replica& replica);

    void Start(uint8_t epoch);  // when it is spawned
    void Update(bool isStep);
    void Pause();
    void Teleport(const Pose& pose);

    void TakeFromOwner(MotionSample sample);
    void TakeFromServer(const MotionSample& sample);
    void AddNews(MotionBatch& batch);  // once in each interval

    bool IsMovedHere() const;
    Pose Newest() const;  // where it is, or is about to be shown
    uint8_t Epoch() const { return epoch_; }
    const Vec3& Velocity() const { return role_ == Role::Follows ? playback_.Velocity() : velocity_; }

private:
    enum class Role : uint8_t { Off, Moves, Follows };

    void TakeRole();
    void HoldBody(bool holds);
    void Jump(const Pose& pose);
    void Announce(NetworkConnection* onlyTo);
    MotionSample SampleOf(const Pose& pose, bool isAtRest);
    Pose Shown() const;
    void Show(const Pose& pose);

    Ref<NetworkTransform> transform_;
    Replica& replica_;
    Ref<RigidBody> body_;
    bool hasMadeKinematic_ = false;
    Vec3 origin_{0, 0, 0};  // poses in here are measured from it

    Role role_ = Role::Off;
    Ref<NetworkConnection> driver_;  // on the server: the client that moves it
    uint8_t epoch_ = 0;
    double lastStamp_ = 0;  // of the samples that were sent from here
    double lastHeard_ = 0;  // of those that came, as their sender stamped them

    Pose sent_;
    bool owesSample_ = false;  // it has not yet said that it rests
    Vec3 lastPosition_{0, 0, 0}, velocity_{0, 0, 0};

    Playback playback_;
    SpeedLimit limit_;
    std::optional<MotionSample> toRelay_;
    double lastFrame_ = 0;
};

}  // namespace engine::net
