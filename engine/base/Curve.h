#pragma once

#include <vector>

namespace engine {

struct CurveKey {
    float Time = 0;
    float Value = 0;
    float InTangent = 0;   // slope on arrival
    float OutTangent = 0;  // slope on departure
    friend bool operator==(const CurveKey&, const CurveKey&) = default;
};

// A cubic Hermite spline through its keys, which are in order of time. Before the first and after the last it stays level.
class Curve {
public:
    Curve() = default;
    explicit Curve(std::vector<CurveKey> keys);
    static Curve Linear(float startTime, float startValue, float endTime, float endValue);

    const std::vector<CurveKey>& Keys() const { return keys_; }
    float Evaluate(float time) const;
    friend bool operator==(const Curve&, const Curve&) = default;

private:
    std::vector<CurveKey> keys_;
};

}  // namespace engine
