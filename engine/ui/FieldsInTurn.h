#pragma once

#include "engine/ui/Controls.h"

#include <functional>
#include <vector>

namespace engine::ui {

// For a page whose fields are filled in one after the other: Return goes on to the next empty one, and submits after the last.
void FillInTurn(const std::vector<Ref<TextField>>& fields, Component& page, const std::function<void()>& submit);

}  // namespace engine::ui
