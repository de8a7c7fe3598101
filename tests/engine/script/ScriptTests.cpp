/*
 * Plays script lines against a small form and checks what the form made of them. The fixture loads
 * a scene whose PostOffice builds the screen, and its buttons and draggable slots report to one
 * news label. Play runs the lines and moves the stage on by a frame at a time, so waits, tweens
 * and delayed calls pass in the game's time. The tests then read the label, the walked distance or
 * the log.
 */
#include "engine/script/Script.h"

#include "engine/base/Screen.h"
#include "engine/input/Input.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Tween.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OnScreen.h"
#include "tests/engine/scene/TestContent.h"

#include <malloc.h>

namespace engine {

// Can be dragged onto another one, and says so.
struct Parcel : Component, ui::DragListener, ui::DropListener {
    Ref<ui::Label> news;

    void OnBeginDrag(const ui::Pointer&) override { news->text += fmt::format("{} lifted. ", Name()); }
    void OnDrop(const ui::Pointer& pointer) override {
        news->text += fmt::format("{} on {}. ", pointer.Dragged->Name(), Name());
    }
};
COMPONENT(Parcel) { field("news", &Parcel::news); }

struct PostOffice : Component {
    Ref<ui::TextField> name;
    Ref<ui::Button> send, closed, far;
    Ref<ui::Label> news;
    Ref<ui::Panel> dialog;
    // Sums the raw axes times the length of the frame, so an axis held at 1 for 2 seconds adds 2.
    Vec2 Walked{0, 0};  // seconds

    void OnCreate() override {
        // The field is read when the 2 seconds are over, not at the click, so a script has to wait
        // for the answer.
        send->Clicked.Add(this, [this] { CallLater(*this, 2, [this] { news->text = "Sent for " + name->Text(); }); });
        far->Clicked.Add(this, [this] { dialog->Show(); });
        // This turn never ends and the tween below lasts 5 seconds, so a script that waited for
        // all motion to stop would not get past its first line.
        TweenTurn(GetStage().Create("Sign"), {0, 360, 0}, {.Seconds = 1, .Loops = TweenTiming::Forever});
        StartTween(*this, {.Seconds = 5}, [](float) {});
    }
    void OnFrame() override {
        const Input& input = Input::Current();
        Walked += Vec2(input.RawAxis("Horizontal"), input.RawAxis("Vertical")) * GetStage().Time.Now().Delta;
    }
};
COMPONENT(PostOffice) {}

SCREEN(PostOffice) {
    const ui::Box page = screen.Page("Post office", {.ShowsScene = true, .IsFull = true});
    self.name = page.FormRow("Name").Field();
    self.news = page.Paragraph("");
    const ui::Box slots = page.Row();
    // All four slots write to the same label, so its text also shows the order in which they were
    // lifted and dropped on.
    for (int i = 1; i <= 4; ++i)
        ui::Box(slots.Slot().Owner()).Named(fmt::format("Slot {}", i)).Object().Add<Parcel>().news = self.news;
    const ui::Box list = page.List("No counters").Tall();
    // Each turn overwrites the last, so far ends as the button of "Counter 20", and that one opens
    // the dialog.
    for (int i = 1; i <= 20; ++i) self.far = list.ListRow(fmt::format("Counter {}", i)).Get<ui::Button>();
    self.closed = page.BackButton("Closed");
    self.closed->interactable = false;
    self.send = page.MainButton("Send");
    self.dialog = screen.Dialog("Wait here").Panel();
}

namespace {

struct Scripts : TestContent {
    Scripts() : TestContent(StageMode::Playing) {
        // The path is relative, so the tests have to run in the folder that holds content.
        std::filesystem::copy("content/Interface", File("Interface"), std::filesystem::copy_options::recursive);
        Write("Scenes.asset", "SceneList\n  scenes\n    - Post\n");
        Write("Post.scene", "object \"Office\"\n  PostOffice\n");
        stage->LoadScene("Post");
    }
    ~Scripts() override {
        // Keys that a script left down and a size that it chose would otherwise reach the next
        // test.
        Input::Current() = {};
        Screen::SetSize({1280, 720});
    }
    PostOffice& Office() { return *stage->FindFirst<PostOffice>(); }
    bool Play(std::string_view lines) {
        // False means that a line failed; the reason is in the log.
        return Script("test", lines).Run([&] { stage->Frame(); });
    }
};

TEST_F(Scripts, FillInAFormWithoutWalkingAway) {
    // The second line replaces the text of the first, and the one without a field goes on where
    // the typing stopped, which gives wd "Zoë" Жанна. The text begins with w and d because W also
    // walks: if typed letters counted as held keys, Walked would not stay zero.
    EXPECT_TRUE(Play(R"(
        type "Name" "Bob"   # replaced by the next line
        type "Name" "wd \"Zoë\" "
        type "Жанна"
        click "Send"
        see "Sent for wd \"Zoë\" Жанна"
        size 800 600
        picture unseen.png)"));
    EXPECT_EQ(Office().Walked, Vec2(0));
}

TEST_F(Scripts, HoldKeysAndSticksForTheirTime) {
    // The last number of hold is its time, so W for 2 seconds gives y = 2. The stick stays at -1
    // until it is set back, and half a second of that gives x = -0.5.
    EXPECT_TRUE(Play("click \"Send\"\nhold W Shift 2\nwait 1\npad LeftStick -1 0\nwait 0.5\npad LeftStick 0 0\npad South"));
    EXPECT_NEAR(Office().Walked.y, 2, 1e-3f);
    EXPECT_NEAR(Office().Walked.x, -0.5f, 0.02f);
    // A key that is down stays down over both waits and adds 2 to the 2 from before. The last wait
    // comes after the release and adds nothing, so y ends at 4.
    EXPECT_TRUE(Play("keys down W\nwait 1\nwait 1\nkeys up W\nwait 1"));
    EXPECT_NEAR(Office().Walked.y, 4, 0.05f);
}

TEST_F(Scripts, DragWithTheMouseAndWithTwoFingersAtOnce) {
    // The first line for a finger puts it down, the next moves it and "up" lets go. Finger 0 lifts
    // its slot first, but finger 1 is released first, so "Slot 2 on Slot 4" comes before "Slot 1
    // on Slot 3".
    EXPECT_TRUE(Play(R"(
        drag "Slot 4" "Slot 1"
        finger 0 "Slot 1"
        finger 1 "Slot 2"
        finger 0 "Slot 3"
        finger 1 "Slot 4"
        finger 1 up
        finger 0 up)"));
    EXPECT_EQ(Office().news->text,
              "Slot 4 lifted. Slot 4 on Slot 1. Slot 1 lifted. Slot 2 lifted. Slot 2 on Slot 4. Slot 1 on Slot 3. ");
}

TEST_F(Scripts, AFailureNamesTheLineAndTheScreen) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"\nsee \"Bank\"", "test:2: see \"Bank\": after 10 s, \"Bank\" is not there\nOn the screen: \"Post office\""},
        {"gone \"Post\"", "is still there"},
        {"click \"Closed\"", "\"Closed\" is disabled"},
        {"type \"Slot 1\" \"x\"", "test:1: type …: \"Slot 1\" takes no text"},
        {"click Send", "must be a number"},
        {"see \"Post", "closing quote"},
        {"hold W", "the time in seconds is missing"},
        {"press Enter", "there is no key \"Enter\""},
        {"wait nan", "must be a number"},
        {"pad South 1 2", "one word too many"},
        {"click \"Counter 20\"\nsee \"Wait here\"\nclick \"Send\"", "test:3: click \"Send\": after 10 s, \"Send\" is covered"}};
    for (const auto& [lines, message] : cases) {
        const LogCapture log;
        EXPECT_FALSE(Play(lines));
        // A script stops at its first failure, with one error as the last line of the log.
        ASSERT_EQ(log.Count(LogLevel::Error), 1) << lines;
        EXPECT_THAT(log.Lines().back().Text, testing::HasSubstr(message));
    }
}

TEST_F(Scripts, APictureFailsWhenElementsLeaveTheScreenAndIsKept) {
    SceneObject& slots = *stage->Find("Slot 1")->Parent();
    // The row was laid out with 4 slots; 40 more push some of them off the screen.
    for (int i = 0; i < 40; ++i) ui::Box(slots).Slot();
    std::vector<std::string> saved;
    Script script("test", "picture crowded.png");
    // Notes the name in place of writing a picture; the value after the comma reports success. The
    // crowded picture is still saved, and the one of the failure follows it.
    script.SavePicture = [&](const std::string& file) { return saved.push_back(file), true; };
    const LogCapture log;
    EXPECT_FALSE(script.Run([&] { stage->Frame(); }));
    EXPECT_TRUE(log.Contains("the layout has faults"));
    EXPECT_THAT(saved, testing::ElementsAre("crowded.png", "script-failed.png"));
}

TEST_F(Scripts, EachPeerPlaysTheSameLines) {
    // Two games run side by side in one process, each with a peer, a stage and a script of its
    // own.
    struct Guest {
        Peer Self{"Guest"};
        std::optional<Stage> Game;
        Script Lines{"test", "type \"Name\" \"Ann\"\nclick \"Send\"\nsee \"Sent for Ann\""};
    } guests[2];
    const auto each = [&](const auto& work) {
        // The scope is a temporary that lasts until work returns, so the peer is current for just
        // that call.
        for (Guest& guest : guests) work(guest, Peer::Scope(guest.Self));
    };
    each([](Guest& guest, const Peer::Scope&) { guest.Game.emplace().Create("Office").Add<PostOffice>(); });
    // The guests take turns frame by frame, so input or focus that they shared would mix up their
    // forms. The 150 frames have to cover the 2 seconds before the answer appears.
    for (int frame = 0; frame < 150; ++frame)
        each([](Guest& guest, const Peer::Scope&) { guest.Lines.Step(), guest.Game->Frame(); });
    each([](Guest& guest, const Peer::Scope&) {
        EXPECT_EQ(guest.Lines.Step(), Script::State::Done);
        // The stage has to go while its peer is current; at the end of the test no scope would be
        // open for it.
        guest.Game.reset();
    });
}

TEST_F(Scripts, ASceneIsReplacedAThousandTimesInMidDrag) {
    size_t bytes = 0;
    Input& input = Input::Current();
    for (int round = 0; round < 1000; ++round) {
        input.PlaceMouse(ui::ScreenArea(*ui::FindElement("Slot 1")).Center());
        input.Press(MouseButton::Left);
        // Moving 30 to the side with the button down is what starts the drag.
        input.PlaceMouse(*input.MousePosition() + Vec2(30, 0));
        stage->Frame();
        ASSERT_EQ(Office().news->text, "Slot 1 lifted. ");
        // The scene is replaced while the slot is held, and the release comes in the same frame.
        // The empty label shows that the new office hears nothing of the old drag.
        Scenes::Load("Post");
        input.PlaceMouse(*input.MousePosition() + Vec2(30, 0));
        input.Release(MouseButton::Left);
        stage->Frame();
        ASSERT_EQ(Office().news->text, "");
        // Measured after 101 rounds, so what is allocated once in the beginning does not count.
        // The 899 rounds that follow may keep 10,000 bytes together, about 11 each.
        if (round == 100) bytes = ::mallinfo2().uordblks;
    }
    EXPECT_LT(::mallinfo2().uordblks, bytes + 10'000) << "less than 12 bytes a round";
}

}  // namespace
}  // namespace engine
