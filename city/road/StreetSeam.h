#pragma once

#include "city/City.h"
#include "city/road/DrawnStreet.h"
#include "engine/base/Maths.h"
#include "engine/scene/Object.h"

#include <optional>
#include <string>
#include <vector>

namespace city {

class RoadSegmentCreator;
class RoadSegmentPlacer;
class TrafficNode;

// Where a drawn street goes on as another one, as at a stop that was added to it.
class StreetSeam {
public:
    static std::optional<StreetSeam> At(TrafficNode& end);  // none where no drawn street goes on from that end of another

    // Why none should lie there; empty: it may. Both streets end straight, so in a bend they would take its corner off, and it
    // would not come back when the stop moves on.
    static std::string FindBend(const std::vector<Vec3>& line, const Vec3& place, float gap);

    bool IsAt(const TrafficNode& end) const { return &end == end_ && next_; }
    bool LeadsTo(const Vec3& position) const;  // along the line, rather than away from it
    // The seam moves along the line that both streets had at first, as near to the position as there is room. Parking places
    // stay where they are.
    void MoveTo(const Vec3& position);
    // Or into the next street, to the first room at least so many metres on. These places are about to be put back, too.
    void MoveOn(float least, std::vector<Vec3> places);
    const std::string& Obstacle() const { return obstacle_; }  // why it came no nearer; empty: it is there
    // Both become one street, if they are alike and make no ring.
    void Close(RoadSegmentPlacer& placer);

private:
    std::vector<Vec3> WithOwnPlaces(std::vector<Vec3> places) const;
    float MetresNow() const;  // from where the line begins
    DrawnStreet::Cut PlanAt(float metres, std::span<const Vec3> places) const;
    void CutAnew(DrawnStreet::Cut cut);

    Ref<TrafficNode> end_, next_;
    Ref<RoadSegmentCreator> street_, nextStreet_;
    std::vector<Vec3> line_;  // of both
    Vec3 start_{0, 0, 0};
    float gap_ = 0;  // metres between them
    std::string obstacle_;
};

}  // namespace city
