/*
 * Sorts keys by time and finds a value by blending the two keys around the asked time. Evaluate
 * searches by halving, so it depends on the order that the constructor sets up.
 */
#include "engine/base/Curve.h"

#include <algorithm>
#include <cmath>

namespace engine {

Curve::Curve(std::vector<CurveKey> keys) : keys_(std::move(keys)) {
    // A stable sort keeps the given order of keys that share a time. Evaluate jumps to the last of
    // them at that time.
    std::stable_sort(keys_.begin(), keys_.end(), [](const CurveKey& a, const CurveKey& b) { return a.Time < b.Time; });
}

Curve Curve::Linear(float startTime, float startValue, float endTime, float endValue) {
    const float slope = endTime == startTime ? 0 : (endValue - startValue) / (endTime - startTime);
    return Curve({{startTime, startValue, slope, slope}, {endTime, endValue, slope, slope}});
}

float Curve::Evaluate(float time) const {
    if (keys_.empty()) return 0;
    const auto after =
        std::upper_bound(keys_.begin(), keys_.end(), time, [](float t, const CurveKey& key) { return t < key.Time; });
    if (after == keys_.begin()) return keys_.front().Value;
    if (after == keys_.end()) return keys_.back().Value;
    const CurveKey& a = *(after - 1);
    const CurveKey& b = *after;

    // An endless slope marks a step: the value holds until the next key.
    if (std::isinf(a.OutTangent) || std::isinf(b.InTangent)) return a.Value;
    const float span = b.Time - a.Time;
    const float t = (time - a.Time) / span;
    const float t2 = t * t, t3 = t2 * t;
    // Tangents are slopes per unit of time, so the span scales them to t. From (0, 0) to (2, 4)
    // with slopes of 2, time 1 gives 0 + 0.5 + 2 - 0.5 = 2.
    return (2 * t3 - 3 * t2 + 1) * a.Value + (t3 - 2 * t2 + t) * span * a.OutTangent + (3 * t2 - 2 * t3) * b.Value +
           (t3 - t2) * span * b.InTangent;
}

}  // namespace engine
