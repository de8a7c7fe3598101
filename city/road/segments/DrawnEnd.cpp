/*
 * Treats either end of a drawn street alike, by turning its line so that it leads to the end in
 * question. Of and WithoutPlaces make such an end from a traffic node if the street has a line;
 * the other methods read that line, shorten it or measure the room before the parking places.
 * Changes go back through the street in its own direction.
 */
#include "city/road/DrawnEnd.h"

#include "city/road/PathHelper.h"
#include "city/road/RoadSegmentCreator.h"
#include "city/road/parking/ParkedRows.h"

namespace city {

std::optional<DrawnEnd> DrawnEnd::Of(const TrafficNode* node) {
    auto* street = node ? node->Owner().GetInParents<RoadSegmentCreator>(/*includeInactive=*/true) : nullptr;
    const bool isEnd = street && (street->TryToGetNode(0) == node || street->TryToGetNode(1) == node);
    return isEnd && !street->drawnStreet.Line().empty() ? std::optional(DrawnEnd(*street, *node)) : std::nullopt;
}

std::optional<DrawnEnd> DrawnEnd::WithoutPlaces(const TrafficNode* node) {
    const std::optional<DrawnEnd> end = Of(node);
    // A street can also have a line that is derived from its lanes, without a custom path. Those
    // are turned away here.
    return end && end->Street().drawnStreet.CustomPath() ? end : std::nullopt;
}

std::array<DrawnEnd, 2> DrawnEnd::BothOf(RoadSegmentCreator& street) {
    return {DrawnEnd(street, /*isFirst=*/true), DrawnEnd(street, /*isFirst=*/false)};
}

// Any node but the first counts as the last, so Of checks beforehand that it is an end.
DrawnEnd::DrawnEnd(RoadSegmentCreator& street, const TrafficNode& end) : DrawnEnd(street, street.TryToGetNode(0) == &end) {}

TrafficNode& DrawnEnd::Node() const { return *street_->TryToGetNode(isFirst_ ? 0 : 1); }

std::vector<Vec3> DrawnEnd::Turned(std::vector<Vec3> line) const {
    // Turning twice restores the order, so this serves both for reading the line and for writing
    // it back.
    if (isFirst_) std::ranges::reverse(line);
    return line;
}

std::vector<Vec3> DrawnEnd::LineTo() const { return Turned(street_->drawnStreet.Line()); }

void DrawnEnd::SetLineTo(std::vector<Vec3> line) const { street_->drawnStreet.SetCustomPath(Turned(std::move(line))); }

Vec3 DrawnEnd::LastStretch() const {
    const std::vector<Vec3> line = LineTo();
    return line.back() - line[line.size() - 2];
}

bool DrawnEnd::Shorten(float metres) const {
    constexpr float LeastLength = 15;
    const std::vector<Vec3> line = LineTo();
    // At least 15 m must remain: a street of 30 m can lose 15 m, but not 20 m, and then stays
    // unchanged.
    if (PathHelper::LengthOf(line) < metres + LeastLength) return false;
    street_->drawnStreet.ChangeBesidePlaces([&] { SetLineTo(PathHelper::Shortened(line, metres)); });
    return true;
}

std::optional<float> DrawnEnd::MetresToPlaces() const {
    const std::vector<Vec3> line = LineFrom();
    std::optional<float> nearest;
    for (const Vec3& place : PlacesOf(*street_)) {
        const float metres = PathHelper::MetresAlong(line, place);
        nearest = std::min(metres, nearest.value_or(metres));
    }
    return nearest;
}

std::optional<float> DrawnEnd::RoomBeforePlaces() const {
    constexpr float BesidePlaces = DrawnStreet::RoomBesidePlaces - DrawnStreet::Gap, BehindBend = 15;  // metres
    constexpr float Straight = 0.999f;                                                                 // a cosine
    const std::optional<float> toPlaces = MetresToPlaces();
    if (!toPlaces) return std::nullopt;
    const std::vector<Vec3> line = LineFrom();
    const Vec3 out = Normalized(line[0] - line[1]);
    float straight = 0;
    // Each stretch is compared with the first one, not with the one before it, so a slow bend made
    // of many small turns also ends the straight part.
    for (size_t i = 1; i < line.size() && Dot(Normalized(line[i - 1] - line[i]), out) > Straight; ++i)
        straight += Distance(line[i - 1], line[i]);
    // The tighter limit counts: if the street bends after 40 m and the places are far off, 25 m
    // are left. Zero means no room, while an empty result means that there are no places.
    return std::max(std::min(*toPlaces - BesidePlaces, straight - BehindBend), 0.0f);
}

}  // namespace city
