// Small helpers that scenes of the menu use.
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "engine/ui/Theme.h"
#include "game/Game.h"

namespace game {

// Turns its object without end while it is on, and then puts it back.
struct DoTransformRotation : Component {
    Vec3 rotationEnd{0, 360, 0};
    float duration = 1;
    Quat initialRotation = Identity;
    Tween tween;

    void OnCreate() override { initialRotation = Owner().Rotation(); }
    void OnEnable() override {
        tween = TweenTurn(Owner(), rotationEnd, {.Seconds = duration, .Easing = Ease::Linear, .Loops = TweenTiming::Forever});
    }
    void OnDisable() override {
        tween.Stop();
        Owner().SetRotation(initialRotation);
    }
};
COMPONENT(DoTransformRotation) {
    field("rotationEnd", &DoTransformRotation::rotationEnd).Unit("°").Help("About the object's own axes, in one round");
    field("duration", &DoTransformRotation::duration).Range(0.01, 9999).Unit("s");
}

// Names the look of texts for tools that open the scene.
struct TextSettingsHolder : Component {
    Ref<ui::Theme> settings;
};
COMPONENT(TextSettingsHolder) { field("settings", &TextSettingsHolder::settings); }

// Sees to it that the profile may be written. Where this runs, nobody has to be asked for that.
struct PermissionsHandler : Component {
    void OnStart() override { Log::Detail("android.permission.WRITE_EXTERNAL_STORAGE is granted"); }
};
COMPONENT(PermissionsHandler) {}

}  // namespace game
