/*
 * Lays out what a player sees during play: plates in the four corners, short messages, a window of
 * friends and a sign in the world. Most of it is built once, and OnCreate then places the sign and
 * connects the chat field to the log. OnFrame answers two keys and draws the waypoint, which is no
 * object of the screen and would vanish if it were not drawn each frame. Greet sets the name that
 * the chat puts before each line.
 */
#include "engine/base/Screen.h"
#include "engine/input/Input.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"
#include "engine/ui/OneFrame.h"
#include "tests/house/gallery/Gallery.h"

namespace gallery {

// Floats above something in the world.
struct Sign final : Component {};
COMPONENT(Sign) {}

SCREEN(Sign) {
    const ui::Box sign = screen.InWorld();
    sign.Text("Omar's car");
    sign.Button("Enter", "directions_car");
}

COMPONENT(PlayScreen) {}

SCREEN(PlayScreen) {
    const ui::Box player = screen.Corner(ui::Corner::TopLeft).Plate();
    self.name = player.Text("");
    player.Meter("favorite", ui::Tone::Bad).fill = 0.72f;
    player.Meter("shield", ui::Tone::Blue).fill = 0.4f;

    const ui::Box belongings = screen.Corner(ui::Corner::TopRight).Plate();
    belongings.Counter("paid", "$12,480");
    belongings.Counter("directions_car", "2/3", ui::Tone::Good);
    belongings.Note("New in: 1h 59m 10s");

    const ui::Box chat = screen.Corner(ui::Corner::BottomLeft).Plate();
    self.history = chat.Log();
    self.message = chat.Field("Say something");

    const ui::Box keys = screen.Corner(ui::Corner::BottomRight).Plate();
    keys.KeyHint("E", "Enter the car");
    keys.KeyHint("T", "Chat");
    keys.KeyHint("I", "Inventory");
    keys.KeyHint("B", "All blocks");
    self.toast = screen.Toast("waving_hand");
    self.news = screen.ToastColumn(ui::Corner::Top, "campaign");

    const ui::Box friends = screen.Window("Friends");
    friends.Text("Omar, in the taxi");
    friends.Text("Ann, at the station");
    self.friends = friends.Panel();
}

void PlayScreen::OnCreate() {
    if (const SceneCamera* camera = SceneCamera::Main(GetStage())) {
        // The offset is in the camera's own space and is turned into a world position once, here.
        // A stage without a main camera gets no sign.
        GetStage().Create("Sign", &Owner()).Add<Sign>().Owner().SetPosition(camera->Owner().ToWorld({4.9f, -0.4f, 14}));
    }
    history->text = "<color=grey>Omar has joined</color>\n<color=blue>Omar:</color> Race to the station?\n";
    message->Submitted.Add(this, [this](const std::string& line) {
        // The log reads colour tags, and both the name and the line are typed text, so both pass
        // through ui::Harmless before they are joined with the tags.
        history->text += fmt::format("<color=yellow>{}:</color> {}\n", ui::Harmless(name->text), ui::Harmless(line));
        message->SetText("");
    });
}

void PlayScreen::OnFrame() {
    if (Input::Current().WasPressed(Key::T)) message->Focus();
    if (Input::Current().WasPressed(Key::F)) {
        friends->Show();
        news->Say("Omar has taken your taxi", ui::Tone::Bad, 2.0f);
        news->Say("Ann waits at the station");
    }

    // A waypoint, as a game shows it anew in each frame.
    const ui::Theme& theme = ui::Theme::Current();
    // A fixed share of the screen: at 1280 x 720 this is the point (537.6, 446.4).
    const Vec2 at = Vec2(Screen::Size()) * Vec2(0.42f, 0.62f);
    const ui::LabelLook distance{.text = "Station, 240 m", .color = theme.text, .size = theme.textSize, .hasRim = true};
    // Taken from the measured label, so the icon grows with the theme's text size.
    const float side = 1.5f * ui::MeasureLabel(distance).y;
    ui::ShowLabel(at, distance, /*pivot=*/{0.5f, 1});
    // Label and icon meet at one point. The label hangs on it by the middle of an edge, and the
    // icon's square is centred on it in x and reaches from its y to y + side.
    ui::ShowImage({at - Vec2(side / 2, 0), at + Vec2(side / 2, side)},
                  {.color = theme.accent, .icon = "place", .hasRim = true});
}

void PlayScreen::Greet(const std::string& player) {
    name->text = player;
    toast->Say("Welcome, " + player);
}

}  // namespace gallery
