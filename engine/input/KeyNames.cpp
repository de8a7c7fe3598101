/*
 * Turns the key names in a screen's text into what the player has in hand. WithKeysInHand cuts out
 * each part in braces and gives it to KeysInHand, which returns the keyboard's words or, while the
 * pad is in hand, lets Translate look up a sign for every word. Keys find their button through
 * Twins, buttons by their own name, and the signs follow the kind of pad that Input reports.
 */
#include "engine/input/KeyNames.h"

#include "engine/input/Input.h"
#include "engine/input/TwinsOfKeys.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <optional>
#include <vector>

namespace engine {

namespace {

// By PadButton and by the signs on the pad.
constexpr std::string_view Signs[][2] = {
    {"A", "×"},   {"B", "○"},   {"X", "□"}, {"Y", "△"}, {"Select", "Select"}, {"Start", "Start"}, {"LS", "L3"}, {"RS", "R3"},
    {"LB", "L1"}, {"RB", "R1"}, {"↑", "↑"}, {"↓", "↓"}, {"←", "←"},           {"→", "→"},         {"LT", "L2"}, {"RT", "R2"}};
// Checks the number of rows only: their order has to follow PadButton, as SignOf uses its value as
// the index.
static_assert(std::size(Signs) == DeviceButton::Count - DeviceButton::FirstOfPad);

// Several spaces in a row give no empty words. The words point into the text, which must outlive
// them.
std::vector<std::string_view> WordsOf(std::string_view text) {
    std::vector<std::string_view> words;
    while (!text.empty()) {
        const size_t end = std::min(text.find(' '), text.size());
        if (end > 0) words.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return words;
}

std::string_view SignOf(PadButton button) {
    return Signs[static_cast<size_t>(button)][static_cast<size_t>(Input::Current().SignsOfPad())];
}

std::optional<std::string_view> SignOfKey(std::string_view name) {
    constexpr std::string_view OfLeftStick[] = {"W", "A", "S", "D", "Arrows"};
    if (std::ranges::find(OfLeftStick, name) != std::end(OfLeftStick)) return "Left stick";
    const std::optional<Key> key = name == "Esc"     ? Key::Escape
                                   : name == "Enter" ? Key::Return
                                   : name == "Shift" ? Key::LeftShift
                                                     : FindKey(name);
    // The first row for a key wins, so Escape is shown as Start and not as East. An unknown name
    // leaves the key empty, which equals no row.
    const auto twin = std::ranges::find(Twins, key, &TwinOfKey::Does);
    return twin == std::end(Twins) ? std::nullopt : std::optional(SignOf(twin->Button));
}

std::optional<std::string_view> SignOfButton(std::string_view name) {
    const auto names = ChoicesOf(PadButton());
    const auto found = std::ranges::find(names, name);
    return found == names.end() ? std::nullopt : std::optional(SignOf(static_cast<PadButton>(found - names.begin())));
}

// Several keys may have one button.
std::string Translate(std::string_view words, std::optional<std::string_view> (*signOf)(std::string_view)) {
    std::vector<std::string_view> signs;
    for (const std::string_view word : WordsOf(words)) {
        const std::optional<std::string_view> sign = signOf(word);
        // Words without a sign are left out, and a sign is shown once: "W A S D" gives a single
        // "Left stick".
        if (sign && std::ranges::find(signs, *sign) == signs.end()) signs.push_back(*sign);
    }
    return fmt::format("{}", fmt::join(signs, " "));
}

}  // namespace

std::string KeysInHand(std::string_view keys) {
    const size_t bar = keys.find('|');
    const std::string_view ofKeyboard = keys.substr(0, bar);
    if (!Input::Current().IsPadInHand()) return std::string(ofKeyboard);
    if (bar == std::string_view::npos) {
        const std::string signs = Translate(keys, SignOfKey);
        return signs.empty() ? std::string(keys) : signs;  // a pad has nothing for it
    }
    const std::string_view ofPad = keys.substr(bar + 1);
    // One word that is no button makes the whole part plain text: "Right stick" stays as it is
    // because of "stick". An empty part passes as buttons and gives an empty text.
    const bool areButtons =
        std::ranges::all_of(WordsOf(ofPad), [](std::string_view word) { return SignOfButton(word).has_value(); });
    return areButtons ? Translate(ofPad, SignOfButton) : std::string(ofPad);
}

std::string WithKeysInHand(std::string_view text) {
    std::string shown;
    while (!text.empty()) {
        const size_t open = std::min(text.find('{'), text.size()), close = text.find('}', open);
        shown += text.substr(0, open);
        // Ends the text when no brace is left, and also when one is never closed: the rest then
        // appears as written, with its opening brace.
        if (close == std::string_view::npos) return shown.append(text.substr(open));
        shown += KeysInHand(text.substr(open + 1, close - open - 1));
        text.remove_prefix(close + 1);
    }
    return shown;
}

}  // namespace engine
