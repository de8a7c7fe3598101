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
inline constexpr const char* AbsentFriendNote = "Your friend's machine doesn't answer. It does while your friend plays.";
inline constexpr const char* FullStreetNote = "Your friends have filled that street. Choose another one, or wait for a place.";
bool SharesServer(std::string_view server);  // with friends: the player has invited them, or was invited

}  // namespace game
