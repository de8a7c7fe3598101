#pragma once

#include "engine/base/Workers.h"

#include <cstdint>
#include <span>
#include <vector>

namespace engine {

// Groups equal keys by a counting sort; the part of KeyedLists that does not depend on the type of the values.
class KeyOrder {
public:
    void Arrange(std::span<const int> keys);

    struct Place {
        int Key, At;  // the key was keys[At]
        friend auto operator<=>(const Place&, const Place&) = default;
    };
    struct Range {
        int Begin, End;
    };
    const std::vector<Place>& Places() const { return places_; }
    Range Find(int key) const;  // among Places()

private:
    uint32_t BucketOf(int key) const { return static_cast<uint32_t>(key) * 0x9E3779B1u >> shift_; }

    std::vector<Place> places_;            // bucket by bucket, then by key, then in order
    std::vector<int> starts_ = {0, 0, 0};  // of each bucket, and the end
    int shift_ = 31;
};

// A multimap that is rebuilt as a whole, such as the cars on each path. After `File` any thread may read it.
//
//     cars.File(paths, [&](int i) { return found[i]; });   // paths[i] is the key of value i
//     for (const Car& car : cars[path]) ...                 // those under one key are in order of i
template <typename T>
class KeyedLists {
public:
    template <typename F>
    void File(std::span<const int> keys, F&& value) {  // calls value(i) from many threads
        order_.Arrange(keys);
        values_.resize(keys.size());
        constexpr int partSize = 1024;
        const int count = static_cast<int>(keys.size());
        Workers::Shared().Run((count + partSize - 1) / partSize, [&](int part) {
            for (int i = part * partSize; i < std::min((part + 1) * partSize, count); ++i)
                values_[i] = value(order_.Places()[i].At);
        });
    }

    std::span<const T> operator[](int key) const {
        const auto [begin, end] = order_.Find(key);
        return {values_.data() + begin, values_.data() + end};
    }
    std::span<const T> All() const { return values_; }  // key by key

private:
    KeyOrder order_;
    std::vector<T> values_;
};

}  // namespace engine
