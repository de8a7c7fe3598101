#pragma once

#include "engine/net/NetworkConnection.h"

#include <deque>

// The rules of motion, without objects. Times are seconds on the server's clock.
namespace engine::net {

inline constexpr double MotionInterval = 0.05;

bool IsMotionDue(double& next, double now);  // once in each interval

struct Pose {
    Vec3 Position{0, 0, 0};
    Quat Rotation = Identity;
};
bool HasMoved(const Pose& from, const Pose& to);  // by more than the wire's rounding

struct MotionSample {
    uint32_t Object = 0;
    double Time = 0;
    Pose Where;             // from the origin of its place
    uint8_t Epoch = 0;      // the server counts its jumps, in 7 bits: an owner's samples from before one are void
    bool IsAtRest = false;  // the last one for now, which travels reliably
};
inline constexpr uint8_t Epochs = 128;

// About 20 bytes: the id and millimetres as varints, the low 16 bits of the milliseconds, the rotation's smallest three. No
// bytes make a not-a-number.
void WriteSample(NetWriter& out, const MotionSample& sample);
MotionSample ReadSample(NetReader& in, double now);

// Samples that are written once and sent to many.
class MotionBatch {
public:
    void Add(const MotionSample& sample, const NetworkConnection* source = nullptr);  // its source is not sent it back
    void SendTo(NetworkConnection& connection) const;

private:
    struct Entry {
        size_t Start, Size;
        const NetworkConnection* Source;
        bool IsAtRest;
    };
    NetWriter bytes_;
    std::vector<Entry> entries_;
};

// Snapshot interpolation: plays samples back as late as they usually arrive, and two intervals more, so that one may be lost.
// It never guesses ahead. When samples run out it waits, and then catches up.
class Playback {
public:
    void Reset(const Pose& pose);
    void Add(const MotionSample& sample, double now);        // newer than all before
    std::optional<Pose> Advance(double now, float seconds);  // none once it has come to rest

    const Pose& Newest() const { return samples_.back().Where; }
    const Vec3& Velocity() const { return velocity_; }

private:
    double Target(double now) const { return now - lag_.value_or(age_.value_or(0)) - 2 * MotionInterval; }

    std::deque<MotionSample> samples_{1};  // the first is at or before the playhead
    double playhead_ = 0;
    std::optional<double> lag_;
    std::optional<double> age_;  // of this frame's newest sample: after a long frame the older ones say nothing of the line
    bool isSettled_ = true;
    Vec3 velocity_{0, 0, 0};
};

// Compares a position with that of a second before. Falling is free.
class SpeedLimit {
public:
    void Reset(const Vec3& position);
    bool Allows(const Vec3& position, double time, float speed);  // and if so, takes note of it

private:
    struct Visit {
        double Time;
        Vec3 Position;
    };
    std::deque<Visit> visits_;
};

}  // namespace engine::net
