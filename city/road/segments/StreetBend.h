#pragma once

#include "city/road/RoadTypes.h"
#include "engine/base/Maths.h"

#include <optional>
#include <span>
#include <vector>

namespace city {

// How the line of a street bends at one of its points.
struct StreetBend {
    static constexpr float Reach = 12;  // metres along the line, before a bend and behind it, in which lanes move apart
    static constexpr float Spare = 6;   // metres that a bend is wider than it must be, where there is room
    // Metres between two lanes, beyond their width, in which the tail of a bus swings out.
    float Room = 0;
    // What runs beside the line at some distance lies so many times as far from a corner of it.
    float LeftMiter = 1, RightMiter = 1;

    // At an inner point. Within so many metres from its ends, lanes move apart.
    static StreetBend At(std::span<const Vec3> line, size_t index, float laneWidth, float open = 4);
    static float RadiusAt(std::span<const Vec3> line, size_t index);  // in metres

    // How much an arc that rounds a corner takes from either leg of it, for each metre of its radius.
    static float LegOfArc(const Vec3& before, const Vec3& corner, const Vec3& behind);
    // The same line with an arc in place of each sharp corner. Where there is room, the arc has `least` metres as its radius,
    // or more if it still comes near the corner. The ends keep their directions.
    static std::vector<Vec3> Rounded(std::span<const Vec3> line, float least);
    // The same line with the corner in place of the arc that rounds it, and that corner. None where no arc lies near the place.
    struct Sharpened {
        std::vector<Vec3> Line;
        Vec3 Corner;
    };
    static std::optional<Sharpened> WithCornerAt(std::span<const Vec3> line, const Vec3& place);
    // The same line with a corner in place of each arc, as it was before it was rounded.
    static std::vector<Vec3> WithCorners(std::span<const Vec3> line);
    // A line that runs beside another one crosses itself inside each of its sharp bends. All points between go to the crossing.
    static void TakeOutLoops(std::vector<Vec3>& line);

    // Nobody takes a bend at the speed of a straight road. For each waypoint, in km/h.
    static std::vector<float> SpeedLimits(const Path& lane);
    // `before` are the limits of the bends as they were. A limit that a designer has set stays.
    static void SlowDown(const Path& lane, std::span<const float> before = {});
};

}  // namespace city
