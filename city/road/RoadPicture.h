#pragma once

#include "city/City.h"
#include "engine/render/DrawList.h"

namespace engine {
class Stage;
}

namespace city {

struct RoadPictureSettings {
    float Seconds = 0;        // into the light cycles
    bool Paths = true;        // the lines that cars follow
    bool Pedestrians = true;  // where one can walk
};

// All roads of a stage, seen from above.
void DrawRoads(const Stage& stage, DrawList& list, const RoadPictureSettings& settings = {});

}  // namespace city
