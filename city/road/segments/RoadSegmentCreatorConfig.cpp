/*
 * Describes the settings of road segments, traffic nodes and parking lines field by field: a text
 * name and a member pointer, with a range, a unit or a condition where one applies. The config
 * asset takes in the segment settings as its base and adds prefabs, snapping, hotkeys and a list
 * of parking presets with a selected index. The methods below work on that data: they look up a
 * key with a fallback, keep the preset list and pick from it, and copy lane settings from a
 * traffic node and back.
 */
#include "city/road/RoadSegmentCreatorConfig.h"

#include "city/road/Path.h"
#include "city/road/PedestrianNode.h"
#include "city/road/TrafficLightObject.h"
#include "city/road/TrafficNode.h"
#include "city/utility/CollectionExtension.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"

namespace city {

// RoadSegmentCreatorConfig takes this record in through field.Base, so a field added here is
// described for that asset as well.
RECORD(RoadSegmentSettings) {
    field("crossroadWidth", &RoadSegmentSettings::crossroadWidth).Range(1, 200).Unit("m");
    field("subTrafficNodeDistanceFromCenter", &RoadSegmentSettings::subTrafficNodeDistanceFromCenter).Range(1, 200).Unit("m");
    field("customSubLaneWidth", &RoadSegmentSettings::customSubLaneWidth);
    // ShowIf picks customSubLaneWidth by its text name, which the compiler can't check against the
    // field above: rename both together.
    field("subLaneWidth", &RoadSegmentSettings::subLaneWidth).Range(0.5, 20).Unit("m").ShowIf("customSubLaneWidth");
    field("pathCorner1Offset", &RoadSegmentSettings::pathCorner1Offset);
    field("pathCorner2Offset", &RoadSegmentSettings::pathCorner2Offset);
    field("crossWalkNodeShape", &RoadSegmentSettings::crossWalkNodeShape);
    field("pedestrianRouteWidth", &RoadSegmentSettings::pedestrianRouteWidth).Range(0, 50).Unit("m");
    field("crosswalkNodeHeight", &RoadSegmentSettings::crosswalkNodeHeight).Range(0, 50).Unit("m");
    field("cornerOffset", &RoadSegmentSettings::cornerOffset);
    field("pedestrianCornerConnectionType", &RoadSegmentSettings::pedestrianCornerConnectionType);
    field("straightRoadPathSpeedLimit", &RoadSegmentSettings::straightRoadPathSpeedLimit).Range(0, 500).Unit("km/h");
    // A way needs at least a start and an end. FindCornerPoints can take no direction from one
    // with fewer than two points.
    field("wayPointStraightRoadCount", &RoadSegmentSettings::wayPointStraightRoadCount).Range(2, 100);
    field("turnCurveType", &RoadSegmentSettings::turnCurveType);
    field("turnRoadPathSpeedLimit", &RoadSegmentSettings::turnRoadPathSpeedLimit).Range(0, 500).Unit("km/h");
    field("wayPointTurnCurveCount", &RoadSegmentSettings::wayPointTurnCurveCount).Range(2, 100);
    field("addPedestrianLights", &RoadSegmentSettings::addPedestrianLights);
    field("addTrafficLights", &RoadSegmentSettings::addTrafficLights);
}

// The settings of one traffic node, as TempNodeSettings::Of reads them and InstallSettings writes
// them. HasPedestrianNodes is the exception: it comes from the caller and isn't written to the
// node.
RECORD(TempNodeSettings) {
    field("LaneCount", &TempNodeSettings::LaneCount).Range(1, 10);
    field("LaneWidth", &TempNodeSettings::LaneWidth).Range(0.5, 20).Unit("m");
    field("TrafficNodeType", &TempNodeSettings::TrafficNodeType);
    field("IsOneWay", &TempNodeSettings::IsOneWay);
    field("IsEndOfOneWay", &TempNodeSettings::IsEndOfOneWay);
    field("HasPedestrianNodes", &TempNodeSettings::HasPedestrianNodes);
    field("HasCrosswalk", &TempNodeSettings::HasCrosswalk);
    field("LockAutoPathCreation", &TempNodeSettings::LockAutoPathCreation);
}

RECORD(ParkingLineSettings) {
    field("placeTrafficNodeType", &ParkingLineSettings::placeTrafficNodeType);
    field("trafficGroupMask", &ParkingLineSettings::trafficGroupMask);
    field("parkingTrafficNodeWeight", &ParkingLineSettings::parkingTrafficNodeWeight);
    field("nodeCustomAchieveDistance", &ParkingLineSettings::nodeCustomAchieveDistance).Unit("m");
    field("placeCount", &ParkingLineSettings::placeCount).Range(0, 1000);
    field("placeSize", &ParkingLineSettings::placeSize).Unit("m");
    field("parkingPlaceStartOffset", &ParkingLineSettings::parkingPlaceStartOffset).Unit("m");
    field("parkingPlaceSpacingOffset", &ParkingLineSettings::parkingPlaceSpacingOffset).Unit("m");
    field("parkingLineHandleType", &ParkingLineSettings::parkingLineHandleType);
    field("lineHandleObjectType", &ParkingLineSettings::lineHandleObjectType);
    field("positionSnapType", &ParkingLineSettings::positionSnapType);
    field("rotationSnapType", &ParkingLineSettings::rotationSnapType);
    field("railType", &ParkingLineSettings::railType);
    field("snapOffset", &ParkingLineSettings::snapOffset);
    // The range starts above zero, because steps of zero metres would make no grid. The same goes
    // for the angle below and for customSnapSize.
    field("positionSnap", &ParkingLineSettings::positionSnap).Range(0.01, 100).Unit("m");
    field("rotationSnapAngle", &ParkingLineSettings::rotationSnapAngle).Range(1, 360);
    field("lineStartPointLocal", &ParkingLineSettings::lineStartPointLocal);
    field("lineDirection", &ParkingLineSettings::lineDirection);
    field("nodeDirection", &ParkingLineSettings::nodeDirection);
    field("addParkingPedestrianNodes", &ParkingLineSettings::addParkingPedestrianNodes);
    field("parkingPedestrianNodeType", &ParkingLineSettings::parkingPedestrianNodeType);
    field("autoConnectNodes", &ParkingLineSettings::autoConnectNodes);
    field("parkingPedestrianNodeWeight", &ParkingLineSettings::parkingPedestrianNodeWeight);
    field("parkingNodeOffset", &ParkingLineSettings::parkingNodeOffset);
    field("parkingEnterNodeOffset", &ParkingLineSettings::parkingEnterNodeOffset);
    field("initialPathSpeedLimit", &ParkingLineSettings::initialPathSpeedLimit).Range(0, 500).Unit("km/h");
    field("nodeCloneCount", &ParkingLineSettings::nodeCloneCount).Range(0, 1000);
    field("nodeSkipLastCount", &ParkingLineSettings::nodeSkipLastCount).Range(0, 1000);
}

ASSET(ParkingLineSettingsContainer) { field("parkingLineSettings", &ParkingLineSettingsContainer::parkingLineSettings); }

ASSET(RoadSegmentCreatorConfig) {
    field.Base<RoadSegmentSettings>();
    field("trafficNodePrefab", &RoadSegmentCreatorConfig::trafficNodePrefab);
    field("pedestrianNodePrefab", &RoadSegmentCreatorConfig::pedestrianNodePrefab);
    field("pathPrefab", &RoadSegmentCreatorConfig::pathPrefab);
    field("lightPrefabsData", &RoadSegmentCreatorConfig::lightPrefabsData);
    field("pedestrianLightPrefab", &RoadSegmentCreatorConfig::pedestrianLightPrefab);
    field("arrowLightPrefab", &RoadSegmentCreatorConfig::arrowLightPrefab);
    field("laneWidth", &RoadSegmentCreatorConfig::laneWidth).Range(0.5, 20).Unit("m");
    field("crossWalkOffset", &RoadSegmentCreatorConfig::crossWalkOffset);
    field("newNodeSettings", &RoadSegmentCreatorConfig::newNodeSettings);
    // This range isn't tied to the length of parkingLineConfigs, so an index past the end of the
    // list lies within it. GetParkingLineConfig checks for that.
    field("selectedParkingPresetIndex", &RoadSegmentCreatorConfig::selectedParkingPresetIndex).Range(0, 1000);
    field("parkingLineConfigs", &RoadSegmentCreatorConfig::parkingLineConfigs);
    field("snapSegmentPosition", &RoadSegmentCreatorConfig::snapSegmentPosition);
    field("addHalfOffset", &RoadSegmentCreatorConfig::addHalfOffset);
    field("customSnapSize", &RoadSegmentCreatorConfig::customSnapSize).Range(0.01, 1000).Unit("m");
    field("snapSurfaceOffset", &RoadSegmentCreatorConfig::snapSurfaceOffset).Unit("m");
    // The mask is described through the names in Layers::Names instead of as a bare number.
    field("snapLayerMask", Named<Layers::Names>(&RoadSegmentCreatorConfig::snapLayerMask));
    field("minSpawnNodeOffset", &RoadSegmentCreatorConfig::minSpawnNodeOffset).Range(0.1, 1000).Unit("m");
    field("minStripAngle", &RoadSegmentCreatorConfig::minStripAngle).Range(0, 180).Unit("degrees");
    field("minStripDistance", &RoadSegmentCreatorConfig::minStripDistance).Range(0, 1000).Unit("m");
    field("hotkeyDictionary", &RoadSegmentCreatorConfig::hotkeyDictionary);
}

// Only keys that differ from the usual ones need an entry: for a name that isn't in the dictionary
// the caller gets back the default it passed in.
Key RoadSegmentCreatorConfig::GetKey(const std::string& dataKey, Key defaultKey) const {
    const Key* key = hotkeyDictionary.Find(dataKey);
    return key ? *key : defaultKey;
}

TempNodeSettings TempNodeSettings::Of(const TrafficNode& node, bool hasPedestrianNodes) {
    // The values go in by position, so their order has to be that of the members in
    // TempNodeSettings. Four of them are plain flags, and two that swap places would still
    // compile.
    return {node.laneCount,     node.laneWidth,     node.trafficNodeType, node.isOneWay,
            node.isEndOfOneWay, hasPedestrianNodes, node.hasCrosswalk,    node.lockPathAutoCreation};
}

// The counterpart of Of, for all settings but HasPedestrianNodes: the node has no such field here,
// so whoever installs the settings has to deal with that one separately. Only the fields are set;
// lanes and paths aren't rebuilt by this.
void TempNodeSettings::InstallSettings(TrafficNode& node) const {
    node.laneCount = LaneCount;
    node.laneWidth = LaneWidth;
    node.trafficNodeType = TrafficNodeType;
    node.isOneWay = IsOneWay;
    node.isEndOfOneWay = IsEndOfOneWay;
    node.hasCrosswalk = HasCrosswalk;
    node.lockPathAutoCreation = LockAutoPathCreation;
}

ParkingLineSettingsContainer* RoadSegmentCreatorConfig::GetParkingLineConfig() const {
    // The cast lets one comparison catch both ends: an index of -1 turns into the largest size_t,
    // which is never below the size of the list. An empty list gives nullptr for every index.
    const auto index = static_cast<size_t>(selectedParkingPresetIndex);
    return index < parkingLineConfigs.size() ? parkingLineConfigs[index].Get() : nullptr;
}

void RoadSegmentCreatorConfig::AddParkingConfig(ParkingLineSettingsContainer* preset) {
    CollectionExtension::TryToAdd(parkingLineConfigs, preset);
}

// Takes out every entry that refers to this preset, and does nothing if there is none. The
// selected index stays as it is: with presets A, B, C, D and index 2, C is selected; once A is
// gone, index 2 means D. If the index now lies past the end, GetParkingLineConfig returns nullptr.
void RoadSegmentCreatorConfig::RemoveParkingConfig(const ParkingLineSettingsContainer* preset) {
    std::erase_if(parkingLineConfigs, [=](const auto& listed) { return listed == preset; });
}

// As in RemoveParkingConfig, selectedParkingPresetIndex isn't adjusted when entries go.
void RoadSegmentCreatorConfig::CheckForNullConfigs() { CollectionExtension::ClearNullObjects(parkingLineConfigs); }

}  // namespace city
