/*
 * Answers questions about a room and keeps what latecomers need, all on a Room that the caller
 * passes in; nothing is sent from here. A player who drops out stays in Members with no Line: it
 * still takes a place, but gets no messages and can't become master. Signals, objects and states
 * are kept by view, and ForgetViews clears all three together.
 */
#include "engine/relay/server/Room.h"

#include <algorithm>

namespace engine::relay {

namespace {

// 0 means that the room sets no limit of its own, so MostMembers holds: 0 gives 64, 4 gives 4, and
// 100 gives 64.
size_t MostPlayers(const Room& room) {
    return room.Options.MaxPlayers == 0 ? MostMembers : std::min<size_t>(room.Options.MaxPlayers, MostMembers);
}

// Packs the table to measure it, so the limits count the bytes that it takes in a message.
size_t SizeOf(const RoomTable& properties) {
    NetWriter out;
    out.Write(properties);
    return out.Size();
}

}  // namespace

// The pointer stays valid while others come and go, as a std::map doesn't move its entries, but
// not after this member is erased.
Member* FindUser(Room& room, const std::string& user) {
    for (auto& [number, member] : room.Members) {
        if (member.Player.UserId == user) return &member;
    }
    return nullptr;
}

bool IsMember(const Room& room, const std::string& user) {
    return std::ranges::any_of(room.Members, [&](const auto& entry) { return entry.second.Player.UserId == user; });
}

bool KeepsPlaceFor(const Room& room, const std::string& user) { return room.Expected.contains(user) || IsMember(room, user); }

// For an expected user the address is that of whoever asked for the place, so these places count
// against the one who reserves them.
size_t PlacesOf(const Room& room, const std::string& address) {
    const auto isFrom = [&](const auto& entry) { return entry.second.Address == address; };
    return static_cast<size_t>(std::ranges::count_if(room.Members, isFrom) + std::ranges::count_if(room.Expected, isFrom));
}

bool IsForAll(const Room& room) { return room.Options.IsVisible && !room.IsOneTooMany; }

size_t AddressesIn(const Room& room) {
    std::set<std::string_view> addresses;
    for (const auto& [number, member] : room.Members) {
        if (member.Line) addresses.insert(member.Address);
    }
    return addresses.size();
}

bool KeepsEmptyPlaces(const Room& room, const std::string& address) {
    const auto isFrom = [&](const auto& entry) { return entry.second.Address == address; };
    return std::ranges::any_of(room.Members, [&](const auto& entry) { return isFrom(entry) && !entry.second.Line; }) ||
           std::ranges::any_of(room.Expected, isFrom);
}

std::optional<std::string> WhyNotJoin(const Room& room, const std::string& user, const std::vector<std::string>& expected,
                                      const std::optional<std::string>& crowd) {
    const bool hasPlace = KeepsPlaceFor(room, user);
    if (!hasPlace && !room.Options.IsOpen) return "the room is closed";
    // Places that are needed anew: 1 for the user unless it has one, and 1 for each expected user
    // without one. If 3 of 8 places are taken, a new user who expects two others wants 3, and 6
    // fit.
    size_t wanted = !hasPlace;
    for (const std::string& other : expected) wanted += other != user && !KeepsPlaceFor(room, other);
    // At least 1, as a room for one player would otherwise give 1 / 2 = 0 and shut out every
    // crowd.
    const size_t half = std::max<size_t>(1, MostPlayers(room) / 2);
    // With 8 places half is 4: a crowd that has 2 and wants 3 more is refused. The address that
    // opened the room is exempt, and whoever wants no new place is not held up.
    if (wanted > 0 && crowd && crowd != room.OpenedFrom && PlacesOf(room, *crowd) + wanted > half)
        return "the room is full for players from your address";
    const bool isFull = room.Members.size() + room.Expected.size() + wanted > MostPlayers(room);
    return wanted > 0 && isFull ? std::optional("the room is full") : std::nullopt;
}

int32_t NextMaster(const Room& room) {
    // Pairs compare their first part first, and false comes before true. So a member with arrival
    // 5 who is ready goes before one with arrival 1 who is loading, and the arrival decides only
    // among equals.
    const auto rank = [](const Member& member) { return std::pair(member.IsLoading, member.Arrival); };
    const Member* next = nullptr;
    for (const auto& [number, member] : room.Members) {
        if (member.Line && (!next || rank(member) < rank(*next))) next = &member;
    }
    return next ? next->Player.Number : 0;
}

bool StillWaits(const Room& room, const Member& member, double now) {
    constexpr double LongestMemory = 12;  // seconds. Whoever still waits says so again
    // A complaint about an earlier master doesn't count for the present one. One made at 100 holds
    // until just before 112.
    return member.Misses == room.Master && now < member.MissedAt + LongestMemory;
}

bool MissesMaster(const Room& room, const Member& member, double now) {
    constexpr double TimeToServe = 8;  // seconds
    // If the master was ready at 100, a complaint from 107 is too early and one from 108 counts.
    // The master must be in Members here, or at() throws.
    return StillWaits(room, member, now) && member.MissedAt >= room.Members.at(room.Master).ReadyAt + TimeToServe;
}

bool OwnsView(const Room& room, int32_t number, int32_t view) {
    // View 2005 belongs to player 2, and view 5 to the master client, as 5 / 1000 is 0. Nobody
    // owns 0 or a negative id.
    return view > 0 && number == (OwnerOf(view) == 0 ? room.Master : OwnerOf(view));
}

std::vector<Member*> ReceiversOf(Room& room, int32_t sender, const Recipient& to) {
    std::vector<Member*> receivers;
    for (auto& [number, member] : room.Members) {
        // A player's number goes before the target. Any target besides MasterClient means
        // everybody, and the line below then leaves out the sender and those without a connection.
        const bool isMeant = to.Player != 0                          ? number == to.Player
                             : to.Target == RoomTarget::MasterClient ? number == room.Master
                                                                     : true;
        if (isMeant && number != sender && member.Line) receivers.push_back(&member);
    }
    return receivers;
}

RoomInfo InfoOf(const Room& room) {
    return {.Name = room.Name,
            .PlayerCount = static_cast<int32_t>(room.Members.size()),
            .MaxPlayers = room.Options.MaxPlayers,
            .IsOpen = room.Options.IsOpen,
            .IsVisible = room.Options.IsVisible,
            .Properties = room.Options.Properties};
}

RoomInfo SeenFromLobby(const Room& room, const std::string& user) {
    RoomInfo seen = InfoOf(room);
    seen.KeepsPlace = KeepsPlaceFor(room, user);
    // With 3 members and 1 expected, a member who dropped out sees 3 + 1 - 1 = 3 players, and a
    // stranger sees 4.
    seen.PlayerCount += static_cast<int32_t>(room.Expected.size()) - seen.KeepsPlace;
    // Fits WhyNotJoin, which lets a user with a kept place into a closed room too.
    if (seen.KeepsPlace) seen.IsOpen = seen.IsVisible = true;
    seen.Properties.Clear();
    for (const std::string& key : room.Options.LobbyProperties) {
        if (const RoomValue* value = room.Options.Properties.Find(key)) seen.Properties.Set(key, *value);
    }
    if (SizeOf(seen.Properties) > MostLobbyBytes) seen.Properties.Clear();
    return seen;
}

void KeepSignal(Room& room, Member& sender, int32_t view, Bytes message) {
    // The size must be taken before the message is moved away in the next line.
    sender.SignalBytes += message.size();
    sender.Signals.push_back({view, ++room.LastRank, std::move(message)});
    // SignalBytes has to stay the sum of the kept sizes, because the loop relies on it. A single
    // message above MostKeptBytes pushes out all the others and then itself, which leaves 0 bytes
    // and ends the loop.
    while (sender.Signals.size() > MostKeptSignals || sender.SignalBytes > MostKeptBytes) {
        sender.SignalBytes -= sender.Signals.front().Message.size();
        sender.Signals.pop_front();
    }
}

std::vector<const KeptSignal*> KeptSignalsOf(const Room& room) {
    std::vector<const KeptSignal*> signals;
    for (const auto& [number, member] : room.Members) {
        for (const KeptSignal& signal : member.Signals) signals.push_back(&signal);
    }
    // Each member keeps only its own signals, so the rank, counted for the whole room, brings them
    // back into one order. The pointers hold only until a signal is kept or forgotten.
    std::ranges::sort(signals, {}, &KeptSignal::Rank);
    return signals;
}

bool KeepObject(Room& room, int32_t view, Bytes message) {
    // Comes before the limit, so that a repeated object gives false and doesn't throw, even when
    // its owner has the most it may have.
    if (std::ranges::count(room.Objects, view, &KeptObject::View) > 0) return false;
    const auto isOfOwner = [&](const KeptObject& object) { return OwnerOf(object.View) == OwnerOf(view); };
    // The 200th object of an owner still fits, and the 201st throws. Views below 1000 share one
    // such count.
    if (std::ranges::count_if(room.Objects, isOfOwner) >= static_cast<ptrdiff_t>(MostObjects))
        throw BadMessage("it makes too many objects");
    room.Objects.push_back({view, std::move(message)});
    return true;
}

// The same view may be asked about many times, once for each thing kept for it, so areGone must
// give the same answer throughout.
void ForgetViews(Room& room, const std::function<bool(int32_t view)>& areGone) {
    const auto isGone = [&](const auto& entry) { return areGone(entry.first); };
    std::erase_if(room.Objects, [&](const KeptObject& object) { return areGone(object.View); });
    std::erase_if(room.States, isGone);
    for (auto& [number, member] : room.Members) {
        std::erase_if(member.States, isGone);
        std::erase_if(member.Signals, [&](const KeptSignal& signal) {
            if (!areGone(signal.View)) return false;
            // Keeps the sum right on which the loop in KeepSignal depends.
            member.SignalBytes -= signal.Message.size();
            return true;
        });
    }
}

// Works on a copy, so the caller's table is unchanged when this throws. The first limit counts the
// changes, removals included; the second measures the whole result, so even a small change can be
// refused when the table is nearly full.
RoomTable UpdatedProperties(RoomTable properties, const RoomTable& changed) {
    if (changed.Size() > MostPropertiesAtOnce) throw BadMessage("it changes too many properties at once");
    properties.Update(changed);
    if (SizeOf(properties) > MostPropertyBytes) throw BadMessage("its properties take too much");
    return properties;
}

}  // namespace engine::relay
