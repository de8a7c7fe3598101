/*
 * Builds the controls a user presses, drags or types into. A method first lays out the objects,
 * then adds the component that makes them a control and hands it references to the parts it works
 * on, such as label, mark, knob or caret. The image marked as the face is not always on the
 * control's own object: a toggle has it on its track and a slider on a halo around its knob. The
 * size and colour of each part come from the current theme while building.
 */
#include "engine/input/CapsLock.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/ui/blocks/Parts.h"

namespace engine::ui {

namespace {

// A row of a control's height. Those that hold a value take what is left of the row around them.
Box AddControlRow(const Box& parent, std::string name, float padding) {
    const Box row(AddGroup(parent.Object(), std::move(name), InRow(padding)));
    // Size and greatest size are the same, so the row keeps a control's height whatever is put
    // into it. Toggle lifts the limit again for its texts.
    row.Get<Rect>().size.y = row.Get<Rect>().maxSize.y = Theme::Current().controlHeight;
    return row;
}

Box AddFace(const Box& parent, std::string name, float padding) {
    const Box face = AddControlRow(parent, std::move(name), padding);
    AddShape(face.Object(), Theme::Current().control).isFace = true;
    return face;
}

// The control asks for a field's width and takes a share of the free room besides.
Box Widened(const Box& control) {
    control.Get<Rect>().size.x = Theme::Current().fieldWidth;
    return control.Wide();
}

// As tall as a line of text, and placed from the left of its parent.
Rect& AddTextMark(SceneObject& parent, std::string name, const Color& color) {
    const Theme& theme = Theme::Current();
    Rect& rect = AddFixed(parent, std::move(name), {theme.stroke, theme.textSize * LineHeightOf(Typeface::Regular)});
    rect.Anchor({0, 0.5f});
    // AddShape gives the theme's corner. Setting it to 0 leaves the stroke with square ends.
    AddShape(rect.Owner(), color).corner = 0;
    return rect;
}

Label& AddFieldText(const Box& view, std::string text, Tone tone) {
    Label& label = view.Text(std::move(text), tone);
    Rect& rect = *label.Owner().Get<Rect>();
    // The rect no longer follows the length of its text. With the pivot on the left edge, a change
    // of width leaves the start of the text where it is.
    rect.fitsWidth = rect.fitsHeight = false;
    rect.pivot.x = 0;
    return label;
}

// Dots do not tell that a password is written in capitals.
struct CapsLockNote final : Widget {
    void Present() override {
        // The field is looked for above the note, so the note must be added beneath a TextField,
        // as Password does.
        const bool isNeeded = *IsCapsLockOn && Ref(Owner().GetInParents<TextField>())->HasFocus();
        Owner().Get<Label>()->text = isNeeded ? "Caps Lock is on" : "";
    }
};
COMPONENT(CapsLockNote) {}

}  // namespace

Button& Box::Button(std::string text, std::string icon) const {
    const Theme& theme = Theme::Current();
    const Box face = AddFace(*this, "Button", theme.gap);
    face.Get<Layout>().along = Align::Center;
    // The icon comes before the label in the row and so stands to its left. Without an icon
    // nothing is added, and no gap is left for it.
    if (!icon.empty()) face.Icon(std::move(icon));
    ui::Button& button = face.Object().Add<ui::Button>();
    button.label = AddLabel(face.Object(), std::move(text), theme.textSize, Tone::Text, Typeface::SemiBold);
    button.mark = AddMark(face.Object(), MarkSide::Below, theme.corner);
    return button;
}

Label& Box::Copyable(std::string text) const {
    const Box row = Row().Named("To copy");
    Label& label = row.Paragraph(std::move(text));
    label.color = Theme::Current().accent;
    ui::Button& copy = row.IconButton("content_copy", "Copy");
    // The text is read at the click, so a label that has changed since is copied as it reads then.
    // Child(0) is the icon because IconButton adds it before the mark; another order there would
    // break this line.
    copy.Clicked.Add(&copy, [label = Ref(label), icon = Ref(copy.Owner().Child(0)->Get<Image>())] {
        Input::Current().Copy(label->text);
        icon->icon = "check";
    });
    return label;
}

Button& Box::IconButton(std::string icon, std::string name) const {
    const Box face = AddFace(*this, std::move(name), 0);
    // As wide as it is high, which makes the face a square. The name goes to the object and is not
    // shown as a text.
    face.Get<Rect>().size.x = face.Get<Rect>().maxSize.x = Theme::Current().controlHeight;
    face.Get<Layout>().along = Align::Center;
    face.Icon(std::move(icon));
    ui::Button& button = face.Object().Add<ui::Button>();
    button.mark = AddMark(face.Object(), MarkSide::Below, Theme::Current().corner);
    return button;
}

Toggle& Box::Toggle(std::string text, std::string note) const {
    const Theme& theme = Theme::Current();
    const Box row = AddControlRow(*this, "Toggle", 0);
    // The inset is left free around the knob. With an icon size of 24 and a stroke of 2 it is 4,
    // the track is 24 high and the knob 24 - 8 = 16.
    const float inset = 2 * theme.stroke;
    const Box track(AddGroup(row.Object(), "Track", InRow(inset)));
    track.Get<Rect>().size = {theme.controlHeight, theme.iconSize};
    const Box words(AddGroup(row.Object(), "Words", {}));
    if (!text.empty()) words.Text(std::move(text));
    if (!note.empty()) words.Note(std::move(note));
    // A text with a note beneath it can be taller than one control, so the row may grow. Its size
    // still asks for a control's height.
    row.Get<Rect>().maxSize.y = INFINITY;
    row.Get<Layout>().gap = theme.gap;
    AddShape(row.Object(), Invisible);  // the whole row takes the click

    ui::Toggle& toggle = row.Object().Add<ui::Toggle>();
    toggle.track = AddPill(track.Object(), theme.control);
    toggle.track->isFace = true;
    toggle.knob = AddPill(AddFixed(track.Object(), "Knob", Vec2(theme.iconSize - 2 * inset)).Owner(), theme.note);
    return toggle;
}

Slider& Box::Slider(float min, float max) const {
    const Theme& theme = Theme::Current();
    const Box row = Widened(AddControlRow(*this, "Slider", 0));
    AddShape(row.Object(), Invisible);
    const float knob = theme.iconSize - 2 * theme.stroke;
    // Its own width is 0, so all its width comes from the share that Wide() gives it.
    const Box rail = Box(AddFixed(row.Object(), "Rail", {0, theme.barHeight / 2}).Owner()).Wide();
    AddPill(rail.Object(), theme.control);

    ui::Slider& slider = row.Object().Add<ui::Slider>();
    slider.filled = AddRect(rail.Object(), "Fill");
    AddPill(slider.filled->Owner(), theme.accent);
    // The track is the rail shortened by one knob, half of it at each end. On a rail of 200 with a
    // knob of 20 it runs from 10 to 190, so a knob centred on either end just reaches the rail's
    // end.
    slider.track = AddRect(rail.Object(), "Track");
    slider.track->size.x = -knob;  // so that the knob stays inside at both ends
    slider.knob = AddFixed(slider.track->Owner(), "Knob", Vec2(knob));
    AddPill(slider.knob->Owner(), theme.note);
    // The knob is too light to show the pointer or the focus itself.
    Rect& halo = AddRect(slider.knob->Owner(), "Halo");
    // The size is added to that of the knob, so the halo reaches one small gap beyond it on each
    // side.
    halo.size = Vec2(2 * theme.smallGap);
    halo.letsPointerThrough = true;
    AddPill(halo.Owner(), Invisible).isFace = true;
    slider.SetRange(min, max);
    return slider;
}

Dropdown& Box::Dropdown(std::vector<std::string> options) const {
    const Box face = Widened(AddFace(*this, "Dropdown", Theme::Current().gap));
    ui::Dropdown& dropdown = face.Object().Add<ui::Dropdown>();
    dropdown.label = face.Text({});
    // The label takes the free width, which keeps the arrow at the right end however short the
    // chosen option is.
    Box(dropdown.label->Owner()).Wide();
    face.Icon("expand_more", Tone::Note);
    dropdown.SetOptions(std::move(options));
    return dropdown;
}

TextField& Box::Field(std::string placeholder) const {
    const Theme& theme = Theme::Current();
    const Box face = Widened(AddFace(*this, "Field", theme.gap));
    const Box view = Box(AddFixed(face.Object(), "View", {0, theme.controlHeight}).Owner()).Wide();
    view.Object().Add<Mask>();

    TextField& field = face.Object().Add<TextField>();
    // The order of the view's children is the order they are drawn in: the selection lies behind
    // the text, and the caret in front of it.
    field.selection = AddTextMark(view.Object(), "Selection", WithOpacity(theme.blue, theme.disabledOpacity));
    field.placeholder = AddFieldText(view, std::move(placeholder), Tone::Note);
    field.label = AddFieldText(view, {}, Tone::Text);
    field.caret = AddTextMark(view.Object(), "Caret", theme.accent);
    return field;
}

TextField& Box::Password(std::string placeholder) const {
    TextField& field = Field(std::move(placeholder));
    field.isPassword = true;
    // The note starts empty and stands in the field's own row, after the view, where CapsLockNote
    // finds the TextField above itself.
    Box(field.Owner()).Note({}).Owner().Add<CapsLockNote>();
    return field;
}

TextField& Box::NumberField() const {
    TextField& field = Field();
    // Field() has made it wide. The share has to go, or the field would still grow beyond
    // numberWidth.
    Box(field.Owner()).Wide(0).Get<Rect>().size.x = Theme::Current().numberWidth;
    field.label->digits = Digits::OfOneWidth;
    field.isNumber = true;
    return field;
}

Slot& Box::Slot() const {
    const Theme& theme = Theme::Current();
    SceneObject& object = AddFixed(*object_, "Slot", Vec2(theme.slotSize)).Owner();
    AddShape(object, theme.control).isFace = true;
    ui::Slot& slot = object.Add<ui::Slot>();

    Rect& picture = AddRect(object, "Picture");
    // A negative size is taken off the slot's as a whole. A slot of 64 with a small gap of 8 gives
    // a picture of 56, with 4 free on each side.
    picture.size = Vec2(-theme.smallGap);
    slot.picture = picture.Owner().Add<Image>();
    slot.picture->hasShape = false;
    slot.picture->iconSize = theme.iconSize + theme.smallGap;

    // Added after the picture and before the amount, so the shade darkens the picture while the
    // number stays readable in front. A fill of 0 shows nothing at first.
    slot.cooldown = AddShape(AddRect(object, "Cooldown").Owner(), theme.shade);
    slot.cooldown->fill = 0;
    slot.cooldown->fillWay = FillWay::Around;

    const float inset = theme.smallGap - theme.stroke;
    // A strip along the left edge, shorter than the slot by a corner at each end so that it keeps
    // clear of the rounding. It has no colour yet.
    Rect& badge = AddFixed(object, "Badge", {2 * theme.stroke, theme.slotSize - 2 * theme.corner});
    badge.Anchor({0, 0.5f});
    badge.position.x = theme.stroke;
    slot.badge = AddPill(badge.Owner(), Invisible);

    slot.amount = AddLabel(object, {}, theme.noteSize, Tone::Text, Typeface::SemiBold);
    slot.amount->hasRim = true;
    Rect& amount = *slot.amount->Owner().Get<Rect>();
    amount.Anchor({1, 0});
    amount.position = {-inset, theme.stroke};
    // Leaves the inset free on the left as well as on the right. A slot of 64, a small gap of 8
    // and a stroke of 2 give an inset of 6 and at most 52 for the number.
    amount.maxSize.x = theme.slotSize - 2 * inset;

    slot.mark = AddRing(object);
    return slot;
}

}  // namespace engine::ui
