// Every block in every state.
#include "engine/input/Input.h"
#include "engine/render/Backdrop.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"
#include "tests/house/gallery/Gallery.h"

namespace gallery {

namespace {

using ui::Box;
using ui::Tone;

void AddStates(BlocksScreen& self, const Box& page) {
    const std::pair<const char*, std::function<ui::Control&(const Box&)>> controls[] = {
        {"Button", [](const Box& to) -> auto& {return to.Button("Garage", "directions_car");
}
}  // namespace
, {"Toggle", [](const Box& to) -> auto& {return to.Toggle("Music");
}  // namespace gallery
}
, {"Slider", [](const Box& to) -> auto& {return to.Slider();
}
}
, {"Dropdown", [](const Box& to) -> auto& {return to.Dropdown({"Europe", "Asia"});
}
}
, {"Field", [](const Box& to) -> auto& {return to.Field("Your name");
}
}
, {"List row", [](const Box& to) -> auto& {return to.ListRow("Harbour").Get<ui::Button>();
}
}
, {"Slot", [](const Box& to) -> auto& {return to.Slot();
}
}
,
}
;
const Box grid = page.Grid(6);
for (const char* state : {"", "At rest", "Hovered", "Pressed", "Chosen or focused", "Disabled"}) grid.Note(state);
for (const auto& [name, add] : controls) {
    grid.Text(name, Tone::Note);
    add(grid);
    self.hovered.emplace_back(add(grid));
    self.pressed.emplace_back(add(grid));
    ui::Control& chosen = add(grid);
    add(grid).interactable = false;

    if (auto* button = dynamic_cast<ui::Button*>(&chosen)) button->isChosen = true;
    if (auto* toggle = dynamic_cast<ui::Toggle*>(&chosen)) toggle->SetOn(true);
    if (auto* slider = dynamic_cast<ui::Slider*>(&chosen)) slider->SetValue(0.8f);
    if (auto* field = dynamic_cast<ui::TextField*>(&chosen)) {
        field->SetText("Zoë");
        self.focused = field;
    }
}
}

void AddWords(const Box& page) {
    const Box columns = page.Columns().Tall();
    const Box texts = columns.Card("Heading").Wide();
    texts.Text("Text that is too long for its line ends with dots");
    texts.Paragraph("A paragraph goes on in the next line, for Zoë and for Жанна.");
    texts.Note("A note. Bad bytes \xFF and unknown letters 車 show as a box.");
    texts.Monospaced("Harbour     Players:  3/16\nOld town    Players: 12/16");
    texts.Log().text =
        "<color=red>Ann</color> has killed <color=grey>Omar</color> <color=cyan>[Car]</color>\n<b>Other tags</b> stay";

    const Box figures = columns.Card("Figures").Wide();
    figures.Counter("paid", "$12,480");
    figures.Counter("star", "1,111", Tone::Blue);
    figures.Meter("favorite", Tone::Bad).fill = 0.72f;
    figures.Meter("bolt", Tone::Good).fill = 0.3f;
    figures.KeyHint("Shift", "Run");
    figures.Waiting("Looking for a match");
    figures.Error("The server does not answer.");
    const Box buttons = figures.Row();
    for (const char* icon : {"settings", "map", "close"}) buttons.IconButton(icon, icon);

    const Box pictures = columns.Card("Pictures").Wide();
    pictures.Picture().model = CarModel("Taxi", Tone::Accent);
    const Box middle = pictures.Row();
    middle.Spacer();
    middle.RoundPicture().texture = Backdrop::Picture();
    middle.Spacer();
}

void AddLists(const Box& page) {
    const Box columns = page.Columns().Tall();
    const Box servers = columns.List("No servers");
    for (int i = 1; i <= 30; ++i) {
        const Box row = servers.ListRow(i == 2 ? std::string(60, 'W') : fmt::format("Harbour {}", i));
        row.Number(fmt::format("{}/16", i * 7 % 17));
        row.Icon("wifi", i % 4 ? Tone::Good : Tone::Bad);
        row.Get<ui::Button>().isChosen = i == 3;
    }
    columns.List("No friends are online");
}

}  // namespace

COMPONENT(BlocksScreen) {}

SCREEN(BlocksScreen) {
    const Box page = screen.Page("Blocks", {.IsFull = true});
    const ui::Tabs& tabs = page.Tabs({"Controls", "Words and pictures", "Lists"});
    AddStates(self, Box(*tabs.pages[0]));
    AddWords(Box(*tabs.pages[1]));
    AddLists(Box(*tabs.pages[2]));
    self.back = page.BackButton();
    page.MainButton("Main button");
    self.page = page.Panel();
}

void BlocksScreen::OnCreate() {
    back->Clicked.Add(this, [this] { page->Hide(); });
}

// A finger that comes from the side only hovers.
void BlocksScreen::PutFingersDown() const {
    Input& input = Input::Current();
    int finger = 0;
    for (const Ref<ui::Control>& control : pressed) input.Touch(finger++, ui::ScreenArea(control->Owner()).Center());
    for (const Ref<ui::Control>& control : hovered) {
        input.Touch(finger, {0, 0});
        input.Touch(finger++, ui::ScreenArea(control->Owner()).Center());
    }
}

}  // namespace gallery
