#include "game/rig/LabelsInSight.h"

#include "engine/physics/Queries.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Elements.h"

namespace game {

void LabelsInSight::OnFrame() {
    constexpr float Rest = 0.1f;  // s
    if ((sinceLook_ += GetStage().Time.Now().Delta) < Rest) return;
    const SceneCamera* camera = SceneCamera::Main(GetStage());
    if (!camera) return;
    sinceLook_ = 0;
    const bool show = areWanted && IsInSightFrom(camera->Owner().Position());
    for (ui::Canvas* canvas : Owner().GetAllInChildren<ui::Canvas>(/*includeInactive=*/true)) {
        if (canvas->isInWorld) canvas->Owner().SetActive(show);
    }
}

bool LabelsInSight::IsInSightFrom(const Vec3& eye) const {
    const QueryFilter walls{
        .Layers = Layers::MaskOf({"Default", "Car", "Placeable", "PlaceableFloor"}), .Triggers = false, .WorldOf = &Owner()};
    return !CastLine(eye, Owner().Position() + Up * height, walls);  // the head of somebody in a car is above its roof
}

COMPONENT(LabelsInSight) { field("height", &LabelsInSight::height).Range(0, 10).Unit("m").Help("What must be seen"); }

}  // namespace game
