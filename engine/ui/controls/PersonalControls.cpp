/*
 * Builds the settings rows of a player and ends with the picture buttons. Each control takes its
 * value from PlayerSettings once, when it is built, and writes it back from its Changed listener.
 */
#include "engine/ui/PersonalControls.h"

#include "engine/storage/PlayerSettings.h"
#include "engine/ui/PictureControls.h"

#include <cmath>

namespace engine::ui {

namespace {

// The slider shows a multiple of Otherwise, which must not be 0; a share of 1.237 is stored as
// 1.24 times Otherwise.
void AddShare(const Box& parent, std::string caption, Vec2 range, const RealSetting& setting) {
    Slider& slider = parent.FormRow(std::move(caption), Caption::Long).Slider(range.x, range.y);
    slider.SetValue(setting.Get() / setting.Otherwise);
    slider.Changed.Add([setting](float share) { setting.Set(std::round(share * 100) / 100 * setting.Otherwise); });
}

}  // namespace

void AddPersonalControls(const Box& parent) {
    using namespace PlayerSettings;
    AddShare(parent, "Volume", {0, 1}, MasterVolume);
    AddShare(parent, "Mouse speed", {0.2f, 4}, LookSensitivity);
    AddShare(parent, "Stick speed", {0.2f, 4}, StickSensitivity);
    Toggle& invert = parent.FormRow("Invert look", Caption::Long).Toggle();
    invert.SetOn(InvertLook.Get());
    invert.Changed.Add([](bool isOn) { InvertLook.Set(isOn); });
    PictureControls::AddTo(parent.Row());
}

}  // namespace engine::ui
