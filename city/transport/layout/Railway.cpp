#include "city/transport/layout/Railway.h"

#include "city/core/GeneralSettings.h"
#include "city/ground/KeepFree.h"
#include "city/road/Path.h"
#include "city/road/PedestrianNode.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegment.h"
#include "city/road/TrafficLightCrossroad.h"
#include "city/road/TrafficNode.h"
#include "city/run/CityBuilder.h"
#include "city/transport/TrainStation.h"
#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"

namespace city::Railway {

namespace {

constexpr float FromKerb = 19, Radius = 45;
constexpr float StraightSpeed = 60, BendSpeed = 40;  // km/h

struct Stretch {
    std::vector<Vec3> Points;
    Vec3 Heading;  // where it begins
    float SpeedLimit;
    bool BeginsAtStation = false;
};

// In an even number of stretches, so that one begins in the middle. Long ones would make the roads load from afar.
void AddSide(std::vector<Stretch>& ring, const Vec3& from, const Vec3& to, bool hasStation) {
    constexpr float Longest = 120;
    const int count = 2 * static_cast<int>(std::ceil(Distance(from, to) / (2 * Longest)));
    const auto at = [&](int i) { return Lerp(from, to, static_cast<float>(i) / static_cast<float>(count)); };
    for (int i = 0; i < count; ++i)
        ring.push_back({{at(i), at(i + 1)}, Normalized(to - from), StraightSpeed, hasStation && i == count / 2});
}

// A quarter circle to the right.
void AddBend(std::vector<Stretch>& ring, const Vec3& middle, const Vec3& outward) {
    constexpr int Steps = 30;
    Stretch& bend = ring.emplace_back(Stretch{.Heading = AngleAxis(90, Up) * outward, .SpeedLimit = BendSpeed});
    for (int i = 0; i <= Steps; ++i)
        bend.Points.push_back(middle + AngleAxis(90.0f * static_cast<float>(i) / Steps, Up) * outward * Radius);
}

std::vector<Stretch> ShapeRing(const Vec3& low, const Vec3& high) {
    const Vec3 inset(Radius - FromKerb, 0, Radius - FromKerb), a = low + inset, b = high - inset;
    const Vec3 middles[] = {a, {a.x, 0, b.z}, b, {b.x, 0, a.z}}, outwards[] = {-Right, Forward, Right, -Forward};
    std::vector<Stretch> ring;
    for (int side = 0; side < 4; ++side) {
        const Vec3 &outward = outwards[side], &next = middles[(side + 1) % 4];
        AddSide(ring, middles[side] + outward * Radius, next + outward * Radius, /*hasStation=*/side % 2 == 1);
        AddBend(ring, next, outward);
    }
    return ring;
}

// Each stretch is a segment, and so comes and goes with the roads around it.
TrafficNode& AddNode(CityBuilder& city, const Stretch& stretch) {
    SceneObject& segment = city.Stage().Create("Track", &city.Roads().Owner());
    segment.SetPositionAndRotation(stretch.Points.front(), LookRotation(stretch.Heading));
    segment.Add<RoadSegment>();
    auto& crossroad = segment.Add<TrafficLightCrossroad>();
    crossroad.hasLights = false;
    crossroad.customSettings = true;  // it has no cycle to share

    SceneObject& object = city.Stage().Create("TrafficNode", &segment);
    object.SetPositionAndRotation(stretch.Points.front(), LookRotation(-stretch.Heading));
    auto& node = object.Add<TrafficNode>();
    node.trafficLightCrossroad = crossroad;
    node.isOneWay = node.lockPathAutoCreation = true;
    node.hasCrosswalk = false;
    crossroad.Initialize({node});
    return node;
}

Path& AddPath(TrafficNode& from, TrafficNode& to, const Stretch& stretch) {
    auto& path = from.GetStage().Create("Path", &from.Owner()).Add<Path>();
    path.sourceTrafficNode = from;
    path.connectedTrafficNode = to;
    path.connectedLaneIndex = 0;
    path.rail = true;
    path.trafficGroupMask = {.TrafficMaskGroup = TrafficGroupMask::MaskType::Allowed,
                             .TrafficGroupAllowed = TrafficGroupType::Tram};
    path.pathSpeedLimit = stretch.SpeedLimit;
    path.SetShape(stretch.Points);
    from.AddPath(path, 0, /*reparent=*/false, /*external=*/false);
    return path;
}

// An object at a place of a station: x to the platform, z ahead from where the head of a train stands.
SceneObject& AddAt(CityBuilder& city, const TrafficNode& station, const char* name, const Vec3& place, SceneObject& parent) {
    const SceneObject& segment = *station.Owner().Parent();
    SceneObject& object = city.Stage().Create(name, &parent);
    object.SetPositionAndRotation(segment.ToWorld(place), segment.Rotation());
    return object;
}

void AddStation(CityBuilder& city, TrafficNode& node) {
    node.trafficNodeType = TrafficNodeType::TrafficPublicStop;
    AddAt(city, node, "Station", Zero, city.SubScene()).Add<MeshRenderer>().mesh = "Station";
    AddAt(city, node, "Platform", {8.5f, 0, -18.5f}, city.SubScene()).Add<KeepFree>().size = {13, 58};
    if (city.Settings().PellowSimulation()) return;

    // The nose of a train comes here when it has slowed down for the stop.
    SceneObject& contact = AddAt(city, node, "Station", {0, 2, 5}, city.Root());
    contact.Add<BoxCollider>().SetTrigger(true);
    node.GenerateIds();
    contact.Add<TrainStation>().trainStationNode = node.lanes[0].UniqueID;
}

}  // namespace

std::vector<Path*> LayRing(CityBuilder& city, const Vec3& low, const Vec3& high) {
    const std::vector<Stretch> ring = ShapeRing(low, high);
    std::vector<TrafficNode*> nodes;
    for (const Stretch& stretch : ring) nodes.push_back(&AddNode(city, stretch));
    std::vector<Path*> paths;
    for (size_t i = 0; i < ring.size(); ++i) {
        paths.push_back(&AddPath(*nodes[i], *nodes[(i + 1) % ring.size()], ring[i]));
        if (ring[i].BeginsAtStation) AddStation(city, *nodes[i]);
    }
    return paths;
}

// People board the car that is nearest to their place, so each wagon has one.
void AddPlacesToWait(CityBuilder& city, TrafficNode& station) {
    constexpr float CarStep = 12.5f, Aside = 4.5f;
    auto& entrance = AddAt(city, station, "Entrance", {6.5f, 0, -1.5f * CarStep}, city.SubScene()).Add<PedestrianNode>();
    city.JoinToWalkway(entrance);
    for (const float car : {1.0f, 2.0f, 3.0f}) {
        auto& place = AddAt(city, station, "Platform", {Aside, 0, -car * CarStep}, city.SubScene()).Add<PedestrianNode>();
        place.ChangeNodeType(PedestrianNodeType::TrafficPublicStopStation);
        place.connectedTrafficNode = station;
        place.capacity = 6;
        place.maxPathWidth = 1.5f;
        place.customAchieveDistance = 0.3f;
        place.GenerateId();
        place.AddConnection(&entrance);
    }
}

}  // namespace city::Railway
