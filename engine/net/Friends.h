#pragma once

#include "engine/net/ServerAddress.h"
#include "engine/scene/Routine.h"

#include <span>

// Games that friends play on several machines. Each player's machine runs a server for such a game by itself, which serves that
// machine alone until the player invites friends. They come by one line that he is shown, and their games then use his server
// instead of their own. What they learn there, such as the address of a world, comes over a line that his key has proved.
namespace engine {

// One line in a .cpp of the game: SHARED_GAME("OpenWorld", "worldmaster", 25500);
struct SharedGame {
    std::string_view Scene;    // that the start menu loads
    std::string_view Command;  // of its server, which several games may share
    int UsualPort;             // of the server, UDP

    static const SharedGame* Find(std::string_view scene);
    static std::span<const SharedGame> All();
};

struct SharedGameEntry {
    explicit SharedGameEntry(const SharedGame& game);
};
#define SHARED_GAME(scene, command, port) static const ::engine::SharedGameEntry sharedGame({scene, command, port})

namespace Friends {

// What a player has asked for, once `IsDone`.
struct Answer {
    bool IsDone = false;
    std::string Trouble;         // in a sentence; empty when it went well
    SharedGame Game{"", "", 0};  // that a friend has opened: perhaps another one than was asked for
    std::string PlayedScene;     // of the game that he is in; empty when he is in none, or it isn't known
};

// Opens this machine's server to others. The answer is to stay until then.
Routine Invite(SharedGame game, Answer& answer);
void StopInviting(const SharedGame& game);
std::string LineOf(std::string_view command);  // that friends type; empty while none are invited

// Whether friends are in a game that this machine's servers host for them, and that ends with those.
Routine FindGuests(bool& found);

// Friends who look for this player are told in which game he is. Empty: he has left it.
void TellWhatIsPlayed(std::string scene);

// Looks whether the friend's machine answers, and is the one that has made the line. From then on the game uses its server.
Routine Join(SharedGame game, std::string line, Answer& answer);
void Leave();                                  // back to the own servers
std::string HostOf(std::string_view command);  // the friend's address; empty while the player uses his own server

// Gives the address of a game's server, as ServerAddress writes it: the friend's, or that of the own one, which is started
// unless it runs. It stays empty when that has not started. The start holds up a frame; before that, a waiting note is drawn.
Routine FindServer(std::string command, int usualPort, std::string& address);
// For games that find their own server in another way. Where friends are invited, that is opened to them: it may be the next
// one after a crash, at another port.
Routine KeepInviting(std::string command, int usualPort);
std::optional<ServerAddress> ServerOfFriend(std::string_view command);

}  // namespace Friends

}  // namespace engine
