#pragma once

#include "engine/scene/SceneObject.h"

namespace engine::ui {

// What a message calls an element: its text, or else its object's name.
std::string NameFor(const SceneObject& element);

}  // namespace engine::ui
