#pragma once

#include "engine/input/Buttons.h"
#include "engine/scene/SceneObject.h"

// What the mouse and each finger do to elements. A component hears it by deriving from one of the listeners below. An
// event goes to the element under the pointer or, when that has no such listener, to the nearest one above it.
namespace engine::ui {

struct Pointer {
    int Id = 0;  // PointerReport::Mouse, or a finger's
    MouseButton Button = MouseButton::Left;
    Vec2 Position{0, 0};  // pixels from the lower left
    Vec2 Motion{0, 0};    // since the last event of this press
    Vec2 PressedAt{0, 0};
    Ref<SceneObject> Over;     // the element under it; none over the scene
    Ref<SceneObject> Dragged;  // the object whose listener has the drag
    bool IsCancelled = false;  // the press ended without being meant: the window lost the focus, or the cursor was locked
};

// Heard by the element under the pointer and by all above it.
class HoverListener {
public:
    virtual void OnPointerEnter(const Pointer&) {}
    virtual void OnPointerExit(const Pointer&) {}

protected:
    ~HoverListener() = default;
};

class PressListener {
public:
    virtual void OnPointerDown(const Pointer&) {}
    virtual void OnPointerUp(const Pointer&) {}  // wherever the pointer is by then
    virtual void OnClick(const Pointer&) {}      // up over the same element, without a drag

protected:
    ~PressListener() = default;
};

// A drag stays with the element that was first pressed.
class DragListener {
public:
    virtual bool TakesDrag(const Pointer&) const { return true; }  // asked when the pointer goes down
    virtual bool HasDragThreshold() const { return true; }         // so that a trembling click is still a click
    virtual void OnBeginDrag(const Pointer&) {}
    virtual void OnDrag(const Pointer&) {}
    virtual void OnEndDrag(const Pointer&) {}  // after the drop; one that was cancelled changes nothing

protected:
    ~DragListener() = default;
};

class DropListener {
public:
    virtual void OnDrop(const Pointer&) = 0;

protected:
    ~DropListener() = default;
};

}  // namespace engine::ui
