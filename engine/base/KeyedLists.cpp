#include "engine/base/KeyedLists.h"

#include <algorithm>
#include <bit>

namespace engine {

void KeyOrder::Arrange(std::span<const int> keys) {
    // On one thread: 20,000 keys take 0.1 ms, and cores that hand them to each other take longer.
    const uint32_t buckets = std::bit_floor(std::max(static_cast<uint32_t>(keys.size()), 2u));
    shift_ = 32 - std::countr_zero(buckets);
    starts_.assign(buckets + 1, 0);
    for (const int key : keys) ++starts_[BucketOf(key)];
    // Each start moves to its bucket's end, and back again with each key that comes in, the last one first.
    int end = 0;
    for (int& start : starts_) start = end += start;
    places_.resize(keys.size());
    for (int i = end; i-- > 0;) places_[--starts_[BucketOf(keys[i])]] = {keys[i], i};

    for (int i = 1; i < end; ++i) {
        const uint32_t bucket = BucketOf(places_[i].Key);
        const bool isMixed = (places_[i].Key < places_[i - 1].Key) & (bucket == BucketOf(places_[i - 1].Key));
        if (!isMixed) continue;
        std::sort(places_.begin() + starts_[bucket], places_.begin() + starts_[bucket + 1]);
        i = starts_[bucket + 1];
    }
}

KeyOrder::Range KeyOrder::Find(int key) const {
    const uint32_t bucket = BucketOf(key);
    int begin = starts_[bucket];
    const int last = starts_[bucket + 1];
    while (begin < last && places_[begin].Key != key) ++begin;
    int end = begin;
    while (end < last && places_[end].Key == key) ++end;
    return {begin, end};
}

}  // namespace engine
