#include "city/editor/view/Toolbar.h"

#include "city/editor/EditingView.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/RoadSegmentPlacer.h"

namespace city {

Toolbar::Toolbar(EditingView& view, ui::ScreenBuilder& screen) : view_(view) {
    AddCommands(screen.Corner(ui::Corner::TopLeft).Plate());
    AddKeys(screen.Corner(ui::Corner::BottomLeft).Plate());
    const ui::Box message = screen.Corner(ui::Corner::Bottom).Plate();
    message_ = message;
    words_ = message.Paragraph({});
    show_ = message.Button("Show it", "visibility");
    show_->Clicked.Add([this] {
        view_.Later([this] {
            if (about_) view_.GoTo(*about_);
        });
    });
}

void Toolbar::AddCommands(const ui::Box& plate) {
    const auto on = [this](ui::Button& button, std::function<void()> work) -> ui::Button& {
        button.Clicked.Add([this, work] { view_.Later(work); });
        return button;
    };
    const ui::Box file = plate.Row();
    path_ = file.Field("Scenes/Name");
    path_->Owner().SetName("Scene");
    path_->SetText(view_.ScenePath());
    save_ = on(file.Button("Save", "save"), [this] { view_.Save(TypedPath()); });
    on(file.IconButton("undo", "Undo"), [this] { view_.Undo(); });
    on(file.IconButton("redo", "Redo"), [this] { view_.Redo(); });

    const ui::Box templates = plate.Row();
    ui::Dropdown& names = templates.Dropdown(RoadSegmentPlacer::TemplateNames());
    names.Owner().SetName("Template");
    on(templates.Button("Place", "add_location"), [this, &names] {
        if (names.Options().empty()) return;
        const Vec3 middle = view_.Eyes().Middle().AtHeight(0).value_or(Zero);
        view_.Edit([&] { view_.Pick(view_.Tools().Place(names.Options()[names.Value()], middle)); });
    });
    pen_ = on(plate.Button("Draw a street", "gesture"), [this] {
        const bool begins = !view_.Pen().IsDrawing();
        view_.EndPens();
        if (begins) view_.Pen().Begin();
    });
    on(plate.Button("Connect and bake", "link"), [this] { view_.Edit([this] { view_.Tools().ConnectAndBake(); }); });
    plate.Toggle("Houses and trees").Changed.Add([this](bool isOn) { view_.ShowHouses(isOn); });
}

void Toolbar::AddKeys(const ui::Box& plate) {
    const auto nameOf = [](Key key) { return std::string(NameOf(key)); };
    const ui::Box keys = plate.Column();
    keys.KeyHint("Drag", "Move");
    keys.KeyHint(nameOf(view_.Tools().Placer().GetRotateKey()), "Turn");
    keys.KeyHint("Delete", "Remove");
    keys.KeyHint("Shift click", "Node on a line");
    if (const auto* footpaths = view_.Tools().Footpaths().pedestrianNodeHotkeyConfig.Get()) {
        keys.KeyHint(nameOf(footpaths->CreateButton), "New footpath node");
        keys.KeyHint(nameOf(footpaths->SpawnOrConnectButton), "Put it down, or join");
        keys.KeyHint(nameOf(footpaths->SelectNodeButton), "Select a footpath node");
    }
    keys.KeyHint("Right button", "Fly with W A S D");
    keys.KeyHint("F", "Look at it, or at all");
    keys.KeyHint("Control Z", "Undo");
    keys.KeyHint("F5", "Save the scene");
    keys_ = keys;

    const ui::Box penKeys = plate.Column();
    penKeys.KeyHint("Click", "The next point");
    penKeys.KeyHint("Click", "A red node or a street: join it");
    penKeys.KeyHint("Return", "Done");
    penKeys_ = penKeys;

    const ui::Box lineKeys = plate.Column();
    lineKeys.KeyHint("Click", "The next street");
    lineKeys.KeyHint("Return", "Done");
    lineKeys_ = lineKeys;
}

void Toolbar::Say(std::string text, SceneObject* about) {
    about_ = about;
    show_->Owner().SetActive(about != nullptr);
    message_->Get<ui::Rect>()->letsPointerThrough = !about;  // it must not hide what lies behind it
    message_->SetActive(!text.empty());
    words_->text = std::move(text);
}

void Toolbar::Update() {
    const bool isDrawing = view_.Pen().IsDrawing();
    keys_->SetActive(!view_.IsDrawing());
    penKeys_->SetActive(isDrawing);
    lineKeys_->SetActive(view_.Lines().IsDrawing());
    pen_->isChosen = isDrawing;
    save_->isChosen = view_.HasUnsavedChanges();
}

}  // namespace city
