#pragma once

#include "engine/ui/Elements.h"

namespace engine::ui {

struct MarkedText {
    std::u32string Letters;
    std::vector<ColorChange> Colors;  // in the order of the letters
};

// Marks nest. One that names no colour, or closes nothing, stays in the text.
MarkedText LettersOf(const LabelLook& label);

}  // namespace engine::ui
