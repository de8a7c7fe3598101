// F3 opens a panel with the frame rate, a pause and the debug layers, in any scene.
#include "engine/base/CutTime.h"
#include "engine/base/FramePoints.h"
#include "engine/input/Input.h"
#include "engine/render/DebugLayers.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Blocks.h"

namespace engine::ui {

namespace {

// Keeps the toggles and the things they switch in step, both ways: the handlers of OnCreate pass a
// click on to the stage and the layers, and OnFrame reads their state back into the toggles.
class DebugPanel final : public Component {
public:
    Ref<Panel> panel;
    Ref<Label> rate;
    Ref<Toggle> pause;
    std::vector<Ref<Toggle>> layers;

    void OnCreate() override {
        pause->Changed.Add(this, [this](bool isOn) { SetPaused(isOn); });
        // Toggle and layer are paired by index alone, so the toggles must be made in the order of
        // DebugLayers.
        for (size_t i = 0; i < layers.size(); ++i)
            layers[i]->Changed.Add(this, [i](bool isOn) { DebugLayers()[i].IsOn = isOn; });
    }

    // The game and its options may switch the same things.
    void OnFrame() override {
        CountFrame(GetStage().Time.Now().UnscaledDelta + cutTime_.Next(GetStage().Time));
        pause->SetOn(GetStage().Time.Scale == 0);
        for (size_t i = 0; i < layers.size(); ++i) layers[i]->SetOn(DebugLayers()[i].IsOn);
    }

private:
    // Asking for the state that already holds changes nothing, so a second pause cannot overwrite
    // the remembered scale with 0. From a scale of 0.5, pausing stores 0.5 and resuming brings it
    // back.
    void SetPaused(bool isPaused) {
        float& scale = GetStage().Time.Scale;
        if (isPaused && scale != 0) scaleBeforePause_ = std::exchange(scale, 0);
        else if (!isPaused && scale == 0) scale = scaleBeforePause_;
    }

    // Averages over at least half a second to keep the number readable: 30 frames in 0.5 seconds
    // give 60.
    void CountFrame(double seconds) {
        constexpr double SecondsOfAReading = 0.5;
        ++frames_;
        if ((seconds_ += seconds) < SecondsOfAReading) return;
        rate->text = fmt::format("{:.0f} frames a second", frames_ / seconds_);
        frames_ = 0;
        seconds_ = 0;
    }

    float scaleBeforePause_ = 1;
    CutTime cutTime_;
    int frames_ = 0;
    double seconds_ = 0;
};

COMPONENT(DebugPanel) {}

SCREEN(DebugPanel) {
    const Box corner = screen.Corner(Corner::TopRight);
    // One above the toasts, which would otherwise cover the panel.
    Ref(corner.Object().GetInParents<Canvas>(/*includeInactive=*/true))->order = Canvas::ToastOrder + 1;
    const Box plate = corner.Plate();
    self.panel = corner.Panel();
    self.rate = plate.Heading("Counting frames");
    // Digits of one width keep the text from jittering as the rate changes.
    self.rate->digits = Digits::OfOneWidth;
    plate.KeyHint("F3", "Close");
    self.pause = plate.Toggle("Pause");
    const Box list = plate.List("This program has no layers");
    list.Get<Layout>().gap = Theme::Current().smallGap;
    list.Object().Parent()->Get<Rect>()->maxSize.y = Theme::Current().mapSize;  // it leaves most of the scene in sight
    for (const DebugLayer& layer : DebugLayers()) {
        self.layers.emplace_back(list.Toggle(std::string(layer.Name), std::string(layer.Help)));
    }
}

// The first press builds the panel, and later ones show or hide that same one.
void ToggleDebugPanel() {
    static PerPeer<Ref<DebugPanel>> made;
    if (!Input::Current().WasPressed(Key::F3)) return;
    if (*made) return (*made)->panel->SetShown(!(*made)->panel->IsShown());
    Stage& stage = Stage::Current();
    SceneObject& object = stage.Create("Debug panel");
    stage.Keep(object);
    *made = object.Add<DebugPanel>();
}
AT_FRAME_POINT(Begin, 12, ToggleDebugPanel);

}  // namespace

}  // namespace engine::ui
