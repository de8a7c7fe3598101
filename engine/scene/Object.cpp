#include "engine/scene/Object.h"

#include "engine/base/Memory.h"
#include "engine/base/Peer.h"
#include "engine/scene/StageInside.h"

#include <fmt/core.h>
#include <sys/mman.h>

#include <algorithm>
#include <functional>
#include <new>
#include <utility>

namespace engine {

detail::ObjectSlot* detail::objectSlots = nullptr;

namespace {

// Address space is reserved for all slots there can be, and takes memory where it is used. A page is what can be given back.
constexpr uint32_t MaxSlots = 1u << 27;
constexpr size_t MaxSize = MaxSlots * sizeof(detail::ObjectSlot);
constexpr uint32_t PageSlots = 4096 / sizeof(detail::ObjectSlot);

// Free slots wait in a queue before they are used again, so that an id noted somewhere does not soon mean another object.
constexpr uint32_t LeastFree = 1024;
uint32_t slotCount = 0;
uint32_t freeCount = 0;
uint32_t firstFree = 0;
uint32_t lastFree = 0;
std::vector<uint32_t> emptyPages;  // the first slots of those that were given back; none of them is in the queue

// Never given back as a whole: objects in static variables may outlive everything else.
detail::ObjectSlot* ReserveSlots() {
    void* data = mmap(nullptr, MaxSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (data == MAP_FAILED) throw std::bad_alloc();
    auto* slots = static_cast<detail::ObjectSlot*>(data);
    PreferHugePages(slots + 1, MaxSize - sizeof(*slots));  // not the first one, so that small programs stay small
    return slots;
}

void Queue(uint32_t slot) {
    (freeCount++ ? detail::objectSlots[lastFree].NextFree : firstFree) = slot;
    lastFree = slot;
}

uint32_t Dequeue() {
    --freeCount;
    return std::exchange(firstFree, detail::objectSlots[firstFree].NextFree);
}

uint32_t TakeSlot() {
    if (!detail::objectSlots) detail::objectSlots = ReserveSlots();
    if (freeCount <= LeastFree && !emptyPages.empty()) {
        for (uint32_t i = 0; i < PageSlots; ++i) Queue(emptyPages.back() + i);
        emptyPages.pop_back();
    }
    if (freeCount > LeastFree) return Dequeue();
    if (slotCount == MaxSlots) throw std::bad_alloc();
    return slotCount++;
}

// Odd, and a new one for each object.
uint32_t NextVersion() {
    static uint32_t last = 1;
    return last += 2;
}

}  // namespace

void detail::CheckPeerOfSlot(uint32_t slot) {
    if (objectSlots[slot].Peer == Peer::CurrentNumber()) return;
    throw std::logic_error(fmt::format("{} uses object {}, which belongs to another peer", Peer::Current().Name(), slot + 1));
}

void detail::ThrowNone(std::string_view type) {
    throw NoneReference(fmt::format("a reference to a {} was followed, but it is empty or its target is destroyed", type));
}

void ReleaseObjectSlots() {
    constexpr uint32_t Many = 100'000;
    static uint32_t kept = 0;  // free ones that share a page with living objects
    if (freeCount < 2 * kept + Many) return;

    std::vector<uint32_t> freeOnPage(slotCount / PageSlots + 1);
    std::vector<uint32_t> free(freeCount);
    for (uint32_t& slot : free) {
        slot = Dequeue();
        ++freeOnPage[slot / PageSlots];
    }
    for (const uint32_t slot : free)
        if (freeOnPage[slot / PageSlots] < PageSlots) Queue(slot);
    madvise(detail::objectSlots, MaxSize, MADV_NOHUGEPAGE);  // or the system would fill the gaps again
    for (uint32_t page = 0, first = 0; page < freeOnPage.size(); ++page) {
        if (freeOnPage[page] < PageSlots) {
            first = page + 1;
            continue;
        }
        emptyPages.push_back(page * PageSlots);
        // A whole run at once, since each call stops all threads for a moment.
        if (page + 1 < freeOnPage.size() && freeOnPage[page + 1] == PageSlots) continue;
        madvise(&detail::objectSlots[first * PageSlots], (page + 1 - first) * PageSlots * sizeof(detail::ObjectSlot),
                MADV_DONTNEED);
    }
    std::ranges::sort(emptyPages, std::greater());  // used again from the lowest: lists by object number stay short
    kept = freeCount;
}

Object::Object() : slot_(TakeSlot()) { detail::objectSlots[slot_] = {.Version = NextVersion(), .Peer = Peer::CurrentNumber()}; }

Object::~Object() {
    Forget();
    Queue(slot_);
}

void Object::Forget() {
    if (!IsForgotten()) ++detail::objectSlots[slot_].Version;
}

}  // namespace engine
