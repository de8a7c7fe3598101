/*
 * Translates between buttons and their names, through tables in which a name's place is the
 * button's number.
 */
#include "engine/input/Buttons.h"

#include <algorithm>
#include <array>

namespace engine {

namespace {

// Has 323 places, 0 to 322. Numbers without a key keep an empty name.
constexpr auto KeyNames = [] {
    std::array<std::string_view, DeviceButton::FirstOfMouse> names;
    names.fill("");
#define ENGINE_KEY(name, number) names[number] = #name;
    ENGINE_KEYS(ENGINE_KEY)
#undef ENGINE_KEY
    return names;
}();

}  // namespace

std::span<const std::string_view> ChoicesOf(Key) { return KeyNames; }

std::span<const std::string_view> ChoicesOf(PadButton) {
    static constexpr std::string_view Names[] = {"South",     "East",       "West",         "North",         "Select", "Start",
                                                 "LeftStick", "RightStick", "LeftShoulder", "RightShoulder", "Up",     "Down",
                                                 "Left",      "Right",      "LeftTrigger",  "RightTrigger"};
    // Checks only the count; the names must also follow the order of PadButton.
    static_assert(std::size(Names) == DeviceButton::Count - DeviceButton::FirstOfPad);
    return Names;
}

// DeviceButton turns a number beyond Alt into 0, so such a key is called "None".
std::string_view NameOf(Key key) { return KeyNames[DeviceButton(key).Index()]; }

std::optional<Key> FindKey(std::string_view name) {
    const auto found = std::ranges::find(KeyNames, name);
    // An empty name would otherwise match the first gap, number 1.
    if (name.empty() || found == KeyNames.end()) return std::nullopt;
    return static_cast<Key>(found - KeyNames.begin());
}

}  // namespace engine
