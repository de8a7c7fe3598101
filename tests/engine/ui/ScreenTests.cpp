/*
 * Checks when the elements of a screen are built, and where toasts, banners and key hints end up.
 * A SCREEN function builds the elements of its component, and it and the OnCreate hooks add to one
 * shared string, whose order the tests compare. Layout tests compare areas in which y grows
 * upwards. The tests with files write scenes and templates as text first, and then load them.
 */
#include "Player.h"
#include "tests/engine/scene/TestContent.h"

namespace engine::ui {
namespace {

// Global, because hooks and SCREEN functions know no fixture. It outlives a test, so the fixtures
// clear it, and std::exchange reads and empties it in one step.
std::string told;

struct Line final : Component {
    Ref<Label> label;
    void OnCreate() override { told += "line " + label->text + ", "; }
};
COMPONENT(Line) { field("label", &Line::label); }

struct Greeting final : Component {
    std::string title = "Hello";
    Ref<SceneObject> lines;
    Ref<Line> lineTemplate;
    // The SCREEN function sets lines, so an empty reference here would mean that the hook ran
    // before the elements were built.
    void OnCreate() override { told += lines ? "create, " : "too early, "; }
};
COMPONENT(Greeting) {
    field("title", &Greeting::title);
    field("lines", &Greeting::lines);
    field("lineTemplate", &Greeting::lineTemplate);
}
SCREEN(Greeting) {
    told += "build " + self.title + ", ";
    const Box page = screen.Page(self.title);
    const auto addLine = [](const Box& to, std::string text) -> Line& {
        const Box row = to.Row();
        Line& line = row.Object().Add<Line>();
        line.label = row.Text(std::move(text));
        return line;
    };
    addLine(page, "first");
    // Stays empty at first, as the place for copies of lineTemplate.
    self.lines = page.Column();
    // A line among the templates is not created in the sense of its hook: "line copied" is told
    // only once a copy of it is made.
    self.lineTemplate = addLine(screen.Templates(), "copied");
}

struct Banner final : Component {
    Ref<Label> label;
};
COMPONENT(Banner) { field("label", &Banner::label); }
// Builds right where the component is, without a page or corner of its own, so that another screen
// can line it up.
SCREEN(Banner) { self.label = screen.Here().Plate().Text(""); }

struct Guide final : Component {};
COMPONENT(Guide) {}
SCREEN(Guide) { screen.Keys().KeyHint("W", "Walk"); }

struct Screens : Player {
    Screens() { told.clear(); }
};

TEST_F(Screens, AreBuiltOnceBeforeAnyHookAndCopiesAreNot) {
    Greeting& greeting = stage.Create("Greeting").Add<Greeting>();
    EXPECT_EQ(std::exchange(told, ""), "build Hello, create, line first, ");
    // The copy takes the finished elements along, so "build" is not told again.
    Greeting& copy = stage.Copy(greeting);
    DestroyNow(&greeting.Owner());
    // The original is gone by now. This works only if the references of the copy lead to its own
    // column and its own template.
    stage.Copy(*copy.lineTemplate, copy.lines.Get());
    EXPECT_EQ(told, "create, line first, line copied, ");
    EXPECT_THAT(TextsOnScreen(), testing::ElementsAre("Hello", "first", "copied"));
}

TEST_F(Screens, PartsWithScreensOfTheirOwnLineUpInAnother) {
    const Banner& original = stage.CreateTemplate("Banner").Add<Banner>();
    const Box corner = screen.Corner(Corner::Top);
    for (const char* text : {"Ann has won", "Omar has left"}) stage.Copy(original, &corner.Object()).label->text = text;
    Frames();
    // The first copy stands above the second, and their middles are 64 units apart.
    EXPECT_FLOAT_EQ(At("Ann has won").y - At("Omar has left").y, 64);
    EXPECT_THAT(LayoutFaults(), testing::IsEmpty());
}

TEST_F(Screens, ShowNoToastOverThatOfAnotherColumn) {
    // Two separate columns in the same corner, so only their mutual regard keeps the toasts apart.
    ToastColumn *news = &screen.ToastColumn(Corner::TopRight), *phone = &screen.ToastColumn(Corner::TopRight);
    news->Say("Ben joined the game");
    news->Say("Carl joined the game");
    phone->Say("low on stock, losing money here boss");
    Frames(5);
    // The top of the phone's column lies below the bottom of the news.
    EXPECT_LT(ScreenArea(phone->Owner()).High.y, ScreenArea(news->Owner()).Low.y);
}

TEST_F(Screens, ShowNoToastOverTheClockOfAMatchOrOverAnotherToast) {
    const Label& clock = screen.Corner(Corner::Top).Plate().Heading("Round 2   1:58");
    Toast *first = &screen.Toast(), *second = &screen.Toast();
    for (Toast* toast : {first, second}) toast->Say("The picture is simpler now");
    Frames(60);
    EXPECT_LT(ScreenArea(first->Owner()).High.y, ScreenArea(clock.Owner()).Low.y);
    EXPECT_LT(ScreenArea(second->Owner()).High.y, ScreenArea(first->Owner()).Low.y);
    // Clock, first toast and second toast go downwards, but the last one must still be in the
    // upper half.
    EXPECT_GT(ScreenArea(second->Owner()).Low.y, Screen::Size().y / 2);
}

TEST_F(Screens, KeepAWarningInTheMiddleWhereAMarkMoves) {
    Toast& warning = screen.Toast();
    const Box mark = screen.Corner(Corner::Top);
    mark.Text("Where the guns point");
    // Both are anchored to the middle, so at height 0 the mark lies right on the warning, and at
    // -100 it has moved away below. The warning may give way to neither.
    for (Rect* rect : {&*warning.Owner().Get<Rect>(), &mark.Get<Rect>()}) rect->Anchor({0.5f, 0.5f});
    warning.Say("The land ends here");
    for (const float height : {0.0f, -100.0f}) {
        mark.Get<Rect>().position.y = height;
        Frames(5);
        const Area area = ScreenArea(warning.Owner());
        EXPECT_NEAR((area.Low.y + area.High.y) / 2, Screen::Size().y / 2.0f, 1) << height;
    }
}

TEST_F(Screens, ShowNoToastOverAButton) {
    Toast& toast = screen.Toast();
    const Button& button =
        screen.Page("Page", {.IsFull = true}).Header().Button("As long as several buttons that stand there side by side");
    toast.Say("Long enough for several lines of text in a toast");
    Frames(40);
    // The toast may not get out of the way by rising above the button, so it has to end up below
    // or beside it.
    EXPECT_GT(ScreenArea(button.Owner()).High.y, ScreenArea(toast.Owner()).High.y);
    EXPECT_FALSE(CoversControl(toast.Owner()));
}

TEST_F(Screens, HideTheListOfKeysUntilItIsWantedAgain) {
    const Guide& original = stage.CreateTemplate("Guide").Add<Guide>();
    const Guide& visit = stage.Copy(original);
    EXPECT_TRUE(IsOnScreen("Walk"));
    Press({Key::H});
    EXPECT_FALSE(IsOnScreen("Walk"));
    EXPECT_TRUE(IsOnScreen("Show the keys again"));
    DestroyNow(&visit.Owner());
    // A new copy, made after the first one is destroyed, is hidden from the start: the choice
    // outlives the screen on which it was made.
    stage.Copy(original);
    Frames();
    EXPECT_FALSE(IsOnScreen("Walk"));
    EXPECT_TRUE(IsOnScreen("Show the keys again"));
    Press({Key::H});
    EXPECT_TRUE(IsOnScreen("Walk"));
}

struct ScreensInFiles : TestContent {
    ScreensInFiles() : TestContent(StageMode::Playing) {
        // Screens need the content of the interface, which is copied to where this test's own
        // files are.
        std::filesystem::copy("content/Interface", File("Interface"));
        told.clear();
    }
};

TEST_F(ScreensInFiles, AreBuiltFromTheirDataAlsoWhenInactiveOrATemplate) {
    Write("Menu.scene", "object \"Menu\" inactive\n  Greeting\n    title \"Menu\"\n");
    Write("Banner.template", "object \"Banner\"\n  Greeting\n    title \"Banner\"\n");
    stage->LoadScene("Menu");
    const SceneObject& banner = *Assets::LoadTemplate("Banner");
    // Both are built as they are loaded, but neither tells "create", as the one is inactive and
    // the other a template.
    EXPECT_EQ(std::exchange(told, ""), "build Menu, build Banner, ");
    stage->Copy(banner);
    // Copying the template runs the hooks on the elements that it already has, without a second
    // build.
    EXPECT_EQ(told, "create, line first, ");
}

TEST_F(ScreensInFiles, AreNeverSavedWithTheirElements) {
    Write("Menu.scene", "object \"Menu\"\n  Greeting\n");
    const LogCapture log;
    EXPECT_FALSE(stage->SaveScene(*stage->LoadScene("Menu"), "Saved"));
    EXPECT_FALSE(std::filesystem::exists(File("Saved.scene")));
}

TEST(ScreensInATool, StayDataUntilTheStagePlays) {
    Stage stage(StageMode::Editing);
    const Greeting& greeting = stage.Create("Greeting").Add<Greeting>();
    // While the stage is being edited the component has its data but no children. Play() then
    // builds the page, named by its title.
    EXPECT_EQ(greeting.Owner().ChildCount(), 0);
    stage.Play();
    EXPECT_NE(FindElement("Hello"), nullptr);
}

TEST_F(Screens, LoadNoFontWhileNobodyLooks) {
    const int before = LoadedFontCount();  // 0, unless other tests ran in this process
    stage.Create("Greeting").Add<Greeting>();
    const Box page = screen.Page("Server");
    page.Log().text = "Ann has joined";
    page.Field().SetText("Ann");
    page.Monospaced("Players: 1/16");
    // Text of several kinds lives through 30 frames, but nothing asks for its area or draws it.
    Frames(30);
    EXPECT_EQ(LoadedFontCount(), before);
}

}  // namespace
}  // namespace engine::ui
