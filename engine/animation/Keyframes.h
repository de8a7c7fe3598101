#pragma once

#include "engine/base/Maths.h"

#include <optional>
#include <vector>

namespace engine {

// Up to four numbers that pass through keys. Before the first key and after the last they hold still, unless they loop.
class Keyframes {
public:
    enum class Between : uint8_t {
        Eased,  // a monotone cubic spline: it flows through the keys, slows where it turns back, and never overshoots
        Straight,
        Held,
    };

    explicit Keyframes(Between between = Between::Eased, std::optional<float> loopSeconds = {})
        : between_(between), loopSeconds_(loopSeconds) {}

    void Add(float time, const Vec4& value);  // in any order; it replaces a key of the same time
    Vec4 At(float time) const;                // there must be a key

private:
    struct Key {
        float Time;
        Vec4 Value;
    };
    Key KeyAt(int index) const;
    Vec4 SlopeAt(int index) const;

    Between between_;
    std::optional<float> loopSeconds_;
    std::vector<Key> keys_;
};

// The cubic Hermite curve between two values, with their slopes for each whole of `t`.
template <typename T>
T Hermite(const T& from, const T& fromSlope, const T& to, const T& toSlope, float t) {
    const float rest = 1 - t;
    return from + (to - from) * (t * t * (3 - 2 * t)) + (fromSlope * rest - toSlope * t) * (t * rest);
}

}  // namespace engine
