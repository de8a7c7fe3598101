/*
 * Runs the rooms of a multiplayer relay: greets connections, seats players, lists rooms to
 * lobbies, and passes on objects, signals and states. A connection becomes a Guest in Greet, joins
 * a room's Members through Join and Seat, and leaves them through TakeOut, whether it asks to or
 * its line closes. Guests point to their Room, and Members point back to their Guest, so both ends
 * must change together. Handlers act while Frame receives. States wait in passing_ until the rest
 * has been handled, and lobby news gathers in HasChanged and removed_ until the next lobby round.
 */
#include "engine/relay/server/RoomService.h"

#include "engine/base/Uptime.h"
#include "engine/hosting/Secrets.h"

#include <algorithm>

namespace engine::relay {

namespace {

// What an address may have of both: places before it counts as a crowd, and rooms that others see though nobody else is there.
// Six places, so that it can't keep the second player out of a match for eight.
constexpr int ConnectionsForAPlace = 20, ConnectionsForARoom = 32;

// Seconds. One room can't fill the lobby with news, nor one guest the line with lists.
constexpr double LobbyInterval = 0.25, ListInterval = 0.25, NewsInterval = 1;

// When it was sent, by the sender. The clocks of honest players agree with this one, and a lost packet comes within seconds.
double Believed(double sentAt) {
    // At uptime 100, a claimed 90 becomes 95 and a claimed 103 becomes 100, while 98 stays as it
    // is. Both bounds come from this server's clock, so a sender can't date a message into the
    // future or far back.
    constexpr double LongestWay = 5;
    return std::clamp(sentAt, Uptime() - LongestWay, Uptime());
}

void ExpectName(const std::string& name) {
    if (name.size() > LongestName) throw BadMessage("a name is too long");
}

void ExpectNames(const std::vector<std::string>& names) {
    constexpr size_t Most = 20;
    if (names.size() > Most) throw BadMessage("it names too many");
    for (const std::string& name : names) ExpectName(name);
}

void ExpectStates(const Content& states) {
    ReadStates(states.Data, [](int32_t, ByteView state) {
        if (state.size() > LongestState) throw BadMessage("a state is too long");
    });
}

// Expired entries go first, so the map doesn't grow with each address a guest has ever met.
// Meeting the same address again starts its 120 seconds anew.
void Distrust(Guest& guest, const std::string& address) {
    constexpr double Memory = 120;  // seconds. An honest host may have been away
    std::erase_if(guest.IdleHosts, [](const auto& entry) { return entry.second < Uptime(); });
    guest.IdleHosts[address] = Uptime() + Memory;
}

// Data holds this exact pointer type once Greet has stored it. The pointer form of any_cast gives
// null for anything else, which becomes a BadMessage. The caller gets a shared copy, which keeps
// the guest alive.
std::shared_ptr<Guest> GuestOf(const NetworkConnection& line) {
    const auto* guest = std::any_cast<std::shared_ptr<Guest>>(&line.Data);
    if (!guest) throw BadMessage("it speaks of rooms in the chat");
    return *guest;
}

}  // namespace

template <NetMessage T>
void RoomService::On(void (RoomService::*handler)(Guest&, const T&)) {
    line_.Handle<T>(nullptr, [this, handler](NetworkConnection& line, const T& message) {
        // The handler gets a plain reference, so this copy must outlive the call: End may drop the
        // guest from guests_ meanwhile.
        const std::shared_ptr<Guest> guest = GuestOf(line);
        // Counted before the handler runs, so a message that is ignored or refused counts too.
        // PassStates compares this number with the one a sender puts into its states, so messages
        // registered past On, such as hello and the states themselves, must stay out of it.
        ++guest->Heard;
        (this->*handler)(*guest, message);
    });
}

template <NetMessage T>
void RoomService::Tell(Guest& guest, const T& message) {
    TellPacked(guest, Pack(message));
}

// Told is the counterpart of Heard: PassStates writes it into each state, so the receiver can tell
// which messages came before. A reliable room message sent past this method would put the two ends
// out of step.
void RoomService::TellPacked(Guest& guest, ByteView message) {
    ++guest.Told;
    guest.Line.SendPacked(message);
}

// Packs once and sends the same bytes to each receiver. Line is followed without a check, so
// ReceiversOf has to give connected members.
template <NetMessage T>
void RoomService::TellOthers(Room& room, int32_t sender, const T& message) {
    const Bytes packed = Pack(message);
    for (const Member* member : ReceiversOf(room, sender, {})) TellPacked(*member->Line, packed);
}

// Members are built in the order of their declaration, not of this list: tokenKey_ must precede
// chat_, whose callback reads it, and line_ must precede chat_, which is given it. The key depends
// on the secret alone, so the same secret gives the same key after a restart.
RoomService::RoomService(const RoomServiceOptions& options)
    : options_(options),
      tokenKey_(Secrets::Sha256("tokens of users" + options.Key.Secret)),
      joins_({.Tries = options.MostOfOneAddress, .Seconds = 10}),
      chat_(line_, options.MostOfOneAddress, [this](const std::string& token) { return Secrets::Unseal(tokenKey_, token); }) {
    // A line is admitted in Greet, so hello has to be accepted from one that isn't admitted yet.
    line_.Handle<HelloMessage>(
        nullptr, [this](NetworkConnection& line, const HelloMessage& hello) { Greet(line, hello); },
        MessageServer::From::Anybody);
    line_.OnClosed.Add([this](const NetworkConnection& line) { End(line); });
    On(&RoomService::Await);
    On(&RoomService::EnterLobby);
    On(&RoomService::Join);
    On(&RoomService::Leave);
    On(&RoomService::MissLead);
    On(&RoomService::SetPlayer);
    On(&RoomService::SetRoom);
    On(&RoomService::Create);
    On(&RoomService::Destroy);
    On(&RoomService::Pass);
    On(&RoomService::PassLastStates);
    // Registered without On, so it isn't counted in Heard. The lengths are checked here, while the
    // sender's message is being handled, and PassStates can rely on that. The queue holds the
    // guest weakly, so one who leaves is skipped there.
    line_.Handle<SendStatesMessage>(nullptr, [this](NetworkConnection& line, const SendStatesMessage& message) {
        ExpectStates(message.States);
        passing_.push_back({GuestOf(line), message, Uptime()});
    });
    const ListenOptions listen{.Address = options.Host,
                               .Port = options.Port,
                               .Key = options.Key,
                               .MostConnections = options.MostConnections,
                               .MostOfOneAddress = options.MostOfOneAddress,
                               .LongestSilence = options.LongestSilence,
                               .Limits = {.BytesPerSecond = 100'000}};  // the master client moves all that is loose
    if (!line_.Listen(listen)) throw std::runtime_error("The room service has not started");
}

// The order matters. Reliable messages are handled before the states that follow them. Places that
// have run out go before HideCrowds counts members, and HideCrowds marks the rooms whose news
// UpdateLobbies then sends. Flush comes last, after all that this frame has to say.
void RoomService::Frame() {
    line_.Receive();
    PassStates();
    if (Uptime() >= nextLobbyUpdate_) {
        nextLobbyUpdate_ = Uptime() + LobbyInterval;
        ForgetAbsent();
        HideCrowds();
        UpdateLobbies();
    }
    line_.Flush();
}

// Coming and going

void RoomService::Greet(NetworkConnection& line, const HelloMessage& hello) {
    if (line.IsAdmitted()) throw BadMessage("it says hello twice");
    ExpectName(hello.Application);
    ExpectName(hello.Version);
    // Without a token that can be opened, the guest becomes a new user with a random name. With
    // one it is the same user as before, which is how Seat finds its old place.
    const std::string user = Secrets::Unseal(tokenKey_, hello.Token).value_or(Secrets::RandomToken(8));
    // A player who was killed is back before anybody has noticed.
    if (const auto earlier = guests_.find(user); earlier != guests_.end()) {
        // End is called here rather than left to OnClosed, so that the old seat is given up, yet
        // kept for a return, before the new guest takes over the name. It also erases the entry
        // that earlier points to, so that iterator is of no use afterwards.
        NetworkConnection& old = earlier->second->Line;
        old.Close("the same user has come in again");
        End(old);
    }
    // The line break parts application from version: "Duel" and "1.2" give "Duel\n1.2".
    // AddOtherVersions looks for the part up to the break to find the same game in another
    // version.
    auto guest = std::make_shared<Guest>(
        Guest{.Line = line, .User = user, .Application = hello.Application, .Realm = hello.Application + '\n' + hello.Version});
    line.Data = guests_[user] = guest;
    line_.Admit(line);
    Tell(*guest, WelcomeMessage{user, Secrets::Seal(tokenKey_, user)});
    TellCounts(*guest);
}

// May run twice for one line, from Greet and again when the close is reported. The second time
// TakeOut finds no room, and the comparison of pointers keeps a late close from erasing the
// successor who now has the same user name.
void RoomService::End(const NetworkConnection& line) {
    const auto* guest = std::any_cast<std::shared_ptr<Guest>>(&line.Data);
    if (!guest) return;
    TakeOut(**guest, /*mayReturn=*/true);
    const auto found = guests_.find((*guest)->User);
    if (found != guests_.end() && found->second == *guest) guests_.erase(found);
}

void RoomService::Await(Guest& guest, const LoadingMessage& message) {
    line_.SetLongestSilence(guest.Line, message.IsLoading ? options_.LongestLoading : options_.LongestSilence);
    if (guest.In) {
        Member& member = guest.In->Members.at(guest.Number);
        // Must come before IsLoading is overwritten, as IsOnItsWay reads the old value. With 60
        // seconds allowed, a player seated at 100 who reports the end of loading at 130 is ready
        // from 130. One who reports it at 170 is too late, and ReadyAt stays as it was.
        if (IsOnItsWay(member)) member.ReadyAt = Uptime();
        member.IsLoading = message.IsLoading;
    }
    Tell(guest, message);
}

// Counted from the seating and not from the start of loading, so that loading again and again
// doesn't stretch the time.
bool RoomService::IsOnItsWay(const Member& member) const {
    return member.IsLoading && Uptime() < member.SeatedAt + options_.LongestLoading;
}

// The lobby

void RoomService::TellCounts(Guest& guest) const {
    Tell(guest, CountsMessage{static_cast<int32_t>(guests_.size()), static_cast<int32_t>(rooms_.size())});
}

void RoomService::EnterLobby(Guest& guest, const EnterLobbyMessage& message) {
    ExpectName(message.Name);
    if (guest.In) return;
    guest.Lobby = message.Name;
    guest.AwaitsList = true;
    if (Uptime() >= guest.NextList) TellRooms(guest);
}

// That a place is kept says little: a stranger can expect anybody. Those who play with a host speak for it.
bool RoomService::HidesFrom(const Guest& guest, const Room& room) const {
    // Needs a master who is among the members. A room in rooms_ lacks one only between
    // FindOrCreate and Seat, within a single Join.
    const std::string& host = room.Members.at(room.Master).Address;
    if (guest.Line.Address() == host || IsMember(room, guest.User)) return false;
    const auto idle = guest.IdleHosts.find(host);
    const bool hasWaitedInVain = idle != guest.IdleHosts.end() && Uptime() < idle->second;
    const auto isContent = [&](const auto& entry) {
        const Member& member = entry.second;
        return member.Line && member.Address != host && !StillWaits(room, member, Uptime());
    };
    // Two separate grounds: the address has too many lone rooms and keeps no place for this guest,
    // or the guest has waited for this host in vain and no connected player from another address
    // is content there.
    return (room.IsOneTooMany && !KeepsPlaceFor(room, guest.User)) ||
           (hasWaitedInVain && std::ranges::none_of(room.Members, isContent));
}

RoomInfo RoomService::SeenBy(const Guest& guest, const Room& room) const {
    RoomInfo seen = SeenFromLobby(room, guest.User);
    if (HidesFrom(guest, room)) seen.IsVisible = false;
    // A hidden room shrinks to its name and a removal, so a lobby that showed it drops it, and
    // nothing else about it gets out.
    return seen.IsVisible ? seen : RoomInfo{.Name = room.Name, .IsVisible = false, .WasRemoved = true};
}

// A stranger can open room after room that lead nowhere. So of those in which only players of one address are, others see the
// few where most of them meet. Whoever finds none opens one of his own, which is shown.
void RoomService::HideCrowds() {
    std::map<std::string_view, std::vector<Room*>> roomsOf;  // by address
    for (auto& [name, room] : rooms_) {
        room.LoneRooms = 0;
        room.IsOneTooMany = false;
        if (AddressesIn(room) == 1) roomsOf[room.Members.at(room.Master).Address].push_back(&room);
    }
    const auto most = static_cast<size_t>(std::max(1, options_.MostOfOneAddress / ConnectionsForARoom));
    for (auto& [address, rooms] : roomsOf) {
        std::ranges::stable_sort(rooms, {},
                                 [](const Room* room) { return std::pair(-std::ssize(room->Members), room->OpenedAt); });
        for (size_t i = 0; i < rooms.size(); ++i) {
            rooms[i]->LoneRooms = static_cast<int>(rooms.size());
            rooms[i]->IsOneTooMany = i >= most;
        }
    }
    // IsListed is what the lobbies were last told. A room whose standing differs from that counts
    // as changed, even if nothing happened inside it.
    for (auto& [name, room] : rooms_) room.HasChanged |= room.IsListed != IsForAll(room);
}

// Friends with two versions of a game would wait for each other, and never know why.
void RoomService::AddOtherVersions(Guest& guest, RoomListMessage& list) const {
    const bool seesThem = std::ranges::any_of(playedRealms_, [&](const std::string& realm) {
        return realm != guest.Realm && realm.starts_with(guest.Application + '\n');
    });
    // Adds an entry only when the answer differs from what this guest was last told. It is a
    // closed room under a reserved name, or the removal of that room.
    if (std::exchange(guest.SeesOtherVersions, seesThem) != seesThem)
        list.Changed.push_back({.Name = OtherVersions, .IsOpen = false, .WasRemoved = !seesThem});
}

// Lobby must be set, as it is read unchecked. EnterLobby sets it just before, and UpdateLobbies
// skips guests without one.
void RoomService::TellRooms(Guest& guest) {
    guest.AwaitsList = false;
    guest.NextList = Uptime() + ListInterval;
    std::vector<std::pair<std::tuple<bool, size_t, int>, RoomInfo>> found;
    for (const auto& [name, room] : rooms_) {
        if (room.Realm != guest.Realm || room.Lobby != *guest.Lobby) continue;
        // The greatest rank comes first. LoneRooms is negated for that: a host with one lone room
        // has -1 and stands before one with eight, who has -8.
        if (RoomInfo seen = SeenBy(guest, room); seen.IsVisible)
            found.emplace_back(std::tuple(IsMember(room, guest.User), AddressesIn(room), -room.LoneRooms), std::move(seen));
    }
    // Whoever dropped out of a room finds it first. Then come those where most people meet, and a lone host before a stranger
    // who has many.
    std::ranges::stable_sort(found, std::greater(), [](const auto& each) { return each.first; });
    RoomListMessage list{.IsWhole = true};
    for (auto& [rank, room] : found) list.Changed.push_back(std::move(room));
    // A whole list starts from nothing, so the note about other versions must be sent again if it
    // still holds.
    guest.SeesOtherVersions = false;
    AddOtherVersions(guest, list);
    TellCounts(guest);
    Tell(guest, list);
}

void RoomService::UpdateLobbies() {
    std::vector<Room*> changed;
    for (auto& [name, room] : rooms_) {
        // A room that has just been in the news keeps HasChanged and waits its turn. Told at 10.0
        // and changed at 10.3, it is told again in the first round from 11.0 on, with all changes
        // since then in one entry.
        if (!room.HasChanged || Uptime() < room.NextNews) continue;
        room.HasChanged = false;
        room.NextNews = Uptime() + NewsInterval;
        changed.push_back(&room);
    }
    // Rebuilt before any guest is served, because AddOtherVersions reads it for each of them.
    playedRealms_.clear();
    for (const auto& [name, room] : rooms_) {
        if (IsForAll(room)) playedRealms_.insert(room.Realm);
    }
    for (auto& [user, guest] : guests_) {
        if (!guest->Lobby) continue;
        if (guest->AwaitsList) {
            if (Uptime() >= guest->NextList) TellRooms(*guest);
            continue;
        }
        RoomListMessage list;
        // Removals go before changes, so that a room opened again under the same name within one
        // round ends up in the list and not out of it.
        for (const RemovedRoom& room : removed_) {
            if (room.Realm == guest->Realm && room.Lobby == *guest->Lobby)
                list.Changed.push_back({.Name = room.Name, .WasRemoved = true});
        }
        for (const Room* room : changed) {
            if (room->Realm != guest->Realm || room->Lobby != *guest->Lobby) continue;
            RoomInfo seen = SeenBy(*guest, *room);
            if (seen.IsVisible || room->IsListed) list.Changed.push_back(std::move(seen));  // nobody else learns its name
        }
        AddOtherVersions(*guest, list);
        if (list.Changed.empty()) continue;
        TellCounts(*guest);
        Tell(*guest, list);
    }
    // Comes after all guests have been told, since the loop above needs the former value to know
    // who may have to drop a room.
    for (Room* room : changed) room->IsListed = IsForAll(*room);
    removed_.clear();
}

// Rooms

void RoomService::Join(Guest& guest, const JoinMessage& message) {
    ExpectName(message.Room);
    ExpectName(message.NickName);
    ExpectNames(message.ExpectedUsers);
    ExpectNames(message.Options.LobbyProperties);
    const RoomTable properties = UpdatedProperties({}, message.Properties);
    if (guest.In) return;
    // Taken after the check for a room, so a guest who is already seated uses up none of its
    // address's tries.
    if (!joins_.Take(guest.Line.Address(), Uptime()))
        return Tell(guest, JoinFailedMessage{"too many join from this address. Try again in a few seconds"});
    Room* room = FindOrCreate(guest, message);
    if (!room) return Tell(guest, JoinFailedMessage{"there is no such room"});
    if (const auto why =
            WhyNotJoin(*room, guest.User, message.ExpectedUsers, CrowdOf(guest, *room, message.ExpectedUsers.size()))) {
        // FindOrCreate may have just made this room. It must not stay without members, as the
        // lobby code looks up its master.
        if (room->Members.empty()) rooms_.erase({room->Realm, room->Name});
        return Tell(guest, JoinFailedMessage{*why});
    }
    Seat(guest, *room, message.NickName, properties);
    for (const std::string& user : message.ExpectedUsers) {
        // A place that is already kept is left alone, so naming a user again doesn't move its
        // deadline.
        if (!KeepsPlaceFor(*room, user)) room->Expected[user] = {Uptime() + options_.LongestAbsence, guest.Line.Address()};
    }
}

// Friends in one flat are no crowd, as long as they are all there. Empty places cost a stranger nothing.
std::optional<std::string> RoomService::CrowdOf(const Guest& guest, const Room& joined, size_t friends) const {
    const std::string& address = guest.Line.Address();
    size_t places = 1;
    for (const auto& [name, room] : rooms_) places += PlacesOf(room, address);
    const bool isCrowd = places * ConnectionsForAPlace > static_cast<size_t>(options_.MostOfOneAddress) || friends > 0 ||
                         KeepsEmptyPlaces(joined, address);
    return isCrowd ? std::optional(address) : std::nullopt;
}

Room* RoomService::FindOrCreate(const Guest& guest, const JoinMessage& message) {
    std::pair key(guest.Realm, message.Room);
    for (auto found = rooms_.find(key); found != rooms_.end(); found = rooms_.find(key)) {
        // If "duel" is hidden from this guest, who may create, it tries "duel+", then "duel++".
        // That way it neither lands in the hidden room nor learns of it. At the longest name the
        // search ends with the room found.
        if (!message.MayCreate || !HidesFrom(guest, found->second) || key.second.size() >= LongestName) return &found->second;
        key.second += '+';
    }
    if (!message.MayCreate || message.Room.empty()) return nullptr;
    Room room{.Realm = guest.Realm,
              .Name = key.second,
              .Lobby = guest.Lobby.value_or(""),
              .OpenedFrom = guest.Line.Address(),
              .OpenedAt = Uptime(),
              .Options = message.Options};
    room.Options.Properties = UpdatedProperties({}, room.Options.Properties);
    // Looked for before the insertion, or the room would be its own twin.
    if (Room* twin = FindTwin(guest, room, message.ExpectedUsers)) return twin;
    // The key equals the room's Realm and Name, by which it is erased later. A map doesn't move
    // its entries, so Guest::In stays valid until then.
    return &(rooms_[key] = std::move(room));
}

// Friends who open a match in the same moment don't see each other's in the lobby yet. In two rooms they would wait for good.
Room* RoomService::FindTwin(const Guest& guest, const Room& wanted, const std::vector<std::string>& expected) {
    constexpr double Moment = 2;  // seconds
    // Compares what a lobby would show. With nothing to show, or with a room that is not visible,
    // there is no telling whether two people want the same, so no twin is sought.
    const RoomTable shown = SeenFromLobby(wanted, guest.User).Properties;
    if (shown.Size() == 0 || !wanted.Options.IsVisible) return nullptr;
    const auto wantsTheSame = [&](const Room& room) {
        const RoomValue* friends = wanted.Options.Properties.Find(RoomOfFriends);
        const RoomValue* others = room.Options.Properties.Find(RoomOfFriends);
        return (friends && others && *friends == *others) ||
               (room.Options.MaxPlayers == wanted.Options.MaxPlayers && SeenFromLobby(room, guest.User).Properties == shown);
    };
    const auto isTwin = [&](const auto& entry) {
        const Room& room = entry.second;
        // A room opened at 50 can be a twin at 51.9 but not at 52. The guest must also be able to
        // see and join it, or Join would fail although a room of its own would have done.
        return Uptime() < room.OpenedAt + Moment && room.Realm == wanted.Realm && room.Lobby == wanted.Lobby &&
               room.Options.IsVisible && !HidesFrom(guest, room) && wantsTheSame(room) &&
               !WhyNotJoin(room, guest.User, expected, CrowdOf(guest, room, expected.size()));
    };
    const auto twin = std::ranges::find_if(rooms_, isTwin);
    return twin == rooms_.end() ? nullptr : &twin->second;
}

void RoomService::Seat(Guest& guest, Room& room, const std::string& nickName, const RoomTable& properties) {
    // Friends find it in its own room. If an honest host is hidden from it, it finds that one when it looks again.
    if (room.Members.empty()) guest.IdleHosts.clear();
    const Member* returning = FindUser(room, guest.User);
    // A returning user gets its old number, which is also the owner in its view ids. Anybody else
    // gets a fresh one, so a number isn't handed on to another player while the room lasts.
    const int32_t number = returning ? returning->Player.Number : ++room.LastNumber;
    Member& member = room.Members[number];
    member.Player = {number, guest.User, nickName, properties};
    member.Line = &guest;
    member.Address = guest.Line.Address();
    member.Arrival = ++room.LastArrival;
    member.SeatedAt = member.ReadyAt = Uptime();
    member.IsLoading = false;
    member.Misses = 0;
    guest.In = &room;
    guest.Number = number;
    guest.Lobby.reset();
    if (room.Master == 0) room.Master = number;
    room.Expected.erase(guest.User);
    room.HasChanged = true;
    TellOthers(room, number, PlayerEnteredMessage{member.Player});

    JoinedMessage joined{.Number = number, .Master = room.Master, .Room = InfoOf(room)};
    for (const auto& [each, other] : room.Members) joined.Players.push_back(other.Player);
    Tell(guest, joined);
    // Objects come before the signals and states, which refer to views by number and need them to
    // exist.
    for (const KeptObject& object : room.Objects) TellPacked(guest, object.Message);
    for (const KeptSignal* signal : KeptSignalsOf(room)) TellPacked(guest, signal->Message);
    const auto tellStates = [&](const std::map<int32_t, KeptState>& states) {
        for (const auto& [view, state] : states) {
            NetWriter out;
            WriteState(out, view, state.Data);
            // One message for each state, since each has its own sender and time.
            Tell(guest, LastStatesMessage{state.Sender, state.SentAt, {out.Take()}});
        }
    };
    tellStates(room.States);
    for (const auto& [each, other] : room.Members) tellStates(other.States);
}

void RoomService::Leave(Guest& guest, const LeaveMessage&) {
    TakeOut(guest, /*mayReturn=*/false);
    Tell(guest, LeftMessage());
    TellCounts(guest);
}

void RoomService::MissLead(Guest& guest, const MissLeadMessage& message) {
    if (!guest.In) return;
    const Room& room = *guest.In;
    Member& member = guest.In->Members.at(guest.Number);
    member.Misses = message.Master;
    member.MissedAt = Uptime();
    // Answers only if the room agrees that the master is missed and not merely still loading. A
    // master gets no answer about itself.
    if (room.Master != guest.Number && WaitsInVain(room, member)) Tell(guest, MissLeadMessage{room.Master});
}

bool RoomService::WaitsInVain(const Room& room, const Member& member) const {
    return !IsOnItsWay(room.Members.at(room.Master)) && MissesMaster(room, member, Uptime());
}

// Whoever waits for a master client until one of the two leaves would be held by the next room of the same stranger, too. So
// would a master client who waits for players and gives up. Somebody honest who is still on its way can be found again.
void RoomService::NoteIdleHosts(const Room& room, int32_t leaving) const {
    const Member& master = room.Members.at(room.Master);
    const bool isLeftByMaster = room.Master == leaving;
    for (const auto& [number, member] : room.Members) {
        if (!member.Line || number == room.Master) continue;
        const bool givesUp = number == leaving && WaitsInVain(room, member);
        if (givesUp || (isLeftByMaster && StillWaits(room, member, Uptime()))) Distrust(*member.Line, master.Address);
        const bool doesNothing = member.States.empty() && !IsOnItsWay(member);
        if (isLeftByMaster && doesNothing && StillWaits(room, master, Uptime())) Distrust(*master.Line, member.Address);
    }
}

void RoomService::TakeOut(Guest& guest, bool mayReturn) {
    if (!guest.In) return;
    NoteIdleHosts(*guest.In, guest.Number);
    Room& room = *std::exchange(guest.In, nullptr);
    const int32_t number = std::exchange(guest.Number, 0);
    Member& member = room.Members.at(number);
    member.Line = nullptr;
    member.LeftAt = Uptime();
    member.Player.IsInactive = true;
    member.Signals.clear();  // they may name views that are gone, and whose ids it gives again when it comes back
    member.SignalBytes = 0;
    ForgetViews(room, [&](int32_t view) { return OwnerOf(view) == number; });
    // From here on member may be gone and must not be used.
    if (!mayReturn) room.Members.erase(number);
    // With nobody to lead, the room goes, along with any places kept in it. Its names are noted
    // first, for the lobbies.
    if (NextMaster(room) == 0) {
        removed_.push_back({room.Realm, room.Lobby, room.Name});
        rooms_.erase({room.Realm, room.Name});
        return;
    }
    if (room.Master == number) room.Master = NextMaster(room);
    room.HasChanged = true;
    TellOthers(room, number, PlayerLeftMessage{number, mayReturn, room.Master});
}

void RoomService::ForgetAbsent() {
    for (auto& [name, room] : rooms_) {
        room.HasChanged |= std::erase_if(room.Expected, [](const auto& entry) { return entry.second.Until < Uptime(); }) > 0;
        // Gathered first, because erasing from the map while walking through it would break the
        // loop. With 60 seconds of absence, whoever left at 100 goes once it is past 160. The
        // others then hear a second time that it left, now for good.
        std::vector<int32_t> forgotten;
        for (const auto& [number, member] : room.Members) {
            if (!member.Line && Uptime() > member.LeftAt + options_.LongestAbsence) forgotten.push_back(number);
        }
        for (const int32_t number : forgotten) {
            room.Members.erase(number);
            room.HasChanged = true;
            TellOthers(room, number, PlayerLeftMessage{number, /*MayReturn=*/false, room.Master});
        }
    }
}

void RoomService::SetPlayer(Guest& guest, const SetPlayerMessage& message) {
    ExpectName(message.NickName);
    if (!guest.In) return;
    PlayerRecord& player = guest.In->Members.at(guest.Number).Player;
    player.Properties = UpdatedProperties(player.Properties, message.Changed);
    player.NickName = message.NickName;
    TellOthers(*guest.In, guest.Number, PlayerChangedMessage{guest.Number, message.NickName, message.Changed});
}

void RoomService::SetRoom(Guest& guest, const SetRoomMessage& message) {
    // Dropped without an error, as the lead may have passed to somebody else while the message was
    // on its way.
    if (!guest.In || guest.In->Master != guest.Number) return;
    RoomOptions& options = guest.In->Options;
    options.Properties = UpdatedProperties(options.Properties, message.Changed);
    options.IsOpen = message.IsOpen;
    options.IsVisible = message.IsVisible;
    options.MaxPlayers = message.MaxPlayers;
    guest.In->HasChanged = true;
    TellOthers(*guest.In, guest.Number,
               RoomChangedMessage{message.IsOpen, message.IsVisible, message.MaxPlayers, message.Changed});
}

// What players make, and say to each other

void RoomService::Create(Guest& guest, const CreateMessage& message) {
    ExpectName(message.Template);
    // Kept in packed form, so Seat can send it to latecomers as it is. The limit applies to these
    // bytes. If KeepObject refuses, nobody is told, so those present and those who come later see
    // the same objects.
    Bytes packed = Pack(message);
    if (packed.size() > LongestObject) throw BadMessage("an object takes too much");
    if (!guest.In || !OwnsView(*guest.In, guest.Number, message.View)) return;
    if (KeepObject(*guest.In, message.View, std::move(packed))) TellOthers(*guest.In, guest.Number, message);
}

void RoomService::Destroy(Guest& guest, const DestroyMessage& message) {
    if (!guest.In || !OwnsView(*guest.In, guest.Number, message.View)) return;
    ForgetViews(*guest.In, [&](int32_t view) { return view == message.View; });
    TellOthers(*guest.In, guest.Number, message);
}

void RoomService::Pass(Guest& guest, const SendMessage& message) {
    if (!guest.In) return;
    // The sender is the guest's own number, not something the message claims.
    SignalMessage signal{.Sender = guest.Number, .SentAt = Believed(message.SentAt), .What = message.What};
    const Bytes packed = Pack(signal);
    for (const Member* member : ReceiversOf(*guest.In, guest.Number, message.To)) TellPacked(*member->Line, packed);
    const RoomTarget target = message.To.Target;
    if (message.To.Player != 0 || (target != RoomTarget::AllBuffered && target != RoomTarget::OthersBuffered)) return;
    // Set after the live copy was packed, so just the kept one, which Seat sends to latecomers, is
    // marked as old. It keeps its original time.
    signal.IsOld = true;
    KeepSignal(*guest.In, guest.In->Members.at(guest.Number), signal.What.View, Pack(signal));
}

// Keeps what the player may send, and gives it for the others.
static Bytes TakeStates(Room& room, int32_t sender, double sentAt, ByteView states) {
    NetWriter out;
    ReadStates(states, [&](int32_t view, ByteView data) {
        if (!OwnsView(room, sender, view)) return;
        std::map<int32_t, KeptState>& kept = OwnerOf(view) == 0 ? room.States : room.Members.at(sender).States;
        if (data.empty()) kept.erase(view);
        else if (kept.contains(view) || kept.size() < MostKeptStates) kept[view] = {sender, sentAt, {data.begin(), data.end()}};
        WriteState(out, view, data);
    });
    return out.Take();
}

void RoomService::PassLastStates(Guest& guest, const SendLastStatesMessage& message) {
    ExpectStates(message.States);
    if (!guest.In) return;
    const double sentAt = Believed(message.SentAt);
    Bytes states = TakeStates(*guest.In, guest.Number, sentAt, message.States.Data);
    if (!states.empty()) TellOthers(*guest.In, guest.Number, LastStatesMessage{guest.Number, sentAt, {std::move(states)}});
}

// Runs when all else that arrived has been passed on, so that a state comes after the calls that were sent before it.
void RoomService::PassStates() {
    constexpr double LongestWait = 1;
    // Swaps the queue for an empty one, so that states put back for later aren't visited again in
    // this loop.
    for (PassingStates& states : std::exchange(passing_, {})) {
        const std::shared_ptr<Guest> guest = states.From.lock();
        if (!guest || !guest->In) continue;
        SendStatesMessage& message = states.Message;
        // The signed difference stays right when the counters wrap around. With After 12 and Heard
        // 10, two messages are missing and the states wait, up to a second from their arrival. At
        // 12 they pass. At 13 it is -1: they are out of date and are dropped.
        const auto missing = static_cast<int32_t>(message.After - guest->Heard);
        if (missing > 0 && Uptime() < states.Since + LongestWait) passing_.push_back(std::move(states));
        if (missing != 0) continue;
        const double sentAt = Believed(message.SentAt);
        Bytes passed = TakeStates(*guest->In, guest->Number, sentAt, message.States.Data);
        if (passed.empty()) continue;
        // The 0 holds the place of the receiver's own count, written in below, so the states are
        // packed once for all. That count must remain the first field after the two bytes of the
        // id.
        Bytes packed = Pack(StatesMessage{0, guest->Number, sentAt, {std::move(passed)}});
        for (const Member* member : ReceiversOf(*guest->In, guest->Number, {})) {
            const uint32_t after = member->Line->Told;
            std::memcpy(packed.data() + sizeof(uint16_t), &after, sizeof after);  // behind the message's id
            // Sent past TellPacked on purpose: an unreliable message may get lost, so it must not
            // raise Told.
            member->Line->Line.SendPacked(packed, Delivery::Unreliable);
        }
    }
}

}  // namespace engine::relay
