/*
 * Works out once which paths, lights and pedestrian nodes of a road piece belong together, so that
 * later questions are mere lookups by path. Bake empties the last result, lets the road segments
 * bake themselves, and then collects from the nodes and crossroads below its object. The results
 * refer to those objects, so they have to be baked again when the piece is changed.
 */
#include "city/demos/tiles/RuntimeSegment.h"

#include "city/road/Path.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficLightObject.h"
#include "city/road/TrafficNodeExtension.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

namespace city::tiles {

RECORD(BakedData) {
    field("NeighboardsPaths", &BakedData::NeighboardsPaths);
    field("ParallelPaths", &BakedData::ParallelPaths);
    field("CustomNode", &BakedData::CustomNode);
}

RECORD(CrossroadData) { field("Lights", &CrossroadData::Lights); }

COMPONENT(RuntimeSegment) {
    field("addOnAwake", &RuntimeSegment::addOnAwake).Help("It counts as placed from when it is switched on");
    field("bakedData", &RuntimeSegment::bakedData).Hidden();
    field("crossroadData", &RuntimeSegment::crossroadData).Hidden();
    field("pedestrianNodes", &RuntimeSegment::pedestrianNodes).Hidden();
    field("paths", &RuntimeSegment::paths).Hidden();
}

namespace {

// Those of the neighbouring lanes that run beside the path to its end.
std::vector<Ref<Path>> FindParallels(const TrafficNode& node, const Path& path) {
    std::vector<Ref<Path>> parallels;
    const int lane = path.SourceLaneIndex();
    // Lane 0 asks for lanes -1 and 1; a lane that the node does not have gives null and is passed
    // over.
    for (const int beside : {lane - 1, lane + 1}) {
        const LaneArray* other = node.TryToGetLaneData(beside, path.IsExternal());
        if (!other) continue;
        std::ranges::copy_if(other->paths, std::back_inserter(parallels), [&](const Ref<Path>& candidate) {
            return candidate && candidate->connectedTrafficNode == path.connectedTrafficNode;
        });
    }
    return parallels;
}

bool HasCustomNode(const Path& path) {
    return std::ranges::any_of(path.wayPoints, [](const Ref<PathNode>& waypoint) { return waypoint && waypoint->customGroup; });
}

// Baking informs of each end that leads nowhere, as all ends of a tile do until it is placed.
void BakeOpenEnded(const SceneObject& tile) {
    std::vector<LogLine> lines;
    {
        const LogCapture capture;
        for (RoadSegment* segment : tile.GetAllInChildren<RoadSegment>()) segment->BakeData();
        lines = capture.Lines();
    }
    // Written only after the capture has ended, so that these lines reach the log itself. Those of
    // level Information and below are dropped, while warnings and errors still come through.
    for (const LogLine& line : lines)
        if (line.Level > LogLevel::Information) Log::Write(line.Level, line.Text);
}

}  // namespace

const std::vector<Ref<Path>>* RuntimeSegment::GetNeighbourPaths(Path& path) const {
    const BakedData* data = bakedData.Find(path);
    return data ? &data->NeighboardsPaths : nullptr;
}

const std::vector<Ref<Path>>* RuntimeSegment::GetParallelPaths(Path& path) const {
    const BakedData* data = bakedData.Find(path);
    return data ? &data->ParallelPaths : nullptr;
}

void RuntimeSegment::Bake() {
    bakedData.Clear();
    crossroadData.Clear();
    pedestrianNodes.clear();
    paths.clear();
    BakeOpenEnded(Owner());
    for (PedestrianNode* node : Owner().GetAllInChildren<PedestrianNode>()) pedestrianNodes.emplace_back(node);
    BakeLights();
    for (const TrafficNode* node : Owner().GetAllInChildren<TrafficNode>()) BakePaths(*node);
}

void RuntimeSegment::BakeLights() {
    // Each crossroad gets its entry first, so one without lights has an empty list. A post whose
    // crossroad has no entry, because it is not part of this piece, is left out below.
    for (TrafficLightCrossroad* crossroad : Owner().GetAllInChildren<TrafficLightCrossroad>()) crossroadData[crossroad];
    for (TrafficLightObject* post : Owner().GetAllInChildren<TrafficLightObject>()) {
        post->autoRegister = false;
        if (CrossroadData* data = crossroadData.Find(post->trafficLightCrossroad)) data->Lights.emplace_back(post);
    }
}

void RuntimeSegment::BakePaths(const TrafficNode& node) {
    const auto bake = [&](Path& path) {
        paths.emplace_back(path);
        BakedData& data = bakedData[path];
        // The path came from this node, so its lane is there and needs no test for null. The list
        // is copied, and taking the path out of the copy leaves the lane's own list whole.
        data.NeighboardsPaths = node.TryToGetLaneData(path.SourceLaneIndex(), path.IsExternal())->paths;
        std::erase(data.NeighboardsPaths, Ref<Path>(path));
        data.ParallelPaths = FindParallels(node, path);
        data.CustomNode = HasCustomNode(path);
    };
    TrafficNodeExtension::IterateAllPaths(node, bake, /*includeExternal=*/true);
}

}  // namespace city::tiles
