#pragma once

#include "city/City.h"
#include "engine/base/Curve.h"
#include "engine/base/Maths.h"

#include <vector>

namespace city {

// A curve as a table: quick to read from any core. What the physics of cars keeps of its torque and grip curves.
struct AnimationCurveBlob {
    std::vector<float> sampledValues;  // evenly spread over the time range
    Vec2 timeRange{0, 0};

    // At least one interval. A curve without keys is 0 everywhere.
    static AnimationCurveBlob Build(const Curve& curve, int intervalCount);
    // Level outside the time range.
    float Evaluate(float time) const;
};

}  // namespace city
