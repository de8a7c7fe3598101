#pragma once

#include "engine/base/Maths.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace engine {

class NetReader;
class NetWriter;
class RoomTable;
struct RoomValue;
using RoomArray = std::vector<RoomValue>;

namespace detail {

// Receivers refuse numbers that are not finite, since those could harm them.
template <typename T>
const T& Finite(const T& value) {
    return value;
}
inline float Finite(float value) {
    constexpr float Most = std::numeric_limits<float>::max();
    return std::clamp(value, -Most, Most);
}

}  // namespace detail

// Values in a fixed order of insertion, by text or by number: the properties of rooms and players, states of a match. Copies
// are independent.
class RoomTable {
public:
    using Key = std::variant<std::string, int32_t>;
    struct Entry;

    void Set(Key key, RoomValue value);  // an entry keeps its place when its value changes
    void Remove(const Key& key);
    void Update(const RoomTable& changed);  // takes over its entries; an empty value removes one
    void Clear() { entries_.clear(); }
    const RoomValue* Find(const Key& key) const;
    // None as well when the value has another type: a table comes from another player.
    template <typename T>
    std::optional<T> Get(const Key& key) const;

    size_t Size() const { return entries_.size(); }
    std::vector<Entry>::const_iterator begin() const { return entries_.begin(); }
    std::vector<Entry>::const_iterator end() const { return entries_.end(); }
    friend bool operator==(const RoomTable& a, const RoomTable& b);

    void WriteTo(NetWriter& out) const;
    void ReadFrom(NetReader& in) { Read(in, 0); }

private:
    friend struct RoomValue;
    void Read(NetReader& in, int depth);

    std::vector<Entry> entries_;
};

// A value that brings its type along. An infinite number arrives as the largest one.
struct RoomValue : std::variant<std::monostate, bool, int32_t, float, std::string, Vec3, Quat, RoomTable, RoomArray> {
    using variant::variant;

    template <typename T>
    const T* As() const {
        return std::get_if<T>(this);
    }

    void WriteTo(NetWriter& out) const;
    void ReadFrom(NetReader& in) { Read(in, 0); }  // at most eight tables or arrays deep

private:
    friend class RoomTable;
    void Read(NetReader& in, int depth);
};

struct RoomTable::Entry {
    Key Name;
    RoomValue Value;
    friend bool operator==(const Entry&, const Entry&) = default;
};

template <typename T>
std::optional<T> RoomTable::Get(const Key& key) const {
    const RoomValue* value = Find(key);
    const T* typed = value ? value->As<T>() : nullptr;
    return typed ? std::optional(*typed) : std::nullopt;
}

}  // namespace engine
