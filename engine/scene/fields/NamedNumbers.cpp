#include "engine/scene/NamedNumbers.h"

#include "engine/scene/fields/JsonForm.h"
#include "engine/scene/fields/Plain.h"
#include "engine/scene/files/Text.h"

#include <bit>
#include <charconv>
#include <utility>

namespace engine {

namespace {

constexpr int NumberCount = 32;

std::optional<int> NumberOf(const NumberNames& names, std::string_view word) {
    int number = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    const bool isValid = error == std::errc() && number >= 0 && number < NumberCount;
    if (end == word.data() + word.size()) return isValid ? std::optional(number) : std::nullopt;
    for (number = 0; number < NumberCount; ++number) {
        if (names.NameOf(number) == word) return number;
    }
    return std::nullopt;
}

std::string PossibleWords(const NumberNames& names) {
    std::string words;
    for (int number = 0; number < NumberCount; ++number)
        if (const std::string_view name = names.NameOf(number); !name.empty()) words += fmt::format("{}, ", name);
    return words;
}

}  // namespace

void WriteNumber(TextWriter& out, const NumberNames& names, int number) {
    const bool isValid = number >= 0 && number < NumberCount;
    const std::string_view name = isValid ? names.NameOf(number) : std::string_view();
    if (name.empty()) out.Number(number);
    else if (name.find(' ') == std::string_view::npos) out.Word(name);
    else out.Quoted(name);
}

std::optional<int> ReadNumber(TextReader& in, const NumberNames& names) {
    const std::string_view word = in.Word();
    const std::optional<int> number = word.empty() ? std::nullopt : NumberOf(names, word);
    if (!number) in.Misfit(word, fmt::format("{}or a number below {}", PossibleWords(names), NumberCount));
    return number;
}

namespace detail {

namespace {

class NamedNumberText final : public Plain<int32_t>, public JsonForm {
public:
    explicit NamedNumberText(const NumberNames& names) : Plain(Kind::Integer, std::string(names.One), true), names_(names) {}

    void Save(const void* value, const void*, TextWriter& out) const override {
        WriteNumber(out, names_, *static_cast<const int32_t*>(value));
    }
    bool Load(void* value, TextReader& in) const override {
        const std::optional<int> number = ReadNumber(in, names_);
        if (number) *static_cast<int32_t*>(value) = *number;
        return number.has_value();
    }
    Json Write(const void* value) const override { return *static_cast<const int32_t*>(value); }
    bool Read(void* value, const Json& json) const override {
        const std::optional<int64_t> number = json.AsInt64();
        if (!number || *number < 0 || *number >= NumberCount) return json.IsNull();
        *static_cast<int32_t*>(value) = static_cast<int32_t>(*number);
        return true;
    }

private:
    const NumberNames& names_;
};

// "none", "all", "Car Ground" or "all but Car Ground".
class NamedBitsText final : public Plain<uint32_t>, public JsonForm {
public:
    explicit NamedBitsText(const NumberNames& names) : Plain(Kind::Integer, std::string(names.Several)), names_(names) {}

    void Save(const void* value, const void*, TextWriter& out) const override {
        uint32_t bits = *static_cast<const uint32_t*>(value);
        if (bits == 0) out.Word("none");
        if (std::popcount(bits) > NumberCount / 2) {
            out.Word("all");
            bits = ~bits;
            if (bits != 0) out.Word("but");
        }
        for (int number = 0; number < NumberCount; ++number) {
            if (bits >> number & 1) WriteNumber(out, names_, number);
        }
    }
    bool Load(void* value, TextReader& in) const override {
        const std::string_view rest = in.Rest();
        const bool isRest = rest == "all" || rest.starts_with("all but ");
        uint32_t bits = 0;
        if (isRest) {
            in.Word();
            in.Word();
        }
        if (rest == "none") {
            in.Word();
        } else if (rest != "all") {
            do {
                const std::optional<int> number = ReadNumber(in, names_);
                if (!number) return false;
                bits |= 1u << *number;
            } while (!in.AtEnd());
        }
        *static_cast<uint32_t*>(value) = isRest ? ~bits : bits;
        return true;
    }
    Json Write(const void* value) const override { return *static_cast<const uint32_t*>(value); }
    bool Read(void* value, const Json& json) const override {
        const std::optional<int64_t> bits = json.AsInt64();
        if (!bits || !std::in_range<uint32_t>(*bits)) return json.IsNull();
        *static_cast<uint32_t*>(value) = static_cast<uint32_t>(*bits);
        return true;
    }

private:
    const NumberNames& names_;
};

}  // namespace

const FieldType& MakeNamedNumberType(const NumberNames& names) { return *new NamedNumberText(names); }
const FieldType& MakeNamedBitsType(const NumberNames& names) { return *new NamedBitsText(names); }

}  // namespace detail
}  // namespace engine
