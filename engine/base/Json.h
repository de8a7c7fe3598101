#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace engine {

// A JSON value. An object keeps its members in the order in which they were set or read.
//
//     const std::string text = Json::Object({{"id", 7}, {"kd", 1.1f}}).Write();  // {"id":7,"kd":1.1}
//     const std::optional<Json> read = Json::Parse(text);
//     const int id = (*read)["id"].AsInt().value_or(0);
class Json {
public:
    using Member = std::pair<std::string, Json>;
    enum class Layout { OneLine, Indented };  // two spaces a level, and no line break at the end

    Json() = default;  // null
    Json(std::same_as<bool> auto value) : value_(value) {}
    template <std::integral T>
    requires(!std::same_as<T, bool>) Json(T value) : value_(static_cast<int64_t>(value)) {}
    // Both are written in the shortest form that reads back the same, with at least one decimal place: 1.1 and 0.0.
    // What is not finite is written as null.
    Json(float value);
    Json(double value) : value_(value) {}
    Json(std::string text) : value_(std::move(text)) {}
    Json(std::string_view text) : value_(std::string(text)) {}
    Json(const char* text) : value_(std::string(text)) {}
    // These are compiled once. Inlined, they make GCC 12 warn of uninitialized bytes in the variant.
    Json(const Json&);
    Json(Json&&) noexcept;
    Json& operator=(Json) noexcept;
    ~Json();
    static Json Object(std::vector<Member> members = {});
    static Json Array(std::vector<Json> items = {});

    // None, with the reason in `error`, for what is no JSON or is nested more than 64 deep. The reason never quotes the text.
    static std::optional<Json> Parse(std::string_view text, std::string* error = nullptr);
    std::string Write(Layout layout = Layout::OneLine) const;  // bytes that are no UTF-8 become U+FFFD

    bool IsNull() const { return std::holds_alternative<std::monostate>(value_); }
    bool IsObject() const { return std::holds_alternative<std::vector<Member>>(value_); }
    bool IsArray() const { return std::holds_alternative<std::vector<Json>>(value_); }

    // None for a value of another kind, or one that does not fit. 3.0 is an integer, and 3 is a float.
    std::optional<bool> AsBool() const;
    std::optional<int> AsInt() const;
    std::optional<int64_t> AsInt64() const;
    std::optional<float> AsFloat() const;
    std::optional<double> AsDouble() const;
    std::optional<std::string> AsText() const;

    const Json* Find(std::string_view name) const;        // null when there is no such member
    const Json& operator[](std::string_view name) const;  // a null value when there is none
    std::span<const Member> Members() const;              // empty unless it is an object
    std::span<const Json> Items() const;                  // empty unless it is an array

    void Set(std::string_view name, Json value);  // of an object; a member that is there keeps its place
    void Add(Json item);                          // of an array

    bool operator==(const Json& other) const;

private:
    class Reader;
    std::variant<std::monostate, bool, int64_t, double, std::string, std::vector<Json>, std::vector<Member>> value_;
};

}  // namespace engine
