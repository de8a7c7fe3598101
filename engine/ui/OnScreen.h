#pragma once

#include "engine/ui/Area.h"

#include <string>
#include <string_view>
#include <vector>

namespace engine {
class QuadList;
class SceneObject;
}  // namespace engine

// Questions about what the current peer's screen shows, for the game, scripts and tests. Each of them brings the layout
// up to date first. Until one is asked, nothing is laid out and no font is loaded. Points are pixels from the lower left.
namespace engine::ui {

float ScreenScale();  // pixels per unit of a canvas on the screen
bool IsUpright();     // the window is higher than wide: canvases are narrow, and columns lie below each other

// All of it, ready to be drawn at the size of the screen. The list keeps its version while nothing changes.
const QuadList& Painted();

// The active element with this text or object name, also one that is scrolled out of view; null when there is none.
// A text stands for the control that it lies in or captions: "Connect" is the button, "Name" the field beside that word.
// Among several, one that the pointer can reach wins, then a control, then the one in front.
SceneObject* FindElement(std::string_view textOrName);
// Moves the scroll views around the element until it is in view, at once.
void ScrollIntoView(const SceneObject& element);
// What masks and the screen's border leave of the element. Empty when nothing of it shows.
Area ScreenArea(const SceneObject& element);

// The frontmost element that takes the pointer at this point; null when the pointer reaches the scene.
SceneObject* ElementAt(Vec2 point);
bool IsPointerOverElement();    // the mouse, or any finger
bool IsMousePressingElement();  // its button went down over one, and was held in this frame
bool IsFingerPressingElement(int finger);
// Why a press in the middle of its screen area would not work the element: "is disabled", "is covered by \"Dialog\"",
// "is not on the screen". Empty when it would.
std::string WhyNotClickable(const SceneObject& element);

// It lies on a control of another canvas that a player could use. One behind a page or a dialog doesn't count.
bool CoversControl(const SceneObject& element);

// The texts of all active labels from back to front, whole and without colour marks. A password appears as its dots.
// What lies behind a page with a backdrop is not on the screen.
std::vector<std::string> TextsOnScreen();
bool IsOnScreen(std::string_view textOrName);  // a part of one of those texts, or the whole name of an element
// One sentence for each text that leaves its box, and for elements that overlap or leave the screen.
std::vector<std::string> LayoutFaults();
// A panel is still fading in or out. A picture looks better when it waits for that.
bool IsFading();

}  // namespace engine::ui
