#pragma once

#include "engine/hosting/HttpListener.h"

namespace engine {

inline HttpAnswer TooManyTries() { return {429, "Too many tries. Wait a little."}; }

// A request's body, in which every member is missing if it is no JSON.
inline Json BodyOf(const HttpQuestion& asked) { return Json::Parse(asked.Body).value_or(Json()); }

}  // namespace engine
