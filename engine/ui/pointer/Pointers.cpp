// Turns what the mouse and the fingers report into the events of Pointer.h.
#include "engine/ui/pointer/Pointers.h"

#include "engine/base/FramePoints.h"
#include "engine/base/Guarded.h"
#include "engine/input/Input.h"
#include "engine/ui/Controls.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/Theme.h"

#include <glm/geometric.hpp>

namespace engine::ui {

namespace {

constexpr float DragThreshold = 6;  // pixels
constexpr float WheelNotch = 1.5f;  // controls

struct Hover {
    int Id = 0;
    std::vector<Ref<SceneObject>> Entered;  // the element under the pointer, and those above it
};

// One finger, or one button of the mouse, while it is down.
struct Press {
    Pointer Last;
    Ref<SceneObject> Pressed, ToDrag;
    bool IsDragging = false, IsNew = true;  // it began in this frame
};

struct Pointers {
    std::vector<Hover> Hovers;
    std::vector<Press> Presses;
    std::vector<int> Taps;  // pointers that pressed an element and let it go in this frame
};
PerPeer<Pointers> pointers;

// The parent, unless the object is the root of a canvas.
SceneObject* Above(const SceneObject& object) { return object.Get<Canvas>() ? nullptr : object.Parent(); }

template <typename Listener>
bool Listens(Listener* listener) {
    return dynamic_cast<Component*>(listener)->IsActiveAndEnabled();
}

template <typename Listener, typename Condition>
bool HasListener(const SceneObject& object, const Condition& wants) {
    return std::ranges::any_of(object.GetAll<Listener>(),
                               [&](Listener* listener) { return Listens(listener) && wants(*listener); });
}

template <typename Listener, typename Condition>
SceneObject* NearestWith(SceneObject* object, const Condition& wants) {
    while (object && !HasListener<Listener>(*object, wants)) object = Above(*object);
    return object;
}

template <typename Listener>
SceneObject* NearestWith(SceneObject* object) {
    return NearestWith<Listener>(object, [](const Listener&) { return true; });
}

template <typename Listener>
void Tell(const Ref<SceneObject>& object, void (Listener::*hook)(const Pointer&), const Pointer& pointer) {
    if (!object) return;
    const std::string name = object->Name() + ": a pointer event";
    for (Listener* listener : object->GetAll<Listener>()) {
        if (Listens(listener)) RunGuarded(name, [&] { (listener->*hook)(pointer); });
    }
}

bool Contains(std::span<const Ref<SceneObject>> objects, const SceneObject* object) {
    return std::ranges::find(objects, object, &Ref<SceneObject>::Get) != objects.end();
}

void HoverOver(const Pointer& pointer) {
    std::vector<Hover>& hovers = pointers->Hovers;
    std::vector<Ref<SceneObject>> before, now;
    if (const auto known = std::ranges::find(hovers, pointer.Id, &Hover::Id); known != hovers.end()) {
        before = std::move(known->Entered);
        hovers.erase(known);
    }
    for (SceneObject* object = pointer.Over.Get(); object; object = Above(*object)) now.emplace_back(object);
    if (!now.empty()) hovers.push_back({pointer.Id, now});

    for (const Ref<SceneObject>& object : before) {
        if (!Contains(now, object.Get())) Tell(object, &HoverListener::OnPointerExit, pointer);
    }
    for (const Ref<SceneObject>& object : now) {
        if (!Contains(before, object.Get())) Tell(object, &HoverListener::OnPointerEnter, pointer);
    }
}

// The press as it is at the pointer's new place.
Pointer Moved(const Press& press, const Pointer& to) {
    Pointer pointer = press.Last;
    pointer.Motion = to.Position - pointer.Position;
    pointer.Position = to.Position;
    pointer.Over = to.Over;
    return pointer;
}

void Drag(Press& press, const Pointer& to) {
    Pointer pointer = Moved(press, to);
    if (!press.ToDrag || pointer.Motion == Vec2(0)) return;
    if (!press.IsDragging) {
        const bool isEager = HasListener<DragListener>(*press.ToDrag, std::not_fn(&DragListener::HasDragThreshold));
        if (!isEager && glm::length(pointer.Motion) < DragThreshold) return;
        press.IsDragging = true;
        pointer.Dragged = press.ToDrag;
        Tell(press.ToDrag, &DragListener::OnBeginDrag, pointer);
    }
    press.Last = pointer;
    Tell(press.ToDrag, &DragListener::OnDrag, pointer);
}

// A press that was cancelled neither clicks nor drops.
void Release(const Pointer& at, bool isMeant) {
    std::vector<Press>& presses = pointers->Presses;
    const auto found = std::ranges::find_if(
        presses, [&](const Press& press) { return press.Last.Id == at.Id && press.Last.Button == at.Button; });
    if (found == presses.end()) return;
    const Press press = *found;
    presses.erase(found);
    if (press.IsNew) pointers->Taps.push_back(press.Last.Id);

    Pointer pointer = Moved(press, at);
    pointer.IsCancelled = !isMeant;
    const bool clicks = isMeant && !press.IsDragging && press.Pressed == NearestWith<PressListener>(pointer.Over.Get());
    Tell(press.Pressed, &PressListener::OnPointerUp, pointer);
    if (clicks) Tell(press.Pressed, &PressListener::OnClick, pointer);
    if (!press.IsDragging) return;
    if (isMeant && press.ToDrag) Tell(NearestWith<DropListener>(pointer.Over.Get()), &DropListener::OnDrop, pointer);
    Tell(press.ToDrag, &DragListener::OnEndDrag, pointer);
}

void EndFocusOutside(const SceneObject* pressed) {
    Control* focused = Control::Focused();
    if (!focused) return;
    const bool isInside = pressed && (pressed == &focused->Owner() || pressed->IsBelow(focused->Owner()));
    if (!isInside) focused->Unfocus();
}

void PressDown(Pointer pointer) {
    Release(pointer, /*isMeant=*/false);  // in case its last press was never ended
    pointer.PressedAt = pointer.Position;
    SceneObject* over = pointer.Over.Get();
    EndFocusOutside(over);
    if (!over) return;
    const Press press{
        .Last = pointer,
        .Pressed = NearestWith<PressListener>(over),
        .ToDrag = NearestWith<DragListener>(over, [&](const DragListener& listener) { return listener.TakesDrag(pointer); })};
    pointers->Presses.push_back(press);
    Tell(press.Pressed, &PressListener::OnPointerDown, pointer);
}

void Handle(const PointerReport& report) {
    using Kind = PointerReport::Kind;
    Pointer pointer{
        .Id = report.Pointer, .Button = report.Button, .Position = report.Position, .Over = ElementAt(report.Position)};
    HoverOver(pointer);
    for (Press& press : pointers->Presses) {
        if (press.Last.Id == pointer.Id && report.What != Kind::Cancel) Drag(press, pointer);
    }
    if (report.What == Kind::Move) return;
    if (report.What == Kind::Down) return PressDown(pointer);
    Release(pointer, /*isMeant=*/report.What == Kind::Up);
    pointer.Over = nullptr;
    if (pointer.Id != PointerReport::Mouse) HoverOver(pointer);  // a lifted finger is gone
}

// A mouse reports far more often than there are frames.
bool IsOvertaken(std::span<const PointerReport> reports, size_t index) {
    const auto isMove = [&](size_t at) { return at < reports.size() && reports[at].What == PointerReport::Kind::Move; };
    return isMove(index) && isMove(index + 1) && reports[index + 1].Pointer == reports[index].Pointer;
}

void TurnWheel(SceneObject* over, float notches) {
    if (SceneObject* view = NearestWith<ScrollView>(over, [](const ScrollView& scroll) { return scroll.Range() > 0; })) {
        view->Get<ScrollView>()->ScrollBy(-notches * WheelNotch * Theme::Current().controlHeight);
    }
}

// Elements come, go and move under a mouse that rests, too.
void FollowMouse(const Input& input) {
    const std::optional<Vec2> position = input.CursorLocked ? std::nullopt : input.MousePosition();
    Pointer mouse{.Id = PointerReport::Mouse, .Position = position.value_or(Vec2(0))};
    if (position) mouse.Over = ElementAt(*position);
    HoverOver(mouse);
    if (input.Wheel() != 0) TurnWheel(mouse.Over.Get(), input.Wheel());
    if (!input.CursorLocked) return;
    for (const MouseButton button : {MouseButton::Left, MouseButton::Right, MouseButton::Middle}) {
        mouse.Button = button;
        Release(mouse, /*isMeant=*/false);
    }
}

void HandlePointers() {
    pointers->Taps.clear();
    for (Press& press : pointers->Presses) press.IsNew = false;
    const Input& input = Input::Current();
    // Listeners may press buttons of the input themselves.
    const std::vector reports(input.PointerReports().begin(), input.PointerReports().end());
    for (size_t i = 0; i < reports.size(); ++i) {
        if (!IsOvertaken(reports, i)) Handle(reports[i]);
    }
    FollowMouse(input);
}
AT_FRAME_POINT(Begin, 10, HandlePointers);

}  // namespace

static bool IsPressing(int pointer) {
    return std::ranges::any_of(pointers->Presses, [&](const Press& press) { return press.Last.Id == pointer; }) ||
           std::ranges::find(pointers->Taps, pointer) != pointers->Taps.end();
}

bool IsMousePressingElement() { return IsPressing(PointerReport::Mouse); }

bool IsFingerPressingElement(int finger) { return IsPressing(finger); }

Mood PointerMoodOf(const SceneObject& object) {
    const Pointers& all = *pointers;
    const bool isHovered =
        std::ranges::any_of(all.Hovers, [&](const Hover& hover) { return Contains(hover.Entered, &object); });
    const bool isPressed = std::ranges::any_of(all.Presses, [&](const Press& press) {
        const bool isHeld = press.IsDragging ? press.ToDrag == &object : isHovered;
        return isHeld && press.Pressed == &object && press.Last.Button == MouseButton::Left;
    });
    return (isHovered ? Mood::Hovered : Mood::None) | (isPressed ? Mood::Pressed : Mood::None);
}

}  // namespace engine::ui
