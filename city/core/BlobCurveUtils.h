#pragma once

#include "city/City.h"
#include "engine/base/Curve.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

// Curves in configuration records: a table over the time from 0 to 1, read without interpolation.
namespace city::BlobCurveUtils {

inline std::vector<float> GenerateCurveArray(const Curve& curve, int stepCount) {
    std::vector<float> values(static_cast<size_t>(stepCount));
    for (int i = 0; i < stepCount; ++i) values[i] = curve.Evaluate(static_cast<float>(i) / static_cast<float>(stepCount));
    return values;
}

inline float Evaluate(std::span<const float> values, float time) {
    const int last = static_cast<int>(values.size()) - 1;
    return values[std::clamp(static_cast<int>(std::floor(static_cast<float>(last) * time)), 0, last)];
}

}  // namespace city::BlobCurveUtils
