#pragma once

#include "engine/ui/layout/Sheet.h"

namespace engine::ui {

// Whether a pointer is over the object or something below it, and whether it presses the object itself.
Mood PointerMoodOf(const SceneObject& object);

}  // namespace engine::ui
