#pragma once

#include "city/road/RoadTypes.h"
#include "engine/scene/Component.h"

#include <string>

namespace city {

// A piece of road: the root of its traffic nodes, their paths, its crossroad and its pedestrian nodes.
class RoadSegment : public Component {
public:
    std::string shortTitleName = "RoadTitle";

    // Lets the next connection make the external paths anew.
    void ResetNodes();
    void ConnectNodes(const AutoConnectionSettings& settings);
    void BakeData() {
        BakeIntersections();
        BakeObjects();
    }
    void BakeIntersections();  // finds where its paths cross. Each segment may do so on a thread of its own
    void BakeObjects();        // every road object in it
    // Makes the segment and all below it a road of its own: after copying one, whose ids would stand for two roads.
    void RegenerateIds();
};

}  // namespace city
