#pragma once

#include "engine/base/Uptime.h"
#include "engine/net/Endpoints.h"
#include "engine/net/motion/Motion.h"
#include "engine/net/objects/Protocol.h"

namespace engine {

// A client that speaks the protocol and has no objects: hundreds of them make a load, and one of them may lie. It needs no
// stage, only a peer whose uptime advances. Where the server has an authenticator, add its messages to `Messages`.
class BareClient {
public:
    struct Seen {
        std::string Source;
        Vec3 Position;  // from the origin of its place, when it was spawned
        bool IsMine = false;
    };

    MessageClient Messages;
    std::map<uint32_t, Seen> Objects;
    uint32_t Player = 0;
    Vec3 Position{0, 0, 0};  // of the player, from the origin of its place
    uint8_t Epoch = 0;
    int SamplesHeard = 0, TimesPutBack = 0;
    std::optional<std::string> ClosedFor;

    BareClient() {
        using namespace net;
        Messages.OnClosed.Add([this](NetworkConnection& connection) { ClosedFor = connection.CloseReason(); });
        Messages.Handle<SceneMessage>(nullptr, [this](const auto& scene) { Messages.Send(ReadyMessage{scene.Number}); });
        Messages.Handle<EnterPlaceMessage>(nullptr, [this](const auto& place) { origin_ = place.Origin; });
        Messages.Handle<SpawnMessage>(nullptr, [this](const auto& spawn) { TakeSpawns(spawn.Records.View); });
        Messages.Handle<DestroyMessage>(nullptr, [this](const auto& message) { Objects.erase(message.Object); });
        Messages.Handle<MotionMessage>(nullptr, [this](const auto& motion) { TakeMotion(motion.Samples.View); });
        Ignore<LeavePlaceMessage, OwnerMessage, CallMessage, StateMessage>();
    }

    const Vec3& Origin() const { return origin_; }  // of its place

    net::CommandMessage CommandFor(uint32_t object, uint8_t component, int32_t function, ByteView arguments) const {
        return {{object, component, function, {arguments}}};
    }
    template <typename... Arguments>
    void Command(uint32_t object, uint8_t component, int32_t function, const Arguments&... arguments) {
        NetWriter out;
        out.Write(arguments...);
        Messages.Send(CommandFor(object, component, function, out.View()));
    }
    void Claim(uint32_t object, const Vec3& position) {
        net::MotionBatch batch;
        batch.Add({object, Messages.ServerTime(), {position}, Epoch});
        if (Messages.IsConnected()) batch.SendTo(*Messages.Connection());
    }
    // Each frame, between `Messages.Receive` and `Messages.Flush`.
    void Walk(const Vec3& way) {
        Position += way;
        if (Player != 0 && net::IsMotionDue(nextMotion_, Uptime())) Claim(Player, Position);
    }

private:
    template <typename... Message>
    void Ignore() {
        (Messages.Handle<Message>(nullptr, [](const auto&) {}), ...);
    }
    void TakeSpawns(ByteView records) {
        for (NetReader in(records, NetReader::Source::Server); in.Remaining() > 0;) {
            const auto record = in.Read<net::SpawnRecord>();
            Objects[record.Object] = {record.Source, record.Position - (record.Is.IsInPlace ? origin_ : Zero),
                                      record.Is.IsYours};
            if (!record.Is.IsYourPlayer) continue;
            Player = record.Object;
            Position = Objects[Player].Position;
            Epoch = record.MotionEpoch;
            nextMotion_ = Uptime();
        }
    }
    void TakeMotion(ByteView samples) {
        for (NetReader in(samples); in.Remaining() > 0; ++SamplesHeard) {
            const net::MotionSample sample = net::ReadSample(in, Messages.ServerTime());
            if (sample.Object != Player || std::exchange(Epoch, sample.Epoch) == sample.Epoch) continue;
            Position = sample.Where.Position;
            ++TimesPutBack;
        }
    }

    Vec3 origin_{0, 0, 0};
    double nextMotion_ = 0;
};

}  // namespace engine
