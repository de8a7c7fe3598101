/*
 * Creates the objects that blocks consist of, and holds the small widgets that keep some of them
 * up to date. The functions build on each other: AddRect makes a child with a Rect, AddFitting and
 * AddFixed settle its size, AddGroup adds a layout and AddScrollView scrolling. Shapes and labels
 * then go on top.
 */
#include "engine/ui/blocks/Parts.h"

#include "engine/render/Backdrop.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine::ui {

SceneObject& AddCanvas(SceneObject& parent, std::string name, int order) {
    SceneObject& object = parent.GetStage().Create(std::move(name), &parent);
    object.Add<Canvas>().order = order;
    return object;
}

Rect& AddRect(SceneObject& parent, std::string name) { return parent.GetStage().Create(std::move(name), &parent).Add<Rect>(); }

Rect& AddFitting(SceneObject& parent, std::string name) {
    Rect& rect = AddRect(parent, std::move(name));
    rect.fitsWidth = rect.fitsHeight = true;
    return rect;
}

Rect& AddFixed(SceneObject& parent, std::string name, Vec2 size) {
    Rect& rect = AddRect(parent, std::move(name));
    rect.Anchor({0.5f, 0.5f});
    rect.size = size;
    return rect;
}

SceneObject& AddGroup(SceneObject& parent, std::string name, const Arrangement& arrangement) {
    SceneObject& object = AddFitting(parent, std::move(name)).Owner();
    // Layout has the arrangement as a base. The cast assigns that part alone and leaves the rest
    // of the new layout as it is.
    static_cast<Arrangement&>(object.Add<Layout>()) = arrangement;
    return object;
}

SceneObject& AddScrollView(SceneObject& parent, std::string name, const Arrangement& arrangement) {
    SceneObject& object = AddGroup(parent, std::move(name), arrangement);
    object.Add<ScrollView>();
    object.Get<Rect>()->share = {1, 1};
    return object;
}

Arrangement InRow(float padding) {
    return {.flow = Flow::Row, .gap = Theme::Current().smallGap, .padding = {padding, 0}, .across = Align::Center};
}

Image& AddShape(SceneObject& object, const Color& color) {
    Image& image = object.Add<Image>();
    image.color = color;
    image.corner = Theme::Current().corner;
    return image;
}

Image& AddPill(SceneObject& object, const Color& color) {
    Image& image = AddShape(object, color);
    // The corner is far larger than the shape, so its ends come out round at whatever size it is
    // laid out.
    image.corner = Theme::Current().widestPage;
    return image;
}

Label& AddLabel(SceneObject& parent, std::string text, float size, Tone tone, Typeface face) {
    Label& label = AddFitting(parent, "Label").Owner().Add<Label>();
    label.text = std::move(text);
    label.size = size;
    label.color = Theme::Current().Of(tone);
    label.face = face;
    // Decided once, from the parents at this moment. A label that is moved later keeps its rim or
    // goes on without one.
    label.hasRim = StandsBeforeScene(parent);
    return label;
}

SceneObject& AddMark(SceneObject& parent, MarkSide side, float inset) {
    const Theme& theme = Theme::Current();
    const bool isBelow = side == MarkSide::Below;
    Rect& rect = AddRect(parent, "Mark");
    rect.floats = true;
    rect.anchorMax = isBelow ? Vec2(1, 0) : Vec2(0, 1);
    rect.pivot = rect.anchorMax / 2.0f;
    // The mark stretches along its side, and the inset shortens it at both ends. Below a button
    // 100 wide, with an inset of 8 and a stroke of 2, it is 84 wide and 2 high.
    rect.size = isBelow ? Vec2(-2 * inset, theme.stroke) : Vec2(2 * theme.stroke, -2 * inset);
    AddPill(rect.Owner(), theme.accent);
    rect.Owner().SetActive(false);
    return rect.Owner();
}

SceneObject& AddRing(SceneObject& parent) {
    const Theme& theme = Theme::Current();
    Rect& rect = AddRect(parent, "Mark");
    rect.floats = true;
    AddShape(rect.Owner(), theme.accent).ring = theme.stroke;
    rect.Owner().SetActive(false);
    return rect.Owner();
}

// A row template does not know yet where its copies will stand, and is taken to be for a panel.
bool StandsBeforeScene(const SceneObject& element) {
    // Inactive parents count because dialogs and windows are filled while their canvas is switched
    // off.
    return element.GetInParents<Canvas>(/*includeInactive=*/true) && !element.GetInParents<Image>(/*includeInactive=*/true);
}

COMPONENT(Frame) {
    field("header", &Frame::header);
    field("footer", &Frame::footer);
}

COMPONENT(ShowsBackdrop) {}

void ShowsBackdrop::Present() {
    if (Image* image = Owner().Get<Image>()) image->texture = Backdrop::Picture();
}

COMPONENT(EmptyNote) {
    field("list", &EmptyNote::list);
    field("note", &EmptyNote::note);
}

void EmptyNote::Present() {
    // A list without children passes too, so the note shows for an empty list as well as for one
    // whose rows are all inactive.
    if (list && note) note->SetActive(std::ranges::none_of(list->Children(), &SceneObject::IsActive));
}

COMPONENT(Notice) {
    field("label", &Notice::label);
    field("spinner", &Notice::spinner);
}

void Notice::Present() {
    const bool isShown = label && !label->text.empty();
    // The parts are switched and not the owner, which has to stay active for Present to bring them
    // back.
    for (SceneObject* part : Owner().Children()) part->SetActive(isShown);
    if (Rect* rect = Owner().Get<Rect>()) rect->floats = !isShown;
    // The whole turns are dropped in double, before the angle becomes a float, so the spinner
    // stays smooth however long the program runs. At 12.25 seconds 0.25 is left, which is -90
    // degrees.
    const double turns = std::fmod(GetStage().Time.Now().UnscaledElapsed, 1);
    if (spinner) spinner->SetLocalRotation(AngleAxis(static_cast<float>(-360 * turns), Forward));
}

}  // namespace engine::ui
