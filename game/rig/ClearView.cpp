#include "game/rig/ClearView.h"

#include "engine/render/MeshRenderer.h"
#include "engine/render/SceneCamera.h"
#include "engine/render/Skinning.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/rig/ThirdPersonController.h"

namespace game {

void ClearView::OnCreate() { controller_ = Owner().Get<ThirdPersonController>(); }

void ClearView::OnLateFrame() {
    const bool isShown = !standsBeforeTheView && !HidesTheView();
    if (std::exchange(isShown_, isShown) == isShown) return;
    for (const Ref<Component>& each : std::exchange(hidden_, {})) {
        if (each) each->SetEnabled(true);
    }
    if (isShown) return;
    Hide<SkinnedRenderer>();
    Hide<MeshRenderer>();
}

// What was off, such as another outfit, stays off afterwards.
template <typename Renderer>
void ClearView::Hide() {
    for (Renderer* each : Owner().GetAllInChildren<Renderer>(/*includeInactive=*/true)) {
        if (!each->Enabled()) continue;
        each->SetEnabled(false);
        hidden_.emplace_back(each);
    }
}

// A camera in its eyes has it behind itself.
bool ClearView::HidesTheView() const {
    constexpr float Nearest = 0.5f;  // metres: less than to a camera beside a shoulder
    if (!controller_ || !controller_->IsSteered() || !controller_->CameraTarget) return false;
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    if (!camera) return false;
    const Vec3 way = controller_->CameraTarget->Position() - camera->Owner().Position();
    return Length(way) < Nearest && Dot(way, camera->Owner().Forward()) >= 0;
}

COMPONENT(ClearView) { field.Order(10001); }  // right after the camera

}  // namespace game
