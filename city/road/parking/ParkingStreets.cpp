/*
 * Sets ready-made parking streets into a share of the long two-way streets of a road network. The
 * candidates are gathered as pairs of connected nodes, a seeded shuffle picks some of them, and a
 * template for their lane count is copied to the middle between the two nodes of each pick. The
 * copies become children of the road parent.
 */
#include "city/road/ParkingStreets.h"

#include "city/road/CityEditorBookmarks.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficNode.h"
#include "engine/base/Random.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Stage.h"

namespace city {
namespace {

struct Street {
    const TrafficNode *From, *To;
};

// Each street once: from the end that looks along x or z.
std::vector<Street> FindLongStreets(const RoadParent& roads) {
    constexpr float Clearance = 10;  // metres at each end, in which a car waits for the lights
    std::vector<Street> streets;
    for (const TrafficNode* node : roads.Owner().GetAllInChildren<TrafficNode>()) {
        const Vec3 ahead = node->Owner().Forward();
        // The ends of a street look opposite ways, so the sums have opposite signs: (0, 0, 1)
        // gives 1 and is kept, (0, 0, -1) gives -1 and is skipped.
        if (node->isOneWay || node->lockPathAutoCreation || node->laneCount > 3 || ahead.x + ahead.z <= 0) continue;
        const TrafficNode* facing = node->CastConnectedNode({});
        if (!facing || facing->isOneWay || facing->laneCount != node->laneCount) continue;
        const float length = Distance(node->Owner().Position(), facing->Owner().Position());
        if (length >= ParkingStreetLength + 2 * Clearance) streets.push_back({node, facing});
    }
    return streets;
}

}  // namespace

RoadSegment* AddParkingStreet(RoadParent& roads, const Vec3& position, float yaw, int lanes) {
    const SceneObject* prefab = Assets::LoadTemplate(fmt::format("{}ParkingStreet{}", CityEditorBookmarks::ROADS_PATH, lanes));
    if (!prefab) return nullptr;
    SceneObject& object = roads.GetStage().Copy(*prefab, &roads.Owner());
    object.SetPositionAndRotation(position, AngleAxis(yaw, Up));
    RoadSegment* segment = object.Get<RoadSegment>();
    if (segment) segment->RegenerateIds();
    return segment;
}

int AddParkingStreets(RoadParent& roads, float share, int seed) {
    if (share <= 0) return 0;
    std::vector<Street> streets = FindLongStreets(roads);
    // Rounds up, so that even a small share gives a street: 0.25 of 10 is 2.5 and becomes 3. The
    // cap at 1 keeps the count within the list.
    const auto count = static_cast<int>(std::ceil(std::min(share, 1.0f) * static_cast<float>(streets.size())));
    RandomGenerator random = RandomGenerator::FromIndex(static_cast<uint32_t>(seed));
    for (int i = 0; i < count; ++i) {
        // Place i gets a random street out of those not used yet, so none is taken twice.
        std::swap(streets[i], streets[random.NextInt(i, static_cast<int>(streets.size()))]);
        const SceneObject &from = streets[i].From->Owner(), &to = streets[i].To->Owner();
        // A null ends the run, and i is then the number of streets placed before it.
        if (!AddParkingStreet(roads, (from.Position() + to.Position()) * 0.5f, from.EulerAngles().y,
                              streets[i].From->laneCount))
            return i;
    }
    return count;
}

}  // namespace city
