/*
 * Fetches one advertisement by unit and keyword as a service job and turns its JSON answer into a
 * HouseAd.
 */
#include "engine/base/Json.h"
#include "engine/hosting/Url.h"
#include "engine/services/client/Jobs.h"

#include <algorithm>

namespace engine::HouseAds {

namespace {

constexpr float LongestShow = 60;  // seconds
constexpr size_t LongestText = 300;

HouseAd AdIn(const HttpResponse& response) {
    // Each value() throws std::bad_optional_access on what cannot be read, and StartTask makes
    // that a failed task. A text over 300 bytes fails the same way, while seconds are only
    // clamped: 90 becomes 60.
    const Json read = Json::Parse(response.Body).value();
    HouseAd ad{.Icon = read["icon"].AsText().value(),
               .Text = read["text"].AsText().value(),
               .Seconds = std::clamp(read["seconds"].AsFloat().value(), 0.0f, LongestShow),
               .RewardType = read["reward"]["type"].AsText().value(),
               .RewardAmount = read["reward"]["amount"].AsDouble().value()};
    if (ad.Text.size() > LongestText) throw std::bad_optional_access();
    return ad;
}

}  // namespace

Task<HouseAd> Load(const std::string& unitId, const std::string& keyword) {
    const std::string path = "/ads/" + UrlEscaped(unitId) + "/" + UrlEscaped(keyword);
    return StartTask({.Kind = ServiceCall::LoadAd, .Method = "GET", .Path = path}, AdIn);
}

}  // namespace engine::HouseAds
