#pragma once

#include "city/ground/FootprintGrid.h"
#include "engine/base/Random.h"

#include <functional>
#include <optional>

namespace city {

struct PlaceAtLine {
    size_t Line = 0;
    float Metres = 0;    // from the line's start
    float Distance = 0;  // from where the search began
};

// Straight lines along which places are searched, numbered in the order in which they were added.
class Lines {
public:
    void Add(const Edge& line);
    void Shorten(size_t number, Vec2 newEnd) { lines_[number].To = newEnd; }
    const Edge& operator[](size_t number) const { return lines_[number]; }
    bool IsEmpty() const { return lines_.empty(); }

    Vec2 AnyPoint(RandomGenerator& random) const;  // each metre of line is as likely as any other
    // The nearest place that `accept` takes. It is offered places half a metre apart, in widening circles.
    std::optional<PlaceAtLine> FindNearest(Vec2 point, float within,
                                           const std::function<bool(const PlaceAtLine&)>& accept) const;

private:
    void AddPlaces(size_t number, Vec2 point, float reach, std::vector<PlaceAtLine>& places) const;

    std::vector<Edge> lines_;
    std::vector<double> ends_;  // the running sum of their lengths
    FootprintGrid grid_;
};

}  // namespace city
