#pragma once

#include "city/City.h"
#include "engine/base/Clock.h"
#include "engine/base/Maths.h"
#include "engine/entities/Transforms.h"

#include <atomic>
#include <vector>

namespace city {

// Cars move in fixed steps, which are not those of the screen. Here they have a place at any time, one step late.
class SmoothMotion {
public:
    void BeginFrame(double now, float step);  // every frame of the game
    // Threads may ask at the same time, for different entities. One that is new has its place from the next frame on.
    void Smooth(Entity entity, LocalToWorld& latest);

private:
    struct Track {
        uint32_t Version = 0;
        uint32_t Frame = 0;  // that noted the latest place
        LocalToWorld Last, Latest;
    };
    std::vector<Track> tracks_;  // by the entities' indexes
    std::atomic<size_t> neededTracks_ = 0;
    FixedSteps steps_;
    double lastStep_ = 0;  // when everything was at its last place
    uint32_t frame_ = 0;   // counts those with steps
    float share_ = 1;      // of the way from the last place to the latest
};

}  // namespace city
