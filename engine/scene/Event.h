#pragma once

#include "engine/scene/Object.h"

#include <functional>
#include <memory>
#include <vector>

namespace engine {

// Something that others want to hear of. May be raised with nobody listening. Listeners may come and go while it is
// raised: who came hears the next one, who left hears nothing more. A listener vanishes with its owner.
template <typename... Arguments>
class Event {
public:
    using Listener = std::function<void(Arguments...)>;

    // Gives an id to remove it by. `owner` is the object that the listener speaks for, if any.
    int Add(Listener listener) { return Add(nullptr, std::move(listener)); }
    int Add(const Object* owner, Listener listener) {
        entries_.push_back(std::make_shared<Entry>(Entry{++lastId_, Ref<const Object>(owner), owner != nullptr, std::move(listener)}));
        return lastId_;
    }
    void Remove(int id) {
        std::erase_if(entries_, [id](const auto& entry) {
            if (entry->Id == id) entry->Listen = nullptr;
            return entry->Id == id;
        });
    }
    void RemoveOwner(const Object* owner) {
        std::erase_if(entries_, [owner](const auto& entry) {
            const bool leaves = entry->HasOwner && entry->Owner == owner;
            if (leaves) entry->Listen = nullptr;
            return leaves;
        });
    }
    void Clear() {
        for (const auto& entry : entries_) entry->Listen = nullptr;
        entries_.clear();
    }
    bool HasListeners() const { return !entries_.empty(); }

    void Raise(Arguments... arguments) {
        const auto present = entries_;
        for (const auto& entry : present) {
            if (entry->HasOwner && !entry->Owner) {
                Remove(entry->Id);
                continue;
            }
            // A copy: the listener may remove itself.
            if (const Listener listen = entry->Listen) listen(arguments...);
        }
    }
    void operator()(Arguments... arguments) { Raise(arguments...); }

private:
    struct Entry {
        int Id;
        Ref<const Object> Owner;
        bool HasOwner;
        Listener Listen;
    };
    std::vector<std::shared_ptr<Entry>> entries_;
    int lastId_ = 0;
};

}  // namespace engine
