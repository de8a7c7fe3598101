// Where screens begin: pages, dialogs, corners and what floats in front of them.
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/FocusKeys.h"
#include "engine/ui/Pointer.h"
#include "engine/ui/blocks/Parts.h"

#include <ranges>

namespace engine::ui {

namespace {

// A slot with a small gap above and below it. Bar takes this height and Page leaves it free, so
// both must get it from here.
float BarHeight() { return Theme::Current().slotSize + 2 * Theme::Current().smallGap; }

// The screen without its margin, and without what is taken at its top.
SceneObject& AddSafeArea(SceneObject& canvas, float taken = 0) {
    Rect& rect = AddRect(canvas, "Safe area");
    rect.size = Vec2(-2 * Theme::Current().largeGap) - Vec2(0, taken);
    // The height shrinks by what is taken, and the centre sinks by half of it, so the lower margin
    // stays. On a canvas 1000 high, with a margin of 20 and 80 taken, the area is 880 high and
    // runs from 20 to 900.
    rect.position.y = -taken / 2;
    return rect.Owner();
}

Image& AddCover(SceneObject& canvas, std::string name, const Color& color) {
    // AddShape would give it the theme's corners, and a cover has to reach into the corners of the
    // screen.
    Image& cover = AddRect(canvas, std::move(name)).Owner().Add<Image>();
    cover.color = color;
    return cover;
}

void AddBackdrop(SceneObject& canvas) {
    Image& backdrop = AddCover(canvas, "Backdrop", Theme::Current().backdropTint);
    backdrop.covers = true;
    // Only the tint is set here. The picture itself is filled in when ShowsBackdrop is presented.
    backdrop.Owner().Add<ShowsBackdrop>();
}

Box AddPanel(SceneObject& area, const Color& color, float leastWidth) {
    const Theme& theme = Theme::Current();
    const Box panel(AddGroup(area, "Panel", {.gap = theme.gap, .padding = Vec2(theme.largeGap)}));
    AddShape(panel.Object(), color);
    // The panel fits its content between this width and widestPage. A full page passes 0.
    panel.Get<Rect>().size.x = leastWidth;
    panel.Get<Rect>().maxSize.x = theme.widestPage;
    return panel;
}

// A header, a body that scrolls when it must, and a footer that shows once it has a button. Gives the body.
Box AddFrame(const Box& panel, std::string title, Label& (Box::*heading)(std::string) const) {
    const Theme& theme = Theme::Current();
    const Box header = panel.Row().Named("Header");
    header.Get<Layout>().gap = theme.largeGap;
    // The heading is Title for a page and Heading for a dialog or window. It takes the free width,
    // so what is added to the header later stands at the right.
    Box((header.*heading)(std::move(title)).Owner()).Wide();
    const Box body(AddScrollView(panel.Object(), "Body", {.gap = theme.gap}));
    const Box footer = panel.Row().Named("Footer");
    // The spacer comes first, so buttons added after it stand at the right. BackButton moves
    // itself in front of it to stand at the left.
    footer.Spacer();
    footer.Object().SetActive(false);

    // The frame sits on the panel, above header, body and footer, so a box anywhere inside finds
    // it through its parents.
    Frame& frame = panel.Object().Add<Frame>();
    frame.header = header;
    frame.footer = footer;
    return body;
}

Box FooterAround(const Box& box) {
    const Frame* frame = box.Object().GetInParents<Frame>(/*includeInactive=*/true);
    // Outside a page, dialog or window there is no footer, and the button goes into the box
    // itself. Otherwise the footer, which is built inactive, is switched on by its first button.
    if (!frame) return box;
    frame->footer->SetActive(true);
    return Box(*frame->footer);
}

Vec2 AnchorOf(Corner corner) {
    // Counts on Corner listing the three places at the top first, then the three at the bottom,
    // each from left to right. Index 5 gives 5 % 3 = 2, halved to 1, and a height of 0: the bottom
    // right.
    const int index = static_cast<int>(corner);
    return {static_cast<float>(index % 3) / 2, index < 3 ? 1 : 0};
}

Align SideOf(Corner corner) {
    // Comparing floats exactly is fine here, as AnchorOf gives just 0, 0.5 or 1 and all three are
    // exact.
    const float side = AnchorOf(corner).x;
    return side == 0 ? Align::Start : side == 1 ? Align::End : Align::Center;
}

Toast& AddToast(const Box& parent, std::string icon) {
    const Theme& theme = Theme::Current();
    const Box plate = parent.Plate().Named("Toast");
    plate.Get<Image>().color = theme.control;  // it may lie on a panel
    plate.Get<Rect>().maxSize.x = theme.cornerWidth;
    plate.Get<Rect>().letsPointerThrough = true;
    const Box row = plate.Row();
    Toast& toast = plate.Object().Add<Toast>();
    // Without an icon the toast's reference stays empty.
    if (!icon.empty()) toast.icon = row.Icon(std::move(icon), Tone::Blue);
    toast.label = row.Paragraph({});
    return toast;
}

// Moves a window by its title. Whichever was pressed last lies in front of the others.
class WindowMover final : public Component, public PressListener, public DragListener {
public:
    Ref<SceneObject> title;

    void OnPointerDown(const Pointer&) override { ComeToFront(); }
    bool TakesDrag(const Pointer& pointer) const override {
        // A press on the title's label counts as well, since that lies below the header. With
        // nothing under the pointer no drag is taken.
        return pointer.Over && (pointer.Over == title || pointer.Over->IsBelow(*title));
    }
    bool HasDragThreshold() const override { return false; }
    // It may have been dragged beyond the border last time, and has stayed on the screen.
    void OnBeginDrag(const Pointer&) override {
        Rect& rect = *Owner().Get<Rect>();
        // Makes the place where the window is seen its position. Otherwise the first part of a
        // drag would only use up the distance beyond the border, and the window would not follow.
        rect.MoveTo(rect.ScreenPoint());
    }
    void OnDrag(const Pointer& pointer) override {
        // The motion is in pixels and the position in units of the canvas. At 1.5 pixels to a
        // unit, 30 pixels move the window by 20.
        Owner().Get<Rect>()->position += pointer.Motion / CanvasOf(*this).PixelsPerUnit();
    }
    void OnEnable() override { ComeToFront(); }

private:
    static Canvas& CanvasOf(const WindowMover& window) { return *Ref(window.Owner().GetInParents<Canvas>()); }

    // Sorts the windows by their present order, puts this one last and numbers them anew from
    // WindowOrder. If A, B and C lie in that order and A is pressed, B gets the first number, C
    // the second and A the third. Both steps are stable, so the others keep their order among
    // themselves. Numbering from the start each time keeps the orders from climbing with every
    // press.
    void ComeToFront() {
        std::vector<WindowMover*> windows = GetStage().FindAll<WindowMover>();
        std::ranges::stable_sort(windows, {}, [](const WindowMover* window) { return CanvasOf(*window).order; });
        std::ranges::stable_partition(windows, [this](const WindowMover* window) { return window != this; });
        int order = Canvas::WindowOrder;
        for (const WindowMover* window : windows) CanvasOf(*window).order = order++;
    }
};
COMPONENT(WindowMover) { field("title", &WindowMover::title); }

// The darkness behind dialogs. Several that are open share one, behind the front one: each lets it go to the extent that those
// in front show theirs.
struct Shade final : Widget {
    float OpacityOfPanel() const { return Ref(Owner().GetInParents<Panel>())->Opacity(); }
    void Present() override {
        float left = 1;
        // Walks from the last shade found, which is taken as the front one, back to this one, and
        // multiplies what each lets through. Behind a dialog at an opacity of 0.25 this shade
        // keeps 0.75, and behind a fully open one 0. The front one meets itself first and keeps 1.
        for (const Shade* other : GetStage().FindAll<Shade>() | std::views::reverse) {
            if (other == this) break;
            left *= 1 - other->OpacityOfPanel();
        }
        Owner().Get<Image>()->color = WithOpacity(Theme::Current().shade, left);
    }
};
COMPONENT(Shade) {}

}  // namespace

void RegisterScreen(const TypeInfo* type, std::string_view name, void (*build)(Component&)) {
    // There is no type yet when the registration runs before that of the component. Within one
    // file the order of the lines settles which comes first; between files the language does not.
    if (!type) {
        Log::Error("SCREEN({0}) must stand after COMPONENT({0}), in the same file", name);
        std::abort();
    }
    // Type information is handed around as const. This is the one place here that writes to it, to
    // store the function that builds the screen.
    const_cast<TypeInfo*>(type)->MakeParts = build;
}

// Inactive parents are searched too, so this works while a dialog or window is still being built.
// The box has to lie beneath a Panel.
Panel& Box::Panel() const { return *Ref(object_->GetInParents<ui::Panel>(/*includeInactive=*/true)); }

// Needs a Frame above the box, so it is for what lies in a page, dialog or window and not in a
// corner or tooltip.
Box Box::Header() const { return Box(*Ref(object_->GetInParents<Frame>(/*includeInactive=*/true))->header); }

Button& Box::BackButton(std::string text) const {
    ui::Button& button = FooterAround(*this).Button(std::move(text), "arrow_back");
    // Goes before the spacer, and so to the left end of the footer, however many buttons are there
    // already.
    button.Owner().SetSiblingIndex(0);
    button.leadsOut = true;
    return button;
}

Button& Box::FooterButton(std::string text) const { return FooterAround(*this).Button(std::move(text)); }

Button& Box::MainButton(std::string text) const {
    ui::Button& button = FooterButton(std::move(text));
    button.Owner().Get<Rect>()->size.x = Theme::Current().fieldWidth;
    button.isMain = true;
    return button;
}

// One below the views, so the picture lies behind them as well as behind pages.
void ScreenBuilder::Backdrop() { AddBackdrop(AddCanvas(owner_, "Behind", Canvas::ViewOrder - 1)); }

Box ScreenBuilder::Page(std::string title, const PageOptions& options) {
    const Theme& theme = Theme::Current();
    SceneObject& canvas = AddCanvas(owner_, "Page", Canvas::PageOrder);
    canvas.Add<Panel>().isModal = true;
    canvas.Add<FocusKeys>();
    if (!options.ShowsScene) AddBackdrop(canvas);
    SceneObject& area = AddSafeArea(canvas, options.IsBelowBar ? BarHeight() : 0);
    const Box panel = AddPanel(area, theme.panel, options.IsFull ? 0 : theme.narrowestPage);
    // AddPanel always adds the image. It must be gone at once and before AddFrame, because labels
    // look for an image above them as they are made and have a rim only if there is none.
    if (!options.HasPanel) DestroyNow(panel.Object().Get<Image>());
    // A full page stops fitting its content and fills the safe area instead.
    panel.Get<Rect>().fitsWidth = panel.Get<Rect>().fitsHeight = !options.IsFull;
    return AddFrame(panel, std::move(title), &Box::Title);
}

Box ScreenBuilder::Bar() {
    const Theme& theme = Theme::Current();
    const Box bar(AddGroup(AddCanvas(owner_, "Bar", Canvas::PageOrder + 1), "Bar", InRow(theme.largeGap)));
    Rect& rect = bar.Get<Rect>();
    // Stretches the bar along the upper edge, and the pivot makes it hang down from there. The
    // group was made to fit its content, which has to be turned off for this width and height to
    // hold.
    rect.anchorMin = {0, 1};
    rect.pivot.y = 1;
    rect.size.y = BarHeight();
    rect.fitsWidth = rect.fitsHeight = false;
    bar.Get<Layout>().gap = theme.largeGap;
    bar.Object().Add<Image>().color = theme.panel;
    bar.Object().Add<ui::Panel>();
    return bar;
}

Box ScreenBuilder::Dialog(std::string title) {
    const Theme& theme = Theme::Current();
    SceneObject& canvas = AddCanvas(owner_, "Dialog", Canvas::DialogOrder);
    // Switched off before anything is added, so a dialog stays hidden until it is opened.
    canvas.SetActive(false);
    canvas.Add<Panel>().isModal = true;
    canvas.Add<FocusKeys>();
    // Added before the panel so that it lies behind it. The title is copied here and may be moved
    // from only in the next statement.
    AddCover(canvas, title, theme.shade).Owner().Add<Shade>();  // a script says that this covers what lies behind
    return AddFrame(AddPanel(AddSafeArea(canvas), theme.card, theme.dialogWidth), std::move(title), &Box::Heading);
}

Box ScreenBuilder::Window(std::string title) {
    const Theme& theme = Theme::Current();
    SceneObject& canvas = AddCanvas(owner_, "Window", Canvas::WindowOrder);
    canvas.SetActive(false);
    canvas.Add<Panel>();
    const Box panel = AddPanel(AddSafeArea(canvas), theme.panel, theme.dialogWidth);
    panel.Get<Rect>().staysOnScreen = true;
    const Box body = AddFrame(panel, std::move(title), &Box::Heading);
    // The mover sits on the panel, whose rect it shifts, and is grabbed by the header. Header()
    // looks for the frame, so AddFrame has to come first.
    panel.Object().Add<WindowMover>().title = body.Header();
    return body;
}

Box ScreenBuilder::Corner(ui::Corner where) {
    const Theme& theme = Theme::Current();
    // The corners of a screen share one canvas, and each call adds an area of its own to it.
    SceneObject& area = AddSafeArea(Shared(view_, "View", Canvas::ViewOrder));
    const Box corner(AddGroup(area, "Corner", {.gap = theme.smallGap, .across = SideOf(where)}));
    corner.Get<Rect>().Anchor(AnchorOf(where));
    corner.Get<Rect>().maxSize.x = theme.cornerWidth;
    corner.Object().Add<Panel>();
    return corner;
}

Box ScreenBuilder::Keys(ui::Corner where, std::vector<Key> toggles) {
    // The column for the keys is made before the hint is added, so whatever the caller puts into
    // it stands above "Hide".
    const Box corner = Corner(where), plate = corner.Plate(), keys = plate.Column();
    std::string names;
    // Joins the names with spaces: two keys named H and F1 give "H F1". The keys are moved into
    // the list only after this.
    for (const Key key : toggles) names += (names.empty() ? "" : " ") + std::string(NameOf(key));
    plate.KeyHint(names, "Hide");
    const Box reminder = corner.Plate();
    reminder.KeyHint(names, "Show the keys again");
    reminder.Object().SetActive(false);
    KeyList& list = corner.Object().Add<KeyList>();
    list.keys = plate;
    list.reminder = reminder;
    list.toggles = std::move(toggles);
    // The number goes up with each call, so two lists of one screen get different keys. Swapping
    // the calls swaps their keys.
    list.hiddenKey = fmt::format("HiddenKeys/{}/{}", name_, keyLists_++);
    return keys;
}

Toast& ScreenBuilder::Toast(std::string icon) {
    ui::Toast& toast = AddToast(Box(AddSafeArea(AddCanvas(owner_, "Toasts", Canvas::ToastOrder))), std::move(icon));
    toast.keepsOffControls = true;
    toast.Owner().SetActive(false);
    toast.Owner().Get<Rect>()->Anchor(AnchorOf(Corner::Top));
    return toast;
}

ToastColumn& ScreenBuilder::ToastColumn(ui::Corner where, std::string icon) {
    SceneObject& area = AddSafeArea(AddCanvas(owner_, "Toasts", Canvas::ToastOrder));
    const Box column(AddGroup(area, "Toast column", {.gap = Theme::Current().smallGap, .across = SideOf(where)}));
    column.Get<Rect>().Anchor(AnchorOf(where));
    ui::ToastColumn& toasts = column.Object().Add<ui::ToastColumn>();
    // The original lies among the templates, which are inactive, so it does not show up in the
    // column itself.
    toasts.original = AddToast(Templates(), std::move(icon));
    return toasts;
}

Box ScreenBuilder::Tooltip() {
    const Theme& theme = Theme::Current();
    const Box plate = Box(Shared(front_, "Front", Canvas::FrontOrder)).Plate().Named("Tooltip");
    plate.Object().SetActive(false);
    plate.Get<Image>().color = theme.popup;
    Rect& rect = plate.Get<Rect>();
    rect.Anchor({0, 1});
    rect.maxSize.x = 2 * theme.fieldWidth;
    // The tooltip lies in front of everything near the pointer. If it took the pointer, it would
    // cover the very thing it tells about.
    rect.staysOnScreen = rect.letsPointerThrough = true;
    plate.Object().Add<Panel>();
    return plate;
}

Image& ScreenBuilder::DragImage() {
    Rect& rect = AddFixed(Shared(front_, "Front", Canvas::FrontOrder), "Drag image", Vec2(Theme::Current().slotSize));
    // The image lies under the pointer during a drag, so the pointer has to pass through it to
    // reach what is beneath.
    rect.letsPointerThrough = true;
    rect.Owner().SetActive(false);
    Image& image = rect.Owner().Add<Image>();
    image.hasShape = false;
    return image;
}

Box ScreenBuilder::InWorld() {
    SceneObject& canvas = AddCanvas(owner_, "In the world", Canvas::ViewOrder);
    canvas.Get<Canvas>()->isInWorld = true;
    const Box middle = Box(canvas).Column();
    middle.Get<Layout>().across = Align::Center;
    middle.Get<Rect>().maxSize.x = Theme::Current().cornerWidth;
    middle.Object().Add<Panel>();
    return middle;
}

Box ScreenBuilder::Here() {
    // Sets up an object that has no Rect yet. A second call finds the Rect and adds nothing, and
    // an owner that came with its own Rect is left as it is.
    if (!owner_.Get<Rect>()) {
        Rect& rect = owner_.Add<Rect>();
        rect.fitsWidth = rect.fitsHeight = true;
        owner_.Add<Layout>().gap = Theme::Current().smallGap;
    }
    return Box(owner_);
}

Box ScreenBuilder::Templates() {
    // One parent is made at the first call and kept for later ones. As it is inactive, what is put
    // beneath it does not show.
    if (!templates_) templates_ = owner_.GetStage().Create("Templates", &owner_);
    templates_->SetActive(false);
    return Box(*templates_);
}

SceneObject& ScreenBuilder::Shared(Ref<SceneObject>& canvas, std::string name, int order) {
    // Fills the caller's reference at the first call. From then on that canvas is returned, and
    // the name and order passed along have no effect.
    if (!canvas) canvas = AddCanvas(owner_, std::move(name), order);
    return *canvas;
}

}  // namespace engine::ui
