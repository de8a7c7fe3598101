#pragma once

#include "city/road/ParkingLineSettings.h"
#include "city/road/RoadSegmentSettings.h"
#include "engine/base/Dictionary.h"
#include "engine/input/Buttons.h"
#include "engine/scene/Layers.h"

#include <string>
#include <vector>

namespace city {

// How many roads a light post serves.
enum class LightPrefabType : int { OneWay, TwoWay, FourWay };

// What a traffic node of a custom segment starts with.
struct TempNodeSettings {
    int LaneCount = 1;
    float LaneWidth = 4;
    city::TrafficNodeType TrafficNodeType = city::TrafficNodeType::Default;
    bool IsOneWay = false;
    bool IsEndOfOneWay = false;
    bool HasPedestrianNodes = true;
    bool HasCrosswalk = true;
    bool LockAutoPathCreation = false;

    static TempNodeSettings Of(const TrafficNode& node, bool hasPedestrianNodes);
    void InstallSettings(TrafficNode& node) const;
};

// What road segment generators share: the templates they build from, and the settings that new segments start with.
class RoadSegmentCreatorConfig : public SettingsAsset, public RoadSegmentSettings {
public:
    Ref<TrafficNode> trafficNodePrefab;
    Ref<PedestrianNode> pedestrianNodePrefab;
    Ref<city::Path> pathPrefab;
    Dictionary<LightPrefabType, Ref<TrafficLightObject>> lightPrefabsData;
    Ref<TrafficLightObject> pedestrianLightPrefab;
    Ref<TrafficLightObject> arrowLightPrefab;  // hangs on another post
    float laneWidth = 3.8f;
    Vec3 crossWalkOffset{1, 0, 0};
    TempNodeSettings newNodeSettings;

    int selectedParkingPresetIndex = 0;
    std::vector<Ref<ParkingLineSettingsContainer>> parkingLineConfigs;

    bool snapSegmentPosition = true;
    bool addHalfOffset = true;  // segments sit between grid lines
    float customSnapSize = 1;
    float snapSurfaceOffset = 0;
    uint32_t snapLayerMask = Layers::All;
    float minSpawnNodeOffset = 15;  // metres between the waypoints at which cars may spawn
    float minStripAngle = 1;        // degrees; a drawn street's control nodes that bend less can be stripped
    float minStripDistance = 20;
    Dictionary<std::string, Key> hotkeyDictionary{{"RotateRoad", Key::T}, {"SelectNode", Key::R}};

    Key GetKey(const std::string& dataKey, Key defaultKey) const;
    ParkingLineSettingsContainer* GetParkingLineConfig() const;  // the selected preset; null when there is none
    void AddParkingConfig(ParkingLineSettingsContainer* preset);
    void RemoveParkingConfig(const ParkingLineSettingsContainer* preset);
    void CheckForNullConfigs();  // forgets presets whose file is gone
};

}  // namespace city
