#pragma once

#include "engine/relay/RoomClient.h"
#include "game/Game.h"

#include <functional>

namespace game {

// A line of the list of open matches. A full one can't be joined.
void AddRoomRow(SceneObject& list, const RoomInfo& room, std::function<void()> join);

}  // namespace game
