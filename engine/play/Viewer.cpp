#include "engine/play/Viewer.h"

#include "engine/base/Guarded.h"
#include "engine/base/Screen.h"
#include "engine/scene/Stage.h"
#include "engine/storage/PlayerSettings.h"
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"

#include <chrono>

namespace engine {

struct Viewer::Inside {
    Window Frame;
    Renderer Painter;
    DrawingPace Pace;
    std::optional<double> NoteSeconds;  // for which the note stays on the screen; none until it is needed

    void Draw() {
        static const std::string note =
            "The picture is simpler now, so that it moves smoothly. Menus have a button \"Quality\".";
        const bool hasNote = NoteSeconds && *NoteSeconds > 0;
        Painter.Draw(Stage::Current(), Screen::Size(), std::span(&note, hasNote ? 1 : 0));
    }

    void Show() {
        constexpr double NoteStays = 8;
        const auto begin = std::chrono::steady_clock::now();
        Draw();
        Painter.Show();
        Frame.Show();
        const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
        if (NoteSeconds) *NoteSeconds -= seconds;
        if (Pace.Add(seconds) && !NoteSeconds) NoteSeconds = NoteStays;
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
        inside_->Draw();
    });
    return isDrawn && inside_->Painter.Read().Save(file);
}

}  // namespace engine
