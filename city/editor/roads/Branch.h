#pragma once

#include "city/editor/roads/RoadTools.h"
#include "city/editor/roads/StreetEnds.h"

namespace city {

struct NewArm {
    Ref<TrafficNode> Node;
    std::vector<MovedEnd> Others;  // of its junction, which grows for it, and the ends of its streets, which give way
};

// What a click means on a road that another street shall join.
class Branch {
public:
    // None beside the roads.
    static std::optional<Branch> At(Object* target, const Vec3& point);

    bool IsStreet() const { return !middle_.empty(); }  // which gets a junction once the other street is drawn
    // In the street's middle. What comes nearly at a right angle comes so.
    Vec3 PlaceFrom(const Vec3& from) const;
    // Of a junction, or a bend that becomes one: a free one, or a new one, which is added to the list. Null, after a line in
    // the log, where the road takes none.
    TrafficNode* ArmTowards(const Vec3& towards, std::vector<NewArm>& added) const;
    // Whether a street leaves the junction in nearly the same direction, so that another one would lie upon it or beside it.
    static constexpr int LeastAngle = 15;  // degrees between them
    bool HasStreetBeside(const Vec3& towards) const;
    // Of a street that leads straight from where it was clicked to an end that looks there, too, and leads nowhere yet: that
    // end. The other street goes on from it, and not upon this one. Null: there is none.
    TrafficNode* OpenEndTowards(const Vec3& towards) const;

    const Vec3& Point() const { return point_; }
    const RoadSegmentCreator* Road() const { return road_.Get(); }  // null when it is gone

private:
    TrafficNode* FreeArm(const Vec3& towards) const;

    Ref<RoadSegmentCreator> road_;
    std::vector<Vec3> middle_;  // of a street
    Vec3 point_{0, 0, 0};
};

}  // namespace city
