/*
 * Keeps key-value pairs in a vector and finds them through a separate hash index that holds
 * positions and hashes, not keys. The dictionary hashes a key with HashKey, asks KeyIndex for the
 * position and compares the real keys in a callback. The vector and the index share one numbering,
 * so a change to one has to be matched in the other before the next lookup. Changes also raise a
 * version counter, by which an iterator notices them when it advances.
 */
#pragma once

#include "engine/scene/Object.h"

#include <algorithm>
#include <functional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace engine {

class BaseSerializableDictionary {
public:
    // What menus write above the columns.
    std::string keyName = "Key";
    std::string valueName = "Value";
    std::string newKeyName = "New Key";

protected:
    BaseSerializableDictionary() = default;
    BaseSerializableDictionary(std::string key, std::string value, std::string newKey)
        : keyName(std::move(key)), valueName(std::move(value)), newKeyName(std::move(newKey)) {}
};

namespace detail {

// Finds entries by the hash of their key.
class KeyIndex {
public:
    // -1 when `same` accepts none of the entries with that hash.
    template <typename Same>
    int Find(size_t hash, Same same) const {
        // With no slots the mask below would wrap round and the first access would lie outside the
        // vector.
        if (slots_.empty()) return -1;
        // Linear probing: the mask wraps the position, and the loop ends because at least half of
        // the slots are empty. An empty slot holds 0, which becomes -1, the answer for a missing
        // key; entry 0 is stored as 1. The stored hash is compared first, so `same` is called just
        // for equal hashes.
        for (size_t slot = Spread(hash);; ++slot) {
            const int entry = slots_[slot & (slots_.size() - 1)] - 1;
            if (entry < 0 || (hashes_[static_cast<size_t>(entry)] == hash && same(static_cast<size_t>(entry)))) return entry;
        }
    }
    void Add(size_t hash);  // for the entry after the last
    void Remove(size_t entry);
    void Clear() { slots_.clear(), hashes_.clear(); }

private:
    // The product wraps in unsigned arithmetic. The shift drops its low bits, which stay zero for
    // aligned pointers; such keys would otherwise crowd into few slots once masked.
    static size_t Spread(size_t hash) { return (hash * 0x9E3779B97F4A7C15) >> 20; }
    void Place(size_t entry);
    void Rebuild();
    std::vector<int> slots_;  // entry + 1; a power of two, at most half full
    std::vector<size_t> hashes_;
};

// Equal hashes are allowed, since lookups compare the keys as well. A key {2, 3} with x and y
// gives 2 * 65537 + 3 = 131077; {1, 0} and {0, 65537} share a hash and are told apart by ==.
template <typename T>
size_t HashKey(const T& key) {
    if constexpr (std::is_enum_v<T> || std::is_integral_v<T>) return static_cast<size_t>(key);
    else if constexpr (requires {
                           key.x;
                           key.y;
                       })
        return static_cast<size_t>(key.x) * 0x10001 + static_cast<size_t>(key.y);
    else return std::hash<T>()(key);
}
// More specialised than the general overload, so references hash by the address they point at, not
// by the object's content.
template <typename T>
size_t HashKey(const Ref<T>& key) {
    return std::hash<const void*>()(key.Get());
}
template <typename T>
bool IsNullKey(const T&) {
    return false;
}
template <typename T>
bool IsNullKey(const Ref<T>& key) {
    return !key;
}

void ReportNullKey(size_t entry);

struct DictionaryEntries;  // of FieldTypes.h

}  // namespace detail

// A hash map that designers fill and code reads. It keeps insertion order, and is stored in that order.
//
// Failures are exceptions: a missing key on reading (std::out_of_range); a key that is there already or is null
// (std::invalid_argument); a change while the table is walked (std::logic_error).
template <typename TKey, typename TValue>
class AbstractSerializableDictionary : public BaseSerializableDictionary {
public:
    using Pair = std::pair<TKey, TValue>;

    int Count() const { return static_cast<int>(entries_.size()); }
    // A null key is answered with false here, whereas the lookups that call CheckKey throw.
    bool ContainsKey(const TKey& key) const { return !detail::IsNullKey(key) && Find(key); }
    bool Contains(const Pair& pair) const {
        const Pair* entry = Find(pair.first);
        return entry && entry->second == pair.second;
    }
    // Does not insert, unlike std::map. The reference points into the vector, so adding or
    // removing entries can leave it dangling.
    const TValue& operator[](const TKey& key) const {
        CheckKey(key);
        const Pair* entry = Find(key);
        if (!entry) throw std::out_of_range("the dictionary has no such key");
        return entry->second;
    }
    // `value` becomes a fresh one when the key is absent.
    bool TryGetValue(const TKey& key, TValue& value) const {
        CheckKey(key);
        const Pair* entry = Find(key);
        value = entry ? entry->second : TValue();
        return entry;
    }
    std::vector<TKey> Keys() const {
        return Collect<TKey>([](const Pair& pair) { return pair.first; });
    }
    std::vector<TValue> Values() const {
        return Collect<TValue>([](const Pair& pair) { return pair.second; });
    }

    // Adds or replaces.
    void Set(const TKey& key, TValue value) {
        CheckKey(key);
        // Raised for a replacement too, so setting a value during a walk makes its next step
        // throw.
        ++version_;
        if (const Pair* entry = Find(key)) {
            const_cast<Pair*>(entry)->second = std::move(value);
        } else {
            Append(key, std::move(value));
        }
    }
    void Add(const TKey& key, TValue value) {
        CheckKey(key);
        // Checked before the version goes up: a refused key leaves the table and running walks as
        // they were.
        if (Find(key)) throw std::invalid_argument("the dictionary has the key already");
        ++version_;
        Append(key, std::move(value));
    }
    void Add(const Pair& pair) { Add(pair.first, pair.second); }
    bool Remove(const TKey& key) {
        CheckKey(key);
        const Pair* entry = Find(key);
        if (!entry) return false;
        ++version_;
        // Taken before the erase, which invalidates `entry`. Later entries move down by one and
        // the index has to follow: after removing 1 of 0, 1, 2, the former 2 lies at 1.
        const auto position = entry - entries_.data();
        entries_.erase(entries_.begin() + position);
        index_.Remove(static_cast<size_t>(position));
        return true;
    }
    bool Remove(const Pair& pair) { return Contains(pair) && Remove(pair.first); }
    // Many positions can shift at once, so the index is built anew afterwards. The version goes up
    // even when nothing matches.
    void RemoveAll(const std::function<bool(const Pair&)>& match) {
        ++version_;
        std::erase_if(entries_, match);
        Reindex();
    }
    void Clear() {
        ++version_;
        entries_.clear();
        index_.Clear();
    }
    // Of a key given twice the last value counts. Missing values are fresh ones; null keys are left out.
    void SetDictionary(std::span<const TKey> newKeys, std::span<const TValue> newValues) {
        Clear();
        // Keys {a, b, a} with values {1, 2} end as a fresh value for a and 2 for b: the second a
        // replaces the 1 but keeps the first place. Surplus values are ignored.
        for (size_t i = 0; i < newKeys.size(); ++i) {
            if (detail::IsNullKey(newKeys[i])) {
                detail::ReportNullKey(i);
            } else {
                Set(newKeys[i], i < newValues.size() ? newValues[i] : TValue());
            }
        }
    }

    void CopyTo(std::span<Pair> target, size_t index) const {
        // The first test keeps the subtraction from wrapping. With five places, index 3 and three
        // entries, 5 - 3 = 2 is less than 3, so it throws before anything is copied.
        if (index > target.size() || target.size() - index < entries_.size())
            throw std::invalid_argument("too little room for the dictionary");
        std::copy(entries_.begin(), entries_.end(), target.begin() + static_cast<std::ptrdiff_t>(index));
    }
    void ForEach(const std::function<void(const Pair&)>& action) const {
        for (const Pair& pair : *this) action(pair);
    }

    class Iterator {
    public:
        const Pair& operator*() const { return dictionary_->entries_[position_]; }
        const Pair* operator->() const { return &**this; }
        Iterator& operator++() {
            // The check sits in the step, not in the dereference or the comparison, so a loop may
            // change the table if it leaves at once with break or return.
            if (version_ != dictionary_->version_) throw std::logic_error("the dictionary was changed while it was walked");
            ++position_;
            return *this;
        }
        bool operator==(const Iterator& other) const { return position_ == other.position_; }

    private:
        friend AbstractSerializableDictionary;
        Iterator(const AbstractSerializableDictionary& dictionary, size_t position)
            : dictionary_(&dictionary), position_(position), version_(dictionary.version_) {}
        const AbstractSerializableDictionary* dictionary_;
        size_t position_;
        uint32_t version_;
    };
    Iterator begin() const { return {*this, 0}; }
    Iterator end() const { return {*this, entries_.size()}; }

protected:
    using BaseSerializableDictionary::BaseSerializableDictionary;

private:
    friend detail::DictionaryEntries;

    static void CheckKey(const TKey& key) {
        if (detail::IsNullKey(key)) throw std::invalid_argument("a dictionary's key is null");
    }
    const Pair* Find(const TKey& key) const {
        const int entry = index_.Find(detail::HashKey(key), [&](size_t i) { return entries_[i].first == key; });
        return entry < 0 ? nullptr : &entries_[static_cast<size_t>(entry)];
    }
    // The caller has made sure that the key is absent. The entry goes last, which is the position
    // index_.Add assumes, so the two calls belong together.
    void Append(const TKey& key, TValue value) {
        entries_.emplace_back(key, std::move(value));
        index_.Add(detail::HashKey(key));
    }
    void Reindex() {
        index_.Clear();
        for (const Pair& pair : entries_) index_.Add(detail::HashKey(pair.first));
    }
    template <typename T, typename Part>
    std::vector<T> Collect(Part part) const {
        std::vector<T> found;
        found.reserve(entries_.size());
        for (const Pair& pair : entries_) found.push_back(part(pair));
        return found;
    }

    std::vector<Pair> entries_;
    detail::KeyIndex index_;
    uint32_t version_ = 0;
};

// Derive to give a table a name of its own: struct NodeColorDictionary : SerializableDictionary<PedestrianNodeType, Color> {};
template <typename TKey, typename TValue>
class SerializableDictionary : public AbstractSerializableDictionary<TKey, TValue> {
public:
    SerializableDictionary(std::string keyName = "Key", std::string valueName = "Value", std::string newKeyName = "New Key")
        : AbstractSerializableDictionary<TKey, TValue>(std::move(keyName), std::move(valueName), std::move(newKeyName)) {}
};

// From keys to scene objects, components or assets.
template <typename TKey, typename TObject>
class SerializableObjectDictionary : public SerializableDictionary<TKey, Ref<TObject>> {
public:
    using SerializableDictionary<TKey, Ref<TObject>>::SerializableDictionary;
};

enum class KeyCode : int;

// From the name of an action to its key on the keyboard.
class HotkeyDictionary : public SerializableDictionary<std::string, KeyCode> {};

struct HotkeyDictionaryExtension {
    static KeyCode GetKey(const HotkeyDictionary* hotkeyDictionary, const std::string& dictKey, KeyCode defaultKey);
};

}  // namespace engine
