/*
 * Holds a JSON value as a variant and converts it from and to text. Parse lets nlohmann's parser
 * send events to Reader, which keeps the unfinished containers on a stack and puts each finished
 * value into the innermost one. Write works by recursion, joining the finished texts of a
 * container's parts. Questions about the wrong kind of value get an empty answer, while Set and
 * Add need the right kind of container.
 */
#include "engine/base/Json.h"

#include <fmt/core.h>
#include <nlohmann/json.hpp>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"  // GCC 12 is wrong about the moves of the variant

namespace engine {

namespace {

using Library = nlohmann::json;

// The double that has the float's shortest digits: 1.1 for 1.1f, where a cast gives 1.100000023841858.
double WithShortestDigits(float value) {
    // For a float, fmt writes the fewest digits that still read back as the same float; reading
    // them as a double gives the value closest to that text.
    const std::string digits = fmt::format("{}", value);
    double result = value;
    std::from_chars(digits.data(), digits.data() + digits.size(), result);
    return result;
}

// The library's own digits read back the same, but are not always the shortest.
std::string TextOfNumber(double value) {
    // JSON has no way to write infinity or NaN.
    if (!std::isfinite(value)) return "null";
    std::string text = fmt::format("{}", value);
    // The ".0" keeps a whole double from being read back as an integer: 3 becomes "3.0". It goes
    // before an exponent, so "1e+20" becomes "1.0e+20".
    if (text.find('.') == std::string::npos) text.insert(std::min(text.find('e'), text.size()), ".0");
    return text;
}

std::string Quoted(const std::string& text) {
    // Letters outside ASCII stay as they are. Bytes that are not valid UTF-8 become the
    // replacement character, where the library's default would throw.
    return Library(text).dump(-1, ' ', /*ensure_ascii=*/false, Library::error_handler_t::replace);
}

std::string Enclosed(char open, const std::vector<std::string>& parts, char close, Json::Layout layout) {
    const bool isIndented = layout == Json::Layout::Indented;
    std::string text(1, open);
    for (const std::string& part : parts) {
        // Comparing addresses, not texts, finds the first part even when several parts are equal.
        if (&part != &parts.front()) text += ',';
        if (isIndented) text += "\n  ";
        for (const char letter : part) {
            text += letter;
            // A nested part was laid out as if it stood alone, so each of its lines moves two
            // spaces further in. Line breaks inside strings are already escaped by Quoted and are
            // not met here.
            if (letter == '\n') text += "  ";
        }
    }
    if (isIndented && !parts.empty()) text += '\n';
    return text + close;
}

}  // namespace

// Builds the value from the events of the library's parser.
class Json::Reader final : public Library::json_sax_t {
public:
    Json Result;
    // Stands when Open stops the parser, which then reports no error of its own. A parse_error
    // overwrites it.
    std::string Error = "it is nested too deeply";

    bool null() override { return Put({}); }
    bool boolean(bool value) override { return Put(value); }
    bool number_integer(int64_t value) override { return Put(value); }
    bool number_unsigned(uint64_t value) override {
        // An integer above the range of int64_t becomes a double, which may lose its last digits.
        return std::in_range<int64_t>(value) ? Put(value) : Put(static_cast<double>(value));
    }
    bool number_float(double value, const std::string&) override { return Put(value); }
    bool string(std::string& value) override { return Put(std::move(value)); }
    bool binary(binary_t&) override { return false; }
    bool start_object(size_t) override { return Open(Object()); }
    bool key(std::string& name) override {
        // The null holds the place until Put overwrites it with the member's value.
        OpenMembers().emplace_back(std::move(name), Json());
        return true;
    }
    bool end_object() override { return Close(); }
    bool start_array(size_t) override { return Open(Array()); }
    bool end_array() override { return Close(); }
    bool parse_error(size_t position, const std::string&, const Library::exception&) override {
        Error = fmt::format("it is no JSON at byte {}", position);
        return false;
    }

private:
    static constexpr size_t Deepest = 64;

    std::vector<Member>& OpenMembers() { return std::get<std::vector<Member>>(open_.back().value_); }
    // A value goes to the innermost open container: to the end of an array, or into the member
    // that key() has just added. With none open it is the whole result.
    bool Put(Json value) {
        if (open_.empty()) Result = std::move(value);
        else if (open_.back().IsArray()) open_.back().Add(std::move(value));
        else OpenMembers().back().second = std::move(value);
        return true;
    }
    bool Open(Json container) {
        open_.push_back(std::move(container));
        // Returning false stops the parser, so 64 levels are read and the 65th is refused. This
        // also bounds the recursion of Write for values that were read.
        return open_.size() <= Deepest;
    }
    bool Close() {
        Json container = std::move(open_.back());
        // The container must leave the stack before Put, so that Put finds its parent on top.
        open_.pop_back();
        return Put(std::move(container));
    }

    std::vector<Json> open_;
};

Json::Json(float value) : value_(WithShortestDigits(value)) {}

Json::Json(const Json&) = default;
Json::Json(Json&&) noexcept = default;
Json::~Json() = default;

// It takes a copy, so a value can be assigned one of its own members.
Json& Json::operator=(Json other) noexcept {
    // `other` owns its value apart from this one, so nothing is lost when the old value, and any
    // members in it, is destroyed.
    value_ = std::move(other.value_);
    return *this;
}

Json Json::Object(std::vector<Member> members) {
    Json object;
    object.value_ = std::move(members);
    return object;
}

Json Json::Array(std::vector<Json> items) {
    Json array;
    array.value_ = std::move(items);
    return array;
}

std::optional<Json> Json::Parse(std::string_view text, std::string* error) {
    Reader reader;
    // The library takes a zero byte for the end, and would not look at what follows it.
    if (text.find('\0') != std::string_view::npos) reader.Error = "it holds a zero byte";
    else if (Library::sax_parse(text.begin(), text.end(), &reader)) return std::move(reader.Result);
    if (error) *error = reader.Error;
    return std::nullopt;
}

std::string Json::Write(Layout layout) const {
    if (const auto* value = std::get_if<bool>(&value_)) return *value ? "true" : "false";
    if (const auto* value = std::get_if<int64_t>(&value_)) return std::to_string(*value);
    if (const auto* value = std::get_if<double>(&value_)) return TextOfNumber(*value);
    if (const auto* value = std::get_if<std::string>(&value_)) return Quoted(*value);
    if (IsNull()) return "null";

    std::vector<std::string> parts;
    // Items and Members are empty for the wrong kind, so at most one of these loops adds parts.
    for (const Json& item : Items()) parts.push_back(item.Write(layout));
    for (const auto& [name, value] : Members())
        parts.push_back(Quoted(name) + (layout == Layout::Indented ? ": " : ":") + value.Write(layout));
    return IsArray() ? Enclosed('[', parts, ']', layout) : Enclosed('{', parts, '}', layout);
}

std::optional<bool> Json::AsBool() const {
    const auto* value = std::get_if<bool>(&value_);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<int> Json::AsInt() const {
    const std::optional<int64_t> value = AsInt64();
    // A number outside the range of int gives nothing; it is not clamped or cut.
    return value && std::in_range<int>(*value) ? std::optional(static_cast<int>(*value)) : std::nullopt;
}

std::optional<int64_t> Json::AsInt64() const {
    if (const auto* value = std::get_if<int64_t>(&value_)) return *value;
    const auto* value = std::get_if<double>(&value_);
    // A whole double counts as an integer: 3.0 gives 3, but 2.5 gives nothing. The limit keeps the
    // cast within int64_t, and NaN and infinity fail it as well.
    if (value && std::abs(*value) < 0x1p63 && *value == std::trunc(*value)) return static_cast<int64_t>(*value);
    return std::nullopt;
}

std::optional<float> Json::AsFloat() const {
    const std::optional<double> value = AsDouble();
    // A double too large for a float, such as 1e300, turns infinite in the cast and gives nothing.
    if (!value || !std::isfinite(static_cast<float>(*value))) return std::nullopt;
    return static_cast<float>(*value);
}

std::optional<double> Json::AsDouble() const {
    if (const auto* value = std::get_if<int64_t>(&value_)) return static_cast<double>(*value);
    const auto* value = std::get_if<double>(&value_);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<std::string> Json::AsText() const {
    const auto* value = std::get_if<std::string>(&value_);
    return value ? std::optional(*value) : std::nullopt;
}

// Of two members that were read under one name, the later one counts.
const Json* Json::Find(std::string_view name) const {
    const std::span<const Member> members = Members();
    const auto found = std::find_if(members.rbegin(), members.rend(), [&](const Member& one) { return one.first == name; });
    return found == members.rend() ? nullptr : &found->second;
}

const Json& Json::operator[](std::string_view name) const {
    // One lasting null answers for each absent name, so lookups can be chained: value["a"]["b"] is
    // null even when "a" is missing.
    static const Json none;
    const Json* member = Find(name);
    return member ? *member : none;
}

std::span<const Json::Member> Json::Members() const {
    if (const auto* members = std::get_if<std::vector<Member>>(&value_)) return *members;
    return {};
}

std::span<const Json> Json::Items() const {
    if (const auto* items = std::get_if<std::vector<Json>>(&value_)) return *items;
    return {};
}

void Json::Set(std::string_view name, Json value) {
    // The cast is allowed because this object is not const itself. A present member keeps its
    // place and a new one goes to the end. On anything but an object, std::get throws
    // std::bad_variant_access.
    if (const Json* member = Find(name)) const_cast<Json&>(*member) = std::move(value);
    else std::get<std::vector<Member>>(value_).emplace_back(name, std::move(value));
}

// Works on arrays only; for another kind std::get throws.
void Json::Add(Json item) { std::get<std::vector<Json>>(value_).push_back(std::move(item)); }

// Kind and order count: the integer 1 differs from the double 1.0, and objects with the same
// members in another order are unequal.
bool Json::operator==(const Json& other) const { return value_ == other.value_; }

}  // namespace engine
