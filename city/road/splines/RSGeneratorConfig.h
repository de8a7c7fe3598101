#pragma once

#include "city/road/RoadSegmentCreator.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace city {

// What holds for the roads that have a word in their name. Case does not matter.
struct CustomRoadData {
    std::string RoadKeyName;
    std::string ExcludeWord;  // a road that has this one too is not meant
    float SpeedLimit = 0;     // km/h; 0: that of all roads
    float DividerWidth = 0;
    bool CustomLaneCount = false;
    int LaneCount = 0;  // of both directions together
    bool ForceOneway = false;
    bool ReverseDirection = false;  // of a one-way road
};

// How the splines of an outside road tool become streets.
class RSGeneratorConfig : public SettingsAsset {
public:
    Ref<RoadSegmentCreator> RoadSegmentCreatorPrefab;
    bool stripOutNodes = true;
    float minStripAngle = 1;
    float minStripDistance = 20;
    bool generateInnerPathSpawnNodes = true;
    float minNodeOffsetDistance = 20;  // between spawn nodes
    bool addPedestrianNode = true;
    float lineNodeOffset = 0;
    float nodeSpacing = 10;
    std::vector<std::string> ignoreNodeRoads;  // roads with one of these words get no footpaths
    float straightSpeedLimit = 60;
    float turnSpeedLimit = 30;
    std::vector<CustomRoadData> customDatas;

    const CustomRoadData* GetData(std::string_view roadName) const;  // the first that fits; null when none does
    std::optional<float> GetSpeedLimit(std::string_view roadName) const;
    bool ShouldAddPedestrianNodes(std::string_view roadName) const;
};

}  // namespace city

namespace city::RSGeneratorExtension {

inline constexpr float HashSize = 1;

Int3 GetHashPosition(const Vec3& position, float hashSize);
// What an outside object is known by after a reload. Scenes store it.
int GetHash(const Vec3& position, float hashSize = HashSize);
// Whatever the case. An empty word is in no name.
bool HasWord(std::string_view name, std::string_view word);
bool HasAnyWord(std::string_view name, const std::vector<std::string>& words);

}  // namespace city::RSGeneratorExtension
