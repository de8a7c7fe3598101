/*
 * Builds the editing view's corner plates: commands, key hints, kept work and messages. Clicks on
 * commands go to the view through Later, while the state shown flows the other way: Update reads
 * it from the view and sets what is visible or marked as chosen. Messages come in through Say, and
 * ShowNotice shows them one at a time. The handlers hold this, so the toolbar must stay where it
 * is while its buttons live.
 */
#include "city/editor/view/Toolbar.h"

#include "city/editor/EditingView.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/RoadSegmentPlacer.h"

namespace city {

// AddCommands and AddKeys already ask the view for its path, tools and keys, so these must be
// ready before the toolbar is made.
Toolbar::Toolbar(EditingView& view, ui::ScreenBuilder& screen) : view_(view) {
    AddCommands(screen.Corner(ui::Corner::TopLeft).Plate());
    AddKeys(screen.Corner(ui::Corner::BottomLeft).Plate());
    AddKeptWork(screen.Corner(ui::Corner::Top).Plate());
    const ui::Box message = screen.Corner(ui::Corner::Bottom).Plate();
    message_ = message;
    words_ = message.Paragraph({});
    const ui::Box buttons = message.Row();
    buttons_ = buttons;
    show_ = buttons.Button("Show it", "visibility");
    show_->Clicked.Add([this] {
        view_.Later([this] {
            // Looked up when the work runs, not at the click, so it is the notice that is current
            // by then.
            const Notice& notice = notices_.at(notice_);
            view_.GoTo(notice.About.Get(), notice.Place);
        });
    });
    next_ = buttons.Button("Next");
    // Goes round: of three notices, number 2 is followed by 0. The division needs a list that is
    // not empty, which holds while the message is visible, since Say hides it for an empty one.
    next_->Clicked.Add([this] { ShowNotice((notice_ + 1) % notices_.size()); });
}

void Toolbar::AddCommands(const ui::Box& plate) {
    // Gives the button back, so that those whose state Update marks can be stored.
    const auto on = [this](ui::Button& button, std::function<void()> work) -> ui::Button& {
        button.Clicked.Add([this, work] { view_.Later(work); });
        return button;
    };
    path_ = plate.Field("Scenes/Name");  // in a row of its own: names are long
    path_->Owner().SetName("Scene");
    ShowPath();
    const ui::Box file = plate.Row();
    save_ = on(file.Button("Save", "save"), [this] { view_.Save(TypedPath()); });
    ui::Box(save_->Owner()).Wide();
    on(file.IconButton("undo", "Undo"), [this] { view_.Undo(); });
    on(file.IconButton("redo", "Redo"), [this] { view_.Redo(); });

    const ui::Box templates = plate.Row();
    templates_ = templates.Dropdown(RoadTools::TemplateNames());
    templates_->Owner().SetName("Template");
    place_ = on(templates.Button("Place", "add_location"), [this] {
        // A second press ends the placing. With no templates there is no option to index, so
        // nothing begins.
        if (view_.IsPlacing()) view_.EndPens();
        else if (!templates_->Options().empty()) view_.BeginPlacing(templates_->Options()[templates_->Value()]);
    });
    pen_ = on(plate.Button("Draw a street", "gesture"), [this] {
        // Asked before EndPens, which may change the answer. A press while drawing only ends the
        // street, but after a refusal it also begins a new one. If EndPens returns false, nothing
        // more happens.
        const bool begins = !view_.Pen().IsDrawing() || view_.Pen().HasBeenRefused();
        if (!view_.EndPens() || !begins) return;
        view_.Pick(nullptr);
        view_.Pen().Begin();
    });
    on(plate.Button("Connect and bake", "link"), [this] { view_.Edit([this] { view_.Tools().ConnectAndBake(); }); });
    on(plate.Button("Save and play on foot", "play_arrow"), [this] {
        // The game reads the scene from its file, so it starts only when the save succeeded.
        if (view_.Save(TypedPath())) playtest_.Begin(view_.ScenePath());
    });
    plate.Toggle("Houses and trees").Changed.Add([this](bool isOn) { view_.ShowHouses(isOn); });
}

void Toolbar::AddKeptWork(const ui::Box& plate) {
    kept_ = plate;
    keptWords_ = plate.Paragraph({});
    const ui::Box choice = plate.Row();
    choice.Button("Open them").Clicked.Add([this] { view_.Later([this] { view_.OpenKept(); }); });
    choice.Button("Discard them").Clicked.Add([this] { view_.Later([this] { view_.DiscardKept(); }); });
}

void Toolbar::AddKeys(const ui::Box& plate) {
    // The plate holds four columns, for editing, drawing a street, placing and lines. Update
    // chooses among them, and ShowOrHideKeys switches the plate as a whole.
    allKeys_ = plate;
    const auto nameOf = [](Key key) { return std::string(NameOf(key)); };
    const ui::Box keys = plate.Column();
    keys.KeyHint("Drag", "Move");
    keys.KeyHint(nameOf(view_.Tools().Placer().GetRotateKey()), "Turn");
    keys.KeyHint("Delete", "Remove");
    keys.KeyHint("Shift click", "Node on a line");
    // The footpath keys come from a configuration that may not be set; their hints are then left
    // out.
    if (const auto* footpaths = view_.Tools().Footpaths().pedestrianNodeHotkeyConfig.Get()) {
        keys.KeyHint(nameOf(footpaths->CreateButton), "New footpath node");
        keys.KeyHint(nameOf(footpaths->SpawnOrConnectButton), "Put it down, or join");
        keys.KeyHint(nameOf(footpaths->SelectNodeButton), "Select a footpath node");
    }
    keys.KeyHint("Right button", "Fly with W A S D");
    keys.KeyHint("F", "Look at it, or at all");
    keys.KeyHint("Control Z", "Undo");
    keys.KeyHint("F5", "Save the scene");
    keys.KeyHint("H", "Hide");
    keys_ = keys;

    const ui::Box penKeys = plate.Column();
    penKeys.KeyHint("Click", "The next point");
    penKeys.KeyHint("Click", "A red node or a street: join it");
    penKeys.KeyHint("Control Z", "Take a point back");
    penKeys.KeyHint("Return, Escape", "Done");
    penKeys_ = penKeys;

    const ui::Box placeKeys = plate.Column();
    placeKeys.KeyHint("Click", "Put one there");
    placeKeys.KeyHint(nameOf(view_.Tools().Placer().GetRotateKey()), "Turn it");
    placeKeys.KeyHint("Return, Escape", "Done");
    placeKeys_ = placeKeys;

    const ui::Box lineKeys = plate.Column();
    lineKeys.KeyHint("Click", "The next street");
    lineKeys.KeyHint("Return, Escape", "Done");
    lineKeys_ = lineKeys;
}

void Toolbar::ListTemplates() {
    std::vector<std::string> names = RoadTools::TemplateNames();
    if (names == templates_->Options()) return;
    // The choice is kept by name, since its index may shift: with B chosen in A, B, a new list A,
    // AA, B moves the index from 1 to 2. If the name is gone, the first is chosen.
    const std::string chosen = templates_->Options().empty() ? "" : templates_->Options()[templates_->Value()];
    const auto found = std::ranges::find(names, chosen);
    const int index = found == names.end() ? 0 : static_cast<int>(found - names.begin());
    templates_->SetOptions(std::move(names));
    templates_->SetValue(index);
}

std::string Toolbar::TypedPath() const { return EditingView::PathOfTyped(path_->Text()); }

void Toolbar::ShowPath() { path_->SetText(view_.PathToSave()); }

// Replaces the earlier notices, read or not, and begins with the first. An empty list hides the
// message.
void Toolbar::Say(std::vector<Notice> notices) {
    notices_ = std::move(notices);
    message_->SetActive(!notices_.empty());
    if (!notices_.empty()) ShowNotice(0);
}

// The number must be below the size of notices_. Show needs an object or a place to go to, Next
// needs a second notice, and the row of buttons goes when it would hold neither.
void Toolbar::ShowNotice(size_t number) {
    notice_ = number;
    const Notice& notice = notices_[number];
    const bool isOne = notices_.size() == 1, canBeShown = notice.About || notice.Place;
    show_->Owner().SetActive(canBeShown);
    next_->Owner().SetActive(!isOne);
    buttons_->SetActive(canBeShown || !isOne);
    message_->Get<ui::Rect>()->letsPointerThrough = isOne && !canBeShown;  // it must not hide what lies behind it
    // The count is added only when there are several, and from one: number 1 of three reads "(2 of
    // 3)".
    words_->text = isOne ? notice.Text : fmt::format("{} ({} of {})", notice.Text, number + 1, notices_.size());
}

void Toolbar::ShowOrHideKeys() { allKeys_->SetActive(!allKeys_->IsActive()); }

void Toolbar::Update() {
    const bool isDrawing = view_.Pen().IsDrawing();
    keys_->SetActive(!view_.IsDrawing());
    penKeys_->SetActive(isDrawing);
    lineKeys_->SetActive(view_.Lines().IsDrawing());
    placeKeys_->SetActive(view_.IsPlacing());
    pen_->isChosen = isDrawing;
    place_->isChosen = view_.IsPlacing();
    save_->isChosen = view_.HasUnsavedChanges();
    // Looks at the files anew on each call, so the plate goes once the kept work is opened or
    // discarded.
    const bool hasKept = view_.Kept().IsThere();
    kept_->SetActive(hasKept);
    // TimeOfNewest and IsNewestOutdated throw when nothing is kept, so they must stay behind this
    // return.
    if (!hasKept) return;
    keptWords_->text = fmt::format("The changes of {} were not saved{}.", view_.Kept().TimeOfNewest(),
                                   view_.Kept().IsNewestOutdated() ? ", and the scene was since" : "");
}

}  // namespace city
