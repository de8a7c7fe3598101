#include "engine/base/Peer.h"

#include "engine/base/Log.h"

namespace engine {

namespace {

uint32_t lastNumber = 0;
uint32_t lastKey = 0;
int furtherPeers = 0;  // that live beside the first

}  // namespace

Peer::Peer(std::string name, std::string dataFolder)
    : number_(++lastNumber), name_(std::move(name)), dataFolder_(std::move(dataFolder)) {
    ++furtherPeers;
    MakeCurrent(Current());
}

Peer::~Peer() {
    {
        const Scope as(*this);
        // A destructor may use other values, and even bring new ones into being.
        while (!made_.empty()) {
            const Made last = made_.back();
            made_.pop_back();
            last.Delete(values_[last.Key]);
            values_[last.Key] = nullptr;
        }
    }
    --furtherPeers;
    MakeCurrent(Current());
}

Peer& Peer::First() {
    static Peer& first = *new Peer;  // never destroyed: static objects may use it until the process ends
    if (!current_) current_ = &first;
    return first;
}

void Peer::MakeCurrent(Peer& peer) {
    current_ = &peer;
    Log::SetSpeaker(furtherPeers > 0 ? std::string_view(peer.name_) : std::string_view());
}

void* Peer::Keep(uint32_t& key, void* value, void (*destroy)(void*)) {
    if (key == 0) key = ++lastKey;
    if (key >= values_.size()) values_.resize(key + 1);
    made_.push_back({key, destroy});
    return values_[key] = value;
}

Peer::Scope::Scope(Peer& peer) : outer_(Current()) { MakeCurrent(peer); }

Peer::Scope::~Scope() { MakeCurrent(outer_); }

}  // namespace engine
