#pragma once

#include <algorithm>
#include <utility>
#include <vector>

namespace engine {

// A map in insertion order, as content lists its entries. A lookup is a linear search, so it suits tens of entries.
template <typename Key, typename Value>
class Dictionary {
public:
    using Entry = std::pair<Key, Value>;

    Dictionary() = default;
    Dictionary(std::initializer_list<Entry> entries) : entries_(entries) {}

    // Null when the key is absent.
    Value* Find(const Key& key) {
        const auto entry = std::ranges::find(entries_, key, &Entry::first);
        return entry == entries_.end() ? nullptr : &entry->second;
    }
    const Value* Find(const Key& key) const { return const_cast<Dictionary*>(this)->Find(key); }
    bool Contains(const Key& key) const { return Find(key) != nullptr; }
    // Adds an empty value when the key is absent.
    Value& operator[](const Key& key) {
        if (Value* present = Find(key)) return *present;
        return entries_.emplace_back(key, Value()).second;
    }
    bool Remove(const Key& key) {
        return std::erase_if(entries_, [&](const Entry& entry) { return entry.first == key; }) > 0;
    }
    template <typename Condition>
    void RemoveIf(Condition condition) {  // asked of each entry
        std::erase_if(entries_, condition);
    }
    void Clear() { entries_.clear(); }

    size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }
    auto begin() { return entries_.begin(); }
    auto end() { return entries_.end(); }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }
    friend bool operator==(const Dictionary&, const Dictionary&) = default;

private:
    std::vector<Entry> entries_;
};

}  // namespace engine
