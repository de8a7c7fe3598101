#pragma once

#include "engine/net/NetworkConnection.h"
#include "game/Game.h"
#include "game/world/CustomNetManager.h"

#include <functional>
#include <map>

// What players, game servers and the master server tell each other. Packets stand one behind the other in a datagram, each
// after the hash of its full name, and their properties travel in the order in which they stand.
namespace game {

enum class AuthRequestType : uint8_t { AccountCreation, Authorization, Return };

struct AuthRequestPacket {
    static constexpr std::string_view FullName = "MasterServer.AuthRequestPacket";
    int32_t ClientVersion = 0;
    AuthRequestType Type = AuthRequestType::AccountCreation;
    std::string Username, Email, EncryptedPassword;  // or, to return, the token of a StaySignedInPacket
};

struct AuthResponsePacket {
    static constexpr std::string_view FullName = "MasterServer.AuthResponsePacket";
    // The last bit of a success says that the account is new.
    static constexpr uint8_t SignedIn = 100, SignedUp = 101, OldVersion = 202, WrongCredentials = 203, InUse = 205, Taken = 207,
                             BadEmail = 212, BadPassword = 213, BadUsername = 214;
    uint8_t Code = 0;
    std::string Token;

    static bool IsSuccess(uint8_t code) { return (code & ~1) == SignedIn; }
};

// Whoever is signed in asks for a token by which he can return, for three months after each time; that is the answer. With a
// token, he gives it back.
struct StaySignedInPacket {
    static constexpr std::string_view FullName = "MasterServer.StaySignedInPacket";
    std::string Token;
};

// The answer to a game server that says where it serves: the name of the accounts, under which it files their houses.
struct AccountsPacket {
    static constexpr std::string_view FullName = "MasterServer.AccountsPacket";
    std::string Name;
};

// A game server asks whose token it was shown.
struct AccountDataRequestPacket {
    static constexpr std::string_view FullName = "MasterServer.AccountDataRequestPacket";
    std::string Token;
};

// The answer, with the id 0 when nobody may play by that token. Without a token: a game server's word on what its player has,
// and the master server's that it is kept.
struct AccountDataResponsePacket {
    static constexpr std::string_view FullName = "MasterServer.AccountDataResponsePacket";
    std::string Token;
    int32_t Id = 0;
    std::string Username;
    uint8_t Status = 0;
    int32_t Funds = 0;
    bool OwnsProperty = false;
    int32_t Nutrition = 0, ExperiencePoints = 0;

    static AccountDataResponsePacket Of(const Account& account, std::string token = {});
    Account ToAccount(std::string slots) const;
};

// The other answer to that word: it could not be written, as on a full disk. The game server says it again.
struct AccountNotKeptPacket {
    static constexpr std::string_view FullName = "MasterServer.AccountNotKeptPacket";
    int32_t OwnerId = 0;
};

// A game server's player has gone, and may play elsewhere.
struct AccountLeftPacket {
    static constexpr std::string_view FullName = "MasterServer.AccountLeftPacket";
    int32_t OwnerId = 0;
};

struct GetInstancesPacket {
    static constexpr std::string_view FullName = "MasterServer.GetInstancesPacket";
};

// What a game server says of the houses that it keeps, also in closed worlds.
struct HouseNews {
    bool AreAll = false;            // it keeps no others; else only these have changed
    std::vector<HouseInfo> Houses;  // seen at 0: it is gone
};

// The news stand in the text, so that programs that know nothing of them read the rest.
struct InstancesPacket {
    static constexpr std::string_view FullName = "MasterServer.InstancesPacket";
    std::string JSON;

    static InstancesPacket Of(const std::vector<InstanceInfo>& instances, const HouseNews& news = {});
    std::vector<InstanceInfo> Instances() const;  // those that make sense
    HouseNews News() const;
};

struct GetConnectionInfoPacket {
    static constexpr std::string_view FullName = "MasterServer.GetConnectionInfoPacket";
    std::string InstanceUniqueName;
};

// Who wants to play with others names the instance that he would open if there were none. The answer names the one that it has
// become, which is the same for all who ask at the same moment, and a ConnectionInfoPacket follows.
struct QuickJoinPacket {
    static constexpr std::string_view FullName = "MasterServer.QuickJoinPacket";
    std::string InstanceUniqueName;
};

// For a player: where the instance is served. From a game server: where it serves.
struct ConnectionInfoPacket {
    static constexpr std::string_view FullName = "MasterServer.ConnectionInfoPacket";
    static constexpr const char *Full = "full", *Away = "away";
    // As ServerAddress has it. Empty or `Full` when there is no place, and `Away` while the server is that keeps the houses
    // there.
    std::string Address;
};

// What a player carries. Only game servers ask and save, and they save it together with the account, which follows.
struct GetInventoryPacket {
    static constexpr std::string_view FullName = "MasterServer.GetInventoryPacket";
    int32_t OwnerId = 0;
};
struct InventoryPacket {
    static constexpr std::string_view FullName = "MasterServer.InventoryPacket";
    int32_t OwnerId = 0;
    std::string JSON;
};
struct SaveInventoryPacket {
    static constexpr std::string_view FullName = "MasterServer.SaveInventoryPacket";
    int32_t OwnerId = 0;
    std::string JSON;
};

// The properties' own forms: a text follows its length as an int32.
class PacketText {
public:
    static void Write(NetWriter& out, std::string_view text);
    static std::string Read(NetReader& in);
    static const std::string& Expect(const std::string& text);  // throws BadMessage unless it is UTF-8, as all that travels
};

// The first message of a connection: the key of players, or that of game servers.
struct ConnectMessage {
    static constexpr std::string_view WireName = "MasterServer.Connect";
    std::string Key;

    void WriteTo(NetWriter& out) const { PacketText::Write(out, Key); }
    void ReadFrom(NetReader& in) { Key = PacketText::Read(in); }
};

// FNV-1a. It is defined over UTF-16 units, and all names are ASCII.
constexpr uint64_t PacketHash(std::string_view name) {
    uint64_t hash = 0xcbf29ce484222325;
    for (const char letter : name) hash = (hash ^ static_cast<uint8_t>(letter)) * 0x100000001b3;
    return hash;
}

// All others:
//
//     connection.Send(MasterDatagram::Of(GetConnectionInfoPacket{"Alpha"}));
struct MasterDatagram {
    static constexpr std::string_view WireName = "MasterServer.Datagram";
    static constexpr uint8_t Marker = 100;
    Bytes Content;

    template <typename... Packet>
    static MasterDatagram Of(const Packet&... packets) {
        NetWriter out;
        out.Write(Marker);
        (Put(out, packets), ...);
        return {out.Take()};
    }
    void WriteTo(NetWriter& out) const { out.WriteBytes(Content); }
    void ReadFrom(NetReader& in) {
        const ByteView all = in.ReadBytes(in.Remaining());
        Content.assign(all.begin(), all.end());
    }

private:
    template <typename Packet>
    static void Put(NetWriter& out, const Packet& packet) {
        out.Write(PacketHash(Packet::FullName));
        const auto put = [&](const auto& field) {
            if constexpr (std::is_same_v<std::remove_cvref_t<decltype(field)>, std::string>) PacketText::Write(out, field);
            else out.Write(field);
        };
        std::apply([&](const auto&... fields) { (put(fields), ...); }, engine::detail::FieldsOf(packet));
    }
};

class PacketHandlers {
public:
    template <typename Packet>
    void Add(std::function<void(NetworkConnection& sender, const Packet&)> handler) {
        handlers_[PacketHash(Packet::FullName)] = [handler = std::move(handler)](NetworkConnection& sender, NetReader& in) {
            Packet packet;
            const auto get = [&](auto& field) {
                if constexpr (std::is_same_v<std::remove_cvref_t<decltype(field)>, std::string>) field = PacketText::Read(in);
                else in.ReadInto(field);
            };
            std::apply([&](auto&... fields) { (get(fields), ...); }, engine::detail::FieldsOf(packet));
            handler(sender, packet);
        };
    }
    // One packet after the other. What has no handler or ends too early throws BadMessage, and those before it stay handled.
    // A datagram without the marker is ignored.
    void Run(NetworkConnection& sender, const MasterDatagram& datagram) const;

private:
    std::map<uint64_t, std::function<void(NetworkConnection&, NetReader&)>> handlers_;
};

}  // namespace game
