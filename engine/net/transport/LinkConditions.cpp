/*
 * Wraps a transport so that its packets come late or not at all, as the peer's LinkConditions say.
 * Each wrapped transport has two delay lines: what the game sends waits in one until a Flush finds
 * it due, and what the inner transport has received waits in the other until a Receive does. When
 * a line is empty and no condition is set, packets go past it. Delay, jitter and loss are looked
 * up for each packet, but the seed is read once, when the transport is made, so the options must
 * be read before that.
 */
#include "engine/base/Commands.h"
#include "engine/base/Peer.h"
#include "engine/base/Random.h"
#include "engine/base/RunPart.h"
#include "engine/base/Uptime.h"
#include "engine/net/Loopback.h"
#include "engine/net/transport/Transport.h"

#include <map>

namespace engine {

LinkConditions& LinkConditions::OfPeer() {
    static PerPeer<LinkConditions> conditions;
    return *conditions;
}

namespace net {

namespace {

// The packets of one direction that are still on their way.
class DelayLine {
public:
    explicit DelayLine(uint32_t seed) : random_(RandomGenerator::FromIndex(seed)) {}

    void Put(Packet packet, const LinkConditions& line) {
        constexpr double TimeToNoticeLoss = 0.03;
        double due = Uptime() + line.Delay + line.Jitter * random_.NextFloat();
        // Only datagrams can vanish. For any other kind a loss means a repeat, which costs a round
        // trip more: with a delay of 0.1 s and no jitter, a packet that is lost once arrives after
        // 0.1 + 0.2 + 0.03 = 0.33 s.
        if (packet.What == Packet::Kind::Datagram) {
            if (random_.NextFloat() < line.Loss) return;
        } else {
            while (line.Loss < 1 && random_.NextFloat() < line.Loss) due += 2 * line.Delay + line.Jitter + TimeToNoticeLoss;
            // Jitter must not let a stream packet overtake an earlier one of its link, nor Closed
            // come before the last data. Packets with equal times leave in the order in which they
            // were put in.
            double& last = lastInOrder_[packet.Link];
            last = due = std::max(due, last);
        }
        held_.emplace(due, std::move(packet));
    }

    template <typename Deliver>
    void Release(double until, const Deliver& deliver) {
        until += 1e-5;  // or a delay of whole frames loses one more to rounding
        while (!held_.empty() && held_.begin()->first <= until) deliver(std::move(held_.extract(held_.begin()).mapped()));
        // A time that has passed has no packet left to wait for. Without this, the map would keep
        // an entry for each link that ever was.
        std::erase_if(lastInOrder_, [&](const auto& entry) { return entry.second <= until; });
    }

    // Held packets count even after the conditions are back at zero, or new ones would overtake
    // them.
    bool IsNeeded(const LinkConditions& line) const {
        return !held_.empty() || line.Delay > 0 || line.Jitter > 0 || line.Loss > 0;
    }

private:
    RandomGenerator random_;
    std::multimap<double, Packet> held_;  // by the time of arrival
    std::map<int, double> lastInOrder_;   // by link
};

class ConditionedTransport final : public Transport {
public:
    explicit ConditionedTransport(std::unique_ptr<Transport> inner) : inner_(std::move(inner)) {}
    // Sends what is still held, due or not, so that a farewell isn't swallowed. Under total loss
    // it stays unsent.
    ~ConditionedTransport() override { SendUntil(std::numeric_limits<double>::infinity()); }

    void Receive(std::vector<Packet>& arrived) override {
        if (!in_.IsNeeded(line_)) return inner_->Receive(arrived);
        std::vector<Packet> early;
        inner_->Receive(early);
        for (Packet& packet : early) in_.Put(std::move(packet), line_);
        // Total loss is a dead line: stream packets stay held, and come out once the loss is
        // lowered.
        if (line_.Loss < 1) in_.Release(Uptime(), [&](Packet packet) { arrived.push_back(std::move(packet)); });
    }
    void Send(Packet packet) override {
        if (out_.IsNeeded(line_)) out_.Put(std::move(packet), line_);
        else inner_->Send(std::move(packet));
    }
    void Flush() override { SendUntil(Uptime()); }
    int Port() const override { return inner_->Port(); }
    void MoveTo(const std::string& address) override { inner_->MoveTo(address); }
    void Expect(int link, double bytesPerSecond) override { inner_->Expect(link, bytesPerSecond); }
    void SetLongestSilence(int link, double seconds) override { inner_->SetLongestSilence(link, seconds); }
    double LastHeard(int link) override { return inner_->LastHeard(link); }
    ByteCounts Traffic() override { return inner_->Traffic(); }

private:
    void SendUntil(double time) {
        if (line_.Loss >= 1) return;
        out_.Release(time, [&](Packet packet) { inner_->Send(std::move(packet)); });
        // The inner transport is flushed after the release, so that what has just come due leaves
        // in this call.
        inner_->Flush();
    }

    std::unique_ptr<Transport> inner_;
    // Must stand before the delay lines, whose initializers read the seed from it.
    const LinkConditions& line_ = LinkConditions::OfPeer();
    // Seed 1 gives 2 and 3, seed 2 gives 4 and 5: the directions differ, and no two seeds share a
    // sequence.
    DelayLine in_{line_.Seed * 2}, out_{line_.Seed * 2 + 1};
};

class LinkConditionsPart : public RunPart {
    void ReadOptions(Options& options, RunPlan&) override {
        // Milliseconds become seconds and percents become fractions: 150 is kept as 0.15, and a
        // loss of 5 as 0.05.
        LinkConditions::OfPeer() = {.Delay = static_cast<float>(options.Number("--net-delay", 0, 0, 5000)) / 1000,
                                    .Jitter = static_cast<float>(options.Number("--net-jitter", 0, 0, 5000)) / 1000,
                                    .Loss = static_cast<float>(options.Number("--net-loss", 0, 0, 100)) / 100,
                                    .Seed = static_cast<uint32_t>(options.Number("--net-seed", 1, 0, 1'000'000'000))};
    }
};

}  // namespace

RUN_PART(LinkConditionsPart, 65,
         "  --net-delay MS      simulates a bad line: so long each way\n"
         "  --net-jitter MS     and up to so much longer\n"
         "  --net-loss PERCENT  so many packets are lost; --net-seed N chooses which\n");

std::unique_ptr<Transport> WithConditions(std::unique_ptr<Transport> inner) {
    return std::make_unique<ConditionedTransport>(std::move(inner));
}

}  // namespace net

}  // namespace engine
