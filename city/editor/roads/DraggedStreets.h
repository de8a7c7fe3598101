#pragma once

#include "city/road/DrawnStreet.h"
#include "city/road/LaneRules.h"

#include <array>
#include <tuple>

namespace city {

class RoadSegmentCreator;
class RoadSegmentPlacer;
class TrafficNode;

// How the street was drawn, if the drags since then are all that has changed it. Else its line as it is.
std::vector<Vec3> LineBeforeDrags(const DrawnStreet& street);

// A street between two junctions, one of which was dragged so near to the other that it had no room. It is there again once it
// has.
struct LostStreet {
    std::array<Ref<TrafficNode>, 2> Arms;  // before its ends
    std::array<Vec3, 2> PlacesOfArms;      // when it was drawn
    std::tuple<int, float, float, bool, bool> LaneSettings;
    std::tuple<float, int, bool, float> LimitsAndFootpaths;
    LaneRules Lanes;
    std::optional<LaneRules> LanesInPlace;  // between the arms, which have joined
    std::vector<Vec3> Drawn;

    bool IsAsItWasLost() const;  // nobody has changed what lies there now
    bool HasRoom() const;
};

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

    std::vector<LostStreet> TakeThoseWithRoom();
    void TakeUp(RoadSegmentCreator& street, const LostStreet& lost);  // before they are led back

private:
    struct InHand {
        Ref<RoadSegmentCreator> Street;
        DraggedCourse Course;
        std::optional<LostStreet> Before;  // none where it ends openly, or has parking places
    };
    DraggedCourse& CourseOf(RoadSegmentCreator& street);

    std::vector<InHand> inHand_;
    std::vector<LostStreet> lost_;
};

}  // namespace city
