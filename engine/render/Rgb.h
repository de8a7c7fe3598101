#pragma once

#include "engine/base/Maths.h"

#include <cstdint>

namespace engine {

// Rgb(0x3A7BD5), as colours are written elsewhere.
constexpr Color Rgb(uint32_t hex, float alpha = 1) {
    return {((hex >> 16) & 255) / 255.0f, ((hex >> 8) & 255) / 255.0f, (hex & 255) / 255.0f, alpha};
}

}  // namespace engine
