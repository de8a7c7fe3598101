#pragma once

#include "engine/base/Date.h"
#include "engine/base/Json.h"
#include "game/Game.h"

#include <map>

// Records as JSON objects. A record lists its members once, in the order in which they are written:
//
//     void ListMembers(Score& record, auto&& member) { member("points", record.points); }
//
// A member that the text lacks, or that is null, keeps its default. One that the record lacks is ignored.
namespace game {

namespace json {

template <typename T>
constexpr bool IsOptional = false;
template <typename T>
constexpr bool IsOptional<std::optional<T>> = true;

template <typename T>
Json From(T value) {
    if constexpr (std::is_same_v<T, Date>) {
        return DateText(value);
    } else if constexpr (std::is_same_v<T, TimeSpan>) {
        return TimeSpanText(value);
    } else if constexpr (IsOptional<T>) {
        return value ? From(*value) : Json();
    } else if constexpr (std::is_constructible_v<Json, T>) {
        return value;
    } else if constexpr (requires { typename T::mapped_type; }) {
        Json object = Json::Object();
        for (const auto& [key, item] : value) object.Set(std::to_string(key), From(item));
        return object;
    } else if constexpr (requires { value.begin(); }) {
        Json array = Json::Array();
        for (const auto& item : value) array.Add(From(item));
        return array;
    } else {
        Json object = Json::Object();
        ListMembers(value, [&](std::string_view name, const auto& member) { object.Set(name, From(member)); });
        return object;
    }
}

template <typename T>
bool Take(std::optional<T> read, T& value) {
    if (read) value = std::move(*read);
    return read.has_value();
}

// Each is false when the JSON value is of another kind.
inline bool Read(const Json& json, bool& value) { return Take(json.AsBool(), value); }
inline bool Read(const Json& json, int& value) { return Take(json.AsInt(), value); }
inline bool Read(const Json& json, float& value) { return Take(json.AsFloat(), value); }
inline bool Read(const Json& json, std::string& value) { return Take(json.AsText(), value); }
inline bool Read(const Json& json, Date& value) { return Take(ParseDate(json.AsText().value_or("")), value); }
inline bool Read(const Json& json, TimeSpan& value) { return Take(ParseTimeSpan(json.AsText().value_or("")), value); }
bool Read(const Json& json, std::map<int, bool>& flags);

template <typename T>
bool Read(const Json& json, T& value) {
    bool fits = true;
    if constexpr (IsOptional<T>) {
        return Read(json, value.emplace());
    } else if constexpr (requires { value.begin(); }) {
        for (const Json& item : json.Items()) {
            auto& element = value.emplace_back();
            fits &= item.IsNull() || Read(item, element);
        }
        return fits && json.IsArray();
    } else {
        ListMembers(value,
                    [&](std::string_view name, auto& member) { fits &= json[name].IsNull() || Read(json[name], member); });
        return fits && json.IsObject();
    }
}

}  // namespace json

template <typename Record>
std::string WriteRecord(const Record& record, Json::Layout layout = Json::Layout::OneLine) {
    return json::From(record).Write(layout);
}

// None, with the reason in `why`, for a text that is no such record.
template <typename Record>
std::optional<Record> ReadRecord(std::string_view text, std::string& why) {
    const std::optional<Json> parsed = Json::Parse(text, &why);
    if (!parsed) return std::nullopt;
    if (Record record; json::Read(*parsed, record)) return record;
    why = "it is no object, or one of its members has another type";
    return std::nullopt;
}

std::optional<int> ParseDecimal(std::string_view text);  // all of it, and of 32 bits

}  // namespace game
