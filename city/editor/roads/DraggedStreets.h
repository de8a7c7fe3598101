#pragma once

#include "city/City.h"
#include "engine/base/Maths.h"
#include "engine/scene/Object.h"

#include <array>
#include <vector>

namespace city {

class RoadSegmentCreator;
class RoadSegmentPlacer;
class TrafficNode;

// A segment that is dragged takes the ends of its streets along, and they bend. Worked out from what the last drag left, those
// bends would stay when it is dragged back. So a street keeps the line that it was drawn with until its designer changes it.
class DraggedStreets {
public:
    // Before each move of a segment, which takes these ends along.
    void Move(RoadSegmentCreator& segment, const std::vector<TrafficNode*>& ends, const Vec3& offset);
    // Once it is let go: what has come back is as it was drawn, and what is still a little aside bends anew from that. A street
    // without room for it goes.
    void LeadBack(RoadSegmentPlacer& placer);
    void Remember();  // after they have been led on to their neighbours

private:
    struct Course {
        std::vector<Vec3> Drawn, Now;
        Vec3 Moved = Zero;                          // the street itself, since it was drawn
        std::array<Vec3, 2> EndsMoved{Zero, Zero};  // what lies before its ends
    };
    struct InHand {
        Ref<RoadSegmentCreator> Street;
        Course Line;
    };
    Course& CourseOf(RoadSegmentCreator& street);

    std::vector<InHand> inHand_;
    std::vector<Course> known_;  // by their lines now, which Control Z may bring back
};

}  // namespace city
