#include "engine/scene/Object.h"

#include "engine/base/Peer.h"

#include <fmt/core.h>

#include <cstdlib>
#include <new>

namespace engine {

detail::ObjectSlot* detail::objectSlots = nullptr;

namespace {

// Slots wait in a queue before they are used again, so that an id noted somewhere does not soon mean another object.
constexpr uint32_t LeastFree = 1024;
uint32_t slotCount = 0;
uint32_t slotCapacity = 0;
uint32_t freeCount = 0;
uint32_t firstFree = 0;
uint32_t lastFree = 0;

uint32_t TakeSlot() {
    using detail::objectSlots;
    if (freeCount > LeastFree) {
        --freeCount;
        const uint32_t slot = firstFree;
        firstFree = objectSlots[slot].NextFree;
        ++objectSlots[slot].Version;
        return slot;
    }
    if (slotCount == slotCapacity) {
        // Never given back: objects in static variables may outlive everything else.
        slotCapacity = slotCapacity ? slotCapacity * 2 : 4096;
        void* grown = std::realloc(objectSlots, slotCapacity * sizeof(detail::ObjectSlot));
        if (!grown) throw std::bad_alloc();
        objectSlots = static_cast<detail::ObjectSlot*>(grown);
    }
    objectSlots[slotCount] = {.Version = 1};
    return slotCount++;
}

}  // namespace

void detail::CheckPeerOfSlot(uint32_t slot) {
    if (objectSlots[slot].Peer == Peer::CurrentNumber()) return;
    throw std::logic_error(fmt::format("{} uses object {}, which belongs to another peer", Peer::Current().Name(), slot + 1));
}

void detail::ThrowNone(std::string_view type) {
    throw NoneReference(fmt::format("a reference to a {} was followed, but it is empty or its target is destroyed", type));
}

Object::Object() : slot_(TakeSlot()) { detail::objectSlots[slot_].Peer = Peer::CurrentNumber(); }

Object::~Object() {
    Forget();
    (freeCount++ ? detail::objectSlots[lastFree].NextFree : firstFree) = slot_;
    lastFree = slot_;
}

void Object::Forget() {
    if (!IsForgotten()) ++detail::objectSlots[slot_].Version;
}

}  // namespace engine
