/*
 * Builds the containers that other blocks are put into, from plain rows and columns to cards,
 * lists, form rows and tabs. Each of them is a new object beneath the box's own, and the Box or
 * component that comes back is where the caller goes on adding. Named, Wide and Tall instead
 * change the box's own object and return the same box, so they can be chained. Sizes, gaps and
 * colours are read from the current theme while building.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/blocks/Parts.h"

namespace engine::ui {

namespace {

// A button that has no face until the pointer comes.
Button& AddChoice(SceneObject& parent, std::string name, std::string text, Typeface face) {
    const Theme& theme = Theme::Current();
    SceneObject& object = AddGroup(parent, std::move(name), InRow(theme.gap));
    object.Get<Rect>()->size.y = theme.controlHeight;
    AddShape(object, Invisible).isFace = true;
    Button& button = object.Add<Button>();
    button.label = AddLabel(object, std::move(text), theme.textSize, Tone::Text, face);
    return button;
}

// Overwrites the flow at each Present: the same children stand beneath each other while
// IsUpright() holds, and side by side otherwise.
struct Columns final : Widget {
    void Present() override { Owner().Get<Layout>()->flow = IsUpright() ? Flow::Column : Flow::Row; }
};
COMPONENT(Columns) {}

// The shape sits on the same object as the layout, so Get<Image>() on the returned box finds it.
// CardButton counts on that.
Box AddSurface(const Box& parent, std::string name, const Color& color, Vec2 padding, float gap) {
    const Box surface(AddGroup(parent.Object(), std::move(name), {.gap = gap, .padding = padding}));
    AddShape(surface.Object(), color);
    return surface;
}

}  // namespace

Box Box::Named(std::string name) const {
    object_->SetName(std::move(name));
    return *this;
}

// The share is set, not added to. Wide(0) takes back an earlier Wide(), which is how NumberField
// undoes the width that Field gave it.
Box Box::Wide(float share) const {
    Get<Rect>().share.x = share;
    return *this;
}

Box Box::Tall(float share) const {
    Get<Rect>().share.y = share;
    return *this;
}

Box Box::Row() const { return Box(AddGroup(*object_, "Row", InRow())); }

Box Box::Column() const { return Box(AddGroup(*object_, "Column", {.gap = Theme::Current().smallGap})); }

Box Box::Columns() const {
    const Box columns(AddGroup(*object_, "Columns", {.flow = Flow::Row, .gap = Theme::Current().largeGap}));
    // Inside Box the bare name means the method, hence ui:: for the component. The same holds for
    // Button, Tabs and FormRow below.
    columns.Object().Add<ui::Columns>();
    return columns;
}

Box Box::Scrolling() const { return Box(AddScrollView(*object_, "Scrolling column", {.gap = Theme::Current().smallGap})); }

Box Box::Grid(int columns) const {
    const Arrangement grid{.flow = Flow::Grid, .gap = Theme::Current().smallGap, .columns = columns};
    return Box(AddGroup(*object_, "Grid", grid));
}

// It has a share both ways, so it takes up free room in a row as well as in a column and pushes
// what follows to the far end.
void Box::Spacer() const { AddRect(*object_, "Spacer").share = {1, 1}; }

Box Box::Card(std::string heading) const {
    const Theme& theme = Theme::Current();
    const Box card = AddSurface(*this, "Card", theme.card, Vec2(theme.gap), theme.smallGap);
    if (!heading.empty()) card.Heading(std::move(heading));
    return card;
}

Box Box::CardButton() const {
    const Theme& theme = Theme::Current();
    const Box card = AddSurface(*this, "Card", theme.control, Vec2(theme.gap), theme.smallGap);
    // AddSurface has already put the image there. It only has to be marked as the face.
    card.Get<Image>().isFace = true;
    card.Object().Add<ui::Button>().mark = AddRing(card.Object());
    return card;
}

Box Box::Plate() const {
    const Theme& theme = Theme::Current();
    return AddSurface(*this, "Plate", theme.panel, Vec2(theme.gap), theme.smallGap);
}

// The frame holds the card's shape and the note, and the scroll view inside it holds the rows.
// Because the rows are what is returned, the note never counts as one of them when EmptyNote looks
// for active rows.
Box Box::List(std::string whenEmpty) const {
    const Theme& theme = Theme::Current();
    const Box frame = Box(AddGroup(*object_, "List", {})).Wide().Tall();
    AddShape(frame.Object(), theme.card);
    frame.Get<Rect>().size.y = 2 * theme.controlHeight;
    frame.Get<Layout>().padding = {theme.gap, theme.smallGap};
    const Box rows(AddScrollView(frame.Object(), "Rows", {}));

    Label& note = AddLabel(frame.Object(), std::move(whenEmpty), theme.textSize, Tone::Note);
    // Floating takes the note out of the frame's layout, so it does not push the rows aside.
    note.Owner().Get<Rect>()->floats = true;
    EmptyNote& empty = frame.Object().Add<EmptyNote>();
    empty.list = rows;
    empty.note = note.Owner();
    return rows;
}

Box Box::ListRow(std::string text, std::string note) const {
    ui::Button& button = AddChoice(*object_, "List row", std::move(text), Typeface::Regular);
    if (note.empty()) {
        Box(button.label->Owner()).Wide();
    } else {
        const Box words = Box(AddGroup(button.Owner(), "Words", {})).Wide();
        // The label was made directly in the row. It moves into the column before the note is
        // added, so the text stands above its note.
        button.label->Owner().SetParent(&words.Object(), /*keepWorldPlace=*/false);
        words.Note(std::move(note));
    }
    button.mark = AddMark(button.Owner(), MarkSide::Left, Theme::Current().corner);
    button.Owner().Get<Layout>()->gap = Theme::Current().gap;
    return Box(button.Owner());
}

Box Box::FormRow(std::string caption, Caption length) const {
    const Theme& theme = Theme::Current();
    const Box row = Row().Named("Form row");
    row.Get<Rect>().size.y = theme.controlHeight;
    row.Get<Layout>().gap = theme.gap;
    Label& label = row.Text(std::move(caption), Tone::Note);
    label.overflow = Overflow::Wrap;
    Rect& rect = *label.Owner().Get<Rect>();
    // The label was made to fit its text. A fixed width instead lets the captions of one length
    // end at the same place, so the controls after them line up, and a longer caption wraps.
    rect.fitsWidth = false;
    rect.size.x = length == Caption::Long ? theme.longCaptionWidth : theme.captionWidth;
    row.Object().Add<ui::FormRow>().caption = label;
    return row;
}

Box Box::Tab(std::string text) const {
    ui::Button& button = AddChoice(*object_, "Tab", std::move(text), Typeface::SemiBold);
    button.mark = AddMark(button.Owner(), MarkSide::Below, /*inset=*/0);
    button.isTab = true;
    return Box(button.Owner());
}

Tabs& Box::Tabs(const std::vector<std::string>& names) const {
    const Theme& theme = Theme::Current();
    const Box frame = Box(AddGroup(*object_, "Tabs", {.gap = theme.gap})).Wide().Tall();
    const Box bar = frame.Row();
    std::vector<Ref<ui::Button>> buttons;
    std::vector<Ref<SceneObject>> pages;
    for (const std::string& name : names) {
        ui::Button& button = bar.Tab(name).Get<ui::Button>();
        // Read before the button is appended, so it holds for the first name alone. With two
        // names, the first button is chosen and its page active; the second finds one button in
        // the list and starts with its page off. Buttons and pages keep the same index.
        button.isChosen = buttons.empty();
        buttons.emplace_back(button);
        pages.emplace_back(AddScrollView(frame.Object(), "Tab page", {.gap = theme.gap}))->SetActive(button.isChosen);
    }
    ui::Tabs& tabs = frame.Object().Add<ui::Tabs>();
    tabs.buttons = std::move(buttons);
    tabs.pages = std::move(pages);
    return tabs;
}

}  // namespace engine::ui
