// Every block in every state.
#include "engine/input/Input.h"
#include "engine/render/Backdrop.h"
#include "engine/scene/Describe.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/TouchControls.h"
#include "tests/house/gallery/Gallery.h"

namespace gallery {

namespace {

using ui::Box;
using ui::Tone;

using AddControl = ui::Control& (*)(const Box&);

ui::Control& AddButton(const Box& to) { return to.Button("Button", "directions_car"); }
ui::Control& AddIconButton(const Box& to) { return to.IconButton("map", "Map"); }
// Tab() and ListRow() give back a box to fill, so the control itself is fetched from it.
ui::Control& AddTab(const Box& to) { return to.Row().Tab("Tab").Get<ui::Button>(); }
ui::Control& AddListRow(const Box& to) { return to.ListRow("List row").Get<ui::Button>(); }
ui::Control& AddSlot(const Box& to) { return to.Slot(); }
ui::Control& AddCardButton(const Box& to) {
    const Box card = to.CardButton();
    card.Heading("Card");
    card.Note("With words");
    return card.Get<ui::Button>();
}
ui::Control& AddToggle(const Box& to) { return to.Toggle("Toggle"); }
ui::Control& AddSlider(const Box& to) { return to.Slider(); }
ui::Control& AddDropdown(const Box& to) { return to.Dropdown({"Dropdown", "Asia"}); }
ui::Control& AddField(const Box& to) { return to.Field("Field"); }
ui::Control& AddPassword(const Box& to) { return to.Password("Password"); }

ui::Control& AddNumberField(const Box& to) {
    ui::TextField& field = to.Row().NumberField();
    field.SetText("0");
    return field;
}

// A page would put it into its footer.
ui::Control& AddMainButton(const Box& to) {
    // MainButton() does not leave the button in the box it was called on, so it is moved there by
    // hand. Otherwise its cell in the grid would be missing and the later ones would slip forward.
    ui::Button& button = to.MainButton("Main button");
    button.Owner().SetParent(&to.Object());
    return button;
}

// Gives a control the value that its kind can hold, found by casting. A control of none of these
// kinds stays as it is. The text is made of digits so that it also suits a number field.
void Choose(ui::Control& control) {
    if (auto* button = dynamic_cast<ui::Button*>(&control)) button->isChosen = true;
    if (auto* toggle = dynamic_cast<ui::Toggle*>(&control)) toggle->SetOn(true);
    if (auto* slider = dynamic_cast<ui::Slider*>(&control)) slider->SetValue(0.8f);
    if (auto* dropdown = dynamic_cast<ui::Dropdown*>(&control)) dropdown->SetValue(1);
    if (auto* field = dynamic_cast<ui::TextField*>(&control)) field->SetText("1280");
}

// Lays out a table with a heading row and one row for each kind of control. The grid has six
// columns, so each kind must fill exactly six cells in the order of the headings, or the rows
// after it shift. Seven kinds make 8 rows, 48 cells in all.
void AddStates(BlocksScreen& self, const Box& page, std::initializer_list<AddControl> controls) {
    const Box grid = page.Grid(6);
    for (const char* state : {"At rest", "Hovered", "Pressed", "Focused", "Chosen or set", "Disabled"}) grid.Note(state);
    for (const AddControl add : controls) {
        add(grid);
        // Hovered and pressed controls are kept for PutFingersDown, which brings about these
        // states with touches. The other states are set on the controls directly.
        self.hovered.emplace_back(add(grid));
        self.pressed.emplace_back(add(grid));
        ui::Control& focused = add(grid);
        focused.looksFocused = true;
        // The cast is not checked and relies on AddField making a text field. Exactly one of the
        // lists must hold AddField, since typedInto is used later without a test for null.
        if (add == AddField) self.typedInto = static_cast<ui::TextField&>(focused);
        // The empty cell keeps "Disabled" under its heading.
        if (add == AddMainButton) grid.Spacer();  // it is never chosen
        else Choose(add(grid));
        add(grid).interactable = false;
    }
}

void AddWords(const Box& page) {
    const Box columns = page.Columns().Tall();
    const Box texts = columns.Card("Heading").Wide();
    texts.Text("Text that is too long for its line ends with dots");
    texts.Paragraph("A paragraph goes on in the next line, for Zoë and for Жанна.");
    // The space after \xFF matters: a hex escape takes in all hex digits that follow it.
    texts.Note("A note. Bad bytes \xFF and unknown letters 車 show as a box.");
    texts.Monospaced("Harbour     Players:  3/16\nOld town    Players: 12/16");
    texts.Log().text =
        "<color=red>Ann</color> has killed <color=grey>Omar</color> <color=cyan>[Car]</color>\n<b>Other tags</b> stay";

    const Box figures = columns.Card("Figures").Wide();
    figures.Counter("paid", "$12,480");
    figures.Figure("Stars", "star", Tone::Blue).text = "1,111";
    figures.Meter("favorite", Tone::Bad).fill = 0.72f;
    figures.Meter("bolt", Tone::Good).fill = 0.3f;
    const Box friends = figures.Row();
    friends.Gauge("Omar", Tone::Bad).fill = 1;
    friends.Gauge("June", Tone::Bad).fill = 0.3f;
    figures.KeyHint("Shift", "Run");
    figures.Waiting("Looking for a match");
    figures.Error("The server does not answer.");
    figures.Bar().fill = 0.6f;
    const Box icons = figures.Row();
    for (const Tone tone : {Tone::Text, Tone::Note, Tone::Accent, Tone::Good, Tone::Bad, Tone::Blue}) icons.Icon("place", tone);

    const Box pictures = columns.Card("Pictures").Wide();
    pictures.Picture().model = CarModel("Taxi", Tone::Accent);
    const Box middle = pictures.Row();
    // Equal spacers on both sides keep the round picture in the middle of the row.
    middle.Spacer();
    middle.RoundPicture().texture = Backdrop::Picture();
    middle.Spacer();
}

void AddLists(const Box& page) {
    const Box columns = page.Columns().Tall();
    const Box servers = columns.List("No servers");
    for (int i = 1; i <= 30; ++i) {
        // Row 2 has a name of 60 wide letters to test how a long one is cut, and rows 1, 4, 7 and
        // so on get a second line.
        const Box row = servers.ListRow(i == 2 ? std::string(60, 'W') : fmt::format("Harbour {}", i),
                                        i % 3 == 1 ? "A line below says what it is" : "");
        // The remainder stays between 0 and 16, so no server shows more players than its 16
        // places: row 1 has 7, row 2 has 14, row 3 has 4 and row 17 has none.
        row.Number(fmt::format("{}/16", i * 7 % 17));
        row.Icon("wifi", i % 4 ? Tone::Good : Tone::Bad);
        row.Get<ui::Button>().isChosen = i == 3;
    }
    // The list gets no rows, so that its text for the empty case can be seen.
    columns.List("No friends are online");
}

void AddSettings(const Box& page) {
    page.Note("The rows scroll, and this line stays.");
    const Box rows = page.Scrolling();
    rows.FormRow("Cars change lanes", ui::Caption::Long).Toggle().SetOn(true);
    int value = 0;
    for (const char* name :
         {"Cars", "Columns of streets", "Rows of streets", "Length of a street between two crossings, in metres", "Pedestrians",
          "Buses", "Trams", "Parked cars", "Seed"}) {
        const Box row = rows.FormRow(name, ui::Caption::Long);
        // Spreads the values without chance, so the page looks the same on each run: 370, 740,
        // 110, 480 and so on. They stay below 1000, within the slider's range.
        value = (value + 370) % 1000;
        row.Slider(0, 1000).SetValue(static_cast<float>(value));
        row.NumberField().SetText(std::to_string(value));
    }
}

void AddTouch(const Box& page) {
    const Box row = page.Row();
    ui::AddJoystick(row, "directions_run", "Left stick");
    ui::AddHoldButton(row, "Brake");
    ui::AddJoystick(row, "gps_fixed", "Right stick");
}

}  // namespace

COMPONENT(BlocksScreen) {}

// Builds the page before OnCreate can use back and page. The fills below take the tabs by index,
// so their order must follow the names given to Tabs().
SCREEN(BlocksScreen) {
    const Box page = screen.Page("Blocks", {.IsFull = true});
    const ui::Tabs& tabs = page.Tabs({"Buttons", "Controls", "Words and pictures", "Lists", "Settings", "Touch"});
    AddStates(self, Box(*tabs.pages[0]), {AddMainButton, AddButton, AddIconButton, AddTab, AddListRow, AddSlot, AddCardButton});
    AddStates(self, Box(*tabs.pages[1]), {AddToggle, AddSlider, AddDropdown, AddField, AddPassword, AddNumberField});
    AddWords(Box(*tabs.pages[2]));
    AddLists(Box(*tabs.pages[3]));
    AddSettings(Box(*tabs.pages[4]));
    AddTouch(Box(*tabs.pages[5]));
    // The field exists only once AddStates has filled the second tab, so this has to come after
    // it.
    self.typedInto->SetText("Zoë");
    self.back = page.BackButton();
    page.FooterButton("Another button");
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
    for (const Ref<ui::Control>& control : pressed) {
        if (control->IsActiveAndEnabled()) input.Touch(finger++, ui::ScreenArea(control->Owner()).Center());
    }
    for (const Ref<ui::Control>& control : hovered) {
        if (!control->IsActiveAndEnabled()) continue;
        // The finger's number is not raised here, since the next call has to move this same
        // finger.
        input.Touch(finger, {0, 0});
        input.Touch(finger++, ui::ScreenArea(control->Owner()).Center());
    }
}

}  // namespace gallery
