#pragma once

#include "city/road/splines/RSGeneratorBase.h"

#include <istream>

namespace city {

// The outside tool is a text file, with one thing a line. Lengths are metres, and a point is x y z.
//
//     # A road: its name, its width, its lanes (both directions together; 0: as many as fit), and the points of its spline.
//     road "High Street" 8 2   -100 0 0   -50 0 10   0 0 0
//     crossing "Market" 0 0 0
//     # A template for roads, or one of `customPrefabs`, with its yaw.
//     piece "Crossroad1" 200 0 0 90
//
// A road meets the crossing, or else the end of a road, that lies within two metres of its own end. One that passes
// through a crossing is cut there, and three or four ends that meet make a crossing by themselves.
class SplineFileGenerator : public RSGeneratorBase {
public:
    std::string file;

    bool ReadLayout() override;
    // The objects of the layout before go only when every line is good.
    bool Read(std::istream& text);
};

}  // namespace city
