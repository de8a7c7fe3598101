#pragma once

#include "engine/hosting/HttpListener.h"

namespace engine {

// Below "/ads": what the house says of its own game, by the id of the unit that shows it and a keyword.
std::vector<HttpRoute> AdvertisementRoutes();

}  // namespace engine
