#pragma once

// Private to the room.
#include "engine/input/Buttons.h"

namespace engine {

// A button of the pad that does what a key does.
struct TwinOfKey {
    enum class When : uint8_t { Always, InPlay, InMenus };

    PadButton Button;
    Key Does;
    When Where = When::InPlay;

    constexpr bool Counts(bool isInMenu) const { return Where == When::Always || isInMenu == (Where == When::InMenus); }
};

// A button may stand for several keys, as long as no scene needs two of them at once. Screens name the first button of a key.
inline constexpr TwinOfKey Twins[] = {{PadButton::Start, Key::Escape, TwinOfKey::When::Always},
                                      {PadButton::East, Key::Escape, TwinOfKey::When::InMenus},
                                      {PadButton::West, Key::E, TwinOfKey::When::Always},
                                      {PadButton::Select, Key::Tab, TwinOfKey::When::Always},
                                      {PadButton::Select, Key::I},
                                      {PadButton::South, Key::Space},
                                      {PadButton::East, Key::R},
                                      {PadButton::North, Key::LeftShift},
                                      {PadButton::LeftShoulder, Key::U},
                                      {PadButton::LeftShoulder, Key::N},
                                      {PadButton::RightShoulder, Key::M},
                                      {PadButton::Up, Key::X},
                                      {PadButton::Up, Key::P},
                                      {PadButton::Right, Key::L},
                                      {PadButton::Right, Key::C},
                                      {PadButton::Down, Key::F1},
                                      {PadButton::Left, Key::T},
                                      {PadButton::Left, Key::Return},
                                      {PadButton::RightStick, Key::H, TwinOfKey::When::Always}};

}  // namespace engine
