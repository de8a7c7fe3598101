#pragma once

#include "engine/ui/Blocks.h"
#include "game/Game.h"

namespace game {

// For a game with that server (see SharedGame): the line by which friends come, while the player invites them.
void AddInvitation(const ui::Box& page, std::string_view server);
// The same, or on whose machine the player is. Whoever uses his own server reads how he meets others.
void AddFriendsNote(const ui::Box& page, std::string_view server, bool isOwnServer);
inline constexpr const char* OtherVersionNote =
    "A friend plays another version of this game. You meet once both of you have the same one.";
bool SharesServer(std::string_view server);  // with friends: the player has invited them, or was invited

}  // namespace game
