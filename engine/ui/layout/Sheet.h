#pragma once

#include "engine/base/Flags.h"
#include "engine/ui/Area.h"
#include "engine/ui/Elements.h"

namespace engine::ui {

class Control;
class ScrollView;

enum class Mood : uint8_t { None = 0, Hovered = 1, Pressed = 2, Focused = 4, Disabled = 8 };
FLAGS(Mood);

// An active object below a canvas, as it was found. With the values of its Watched components, this is all that the
// layout depends on.
struct Element {
    SceneObject* Object = nullptr;
    const Rect* Box = nullptr;
    const Layout* Flows = nullptr;
    const Mask* Masks = nullptr;
    const Image* Picture = nullptr;
    const Label* Words = nullptr;
    ScrollView* Scrolls = nullptr;
    Control* Works = nullptr;
    int Parent = -1;
    int End = 0;  // the first element that does not lie below it
    Vec2 Scale{1, 1};
    Quat Turn = Identity;
    float ScrollPosition = 0;
    float Fade = 1;  // of its panel
    bool IsLeaving = false;
    Mood Feels = Mood::None;  // of its control

    friend bool operator==(const Element&, const Element&) = default;
};

// An element with its place.
struct Node : Element {
    Vec2 Least{0, 0}, Wanted{0, 0};
    Vec2 Size{0, 0};
    Vec2 Corner{0, 0};  // its lower left in its parent, before it turns and scales
    FlatPlace Place;    // from units, counted from its lower left, to pixels
    Area Bounds;
    QuadClip Clip;
    float Opacity = 1;
    bool IsThrough = false, IsSteady = true;
    Mood Shows = Mood::None;  // of the nearest control around it

    const RectRules& Rules() const;
    bool IsInFlowOf(const Node& parent) const { return parent.Flows && Box && !Box->floats; }
    int MainAxis() const { return Flows && Flows->flow == Flow::Row ? 0 : 1; }
    Area ClipArea() const { return {{Clip.Bounds.x, Clip.Bounds.y}, {Clip.Bounds.z, Clip.Bounds.w}}; }
    Area Visible() const { return Bounds.Within(ClipArea()); }
    bool TakesPointerAt(Vec2 point) const;
    bool CoversScreen() const;  // as a page's backdrop does, or the shade behind a dialog
};

// How a canvas lies on the screen.
struct CanvasView {
    Vec2 Origin{0, 0};           // pixels, of its lower left
    Vec2 Size{0, 0};             // units
    float Scale = 1;             // pixels per unit
    std::optional<float> Depth;  // metres from the camera, for one in the world

    friend bool operator==(const CanvasView&, const CanvasView&) = default;
};

// The elements of one canvas from back to front, parents before their children. Nothing tells it of a change: it reads
// the tree each time, which is cheap, and lays out and paints only when it finds a difference.
class Sheet {
public:
    void Update(SceneObject& root, const CanvasView& view);

    // Their pointers are good until an element is destroyed or the next update.
    std::span<const Node> Nodes() const { return nodes_; }
    const Node* Find(const SceneObject& object) const;
    const Node* NodeAt(Vec2 point) const;
    const CanvasView& View() const { return view_; }
    const QuadList& Quads();

    bool hadWords = false;  // that one could read when the canvases were last gathered

private:
    bool Read(SceneObject& object, int parent);

    std::vector<Element> found_;
    std::vector<Node> nodes_;
    CanvasView view_;
    QuadList quads_;
    bool isPainted_ = false;
};

// The steps after reading, each in a source of its own.
void Arrange(std::span<Node> nodes, Vec2 canvasSize);               // sizes and corners, in units
void PlaceOnScreen(std::span<Node> nodes, const CanvasView& view);  // pixels, clips and what is inherited
void Paint(std::span<const Node> nodes, QuadList& quads);

// The bar of a scroll view, in the view's own units. It has no size while there is nothing to scroll.
struct ScrollBar {
    Area Track, Thumb;
};
ScrollBar ScrollBarOf(const Node& view);

}  // namespace engine::ui
