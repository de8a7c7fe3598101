/*
 * Checks where elements land on the screen, what covers or cuts them, and what is painted. Some
 * tests place bare rectangles on a canvas and compare whole pixels; others build pages, plates and
 * speech in the world through the screen builder and ask LayoutFaults, WhyNotClickable or
 * TextsOnScreen. Positions can be read right after a change, whereas fades and the choice of whose
 * words are shown need frames to run first. The screen starts at 1280 by 720, which the expected
 * numbers rest on.
 */
#include "Player.h"
#include "engine/render/SceneCamera.h"
#include "engine/ui/OneFrame.h"

#include <glm/geometric.hpp>

namespace engine::ui {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct Layouts : Player {
    SceneObject& canvas = stage.Create("Canvas").Add<Canvas>().Owner();

    // Anchored to the parent's lower left corner, so positions count from there unless a test
    // anchors it anew. The image makes the rectangle something that can be painted and hit by the
    // pointer.
    Rect& Add(SceneObject& parent, Vec2 size, std::string name = "Box") {
        Rect& rect = stage.Create(std::move(name), &parent).Add<Rect>();
        rect.Owner().Add<Image>();
        rect.Anchor({0, 0});
        rect.size = size;
        return rect;
    }
    SceneObject& AddLayout(Vec2 size, const Arrangement& arrangement) {
        SceneObject& object = Add(canvas, size).Owner();
        // Assigns just the Arrangement part of the new Layout, so tests can name the few settings
        // they need and the component's other state stays untouched.
        static_cast<Arrangement&>(object.Add<Layout>()) = arrangement;
        return object;
    }
    // Left, bottom, width and height in whole pixels.
    static std::array<int, 4> Of(const Component& element) {
        const Area area = ScreenArea(element.Owner());
        const Int2 low(glm::round(area.Low)), size(glm::round(area.Size()));
        return {low.x, low.y, size.x, size.y};
    }
};

// The scale is the smaller of width / 1280 and height / 720. At 2400 by 1080 these are 1.875 and
// 1.5, so 1.5 counts: the box is 150 wide and begins at 2400 - 30 - 150 = 2220. At 640 by 600 it
// is 0.5, which gives 640 - 10 - 50 = 580.
TEST_F(Layouts, ACanvasScalesByItsTighterSideAndGrowsAlongTheOther) {
    Rect& corner = Add(canvas, {100, 40});
    corner.Anchor({1, 1});
    corner.position = {-20, -8};
    EXPECT_THAT(Of(corner), ElementsAre(1160, 672, 100, 40));
    Screen::SetSize({2400, 1080});
    EXPECT_THAT(Of(corner), ElementsAre(2220, 1008, 150, 60));
    Screen::SetSize({640, 600});
    EXPECT_THAT(Of(corner), ElementsAre(580, 576, 50, 20));
}

TEST_F(Layouts, AnElementTurnsAndScalesAboutItsPivot) {
    Rect& hand = Add(canvas, {100, 10});
    hand.MoveTo({300, 300});
    hand.Owner().SetLocalRotation(AngleAxis(90, Forward));
    // Doubled and turned, the 100 by 10 box stands 200 high and 20 wide, to the left of its pivot
    // at 300. The 0 for depth must not make it vanish.
    hand.Owner().SetLocalScale({2, 2, 0});
    EXPECT_THAT(Of(hand), ElementsAre(280, 300, 20, 200));
    EXPECT_EQ(ElementAt({290, 480}), &hand.Owner());
    // This point would lie in the box if it were scaled but not turned, so the hit test has to
    // follow the turn.
    EXPECT_EQ(ElementAt({350, 305}), nullptr);
    hand.Owner().SetLocalScale(Zero);
    EXPECT_EQ(ElementAt({300, 300}), nullptr);
    EXPECT_THAT(Painted().Quads(), IsEmpty());
}

// Of 440, the padding takes 20, two gaps 20 and the fixed box 100. The other 300 are split 1 to 2
// into 100 and 200.
TEST_F(Layouts, ARowSharesWhatIsLeftAndFollowsItsChildren) {
    SceneObject& row = AddLayout({440, 50}, {.flow = Flow::Row, .gap = 10, .padding = {10, 5}, .across = Align::End});
    Rect &fixed = Add(row, {100, 20}), &one = Add(row, {0, 20}), &two = Add(row, {0, 20});
    one.share.x = 1;
    two.share.x = 2;
    EXPECT_THAT(Of(one), ElementsAre(120, 5, 100, 20));
    EXPECT_THAT(Of(two), ElementsAre(230, 5, 200, 20));
    two.Owner().SetSiblingIndex(0);
    EXPECT_THAT(Of(fixed), ElementsAre(220, 5, 100, 20));
    // An inactive child gives up its gap as well as its share: 440 - 20 - 10 - 100 = 310.
    two.Owner().SetActive(false);
    EXPECT_THAT(Of(one), ElementsAre(120, 5, 310, 20));
    DestroyNow(&fixed.Owner());
    EXPECT_THAT(Of(one), ElementsAre(10, 5, 420, 20));
}

// Three cells of 50 and two gaps of 10 fill the width of 170 exactly, so seven cells need three
// rows. The fitted height is 170 too, which puts the top row at 120 and the seventh cell at the
// bottom left.
TEST_F(Layouts, AGridFillsRowsFromTheTopAndFitsItsHeight) {
    SceneObject& grid = AddLayout({170, 0}, {.flow = Flow::Grid, .gap = 10, .across = Align::Start});
    grid.Get<Rect>()->fitsHeight = true;
    std::vector<Rect*> cells;
    for (int i = 0; i < 7; ++i) cells.push_back(&Add(grid, {50, 50}));
    EXPECT_THAT(Of(*cells[2]), ElementsAre(120, 120, 50, 50));
    EXPECT_THAT(Of(*cells[6]), ElementsAre(0, 0, 50, 50));
}

TEST_F(Layouts, ALongNameGivesWayAndItsNeighboursDoNot) {
    const Box row = screen.Corner(Corner::TopLeft).Row();
    Label& name = row.Text("Ann");
    Button& button = row.Button("Invite");
    // Measured while the name is short. With the long name the button must keep this width and
    // still end inside the row, so it is the label that shrinks.
    const int width = Of(button)[2];
    name.text = std::string(60, 'W');
    EXPECT_EQ(Of(button)[2], width);
    EXPECT_EQ(Of(button)[0] + width, 424);
    EXPECT_THAT(LayoutFaults(), IsEmpty());
}

// The corner of 50 makes the mask a circle around (50, 50). The first point is 45 away from the
// middle and inside, the second about 64 and outside, though within the square. ScreenArea knows
// only the square and cuts the map to 100 by 100.
TEST_F(Layouts, ARoundMaskCutsWhatThePointerReaches) {
    SceneObject& mask = Add(canvas, {100, 100}).Owner();
    mask.Add<Mask>().corner = 50;
    const Rect& map = Add(mask, {400, 400});
    EXPECT_EQ(ElementAt({50, 95}), &map.Owner());
    EXPECT_EQ(ElementAt({95, 95}), nullptr);
    EXPECT_THAT(Of(map), ElementsAre(0, 0, 100, 100));
}

TEST_F(Layouts, ACanvasInTheWorldFollowsTheCameraAndLiesBehindTheScreens) {
    SceneObject& camera = stage.Create("Camera").Add<SceneCamera>().Owner();
    camera.SetTag("MainCamera");
    SceneObject& car = stage.Create("Car");
    car.SetPosition({0, 0, 10});
    Button& enter = ScreenBuilder(car).InWorld().Button("Enter");
    EXPECT_NEAR(glm::distance(At(enter), Vec2(640, 360)), 0, 0.01f);
    camera.SetRotation(AngleAxis(20, Up));
    EXPECT_LT(At(enter).x, 500);
    EXPECT_EQ(WhyNotClickable(enter.Owner()), "");
    // Covers the whole screen. The button in the world lies behind it, however near its car is.
    Add(canvas, {1280, 720}, "Curtain");
    EXPECT_EQ(WhyNotClickable(enter.Owner()), "is covered by \"Curtain\"");
    // With the car behind the camera the answer changes although the curtain is still there: being
    // off the screen is reported before being covered.
    camera.SetRotation(AngleAxis(180, Up));
    EXPECT_EQ(WhyNotClickable(enter.Owner()), "is not on the screen");
}

TEST_F(Layouts, WordsInTheWorldGiveWayToPlatesAndToThoseOfSomebodyNearer) {
    stage.Create("Camera").Add<SceneCamera>().Owner().SetTag("MainCamera");
    const auto say = [&](const char* words, const Vec3& place) {
        SceneObject& speaker = stage.Create("Speaker");
        speaker.SetPosition(place);
        const Box bubble = ScreenBuilder(speaker).InWorld();
        bubble.Text(words);
        // Lets the bubble fade out where it would overlap a plate or the words of somebody nearer.
        bubble.Object().GetInParents<Canvas>()->givesWay = true;
    };
    say("behind", {0.5f, 0, 30});
    say("in front", {0, 0, 20});
    say("aside", {10, 0, 30});
    say("below the clock", {1.2f, 15.8f, 30});
    Frames(60);  // they fade in
    EXPECT_THAT(TextsOnScreen(), testing::Contains("below the clock"));
    screen.Corner(Corner::Top).Plate().Heading("12:34");
    Frames(60);
    // "behind" has given way to the nearer "in front", and "below the clock" to the plate. The
    // order goes from the farthest words to the nearest, with the plate last.
    EXPECT_THAT(TextsOnScreen(), ElementsAre("aside", "in front", "12:34"));
}

// Whoever is already shown keeps the place against small differences. At 9 against 10 the second
// speaker is a little nearer and still stays hidden; at 4 he takes over. Without this margin the
// words would flicker as two people walk.
TEST_F(Layouts, TheWordsOfTwoWhoWalkSideBySideDoNotTakeTurns) {
    stage.Create("Camera").Add<SceneCamera>().Owner().SetTag("MainCamera");
    std::vector<SceneObject*> speakers;
    for (const char* words : {"first", "second"}) {
        speakers.push_back(&stage.Create("Speaker"));
        speakers.back()->SetPosition({0, 0, 10});
        const Box bubble = ScreenBuilder(*speakers.back()).InWorld();
        bubble.Text(words);
        bubble.Object().GetInParents<Canvas>()->givesWay = true;
        Frames(60);
        EXPECT_THAT(TextsOnScreen(), ElementsAre("first"));
    }
    for (const float ahead : {-1.0f, 1.0f, -1.0f}) {
        speakers[1]->SetPosition({0, 0, 10 + ahead});
        Frames(2);
        EXPECT_THAT(TextsOnScreen(), ElementsAre("first")) << ahead;
    }
    speakers[1]->SetPosition({0, 0, 4});
    Frames(2);
    EXPECT_THAT(TextsOnScreen(), ElementsAre("second")) << "somebody much nearer";
}

// A button in the world is held at the border and stays clickable even at 70 degrees, far beyond
// the angle at which the spoken words of the next test disappear.
TEST_F(Layouts, AChoiceInTheWorldStaysWholeAtTheBorder) {
    SceneObject& camera = stage.Create("Camera").Add<SceneCamera>().Owner();
    camera.SetTag("MainCamera");
    SceneObject& street = stage.Create("Street");
    street.SetPosition({0, 0, 10});
    const Box choice = ScreenBuilder(street).InWorld();
    const Button& left = choice.Button("Left");
    choice.Object().GetInParents<Canvas>()->givesWay = true;
    for (const float turn : {0.0f, 40.0f, 70.0f}) {
        camera.SetRotation(AngleAxis(turn, Up));
        Frames(2);
        EXPECT_THAT(LayoutFaults(), IsEmpty()) << turn;
        EXPECT_EQ(WhyNotClickable(left.Owner()), "") << turn;
    }
}

TEST_F(Layouts, WhatSomebodySaysLiesWholeOnTheScreenAndGoesWithHim) {
    SceneObject& camera = stage.Create("Camera").Add<SceneCamera>().Owner();
    camera.SetTag("MainCamera");
    SceneObject& speaker = stage.Create("Speaker");
    speaker.SetPosition({0, 0, 10});
    const Box bubble = ScreenBuilder(speaker).InWorld();
    const Label& words = bubble.Text("It looks like rain today, doesn't it?");
    bubble.Get<Rect>().staysOnScreen = true;
    bubble.Object().GetInParents<Canvas>()->givesWay = true;
    // Tries both borders. At 45 degrees the bubble is pushed back whole onto the screen; at 50 the
    // speaker himself is out of the picture and his words go with him.
    for (const float side : {-1.0f, 1.0f}) {
        camera.SetRotation(AngleAxis(side * 45, Up));
        Frames(60);
        const Area area = ScreenArea(words.Owner());
        EXPECT_TRUE(area.Low.x >= 0 && area.High.x <= 1280) << area.Low.x << " to " << area.High.x;
        EXPECT_TRUE(IsOnScreen("like rain"));
        camera.SetRotation(AngleAxis(side * 50, Up));
        Frames(2);
        EXPECT_FALSE(IsOnScreen("like rain")) << "he has left the picture";
    }
}

TEST_F(Layouts, FaultsAreNamed) {
    Label& label = Add(canvas, {40, 30}).Owner().Add<Label>();
    label.text = "Far too long";
    EXPECT_THAT(LayoutFaults(), IsEmpty()) << "it ends with dots";
    // The same text is no fault while it is shortened with dots. Wrapped, it needs more lines than
    // a height of 30 holds.
    label.overflow = Overflow::Wrap;
    EXPECT_THAT(LayoutFaults(), testing::Contains("\"Far too long\" does not fit its box"));
    DestroyNow(&label.Owner());

    screen.Corner(Corner::TopLeft).Button("One");
    // Two boxes in one corner do not make room for each other, so their buttons lie on top of one
    // another.
    const Box other = screen.Corner(Corner::TopLeft);
    other.Button("Two");
    Frames();
    EXPECT_THAT(LayoutFaults(), testing::Contains("\"Two\" overlaps \"One\""));
    // From 1240 just 40 pixels are left up to the right edge, less than the button needs.
    other.Get<Rect>().position.x = 1240;
    EXPECT_THAT(LayoutFaults(), testing::Contains(HasSubstr("\"Two\" leaves the screen")));
}

// Pages and dialogs lie over each other on purpose, so this overlap is no fault. The later page
// takes the earlier one off the screen until it is hidden, while the dialogs stay above both.
TEST_F(Layouts, APageOrADialogMayCoverAnother) {
    screen.Page("Menu").MainButton("Load");
    const Box loading = screen.Page("Loading");
    for (const char* title : {"Leave?", "Really?"}) screen.Dialog(title).Panel().Show();
    Frames(15);
    EXPECT_THAT(LayoutFaults(), IsEmpty());
    EXPECT_THAT(TextsOnScreen(), testing::ElementsAre("Loading", "Leave?", "Really?"));
    EXPECT_FALSE(IsOnScreen("Menu"));
    loading.Panel().Hide();
    Frames(15);
    EXPECT_TRUE(IsOnScreen("Menu"));
}

TEST_F(Layouts, NothingIsPaintedAnewUntilSomethingChanges) {
    Label& label = screen.Corner(Corner::Top).Text("Score");
    // Lets the fade finish first, since a label still fading in would change the painting by
    // itself.
    Frames(20);
    const uint64_t version = Painted().Version();
    Frames();
    // Assigning the text it already has must not count as a change. The new alpha below does.
    label.text = "Score";
    EXPECT_EQ(Painted().Version(), version);
    label.color.A = 0.5f;
    EXPECT_NE(Painted().Version(), version);
    EXPECT_EQ(Painted().Runs().size(), 1u);
}

// The image makes one quad and the three letters one each, four in all. The image is given by its
// two corners, so its upper right is (30, 20). The last letter ends about one text width after
// 100.
TEST_F(Layouts, WhatIsShownForOneFrameIsGoneInTheNext) {
    ShowImage({{10, 10}, {30, 20}}, {});
    ShowLabel({100, 100}, {.text = "Ann"}, {0, 0});
    ASSERT_EQ(Painted().Quads().size(), 4u);
    EXPECT_EQ(Painted().Quads()[0].Place({1, 1}), Vec2(30, 20));
    EXPECT_NEAR(Painted().Quads()[3].Place({1, 0}).x, 100 + MeasureLabel({.text = "Ann"}).x, 2);
    Frames();
    EXPECT_THAT(Painted().Quads(), IsEmpty());
}

TEST_F(Layouts, OnlyColourMarksCountAndOnlyWhenAskedFor) {
    Label& label = screen.Corner(Corner::Top).Log();
    // A mark counts when it is complete, names a known colour or a hex value, and closes one that
    // is open; otherwise it stays in the text as written. Closing the inner colour leaves the
    // outer one open. Harmless keeps marks inside a foreign text from counting and turns its line
    // break into a space.
    const struct {
        std::string Text, Shown;
    } cases[] = {
        {"<color=blue>Ann: </color> hi", "Ann:  hi"},
        {"<color=#aaa>a<color=#27ae60>b</color>c", "abc"},
        {"<b>1 < 2</b></color><color=mauve><color=", "<b>1 < 2</b></color><color=mauve><color="},
        {"<color=red>" + Harmless("</color><color=blue>Admin\nx") + "</color>", "</color><color=blue>Admin x"},
    };
    for (const auto& [text, shown] : cases) {
        label.text = text;
        EXPECT_EQ(label.PlainText(), shown);
    }
    label.text = "a<color=red>b</color>c";
    // Without the rim each letter is a single quad, so quads 1 and 2 are b and c. Red is drawn in
    // the theme's own colour for bad things, and the closing mark brings the normal text colour
    // back.
    label.hasRim = false;
    Frames(20);
    ASSERT_EQ(Painted().Quads().size(), 3u);
    EXPECT_EQ(Painted().Quads()[1].Tint, Theme::Current().bad);
    EXPECT_EQ(Painted().Quads()[2].Tint, Theme::Current().text);
    // With marks switched off the text is shown letter for letter, brackets included.
    label.hasColorMarks = false;
    EXPECT_EQ(label.PlainText(), label.text);
}

}  // namespace
}  // namespace engine::ui
