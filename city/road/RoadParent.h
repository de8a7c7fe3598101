#pragma once

#include "city/road/RoadTypes.h"
#include "engine/scene/Component.h"

#include <vector>

namespace city {

// A street between two segments that face each other, which the last connection could not lay.
struct MissingStreet {
    Ref<SceneObject> From, To;
    Ref<SceneObject> Taken;  // a third segment, to which the end of `To` leads
    Vec3 Place;              // of the end that stays open
};

// The root of a road network.
class RoadParent : public Component {
public:
    std::vector<Ref<TrafficLightCrossroad>> trafficLightCrossroads;
    float connectionWaypointOffset = 20;  // metres between the waypoints of automatic external paths
    bool externalSubNodes = true;         // cars may spawn at them
    float castDistance = 0;               // how far a node looks for its neighbour; 0: any distance
    bool multiAngleRaycast = false;       // it also looks a little up and down
    float pedestrianSubNodeDistance = 20;
    bool connectCrosswalks = false;
    // The scene keeps them, since one that comes back by an undo is not connected again.
    std::vector<MissingStreet> missingStreets;

    // Joins every segment to its neighbours. WarnOfTraps says where that was impossible.
    void ConnectSegments();
    void ConnectSegments(float waypointOffset, bool multiAngle, float maxConnectionLength);
    void ForceConnectSegments();                       // also where external paths exist already
    void Join(TrafficNode& node, TrafficNode& other);  // two neighbours that need not see each other
    void ResetSegments();
    // Prepares the whole network for becoming a city.
    void BakePathData();
    // Names what traffic could not cope with, after baking: streets without a way out, kinks, and bends that are too sharp.
    void WarnOfTraps() const;
    void WarnOfCrossings() const;  // without a junction. Baking does so, too
    // What stands in lanes, or leads people there, though it belongs to no road: benches, boxes, crowds, footpaths.
    void WarnOfThingsOnLanes() const;
    void ProcessPedestrianNodes();
    void ConnectPedestrianNodes();
    // Destroys the paths that lead nowhere, in all loaded scenes.
    void ClearUnattachedPaths(bool reportResult);

    void AddCrossroads();  // lists all that lie below
    void AddCrossRoad(TrafficLightCrossroad* crossroad);
    void RemoveCrossRoad(TrafficLightCrossroad* crossroad);
    void OnValidate() override;

private:
    void JoinBothWays(AutoConnectionSettings settings);
};

}  // namespace city
