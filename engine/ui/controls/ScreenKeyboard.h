#pragma once

#include "engine/ui/Controls.h"

namespace engine::ui {

// Opens letters that the pad walks through. They go with it: whoever touches the keyboard or the mouse is back in the field.
void TypeByPad(TextField& field);

}  // namespace engine::ui
