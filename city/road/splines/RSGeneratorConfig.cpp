/*
 * Answers by road name which settings hold for a road, and turns positions into hashes by which
 * its object is found again. Name questions end in HasWord, a search for part of a name without
 * regard to case. The hash depends only on the grid cell of a position, so a small shift within
 * the cell leaves it unchanged.
 */
#include "city/road/splines/RSGeneratorConfig.h"

#include "engine/scene/Describe.h"

#include <cctype>

namespace city {

RECORD(CustomRoadData) {
    field("RoadKeyName", &CustomRoadData::RoadKeyName);
    field("ExcludeWord", &CustomRoadData::ExcludeWord);
    field("SpeedLimit", &CustomRoadData::SpeedLimit).Range(0, 500).Unit("km/h");
    field("DividerWidth", &CustomRoadData::DividerWidth).Range(0, 100).Unit("m");
    field("CustomLaneCount", &CustomRoadData::CustomLaneCount);
    field("LaneCount", &CustomRoadData::LaneCount).Range(0, 20).ShowIf("CustomLaneCount");
    field("ForceOneway", &CustomRoadData::ForceOneway);
    field("ReverseDirection", &CustomRoadData::ReverseDirection);
}

ASSET(RSGeneratorConfig) {
    using T = RSGeneratorConfig;
    field("RoadSegmentCreatorPrefab", &T::RoadSegmentCreatorPrefab);
    field("stripOutNodes", &T::stripOutNodes);
    field("minStripAngle", &T::minStripAngle).Range(0, 180).Unit("degrees").ShowIf("stripOutNodes");
    field("minStripDistance", &T::minStripDistance).Range(0, 1000).Unit("m").ShowIf("stripOutNodes");
    field("generateInnerPathSpawnNodes", &T::generateInnerPathSpawnNodes);
    field("minNodeOffsetDistance", &T::minNodeOffsetDistance).Range(0.1, 1000).Unit("m");
    field("addPedestrianNode", &T::addPedestrianNode);
    field("lineNodeOffset", &T::lineNodeOffset).Range(-10, 100).Unit("m");
    field("nodeSpacing", &T::nodeSpacing).Range(0, 1000).Unit("m");
    field("ignoreNodeRoads", &T::ignoreNodeRoads);
    field("straightSpeedLimit", &T::straightSpeedLimit).Range(0, 500).Unit("km/h");
    field("turnSpeedLimit", &T::turnSpeedLimit).Range(0, 500).Unit("km/h");
    field("customDatas", &T::customDatas);
}

// The order of customDatas matters: a narrow entry has to stand before a broad one that also fits.
// An entry with an empty key fits no road, and an empty ExcludeWord rules none out.
const CustomRoadData* RSGeneratorConfig::GetData(std::string_view roadName) const {
    using RSGeneratorExtension::HasWord;
    const auto found = std::ranges::find_if(customDatas, [=](const CustomRoadData& data) {
        return HasWord(roadName, data.RoadKeyName) && !HasWord(roadName, data.ExcludeWord);
    });
    return found == customDatas.end() ? nullptr : &*found;
}

std::optional<float> RSGeneratorConfig::GetSpeedLimit(std::string_view roadName) const {
    const CustomRoadData* data = GetData(roadName);
    // A matching entry without a limit of its own gives 0, not nullopt, so callers have to tell
    // the two apart.
    return data ? std::optional(data->SpeedLimit) : std::nullopt;
}

bool RSGeneratorConfig::ShouldAddPedestrianNodes(std::string_view roadName) const {
    return addPedestrianNode && !RSGeneratorExtension::HasAnyWord(roadName, ignoreNodeRoads);
}

Int3 RSGeneratorExtension::GetHashPosition(const Vec3& position, float hashSize) {
    // Rounds down on both sides of zero: with cells of 1 m, -0.5 lies in cell -1 and 0.5 in cell
    // 0. Cutting off the fraction would put both into cell 0.
    return Int3(glm::floor(position / hashSize));
}

int RSGeneratorExtension::GetHash(const Vec3& position, float hashSize) {
    const glm::uvec3 cell(GetHashPosition(position, hashSize));  // unsigned, so that the sum wraps around
    // Other factors would give other hashes, and bindings stored with the old ones could then be
    // restored by name only.
    return static_cast<int>(1283419601u * cell.x + 1210229737u * cell.y - 1430011299u * cell.z - 769849019u);
}

bool RSGeneratorExtension::HasWord(std::string_view name, std::string_view word) {
    // Letters are taken as unsigned char because tolower is undefined for negative values, which a
    // plain char can have outside ASCII.
    const auto lower = [](unsigned char letter) { return std::tolower(letter); };
    // Searching for an empty word yields an empty match, which counts as not found.
    return !std::ranges::search(name, word, {}, lower, lower).empty();
}

bool RSGeneratorExtension::HasAnyWord(std::string_view name, const std::vector<std::string>& words) {
    return std::ranges::any_of(words, [=](const std::string& word) { return HasWord(name, word); });
}

}  // namespace city
