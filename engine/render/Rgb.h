#pragma once

#include "engine/base/Maths.h"

#include <array>
#include <cstdint>

namespace engine {

// Rgb(0x3A7BD5), as colours are written elsewhere.
constexpr Color Rgb(uint32_t hex, float alpha = 1) {
    return {((hex >> 16) & 255) / 255.0f, ((hex >> 8) & 255) / 255.0f, (hex & 255) / 255.0f, alpha};
}

// From 0 to 1 in a byte. What lies outside takes the nearer end, and not-a-number is 0.
constexpr uint8_t PackShare(float share) { return share > 0 ? static_cast<uint8_t>((share < 1 ? share : 1) * 255 + 0.5f) : 0; }
constexpr std::array<uint8_t, 4> PackTint(const Color& color) {
    return {PackShare(color.R), PackShare(color.G), PackShare(color.B), PackShare(color.A)};
}

}  // namespace engine
