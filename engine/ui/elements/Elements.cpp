/*
 * Registers the fields of the basic elements under their names and turns Rect places into screen
 * places and back. The Rect methods look up the node that the layout made for their object, and
 * give a fallback when there is none. Moving changes just the position field, from which the
 * layout then derives the corner.
 */
#include "engine/ui/Elements.h"

#include "engine/scene/Describe.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/Theme.h"
#include "engine/ui/layout/Sheets.h"

namespace engine::ui {

COMPONENT(Canvas) {
    field("order", &Canvas::order);
    field("isInWorld", &Canvas::isInWorld);
    field("fullSizeDistance", &Canvas::fullSizeDistance).Range(0.01, 10000).Unit("m");
    field("worldScaleRange", &Canvas::worldScaleRange).Range(0, 100);
    field("givesWay", &Canvas::givesWay);
}

COMPONENT(Rect) {
    field("anchorMin", &Rect::anchorMin);
    field("anchorMax", &Rect::anchorMax);
    field("pivot", &Rect::pivot);
    field("position", &Rect::position);
    field("size", &Rect::size);
    field("maxSize", &Rect::maxSize);
    field("fitsWidth", &Rect::fitsWidth);
    field("fitsHeight", &Rect::fitsHeight);
    field("share", &Rect::share);
    field("floats", &Rect::floats);
    field("staysOnScreen", &Rect::staysOnScreen);
    field("opacity", &Rect::opacity).Range(0, 1);
    field("letsPointerThrough", &Rect::letsPointerThrough);
}

COMPONENT(Layout) {
    field("flow", &Layout::flow);
    field("gap", &Layout::gap);
    field("padding", &Layout::padding);
    field("along", &Layout::along);
    field("across", &Layout::across);
    field("columns", &Layout::columns);
}

COMPONENT(Mask) { field("corner", &Mask::corner); }

COMPONENT(Image) {
    field("color", &Image::color);
    field("corner", &Image::corner);
    field("ring", &Image::ring);
    field("model", &Image::model);
    field("texture", &Image::texture);
    field("icon", &Image::icon);
    field("hasShape", &Image::hasShape);
    field("iconSize", &Image::iconSize);
    field("covers", &Image::covers);
    field("fill", &Image::fill).Range(0, 1);
    field("fillWay", &Image::fillWay);
    field("isFace", &Image::isFace);
    field("hasRim", &Image::hasRim);
}

// Both stand here because unique_ptr needs the whole type Sheet to delete it.
Canvas::Canvas() : sheet_(std::make_unique<Sheet>()) {}
Canvas::~Canvas() = default;

float Canvas::PixelsPerUnit() const {
    const std::optional<CanvasView> view = ViewOf(*this);
    return view ? view->Scale : 0;
}

Vec2 Rect::LaidOutSize() const {
    const Node* node = LaidOut(Owner());
    return node ? node->Size : size;
}

Vec2 Rect::ScreenPoint() const {
    const Node* node = LaidOut(Owner());
    return node ? node->Place(node->Size * pivot) : Vec2(0);
}

// The result is not clamped: a point left of the element gives a negative x, one beyond its right
// side an x above 1.
Vec2 Rect::FractionAt(Vec2 screenPoint) const {
    const Node* node = LaidOut(Owner());
    return node ? node->Place.Back(screenPoint) / node->Size : Vec2(0);
}

// Undoes what PutByAnchors does, so that the pivot lands on the point. With a parent 800 wide,
// anchors 0.25 and 0.75 and pivot 0.5, the pivot rests at 400; a point at 500 in the parent gives
// position 100.
void Rect::MoveTo(Vec2 screenPoint) {
    const Node* parent = Owner().Parent() ? LaidOut(*Owner().Parent()) : nullptr;
    if (!parent) return;
    const Vec2 moved = parent->Place.Back(screenPoint) - glm::mix(anchorMin, anchorMax, pivot) * parent->Size;
    // A parent scaled to nothing has no way back from the screen. The sum is finite only if both
    // parts are, and otherwise the old position stays.
    if (std::isfinite(moved.x + moved.y)) position = moved;
}

void Rect::MoveBeside(const SceneObject& element) {
    // The gap is in canvas units and has to become pixels before it is added to a screen point.
    MoveTo(ScreenArea(element).High + Vec2(Theme::Current().smallGap * ScreenScale(), 0));
}

}  // namespace engine::ui
