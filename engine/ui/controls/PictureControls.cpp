/*
 * Two buttons switch full screen and step through the drawing quality. The clicks only change the
 * state, and OnFrame writes both captions from it anew, so they also follow a change made
 * elsewhere.
 */
#include "engine/ui/PictureControls.h"

#include "engine/base/Screen.h"
#include "engine/render/DrawingQuality.h"
#include "engine/scene/Describe.h"
#include "engine/storage/PlayerSettings.h"

#include <fmt/format.h>

namespace engine::ui {

COMPONENT(PictureControls) {}

void PictureControls::OnClickFullScreen() { Screen::SetFullScreen(!Screen::IsFullScreen()); }

void PictureControls::OnClickQuality() {
    // Wraps around: with 5 levels, level 4 leads to (4 + 1) % 5 = 0.
    const int level = (DrawingQuality::Level() + 1) % DrawingQuality::Levels;
    PlayerSettings::QualityLevel.Set(level);
    DrawingQuality::SetLevel(level);
}

PictureControls& PictureControls::AddTo(const Box& parent) {
    Button &fullScreen = parent.Button({}, "fullscreen"), &quality = parent.Button({}, "tune");
    fullScreen.Clicked.Add(OnClickFullScreen);
    quality.Clicked.Add(OnClickQuality);
    // The component sits on the parent's own object, and needs both buttons set before OnFrame
    // first reads them.
    auto& controls = parent.Object().Add<PictureControls>();
    controls.fullScreen = fullScreen;
    controls.quality = quality;
    return controls;
}

// F11 fills the screen, too.
void PictureControls::OnFrame() {
    static constexpr std::array Names{"Fastest", "Fast", "Good", "Beautiful", "Fantastic"};
    static_assert(Names.size() == DrawingQuality::Levels);
    fullScreen->label->text = Screen::IsFullScreen() ? "Fullscreen" : "Windowed";
    quality->label->text = fmt::format("Quality: {}", Names[DrawingQuality::Level()]);
}

}  // namespace engine::ui
