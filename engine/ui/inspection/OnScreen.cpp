/*
 * Answers questions about the interface as it lies on the screen: which element a text or name
 * means, what area it has, what is on top at a point and which texts are in sight. The answers
 * come from the nodes in the sheets of the laid out canvases. These canvases run from back to
 * front, so a search for the topmost goes through them in reverse. ScreenArea and ElementAt carry
 * much of the rest, such as the reasons why an element cannot be clicked.
 */
#include "engine/ui/OnScreen.h"

#include "engine/input/Input.h"
#include "engine/ui/Controls.h"
#include "engine/ui/OneFrame.h"
#include "engine/ui/Panel.h"
#include "engine/ui/blocks/Parts.h"
#include "engine/ui/inspection/Names.h"
#include "engine/ui/layout/Sheets.h"

#include <ranges>

namespace engine::ui {

namespace {

// The control that a label lies in or captions, or else the label itself. A row's text field goes before its other controls.
SceneObject& MeantBy(const Label& label) {
    SceneObject& object = label.Owner();
    // A caption lies beside its control, not in it, so the search upwards below would miss that
    // control.
    if (const FormRow* row = object.GetInParents<FormRow>(); row && row->caption == &label) {
        if (const Control* field = row->Owner().GetInChildren<TextField>()) return field->Owner();
        if (const Control* control = row->Owner().GetInChildren<Control>()) return control->Owner();
    }
    const Control* control = object.GetInParents<Control>();
    return control ? control->Owner() : object;
}

bool IsWithin(const SceneObject& object, const SceneObject& element) { return &object == &element || object.IsBelow(element); }

// The element of another canvas that lies over this one's place, or over that of the view which it is scrolled out of.
bool IsBehindAnotherCanvas(const SceneObject& element) {
    const SceneObject* shown = &element;
    while (shown && ScreenArea(*shown).IsEmpty()) shown = shown->Parent();
    // One point decides, the centre; an element covered just at its edge does not count as behind.
    const SceneObject* top = shown ? ElementAt(ScreenArea(*shown).Center()) : nullptr;
    return top && top->GetInParents<Canvas>() != element.GetInParents<Canvas>();
}

bool HidesAllBehindIt(const Canvas* canvas) {
    // Full opacity is needed, so a page that is still fading in leaves the canvases behind it in
    // sight.
    return std::ranges::any_of(canvas->GetSheet().Nodes(),
                               [](const Node& node) { return node.Opacity >= 1 && node.Object->Get<ShowsBackdrop>(); });
}

struct InSight {
    std::vector<Canvas*> Canvases;
    std::vector<std::string> OneFrameTexts;
};
InSight WhatIsInSight() {
    std::vector<Canvas*> canvases = LaidOutCanvases();
    const auto page = std::ranges::find_if(std::views::reverse(canvases), HidesAllBehindIt);
    if (page == canvases.rend()) return {canvases, OneFrameTexts()};
    // base() points one past the page found, hence the step back. Of four canvases with the page
    // third, the first two go and the page stays. One-frame texts are left out as well in this
    // case.
    canvases.erase(canvases.begin(), std::prev(page.base()));
    return {canvases};
}

}  // namespace

std::string NameFor(const SceneObject& element) {
    const Label* label = element.Get<Label>();
    if (const Button* button = element.Get<Button>(); button && button->label) label = button->label.Get();
    return label && !label->text.empty() ? label->PlainText() : element.Name();
}

// Wants the whole name or the whole text, without colour marks. A match by text may give the
// control that the label belongs to instead of the label.
SceneObject* FindElement(std::string_view textOrName) {
    std::vector<SceneObject*> found;
    for (const Canvas* canvas : LaidOutCanvases()) {
        for (const Node& node : canvas->GetSheet().Nodes()) {
            if (node.Object->Name() == textOrName) found.push_back(node.Object);
            else if (node.Words && node.Words->PlainText() == textOrName) found.push_back(&MeantBy(*node.Words));
        }
    }
    if (found.size() <= 1) return found.empty() ? nullptr : found.front();
    // Compares in this order: not behind another canvas, being a control, having a visible area.
    // max keeps the first of equals, so the reversed list makes the last one found win.
    return std::ranges::max(std::views::reverse(found), {}, [](const SceneObject* element) {
        return std::tuple(!IsBehindAnotherCanvas(*element), element->Get<Control>() != nullptr,
                          !ScreenArea(*element).IsEmpty());
    });
}

void ScrollIntoView(const SceneObject& element) {
    // Goes from the inside out, so that views within views scroll, too.
    for (const SceneObject* above = element.Parent(); above; above = above->Parent()) {
        ScrollView* scroll = above->Get<ScrollView>();
        const Canvas* canvas = scroll ? LaidOutCanvasOf(element) : nullptr;
        const Node* view = canvas ? canvas->GetSheet().Find(*above) : nullptr;
        if (!view) continue;
        const Area bounds = canvas->GetSheet().Find(element)->Bounds;
        // In the view's own coordinates, its size and the amount to scroll have the same unit,
        // whatever the scale.
        const Vec2 low = view->Place.Back(bounds.Low), high = view->Place.Back(bounds.High);
        const bool isRow = view->MainAxis() == 0;
        const float beforeStart = isRow ? -low.x : high.y - view->Size.y, beyondEnd = isRow ? high.x - view->Size.x : -low.y;
        // In a column 100 high, an element from -30 to 10 lies 30 beyond the end and scrolls by
        // 30. One from 90 to 120 lies 20 before the start and scrolls by -20. For one larger than
        // the view the start wins: from -50 to 90 it scrolls by 10, not 50.
        scroll->ScrollBy(std::min(std::max(beyondEnd, 0.0f), -beforeStart));
    }
}

Area ScreenArea(const SceneObject& element) {
    const Node* node = LaidOut(element);
    const Area area = node ? node->Visible().Within(WholeScreen()) : Area();
    // Whatever is off the screen gives the same blank area, so no leftover coordinates reach the
    // callers.
    return area.IsEmpty() ? Area() : area;
}

SceneObject* ElementAt(Vec2 point) {
    const std::vector<Canvas*> canvases = LaidOutCanvases();
    for (const Canvas* canvas : std::views::reverse(canvases)) {
        if (const Node* node = canvas->GetSheet().NodeAt(point)) return node->Object;
    }
    return nullptr;
}

bool IsPointerOverElement() {
    const Input& input = Input::Current();
    // A locked cursor points at nothing, but fingers count all the same.
    if (!input.CursorLocked && input.MousePosition() && ElementAt(*input.MousePosition())) return true;
    return std::ranges::any_of(input.Fingers(), [](const Finger& finger) { return ElementAt(finger.Position) != nullptr; });
}

// An empty answer means that a click at the centre would arrive. The checks run from the plainest
// reason to the most particular, and the first that applies is given.
std::string WhyNotClickable(const SceneObject& element) {
    const Area area = ScreenArea(element);
    if (area.IsEmpty()) return "is not on the screen";
    if (const Control* control = element.GetInParents<Control>(); control && !control->interactable) return "is disabled";
    const SceneObject* top = ElementAt(area.Center());
    if (!top) return "lets the pointer through";
    // The topmost object may be a part of the element, but a part on a canvas of its own counts as
    // a cover.
    const bool isReached = IsWithin(*top, element) && top->GetInParents<Canvas>() == element.GetInParents<Canvas>();
    return isReached ? "" : fmt::format("is covered by \"{}\"", NameFor(*top));
}

// Tells whether the element lies over a working control of another canvas. Its own canvas and
// those in the world do not count.
bool CoversControl(const SceneObject& element) {
    const Area area = ScreenArea(element);
    const Canvas* const own = element.GetInParents<Canvas>();
    bool covers = false;
    for (const Canvas* canvas : LaidOutCanvases()) {
        if (canvas == own || canvas->isInWorld) continue;
        for (const Node& node : canvas->GetSheet().Nodes()) {
            // What covers the screen hides the controls found so far, so they no longer matter.
            if (node.CoversScreen()) covers = false;
            else if (node.Works && !node.IsThrough) covers |= !node.Visible().Within(area).IsEmpty();
        }
    }
    return covers;
}

// Does not look at the places of the nodes, so a text that is scrolled out of its view is listed,
// too.
std::vector<std::string> TextsOnScreen() {
    const InSight seen = WhatIsInSight();
    std::vector<std::string> texts = seen.OneFrameTexts;
    for (const Canvas* canvas : seen.Canvases) {
        for (const Node& node : canvas->GetSheet().Nodes()) {
            if (node.Words && !node.Words->text.empty()) texts.push_back(node.Words->PlainText());
        }
    }
    return texts;
}

// Unlike FindElement, this accepts a part of a text; a name still has to match as a whole.
bool IsOnScreen(std::string_view textOrName) {
    const auto isMeant = [&](const Node& node) {
        return node.Object->Name() == textOrName ||
               (node.Words && node.Words->PlainText().find(textOrName) != std::string::npos);
    };
    const InSight seen = WhatIsInSight();
    return std::ranges::any_of(
               seen.Canvases, [&](const Canvas* canvas) { return std::ranges::any_of(canvas->GetSheet().Nodes(), isMeant); }) ||
           std::ranges::any_of(seen.OneFrameTexts,
                               [&](const std::string& text) { return text.find(textOrName) != std::string::npos; });
}

bool IsFading() {
    // Toast is a Panel, so the cast holds for both lists.
    const auto isFading = [](const Component* panel) { return static_cast<const Panel*>(panel)->IsFading(); };
    return std::ranges::any_of(*TypeInfo::Of<Panel>().Living, isFading) ||
           std::ranges::any_of(*TypeInfo::Of<Toast>().Living, isFading);
}

}  // namespace engine::ui
