#include "city/road/segments/StreetBend.h"

#include "city/road/Bus.h"
#include "city/road/Path.h"
#include "city/utility/VectorExtensions.h"

namespace city {

static float AngleBetween(const Vec3& in, const Vec3& out) { return std::atan2(Length(Cross(in, out)), Dot(in, out)); }

float StreetBend::LegOfArc(const Vec3& before, const Vec3& corner, const Vec3& behind) {
    return std::tan(AngleBetween(corner - before, behind - corner) / 2);
}

std::vector<Vec3> StreetBend::Rounded(std::span<const Vec3> line, float least) {
    constexpr float LeastBend = 12 * DegreesToRadians;  // long vehicles follow less
    constexpr float Lead = 4, ShortestLead = 2;         // metres
    constexpr float Sharp = 0.6f;                       // of the least radius
    const size_t count = line.size();
    std::vector<float> legs(count, 0.0f);
    for (size_t i = 1; i + 1 < count; ++i) {
        const float leg = LegOfArc(line[i - 1], line[i], line[i + 1]);
        if (leg > std::tan(LeastBend / 2)) legs[i] = leg;
    }
    constexpr float Widest = 25, Farthest = 15;  // metres; how far the arc may stay away from its corner
    std::vector<float> radii(count);
    std::ranges::transform(legs, radii.begin(), [&](float leg) {
        const float away = std::sqrt(1 + leg * leg) - 1;  // for each metre of the radius
        return std::max(least, std::min(Widest, Farthest / std::max(away, 0.001f)));
    });
    // Two corners on one leg get the same radius.
    for (size_t i = 1; i < count; ++i) {
        const float stretch = Distance(line[i], line[i - 1]);
        // Before a bend that would be too sharp, it is shorter.
        const float lead = std::clamp(stretch - Sharp * least * (legs[i] + legs[i - 1]), ShortestLead, Lead);
        const float room = stretch - (i == 1 || i + 1 == count ? lead : 0);
        const float radius = std::max(room, 0.0f) / std::max(legs[i] + legs[i - 1], 0.001f);
        radii[i - 1] = std::min(radii[i - 1], radius);
        radii[i] = std::min(radii[i], radius);
    }

    std::vector<Vec3> rounded;
    const auto add = [&](const Vec3& point) {
        constexpr float Shortest = 1;  // where one arc ends, the next may begin
        if (rounded.empty() || Distance(point, rounded.back()) > Shortest) rounded.push_back(point);
    };
    for (size_t i = 0; i < count; ++i) {
        const float angle = 2 * std::atan(legs[i]);
        const int steps = static_cast<int>(std::ceil(angle / (0.9f * LeastBend)));
        if (steps == 0 || radii[i] < 1) {
            add(line[i]);
            continue;
        }
        const Vec3 in = Normalized(line[i] - line[i - 1]), out = Normalized(line[i + 1] - line[i]);
        const Vec3 start = line[i] - in * (radii[i] * legs[i]), inwards = Normalized(out - in * Dot(in, out));
        for (int step = 0; step <= steps; ++step) {
            const float turned = angle * static_cast<float>(step) / static_cast<float>(steps);
            add(start + (in * std::sin(turned) + inwards * (1 - std::cos(turned))) * radii[i]);
        }
    }
    if (rounded.size() < 2) return {line.begin(), line.end()};
    rounded.back() = line.back();
    return rounded;
}

std::optional<StreetBend::Sharpened> StreetBend::WithCornerAt(std::span<const Vec3> line, const Vec3& place) {
    constexpr float Near = 5, LongestLeg = 45, LongestOfArc = 6;  // metres; the stretches of an arc are shorter
    float least = 2 * Near;
    std::optional<Sharpened> found;
    for (size_t first = 1; first + 2 < line.size(); ++first) {
        const Vec3 in = line[first] - line[first - 1];
        for (size_t last = first + 1; last + 1 < line.size(); ++last) {
            if (Distance(line[last], line[last - 1]) > LongestOfArc) break;
            const Vec3 out = line[last + 1] - line[last];
            const std::optional<Vec3> corner = VectorExtensions::FindSegmentCrossing(
                line[first], line[first] + Normalized(in) * LongestLeg, line[last], line[last] - Normalized(out) * LongestLeg,
                /*flat=*/false);
            if (!corner || Distance(*corner, place) > Near) continue;
            // Two stretches of the arc cross nearby, too. Where the next arc begins at once, only one leg is straight.
            const float away =
                Distance(*corner, place) + (Length(in) > LongestOfArc ? 0 : Near) + (Length(out) > LongestOfArc ? 0 : Near);
            if (away >= least) continue;
            least = away;
            found = Sharpened{{line.begin(), line.begin() + static_cast<std::ptrdiff_t>(first) + 1}, *corner};
            found->Line.push_back(*corner);
            found->Line.insert(found->Line.end(), line.begin() + static_cast<std::ptrdiff_t>(last), line.end());
        }
    }
    return found;
}

std::vector<Vec3> StreetBend::WithCorners(std::span<const Vec3> line) {
    constexpr float LongestLeg = 45, LongestOfArc = 6;  // metres; the stretches of an arc are shorter
    const auto turnAt = [&](size_t i) { return Cross(line[i] - line[i - 1], line[i + 1] - line[i]).y; };
    std::vector<Vec3> corners{line.front()};
    for (size_t first = 1, last = 1; first + 1 < line.size(); first = ++last) {
        while (last + 2 < line.size() && Distance(line[last], line[last + 1]) < LongestOfArc &&
               turnAt(last + 1) * turnAt(first) > 0)
            ++last;
        const Vec3 in = Normalized(line[first] - line[first - 1]), out = Normalized(line[last + 1] - line[last]);
        const std::optional<Vec3> corner = VectorExtensions::FindSegmentCrossing(
            line[first], line[first] + in * LongestLeg, line[last], line[last] - out * LongestLeg, /*flat=*/false);
        if (corner && last > first) corners.push_back(*corner);
        else corners.insert(corners.end(), line.begin() + static_cast<long>(first), line.begin() + static_cast<long>(last) + 1);
    }
    corners.push_back(line.back());
    return corners;
}

// What is left of a corner counts as a bend of a few metres.
float StreetBend::RadiusAt(std::span<const Vec3> line, size_t index) {
    constexpr float LongestBend = 10, Straight = 0.001f;  // metres, radians
    const Vec3 in = line[index] - line[index - 1], out = line[index + 1] - line[index];
    return std::min((Length(in) + Length(out)) / 2, LongestBend) / std::max(AngleBetween(in, out), Straight);
}

std::vector<float> StreetBend::SpeedLimits(const Path& lane) {
    constexpr float Comfort = 3.5f;  // metres a second squared, sideways
    const std::vector<Vec3> points = lane.WaypointPositions();
    std::vector<float> limits(points.size(), lane.pathSpeedLimit);
    for (size_t i = 1; i + 1 < points.size(); ++i) {
        limits[i] = std::min(lane.pathSpeedLimit, std::sqrt(Comfort * RadiusAt(points, i)) * 3.6f);
    }
    return limits;
}

void StreetBend::SlowDown(const Path& lane, std::span<const float> before) {
    constexpr float Slack = 0.1f;  // km/h
    const std::vector<float> limits = SpeedLimits(lane);
    for (size_t i = 1; i + 1 < limits.size(); ++i) {
        float& limit = lane.wayPoints[i]->speedLimit;
        if (limit == lane.pathSpeedLimit || (i < before.size() && std::abs(limit - before[i]) < Slack)) limit = limits[i];
    }
}

// The middle of a bus is on its lane, and its corners are farther out. The car beside it is off its own line, too.
static float RoomForTail(float radius, float laneWidth) {
    constexpr float HalfLength = BusLength / 2, HalfWidth = BusWidth / 2, BothSwing = 1.25f;
    constexpr float Tightest = 4, Enough = 4;  // metres: the radius of a lane, and its width
    const float lane = std::max(radius - laneWidth / 2, Tightest);
    const float reach = std::sqrt((lane + HalfWidth) * (lane + HalfWidth) + HalfLength * HalfLength) - lane;
    const float room = BothSwing * (reach - HalfWidth) - std::max(laneWidth - Enough, 0.0f);
    return room > 0.01f ? room : 0;
}

StreetBend StreetBend::At(std::span<const Vec3> line, size_t index, float laneWidth, float open) {
    constexpr float Longest = 2;    // outside, where a needle would reach across other streets
    constexpr float Innermost = 4;  // inside, where it would do so once the line nearly turns back
    const Vec3 in = Normalized(Flat(line[index] - line[index - 1])), out = Normalized(Flat(line[index + 1] - line[index]));
    const float miter = 1 / std::max(std::cos(AngleBetween(in, out) / 2), 1 / Innermost);
    const bool isLeftTurn = Cross(in, out).y < 0;
    StreetBend bend{.LeftMiter = isLeftTurn ? miter : std::min(miter, Longest),
                    .RightMiter = isLeftTurn ? std::min(miter, Longest) : miter};

    // Half a bus before a bend and behind it, its ends still swing out. Then the lanes close up again, as they must before the
    // next street. Near a junction they do so late: the tail of a bus that has just left it passes those who wait there.
    constexpr float Swings = 6;  // metres
    // On the ground, since a slope swings nothing out.
    const auto radiusAt = [&](size_t i) {
        return RadiusAt(std::array{Flat(line[i - 1]), Flat(line[i]), Flat(line[i + 1])}, 1);
    };
    float toEnd = Reach;
    for (const int step : {-1, 1}) {
        float way = 0;
        size_t i = index;
        for (; i > 0 && i + 1 < line.size() && way < Reach; i += step) {
            const float share = std::min((Reach - way) / (Reach - Swings), 1.0f);
            bend.Room = std::max(bend.Room, RoomForTail(radiusAt(i), laneWidth) * share);
            way += Distance(line[i], line[i + step]);
        }
        toEnd = std::min(toEnd, way);
    }
    bend.Room *= std::min(toEnd / open, 1.0f);
    return bend;
}

void StreetBend::TakeOutLoops(std::vector<Vec3>& line) {
    constexpr float LongestLoop = 60;  // metres; beyond, the street itself leads back to where it was
    for (size_t i = 0; i + 3 < line.size(); ++i) {
        float loop = 0;
        for (size_t end = i + 2; end + 1 < line.size() && loop < LongestLoop;
             loop += Distance(line[end], line[end - 1]), ++end) {
            const auto crossing =
                VectorExtensions::FindSegmentCrossing(line[i], line[i + 1], line[end], line[end + 1], /*flat=*/false);
            if (crossing)
                std::fill(line.begin() + static_cast<long>(i) + 1, line.begin() + static_cast<long>(end) + 1, *crossing);
        }
    }
}

}  // namespace city
