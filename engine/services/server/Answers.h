#pragma once

#include "engine/hosting/HttpListener.h"

namespace engine {

inline HttpAnswer TooManyTries() { return {429, "Too many tries. Wait a little."}; }
inline HttpAnswer NoRoom() { return {507, "The server is full."}; }

// How full the database may be. New accounts, users and records stop growing it first, so that known players can go on; what is
// left at the end is for the tokens with which they sign in.
constexpr double RoomForNewThings = 0.8, RoomForKnownThings = 0.9;

// A request's body, in which every member is missing if it is no JSON.
inline Json BodyOf(const HttpQuestion& asked) { return Json::Parse(asked.Body).value_or(Json()); }

}  // namespace engine
