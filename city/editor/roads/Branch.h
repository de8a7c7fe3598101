#pragma once

#include "city/editor/roads/RoadTools.h"

namespace city {

// What a click means on a road that another street shall join.
class Branch {
public:
    // None beside the roads, and on an end of one.
    static std::optional<Branch> At(Object* target, const Vec3& point);

    // Gives the arm for a street with so many lanes that comes from there. On a street, it belongs to a new junction; a
    // junction that is there gets one more. Null, after a line in the log, where there is no room.
    TrafficNode* Build(RoadTools& tools, const Vec3& from, int lanes) const;

    const Vec3& Point() const { return point_; }
    const RoadSegmentCreator* Road() const { return road_.Get(); }  // null when it is gone

private:
    TrafficNode* BuildJunction(RoadTools& tools, const Vec3& from, int lanes) const;

    Ref<RoadSegmentCreator> road_;
    Ref<Path> lane_;  // of a street
    bool isStreet_ = false;
    Vec3 point_{0, 0, 0};
};

}  // namespace city
