#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace engine {

// One participant of a game, as if it were a process of its own: it has its own stage, default world, content, physics,
// input and data folder. A process starts with one peer. A test makes more, for a server and its clients, and steps them
// in turn:
//
//     Peer client("Ann");
//     {
//         Peer::Scope as(client);
//         Stage stage;  // the client's
//     }
//
// Whatever a peer has made is used and destroyed while that peer is current. Main thread only.
class Peer {
public:
    explicit Peer(std::string name, std::string dataFolder = {});
    ~Peer();  // destroys its PerPeer values, the latest first
    Peer(const Peer&) = delete;

    static Peer& Current() { return current_ ? *current_ : First(); }
    static uint32_t CurrentNumber() { return current_ ? current_->number_ : 0; }

    uint32_t Number() const { return number_; }  // 0 for the first peer; never the same for two
    // Log lines begin with the name while there are several peers.
    const std::string& Name() const { return name_; }
    // Where its preferences and saved files lie. Empty: nothing is kept after the peer has ended.
    const std::string& DataFolder() const { return dataFolder_; }
    void SetDataFolder(std::string folder) { dataFolder_ = std::move(folder); }

    // Makes a peer the current one while it lives. Scopes nest.
    class Scope {
    public:
        explicit Scope(Peer& peer);
        ~Scope();
        Scope(const Scope&) = delete;

    private:
        Peer& outer_;
    };

private:
    template <typename T>
    friend class PerPeer;
    struct Made {
        uint32_t Key;
        void (*Delete)(void*);
    };

    Peer() : name_("main") {}
    static Peer& First();
    static void MakeCurrent(Peer& peer);
    void* Find(uint32_t key) const { return key < values_.size() ? values_[key] : nullptr; }
    void* Keep(uint32_t& key, void* value, void (*destroy)(void*));

    static inline Peer* current_ = nullptr;
    uint32_t number_ = 0;
    std::string name_, dataFolder_;
    std::vector<void*> values_;  // by key
    std::vector<Made> made_;     // in order of creation
};

// A static variable with one value for each peer, value-initialized when that peer first asks for it.
//
//     static PerPeer<std::vector<Ref<Player>>> players;
//     players->push_back(player);
template <typename T>
class PerPeer {
public:
    constexpr PerPeer() = default;
    PerPeer(const PerPeer&) = delete;

    T& operator*() const {
        Peer& peer = Peer::Current();
        void* value = peer.Find(key_);
        return *static_cast<T*>(value ? value : peer.Keep(key_, new T(), [](void* made) { delete static_cast<T*>(made); }));
    }
    T* operator->() const { return &**this; }

private:
    mutable uint32_t key_ = 0;  // 0 until the first use, so that the order of static initialization does not matter
};

}  // namespace engine
