#pragma once

#include "engine/render/QuadList.h"
#include "engine/scene/SceneObject.h"

#include <memory>
#include <optional>
#include <string>

// What screens are made of: scene objects below a canvas, with these components. Later siblings lie in front. Lengths are
// canvas units, and y goes up. Fields are set directly; whatever changed is laid out and painted anew when it is next
// looked at. Screens get their elements from Blocks.h.
namespace engine::ui {

class Sheet;

// A component whose values are compared with those that were last laid out.
template <typename Values>
class Watched : public Component, public Values {
public:
    bool TakeChange() {
        const Values& now = *this;
        if (seen_ == now) return false;
        seen_ = now;
        return true;
    }

private:
    std::optional<Values> seen_;
};

// The root of elements. It is at least as large as the theme's smallest canvas: it scales by the screen's tighter side and
// grows along the other. A canvas below another one stands by itself.
class Canvas final : public Component {
public:
    static constexpr int ViewOrder = 0, WindowOrder = 50, PageOrder = 100, DialogOrder = 200, ToastOrder = 300,
                         PopupOrder = 400, FrontOrder = 500;

    int order = ViewOrder;  // higher ones lie in front
    // Its middle lies at its object's place, and it faces the main camera. It is drawn behind all canvases on the screen.
    bool isInWorld = false;
    float fullSizeDistance = 12;         // metres at which a canvas in the world is as large as one on the screen
    Vec2 worldScaleRange{0.75f, 1.25f};  // keeps it readable from afar
    bool givesWay = false;  // it is left out while a plate, or the words of a nearer one with this, lies over its own

    Canvas();
    ~Canvas() override;
    float PixelsPerUnit() const;  // 0 while a canvas in the world is behind the camera
    Sheet& GetSheet() const { return *sheet_; }

private:
    std::unique_ptr<Sheet> sheet_;
};

enum class Align : uint8_t {
    Start,  // left, or top
    Center,
    End,
    Stretch,  // only what fits its content is stretched; the rest stands at the start
};

struct RectRules {
    // Corners in the parent, from 0 to 1. The pivot lies at `position` from its own place between them.
    Vec2 anchorMin{0, 0}, anchorMax{1, 1};
    Vec2 pivot{0.5f, 0.5f};
    Vec2 position{0, 0};
    Vec2 size{0, 0};  // is added to what the anchors span
    Vec2 maxSize{INFINITY, INFINITY};
    bool fitsWidth = false, fitsHeight = false;  // as large as its content, and at least `size`
    Vec2 share{0, 0};                            // its part of what is left: x in a row, y in a column
    bool floats = false;                         // its anchors place it even in a row, column or grid
    bool staysOnScreen = false;
    // Both hold for all below it, too.
    float opacity = 1;
    bool letsPointerThrough = false;

    friend bool operator==(const RectRules&, const RectRules&) = default;
};

// Where an element lies; one without a Rect fills its parent. It turns and scales about its pivot with its object's local
// rotation about z and local scale.
class Rect final : public Watched<RectRules> {
public:
    void Anchor(Vec2 point) { anchorMin = anchorMax = pivot = point; }

    // These lay out at once, and need the element to be active.
    Vec2 LaidOutSize() const;
    Vec2 ScreenPoint() const;                 // of its pivot
    Vec2 FractionAt(Vec2 screenPoint) const;  // 0 at its lower left, 1 at its upper right
    // These set `position`, and need only its parent to be active.
    void MoveTo(Vec2 screenPoint);
    void MoveBeside(const SceneObject& element);  // its pivot goes to the right of that element's upper edge
};

enum class Flow : uint8_t { Row, Column, Grid };

struct Arrangement {
    Flow flow = Flow::Column;
    float gap = 0;
    Vec2 padding{0, 0};
    Align along = Align::Start;     // where the children of a row or column stand when none takes what is left
    Align across = Align::Stretch;  // in a grid: whether the cells share the whole width
    int columns = 0;                // of a grid; 0 is as many as fit

    friend bool operator==(const Arrangement&, const Arrangement&) = default;
};

// Places the active children. When there is too little room, the largest of those that can shrink does so first.
class Layout final : public Watched<Arrangement> {};

struct MaskShape {
    float corner = 0;  // half of the shorter side or more makes it round
    friend bool operator==(const MaskShape&, const MaskShape&) = default;
};

// The element and all below it show, and take the pointer, only inside it. A mask stays upright when its element turns.
class Mask final : public Watched<MaskShape> {};

struct ImageLook {
    Color color{1, 1, 1, 1};
    float corner = 0;
    float ring = 0;  // above 0 only a band of this width along the border is drawn
    // The first of these that is set takes the place of the plain shape. All keep their proportions.
    Ref<const SceneObject> model;  // a template, of which a picture is taken on first use
    Ref<const Texture> texture;
    std::string icon;           // "directions_car"
    bool hasShape = true;       // false shows nothing while none of them is set
    float iconSize = INFINITY;  // the most; an icon stands in the middle
    bool covers = false;        // a texture is cropped to fill the element, instead of fitting into it
    float fill = 1;
    FillWay fillWay = FillWay::Rightwards;
    bool isFace = false;  // it shows whether the control around it is hovered, pressed or focused
    bool hasRim = false;  // of an icon

    friend bool operator==(const ImageLook&, const ImageLook&) = default;
};

// Takes the pointer, also where it cannot be seen.
class Image final : public Watched<ImageLook> {};

struct LabelLook {
    std::string text;  // UTF-8
    Color color{1, 1, 1, 1};
    float size = 18;
    Typeface face = Typeface::Regular;
    Digits digits = Digits::Narrow;
    Overflow overflow = Overflow::Ellipsis;
    Align align = Align::Start;
    // <color=red>, <color=#27AE60> and </color> count; all other tags show as they stand. See Harmless.
    bool hasColorMarks = false;
    bool hasRim = false;

    friend bool operator==(const LabelLook&, const LabelLook&) = default;
};

// From this letter on, a text has that colour; none is the label's own.
struct ColorChange {
    uint32_t Letter = 0;
    std::optional<Color> To;
};

// Stands in the middle of its element's height, and takes the pointer.
class Label final : public Watched<LabelLook> {
public:
    Vec2 Measure(float width = INFINITY) const;  // the size of the text at that width, at once
    std::string PlainText() const;               // without its colour marks

    const ShapedText& Shaped() const;
    const TextBlock& Lines(float width) const;
    std::span<const ColorChange> Colors() const;

private:
    struct Source {
        std::string Text;
        Typeface Face = Typeface::Regular;
        Digits Numbers = Digits::Narrow;
        bool HasColorMarks = false;
    };
    mutable Source source_;  // what the following were made from
    mutable ShapedText shaped_;
    mutable std::vector<ColorChange> colors_;
    mutable std::optional<std::pair<float, Overflow>> linesFor_;
    mutable TextBlock lines_;
};

// A player's text for a label with colour marks: it shows as it was typed, on one line, and colours nothing.
std::string Harmless(std::string_view text);

// A component that sets the look of its own elements from its state, just before they are laid out.
class Widget : public Component {
public:
    virtual void Present() = 0;
};

}  // namespace engine::ui
