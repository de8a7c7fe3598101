#pragma once

#include "city/traffic/spawning/TrafficCarEntityAuthoring.h"

namespace city {

// A car that is only ever driven by its hull's own controller. Any other car may be, too: it then gets these defaults.
class TrafficCarHybridSceneEntityAuthoring : public TrafficCarEntityAuthoring {
public:
    TrafficCarHybridSceneEntityAuthoring() { hybridScene = true; }
    float maxSteeringAngle = 40;  // degrees, as its controller has it
    bool interpolate = true;      // out of view the hull follows smoothly

    void Bake(Baker& baker) override;
};

// What a template gets and loses when its cars are shown by hulls. Nothing for the other types.
void FitForHull(EntityManager& entities, Entity car, EntityType own);

}  // namespace city
