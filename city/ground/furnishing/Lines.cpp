/*
 * Keeps straight lines under the number in which they were added, and finds places on them. The
 * list, the running total of lengths and the grid grow together, so one number means the same line
 * in all three.
 */
#include "city/ground/furnishing/Lines.h"

namespace city {

void Lines::Add(const Edge& line) {
    lines_.push_back(line);
    ends_.push_back((ends_.empty() ? 0 : ends_.back()) + line.Length());
    grid_.Add(Footprint::Around(line, 0));
}

// Longer lines are drawn more often. With lines of 3 m and 5 m the totals are 3 and 8; a draw of 4
// m falls on the second, 8 - 4 = 4 m from its start. There must be a line.
Vec2 Lines::AnyPoint(RandomGenerator& random) const {
    const double metres = random.NextFloat() * ends_.back();
    const auto number = static_cast<size_t>(std::ranges::lower_bound(ends_, metres) - ends_.begin());
    return lines_[number].At(static_cast<float>(ends_[number] - metres));
}

// The steps count from the line's nearest point, so that this one is among them.
void Lines::AddPlaces(size_t number, Vec2 point, float reach, std::vector<PlaceAtLine>& places) const {
    constexpr float Step = 0.5f;
    const Edge& line = lines_[number];
    const Vec2 direction = line.Direction();
    const float foot = line.MetresTo(point);
    // Rounding down keeps the steps on the line: with the foot at 1.2 m of a 2 m line, the places
    // are at 0.2, 0.7, 1.2 and 1.7 m.
    const auto before = static_cast<int>(std::min(foot, reach) / Step);
    const auto after = static_cast<int>(std::min(line.Length() - foot, reach) / Step);
    for (int step = -before; step <= after; ++step) {
        const float metres = foot + static_cast<float>(step) * Step;
        places.push_back({number, metres, LengthOf(line.From + direction * metres - point)});
    }
}

std::optional<PlaceAtLine> Lines::FindNearest(Vec2 point, float within,
                                              const std::function<bool(const PlaceAtLine&)>& accept) const {
    constexpr float FirstReach = 4;
    const Extent& all = grid_.Bounds();
    // No line reaches beyond this, so an endless `within` becomes finite and the loop ends.
    const float farthest = LengthOf(all.Middle() - point) + LengthOf(all.High - all.Low);
    if (!std::isfinite(farthest)) return std::nullopt;  // there are no lines, or the point is none
    within = std::min(within, farthest);

    std::vector<PlaceAtLine> places;
    // Searches in widening rings, for 10 m with reaches of 4, 8 and 10. Starting at -1 lets a
    // place at distance 0 count.
    for (float searched = -1, reach = FirstReach; searched < within; searched = reach, reach *= 2) {
        reach = std::min(reach, within);
        places.clear();
        for (const size_t number : grid_.Near(Extent{point, point}.Grown(reach))) AddPlaces(number, point, reach, places);
        // Nearer places were refused in an earlier round, and farther ones wait, since a line not
        // yet fetched may have a nearer one.
        std::erase_if(places, [&](const PlaceAtLine& place) { return place.Distance <= searched || place.Distance > reach; });
        // Places at equal distance keep the order of their lines, so the result is repeatable.
        std::ranges::stable_sort(places, {}, &PlaceAtLine::Distance);
        if (const auto found = std::ranges::find_if(places, accept); found != places.end()) return *found;
    }
    return std::nullopt;
}

}  // namespace city
