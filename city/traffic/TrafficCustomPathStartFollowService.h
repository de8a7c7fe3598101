#pragma once

#include "city/utility/SingletonSceneComponent.h"
#include "engine/entities/Component.h"

#include <span>

namespace city {

// Lets code outside the traffic tell single cars of the default world where to drive.
class TrafficCustomPathStartFollowService : public SingletonSceneComponent<TrafficCustomPathStartFollowService> {
public:
    // The car takes these paths, by their global indexes, and waits at the end of the last. The first is the one that it is on,
    // one that leaves the same lane, or its next. False, after a line in the log, when the car stays as it was.
    static bool SetFollowPath(Entity car, std::span<const int> paths);
    // It chooses for itself again.
    static void RemoveFollowPath(Entity car);
};

}  // namespace city
