#pragma once

#include "city/road/DrawnStreet.h"
#include "city/road/LostStreet.h"

#include <optional>

namespace city {

class RoadParent;
class RoadSegmentCreator;
class RoadSegmentPlacer;
class TrafficNode;

// How the street was drawn, if the drags since then are all that has changed it. Else its line as it is.
std::vector<Vec3> LineBeforeDrags(const DrawnStreet& street);

// Those that have room again, and are no longer listed as lost.
std::vector<LostStreet> TakeStreetsWithRoom(RoadParent& roads);

// A segment that is dragged takes the ends of its streets along, and they bend. Worked out from what the last drag left, those
// bends would stay when it is dragged back. So a street keeps the line that it was drawn with until its designer changes it.
class DraggedStreets {
public:
    // Before each move of a segment, which takes these ends along.
    void Move(RoadSegmentCreator& segment, const std::vector<TrafficNode*>& ends, const Vec3& offset);
    // Before a junction is turned, whose streets bend to other arms: they are as they were drawn when it has come round. One
    // that was dragged keeps the course that it has.
    void Turn(const std::vector<TrafficNode*>& ends);
    // Once it is let go: what has come back is as it was drawn, and what is still a little aside bends anew from that. A street
    // without room for it goes.
    void LeadBack(RoadSegmentPlacer& placer);
    void Remember();  // after they have been led on to their neighbours

    void TakeUp(RoadSegmentCreator& street, const LostStreet& lost);  // before they are led back

private:
    struct InHand {
        Ref<RoadSegmentCreator> Street;
        DraggedCourse Course;
        std::optional<LostStreet> Before;  // none where it ends openly, or has parking places
    };
    DraggedCourse& CourseOf(RoadSegmentCreator& street);

    std::vector<InHand> inHand_;
};

}  // namespace city
