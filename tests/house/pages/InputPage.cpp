#include "engine/input/Input.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Tween.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/Preferences.h"
#include "engine/storage/SavedFiles.h"

// What docs/input.md shows.
namespace engine::input_page {

static void EnterCar() {}
static void Walk(const Vec2&) {}

void Steer() {
    const Input& input = Input::Current();
    if (input.WasPressed(Key::E)) EnterCar();
    Walk({input.Axis("Horizontal"), input.Axis("Vertical")});
}

class Portal : public Component {
    void OnTriggerEnter(Collider&) override {
        const auto load = Scenes::Load("City", LoadMode::Beside);  // or in place of the open ones; kept objects stay
        load->IsHeld = true;                                       // waits at exactly 0.9
        load->OnDone.Add(this, [] { Scenes::Unload(Scenes::StartMenu); });
        StartTween(*this, 0.0f, 1.0f, {.Seconds = 0.15f, .RealTime = true}, [this](float alpha) { alpha_ = alpha; });
        TweenTurn(Owner(), {0, 360, 0}, {.Seconds = 2, .Easing = Ease::Linear, .Loops = TweenTiming::Forever});
        CallLater(*this, 3, [this] { Destroy(&Owner()); });
    }
    float alpha_ = 0;
};

void Keep(const std::string& text) {
    Preferences::SetFloat("Volume", 0.8f);
    SavedFiles::Save("profile/coins.json", text);   // progress: one game at a time has it
    DataFiles::Write("world/accounts.json", text);  // for people and other programs to read
}

}  // namespace engine::input_page
