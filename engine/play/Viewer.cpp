#include "engine/play/Viewer.h"

#include "engine/base/Guarded.h"
#include "engine/base/Screen.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/storage/PlayerSettings.h"
#include "engine/ui/Blocks.h"
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"

#include <chrono>

namespace engine {

namespace {

bool HasDialog(Stage& stage) {
    return std::ranges::any_of(stage.FindAll<ui::Panel>(), [](const ui::Panel* panel) { return panel->isModal; });
}

// Tells once why the picture has changed. It waits while a menu is open, which leaves no room for it, and goes as soon as the
// player has chosen the quality himself.
struct SimplerPictureNote final : Component {
    static constexpr SwitchSetting WasSaid{"SimplerPictureNote"};
    Ref<ui::Toast> toast;
    void OnFrame() override {
        constexpr float Seconds = 8;
        if (DrawingQuality::ChosenLevel()) return toast->Hide();
        if (WasSaid.Get() || HasDialog(GetStage())) return;
        WasSaid.Set(true);
        toast->Say("The picture is simpler now, to move smoothly. Menus have a button \"Quality\".", ui::Tone::Text, Seconds);
    }
};
COMPONENT(SimplerPictureNote) {}

SCREEN(SimplerPictureNote) { self.toast = screen.Toast("tune"); }

}  // namespace

struct Viewer::Inside {
    Window Frame;
    Renderer Painter;
    std::optional<DrawingPace> Pace;  // since the first picture: a window opens before it is known where the settings lie
    bool HasNote = false;
    // Without a graphics card, the other cores fill a picture while the game works on the next frame. Only then it is shown,
    // but for one that says that a scene loads: it would come too late.
    const bool ShowsLater = Renderer::IsSoftware();
    std::optional<Int2> Due;  // the size of the picture that waits

    void Show() {
        const auto begin = std::chrono::steady_clock::now();
        const Int2 size = Screen::Size();
        const bool isStale = Due && *Due != size;  // it would leave a part of the window black
        if (Due && !isStale) Frame.Show();
        if (!Pace) Pace.emplace(PlayerSettings::LoweredQuality.Get());
        Painter.Show(Stage::Current(), size);
        const bool waits = ShowsLater && !isStale && !Scenes::WillChange();
        Due = waits ? std::optional(size) : std::nullopt;
        if (!waits) Frame.Show();
        // A menu without a world behind it is drawn faster, and one before a world slower. Whoever has turned to another
        // program may keep the machine busy with it.
        Stage& stage = Stage::Current();
        const bool isPlayed = Frame.HasFocus() && SceneCamera::Main(stage) && !HasDialog(stage);
        if (isPlayed) Judge(std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
    }

    void Judge(double secondsOfPicture) {
        const int before = Pace->Lowered();
        Pace->Add(secondsOfPicture);
        if (Pace->Lowered() != before) PlayerSettings::LoweredQuality.Set(Pace->Lowered());
        Stage& stage = Stage::Current();
        if (Pace->Lowered() == 0 || DrawingQuality::ChosenLevel() || !stage.IsPlaying() || std::exchange(HasNote, true)) return;
        SceneObject& note = stage.Create("Simpler picture");
        stage.Keep(note);
        note.Add<SimplerPictureNote>();
    }
};

Viewer::Viewer() = default;
Viewer::~Viewer() = default;

void Viewer::Open(const std::string& title) {
    inside_.reset();
    inside_.reset(new Inside{Window(title), Renderer()});
    isOpen_ = true;
    Meshes::SimplifyAside();
}

void Viewer::ExpectHidden() { Window::Hidden(); }

void Viewer::Poll() {
    if (!isOpen_) return;
    inside_->Frame.Poll();
    const bool isFull = Screen::IsFullScreen();
    if (PlayerSettings::FullScreen.Get() != isFull) PlayerSettings::FullScreen.Set(isFull);
}

void Viewer::Show() {
    if (!isOpen_) return;
    inside_->Show();
}

bool Viewer::SavePicture(const std::string& file) {
    const bool isDrawn = RunGuarded("Drawing a picture", [&] {
        if (!inside_) inside_.reset(new Inside{Window::Hidden(), Renderer(DrawingQuality::OfLevel(4))});
        inside_->Painter.Draw(Stage::Current(), Screen::Size());
    });
    return isDrawn && inside_->Painter.Read().Save(file);
}

}  // namespace engine
