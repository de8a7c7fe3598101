#pragma once

#include "engine/base/Maths.h"

#include <bit>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

// Values as bytes. docs/net.md has the table of forms.
namespace engine {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

struct ByteCounts {
    uint64_t Sent = 0, Received = 0;
};

// What arrived is not what an honest peer sends. Any handler may throw it: the sender's connection is closed.
struct BadMessage : std::out_of_range {
    using std::out_of_range::out_of_range;
};

// The hash on which the ids of messages and methods rest. It runs over the UTF-16 code units of the text.
constexpr int32_t StableHash(std::string_view utf8) {
    uint32_t hash = 23;
    for (size_t at = 0; at < utf8.size();) {
        const auto lead = static_cast<uint8_t>(utf8[at++]);
        const int length = std::countl_one(lead);
        uint32_t code = lead & (0x7F >> length);
        for (int i = 1; i < length && at < utf8.size(); ++i) code = code << 6 | (utf8[at++] & 0x3F);
        if (code > 0xFFFF) {  // a surrogate pair
            hash = hash * 31 + 0xD800 + ((code - 0x10000) >> 10);
            code = 0xDC00 + (code & 0x3FF);
        }
        hash = hash * 31 + code;
    }
    return static_cast<int32_t>(hash);
}

constexpr int32_t FunctionHash(std::string_view className, std::string_view method) {
    return static_cast<int32_t>(static_cast<uint32_t>(StableHash(className)) * 503 + static_cast<uint32_t>(StableHash(method)));
}

// A message is a plain struct that gives its name on the wire. Its fields travel in the order in which they stand.
//
//     struct ScoreMessage {
//         static constexpr std::string_view WireName = "Scores.ScoreMessage";
//         std::string player;
//         int32_t points = 0;
//     };
template <typename T>
concept NetMessage = std::is_convertible_v<decltype(T::WireName), std::string_view>;

template <NetMessage T>
inline constexpr uint16_t MessageId = static_cast<uint16_t>(StableHash(T::WireName));

namespace detail {

static_assert(std::endian::native == std::endian::little, "numbers are copied to the wire as they lie in memory");

template <typename T>
inline constexpr bool IsWireArray = false;
template <typename T>
inline constexpr bool IsWireArray<std::vector<T>> = true;
template <typename T>
inline constexpr bool IsNullableArray = false;
template <typename T>
inline constexpr bool IsNullableArray<std::optional<std::vector<T>>> = true;
template <typename T>
inline constexpr bool IsWireVector = false;
template <int Count, typename T, glm::qualifier Precision>
inline constexpr bool IsWireVector<glm::vec<Count, T, Precision>> = true;

// References to the fields of a plain struct. It has as many as the longest list of initializers that it takes.
template <typename Record>
auto FieldsOf(Record& record) {
    using T = std::remove_const_t<Record>;
    static_assert(
        !requires { T{{}, {}, {}, {}, {}, {}, {}, {}, {}}; }, "more than eight fields: group some in a struct");
#define ENGINE_FIELDS_(...)       \
    auto& [__VA_ARGS__] = record; \
    return std::tie(__VA_ARGS__)
    // clang-format off
    if constexpr (std::is_empty_v<T>) { return std::tuple(); }
    else if constexpr (requires { T{{}, {}, {}, {}, {}, {}, {}, {}}; }) { ENGINE_FIELDS_(a, b, c, d, e, f, g, h); }
    else if constexpr (requires { T{{}, {}, {}, {}, {}, {}, {}}; }) { ENGINE_FIELDS_(a, b, c, d, e, f, g); }
    else if constexpr (requires { T{{}, {}, {}, {}, {}, {}}; }) { ENGINE_FIELDS_(a, b, c, d, e, f); }
    else if constexpr (requires { T{{}, {}, {}, {}, {}}; }) { ENGINE_FIELDS_(a, b, c, d, e); }
    else if constexpr (requires { T{{}, {}, {}, {}}; }) { ENGINE_FIELDS_(a, b, c, d); }
    else if constexpr (requires { T{{}, {}, {}}; }) { ENGINE_FIELDS_(a, b, c); }
    else if constexpr (requires { T{{}, {}}; }) { ENGINE_FIELDS_(a, b); }
    else { ENGINE_FIELDS_(a); }
    // clang-format on
#undef ENGINE_FIELDS_
}

}  // namespace detail

// A type that is more than its fields has a form of its own by two methods:
//
//     void WriteTo(NetWriter& out) const { out.Write(hash, shelfLife); }
//     void ReadFrom(NetReader& in) { in.ReadInto(hash, shelfLife); }
class NetWriter {
public:
    static constexpr size_t LongestString = 32767;  // bytes; a longer one throws std::out_of_range

    template <typename... T>
    void Write(const T&... values) {
        (Put(values), ...);
    }
    void WriteBytes(ByteView bytes);
    void WriteVarint(uint64_t value);  // seven bits a byte, the lowest first
    void WriteSized(ByteView bytes);   // their number as a varint, then the bytes

    ByteView View() const { return bytes_; }
    Bytes Take() { return std::exchange(bytes_, {}); }
    size_t Size() const { return bytes_.size(); }
    void Clear() { bytes_.clear(); }

private:
    void PutString(std::string_view text);

    template <typename T>
    void Put(const T& value) {
        if constexpr (requires { value.WriteTo(*this); }) {
            value.WriteTo(*this);
        } else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
            WriteBytes({reinterpret_cast<const uint8_t*>(&value), sizeof(T)});
        } else if constexpr (std::is_convertible_v<T, std::string_view>) {
            PutString(value);
        } else if constexpr (std::is_same_v<T, std::optional<std::string>>) {
            value ? PutString(*value) : Put(uint16_t{0});
        } else if constexpr (detail::IsWireArray<T>) {
            Put(static_cast<int32_t>(value.size()));
            for (const auto& element : value) Put(element);
        } else if constexpr (detail::IsNullableArray<T>) {
            value ? Put(*value) : Put(int32_t{-1});
        } else if constexpr (detail::IsWireVector<T>) {
            for (int axis = 0; axis < T::length(); ++axis) Put(value[axis]);
        } else if constexpr (std::is_same_v<T, Quat>) {
            Write(value.x, value.y, value.z, value.w);
        } else if constexpr (std::is_aggregate_v<T>) {
            std::apply([&](const auto&... fields) { Write(fields...); }, detail::FieldsOf(value));
        } else {
            WriteReference(*this, value);  // NetRef.h
        }
    }

    Bytes bytes_;
};

// Never reads past its bytes and never allocates by a count that they name: it throws BadMessage.
class NetReader {
public:
    enum class Source : uint8_t {
        Anybody,  // numbers must be finite, and strings UTF-8
        Server,
    };
    explicit NetReader(ByteView bytes, Source source = Source::Anybody) : rest_(bytes), source_(source) {}

    template <typename T>
    T Read() {
        T value{};
        Get(value);
        return value;
    }
    template <typename... T>
    void ReadInto(T&... values) {
        (Get(values), ...);
    }
    ByteView ReadBytes(size_t count);
    uint64_t ReadVarint();
    ByteView ReadSized() { return ReadBytes(ReadVarint()); }

    size_t Remaining() const { return rest_.size(); }
    void ExpectEnd() const;

private:
    bool GetBool();
    std::optional<std::string> GetString();
    std::optional<size_t> GetCount();
    void ExpectFinite(double number) const;

    template <typename T>
    void Get(T& value) {
        if constexpr (requires { value.ReadFrom(*this); }) {
            value.ReadFrom(*this);
        } else if constexpr (std::is_same_v<T, bool>) {
            value = GetBool();
        } else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
            std::memcpy(&value, ReadBytes(sizeof(T)).data(), sizeof(T));
            if constexpr (std::is_floating_point_v<T>) ExpectFinite(value);
        } else if constexpr (std::is_same_v<T, std::string>) {
            value = GetString().value_or("");
        } else if constexpr (std::is_same_v<T, std::optional<std::string>>) {
            value = GetString();
        } else if constexpr (detail::IsWireArray<T>) {
            value = Read<std::optional<T>>().value_or(T());
        } else if constexpr (detail::IsNullableArray<T>) {
            value.reset();
            const std::optional<size_t> count = GetCount();
            if (count) value.emplace();
            while (count && value->size() < *count) value->push_back(Read<typename T::value_type::value_type>());
        } else if constexpr (detail::IsWireVector<T>) {
            for (int axis = 0; axis < T::length(); ++axis) Get(value[axis]);
        } else if constexpr (std::is_same_v<T, Quat>) {
            ReadInto(value.x, value.y, value.z, value.w);
        } else if constexpr (std::is_aggregate_v<T>) {
            std::apply([&](auto&... fields) { ReadInto(fields...); }, detail::FieldsOf(value));
        } else {
            ReadReference(*this, value);  // NetRef.h
        }
    }

    ByteView rest_;
    Source source_;
};

// A message as it travels: its id, then its fields.
template <NetMessage T>
Bytes Pack(const T& message) {
    NetWriter out;
    out.Write(MessageId<T>, message);
    return out.Take();
}

}  // namespace engine
