#pragma once

#include "city/utility/SingletonSceneComponent.h"
#include "engine/scene/Event.h"

namespace city::tiles {

class RuntimeSegment;

// Where whoever joins placed segments to the running traffic hears of them. Nothing does so yet: see docs/tiles.md.
class RuntimeRoadManager : public SingletonSceneComponent<RuntimeRoadManager> {
public:
    Event<RuntimeSegment&> OnSegmentAdded, OnSegmentRemoved;
};

}  // namespace city::tiles
