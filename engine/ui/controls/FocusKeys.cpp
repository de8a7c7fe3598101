#include "engine/ui/FocusKeys.h"

#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Controls.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/blocks/Parts.h"
#include "engine/ui/layout/Sheets.h"
#include "engine/ui/pointer/Pointers.h"

#include <glm/geometric.hpp>

namespace engine::ui {

COMPONENT(FocusKeys) {
    field("isInPlay", &FocusKeys::isInPlay).Help("Only the pad moves the focus, and only among what lies below");
    field("isQuestion", &FocusKeys::isQuestion).Help("In play, the arrow keys move it, too, and Return answers");
}

struct Reachable {
    Control* Works;
    Area Place;      // in pixels, also when it is scrolled out of view
    Area WithWords;  // its place with the caption before it
    bool IsInView;
};

namespace {

constexpr std::pair<Key, Vec2> Arrows[] = {{Key::Up, {0, 1}}, {Key::Down, {0, -1}}, {Key::Left, {-1, 0}}, {Key::Right, {1, 0}}};
constexpr PadButton Cross[] = {PadButton::Up, PadButton::Down, PadButton::Left, PadButton::Right};

Area PlaceWithWords(const Sheet& sheet, const Node& control) {
    const SceneObject* row = control.Works->Owner().Parent();
    const Node* node = row && row->Get<FormRow>() ? sheet.Find(*row) : nullptr;
    return node ? node->Bounds : control.Bounds;
}

std::vector<Reachable> ReachableControls() {
    std::vector<Reachable> found;
    for (const Canvas* canvas : LaidOutCanvases()) {
        const Sheet& sheet = canvas->GetSheet();
        for (const Node& node : sheet.Nodes()) {
            if (node.CoversScreen()) found.clear();
            else if (node.Works && node.Works->interactable && !node.IsThrough)
                found.push_back({node.Works, node.Bounds, PlaceWithWords(sheet, node), !node.Visible().IsEmpty()});
        }
    }
    return found;
}

// Without what lies around them, like a bar with tabs.
std::vector<Reachable> OnPages(std::vector<Reachable> controls) {
    std::erase_if(controls, [](const Reachable& one) { return !one.Works->Owner().GetInParents<FocusKeys>(); });
    return controls;
}

bool IsWaitingPage(const Control& control) {
    const FocusKeys* page = control.Owner().GetInParents<FocusKeys>();
    return page && std::ranges::any_of(page->Owner().GetAllInChildren<Notice>(), [](const Notice* notice) {
               return notice->spinner && notice->spinner->IsActiveInHierarchy();
           });
}

// Where nothing has the focus yet: the page's entry, or else what lies nearest to the middle of the screen. Who presses once
// too often doesn't leave by that: where a page only waits, nothing has the focus.
Control* FirstOf(std::vector<Reachable> controls) {
    const auto entry = std::ranges::find_if(controls, [](const Reachable& one) { return one.Works->isEntry; });
    if (entry != controls.end()) return entry->Works;
    if (controls.size() > 1 || (!controls.empty() && IsWaitingPage(*controls.front().Works)))
        std::erase_if(controls, [](const Reachable& one) { return one.Works->leadsOut; });
    const auto nearest = std::ranges::min_element(
        controls, {}, [](const Reachable& one) { return glm::distance(one.Place.Center(), WholeScreen().Center()); });
    return nearest == controls.end() ? nullptr : nearest->Works;
}

Control* MainOf(std::span<const Reachable> controls) {
    const auto main = std::ranges::find_if(controls, [](const Reachable& one) {
        const auto* button = dynamic_cast<const Button*>(one.Works);
        return button && button->isMain;
    });
    return main == controls.end() ? nullptr : main->Works;
}

Control* AnswerOf(const std::vector<Reachable>& controls) {
    const auto marked = std::ranges::find_if(
        controls, [](const Reachable& one) { return HasAny(PointerMoodOf(one.Works->Owner()), Mood::Hovered); });
    return marked == controls.end() ? FirstOf(controls) : marked->Works;
}

bool IsEmpty(const TextField* field) { return field->Text().empty(); }

TextField* FirstEmptyField(std::span<const Reachable> controls) {
    for (const Reachable& one : controls) {
        auto* field = dynamic_cast<TextField*>(one.Works);
        if (field && IsEmpty(field)) return field;
    }
    return nullptr;
}

// A form begins with what is still empty.
Control* BeginningOf(const std::vector<Reachable>& controls) {
    const auto entry = std::ranges::find_if(controls, [](const Reachable& one) { return one.Works->isEntry; });
    if (entry != controls.end()) return entry->Works;
    if (TextField* empty = FirstEmptyField(controls)) return empty;
    Control* main = MainOf(controls);
    return main ? main : FirstOf(controls);
}

void StepTab(int by, const std::vector<Reachable>& controls) {
    std::vector<Button*> tabs;
    for (const Reachable& one : controls) {
        Button* button = dynamic_cast<Button*>(one.Works);
        if (button && button->isTab) tabs.push_back(button);
    }
    const auto open = std::ranges::find(tabs, true, &Button::isChosen);
    const auto next = open - tabs.begin() + by;
    if (open == tabs.end() || next < 0 || next >= std::ssize(tabs)) return;
    tabs[static_cast<size_t>(next)]->Focus();
    tabs[static_cast<size_t>(next)]->OnKey({.Pressed = Key::Return});
}

// A wide control above a button reaches beyond both of its sides, and is not beside it.
bool LiesAhead(const Reachable& from, const Reachable& to, Vec2 way) {
    const int axis = way.x != 0 ? 0 : 1;
    const Vec2 middle = from.Place.Center();
    const float nearEdge = way[axis] > 0 ? to.Place.Low[axis] : to.Place.High[axis];
    return (to.Place.Center()[axis] - middle[axis]) * way[axis] > 1 && (nearEdge - middle[axis]) * way[axis] > 0;
}

// How far it is off to the side. A value stands far to the right of its caption, and yet right below a tab.
float GapBeside(const Reachable& from, const Reachable& to, Vec2 way) {
    const int side = way.x != 0 ? 1 : 0;
    const Area &a = from.WithWords, &b = to.WithWords;
    return std::max({0.0f, b.Low[side] - a.High[side], a.Low[side] - b.High[side]});
}

bool ScrollsWith(const Control& from, const Control& to) {
    for (const SceneObject* object = &to.Owner(); object;) {
        const ScrollView* view = object->GetInParents<ScrollView>();
        if (!view) return false;
        if (from.Owner().IsBelow(view->Owner())) return true;
        object = view->Owner().Parent();
    }
    return false;
}

// What lies straight ahead comes first, so a column leads to what stands below it, and a row along itself. Before that, a list
// that scrolls is gone through to its end; others are entered where they show.
const Reachable* NearestFrom(const Reachable& from, std::span<const Reachable> controls, Vec2 way) {
    constexpr float SideCost = 3;
    const int axis = way.x != 0 ? 0 : 1, side = 1 - axis;
    const ScrollView* list = from.Works->Owner().GetInParents<ScrollView>();
    const Reachable* nearest = nullptr;
    std::tuple least{true, true, INFINITY};
    for (const Reachable& to : controls) {
        if (!LiesAhead(from, to, way) || !(to.IsInView || ScrollsWith(*from.Works, *to.Works))) continue;
        const float beside = GapBeside(from, to, way);
        const Vec2 moved = glm::abs(to.Place.Center() - from.Place.Center());
        const bool leavesList = !list || !to.Works->Owner().IsBelow(list->Owner());
        const std::tuple cost{beside > 0, leavesList, moved[axis] + SideCost * beside + moved[side] / 10};
        if (cost < least) least = cost, nearest = &to;
    }
    return nearest;
}

// Whoever comes to a list or to tabs finds what is chosen there, in a footer the main button, and in a form's row its first
// control. So passing by chooses nothing else.
Control* EntryBeside(const Reachable& next, const Reachable& from, std::span<const Reachable> controls, Vec2 way) {
    const SceneObject* group = next.Works->Owner().Parent();
    if (!group || from.Works->Owner().IsBelow(*group)) return next.Works;
    const Frame* frame = group->GetInParents<Frame>();
    const bool isFooter = frame && frame->footer == group, isFormRow = group->Get<FormRow>();
    for (const Reachable& one : controls) {
        if (one.Works->Owner().Parent() != group || !LiesAhead(from, one, way)) continue;
        const auto* button = dynamic_cast<const Button*>(one.Works);
        const bool isOpenTab = button && button->isTab && button->isChosen;
        if (isFormRow || isOpenTab || one.Works->isEntry || (isFooter && button && button->isMain)) return one.Works;
    }
    return next.Works;
}

Control* NextFrom(const Reachable& from, std::span<const Reachable> controls, Vec2 way) {
    const Reachable* next = NearestFrom(from, controls, way);
    return next ? EntryBeside(*next, from, controls, way) : nullptr;
}

float ValueOf(const Control& control) {
    if (const auto* slider = dynamic_cast<const Slider*>(&control)) return slider->Value();
    if (const auto* dropdown = dynamic_cast<const Dropdown*>(&control)) return static_cast<float>(dropdown->Value());
    const auto* toggle = dynamic_cast<const Toggle*>(&control);
    return toggle && toggle->IsOn() ? 1.0f : 0.0f;
}

void MoveFocus(Vec2 way, std::span<const Reachable> controls) {
    const auto from = std::ranges::find(controls, Control::Focused(), &Reachable::Works);
    Control* next = from == controls.end() ? FirstOf(OnPages({controls.begin(), controls.end()})) : nullptr;
    if (!next) next = from == controls.end() ? FirstOf({controls.begin(), controls.end()}) : NextFrom(*from, controls, way);
    if (!next) return;
    ScrollIntoView(next->Owner());
    next->Focus();
}

// A pad has no Tab: past the end of the values it gets to what else stands in the row, like a slider's number.
void ChangeByPad(Key key, Vec2 way, std::vector<Reachable> controls) {
    const Ref<Control> focused = Control::Focused();
    const float before = ValueOf(*focused);
    const bool isOpenList = focused->UsesArrow(Key::Up);
    focused->OnKey({.Pressed = key});
    if (isOpenList || !focused || !focused->HasFocus() || ValueOf(*focused) != before) return;
    const SceneObject* row = focused->Owner().Parent();
    std::erase_if(controls, [&](const Reachable& one) { return one.Works->Owner().Parent() != row; });
    MoveFocus(way, controls);
}

}  // namespace

// One moves the focus for all that show, and a dialog's before that of something in play.
bool FocusKeys::IsActing() const {
    const std::vector<FocusKeys*> all = GetStage().FindAll<FocusKeys>();
    const auto first = std::ranges::find(all, false, &FocusKeys::isInPlay);
    return (first == all.end() ? all.front() : *first) == this;
}

std::vector<Reachable> FocusKeys::Controls() const {
    std::vector<Reachable> controls = ReachableControls();
    if (isInPlay) std::erase_if(controls, [this](const Reachable& one) { return !one.Works->Owner().IsBelow(Owner()); });
    return controls;
}

// A stick that stays tilted goes on, first after a while and then faster.
std::optional<Vec2> FocusKeys::TiltedWay() {
    constexpr float Tilted = 0.6f, FirstWait = 0.4f, NextWait = 0.15f;
    const Vec2 stick = Input::Current().Stick(PadStick::Left);
    if (std::max(std::abs(stick.x), std::abs(stick.y)) < Tilted) {
        untilRepeat_ = -1;
        return std::nullopt;
    }
    const bool isNew = untilRepeat_ < 0;
    untilRepeat_ -= isNew ? 0 : GetStage().Time.Now().UnscaledDelta;
    if (!isNew && untilRepeat_ > 0) return std::nullopt;
    untilRepeat_ = isNew ? FirstWait : NextWait;
    return std::abs(stick.x) > std::abs(stick.y) ? Vec2(std::copysign(1.0f, stick.x), 0)
                                                 : Vec2(0, std::copysign(1.0f, stick.y));
}

// What lies around a page, like a bar with tabs, waits until the player goes there. A list may fill, and a button may begin to
// work, after the page has opened.
void FocusKeys::BeginSomewhere() {
    Control* focused = Control::Focused();
    if (focused && focused != beginning_) return void(beginning_ = nullptr);
    if (!focused && Control::TookEscape() && last_) return last_->Focus();  // it has only closed its list
    const std::vector<Reachable> controls = OnPages(Controls());
    Control* first = BeginningOf(controls);
    if (!first || first == focused) return;
    first->Focus();
    beginning_ = first;
}

// Not to a pad, for which it would open letters on the screen.
void FocusKeys::OfferField() {
    isOpening_ = std::ranges::any_of(Owner().GetAllInChildren<TextField>(), IsEmpty);
    if (!isOpening_) return;  // no layout is needed, which would load fonts on a server
    std::vector<Reachable> controls = ReachableControls();
    std::erase_if(controls, [this](const Reachable& one) { return !one.Works->Owner().IsBelow(Owner()); });
    if (controls.empty()) return;  // it is not laid out yet, or lies behind a dialog
    isOpening_ = false;
    const bool hasEntry = std::ranges::any_of(controls, [](const Reachable& one) { return one.Works->isEntry; });
    if (hasEntry || Control::Focused() || Input::Current().IsPadInHand()) return;
    if (TextField* field = FirstEmptyField(controls)) field->Offer();
}

void FocusKeys::OnFrame() {
    if (isOpening_ && !isInPlay) OfferField();
    if (!IsActing()) return;
    Input& input = Input::Current();
    input.NoteMenu();
    const auto press = [](Key key) {
        if (Control* focused = Control::Focused()) focused->OnKey({.Pressed = key});
    };
    const auto isTyped = [&](Key key) {
        return std::ranges::find(input.Keystrokes(), key, &Keystroke::Pressed) != input.Keystrokes().end();
    };
    const std::optional<Vec2> tilted = isInPlay ? std::nullopt : TiltedWay();
    for (size_t i = 0; i < std::size(Arrows); ++i) {
        const auto& [key, way] = Arrows[i];
        const bool isByPad = input.WasPressed(Cross[i]) || tilted == way;
        if ((!isTyped(key) || (isInPlay && !isQuestion)) && !isByPad) continue;
        const Control* focused = Control::Focused();
        if (!focused || !focused->UsesArrow(key)) MoveFocus(way, Controls());
        else if (isByPad) ChangeByPad(key, way, Controls());  // a key has reached it already
    }
    const bool isPadPressed = input.WasPressed(PadButton::South);
    TextField* field = dynamic_cast<TextField*>(Control::Focused());
    const bool isOffered = field && field->IsOffered();
    if (field && isPadPressed) {
        field->TypeByPad();
    } else if (Control::Focused() && isPadPressed) {
        press(Key::Return);
    } else if (isPadPressed || (isTyped(Key::Return) && (!last_ || isOffered))) {  // another one has seen the key
        const std::vector<Reachable> controls = Controls();
        if (Control* main = isQuestion ? AnswerOf(controls) : MainOf(controls)) main->OnKey({.Pressed = Key::Return});
    }
    if (!isInPlay && input.WasPressed(PadButton::LeftShoulder)) StepTab(-1, OnPages(Controls()));
    if (!isInPlay && input.WasPressed(PadButton::RightShoulder)) StepTab(1, OnPages(Controls()));
    if (input.IsPadInHand()) BeginSomewhere();
    last_ = Control::Focused();
}

}  // namespace engine::ui
