#pragma once

#include "engine/ui/OnScreen.h"
#include "engine/ui/layout/Sheet.h"

// The current peer's canvases, brought up to date on request.
namespace engine::ui {

Area WholeScreen();
std::optional<CanvasView> ViewOf(const Canvas& canvas);  // none for one in the world that no camera sees

// All that are shown, from back to front.
std::vector<Canvas*> LaidOutCanvases();
// The canvas that shows an object; null when none does.
Canvas* LaidOutCanvasOf(const SceneObject& object);
const Node* LaidOut(const SceneObject& object);

}  // namespace engine::ui
