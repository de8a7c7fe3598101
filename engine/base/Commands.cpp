/*
 * Holds the list of commands and reads a command's options by using them up. Each successful read
 * removes its words from `rest_`, and bad input throws a UsageError. Named options should be read
 * before Next, which takes whatever stands in front, and ExpectNoMore comes last to reject
 * leftovers.
 */
#include "engine/base/Commands.h"

#include <fmt/core.h>

#include <charconv>

namespace engine {

namespace {

std::optional<int> WholeNumber(std::string_view text, int least, int most) {
    int value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The whole text must be used up, so "12px" fails, as do an empty text and a number too large
    // for int.
    const bool fits = error == std::errc() && end == text.data() + text.size() && value >= least && value <= most;
    return fits ? std::optional(value) : std::nullopt;
}

}  // namespace

std::vector<Command>& Commands() {
    static std::vector<Command> commands;
    return commands;
}

bool Options::Has(std::string_view name) const { return std::ranges::find(rest_, name) != rest_.end(); }

void Options::Refuse(std::initializer_list<std::string_view> names, std::string_view when) const {
    for (const std::string_view name : names)
        if (Has(name)) throw UsageError(fmt::format("{} does not apply {}", name, when));
}

// Removes every repeat too, so a flag given twice is no error.
bool Options::Flag(std::string_view name) { return std::erase(rest_, name) > 0; }

std::string Options::Text(std::string_view name, std::string_view otherwise) {
    const auto option = std::find(rest_.begin(), rest_.end(), name);
    if (option == rest_.end()) return std::string(otherwise);
    // Only a double dash marks an option, so "-5" can still be a value.
    if (option + 1 == rest_.end() || option[1].empty() || option[1].starts_with("--"))
        throw UsageError(fmt::format("{} needs a value", name));
    std::string value = option[1];
    rest_.erase(option, option + 2);
    // The first use is already erased, so a hit here is a second one.
    if (Has(name)) throw UsageError(fmt::format("{} is given twice", name));
    return value;
}

int Options::Number(std::string_view name, int otherwise, int least, int most) {
    // The fallback is not checked against the range.
    return MaybeNumber(name, least, most).value_or(otherwise);
}

std::optional<int> Options::MaybeNumber(std::string_view name, int least, int most) {
    if (!Has(name)) return {};
    const std::string text = Text(name, "");
    if (const std::optional<int> value = WholeNumber(text, least, most)) return value;
    throw UsageError(fmt::format("{} takes a whole number from {} to {}, not \"{}\"", name, least, most, text));
}

std::optional<Int2> Options::MaybePair(std::string_view name, int least, int most) {
    if (!Has(name)) return {};
    const std::string text = Text(name, "");
    // "12x34" splits at 2 into 12 and 34. Without an x the second part is empty and is refused, as
    // is the "34x5" of "12x34x5".
    const size_t cross = std::min(text.find('x'), text.size());
    const std::optional<int> x = WholeNumber(text.substr(0, cross), least, most);
    const std::optional<int> y = WholeNumber(text.substr(std::min(cross + 1, text.size())), least, most);
    if (x && y) return Int2(*x, *y);
    throw UsageError(
        fmt::format("{} takes two numbers from {} to {} with an x between them, not \"{}\"", name, least, most, text));
}

std::string Options::Next(std::string_view what) {
    if (rest_.empty()) throw UsageError(fmt::format("{} is missing", what));
    std::string value = rest_.front();
    // Throws here, since `rest_` isn't empty: an unread option is reported instead of being taken
    // for the value.
    if (value.starts_with("--")) ExpectNoMore();
    rest_.erase(rest_.begin());
    return value;
}

void Options::ExpectNoMore() const {
    if (!rest_.empty()) throw UsageError(fmt::format("\"{}\" is not known here. --help lists what is", rest_.front()));
}

}  // namespace engine
