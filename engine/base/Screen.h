#pragma once

#include "engine/base/Maths.h"

#include <span>
#include <vector>

// What the current peer's picture is shown on. Points on it count in pixels from the lower left.
// A window keeps this true, and follows before the next frame when the game sets the size or the full-screen state.
namespace engine::Screen {

Int2 Size();
void SetSize(Int2 size);
bool IsFullScreen();
void SetFullScreen(bool isFull);      // the full screen keeps the display's own resolution
std::span<const Int2> Resolutions();  // that the display offers, the smallest first; never empty
void SetResolutions(std::vector<Int2> resolutions);

}  // namespace engine::Screen
