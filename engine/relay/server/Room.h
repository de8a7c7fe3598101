#pragma once

#include "engine/relay/protocol/Messages.h"

#include <deque>
#include <functional>
#include <map>
#include <set>

// The rules of a room, without connections and time of their own.
namespace engine::relay {

struct Guest;

// A call or an event for those who come later.
struct KeptSignal {
    int32_t View = 0;   // on which it is called
    uint64_t Rank = 0;  // in the room, among those of all senders
    Bytes Message;
};

// The last one of a view.
struct KeptState {
    int32_t Sender = 0;
    double SentAt = 0;
    Bytes Data;
};

// What somebody has made for the whole room.
struct KeptObject {
    int32_t View = 0;
    Bytes Message;
};

// Somebody who has a place in a room. What others see of a player goes with it.
struct Member {
    PlayerRecord Player;
    std::string Address;     // from which it came last
    Guest* Line = nullptr;   // none while it is inactive
    uint64_t Arrival = 0;    // grows from one to the next; who comes back is the latest
    double SeatedAt = 0;     // when it came last
    double ReadyAt = 0;      // when it did so, or had loaded the level after that
    bool IsLoading = false;  // a level, and may be silent
    int32_t Misses = 0;      // the master client for whom it waits in vain
    double MissedAt = 0;     // when it last said so
    double LeftAt = 0;       // while it is inactive
    std::deque<KeptSignal> Signals;
    size_t SignalBytes = 0;
    std::map<int32_t, KeptState> States;  // by view
};

// For somebody who is expected.
struct KeptPlace {
    double Until = 0;
    std::string Address;  // of who has asked for it
};

struct Room {
    std::string Realm, Name, Lobby;  // players of other realms don't see it
    std::string OpenedFrom;          // an address
    double OpenedAt = 0;             // by the uptime
    int LoneRooms = 0;               // while only players of one address are here: how many such rooms that one has
    bool IsOneTooMany = false;       // of those: the lobby shows it only to that address
    RoomOptions Options;
    std::map<int32_t, Member> Members;  // by number
    int32_t LastNumber = 0;             // that was given
    int32_t Master = 0;
    std::map<std::string, KeptPlace> Expected;  // by user
    std::map<int32_t, KeptState> States;        // of the scene's views
    std::vector<KeptObject> Objects;            // as they were made
    uint64_t LastArrival = 0, LastRank = 0;
    bool HasChanged = true;  // since the lobby was told
    bool IsListed = false;   // for everybody there, as it was told
    double NextNews = 0;     // the uptime from which it may be told again
};

inline constexpr size_t MostMembers = 64;
inline constexpr size_t MostPropertyBytes = 8000, MostPropertiesAtOnce = 100;
inline constexpr size_t MostLobbyBytes = 1000;  // of the properties that the lobby sees. If they take more, it sees none
inline constexpr size_t MostKeptSignals = 1000, MostKeptBytes = 100'000;  // of one sender
inline constexpr size_t MostKeptStates = 500, LongestState = 1000;        // of one player, or of the scene

Member* FindUser(Room& room, const std::string& user);
bool IsMember(const Room& room, const std::string& user);       // also who dropped out
bool KeepsPlaceFor(const Room& room, const std::string& user);  // or is expected

// Also those that are kept for users who dropped out, or are expected.
size_t PlacesOf(const Room& room, const std::string& address);
bool IsForAll(const Room& room);       // the lobby shows it to everybody
size_t AddressesIn(const Room& room);  // from which players are connected
bool KeepsEmptyPlaces(const Room& room, const std::string& address);
// None: the user may come in, with places for the others that it expects. A crowd is the user's address if it has many places
// in all rooms, or empty ones here. It takes at most half of a room that another address has opened, so that strangers can't
// keep friends apart.
std::optional<std::string> WhyNotJoin(const Room& room, const std::string& user, const std::vector<std::string>& expected,
                                      const std::optional<std::string>& crowd);

// Of those who are connected the one who has been there for longest, and so knows most; 0 when nobody is. Whoever loads a level
// comes late: it can't decide anything yet, and if it has died, that is noticed late.
int32_t NextMaster(const Room& room);
bool StillWaits(const Room& room, const Member& member, double now);  // for what the master client gives: has said so lately
// The same, and the master client has had the time to give it.
bool MissesMaster(const Room& room, const Member& member, double now);

// The player whose number its id carries, or for views of the scene and of the room the master client. Only the owner sends a
// view's state, and makes and destroys its object.
bool OwnsView(const Room& room, int32_t number, int32_t view);

// Those whom the service sends it to. On the sender itself it has run already.
std::vector<Member*> ReceiversOf(Room& room, int32_t sender, const Recipient& to);

RoomInfo InfoOf(const Room& room);
// What a user sees in the lobby. The place that a room keeps for it counts as free, and the room as open.
RoomInfo SeenFromLobby(const Room& room, const std::string& user);

// Keeps a packed message of a member for those who come later. The oldest give way.
void KeepSignal(Room& room, Member& sender, int32_t view, Bytes message);
std::vector<const KeptSignal*> KeptSignalsOf(const Room& room);  // in the order in which they were sent

// Keeps a packed CreateMessage. False when there is such an object already. Throws BadMessage when its owner has too many.
bool KeepObject(Room& room, int32_t view, Bytes message);
// The objects of these views, their last states, and the calls on them: a view that gets the same id later must not hear those.
void ForgetViews(Room& room, const std::function<bool(int32_t view)>& areGone);

// Throws BadMessage when they would become too large.
RoomTable UpdatedProperties(RoomTable properties, const RoomTable& changed);

}  // namespace engine::relay
