/*
 * Drives sliders, toggles, tabs, dropdowns, text fields, lists and the debug panel with simulated
 * mouse, keyboard, touch and pad input, then checks what they report and show. Tests build
 * controls on the page that the fixture opens, act through helpers such as Click, Press and Type,
 * and compare the values recorded from an event with an expected sequence. Recording has to start
 * before the input, since earlier changes are not in the list. Where something fades, opens or
 * reacts a frame later, Frames runs the engine on before the next check.
 */
#include "Player.h"
#include "engine/input/CapsLock.h"
#include "engine/render/DebugLayers.h"
#include "engine/ui/FieldsInTurn.h"

#include <random>

namespace engine::ui {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The page is a member, so it is built from the base's screen before a test body runs, and anew
// for each test.
struct Controls : Player {
    const Box page = screen.Page("Settings");

    template <typename T>
    std::vector<std::remove_cvref_t<T>>& Record(Event<T>& event) {
        // The handler shares ownership of the vector, and after the return it is the sole owner.
        // The reference handed out therefore holds good as long as the event keeps the handler, so
        // a test must not read it after destroying the control.
        const auto values = std::make_shared<std::vector<std::remove_cvref_t<T>>>();
        event.Add([values](T value) { values->push_back(value); });
        return *values;
    }
};

// Traced: 0 and -3 leave the slider at 0 and report nothing, 2.5 is reported, 50 becomes 10, and
// 60 clamps to the same 10. Narrowing the range to 8 reports 8, the click in the middle gives 4,
// and the drag to the left edge gives 0.
TEST_F(Controls, ASliderClampsFirstAndReportsOnlyChanges) {
    Slider& slider = page.FormRow("Cars").Slider(0, 10);
    const auto& changes = Record(slider.Changed);
    // NAN must be dropped: it compares unequal to everything, so a stored NAN would pass for a
    // change and get into the list.
    for (const float value : {0.0f, -3.0f, 2.5f, 50.0f, 60.0f, NAN}) slider.SetValue(value);
    slider.SetRange(0, 8);
    slider.SetWholeNumbers(true);
    Click(At("Cars"));
    Drag(At("Cars"), {0, 0});
    EXPECT_THAT(changes, ElementsAre(2.5f, 10, 8, 4, 0));
}

// The second click on Sound and SetOn(true) after the click on Music change nothing, so one page
// index and two states are left. Music cannot be found before the first click because its page is
// not the open one.
TEST_F(Controls, AToggleAndTabsReportOnlyChanges) {
    Tabs& tabs = page.Tabs({"Game", "Sound"});
    Toggle& toggle = Box(*tabs.pages[1]).Toggle("Music");
    const auto& pages = Record(tabs.Changed);
    const auto& states = Record(toggle.Changed);
    Frames();
    EXPECT_EQ(FindElement("Music"), nullptr);
    Click(At("Sound"));
    Click(At("Sound"));
    Click(At("Music"));
    toggle.SetOn(true);
    toggle.SetOn(false);
    EXPECT_THAT(pages, ElementsAre(1));
    EXPECT_THAT(states, ElementsAre(true, false));
}

// The recorded values are 25 from the click, 1 when the new options leave just two entries and the
// choice is clamped to the last, and -1, which is accepted as a value. SetValue(25) repeats what
// is chosen and stays silent.
TEST_F(Controls, ADropdownOpensInFrontAndClosesOnAnyClick) {
    std::vector<std::string> options;
    for (int i = 0; i < 30; ++i) options.push_back(fmt::format("Option {}", i));
    Dropdown& dropdown = page.FormRow("Quality").Dropdown(options);
    Button& apply = page.MainButton("Apply");
    // Fails the test if a click meant for the open list, or for closing it, gets through to the
    // page.
    apply.Clicked.Add([] { ADD_FAILURE() << "the click only closes the list"; });
    const auto& changes = Record(dropdown.Changed);

    Click(At("Quality"));
    EXPECT_THAT(LayoutFaults(), IsEmpty());
    // Resized while the list is open: the list has to be placed again under its dropdown and not
    // stay where it was opened.
    Screen::SetSize({800, 600});
    Frames();
    EXPECT_NEAR(ScreenArea(*Ref(FindElement("List"))).Low.x, ScreenArea(dropdown.Owner()).Low.x, 1) << "it moves with the page";
    ScrollIntoView(*Ref(FindElement("Option 25")));
    Click(At("Option 25"));
    EXPECT_EQ(FindElement("Option 24"), nullptr);
    // Opened a second time without scrolling: Option 24 is clickable at once because the list
    // starts at the chosen 25, its neighbour.
    Click(At("Quality"));
    EXPECT_EQ(WhyNotClickable(*Ref(FindElement("Option 24"))), "") << "it opens at what is chosen";
    Click({5, 5});
    EXPECT_EQ(FindElement("Option 24"), nullptr);
    dropdown.SetValue(25);
    dropdown.SetOptions({"Low", "High"});
    dropdown.SetValue(-1);
    EXPECT_THAT(changes, ElementsAre(25, 1, -1));
}

// The highlight goes from 0 to 1, 2 and back to 1, and Return reports that 1. Moving it reports
// nothing by itself: after the second opening Down goes on to 2, but Escape closes the list and
// the 1 stays the sole change.
TEST_F(Controls, ArrowKeysLookAroundInAnOpenListAndReturnTakesFromIt) {
    Dropdown& dropdown = page.FormRow("Quality").Dropdown({"Low", "Middle", "High"});
    const auto& changes = Record(dropdown.Changed);
    Click(At("Quality"));
    for (const Key key : {Key::Down, Key::Down, Key::Up}) Press({key});
    EXPECT_TRUE(IsOnScreen("High"));
    Press({Key::Return});
    EXPECT_FALSE(IsOnScreen("High"));
    for (const Key key : {Key::Return, Key::Down, Key::Escape}) Press({key});
    EXPECT_FALSE(IsOnScreen("High"));
    EXPECT_THAT(changes, ElementsAre(1));
}

TEST_F(Controls, AShortListIsNeverCutOff) {
    page.FormRow("Quality").Dropdown({"Low", "High"});
    // Lowers the page in steps of 10 down to -250, so that the dropdown is tried at many heights
    // above the bottom edge, where a list has less and less room below.
    Rect& panel = *page.Object().Parent()->Get<Rect>();
    for (; panel.position.y > -250; panel.position.y -= 10) {
        Frames();
        Click(At("Quality"));
        EXPECT_THAT(LayoutFaults(), IsEmpty()) << panel.position.y;
        // Closes the list again, since the next round's click on Quality is meant to open it.
        Click({5, 5});
    }
}

// TookEscape answers for the latest press: true when Escape closed the list, false again when the
// focus is on a slider. A game can ask it before taking Escape as the wish to leave a page.
TEST_F(Controls, TheGameCanTellAnEscapeThatOnlyClosedAList) {
    page.FormRow("Scene").Dropdown({"City", "Race"});
    Click(At("Scene"));
    Press({Key::Escape});
    EXPECT_TRUE(Control::TookEscape());
    EXPECT_FALSE(IsOnScreen("Race"));
    page.FormRow("Volume").Slider().Focus();
    Press({Key::Escape});
    EXPECT_FALSE(Control::TookEscape()) << "a slider has nothing to close";
}

// Letters here take one or two bytes in UTF-8, so Backspace has to remove both bytes of the last
// one. Typing a whole string is one change. The word cut by Control and X comes back in front
// through Shift and Insert, and one undo takes that paste away.
TEST_F(Controls, AFieldEditsWholeLetters) {
    TextField& field = page.FormRow("Name").Field();
    const auto& changes = Record(field.Changed);
    Click(At("Name"));
    Type("Zoë Жанна");
    Press({Key::Backspace});
    Press({Key::Control, Key::Shift, Key::Left});
    Press({Key::Control, Key::X});
    Press({Key::Home});
    Press({Key::Shift, Key::Insert});
    Press({Key::Control, Key::Z});
    // Equal to the text after the undo, hence not reported. The next call is, and it leaves the
    // caret at the end, as "Anne" shows.
    field.SetText("Zoë ");
    field.SetText("Ann");
    Type("e");
    EXPECT_THAT(changes, ElementsAre("Zoë Жанна", "Zoë Жанн", "Zoë ", "ЖаннZoë ", "Zoë ", "Ann", "Anne"));

    // A click close to the left edge puts the caret before the first letter, so the paste lands in
    // front of "Anne".
    Click(ScreenArea(field.Owner()).Low + Vec2(17, 20));
    // Anne has 4 letters, which leaves room for 5: a, one space for the whole line break, b, one
    // box for the unprintable bytes, and x. The y and z are cut off.
    field.mostLetters = 9;
    input.SetClipboard("a\r\nb\x01\xFFxyz");
    Press({Key::Control, Key::V});
    EXPECT_EQ(field.Text(), "a b□xAnne");
}

// The first click, which brings the focus, selects the number, so 40 replaces 250. A click in the
// field that already has the focus sets the caret, here to the front, and 1 makes it 140.
TEST_F(Controls, ANumberIsReplacedByTypingAfterTheFirstClick) {
    TextField& number = page.Row().NumberField();
    number.SetText("250");
    Click(At(number));
    Type("40");
    EXPECT_EQ(number.Text(), "40");
    Click(ScreenArea(number.Owner()).Low + Vec2(5, 20));
    Type("1");
    EXPECT_EQ(number.Text(), "140") << "the next click places the caret";
}

// ScreenArea counts only what masks leave visible, so an empty area would mean that the caret has
// scrolled out of the field. The end and the start of the text are both tried, as the text is
// wider than the field.
TEST_F(Controls, TheCaretOfALongTextStaysInView) {
    TextField& field = page.Field();
    Click(At(field));
    Type(std::string(200, 'W'));
    EXPECT_FALSE(ScreenArea(field.caret->Owner()).IsEmpty());
    Press({Key::Home});
    EXPECT_FALSE(ScreenArea(field.caret->Owner()).IsEmpty());
    EXPECT_THAT(LayoutFaults(), IsEmpty());
}

TEST_F(Controls, AFormIsFilledInWithTheKeyboardAlone) {
    TextField& name = page.Field();
    // Tab has to skip this field: what is typed after it must end up in the password.
    page.Field().interactable = false;
    TextField& password = page.Password();
    bool wasSent = false;
    page.MainButton("Sign in").Clicked.Add([&] { wasSent = true; });
    name.Focus();
    Type("Ann");
    Press({Key::Tab});
    Type("secret");
    Press({Key::Control, Key::A});
    // Copying from a password field must put nothing on the clipboard, although its text is
    // selected.
    Press({Key::Control, Key::C});
    EXPECT_EQ(input.Clipboard(), "");
    EXPECT_THAT(TextsOnScreen(), ElementsAre("Settings", "Ann", "••••••", "Sign in"));
    *IsCapsLockOn = true;
    EXPECT_TRUE(IsOnScreen("Caps Lock is on"));
    *IsCapsLockOn = false;
    // Tab moves from the last field to the button, and Return presses it. The password is still
    // whole, so selecting and copying have not changed it.
    Press({Key::Tab});
    Press({Key::Return});
    EXPECT_EQ(password.Text(), "secret");
    EXPECT_TRUE(wasSent);
}

// Walks from the field through the on-screen letters and back to the page's buttons. The key hint
// shows the keyboard's keys until the pad is first used, then the pad's button.
TEST_F(Controls, AFormIsFilledInWithThePadAlone) {
    TextField& name = page.FormRow("Name").Field();
    Button& other = page.FooterButton("Other");
    Button& send = page.MainButton("Send");
    page.KeyHint("E F", "Help");
    int sent = 0;
    send.Clicked.Add([&] { ++sent; });
    Frames();
    EXPECT_TRUE(IsOnScreen("E F"));
    // Presses the way step by step, then checks that the focus has arrived at the named element.
    // It is checked at the end of the way, not in between.
    const auto goTo = [&](std::string_view goal, std::initializer_list<PadButton> way) {
        for (const PadButton button : way) Press({button});
        EXPECT_TRUE(Ref(FindElement(goal))->Get<Control>()->HasFocus()) << goal;
    };
    Press({PadButton::RightStick});
    EXPECT_TRUE(IsOnScreen("X") && !IsOnScreen("E F"));
    EXPECT_TRUE(name.HasFocus()) << "a form begins with what is empty";
    Press({PadButton::South});
    Frames();
    goTo("w", {PadButton::Down, PadButton::Right});
    // Four presses of South type w, W, w and w, West deletes the last, and East puts the letters
    // away. That leaves "wWw", with the field focused and the page still open.
    for (const PadButton button : {PadButton::South, PadButton::LeftTrigger, PadButton::South, PadButton::South,
                                   PadButton::South, PadButton::West, PadButton::East})
        Press({button});
    Frames(30);
    EXPECT_EQ(name.Text(), "wWw") << "Shift counts for one letter";
    EXPECT_TRUE(name.HasFocus() && page.Panel().IsShown());
    goTo("Send", {PadButton::Down});
    goTo("Other", {PadButton::Left});
    EXPECT_TRUE(other.HasFocus());
    goTo("Send", {PadButton::Right});
    Press({PadButton::South});
    EXPECT_EQ(sent, 1);
}

// With mail filled, the keyboard starts in the password. As long as nothing is typed there, Return
// presses the main button and Escape is left to the page. Once "secret" is typed, Return belongs
// to the field and raises Submitted instead.
TEST_F(Controls, AFormOpensWithTheKeyboardInItsFirstEmptyField) {
    TextField &mail = page.FormRow("Mail").Field(), &password = page.FormRow("Password").Password();
    mail.SetText("ann@example.org");
    int sent = 0, submitted = 0;
    page.MainButton("Sign in").Clicked.Add([&] { ++sent; });
    password.Submitted.Add([&](const std::string&) { ++submitted; });
    // Closes and reopens the page. The frame in between lets the page notice that it was off, and
    // the two after it let the focus settle.
    const auto open = [&] {
        page.Panel().Owner().SetActive(false);
        Frames();
        page.Panel().Owner().SetActive(true);
        Frames(2);
    };
    open();
    Press({Key::Return});
    EXPECT_EQ(std::pair(sent, submitted), std::pair(1, 0)) << "as if no field had the keyboard";
    Press({Key::Escape});
    EXPECT_FALSE(Control::TookEscape()) << "one press leads back";
    open();
    Type("secret");
    EXPECT_EQ(password.Text(), "secret");
    Press({Key::Return});
    EXPECT_EQ(std::pair(sent, submitted), std::pair(1, 1));
}

TEST_F(Controls, ReturnGoesOnToTheNextEmptyFieldOfAForm) {
    TextField &name = page.Field(), &mail = page.Field(), &password = page.Password();
    int sent = 0;
    // Return goes to the next empty field after the current one, or sends when none follows. From
    // name it skips the filled mail and stops at password.
    FillInTurn({&name, &mail, &password}, name, [&] { ++sent; });
    mail.SetText("ann@example.org");
    name.Focus();
    Press({Key::Return});
    EXPECT_TRUE(password.HasFocus());
    Type("secret");
    mail.Focus();  // to correct it
    EXPECT_EQ(sent, 0);
    // Sends straight from mail because the password after it is filled, although name, which comes
    // before it, is still empty.
    Press({Key::Return});
    EXPECT_EQ(sent, 1);
}

// As in the start menu: a list on the left, and beside it tabs whose pages hold values far to the right.
TEST_F(Controls, APadGoesThroughAllSettingsAndChangesThemOnlySideways) {
    page.Panel().Hide();
    const Box menu = screen.Page("Menu", {.IsFull = true});
    const Box columns = menu.Columns().Tall();
    const Box list = columns.List("");
    std::vector<Button*> scenes;
    for (int i = 0; i < 12; ++i) scenes.push_back(&list.ListRow(fmt::format("Scene {}", i), "A note").Get<Button>());
    // Marks where the pad enters the list: Left from the tabs must lead to this row and not to
    // whichever row is nearest.
    scenes[2]->isChosen = scenes[2]->isEntry = true;
    Tabs& tabs = columns.Column().Wide(1.5f).Tall().Tabs({"You", "Game", "Sound"});
    const Box settings(*tabs.pages[0]);
    Dropdown& start = settings.FormRow("You start").Dropdown({"On foot", "By car"});
    const Box band = settings.FormRow("Band");
    Slider& size = band.Slider(1, 4);
    size.SetWholeNumbers(true);
    TextField& number = band.NumberField();
    Toggle& rain = settings.FormRow("Rain").Toggle();
    // The order in which Down must visit things: the first tab button, three settings, twelve more
    // toggles and the main button. The number field is missing on purpose, since up and down stop
    // at the slider of its row.
    std::vector<Control*> rows = {tabs.buttons[0].Get(), &start, &size, &rain};
    for (int i = 0; i < 12; ++i) rows.push_back(&settings.FormRow(fmt::format("More {}", i)).Toggle());
    Toggle& only = Box(*tabs.pages[1]).FormRow("Only").Toggle();
    menu.FooterButton("Reset");
    rows.push_back(&menu.MainButton("Load"));
    Frames();

    const auto go = [&](PadButton button, Control& goal) {
        Press({button});
        EXPECT_TRUE(goal.HasFocus()) << goal.Owner().Name();
    };
    rows[0]->Focus();
    for (size_t i = 1; i < rows.size(); ++i) go(PadButton::Down, *rows[i]);
    for (size_t i = rows.size() - 1; i > 0; --i) go(PadButton::Up, *rows[i - 1]);
    go(PadButton::Left, *scenes[2]);
    // Going all the way down and up again must have altered no value.
    EXPECT_TRUE(start.Value() == 0 && size.Value() == 1 && !rain.IsOn());

    rows[0]->Focus();
    // Right changes a row's value and keeps the focus there: the dropdown goes from 0 to 1, the
    // slider from 1 to 2, the toggle to on.
    for (Control* row : {rows[1], rows[2], rows[3]}) {
        go(PadButton::Down, *row);
        go(PadButton::Right, *row);
    }
    EXPECT_TRUE(start.Value() == 1 && size.Value() == 2 && rain.IsOn());
    go(PadButton::Up, size);
    // Two steps bring the slider from 2 to its top value 4. There Right has nothing left to
    // change, so the next press moves on to the number field beside it.
    for (int i = 0; i < 2; ++i) go(PadButton::Right, size);
    go(PadButton::Right, number);
    go(PadButton::Left, size);

    // The shoulder button turns to the next tab, whose page holds a single toggle.
    Press({PadButton::RightShoulder});
    go(PadButton::Down, only);
    go(PadButton::Down, *rows.back());  // past the list, which is nearer
}

// While Ready cannot be pressed, the pad begins with Copy and passes over the buttons that lead
// away. When Ready starts to work the focus jumps to it, but once the player has pressed Up it
// stays where he went.
TEST_F(Controls, APadBeginsWithWhatOneMostLikelyWants) {
    Button& copy = page.Button("Copy the line");
    page.BackButton("Leave");
    page.FooterButton("Quit").leadsOut = true;
    Button& ready = page.MainButton("Ready");
    ready.interactable = false;
    Frames();
    Press({PadButton::RightStick});
    EXPECT_TRUE(copy.HasFocus());
    ready.interactable = true;
    Frames();
    EXPECT_TRUE(ready.HasFocus()) << "it works now, and the player has gone nowhere yet";
    Press({PadButton::Up});
    Frames();
    EXPECT_TRUE(copy.HasFocus());
}

// Whoever goes on pressing A while a world loads wants to get in.
TEST_F(Controls, APadLeavesNoPageThatOnlyWaits) {
    // As long as this label has text, South must not press Back, though it is the one button on
    // the page. Clearing the text ends the wait and the same press leaves.
    Label& wait = page.Waiting("Entering the world");
    Button& back = page.BackButton();
    bool hasLeft = false;
    back.Clicked.Add([&] { hasLeft = true; });
    Frames();
    for (const PadButton button : {PadButton::RightStick, PadButton::South, PadButton::South}) Press({button});
    EXPECT_FALSE(hasLeft);
    wait.text = {};  // it has failed
    Frames(2);
    Press({PadButton::South});
    EXPECT_TRUE(hasLeft);
}

// South opens the list and East closes it. The closing must not count as leaving the field, or the
// focus would be free to go to the main button.
TEST_F(Controls, APadStaysAtAListThatItCloses) {
    page.MainButton("Send");
    Dropdown& region = page.FormRow("Region").Dropdown({"Europe", "Asia"});
    Frames();
    region.Focus();
    for (const PadButton button : {PadButton::South, PadButton::East}) Press({button});
    Frames();
    EXPECT_TRUE(region.HasFocus() && !region.IsLeftByEscape());
}

TEST_F(Controls, TypingMovesNothingUntilTheFocusEnds) {
    TextField& field = page.Field();
    // Five ways to end the focus. Destroying the field has to come last, since every round focuses
    // it again; a hidden panel is brought back by Show at the top of the loop.
    const std::function<void()> ends[] = {[&] { Press({Key::Escape}); }, [&] { Press({Key::Return}); },
                                          [&] {
                                              Click({5, 5});
                                          },
                                          [&] { page.Panel().Hide(); }, [&] { DestroyNow(&field.Owner()); }};
    for (const auto& end : ends) {
        page.Panel().Show();
        field.Focus();
        input.Press(Key::W);
        Type("w");
        // W is held down, yet the axis stays at 0 because the field takes the key. After the focus
        // has ended, a new press counts as 1.
        EXPECT_EQ(input.RawAxis("Vertical"), 0);
        input.Release(Key::W);
        end();
        input.Press(Key::W);
        EXPECT_EQ(input.RawAxis("Vertical"), 1);
        input.Release(Key::W);
        Frames();
    }
}

TEST_F(Controls, AListScrollsByWheelDragAndBarAndADragIsNoClick) {
    const Box list = page.List("No servers");
    EXPECT_NE(FindElement("No servers"), nullptr);
    // The handler fails the test on any click, because the drags below begin or end over rows and
    // must not press them.
    for (int i = 0; i < 100; ++i) list.ListRow(fmt::format("Server {}", i)).Get<Button>().Clicked.Add([] { ADD_FAILURE(); });
    EXPECT_EQ(FindElement("No servers"), nullptr);
    ScrollView& view = list.Get<ScrollView>();
    const float top = At("Server 5").y;

    input.TurnWheel(-1);
    Point(At(view));
    // Screen heights grow upwards, so scrolling down raises the rows: 66 for one notch of the
    // wheel, then 34 more by the drag, 100 in all.
    EXPECT_NEAR(At("Server 5").y, top + 66, 0.1f);
    Drag(At(view), At(view) + Vec2(0, 34));
    EXPECT_NEAR(At("Server 5").y, top + 100, 0.1f);
    // The bar lies just right of the view's own area, hence the +8. Pulling it to the bottom
    // brings Position to 0, which is the end of the list.
    const Vec2 bar = ScreenArea(view.Owner()).High + Vec2(8, -20);
    Drag(bar, {bar.x, 0});
    EXPECT_EQ(view.Position(), 0);
    EXPECT_EQ(WhyNotClickable(*Ref(FindElement("Server 99"))), "");
    EXPECT_EQ(WhyNotClickable(*Ref(FindElement("Server 0"))), "is not on the screen");
    EXPECT_THAT(LayoutFaults(), IsEmpty());
}

TEST_F(Controls, ALogFollowsItsEndUnlessThePlayerReadsFurtherUp) {
    Label& log = page.Log();
    ScrollView& view = *log.Owner().GetInParents<ScrollView>();
    const auto addLines = [&] {
        for (int i = 0; i < 20; ++i) log.text += "line\n";
        Painted();
    };
    addLines();
    addLines();
    EXPECT_EQ(view.Position(), 0);
    // Scrolled away from the end, the view has to hold its Offset, measured from the top. Were
    // Position held instead, the lines being read would move with every line added.
    view.ScrollBy(-100);
    const float offset = view.Offset();
    addLines();
    EXPECT_NEAR(view.Offset(), offset, 0.01f);
}

// Time stands still at scale 0, but the fade is still running after 8 frames, over after 10, and
// the toast is gone after 255.
TEST_F(Controls, PanelsFadeInAPauseToo) {
    stage.Time.Scale = 0;
    Toast& toast = screen.Toast();
    toast.Say("Saved");
    Frames(8);
    EXPECT_TRUE(IsFading());
    Frames(2);
    EXPECT_FALSE(IsFading());
    Frames(245);
    EXPECT_FALSE(toast.Owner().IsActive());
}

// Mixes clicks, drags, touches, wheel turns and keys over two pages full of controls. Lifts may
// come without a touch and typed text holds a combining accent and a broken byte, so odd orders
// and odd input are part of the test.
TEST_F(Controls, RandomInputBreaksNothing) {
    const Tabs& tabs = page.Tabs({"One", "Two"});
    for (const Ref<SceneObject>& tab : tabs.pages) {
        Box(*tab).FormRow("Name").Field().mostLetters = 2000;
        Box(*tab).Password();
        Box(*tab).Dropdown(std::vector<std::string>(12, "Option"));
        Box(*tab).Slider();
        const Box list = Box(*tab).List("");
        for (int i = 0; i < 12; ++i) list.Toggle("Row");
    }
    constexpr Key Keys[] = {Key::Tab, Key::Left, Key::Right, Key::Down,   Key::Home, Key::Backspace, Key::Delete,
                            Key::A,   Key::X,    Key::V,     Key::Return, Key::Y,    Key::Z};
    // Three pastes of 700 make 2100 letters, which goes beyond the 2000 that the name fields take,
    // so the limit is reached too.
    input.SetClipboard(std::string(700, 'x'));
    // Not seeded from outside, so it yields the same numbers on each run and the step in a failure
    // message can be found again.
    std::minstd_rand random;
    const auto point = [&] { return Vec2(340 + random() % 600, random() % 720); };
    const std::function<void()> acts[] = {
        [&] { Click(point()); },
        [&] { Drag(point(), point()); },
        [&] { input.Touch(static_cast<int>(random() % 3), point()); },
        [&] { input.Lift(static_cast<int>(random() % 3)); },
        [&] { input.TurnWheel(static_cast<float>(random() % 7) - 3); },
        [&] { Type("e\u0301 Ж\xFF"); },
        [&] { Press({Keys[random() % std::size(Keys)]}); },
        [&] {
            Press({Key::Shift, Keys[random() % std::size(Keys)]});
        },
        [&] {
            Press({Key::Control, Keys[random() % std::size(Keys)]});
        },
    };
    // Every step is painted, but faults are looked for at each 50th, 60 times in all, which keeps
    // the run short.
    for (int step = 0; step < 3000; ++step) {
        acts[random() % std::size(acts)]();
        Painted();
        if (step % 50 != 0) continue;
        ASSERT_THAT(LayoutFaults(), IsEmpty()) << "step " << step;
    }
}

void DrawNothing(LayerCanvas&, World&, const Camera&) {}
// Registers a layer of the test's own at start-up, so that the lookup by name below finds one
// whatever other layers exist.
DEBUG_LAYER("nothing", "Draws nothing", DrawNothing);

TEST_F(Controls, F3OpensAPanelThatPausesAndSwitchesLayers) {
    const DebugLayer& layer = *std::ranges::find(DebugLayers(), "nothing", &DebugLayer::Name);
    // A scale other than 1 shows that the end of the pause brings back the earlier speed and not
    // simply normal speed.
    stage.Time.Scale = 2;
    Press({Key::F3});
    Frames(40);
    EXPECT_NE(FindElement("60 frames a second"), nullptr);
    EXPECT_THAT(LayoutFaults(), IsEmpty());
    // The first round switches pause and layer on, the second switches both off with the same
    // clicks.
    for (const bool isOn : {true, false}) {
        Click(At("Pause"));
        Click(At("nothing"));
        EXPECT_EQ(stage.Time.Scale, isOn ? 0 : 2);
        EXPECT_EQ(layer.IsOn, isOn);
    }
    Press({Key::F3});
    Frames(10);
    EXPECT_EQ(FindElement("Pause"), nullptr);
}

}  // namespace
}  // namespace engine::ui
