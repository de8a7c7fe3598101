/*
 * Works out where a ring of points can be cut into two streets so that the corners beside the cuts
 * keep a wide radius. The measure throughout is the radius that fits on a stretch once its
 * straight part is taken off. Thin removes points while that makes the cuts better, BeginAtWidest
 * and FindSecondCut choose stretches, and Part gives the points between two cuts.
 */
#include "city/road/segments/ClosedLine.h"

#include "city/road/DrawnStreet.h"
#include "city/road/PathHelper.h"
#include "city/road/segments/StreetBend.h"

namespace city {

float ClosedLine::LegAt(size_t i) const { return StreetBend::LegOfArc(Before(i), At(i), At(i + 1)); }

float ClosedLine::RadiusBeside(size_t stretch, float straight) const {
    constexpr float Lead = 4;  // metres, before a bend and behind it
    // A leg here is in metres per metre of radius, and the corners at both ends share the stretch.
    // With 100 m, 20 m of them straight, and legs of 1 and 1, it is (100 - 20 - 8) / 2 = 36. The
    // result is negative if the stretch is too short, and 0.1 avoids a division by zero between
    // nearly straight corners.
    return (LengthOf(stretch) - straight - 2 * Lead) / std::max(LegAt(stretch) + LegAt(stretch + Count() - 1), 0.1f);
}

float ClosedLine::RadiusBesideCut(size_t stretch) const { return RadiusBeside(stretch, DrawnStreet::Gap); }

float ClosedLine::RadiusOfCuts(float enough) const {
    float best = -INFINITY, second = -INFINITY;
    for (size_t i = 0; i < Count(); ++i) {
        const float radius = std::min(RadiusBesideCut(i), enough);
        // Must run before best changes, as the old best may become the second. Radii of 5, 9 and 7
        // leave 9 and 7, so 16.
        second = std::max(second, std::min(best, radius));
        best = std::max(best, radius);
    }
    return best + second;
}

size_t ClosedLine::FindSecondCut(float enough) const {
    constexpr float Alike = 3;  // metres
    const auto worth = [&](size_t stretch) {
        // From near 0 beside the first stretch to 1 opposite it. Of 8 stretches, number 4 gains 3
        // m and number 1 gains 0.75 m, so number 4 wins even with a radius 2 m smaller.
        const float away = 2 * static_cast<float>(std::min(stretch, Count() - stretch)) / static_cast<float>(Count());
        return std::min(RadiusBesideCut(stretch), enough) + Alike * away;
    };
    size_t best = 1;
    for (size_t i = 2; i < Count(); ++i) {
        if (worth(i) > worth(best)) best = i;
    }
    return best;
}

void ClosedLine::Thin(float enough) {
    constexpr size_t Fewest = 5;
    Vec3 last = Points.front();
    for (std::optional<size_t> taken; Count() > Fewest; taken.reset()) {
        // The infinities let no equal sum win: a point goes only if the radii grow. Among such
        // points the smaller bend decides, in whole metres, and then the distance from the point
        // taken last.
        std::tuple best(RadiusOfCuts(enough), INFINITY, INFINITY);
        for (size_t i = 0; i < Count(); ++i) {
            const float bend = Distance(PathHelper::NearestPoint(Before(i), At(i + 1), At(i)), At(i));
            const std::tuple worth(Without(i).RadiusOfCuts(enough), -std::round(bend), Distance(At(i), last));
            if (worth <= best) continue;
            best = worth;
            taken = i;
        }
        if (!taken) return;
        last = At(*taken);
        *this = Without(*taken);
    }
}

ClosedLine ClosedLine::Without(size_t i) const {
    ClosedLine ring = *this;
    ring.Points.erase(ring.Points.begin() + static_cast<std::ptrdiff_t>(i));
    return ring;
}

void ClosedLine::BeginAtWidest(float straight) {
    size_t widest = 0;
    float most = -INFINITY;
    for (size_t i = 0; i < Count(); ++i) {
        const float radius = (LengthOf(i) - straight) / std::max({LegAt(i), LegAt(i + Count() - 1), 0.1f});
        if (radius <= most) continue;
        widest = i;
        most = radius;
    }
    std::ranges::rotate(Points, Points.begin() + static_cast<std::ptrdiff_t>(widest));
}

std::vector<Vec3> ClosedLine::Part(size_t from, size_t to) const {
    constexpr float HalfGap = DrawnStreet::Gap / 2;
    std::vector<Vec3> part{(At(from) + Before(from)) * 0.5f + Along(from) * HalfGap};
    // Stretch `to` ends at point `to`, beyond the cut, so that point is left out. Indices wrap, so
    // `to` may exceed the count.
    for (size_t i = from; i < to; ++i) part.push_back(At(i));
    part.push_back((At(to) + Before(to)) * 0.5f - Along(to) * HalfGap);
    return part;
}

}  // namespace city
