#pragma once

#include "city/road/RoadTypes.h"
#include "engine/base/Dictionary.h"
#include "engine/scene/Component.h"

#include <vector>

namespace city::tiles {

struct BakedData {
    std::vector<Ref<Path>> NeighboardsPaths;  // the others that leave from its lane
    std::vector<Ref<Path>> ParallelPaths;     // those of the lanes beside it that lead to the same node
    bool CustomNode = false;                  // one of its waypoints has traffic groups of its own
};

struct CrossroadData {
    std::vector<Ref<TrafficLightObject>> Lights;
};

// A piece of real road that can be put into a scene while the game runs. What belongs together in it is worked out beforehand.
// Being placed does not join it to the running traffic.
class RuntimeSegment : public Component {
public:
    bool addOnAwake = false;  // it counts as placed from when it is switched on

    // The last bake.
    Dictionary<Ref<Path>, BakedData> bakedData;
    Dictionary<Ref<TrafficLightCrossroad>, CrossroadData> crossroadData;
    std::vector<Ref<PedestrianNode>> pedestrianNodes;
    std::vector<Ref<Path>> paths;

    bool Placed() const { return placed_; }
    void PlaceSegment() { placed_ = true; }
    void RemoveSegment() { placed_ = false; }

    // Null for a path that was not baked.
    const std::vector<Ref<Path>>* GetNeighbourPaths(Path& path) const;
    const std::vector<Ref<Path>>* GetParallelPaths(Path& path) const;
    // Of all road segments at and below its object. Their nodes report that nothing lies beyond them, which is as it should be.
    void Bake();

    void OnEnable() override { placed_ |= addOnAwake; }

private:
    void BakeLights();
    void BakePaths(const TrafficNode& node);

    bool placed_ = false;
};

}  // namespace city::tiles
