/*
 * Answers a request for a unit and a keyword from a fixed table, in the JSON that HouseAds::Load
 * reads on the client.
 */
#include "engine/services/server/Advertisements.h"

namespace engine {

namespace {

struct Advertisement {
    std::string_view Unit, Keyword, Icon, Text;
    float Seconds;
    double Coins = 0;
};
// The order counts: the first entry of a unit also serves keywords that have none of their own.
// The client refuses texts over 300 bytes and cuts seconds to 60.
constexpr Advertisement Advertisements[] = {
    {"house-interstitial", "menu", "directions_car", "The test track is open day and night. Bring a car that can take a bend.",
     3},
    {"house-interstitial", "match", "sports_esports", "Eight players, one dock. Meet the others in a match tonight.", 3},
    {"house-rewarded", "menu", "tram", "Line 1 runs every few minutes. It can't steer round you, so look out on the rails.", 5,
     25},
    {"house-native", "menu", "construction", "New streets are being built every day. Lay some yourself in the tile game.", 0},
};

Json ToJson(const Advertisement& ad) {
    return Json::Object({{"icon", ad.Icon},
                         {"text", ad.Text},
                         {"seconds", ad.Seconds},
                         {"reward", Json::Object({{"type", "coins"}, {"amount", ad.Coins}})}});
}

// The first of the unit, unless another has the keyword.
HttpAnswer Advertise(const HttpQuestion& asked) {
    const Advertisement* found = nullptr;
    for (const Advertisement& ad : Advertisements) {
        // For "house-interstitial" and "match", the menu entry is found first and the match entry
        // then replaces it. With an unknown keyword the menu entry stays.
        if (ad.Unit == asked.Arguments[0] && (!found || ad.Keyword == asked.Arguments[1])) found = &ad;
    }
    return found ? HttpAnswer::Of(ToJson(*found)) : HttpAnswer{404, "No such unit."};
}

}  // namespace

std::vector<HttpRoute> AdvertisementRoutes() { return {{"GET", "/ads/*/*", Advertise}}; }

}  // namespace engine
