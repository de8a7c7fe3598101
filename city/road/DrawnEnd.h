#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"

#include <array>
#include <optional>
#include <vector>

namespace city {

class RoadSegmentCreator;
class TrafficNode;

// An end of a drawn street, and the street as one sees it from there.
class DrawnEnd {
public:
    // None for other nodes, such as the arm of a junction or a parking place, and for null.
    static std::optional<DrawnEnd> Of(const TrafficNode* node);
    static std::optional<DrawnEnd> WithoutPlaces(const TrafficNode* node);  // nor of a street with places for parking
    static std::array<DrawnEnd, 2> BothOf(RoadSegmentCreator& street);
    DrawnEnd(RoadSegmentCreator& street, const TrafficNode& end);

    RoadSegmentCreator& Street() const { return *street_; }
    TrafficNode& Node() const;
    bool IsFirst() const { return isFirst_; }  // the street's own line begins here
    DrawnEnd Far() const { return {*street_, !isFirst_}; }

    std::vector<Vec3> LineTo() const;  // the middle of the street, up to here
    std::vector<Vec3> LineFrom() const { return Far().LineTo(); }
    void SetLineTo(std::vector<Vec3> line) const;
    Vec3 LastStretch() const;  // the way to here from the point before
    // Turns a line that runs as the street's own does, so that it leads up to here, or back again.
    std::vector<Vec3> Turned(std::vector<Vec3> line) const;

    bool Shorten(float metres) const;             // false where too little would be left
    std::optional<float> MetresToPlaces() const;  // for parking, along the line; none without any
    // By which the end can move back. Places fix the line beside them, so it only moves along the straight part before them,
    // and not up to them. None without any.
    std::optional<float> RoomBeforePlaces() const;

private:
    DrawnEnd(RoadSegmentCreator& street, bool isFirst) : street_(&street), isFirst_(isFirst) {}

    RoadSegmentCreator* street_;
    bool isFirst_;
};

}  // namespace city
