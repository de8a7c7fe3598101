/*
 * Turns packets into bytes and back, and hands received ones to their handlers. A datagram is a
 * marker byte followed by packets, each an id of 64 bits and a body that its handler reads.
 * Malformed texts and unknown ids throw BadMessage, whereas reports of instances are read
 * leniently: what doesn't parse is left out.
 */
#include "game/online/Packets.h"

#include "engine/base/Json.h"
#include "engine/render/Text.h"
#include "game/screens/PlayerText.h"

namespace game {

void PacketText::Write(NetWriter& out, std::string_view text) {
    out.Write(static_cast<int32_t>(text.size()));
    out.WriteBytes({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

std::string PacketText::Read(NetReader& in) {
    const auto length = in.Read<int32_t>();
    // Checked before the cast, which would turn -1 into the largest size_t.
    if (length < 0) throw BadMessage("a text has a negative length");
    const ByteView bytes = in.ReadBytes(static_cast<size_t>(length));
    return Expect(std::string(bytes.begin(), bytes.end()));
}

const std::string& PacketText::Expect(const std::string& text) {
    // Decoding and encoding again gives the same bytes only for valid UTF-8.
    if (EncodeUtf8(DecodeUtf8(text)) != text) throw BadMessage("a text is not UTF-8");
    return text;
}

// All handlers share one reader, and no length stands before a body. So each must read exactly its
// own packet, or the next id starts at the wrong byte, and an unknown id can't be skipped. The
// loop ends early when a handler closes the connection.
void PacketHandlers::Run(NetworkConnection& sender, const MasterDatagram& datagram) const {
    if (datagram.Content.empty() || datagram.Content.front() != MasterDatagram::Marker) return;
    NetReader in(ByteView(datagram.Content).subspan(1));
    while (in.Remaining() > 0 && sender.IsOpen()) {
        const auto found = handlers_.find(in.Read<uint64_t>());
        if (found == handlers_.end()) throw BadMessage("a packet has no handler");
        found->second(sender, in);
    }
}

AccountDataResponsePacket AccountDataResponsePacket::Of(const Account& account, std::string token) {
    return {std::move(token), account.Id,           account.Username,  account.Status,
            account.Funds,    account.OwnsProperty, account.Nutrition, account.ExperiencePoints};
}

// The packet carries no slots, so the caller supplies them. Values go by position, and here
// experience comes before nutrition, unlike in Of.
Account AccountDataResponsePacket::ToAccount(std::string slots) const {
    return {Id, Username, Status, Funds, ExperiencePoints, Nutrition, OwnsProperty, std::move(slots)};
}

InstancesPacket InstancesPacket::Of(const std::vector<InstanceInfo>& instances, const HouseNews& news) {
    Json items = Json::Array(), houses = Json::Array();
    for (const InstanceInfo& each : instances) {
        Json item =
            Json::Object({{"uniqueName", each.uniqueName}, {"numberOfPlayers", each.numberOfPlayers}, {"ping", each.ping}});
        // Instances reads a missing time as 0, so nothing is lost by leaving it out.
        if (each.houseSeenAt != 0) item.Set("houseSeenAt", each.houseSeenAt);
        items.Add(std::move(item));
    }
    Json all = Json::Object({{"Items", std::move(items)}});
    for (const HouseInfo& each : news.Houses) houses.Add(Json::Array({each.World, each.Owner, each.SeenAt}));
    // A full list is sent even when it is empty, since News tells by the presence of the array
    // that it is complete. An empty partial list says nothing and is omitted.
    if (news.AreAll) all.Set("AllHouses", std::move(houses));
    else if (!news.Houses.empty()) all.Set("Houses", std::move(houses));
    return {all.Write()};
}

std::vector<InstanceInfo> InstancesPacket::Instances() const {
    std::vector<InstanceInfo> instances;
    const Json list = Json::Parse(JSON).value_or(Json());
    for (const Json& item : list["Items"].Items()) {
        const std::string name = item["uniqueName"].AsText().value_or("");
        if (IsWorldName(name)) {
            instances.push_back({name, item["numberOfPlayers"].AsInt().value_or(0), item["ping"].AsInt().value_or(0),
                                 item["houseSeenAt"].AsInt64().value_or(0)});
        }
    }
    return instances;
}

// A record is [world, owner, time]. One with another number of parts or an invalid world name is
// skipped, and the rest still count.
HouseNews InstancesPacket::News() const {
    const Json list = Json::Parse(JSON).value_or(Json());
    HouseNews news{.AreAll = list["AllHouses"].IsArray(), .Houses = {}};
    for (const Json& record : list[news.AreAll ? "AllHouses" : "Houses"].Items()) {
        const std::span<const Json> parts = record.Items();
        if (parts.size() != 3 || !IsWorldName(parts[0].AsText().value_or(""))) continue;
        news.Houses.push_back({*parts[0].AsText(), parts[1].AsInt().value_or(0), parts[2].AsInt64().value_or(0)});
    }
    return news;
}

}  // namespace game
