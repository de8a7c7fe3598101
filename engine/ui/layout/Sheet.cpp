/*
 * Keeps the flat list of a canvas's elements in step with its object tree and answers which node
 * belongs to an object or lies under a point. Update reads the tree into found_, compares that
 * with the elements in nodes_, and only on a difference rebuilds nodes_, runs Arrange and then
 * PlaceOnScreen, and marks the painting as outdated. Quads paints later, on request. Both lists
 * hold a parent directly before its subtree, which placing, painting and the search from the front
 * rely on.
 */
#include "engine/ui/layout/Sheet.h"

#include "engine/ui/Controls.h"
#include "engine/ui/Panel.h"
#include "engine/ui/Theme.h"
#include "engine/ui/layout/Sheets.h"
#include "engine/ui/pointer/Pointers.h"

#include <glm/geometric.hpp>

#include <ranges>

namespace engine::ui {

namespace {

// The components of a thousand elements are told apart in every frame. For final types a comparison does that.
template <typename T>
T* Exactly(Component& component) {
    return &component.Type() == detail::DescribedType<T>::Info ? static_cast<T*>(&component) : nullptr;
}

// Leaves the part as it is when the type differs, so of several enabled components of one type the
// last one counts.
template <typename T>
bool Take(Component& component, const T*& part) {
    const T* wanted = Exactly<T>(component);
    if (wanted) part = wanted;
    return wanted;
}

template <typename T>
bool TakeChange(const T* part) {
    return part && const_cast<T*>(part)->TakeChange();
}

Mood MoodOf(const Control& control) {
    if (!control.interactable) return Mood::Disabled;
    return PointerMoodOf(control.Owner()) | (control.HasFocus() || control.looksFocused ? Mood::Focused : Mood::None);
}

// False when the object has only parts that need no further look.
bool TakePlainParts(Element& element) {
    bool hasOthers = false;
    for (Component* component : element.Object->Components()) {
        if (!component->Enabled()) continue;
        // The chain ends at the first type that fits; a component that fits none makes the caller
        // take the slower look.
        hasOthers |= !(Take(*component, element.Box) || Take(*component, element.Picture) || Take(*component, element.Words) ||
                       Take(*component, element.Flows) || Take(*component, element.Masks));
    }
    return hasOthers;
}

template <typename T>
T* Working(const SceneObject& object) {
    T* component = object.Get<T>();
    return component && component->Enabled() ? component : nullptr;
}

void TakeOtherParts(Element& element) {
    const SceneObject& object = *element.Object;
    // Comes before Read asks for changes and goes on to the children, so values that a widget sets
    // here still count in the same pass.
    if (Widget* widget = Working<Widget>(object)) widget->Present();
    if ((element.Works = Working<Control>(object))) element.Feels = MoodOf(*element.Works);
    if ((element.Scrolls = Working<ScrollView>(object))) element.ScrollPosition = element.Scrolls->Position();
    if (const Panel* panel = Working<Panel>(object)) {
        element.Fade = panel->Opacity();
        element.IsLeaving = panel->IsLeaving();
    }
}

bool IsInRoundClip(const QuadClip& clip, Vec2 point) {
    const Area box{{clip.RoundBounds.x, clip.RoundBounds.y}, {clip.RoundBounds.z, clip.RoundBounds.w}};
    const Area core = box.Grown(-clip.Radius);
    // A point is inside when it is no farther than the radius from the core. In a box of 0 to 100
    // with radius 10, (2, 50) is 8 away and inside, while (2, 2) is about 11.3 from (10, 10) and
    // outside.
    return glm::distance(point, glm::clamp(point, core.Low, core.High)) <= clip.Radius;
}

}  // namespace

const RectRules& Node::Rules() const {
    static const RectRules fillsItsParent;
    return Box ? *Box : fillsItsParent;
}

bool Node::TakesPointerAt(Vec2 point) const {
    if (IsThrough || !(Picture || Words || Scrolls) || !ClipArea().Contains(point)) return false;
    const Vec2 local = Place.Back(point);
    // Tested in the node's own units, so it holds for turned nodes. The track lies outside Size
    // and needs a test of its own.
    const bool isOnIt = Area{{0, 0}, Size}.Contains(local) || (Scrolls && ScrollBarOf(*this).Track.Contains(local));
    return isOnIt && IsInRoundClip(Clip, point);
}

bool Node::CoversScreen() const {
    const Area screen = WholeScreen();
    // The extra pixel forgives edges that fall just short of the screen's.
    return Picture && !IsThrough && screen.Within(Bounds.Grown(1)) == screen;
}

// The view must have Scrolls set.
ScrollBar ScrollBarOf(const Node& view) {
    if (view.Scrolls->Range() <= 0) return {};
    const Theme& theme = Theme::Current();
    const int axis = view.MainAxis();
    const float length = view.Size[axis];
    // The thumb's share of the track is the visible share of the content: a length of 200 with a
    // range of 200 gives 100. The inner min keeps the lower limit from exceeding the upper one in
    // very short views, which std::clamp requires.
    const float thumb =
        std::clamp(length * length / (length + view.Scrolls->Range()), std::min(theme.largeGap, length), length);
    // Position 0 puts the thumb at the bottom of a column or the right end of a row; 0.5 in the
    // example above gives 50.
    const float fromEnd = view.Scrolls->Position() * (length - thumb);
    const float middle = theme.gap / 2, half = theme.stroke;
    if (axis == 0) {
        const float right = length - fromEnd;
        return {{{0, -theme.gap}, {length, 0}}, {{right - thumb, -middle - half}, {right, -middle + half}}};
    }
    const float edge = view.Size.x;
    return {{{edge, 0}, {edge + theme.gap, length}},
            {{edge + middle - half, fromEnd}, {edge + middle + half, fromEnd + thumb}}};
}

void Sheet::Update(SceneObject& root, const CanvasView& view) {
    found_.clear();
    // Kept out of the condition below, since the walk must fill found_ in any case.
    const bool hasChanged = Read(root, -1);
    // Compares only the Element part of each node; sizes and places are results and do not count.
    if (!hasChanged && view == view_ && std::equal(found_.begin(), found_.end(), nodes_.begin(), nodes_.end())) return;
    view_ = view;
    nodes_.clear();
    // Each node starts with default values, so nothing of the previous layout carries over.
    for (const Element& element : found_) nodes_.push_back({element});
    Arrange(nodes_, view.Size);
    PlaceOnScreen(nodes_, view);
    isPainted_ = false;
}

// True when a value of a Watched component changed.
bool Sheet::Read(SceneObject& object, int parent) {
    Element element{.Object = &object, .Parent = parent};
    if (TakePlainParts(element)) {
        // A canvas inside this one is left out with all that lies below it.
        if (parent >= 0 && object.Get<Canvas>()) return false;
        TakeOtherParts(element);
    }
    if (parent >= 0) {  // the root's own place is one in the world
        element.Scale = Vec2(object.LocalScale());
        element.Turn = object.LocalRotation();
    }
    bool hasChanged = TakeChange(element.Box);
    // With |= each part is asked even after another has reported a change; || would skip the rest.
    hasChanged |= TakeChange(element.Flows);
    hasChanged |= TakeChange(element.Masks);
    hasChanged |= TakeChange(element.Picture);
    hasChanged |= TakeChange(element.Words);

    // An index rather than a reference, because reading the children can reallocate found_.
    const int index = static_cast<int>(found_.size());
    found_.push_back(element);
    for (int i = 0; i < object.ChildCount(); ++i) {
        if (SceneObject& child = *object.Children()[i]; child.IsActive()) hasChanged |= Read(child, index);
    }
    // For a root with children A and C, and B below A, the order is root, A, B, C: A ends at 3 and
    // the root at 4. A leaf ends at its own index plus one.
    found_[index].End = static_cast<int>(found_.size());
    return hasChanged;
}

const Node* Sheet::Find(const SceneObject& object) const {
    const auto node = std::ranges::find(nodes_, &object, &Node::Object);
    return node == nodes_.end() ? nullptr : &*node;
}

const Node* Sheet::NodeAt(Vec2 point) const {
    // From the front, so the topmost node that takes the pointer wins.
    for (const Node& node : std::views::reverse(nodes_)) {
        if (node.TakesPointerAt(point)) return &node;
    }
    return nullptr;
}

const QuadList& Sheet::Quads() {
    if (isPainted_ && !quads_.IsStale()) return quads_;
    quads_.Clear();
    Paint(nodes_, quads_);
    isPainted_ = true;
    return quads_;
}

}  // namespace engine::ui
