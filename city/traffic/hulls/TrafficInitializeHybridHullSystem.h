#pragma once

#include "city/traffic/TrafficCarPool.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

namespace city {

// Gives each new hybrid car its hull, once, and ties the two together.
class TrafficInitializeHybridHullSystem : public System {
public:
    void Initialize(TrafficCarPoolGlobal& pool) { pool_ = pool; }

private:
    void OnUpdate() override;
    void GiveHull(Entity car, EntityType type, int model);
    bool LinkAdapter(Entity car, SceneObject& hull);

    Query<On<CarLoadHullTag, LocalTransform, CarModelComponent>, Absent<TrafficWagonComponent>> bare_{Required};
    Ref<TrafficCarPoolGlobal> pool_;
};

}  // namespace city
