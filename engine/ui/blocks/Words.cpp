// Blocks that show something and take no input.
#include "engine/input/KeyNames.h"
#include "engine/scene/Describe.h"
#include "engine/ui/KeyWords.h"
#include "engine/ui/blocks/Parts.h"

namespace engine::ui {

// What is kept is the text with its keys still in braces; the label's own text is made from it.
COMPONENT(KeyWords) { field("words", &KeyWords::words); }

// A second call for the same label finds the KeyWords on its object and replaces the words instead
// of adding another. Present() follows at once, so the label has its text as soon as this returns.
void KeyWords::Set(Label& label, std::string words) {
    KeyWords* known = label.Owner().Get<KeyWords>();
    KeyWords& keys = known ? *known : label.Owner().Add<KeyWords>();
    keys.words = std::move(words);
    keys.Present();
}

void KeyWords::Present() { Ref(Owner().Get<Label>())->text = WithKeysInHand(words); }

namespace {

Label& Wrapped(Label& label) {
    label.overflow = Overflow::Wrap;
    return label;
}

// The Notice sits on the row and not on the label's object: Waiting() looks for it on the row to
// add the spinner.
Label& AddNotice(const Box& row, std::string text, Tone tone) {
    Label& label = Wrapped(row.Text(std::move(text), tone));
    row.Object().Add<Notice>().label = label;
    return label;
}

}  // namespace

Label& Box::Title(std::string text) const {
    return AddLabel(*object_, std::move(text), Theme::Current().titleSize, Tone::Text, Typeface::SemiBold);
}

Label& Box::Heading(std::string text) const {
    return AddLabel(*object_, std::move(text), Theme::Current().headingSize, Tone::Text, Typeface::SemiBold);
}

Label& Box::Text(std::string text, Tone tone) const {
    return AddLabel(*object_, std::move(text), Theme::Current().textSize, tone);
}

Label& Box::Paragraph(std::string text) const { return Wrapped(Text(std::move(text))); }

// Before the scene it takes the color of plain text instead of that of a note. This is decided
// once, when the label is made.
Label& Box::Note(std::string text) const {
    const Tone tone = StandsBeforeScene(*object_) ? Tone::Text : Tone::Note;
    return Wrapped(AddLabel(*object_, std::move(text), Theme::Current().noteSize, tone));
}

// Suits figures that change: with digits of one width and the end held fast, 19 turning into 20
// moves nothing, and a long number runs on instead of wrapping.
Label& Box::Number(std::string text, Tone tone) const {
    Label& label = Text(std::move(text), tone);
    label.digits = Digits::OfOneWidth;
    label.overflow = Overflow::RunsOn;
    label.align = Align::End;
    return label;
}

Label& Box::Monospaced(std::string text) const {
    return AddLabel(*object_, std::move(text), Theme::Current().noteSize, Tone::Text, Typeface::Mono);
}

Label& Box::Log() const {
    const Theme& theme = Theme::Current();
    const Box view(AddScrollView(*object_, "Log", {.along = Align::End}));
    Rect& rect = view.Get<Rect>();
    // In a corner it has its full width from the start, and takes no more of the scene than its lines need.
    const bool isOnPage = object_->GetInParents<Frame>(/*includeInactive=*/true);
    // A gap is taken off on both sides of the corner: 400 wide with a gap of 12 leaves 376.
    rect.size = isOnPage ? Vec2(theme.fieldWidth, theme.logHeight) : Vec2(theme.cornerWidth - 2 * theme.gap, 0);
    // The view grows no further than this; more lines are scrolled through.
    rect.maxSize.y = theme.logHeight;
    view.Get<ScrollView>().SetPosition(0);
    Label& label = view.Paragraph({});
    label.hasColorMarks = true;
    return label;
}

Image& Box::Icon(std::string name, Tone tone) const {
    const Theme& theme = Theme::Current();
    Image& image = AddFixed(*object_, "Icon", Vec2(theme.iconSize)).Owner().Add<Image>();
    image.icon = std::move(name);
    image.color = theme.Of(tone);
    image.hasRim = StandsBeforeScene(*object_);
    return image;
}

Image& Box::Picture() const {
    Image& image = AddRect(*object_, "Picture").Owner().Add<Image>();
    Rect& rect = *image.Owner().Get<Rect>();
    rect.size = Vec2(Theme::Current().mapSize);
    rect.fitsWidth = true;
    image.hasShape = false;
    return image;
}

Image& Box::RoundPicture() const {
    const Theme& theme = Theme::Current();
    SceneObject& plate = AddFixed(*object_, "Round plate", Vec2(theme.mapSize)).Owner();
    AddPill(plate, theme.panel);
    Rect& rect = AddRect(plate, "Picture");
    // Smaller than the plate by this much in all, so that a rim of the plate shows around the
    // picture.
    rect.size = Vec2(-theme.smallGap);
    // More than half the picture's side, so that the corners meet and the mask cuts a circle.
    rect.Owner().Add<Mask>().corner = theme.mapSize;
    Image& image = rect.Owner().Add<Image>();
    image.hasShape = false;
    image.covers = true;
    return image;
}

Image& Box::Portrait() const {
    const Theme& theme = Theme::Current();
    SceneObject& object = AddFixed(*object_, "Portrait", Vec2(theme.slotSize)).Owner();
    object.Add<Mask>().corner = theme.slotSize;
    Image& image = object.Add<Image>();
    // Set at once, so that the portrait isn't blank before the caller gives it a picture.
    image.icon = "account_circle";
    image.covers = true;
    return image;
}

// Returns the filled part and not the track, so the caller moves the bar through its fill, from 0
// for empty to 1 for full. Whoever wants to size the bar needs the parent of what is returned.
Image& Box::Bar(Tone tone) const {
    const Theme& theme = Theme::Current();
    Rect& track = AddFitting(*object_, "Bar");
    track.size = {theme.fieldWidth, theme.barHeight};
    // Keeps the height at barHeight. The width above is the least, and the share lets it grow into
    // what the row has left.
    track.fitsHeight = false;
    track.share.x = 1;
    AddPill(track.Owner(), theme.control);
    Image& filled = AddPill(AddRect(track.Owner(), "Fill").Owner(), theme.Of(tone));
    filled.fill = 0;
    return filled;
}

Image& Box::Meter(std::string icon, Tone tone) const {
    const Box row = Row().Named("Meter");
    row.Icon(std::move(icon), tone);
    return row.Bar(tone);
}

Image& Box::Gauge(std::string name, Tone tone) const {
    const Theme& theme = Theme::Current();
    const Box column = Column().Named("Gauge");
    AddLabel(column.Object(), std::move(name), theme.noteSize, Tone::Text);
    Image& filled = column.Bar(tone);
    // The second child is the bar's track, since the caption was added first; anything put before
    // the bar would shift it. This makes the gauge as wide as a slot instead of a field.
    column.Object().Child(1)->Get<Rect>()->size.x = theme.slotSize;
    return filled;
}

Label& Box::Counter(std::string icon, std::string text, Tone tone) const {
    const Box row = Row().Named("Counter");
    row.Icon(std::move(icon), tone);
    Label& label = row.Number(std::move(text));
    label.face = Typeface::SemiBold;
    // The label takes what is left of the row, and as Number() aligns it to the end, the figures
    // stand at the row's far edge.
    Box(label.Owner()).Wide();
    return label;
}

Label& Box::Figure(std::string caption, std::string icon, Tone tone) const {
    const Box row = Row().Named("Figure");
    // An empty name would still take up a square of iconSize before the caption.
    if (!icon.empty()) row.Icon(std::move(icon), tone);
    // The caption takes the spare width and so pushes the number to the end.
    Box(row.Text(std::move(caption), Tone::Note).Owner()).Wide();
    Label& label = row.Number("0");
    label.face = Typeface::SemiBold;
    return label;
}

// The key and the words beside it are two labels, and the one with the words is returned. The
// other is left to its KeyWords.
Label& Box::KeyHint(const std::string& keys, std::string text) const {
    const Theme& theme = Theme::Current();
    const Box row = Row().Named("Key hint");
    const Box cap(AddGroup(row.Object(), "Key", InRow(theme.smallGap)));
    cap.Get<Rect>().size = Vec2(theme.iconSize + theme.smallGap / 2);
    cap.Get<Layout>().along = Align::Center;
    AddShape(cap.Object(), theme.control);
    Label& label = AddLabel(cap.Object(), {}, theme.noteSize, Tone::Text, Typeface::SemiBold);
    label.overflow = Overflow::RunsOn;
    // Doubled braces print as one, and the inner pair is the place for the keys: "Jump" becomes
    // "{Jump}", the form that goes to WithKeysInHand().
    KeyWords::Set(label, fmt::format("{{{}}}", keys));
    return row.Text(std::move(text));
}

Label& Box::KeyName(std::string_view keys) const {
    Label& label = Text({}, Tone::Accent);
    KeyWords::Set(label, fmt::format("{{{}}}", keys));
    return label;
}

Label& Box::Waiting(std::string text) const {
    const Theme& theme = Theme::Current();
    const Box row = Row().Named("Wait");
    SceneObject& place = AddFixed(row.Object(), "Icon", Vec2(theme.iconSize)).Owner();
    // Smaller than its place by a stroke on each side: an iconSize of 24 and a stroke of 2 make
    // 20.
    Image& spinner = AddPill(AddFixed(place, "Spinner", Vec2(theme.iconSize - 2 * theme.stroke)).Owner(), theme.note);
    spinner.ring = theme.stroke;
    spinner.fill = 0.75f;
    spinner.fillWay = FillWay::Around;
    Label& label = AddNotice(row, std::move(text), Tone::Note);
    // FocusKeys takes a page for waiting while a Notice below it has an active spinner. Error()
    // leaves the spinner unset, so a failure doesn't count as waiting.
    row.Get<Notice>().spinner = spinner.Owner();
    return label;
}

Label& Box::Error(std::string text) const {
    const Box row = Row().Named("Failure");
    row.Icon("error_outline", Tone::Bad);
    return AddNotice(row, std::move(text), Tone::Bad);
}

}  // namespace engine::ui
