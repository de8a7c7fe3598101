#pragma once

#include "engine/scene/Object.h"

#include <functional>
#include <memory>
#include <vector>

namespace engine {

namespace detail {

struct EventListener {
    int Id = 0;  // 0: has left
    bool HasOwner = false;
    Ref<const Object> Owner;
    virtual ~EventListener() = default;
};

struct EventListeners {
    std::vector<std::unique_ptr<EventListener>> All;
    int LastId = 0;
    int Rounds = 0;  // that are under way; until they end, removed listeners stay in the list

    int Add(std::unique_ptr<EventListener> listener, const Object* owner);
    template <typename Which>
    void Remove(const Which& which) {
        for (const auto& listener : All) {
            if (which(*listener)) listener->Id = 0;
        }
        Tidy();
    }
    void Tidy();
    bool Any() const;
};

// Calls on each listener once. Holds the list, since a listener may destroy the event.
class EventRound {
public:
    explicit EventRound(std::shared_ptr<EventListeners> listeners);
    ~EventRound();
    EventRound(const EventRound&) = delete;
    EventListener* Next();  // null at the end

private:
    std::shared_ptr<EventListeners> listeners_;
    size_t next_ = 0;
    size_t count_;
};

}  // namespace detail

// A list of listeners (the observer pattern). It may be raised while empty. Listeners may be added and removed while it is
// raised: a new one is first called by the next raise, a removed one is not called again. A listener vanishes with its owner.
template <typename... Arguments>
class Event {
public:
    using Listener = std::function<void(Arguments...)>;

    Event() = default;
    Event(const Event&) {}  // a copy of what has the event starts without listeners
    Event& operator=(const Event&) { return *this; }

    // Gives an id to remove it by. `owner` is the object that the listener speaks for, if any.
    int Add(Listener listener) { return Add(nullptr, std::move(listener)); }
    int Add(const Object* owner, Listener listener) {
        if (!listeners_) listeners_ = std::make_shared<detail::EventListeners>();
        auto entry = std::make_unique<Entry>();
        entry->Listen = std::move(listener);
        return listeners_->Add(std::move(entry), owner);
    }
    void Remove(int id) {
        Remove([id](const detail::EventListener& listener) { return listener.Id == id; });
    }
    void RemoveOwner(const Object* owner) {
        Remove([owner](const detail::EventListener& listener) { return listener.HasOwner && listener.Owner == owner; });
    }
    void Clear() {
        Remove([](const detail::EventListener&) { return true; });
    }
    bool HasListeners() const { return listeners_ && listeners_->Any(); }

    void Raise(Arguments... arguments) const {
        if (!listeners_) return;
        detail::EventRound round(listeners_);
        while (detail::EventListener* listener = round.Next()) static_cast<Entry*>(listener)->Listen(arguments...);
    }
    void operator()(Arguments... arguments) const { Raise(arguments...); }

private:
    struct Entry final : detail::EventListener {
        Listener Listen;
    };
    template <typename Which>
    void Remove(const Which& which) {
        if (listeners_) listeners_->Remove(which);
    }
    std::shared_ptr<detail::EventListeners> listeners_;  // null until the first listener
};

}  // namespace engine
