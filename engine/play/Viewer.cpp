#include "engine/play/Viewer.h"

#include "engine/base/Guarded.h"
#include "engine/base/Screen.h"
#include "engine/scene/Stage.h"
#include "engine/storage/PlayerSettings.h"
#include "engine/window/Renderer.h"
#include "engine/window/Window.h"

namespace engine {

struct Viewer::Inside {
    Window Frame;
    Renderer Painter;

    void Draw() { Painter.Draw(Stage::Current(), Screen::Size()); }
};

Viewer::Viewer() = default;
Viewer::~Viewer() = default;

void Viewer::Open(const std::string& title) {
    inside_.reset();
    inside_.reset(new Inside{Window(title), Renderer()});
    isOpen_ = true;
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
    inside_->Draw();
    inside_->Painter.Show();
    inside_->Frame.Show();
}

bool Viewer::SavePicture(const std::string& file) {
    const bool isDrawn = RunGuarded("Drawing a picture", [&] {
        if (!inside_) inside_.reset(new Inside{Window::Hidden(), Renderer(DrawingQuality::OfLevel(4))});
        inside_->Draw();
    });
    return isDrawn && inside_->Painter.Read().Save(file);
}

}  // namespace engine
