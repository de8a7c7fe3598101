#pragma once

#include "city/City.h"
#include "engine/scene/SceneObject.h"

#include <vector>

namespace city {

// A closed, smooth curve through its knots. All that it gives and takes is in the world. A place on it is the share of its
// length, from 0 to 1, so that equal steps are equally long everywhere.
class SplineContainer : public Component {
public:
    std::vector<Vec3> knots;  // seen from its object; at least three

    struct Point {
        Vec3 Position;
        Vec3 Tangent;  // of length 1
    };

    float Length() const;
    Point Evaluate(double place) const;  // beyond 0 and 1 it goes round
    double Nearest(const Vec3& point) const;
    double AtDistance(double place, float metres) const;  // negative: behind it

private:
    struct Sample {
        Vec3 Position;
        double At;  // metres from the first one
    };
    const std::vector<Sample>& Samples() const;  // the last one is the first again

    mutable std::vector<Sample> samples_;
    mutable std::vector<Vec3> through_;  // the knots in the world that the samples were made for
};

}  // namespace city
