/*
 * Keeps the listeners of an event and walks through them while they come and go. Removal only sets
 * an Id to 0; Tidy takes such entries out once no round is under way, and the last round to end
 * calls it when it finds one.
 */
#include "engine/scene/Event.h"

#include <algorithm>

namespace engine::detail {

int EventListeners::Add(std::unique_ptr<EventListener> listener, const Object* owner) {
    // Ids begin at 1, which leaves 0 free to mark a listener that has left.
    listener->Id = ++LastId;
    listener->HasOwner = owner != nullptr;
    listener->Owner = owner;
    All.push_back(std::move(listener));
    return LastId;
}

void EventListeners::Tidy() {
    if (Rounds > 0) return;
    // What listeners hold may come back to this event when it goes, so it goes last.
    const auto left = std::stable_partition(All.begin(), All.end(), [](const auto& listener) { return listener->Id != 0; });
    const std::vector<std::unique_ptr<EventListener>> gone(std::make_move_iterator(left), std::make_move_iterator(All.end()));
    All.erase(left, All.end());
}

bool EventListeners::Any() const {
    return std::ranges::any_of(All,
                               [](const auto& listener) { return listener->Id && (!listener->HasOwner || listener->Owner); });
}

EventRound::EventRound(std::shared_ptr<EventListeners> listeners)
    : listeners_(std::move(listeners)), count_(listeners_->All.size()) {
    ++listeners_->Rounds;
}

EventRound::~EventRound() {
    --listeners_->Rounds;
    if (std::ranges::any_of(listeners_->All, [](const auto& listener) { return listener->Id == 0; })) listeners_->Tidy();
}

EventListener* EventRound::Next() {
    while (next_ < count_) {
        // An index and not an iterator, since a listener may add others and make the vector move
        // its pointers. The listener itself stays where it is.
        EventListener& listener = *listeners_->All[next_++];
        // An owner that was given and is now null has gone, and its listener goes with it.
        if (listener.HasOwner && !listener.Owner) listener.Id = 0;
        if (listener.Id) return &listener;
    }
    return nullptr;
}

}  // namespace engine::detail
