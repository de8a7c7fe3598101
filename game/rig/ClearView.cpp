#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/Skinning.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/rig/ThirdPersonController.h"

namespace game {

// Who stands with his back to a wall has the camera in his neck, and would see himself from within. So the figure that is
// steered here is not drawn then.
class ClearView final : public Component {
public:
    void OnCreate() override { controller_ = Owner().Get<ThirdPersonController>(); }

    void OnLateFrame() override {
        const bool isShown = !HidesTheView();
        if (std::exchange(isShown_, isShown) == isShown) return;
        for (SkinnedRenderer* each : Owner().GetAllInChildren<SkinnedRenderer>(/*includeInactive=*/true))
            each->SetEnabled(isShown);
        for (MeshRenderer* each : Owner().GetAllInChildren<MeshRenderer>(/*includeInactive=*/true)) each->SetEnabled(isShown);
    }

private:
    // A camera in its eyes has it behind itself.
    bool HidesTheView() const {
        constexpr float Nearest = 0.75f;  // metres
        const SceneCamera* camera = SceneCamera::Main(GetStage());
        if (!camera || !controller_ || !controller_->IsSteered() || !controller_->CameraTarget) return false;
        const Vec3 way = controller_->CameraTarget->Position() - camera->Owner().Position();
        return Length(way) < Nearest && Dot(way, camera->Owner().Forward()) >= 0;
    }

    Ref<ThirdPersonController> controller_;
    bool isShown_ = true;
};
COMPONENT(ClearView) { field.Order(10001); }  // right after the camera

}  // namespace game
