#pragma once

#include "engine/base/Maths.h"

#include <cstdint>
#include <string>
#include <vector>

namespace engine {

enum class Channel : uint8_t { Place, Turn, Scale, Activity, Field };

// One thing that a clip drives. Its value is four numbers: a turn is x y z w, and what is on or off is 1 or 0.
struct Track {
    std::string Object;  // a name or a path below the animator; empty for the animator's own object
    Channel Drives = Channel::Turn;
    std::string Field;  // "PointLamp.intensity"
    friend bool operator==(const Track&, const Track&) = default;
};

struct ClipEvent {
    std::string Name;
    float Time = 0;  // seconds
};

// A clip as it is played: the values of its tracks at even steps of time. It never changes once it is made.
struct Motion {
    static constexpr float FramesPerSecond = 60;

    float Seconds = 1;
    bool Loops = false;
    Vec3 Travel{0, 0, 0};  // of a walk: its feet stay planted when the object moves at this velocity
    std::vector<Track> Tracks;
    std::vector<Vec4> Values;  // frame by frame, from time 0 to the end
    std::vector<ClipEvent> Events;

    // The two frames around a moment.
    struct Moment {
        const Vec4 *Before, *After;
        float Share;
        Vec4 operator[](size_t track) const { return Before[track] + (After[track] - Before[track]) * Share; }
    };
    // The time is 1 at the end. Beyond that a loop begins again and any other motion holds still.
    Moment At(double normalizedTime) const;

    // For those who make one: the number of steps between frames, and the next frame's values in the order of the tracks.
    int Steps() const;
    void Append(Vec4 value);
};

constexpr Vec4 ValueOf(const Quat& turn) { return {turn.x, turn.y, turn.z, turn.w}; }
constexpr Quat TurnOf(const Vec4& value) { return {value.w, value.x, value.y, value.z}; }
constexpr float Dot(const Vec4& a, const Vec4& b) { return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w; }

}  // namespace engine
