#pragma once

#include "city/road/LaneRules.h"
#include "city/road/segments/StreetCourses.h"

#include <tuple>

namespace city {

// Several streets in line, while they are joined to one street and cut anew. What a designer set for each street stays where it
// was.
class KeptStretches {
public:
    explicit KeptStretches(const StreetCourse& course);
    // Each part of the street becomes like the one that lay there. A part in which two of them differed becomes two, as long as
    // there is room for that.
    void GiveTo(std::vector<RoadSegmentCreator*>& parts) const;

private:
    struct Stretch {
        std::vector<Vec3> Line;  // in the direction of the course
        std::tuple<float, int, bool, float> LimitsAndFootpaths;
        LaneRules Lanes;
    };
    void CutAgain(std::vector<RoadSegmentCreator*>& parts) const;

    std::vector<Stretch> stretches_;  // in their order
};

}  // namespace city
