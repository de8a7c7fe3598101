#pragma once

#include "engine/ui/Elements.h"

namespace engine::ui {

// Keeps the keys in the text of its label true: "{E} to use" names the key, or the pad's button while that is in hand. See
// engine/input/KeyNames.h for what may stand in braces.
class KeyWords final : public Widget {
public:
    std::string words;

    static void Set(Label& label, std::string words);
    void Present() override;
};

}  // namespace engine::ui
