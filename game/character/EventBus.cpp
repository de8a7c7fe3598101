/*
 * Keeps listeners by name and parameter types and passes raised values on to them. Global events
 * go through one Channels for each peer, those of an object through an ObjectEvents component on
 * it. The values travel as an untyped pointer to a tuple, and the match of types in Find is what
 * makes the cast back in the header's Add valid.
 */
#include "game/character/EventBus.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Event.h"

#include <list>

namespace game {

namespace {

// The listeners to one name whose parameters have the same types.
struct Channel {
    std::string Name;
    // A type_info lasts as long as the program, so the bare pointer can be kept.
    const std::type_info* Types;
    Event<const void*> Listeners;
};

class Channels {
public:
    Channel* Find(std::string_view name, const std::type_info& types) {
        // The types are compared by value, since one type may have more than one type_info object.
        const auto found =
            std::ranges::find_if(all_, [&](const Channel& each) { return each.Name == name && *each.Types == types; });
        return found == all_.end() ? nullptr : &*found;
    }
    Channel& Get(std::string_view name, const std::type_info& types) {
        if (Channel* known = Find(name, types)) return *known;
        return all_.emplace_back(std::string(name), &types);
    }
    void Send(std::string_view name, const std::type_info& types, const void* values) {
        if (Channel* channel = Find(name, types)) return channel->Listeners(values);
        // A name without any listener is normal and passes silently. Only a name that is known
        // with other types is worth a warning.
        if (std::ranges::find(all_, name, &Channel::Name) == all_.end()) return;
        Log::Warning("\"{}\" was raised with other types than its listeners take, so nobody hears it", name);
        // The empty channel made here is found by the next Send with these types, which then
        // returns before the warning. A listener added later with these types joins this same
        // channel.
        Get(name, types);  // it is said once
    }
    void Remove(std::string_view name, const Object& owner) {
        // The name may have several channels, one for each set of types, and the owner leaves all
        // of them.
        for (Channel& channel : all_) {
            if (channel.Name == name) channel.Listeners.RemoveOwner(&owner);
        }
    }

private:
    // A list leaves its elements where they are when it grows, so the channel being called stays
    // valid. A vector could move it.
    std::list<Channel> all_;  // a listener may add others while it is called
};

PerPeer<Channels> everybody;

// On an object that somebody listens to.
class ObjectEvents final : public Component {
public:
    Channels All;
};
COMPONENT(ObjectEvents) {}

}  // namespace

void EventBus::AddReceiver(SceneObject* target, const Object& owner, std::string_view name, const std::type_info& types,
                           Receiver receiver) {
    ObjectEvents* events = target ? target->Get<ObjectEvents>() : nullptr;
    // Only listening adds the component. Sending on an object without it does nothing, so objects
    // nobody listens to stay as they are.
    if (target && !events) events = &target->Add<ObjectEvents>();
    (events ? events->All : *everybody).Get(name, types).Listeners.Add(&owner, std::move(receiver));
}

void EventBus::StopListening(const Object& owner, std::string_view name) { everybody->Remove(name, owner); }

void EventBus::StopListeningOn(SceneObject& target, const Object& owner, std::string_view name) {
    if (ObjectEvents* events = target.Get<ObjectEvents>()) events->All.Remove(name, owner);
}

void EventBus::Send(SceneObject* target, std::string_view name, const std::type_info& types, const void* values) {
    if (!target) return everybody->Send(name, types, values);
    if (ObjectEvents* events = target->Get<ObjectEvents>()) events->All.Send(name, types, values);
}

}  // namespace game
