#include "engine/base/FramePoints.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "engine/storage/SavedFiles.h"
#include "engine/ui/Blocks.h"

namespace engine {

namespace {

// Whoever has opened the game twice, or whose files can't be read, reads that this game keeps nothing.
class GuestNote final : public Component {
public:
    Ref<ui::Toast> toast;

    void OnStart() override {
        toast->Say("What happens in this game is not kept: another one is open, or its files can't be read.");
    }
};

COMPONENT(GuestNote) {}
SCREEN(GuestNote) { self.toast = screen.Toast(); }

void TellGuest() {
    static PerPeer<bool> isTold;
    if (*isTold || !SavedFiles::IsGuest()) return;
    *isTold = true;
    Stage& stage = Stage::Current();
    SceneObject& object = stage.Create("Guest note");
    stage.Keep(object);
    object.Add<GuestNote>();
}
AT_FRAME_POINT(Begin, 13, TellGuest);

}  // namespace

}  // namespace engine
