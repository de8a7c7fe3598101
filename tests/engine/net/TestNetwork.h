#pragma once

#include "engine/net/Loopback.h"
#include "engine/scene/Stage.h"

#include <list>

namespace engine {

// A peer with a stage. Whatever touches its objects runs inside `Do`.
class TestPeer {
public:
    explicit TestPeer(std::string name) : peer_(std::move(name)) {
        Do([&] { stage_.emplace(); });
    }
    ~TestPeer() {
        Do([&] { stage_.reset(); });
    }

    template <typename Work>
    auto Do(const Work& work) -> decltype(work()) {
        const Peer::Scope as(peer_);
        return work();
    }
    void Frame(float seconds = 1 / 60.0f) {
        Do([&] { stage_->Frame(seconds); });
    }
    void SetConditions(const LinkConditions& conditions) {
        Do([&] { LinkConditions::OfPeer() = conditions; });
    }

private:
    Peer peer_;
    std::optional<Stage> stage_;
};

// Peers of one process, stepped in turn at 60 frames a simulated second.
class TestNetwork {
public:
    enum class Over : uint8_t { Loopback, Sockets };
    explicit TestNetwork(Over over = Over::Loopback) {
        if (over == Over::Loopback) loopback_.emplace();
    }

    TestPeer& Add(std::string name) { return peers_.emplace_back(std::move(name)); }
    void Remove(TestPeer& peer) {
        peers_.remove_if([&](const TestPeer& other) { return &other == &peer; });
    }
    // As if its process had been killed: it says no goodbye.
    void Kill(TestPeer& peer) {
        peer.SetConditions({.Loss = 1});
        Remove(peer);
    }

    void Frame() {
        for (TestPeer& peer : peers_) peer.Frame();
    }
    void Run(float seconds) {
        for (long frame = std::lround(seconds * 60); frame > 0; --frame) Frame();
    }

private:
    std::optional<Loopback> loopback_;
    std::list<TestPeer> peers_;
};

}  // namespace engine
